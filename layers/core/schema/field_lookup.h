// Lookups in a collection of fields, and in a row. They throw on a failure.
#pragma once

#include <span>
#include <string_view>

#include <vorn/rows.h>
#include <vorn/schema.h>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

inline Ref<IField> fieldAt(IFields& fields, int32_t index) {
  Ref<IField> field;
  check(fields.get_Field(index, field.out()));
  return field;
}

// Returns the slot of each field's value in a row, or -1 for a field that was not fetched. The collection owns the
// numbers, which may be changed.
inline std::span<int32_t> fieldMapOf(IFields& fields) {
  const auto info = queryOrThrow<IFieldsInfo>(&fields);
  int32_t* map = nullptr;
  check(info->get_FieldMap(&map));
  const int32_t count = ask(fields, &IFields::get_FieldCount);
  if (count < 0 || (count > 0 && !map)) throw Failure(E_POINTER);
  return {map, static_cast<size_t>(count)};
}

inline Variant valueAt(IRowBuffer& row, int32_t index) {
  Variant value;
  check(row.get_Value(index, value.out()));
  return value;
}

// Returns -1 if there is no such field.
inline int32_t fieldIndexOf(IFields& fields, std::u16string_view name) {
  int32_t index = -1;
  if (!name.empty()) check(fields.FindField(BString(name), &index));
  return index;
}

// Returns -1 if there is none.
inline int32_t firstIndexOfType(IFields& fields, vornFieldType type) {
  for (int32_t index = 0, count = ask(fields, &IFields::get_FieldCount); index < count; ++index)
    if (ask(*fieldAt(fields, index), &IField::get_Type) == type) return index;
  return -1;
}
inline int32_t objectIdIndexOf(IFields& fields) { return firstIndexOfType(fields, vornFieldTypeOID); }

// Returns null if there is no such field.
inline Ref<IField> fieldNamed(IFields& fields, std::u16string_view name) {
  const int32_t index = fieldIndexOf(fields, name);
  return index < 0 ? nullptr : fieldAt(fields, index);
}

}  // namespace vorn
