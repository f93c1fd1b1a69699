#include "core/schema/field_types.h"

#include <iterator>

#include <vorn/errors.h>

#include "platform/failure.h"
#include "platform/values/variant.h"

namespace vorn {

HRESULT FdaCoreUtil::FieldTypeToVarType(vornFieldType type, VARTYPE& varType) noexcept {
  static constexpr VARTYPE kTypes[] = {VT_I2,      VT_I4,      VT_R4,      VT_R8,   VT_BSTR, VT_DATE,           VT_I4,
                                       VT_UNKNOWN, VT_UNKNOWN, VT_UNKNOWN, VT_BSTR, VT_BSTR, VT_ARRAY | VT_UI1, VT_I8,
                                       VT_DATE,    VT_DATE,    VT_UNKNOWN};
  static_assert(std::size(kTypes) == vornFieldTypeTimestampOffset + 1);
  if (type < 0 || type > vornFieldTypeTimestampOffset) return E_INVALIDARG;
  varType = kTypes[type];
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
