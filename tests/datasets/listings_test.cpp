// Listing the datasets of a workspace, and the names that the listings give.
#include <gmock/gmock.h>

#include <vorn/enumerators.h>

#include "datasets/listed.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;

// Tests what a workspace lists, both as opened datasets and as names that can be stored and opened
// later. The fixture adds tables, a view and a relationship class beside Roads, so the top level
// holds several kinds at once. Tests compare the two listings with each other and with the full
// names the datasets give, then take an enumerator first and delete or rename afterwards. The last
// test lists the schema locks that two connections hold on one class.
Guid classOf(const Ref<IDatasetName>& name) { return ask(*query<IPersistStream>(name), &IPersistStream::GetClassID); }

// Roads, and one dataset of every kind that the top level can hold.
class ListingsTest : public testing::Test {
 protected:
  // Runs after the fields below are built, so Streets already exists when the view selects from
  // it. The apostrophe in the table name checks that listings cope with names that need quoting.
  ListingsTest() {
    const auto owners = newTable(workspace_, u"owners", newFields({newField(u"OBJECTID", vornFieldTypeOID)}));
    const auto trees = newFeatureClass(workspace_, u"Trees", memberFields(vornGeometryPoint));
    newRelationshipClass(nullptr, u"OwnedTrees", query<IObjectClass>(owners).get(), trees.get());
    EXPECT_EQ(runSql(workspace_, u"CREATE TABLE \"Plain's\" (Text TEXT)"), S_OK);
    EXPECT_EQ(runSql(workspace_, u"CREATE VIEW StreetView AS SELECT OBJECTID, Shape FROM Streets"), S_OK);
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newOlderWorkspace(folder_.file());
  const Roads roads_{workspace_};
};

TEST_F(ListingsTest, EachTypeListsItsTopLevel) {
  // Only the top level is filtered: the topology inside Roads does not show up under its own type.
  // The view counts as a feature class since it passes on a shape, and owners precedes Plain's,
  // which ordering by character code would reverse.
  const std::pair<vornDatasetType, std::string> cases[] = {
      {vornDTAny, kRoadsOutline + std::string(" owners Plain's StreetView Trees OwnedTrees")},
      {vornDTFeatureDataset, kRoadsOutline},
      {vornDTFeatureClass, "StreetView Trees"},
      {vornDTTable, "owners Plain's"},
      {vornDTRelationshipClass, "OwnedTrees"},
      {vornDTTopology, ""},
      {vornDTContainer, ""},
  };
  for (const auto& [type, expected] : cases) {
    EXPECT_EQ(outline(datasetsOf(workspace_, type)), expected) << type;
    EXPECT_EQ(outline(namesOf(workspace_, type)), expected) << type;
  }
}

TEST_F(ListingsTest, AListedNameAgreesWithItsDatasetAndItsFullName) {
  std::vector<Guid> classes;
  for (const auto& listed : allNamesOf(workspace_)) {
    SCOPED_TRACE(nameOf(listed));
    classes.push_back(classOf(listed));
    const auto dataset = query<IDataset>(ask(*query<IName>(listed), &IName::Open));
    ASSERT_TRUE(dataset);
    EXPECT_EQ(nameOf(dataset), nameOf(listed));
    EXPECT_EQ(ask(*dataset, &IDataset::get_Type), ask(*listed, &IDatasetName::get_Type));
    EXPECT_EQ(ask(*dataset, &IDataset::get_Category).view(), ask(*listed, &IDatasetName::get_Category).view());
    // Compares the saved form, so a name from a listing must store the same details as the name
    // that the opened dataset gives.
    const auto bytes = [](IUnknown* name) {
      const auto stream = saved(name);
      return readBlock<std::string>(stream.get(), bytesLeft(stream.get()));
    };
    EXPECT_EQ(bytes(ask(*dataset, &IDataset::get_FullName).get()), bytes(listed.get()));
  }
  // The order is that of the listing, with the contents of Roads after Roads itself. Plain's and
  // StreetView, both made with SQL, have the class for plain database tables, although the view is
  // listed among the feature classes.
  EXPECT_THAT(classes,
              ElementsAre(CLSID_FeatureDatasetName, CLSID_FeatureClassName, CLSID_FeatureClassName,
                          CLSID_RelationshipClassName, CLSID_GeometricNetworkName, CLSID_TopologyName, CLSID_TableName,
                          CLSID_DBTableName, CLSID_DBTableName, CLSID_FeatureClassName, CLSID_RelationshipClassName));
}

TEST_F(ListingsTest, AFeatureClassNameKnowsItsShapesAndParents) {
  const auto name = ask(*query<IDataset>(roads_.streets), &IDataset::get_FullName);
  const auto details = query<IFeatureClassName>(name);
  EXPECT_EQ(ask(*details, &IFeatureClassName::get_ShapeType), vornGeometryPolyline);
  EXPECT_EQ(ask(*details, &IFeatureClassName::get_ShapeFieldName).view(), u"Shape");
  EXPECT_EQ(nameOf(ask(*details, &IFeatureClassName::get_FeatureDatasetName)), "Roads");

  // The tables of a second topology have another number than the feature dataset has.
  const auto parks = newClassIn(roads_.dataset, u"Parks", vornGeometryPolygon);
  newTopology(roads_.dataset, u"ParkTopology", {parks.get()});
  const auto parksName = query<ITopologyClassName>(ask(*query<IDataset>(parks), &IDataset::get_FullName));
  const auto topology = ask(*parksName, &ITopologyClassName::get_TopologyName);
  // The way leads from the class name to its topology name and on to the name of the table; only
  // that last name is opened.
  const auto dirtyAreas = ask(*ask(*topology, &ITopologyName::get_MetadataTableName), &IName::Open);
  EXPECT_EQ(nameOf(query<IDataset>(dirtyAreas)), "T_2_DirtyAreas");
}

TEST_F(ListingsTest, DeletedDatasetsAndBrokenViewsDoNotSpoilAListing) {
  Ref<IEnumDataset> earlier;
  ASSERT_EQ(workspace_->get_Datasets(vornDTAny, earlier.out()), S_OK);
  // Taken while Roads still exists; the name object outlives the dataset and is asked again at the
  // end.
  const auto roads = query<IFeatureDatasetName>(ask(*roads_.dataset, &IDataset::get_FullName));
  ASSERT_EQ(roads_.dataset->Delete(), S_OK);
  // The enumerator is older than the deletion and must pass over what is gone. StreetView is
  // missing as well, since it lost the table it selects from, but the list of names still has it
  // because a name need not be opened.
  EXPECT_EQ(outline(itemsOf(earlier)), "owners Plain's Trees OwnedTrees");
  EXPECT_EQ(outline(namesOf(workspace_)), "owners Plain's StreetView Trees OwnedTrees");
  Ref<IEnumDatasetName> names;
  EXPECT_EQ(roads->get_FeatureClassNames(names.out()), error::DatasetNotFound);
}

// The enumerator was made while the class was still called Trees, so it must not depend on finding
// that name again.
TEST_F(ListingsTest, AClassThatWasRenamedSinceIsListedByItsNewName) {
  Ref<IEnumDataset> earlier;
  ASSERT_EQ(workspace_->get_Datasets(vornDTFeatureClass, earlier.out()), S_OK);
  ASSERT_EQ(query<IDataset>(openTable(workspace_, u"Trees"))->Rename(BString(u"Oaks")), S_OK) << lastError();
  EXPECT_THAT(outline(itemsOf(earlier)), testing::HasSubstr("Oaks"));
}

TEST_F(ListingsTest, SchemaLocksAreListed) {
  const auto locksOf = [](const Ref<ISchemaLock>& table) {
    std::vector<vornSchemaLock> types;
    const auto locks = query<IEnumSchemaLockInfo>(ask(*table, &ISchemaLock::GetCurrentSchemaLocks));
    for (const auto& lock : itemsOf(locks)) {
      EXPECT_EQ(ask(*lock, &ISchemaLockInfo::get_TableName).view(), u"Streets");
      types.push_back(ask(*lock, &ISchemaLockInfo::get_SchemaLockType));
    }
    return types;
  };
  const auto ours = query<ISchemaLock>(roads_.streets);
  const auto theirs =
      query<ISchemaLock>(openTable(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory), u"Streets"));
  ASSERT_EQ(theirs->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK);
  EXPECT_THAT(locksOf(theirs), ElementsAre(vornExclusiveSchemaLock));
  // Our own shared lock comes first, then the exclusive lock of the other connection, which was
  // granted although we have the class open.
  EXPECT_THAT(locksOf(ours), ElementsAre(vornSharedSchemaLock, vornExclusiveSchemaLock));
  ASSERT_EQ(theirs->ChangeSchemaLock(vornSharedSchemaLock), S_OK);
  // Shared locks of another connection are not listed: both hold one now, yet we see only ours,
  // just as theirs saw only its own above.
  EXPECT_THAT(locksOf(ours), ElementsAre(vornSharedSchemaLock));
}

}  // namespace
}  // namespace vorn
