#include "storage/table/table_capabilities.h"

#include "storage/table/table.h"

namespace vorn::storage {
namespace {

class RowLookup final : public Implements<RowLookup, IRowLookup> {
 public:
  static constexpr ClassInfo about{.name = u"RowLookup"};
  explicit RowLookup(Table& table) noexcept : table_(&table) {}
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override { return table_->GetRow(oid, row); }

 private:
  const Ref<Table> table_;
};

}  // namespace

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

HRESULT TableRowLookups::CreateRowLookup(BSTR fields, VARIANT_BOOL, IRowLookup** lookup) noexcept {
  if (!view(fields).empty()) return refuse<IRowLookupFactory>(lookup, E_INVALIDARG);
  return produce<IRowLookupFactory>(lookup, [&] { return make<RowLookup, IRowLookup>(table()); });
}

}  // namespace vorn::storage
