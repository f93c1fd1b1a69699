#include "core/schema/field_types.h"

#include <iterator>

#include <vorn/errors.h>

#include "platform/failure.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr bool isIndexedByType() {
  for (size_t i = 0; i < std::size(kFieldTypes); ++i)
    if (kFieldTypes[i].type != static_cast<int32_t>(i)) return false;
  return true;
}
static_assert(isIndexedByType());

}  // namespace

HRESULT FdaCoreUtil::FieldTypeToVarType(vornFieldType type, VARTYPE& varType) noexcept {
  if (type < 0 || type >= static_cast<int32_t>(std::size(kFieldTypes))) return E_INVALIDARG;
  varType = kFieldTypes[type].valueType;
  return S_OK;
}

std::u16string_view MerivalUtil::FieldTypeToString(vornFieldType type) noexcept {
  const char16_t* name = nameOf(kFieldTypeNames, type);
  return name ? name : u"";
}

HRESULT MerivalUtil::StringToFieldType(std::u16string_view name, vornFieldType& type) noexcept {
  int32_t value = 0;
  if (!valueOf(kFieldTypeNames, name, value)) return E_FAIL;
  type = static_cast<vornFieldType>(value);
  return S_OK;
}

HRESULT MerivalUtil::AssignDefaultValueBasic(vornFieldType type, Variant& value) noexcept {
  VARTYPE varType = VT_EMPTY;
  RETURN_IF_FAILED(FdaCoreUtil::FieldTypeToVarType(type, varType));
  if (type == vornFieldTypeGUID) {
    // Rows treat an empty string as null.
    return guard([&] { value = u"{00000000-0000-0000-0000-000000000000}"; });
  }
  if (isIdType(type) || !(isPlain(varType) || varType == VT_BSTR)) return error::FieldNotNullable;
  const Variant nothing;
  return convertValue(&value, &nothing, varType);
}

}  // namespace vorn
