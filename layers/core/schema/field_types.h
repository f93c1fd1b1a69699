// Field types: their names in XML and JSON, and the VARIANT types of their values.
#pragma once

#include <cmath>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "core/persistence/named_values.h"
#include "core/schema/values.h"

namespace vorn {

inline constexpr NamedValue kFieldTypeNames[] = {
    {vornFieldTypeSmallInteger, u"vornFieldTypeSmallInteger"},
    {vornFieldTypeInteger, u"vornFieldTypeInteger"},
    {vornFieldTypeSingle, u"vornFieldTypeSingle"},
    {vornFieldTypeDouble, u"vornFieldTypeDouble"},
    {vornFieldTypeString, u"vornFieldTypeString"},
    {vornFieldTypeDate, u"vornFieldTypeDate"},
    {vornFieldTypeOID, u"vornFieldTypeOID"},
    {vornFieldTypeGeometry, u"vornFieldTypeGeometry"},
    {vornFieldTypeBlob, u"vornFieldTypeBlob"},
    {vornFieldTypeRaster, u"vornFieldTypeRaster"},
    {vornFieldTypeGUID, u"vornFieldTypeGUID"},
    {vornFieldTypeGlobalID, u"vornFieldTypeGlobalID"},
    {vornFieldTypeXML, u"vornFieldTypeXML"},
    {vornFieldTypeBigInteger, u"vornFieldTypeBigInteger"},
    {vornFieldTypeDateOnly, u"vornFieldTypeDateOnly"},
    {vornFieldTypeTimeOnly, u"vornFieldTypeTimeOnly"},
    {vornFieldTypeTimestampOffset, u"vornFieldTypeTimestampOffset"},
};

inline constexpr vornFieldType kNoFieldType{-1};

// Returns true for the types that hold a date, a time of day or both as a VT_DATE.
constexpr bool isDateType(vornFieldType type) {
  return type == vornFieldTypeDate || type == vornFieldTypeDateOnly || type == vornFieldTypeTimeOnly;
}

// Returns whether the database assigns the values of such a field.
constexpr bool isIdType(vornFieldType type) { return type == vornFieldTypeOID || type == vornFieldTypeGlobalID; }

namespace FdaCoreUtil {
// Gets the VARTYPE of a field type's values. Returns E_INVALIDARG for an unknown type.
HRESULT FieldTypeToVarType(vornFieldType type, VARTYPE& varType) noexcept;
}  // namespace FdaCoreUtil

namespace MerivalUtil {
std::u16string_view FieldTypeToString(vornFieldType type) noexcept;  // empty for an unknown type
HRESULT StringToFieldType(std::u16string_view name, vornFieldType& type) noexcept;
// Assigns the value that replaces null in a non-nullable field: zero, an empty string or the null GUID. Returns
// error::FieldNotNullable for a type that has no such value.
HRESULT AssignDefaultValueBasic(vornFieldType type, Variant& value) noexcept;
}  // namespace MerivalUtil

}  // namespace vorn
