// Field types: the names that documents use for them and how their values travel.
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

// Dates, with or without a time of day.
constexpr bool isDateType(vornFieldType type) {
  return type == vornFieldTypeDate || type == vornFieldTypeDateOnly || type == vornFieldTypeTimeOnly;
}

namespace FdaCoreUtil {
// The VARTYPE of a field type's values; E_INVALIDARG for a type that doesn't exist.
HRESULT FieldTypeToVarType(vornFieldType type, VARTYPE& varType) noexcept;
}  // namespace FdaCoreUtil

namespace MerivalUtil {
std::u16string_view FieldTypeToString(vornFieldType type) noexcept;  // empty for what is no type
HRESULT StringToFieldType(std::u16string_view name, vornFieldType& type) noexcept;
// What stands in for null where a field takes none: a zero or an empty text. error::FieldNotNullable
// for the types that have no such value.
HRESULT AssignDefaultValueBasic(vornFieldType type, Variant& value) noexcept;
}  // namespace MerivalUtil

// What a field of days or of times keeps of a date.
inline double fitDate(double date, vornFieldType type) noexcept {
  if (type == vornFieldTypeDateOnly) return std::trunc(date);
  return type == vornFieldTypeTimeOnly ? MerivalUtil::GetTime(date) : date;
}

}  // namespace vorn
