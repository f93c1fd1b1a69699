// The table of field types, and what follows from a type.
#pragma once

#include <array>
#include <cmath>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "core/persistence/named_values.h"
#include "core/schema/values.h"

namespace vorn {

struct FieldTypeInfo {
  vornFieldType type;
  const char16_t* name;  // in XML and JSON
  VARTYPE valueType;
  // The declaration of its column in a table. It gives other programs the right column affinity. For dates, that takes
  // the word TEXT: SQLite would otherwise read the '2000' in Planted < '2000' as a number, which is less than any
  // string.
  const char* column;
};
inline constexpr FieldTypeInfo kFieldTypes[] = {
    {vornFieldTypeSmallInteger, u"vornFieldTypeSmallInteger", VT_I2, "SMALLINT"},
    {vornFieldTypeInteger, u"vornFieldTypeInteger", VT_I4, "INTEGER"},
    {vornFieldTypeSingle, u"vornFieldTypeSingle", VT_R4, "FLOAT"},
    {vornFieldTypeDouble, u"vornFieldTypeDouble", VT_R8, "DOUBLE"},
    {vornFieldTypeString, u"vornFieldTypeString", VT_BSTR, "VARCHAR"},
    {vornFieldTypeDate, u"vornFieldTypeDate", VT_DATE, "DATETIME TEXT"},
    {vornFieldTypeOID, u"vornFieldTypeOID", VT_I4, "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL"},
    {vornFieldTypeGeometry, u"vornFieldTypeGeometry", VT_UNKNOWN, "GEOMETRY"},
    {vornFieldTypeBlob, u"vornFieldTypeBlob", VT_UNKNOWN, "BLOB"},
    {vornFieldTypeRaster, u"vornFieldTypeRaster", VT_UNKNOWN, "RASTER"},
    {vornFieldTypeGUID, u"vornFieldTypeGUID", VT_BSTR, "GUID COLLATE NOCASE"},
    {vornFieldTypeGlobalID, u"vornFieldTypeGlobalID", VT_BSTR, "GLOBALID COLLATE NOCASE"},
    {vornFieldTypeXML, u"vornFieldTypeXML", VT_ARRAY | VT_UI1, "XML"},
    {vornFieldTypeBigInteger, u"vornFieldTypeBigInteger", VT_I8, "BIGINT"},
    {vornFieldTypeDateOnly, u"vornFieldTypeDateOnly", VT_DATE, "DATE TEXT"},
    {vornFieldTypeTimeOnly, u"vornFieldTypeTimeOnly", VT_DATE, "TIME TEXT"},
    {vornFieldTypeTimestampOffset, u"vornFieldTypeTimestampOffset", VT_UNKNOWN, "TIMESTAMP TEXT"},
};

inline constexpr auto kFieldTypeNames = [] {
  std::array<NamedValue, std::size(kFieldTypes)> names{};
  for (size_t i = 0; i < names.size(); ++i) names[i] = {kFieldTypes[i].type, kFieldTypes[i].name};
  return names;
}();

inline constexpr vornFieldType kNoFieldType{-1};

// Returns true for the types that hold a date, a time of day or both as a VT_DATE.
constexpr bool isDateType(vornFieldType type) {
  return type == vornFieldTypeDate || type == vornFieldTypeDateOnly || type == vornFieldTypeTimeOnly;
}

// Returns true for numbers, dates and times, which can have a range domain.
constexpr bool hasOrderedValues(vornFieldType type) {
  return (type >= vornFieldTypeSmallInteger && type <= vornFieldTypeDouble) || type == vornFieldTypeBigInteger ||
         isDateType(type);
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
