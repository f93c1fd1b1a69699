// Features of stored feature classes: shapes, concurrent changes and lifetime.
#include <gtest/gtest.h>

#include <cmath>

#include <vorn/rows.h>

#include "geometry/shapes.h"
#include "storage/workspaces.h"

namespace vorn {
namespace {

using namespace stored;

// Stores features in real feature classes and checks what the row, the feature object and its
// shape hold afterwards. The column numbers here must keep the order in which newClass lists its
// fields. A typical test makes a feature with newFeature, changes and stores it, then fetches a
// second object with read, so that the values come from the table and not from the first object.
// Each test has its own folder and workspace, so the first stored feature has the id 1.
enum : int32_t { kOid, kName, kRemark, kShape };

class FeatureTest : public testing::Test {
 protected:
  // With system 0 the class gets no spatial reference. The Z setting is made on the definition
  // inside the shape field, before the class is created from it.
  Ref<IFeatureClass> newClass(const char16_t* name, vornGeometryType type, int32_t system = 0, bool hasZ = false) {
    const auto shape = newShapeField(u"Shape", type, system ? reference(system) : nullptr);
    Ref<IGeometryDef> definition;
    EXPECT_EQ(shape->get_GeometryDef(definition.out()), S_OK);
    EXPECT_EQ(query<IGeometryDefEdit>(definition)->put_HasZ(flag(hasZ)), S_OK);
    return newFeatureClass(
        workspace, name,
        newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 50),
                   newField(u"Remark", vornFieldTypeString, 50), shape}));
  }
  // The feature is not stored yet; callers call Store themselves. Without a shape the feature
  // keeps what CreateFeature gave it.
  static Ref<IFeature> newFeature(const Ref<IFeatureClass>& featureClass, const Ref<IGeometry>& shape = {}) {
    Ref<IFeature> feature;
    EXPECT_EQ(featureClass->CreateFeature(feature.out()), S_OK) << lastError();
    EXPECT_EQ(shape ? feature->putref_Shape(shape.get()) : S_OK, S_OK) << lastError();
    return feature;
  }
  static Ref<IFeature> read(const Ref<IFeatureClass>& featureClass, int64_t oid) {
    Ref<IFeature> feature;
    EXPECT_EQ(featureClass->GetFeature(oid, feature.out()), S_OK) << lastError();
    return feature;
  }
  static Ref<IGeometry> shapeOf(const Ref<IFeature>& feature) {
    Ref<IGeometry> shape;
    EXPECT_EQ(feature->get_Shape(shape.out()), S_OK);
    return shape;
  }
  static void put(const Ref<IFeature>& feature, int32_t field, const Variant& value) {
    EXPECT_EQ(feature->put_Value(field, &value), S_OK);
  }
  // A value that is not a string, such as null, gives "<no text>", which keeps it apart from an
  // empty string.
  static std::u16string get(const Ref<IFeature>& feature, int32_t field) {
    Variant value;
    EXPECT_EQ(feature->get_Value(field, &value), S_OK);
    return value.vt == VT_BSTR ? std::u16string(view(value.bstrVal)) : u"<no text>";
  }

  // Declared before the workspace, whose file lies in it, so that it is created first and removed
  // last.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
};

TEST_F(FeatureTest, TwoProgramsChangeOneFeature) {
  const auto sites = newClass(u"Sites", vornGeometryPoint);
  const auto feature = newFeature(sites, point(1, 2));
  put(feature, kName, u"Well");
  ASSERT_EQ(feature->Store(), S_OK) << lastError();

  Ref<IFeatureClass> others;
  // Opening the file a second time gives a separate workspace, which plays the part of the other
  // program.
  ASSERT_EQ(query<IWorkspaceOpen>(openWorkspace(folder.file()))->OpenFeatureClass(BString(u"Sites"), others.out()),
            S_OK);
  const auto other = read(others, 1);
  put(other, kRemark, u"dry");
  ASSERT_EQ(other->Store(), S_OK) << lastError();
  // This feature was made before "dry" was stored and does not know that remark. Store has to
  // write just the changed name, or it would overwrite the remark with its own old value.
  put(feature, kName, u"Spring");
  ASSERT_EQ(feature->Store(), S_OK) << lastError();
  // Storing again without a change must succeed as well.
  ASSERT_EQ(feature->Store(), S_OK) << lastError();
  const auto stored = read(sites, 1);
  EXPECT_EQ(get(stored, kName), u"Spring");
  EXPECT_EQ(get(stored, kRemark), u"dry");
  EXPECT_EQ(pointsOf(shapeOf(stored)), (Points{{1, 2}}));

  ASSERT_EQ(other->Delete(), S_OK) << lastError();
  put(feature, kName, u"Brook");
  // The feature learns of the deletion only when it reaches for its row.
  EXPECT_EQ(feature->Store(), error::RowNotFound);
  EXPECT_EQ(lastError().find("A requested row object could not be located."), 0u);
  EXPECT_EQ(feature->Delete(), error::RowNotFound);
  // The object that carried out the deletion knows about it, so it refuses a new shape at once and
  // with a different error.
  EXPECT_EQ(other->putref_Shape(point(1, 2).get()), error::FeatureDeleted);
  EXPECT_EQ(get(feature, kName), u"Brook");
  // Starts at -1 so that the 0 below must have been written by the call.
  int64_t count = -1;
  EXPECT_EQ(sites->FeatureCount(nullptr, &count), S_OK);
  EXPECT_EQ(count, 0);
}

