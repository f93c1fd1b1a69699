// A scratch table takes the fields of any query result.

#include <vorn/dataset_names.h>
#include <vorn/names.h>
#include <vorn/rasters.h>
#include <vorn/workspace_connections.h>

#include "bulk_load/loading.h"
#include "framework/cloning/cloning.h"

namespace vorn::stored {
namespace {

// Puts query results, mixed shapes and rasters into a scratch workspace that lies beside the
// ordinary one in the test's folder. Tables are made from given fields, filled through a RowPump
// and read back by searches, which covers the way from field descriptions to stored rows. Two
// further tests deal with refused field names and the splitting of qualified table names.
class ScratchTablesTest : public LoadingTest {
 protected:
  Ref<IWorkspace> scratch = newWorkspace(folder.file("scratch.db"), CLSID_ScratchWorkspaceFactory);
};

TEST_F(ScratchTablesTest, HoldsAJoinWithTwoShapesAndNoObjectId) {
  // Names such as COUNT(*), or the one with a quote and a semicolon, work in SQL only if they are
  // quoted and escaped. No field holds ObjectIDs, which is why push() returns -1 below.
  const auto fields =
      newFields({newField(u"COUNT(*)", vornFieldTypeInteger), newShapeField(u"A.Shape", vornGeometryPolyline),
                 newField(u"A.Name", vornFieldTypeString), newShapeField(u"B.Shape", vornGeometryPoint),
                 newField(u"a\") ; --", vornFieldTypeInteger), newField(u"A.Shape_Length", vornFieldTypeDouble)});
  const auto table = query<ITable>(newFeatureClass(scratch, u"Joined", fields));
  RowPump pump(*fields, *table, RowPump::Ids::Keep);
  // Five values for six fields: the 4 goes to the oddly named integer, and A.Shape_Length stays
  // unset, to be computed from the line, which is 5 long.
  for (const int32_t i : {1, 2, 3})
    EXPECT_EQ(pump.push(std::vector<Variant>{i, line({{i * 10.0, 0}, {i * 10.0, 5}}), u"Quay", point(i, 9), 4}), -1);
  pump.flush();

  EXPECT_EQ(get(table, &IFeatureClass::get_ShapeType), vornGeometryPolyline);
  EXPECT_EQ(get(ask(*fieldOf(table, u"B.Shape"), &IField::get_GeometryDef), &IGeometryDef::get_GeometryType),
            vornGeometryPoint);
  EXPECT_EQ(count(table, where(u"\"A.Name\" = 'Quay' AND \"A.Shape_Length\" = 5", u"A.Name")), 3);

  // Compacting must not separate the rows from their entries in the spatial index.
  ASSERT_EQ(table->DeleteSearchedRows(where(u"\"COUNT(*)\" = 1").get()), S_OK) << lastError();
  const auto name = query<IWorkspaceName>(ask(*query<IDataset>(scratch), &IDataset::get_FullName));
  ASSERT_EQ(create<IWorkspaceFactoryCompact>(CLSID_ScratchWorkspaceFactory)->Compact(name.get()), S_OK) << lastError();
  // Only the line of the third row runs through (30, 1), from (30, 0) to (30, 5); its second shape
  // is the point at x = 3.
  const auto found = next(search(table, lying(vornSpatialRelIntersects, point(30, 1))));
  ASSERT_TRUE(found);
  EXPECT_EQ(valueOf(found, 0).lVal, 3);
  EXPECT_EQ(boundsOf(query<IGeometry>(valueOf(found, 3).punkVal)).XMin, 3);
}

TEST_F(ScratchTablesTest, HoldsShapesOfAnyType) {
  const auto table = newTable(scratch, u"Mixed", newFields({newShapeField(u"Shape", vornGeometryAny)}));
  RowPump pump(*fieldsOf(table), *table, RowPump::Ids::New);
  for (const auto& shape : {point(1, 1), polygon(square(0, 0, 2))}) pump.push(std::vector<Variant>{shape});
  // No flush() comes first, yet both the point and the square around it must be found.
  EXPECT_EQ(count(table, lying(vornSpatialRelIntersects, point(1, 1))), 2);
}

TEST_F(ScratchTablesTest, EveryWorkspaceStoresRasters) {
  const auto field = newField(u"Picture", vornFieldTypeRaster);
  ASSERT_EQ(field->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()), S_OK);
  const auto raster = create<IRasterValue>(CLSID_RasterValue);
  ASSERT_EQ(raster->SetBytes("pixels", 6), S_OK);
  for (const auto& in : {scratch, workspace}) {
    const auto table = newTable(in, u"Pictures", newFields({idField(), field}));
    RowPump pump(*fieldsOf(table), *table, RowPump::Ids::New);
    pump.push(std::vector<Variant>{{}, raster});
    pump.push(std::vector<Variant>{{}, Variant::null()});
    EXPECT_THROW(pump.push(std::vector<Variant>{{}, point(1, 1)}), Failure);
    EXPECT_TRUE(equalObjects(valueOf(getRow(table, 1), 1).punkVal, raster.get()));
    EXPECT_EQ(valueOf(getRow(table, 2), 1).vt, VT_NULL);
    EXPECT_TRUE(ask(*fieldOf(table, u"Picture"), &IField::get_RasterDef));
    // Two bytes that are no stored raster: reading the row must fail instead of giving out a
    // damaged value.
    run(in, u"UPDATE Pictures SET Picture = x'0102'");
    Ref<IRow> damaged;
    EXPECT_EQ(table->GetRow(1, damaged.out()), error::DatabaseError);
  }
}

TEST_F(ScratchTablesTest, RefusesTheNamesOfTheEngine) {
  // SQLite itself uses _ROWID_ for the row id, which a user's field of that name would hide;
  // vorn$id is the id column of the spatial indexes.
  for (const char16_t* name : {u"_ROWID_", u"vorn$id"}) {
    Ref<ITable> table;
    EXPECT_EQ(query<IWorkspaceOpen>(scratch)->CreateTable(BString(u"T"),
                                                          newFields({newField(name, vornFieldTypeInteger)}).get(),
                                                          nullptr, nullptr, nullptr, table.out()),
              error::InvalidFieldName);
  }
}

TEST_F(ScratchTablesTest, TheDefaultNamingRulesSplitQualifiedNames) {
  BString database, owner, table;
  ASSERT_EQ(create<INamingRules>(CLSID_NamingRules)
                ->ParseTableName(BString(u"me.\"a.b\""), database.out(), owner.out(), table.out()),
            S_OK);
  // The dot inside the quotes belongs to the name; the one outside separates owner from table, and
  // the database stays empty.
  EXPECT_EQ(database.str() + u'|' + owner.str() + u'|' + table.str(), u"|me|a.b");
}

}  // namespace
}  // namespace vorn::stored
