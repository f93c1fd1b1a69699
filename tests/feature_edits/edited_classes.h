// A workspace with small feature classes.
#pragma once

#include <vorn/feature_edits.h>
#include <vorn/row_owner.h>

#include "geometry/shapes.h"
#include "relationship_objects/related.h"

namespace vorn::stored {

// Gives tests tables with a shape column behind the columns of related rows, and features placed
// in them.
class EditedClassesTest : public RelatedTest {
 protected:
  using RelatedTest::RelatedTest;

  // `system` is the code of a coordinate system, or 0 for none.
  Ref<ITable> features(const char16_t* name, vornGeometryType type, int32_t system = 0) {
    return table(name, newShapeField(u"Shape", type, system ? reference(system) : nullptr));
  }
  static Ref<IFeature> place(const Ref<ITable>& table, const Ref<IGeometry>& shape, const Variant& parent = {},
                             const Variant& otherParent = {}) {
    // The shape is the sixth value, after the two parents in the fourth and fifth place. Without a
    // shape the column gets an empty value. The row is then read back, so the feature returned
    // comes from the table.
    const int64_t oid = insert(table, {{}, {}, {}, parent, otherParent, shape ? Variant(shape) : Variant()});
    return query<IFeature>(getRow(table, oid));
  }
  static Ref<IGeometry> shapeOf(const Ref<IRow>& row) { return ask(*query<IFeature>(row), &IFeature::get_Shape); }
  // Sets the system on the geometry passed in and returns that same object, not a copy.
  static Ref<IGeometry> inSystem(int32_t system, Ref<IGeometry> geometry) {
    check(geometry->putref_SpatialReference(reference(system).get()));
    return geometry;
  }
};

}  // namespace vorn::stored
