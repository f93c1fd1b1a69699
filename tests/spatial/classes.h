// A feature class that is searched in two ways: through its table, and row by row in memory.
#pragma once

#include <algorithm>

#include "core/tables/cursor_base.h"
#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

// Returns a copy of the shape whose coordinates are declared to be in the system.
inline Ref<IGeometry> in(int32_t system, const Ref<IGeometry>& shape) {
  const auto copy = clone(shape);
  EXPECT_EQ(copy->putref_SpatialReference(reference(system).get()), S_OK);
  return copy;
}

class SearchedClass {
 public:
  // The shapes get the ObjectIDs 1, 2 and so on. They must all be of one type.
  SearchedClass(int32_t system, std::vector<Ref<IGeometry>> shapes) : shapes_(std::move(shapes)) {
    const auto field = newShapeField(u"Shape", get(shapes_[0], &IGeometry::get_GeometryType), reference(system));
    features = newFeatureClass(workspace, u"Places", newFields({newField(u"OBJECTID", vornFieldTypeOID), field}));
    table = query<ITable>(features);
    const auto cursor = openInsert(table);
    for (const auto& shape : shapes_)
      EXPECT_EQ(cursor->InsertRow(newBuffer(table, {Variant(), clone(shape)}).get(), nullptr), S_OK) << lastError();
    EXPECT_EQ(cursor->Flush(), S_OK);
  }

  Oids searched(const Ref<IQueryFilter>& filter) const { return sorted(oidsOf(search(table, filter))); }

  // Tests the shapes as they were given, before the class projected and snapped them.
  Oids passingInMemory(const Ref<IQueryFilter>& filter) const {
    CursorBase cursor;
    EXPECT_EQ(cursor.SetupSpatialReference(filter.get(), features.get()), S_OK);
    EXPECT_EQ(cursor.SetupSpatialFilter(filter.get()), S_OK) << lastError();
    Oids oids;
    for (size_t i = 0; i < shapes_.size(); ++i) {
      bool passes = false;
      EXPECT_EQ(cursor.ShapePassesFilter(shapes_[i].get(), passes), S_OK) << lastError();
      if (passes) oids.push_back(static_cast<int64_t>(i + 1));
    }
    return oids;
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<IFeatureClass> features;
  Ref<ITable> table;

 private:
  const std::vector<Ref<IGeometry>> shapes_;
};

}  // namespace vorn::stored
