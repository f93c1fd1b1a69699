#include <vorn/undescribed_tables.h>

#include "framework/cloning/cloning.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

struct UndescribedTables : Towns {
  UndescribedTables() {
    execute(u"CREATE VIEW Southern AS SELECT Name, Shape FROM Towns WHERE Land = 2");
    execute(u"CREATE TABLE Wells (ID INTEGER PRIMARY KEY, Shape GEOMETRY)");
  }
  Ref<IDBTableNameImpl> nameOf(const char16_t* table) {
    const auto name = create<IDBTableNameImpl>(CLSID_DBTableName);
    check(name->put_TableName(BString(table)));
    check(name->put_ShapeFieldName(BString(u"Shape")));
    check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
    return name;
  }
  static Ref<IFeatureClass> open(const Ref<IUnknown>& name) {
    return query<IFeatureClass>(ask(*query<IName>(name), &IName::Open));
  }
  static Ref<ISpatialReference> referenceOf(const Ref<IFeatureClass>& features) {
    return ask(*query<IGeoDataset>(features), &IGeoDataset::get_SpatialReference);
  }
};

TEST_F(UndescribedTables, ALoadedNameSuppliesWhatTheClassDoesNotKnow) {
  const auto utm = referenceWithCode(32632);
  const auto name =
      query<IDBTableNameImpl>(ask(*query<IDataset>(openTable(workspace, u"Southern")), &IDataset::get_FullName));
  ASSERT_TRUE(name);
  check(name->put_ShapeType(vornGeometryPoint));
  check(name->putref_SpatialReference(utm.get()));
  expectDamageIsSurvived(name.get());

  const auto view = open(throughStream(name.get()));
  EXPECT_EQ(ask(*view, &IFeatureClass::get_ShapeType), vornGeometryPoint);
  EXPECT_TRUE(equalObjects(referenceOf(view).get(), utm.get()));
  const auto definition = ask(*fieldOf(query<ITable>(view), u"Shape"), &IField::get_GeometryDef);
  EXPECT_EQ(ask(*definition, &IGeometryDef::get_GeometryType), vornGeometryPoint);
  const auto shape = ask(*query<IFeature>(next(search(query<ITable>(view)))), &IFeature::get_Shape);
  EXPECT_TRUE(equalObjects(ask(*shape, &IGeometry::get_SpatialReference).get(), utm.get()));

  // What is known stays, also when the view is redefined.
  const auto other = nameOf(u"Southern");
  check(other->put_ShapeType(vornGeometryPolygon));
  check(other->putref_SpatialReference(referenceWithCode(4326).get()));
  execute(u"DROP VIEW Southern");
  execute(u"CREATE VIEW Southern AS SELECT Shape FROM Towns");
  EXPECT_EQ(ask(*open(other), &IFeatureClass::get_ShapeType), vornGeometryPoint);
  EXPECT_TRUE(equalObjects(referenceOf(view).get(), utm.get()));
}

TEST_F(UndescribedTables, ANameChangesNeitherADescribedClassNorAnUnknownType) {
  for (const auto& [table, given, expected] : {std::tuple{u"Towns", vornGeometryPolygon, vornGeometryPoint},
                                               std::tuple{u"Wells", vornGeometryNull, vornGeometryAny}}) {
    const auto name = nameOf(table);
    EXPECT_EQ(ask(*query<IFeatureClassName>(name), &IFeatureClassName::get_ShapeType), expected);
    check(name->put_ShapeType(given));
    check(name->putref_SpatialReference(referenceWithCode(4326).get()));
    EXPECT_EQ(ask(*open(name), &IFeatureClass::get_ShapeType), expected);
  }
  EXPECT_FALSE(referenceOf(query<IFeatureClass>(openTable(workspace, u"Towns"))));
}

TEST_F(UndescribedTables, TakeShapesOnceTheirTypeIsKnown) {
  const auto wells = openTable(workspace, u"Wells");
  EXPECT_EQ(query<IShapeTypeEdit>(wells)->AlterShapeType(vornGeometryRing), E_INVALIDARG);
  ASSERT_EQ(query<IShapeTypeEdit>(wells)->AlterShapeType(vornGeometryPoint), S_OK);
  const auto row = getRow(wells, insert(wells, {{}, pointAt(1, 2)}));
  ASSERT_EQ(query<IFeature>(row)->putref_Shape(pointAt(3, 4).get()), S_OK);
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(count(wells, lying(vornSpatialRelIntersects, pointAt(3, 4))), 1);
}

TEST_F(UndescribedTables, AViewIsDeletedWithoutItsRows) {
  const auto view = query<IDataset>(openTable(workspace, u"Southern"));
  EXPECT_FALSE(ask(*view, &IDataset::CanRename));
  ASSERT_EQ(view->Delete(), S_OK) << lastError();
  Ref<IUnknown> gone;
  EXPECT_EQ(query<IName>(nameOf(u"Southern"))->Open(gone.out()), error::TableNotFound);
  EXPECT_EQ(count(openTable(workspace, u"Towns")), 4);
}

TEST_F(UndescribedTables, ANameIsAFeatureClassNameOnlyWithAShapeField) {
  const auto name = create<IDBTableNameImpl>(CLSID_DBTableName);
  const auto dataset = query<IDatasetName>(name);
  EXPECT_FALSE(query<IFeatureClassName>(name));
  EXPECT_FALSE(query<IPersist>(name));
  EXPECT_EQ(dataset->put_Name(BString(u"Wells")), error::NotSupported);
  Ref<IUnknown> table;
  EXPECT_EQ(query<IName>(name)->Open(table.out()), E_FAIL);

  check(name->put_ShapeFieldName(BString(u"")));
  EXPECT_EQ(ask(*dataset, &IDatasetName::get_Type), vornDTFeatureClass);
  EXPECT_EQ(query<IFeatureClassName>(name)->put_ShapeType(vornGeometryPoint), error::NotSupported);
  EXPECT_EQ(query<IFeatureClassName>(name)->put_ShapeFieldName(BString(u"Shape")), error::NotSupported);
  EXPECT_EQ(ask(*query<IDatasetName>(throughStream(name.get())), &IDatasetName::get_Type), vornDTTable);
}

TEST_F(UndescribedTables, OldDocumentsHoldNullInPlaceOfTheName) {
  for (const int32_t version : {4, 5}) {
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    check(setStreamDocumentVersion(stream.get(), version));
    check(write(stream.get(), nameOf(u"Wells")));
    check(stream->Seek(0, SeekFrom::Start, nullptr));
    Ref<IName> loaded;
    ASSERT_EQ(read(stream.get(), loaded), S_OK);
    EXPECT_EQ(loaded != nullptr, version == 5);
  }
}

}  // namespace
}  // namespace vorn::stored
