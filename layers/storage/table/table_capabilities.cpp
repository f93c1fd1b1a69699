#include "storage/table/table_capabilities.h"

#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableFieldIndexes::get_OIDFieldIndex(int32_t* index) noexcept { return answer(index, schema()->key); }
HRESULT TableFieldIndexes::get_ShapeFieldIndex(int32_t* index) noexcept { return answer(index, schema()->shape); }
HRESULT TableFieldIndexes::get_AreaFieldIndex(int32_t* index) noexcept { return answer(index, schema()->area); }
HRESULT TableFieldIndexes::get_LengthFieldIndex(int32_t* index) noexcept { return answer(index, schema()->length); }
HRESULT TableFieldIndexes::get_SubtypeFieldIndex(int32_t* index) noexcept { return answer(index, schema()->subtype); }
HRESULT TableFieldIndexes::get_GlobalIDFieldIndex(int32_t* index) noexcept { return answer(index, schema()->globalId); }
HRESULT TableFieldIndexes::get_HasQualifiedNames(VARIANT_BOOL* has) noexcept { return answer(has, false); }

HRESULT TableGlobalId::get_HasGlobalID(VARIANT_BOOL* has) noexcept { return answer(has, schema()->globalId >= 0); }
HRESULT TableGlobalId::get_GlobalIDFieldName(BSTR* name) noexcept {
  return answer(name, table().fieldName(schema()->globalId));
}

HRESULT TableIdSetFilter::get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept { return answer(evaluates, true); }

}  // namespace vorn::storage
