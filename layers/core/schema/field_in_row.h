// Finds a table's fields in a row. A row keeps the fields that its table had when it was read, so the same field may
// have another index there.
#pragma once

#include "core/schema/field_lookup.h"

namespace vorn {

// Returns the row's own index of the field that has this index in `fields`. Returns -1 if the row has no field of that
// name, and for the index -1.
inline int32_t indexInRow(IRowBuffer& row, IFields& fields, int32_t index) {
  if (index < 0) return -1;
  const Ref<IFields> own = ask(row, &IRowBuffer::get_Fields);
  return own.get() == &fields ? index : fieldIndexOf(*own, ask(*fieldAt(fields, index), &IField::get_Name).view());
}

}  // namespace vorn
