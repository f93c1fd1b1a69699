/*
 * Compares two spatial references and projects a copy if they differ.
 */
#include "rows/split/geometry_alignment.h"

#include "framework/cloning/cloning.h"
#include "platform/answer.h"

namespace vorn {

Ref<IGeometry> AlignToSpatialReference(IGeometry& target, IGeometry& geometry) {
  const auto wanted = ask(target, &IGeometry::get_SpatialReference);
  const auto own = ask(geometry, &IGeometry::get_SpatialReference);
  if (equalObjects(own.get(), wanted.get())) return Ref<IGeometry>(&geometry);
  Ref<IGeometry> copy;
  check(copyObject(&geometry, copy));
  // Project changes its object in place, so it runs on the copy and the caller's geometry stays as
  // it was.
  check(copy->Project(wanted.get()));
  return copy;
}

}  // namespace vorn