TEST_F(FeatureTest, AShapeChangedInPlaceIsStored) {
  const auto sites = newClass(u"Sites", vornGeometryPoint);
  ASSERT_EQ(newFeature(sites, point(1, 2))->Store(), S_OK);
  const auto feature = read(sites, 1);
  const auto changes = query<IFeatureChanges>(feature);
  const auto tracking = query<IRowReplicaTracking>(feature);
  const auto hasChanged = [&] {
    VARIANT_BOOL changed = VARIANT_FALSE;
    EXPECT_EQ(changes->get_HasShapeChanged(&changed), S_OK);
    return changed != VARIANT_FALSE;
  };
  EXPECT_FALSE(hasChanged());
  Variant value;  // it holds the same geometry that get_Shape returns
  ASSERT_EQ(feature->get_Value(kShape, value.out()), S_OK);
  // Moves the point without telling the feature: no putref_Shape is involved, yet the change has
  // to be noticed and stored.
  ASSERT_EQ(query<IPoint>(value.punkVal)->PutCoords(3, 4), S_OK);
  EXPECT_TRUE(hasChanged());
  EXPECT_EQ(pointsOf(shapeOf(feature)), (Points{{3, 4}}));
  EXPECT_TRUE(hasChanged()) << "reading the shape again keeps the change mark";
  EXPECT_EQ(feature->Store(), S_OK) << lastError();
  EXPECT_FALSE(hasChanged());
  EXPECT_EQ(pointsOf(shapeOf(read(sites, 1))), (Points{{3, 4}}));

  Ref<IGeometry> copy;
  ASSERT_EQ(feature->get_ShapeCopy(copy.out()), S_OK);
  ASSERT_EQ(query<IPoint>(copy)->PutCoords(5, 6), S_OK);
  EXPECT_FALSE(hasChanged()) << "only the copy has changed";
  // Sets a clean starting point, so the changed state found below must come from putref_Shape.
  EXPECT_EQ(tracking->MarkUnchanged(), S_OK);
  EXPECT_EQ(feature->putref_Shape(copy.get()), S_OK);
  Ref<IGeometry> before;
  EXPECT_EQ(changes->get_ShapeBeforeChange(before.out()), S_OK);
  // The shape before the change is the stored (3, 4), not the (5, 6) that was just assigned.
  EXPECT_EQ(pointsOf(before), (Points{{3, 4}}));
  VARIANT_BOOL unchanged = VARIANT_TRUE;
  EXPECT_EQ(tracking->get_IsUnchanged(&unchanged), S_OK);
  EXPECT_FALSE(unchanged);
}

TEST_F(FeatureTest, RefusesShapesThatDoNotMatchTheClass) {
  const auto withZ = [](Ref<IGeometry> shape, double z) {
    EXPECT_EQ(query<IZAware>(shape)->put_ZAware(VARIANT_TRUE), S_OK);
    // False only for NaN. The point is then Z-aware but its Z is left unset, which is the null Z
    // that the class with Z refuses.
    if (z == z) {
      EXPECT_EQ(query<IPoint>(shape)->put_Z(z), S_OK);
    }
    return shape;
  };
  const auto flat = newFeature(newClass(u"Flat", vornGeometryPoint)),
             high = newFeature(newClass(u"High", vornGeometryPoint, 0, true));
  EXPECT_EQ(flat->putref_Shape(line({{0, 0}, {1, 1}}).get()), error::GeometryTypeUnsupported);
  EXPECT_EQ(flat->putref_Shape(withZ(point(1, 2), 3).get()), error::GeometryMustNotHaveZ);
  EXPECT_EQ(high->putref_Shape(point(1, 2).get()), error::GeometryHasNoZ);
  EXPECT_EQ(high->putref_Shape(withZ(point(1, 2), std::nan("")).get()), error::GeometryHasNullZ);
  EXPECT_EQ(high->putref_Shape(withZ(point(1, 2), 3).get()), S_OK);
  // Despite its name, text holds a Field object, while unfetched is an empty variant.
  const Variant unfetched, number(1), text = Variant(create<IUnknown>(CLSID_Field));
  EXPECT_EQ(high->put_Value(kShape, &unfetched), E_FAIL);
  EXPECT_EQ(high->put_Value(kShape, &number), E_FAIL);
  EXPECT_TRUE(shapeOf(high)) << "refused shapes leave the old one";
  // An object that is not a geometry is accepted and clears the shape, whereas the empty variant
  // and the number fail and leave it alone.
  EXPECT_EQ(high->put_Value(kShape, &text), S_OK);
  EXPECT_FALSE(shapeOf(high));
}

