// Lookups in a collection of fields. They throw on a failure.
#pragma once

#include <vorn/rows.h>
#include <vorn/spatial_reference.h>

#include "core/schema/field_lookup.h"
#include "platform/answer.h"

namespace vorn {

// Returns null if the definition has no spatial reference, which it reports as a failure.
inline Ref<ISpatialReference> referenceIn(IGeometryDef& definition) noexcept {
  Ref<ISpatialReference> reference;
  return succeeded(definition.get_SpatialReference(reference.out())) ? reference : nullptr;
}

[[noreturn]] inline void refuseRow() { throw Failure(E_FAIL, u"The row does not have the fields of the table."); }
// Throws E_FAIL unless the buffer's values can be copied to `fields` by position.
inline void requireSameFieldCount(IRowBuffer& buffer, IFields& fields) {
  const auto given = ask(buffer, &IRowBuffer::get_Fields);
  if (!given || ask(*given, &IFields::get_FieldCount) != ask(fields, &IFields::get_FieldCount)) refuseRow();
}

// An index is -1 if there is no such field.
struct FieldRoles {
  FieldRoles() = default;
  explicit FieldRoles(IFields& fields)
      : oid(objectIdIndexOf(fields)), shape(firstIndexOfType(fields, vornFieldTypeGeometry)) {}

  int32_t oid = -1;
  int32_t shape = -1;  // the first geometry field
};

}  // namespace vorn