TEST_F(FeatureTest, ProjectsShapesIntoTheSpatialReferenceOfTheClass) {
  const auto sites = newClass(u"Sites", vornGeometryPoint, 25833);
  const auto shape = point(15, 0);
  // The point needs a reference of its own, or there would be nothing to convert from.
  ASSERT_EQ(shape->putref_SpatialReference(reference(4326).get()), S_OK);
  const auto feature = newFeature(sites, shape);
  ASSERT_EQ(feature->Store(), S_OK) << lastError();
  const WKSPoint stored = pointsOf(shapeOf(read(sites, 1)))[0];
  // EPSG 25833 is UTM zone 33 north. Its central meridian is 15 degrees east and has the easting
  // 500000, so longitude 15 on the equator becomes (500000, 0).
  EXPECT_NEAR(stored.X, 500000, 0.01);
  EXPECT_NEAR(stored.Y, 0, 0.01);
  Ref<IEnvelope> extent;
  double x = 0;
  // Asks the feature that was given degrees, not the one read back: its extent must be in the
  // reference of the class too.
  ASSERT_EQ(feature->get_Extent(extent.out()), S_OK);
  EXPECT_EQ(extent->get_XMin(&x), S_OK);
  EXPECT_NEAR(x, 500000, 0.01);
}

TEST_F(FeatureTest, UpdatingAProjectedFeatureKeepsItsStoredShape) {
  const auto sites = newClass(u"Sites", vornGeometryPoint, 25833);
  // So many decimals make even a tiny shift from projecting back and forth visible.
  const auto shape = point(500123.456789, 5400321.987654);
  ASSERT_EQ(newFeature(sites, shape)->Store(), S_OK) << lastError();
  // Read from the table, so any rounding by the storage is already included and the comparison
  // below can be exact.
  const Points before = pointsOf(shapeOf(read(sites, 1)));
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  // The cursor now delivers shapes in degrees, although the class stores metres.
  ASSERT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(4326).get()), S_OK);
  for (const bool recycling : {false, true}) {
    Ref<IFeatureCursor> cursor;
    Ref<IFeature> feature;
    ASSERT_EQ(sites->Update(filter.get(), flag(recycling), cursor.out()), S_OK) << lastError();
    ASSERT_EQ(cursor->NextFeature(feature.out()), S_OK) << lastError();
    // Changes the name alone. If the update also wrote the projected shape back, the stored
    // coordinates would change.
    put(feature, kName, u"Well");
    ASSERT_EQ(cursor->UpdateFeature(feature.get()), S_OK) << lastError();
    // The feature still shows degrees after the update. The point lies about 123 m east of the
    // central meridian, roughly 0.002 degrees, which is within the tolerance around 15.
    EXPECT_NEAR(pointsOf(shapeOf(feature))[0].X, 15, 0.01);
    EXPECT_EQ(pointsOf(shapeOf(read(sites, 1))), before);
  }
}

TEST_F(FeatureTest, OutlivesItsCursorAndItsTable) {
  auto sites = newClass(u"Sites", vornGeometryPoint);
  for (const char16_t* name : {u"one", u"two", u"three"}) {
    const auto feature = newFeature(sites, point(1, 2));
    put(feature, kName, name);
    ASSERT_EQ(feature->Store(), S_OK);
  }
  Ref<IFeatureCursor> cursor;
  // VARIANT_FALSE turns recycling off, so the three features are separate objects and can be kept
  // side by side.
  ASSERT_EQ(sites->Search(nullptr, VARIANT_FALSE, cursor.out()), S_OK);
  std::vector<Ref<IFeature>> features(3);
  for (auto& feature : features) ASSERT_EQ(cursor->NextFeature(feature.out()), S_OK);
  cursor = nullptr;
  EXPECT_EQ(get(features[0], kName), u"one");

  ASSERT_EQ(query<IDataset>(sites)->Delete(), S_OK) << lastError();
  // The table is deleted and the test gives up its own reference, so the features must keep alive
  // whatever they need to answer.
  sites = nullptr;
  EXPECT_EQ(get(features[2], kName), u"three");
  EXPECT_EQ(pointsOf(shapeOf(features[1])), (Points{{1, 2}}));
  put(features[1], kName, u"four");
  // Any failure code will do, since a failed HRESULT is negative; what counts is an error with a
  // text and no crash.
  EXPECT_LT(features[1]->Store(), 0);
  EXPECT_NE(lastError(), "");
  EXPECT_LT(features[1]->Delete(), 0);
  // The failed Store and Delete leave the changed value in the object.
  EXPECT_EQ(get(features[1], kName), u"four");
}

}  // namespace
}  // namespace vorn
