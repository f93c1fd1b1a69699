// Creating, opening, renaming and deleting feature datasets and the datasets that connect classes.
#include <gmock/gmock.h>

#include <functional>

#include <vorn/dataset_services.h>

#include "core/workspace/topology_properties.h"
#include "datasets/listed.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::HasSubstr;

// Tests feature datasets and the topologies, networks and relationship classes that tie classes
// together, through creation, opening, renaming, deletion and rollback. The fixture supplies the
// Roads data; tests change something and then compare the outline of the whole listing, or count
// rows in the vorn_ tables, to see what else changed or stayed behind. A second connection to the
// same file plays another user, and some tests let another tool change the file behind the
// workspace. Objects are compared by their IUnknown, since in COM only that pointer identifies an
// object across its interfaces.
template <class A, class B>
bool isSame(const Ref<A>& a, const Ref<B>& b) {
  return a && query<IUnknown>(a).get() == query<IUnknown>(b).get();
}

// Gives XMin, YMin, XMax and YMax in this order. An empty extent gives no numbers at all, so
// ElementsAre() tells it apart from a box of size zero.
std::vector<double> sidesOf(IUnknown* dataset) {
  const WKSEnvelope bounds = boundsOf(ask(*query<IGeoDataset>(dataset), &IGeoDataset::get_Extent));
  if (bounds.IsEmpty()) return {};
  return {bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax};
}

// The order of the fields matters, because they are built from top to bottom and destroyed in
// reverse: the folder must exist before the workspace opens a file in it and must outlast it, and
// roads_ fills a finished workspace.
class DatasetsTest : public testing::Test {
 protected:
  // Hands back the result instead of expecting success, so the caller decides which outcome is
  // right.
  HRESULT tryToOpen(const char16_t* table) {
    Ref<ITable> opened;
    return open_->OpenTable(BString(table), opened.out());
  }
  // Reads through the workspace under test, so the count includes changes of a transaction that is
  // still open there.
  int64_t rowsOf(const char16_t* table, const char16_t* clause = u"") {
    return count(openTable(workspace_, table), where(clause));
  }
  std::string listing() { return outline(datasetsOf(workspace_)); }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newOlderWorkspace(folder_.file());
  const Ref<IWorkspaceOpen> open_ = query<IWorkspaceOpen>(workspace_);
  const Ref<IWorkspaceDatasetCreation> creation_ = query<IWorkspaceDatasetCreation>(workspace_);
  const Roads roads_{workspace_};
};

// The ways differ in interface and in letter case but must end at one object. A second object for
// the same dataset could miss a rename or a deletion made through the first.
TEST_F(DatasetsTest, EveryWayOfOpeningGivesTheSameObject) {
  Ref<IFeatureDataset> dataset;
  EXPECT_EQ(open_->OpenFeatureDataset(BString(u"ROADS"), dataset.out()), S_OK);
  EXPECT_TRUE(isSame(dataset, roads_.dataset));
  EXPECT_TRUE(isSame(ask(*roads_.streets, &IFeatureClass::get_FeatureDataset), dataset));
  EXPECT_TRUE(isSame(ask(*roads_.relationshipClass, &IRelationshipClass::get_FeatureDataset), dataset));
  EXPECT_TRUE(
      isSame(ask(*query<ITopologyStateSource>(roads_.topology), &ITopologyStateSource::get_StateObject), dataset));

  Ref<IDataset> opened;
  EXPECT_EQ(query<IFeatureDatasetTopologies>(dataset)->OpenTopology(BString(u"roadtopology"), opened.out()), S_OK);
  EXPECT_TRUE(isSame(opened, roads_.topology));
  EXPECT_EQ(query<IWorkspaceTopologyOpen>(workspace_)->OpenTopology(BString(u"RoadTopology"), opened.out()), S_OK);
  EXPECT_TRUE(isSame(opened, roads_.topology));
  const auto networks = query<INetworkContainer>(dataset);
  EXPECT_EQ(ask(*networks, &INetworkContainer::get_NetworkCount), 1);
  EXPECT_EQ(networks->get_Network(0, opened.out()), S_OK);
  EXPECT_TRUE(isSame(opened, roads_.network));
  // There is one network, so index 1 is just past the end. The name in the next call exists in
  // this feature dataset, but it belongs to a topology, and a network container reports that as
  // not found.
  EXPECT_EQ(networks->get_Network(1, opened.out()), E_INVALIDARG);
  EXPECT_EQ(networks->get_NetworkByName(BString(u"RoadTopology"), opened.out()), error::DatasetNotFound);
  Ref<IUnknown> related;
  EXPECT_EQ(open_->OpenRelationshipClass(BString(u"StreetJunctions"), related.out()), S_OK);
  EXPECT_TRUE(isSame(related, roads_.relationshipClass));

  const auto rivers = newFeatureDataset(workspace_, u"Rivers");
  EXPECT_EQ(query<IFeatureDatasetTopologies>(rivers)->OpenTopology(BString(u"RoadTopology"), opened.out()),
            error::DatasetNotFound);
  const auto topologies = query<IWorkspaceTopologies>(workspace_);
  // A feature dataset that is given limits the search to itself, so Rivers does not find the
  // topology of Roads. The call after this one gives none and names an existing network; there the
  // type is refused, not the name.
  EXPECT_EQ(topologies->OpenDataset(BString(u"Rivers"), BString(u"RoadTopology"), vornDTTopology, opened.out()),
            error::DatasetNotFound);
  EXPECT_EQ(topologies->OpenDataset(nullptr, BString(u"RoadNetwork"), vornDTGeometricNetwork, opened.out()),
            error::InvalidDatasetType);
}

// T_1_DirtyAreas lies in Roads, yet the public container neither counts it nor finds it by name.
// The private container opens it, but still refuses a class from outside the feature dataset.
TEST_F(DatasetsTest, ContainersFollowTheirClassesAndHidePrivateOnes) {
  const auto classes = query<IFeatureClassContainer>(roads_.dataset);
  EXPECT_EQ(ask(*classes, &IFeatureClassContainer::get_ClassCount), 2);
  Ref<IFeatureClass> found;
  EXPECT_EQ(classes->get_ClassByID(ask(*roads_.streets, &IObjectClass::get_ObjectClassID), found.out()), S_OK);
  EXPECT_EQ(found, roads_.streets);
  EXPECT_EQ(classes->get_Class(2, found.out()), E_INVALIDARG);
  EXPECT_EQ(classes->get_Class(-1, found.out()), E_INVALIDARG);
  EXPECT_EQ(classes->get_ClassByName(BString(u"T_1_DirtyAreas"), found.out()), error::TableNotFound);
  const auto all = query<IPrivateClassContainer>(roads_.dataset);
  EXPECT_EQ(all->OpenClass(BString(u"T_1_DirtyAreas"), 0, found.out()), S_OK);
  newFeatureClass(workspace_, u"Outside", memberFields(vornGeometryPoint));
  EXPECT_EQ(all->OpenClass(BString(u"Outside"), 0, found.out()), error::TableNotFound);

  // Another connection adds a class.
  const auto other = query<IWorkspaceOpen>(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory));
  Ref<IFeatureDataset> theirs;
  ASSERT_EQ(other->OpenFeatureDataset(BString(u"Roads"), theirs.out()), S_OK);
  newClassIn(theirs, u"Bridges", vornGeometryPolygon);
  Ref<IObjectClass> first;
  // The container has to notice a class that came through another connection. Bridges takes index
  // 0 ahead of Junctions and Streets, so an index is no lasting handle for a class.
  EXPECT_EQ(query<IObjectClassContainer>(roads_.dataset)->get_Class(0, first.out()), S_OK);
  EXPECT_EQ(nameOf(query<IDataset>(first)), "Bridges");

  Ref<IClass> member;
  EXPECT_EQ(query<IClassContainer>(roads_.network)->get_ClassByName(BString(u"junctions"), member.out()), S_OK);
  EXPECT_TRUE(isSame(member, roads_.junctions));
  // Streets lies in the same feature dataset as the network but is not one of its classes, so
  // sharing a feature dataset is not enough to be found here.
  EXPECT_EQ(query<IClassContainer>(roads_.network)->get_ClassByName(BString(u"Streets"), member.out()),
            error::TableNotFound);
  std::vector<std::u16string> names;
  EXPECT_EQ(MerivalUtil::GetTopologyFeatureClassNames(workspace_.get(), u"RoadTopology", names), S_OK);
  EXPECT_THAT(names, ElementsAre(u"Streets"));
  // Roads exists, but as a feature dataset. The function looks for topologies only and reports any
  // other name as not found.
  EXPECT_EQ(MerivalUtil::GetTopologyFeatureClassNames(workspace_.get(), u"Roads", names), error::DatasetNotFound);
}

// The caller asks for WGS 84 while the feature dataset uses UTM 32. The feature dataset wins
// without an error, and the definition that was passed in keeps its own reference, so creation
// must work on a copy.
TEST_F(DatasetsTest, ClassesTakeTheSpatialReferenceOfTheirFeatureDataset) {
  const auto fields = memberFields(vornGeometryPoint);
  Ref<IField> shape;
  ASSERT_EQ(fields->get_Field(1, shape.out()), S_OK);
  const auto definition = query<IGeometryDefEdit>(ask(*shape, &IField::get_GeometryDef));
  ASSERT_EQ(definition->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  Ref<IFeatureClass> signs;
  ASSERT_EQ(roads_.dataset->CreateFeatureClass(BString(u"Signs"), fields.get(), nullptr, nullptr, 1, nullptr, nullptr,
                                               signs.out()),
            S_OK);
  for (const auto& dataset : {query<IGeoDataset>(signs), query<IGeoDataset>(roads_.dataset),
                              query<IGeoDataset>(roads_.topology), query<IGeoDataset>(roads_.network)})
    EXPECT_TRUE(equal(ask(*dataset, &IGeoDataset::get_SpatialReference).get(), reference(kUtm32).get()));
  EXPECT_TRUE(equal(ask(*definition, &IGeometryDef::get_SpatialReference).get(), reference(kWgs84).get()))
      << "the caller's field was changed";
}

// The new line runs from (0, 0) to (200, 30). The feature dataset grows to cover it and keeps YMax
// 70 from what it held before, while the topology still answers with the extent in its stored
// properties.
TEST_F(DatasetsTest, ATopologyKeepsItsStoredExtentWhileOtherExtentsGrow) {
  insert(query<ITable>(roads_.streets), {{}, line({{0, 0}, {200, 30}})});
  EXPECT_THAT(sidesOf(roads_.topology.get()), ElementsAre(10, 20, 110, 70));
  EXPECT_THAT(sidesOf(roads_.dataset.get()), ElementsAre(0, 0, 200, 70));
  // The network covers Junctions but not Streets, so the new line does not touch it and its box
  // stays the single point (5, 20).
  EXPECT_THAT(sidesOf(roads_.network.get()), ElementsAre(5, 20, 5, 20));
  EXPECT_THAT(sidesOf(newTopology(newFeatureDataset(workspace_, u"Rivers"), u"Empty").get()), ElementsAre());

  // Cuts the stored properties short. The same topology object answered a moment ago, so the
  // failure below shows that it does not go on using the extent it read then.
  ASSERT_EQ(runSql(workspace_, u"UPDATE vorn_Topologies SET Properties = substr(Properties, 1, 40)"), S_OK);
  Ref<IEnvelope> extent;
  EXPECT_EQ(query<IGeoDataset>(roads_.topology)->get_Extent(extent.out()), error::DatabaseError);
}

TEST(TopologyPropertiesTest, ReadBackAndRejectEveryTruncation) {
  // The extent comes first, then state 2, the tolerances 0.5 for xy and 0.25 for z, at most 7
  // errors and the keyword. The numbers all differ, so fields that were swapped on the way would
  // show.
  const TopologyProperties written{query<IPolygon>(polygon({square(1, 2, 3)})), 2, 0.5, 0.25, 7, u"Fast"};
  Ref<IByteBufferStream> stream;
  ASSERT_EQ(MerivalUtil::EncodeTopologyPropertiesInfo(written, stream), S_OK);
  TopologyProperties read;
  ASSERT_EQ(MerivalUtil::DecodeTopologyPropertiesInfo(Variant(stream), read), S_OK);
  EXPECT_TRUE(equal(read.extent.get(), written.extent.get()));
  EXPECT_EQ(std::tie(read.state, read.xyTolerance, read.zTolerance, read.maxErrorCount, read.keyword),
            std::tuple(2, 0.5, 0.25, 7, u"Fast"));
  // The test lowers size before the body runs, so a stream of 3 bytes would be tried with 2, 1 and
  // 0. Each pass shortens the same stream further, which leaves a shorter beginning of the
  // original bytes.
  for (uint32_t size = ask(*stream, &IFileByteStream::get_Size); size--;) {
    ASSERT_EQ(stream->SetSize(size), S_OK);
    // Without this a decode could fail merely because it starts at the end, which would say
    // nothing about the truncation.
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    EXPECT_TRUE(failed(MerivalUtil::DecodeTopologyPropertiesInfo(Variant(stream), read))) << size;
  }
  // The failed decodes were given the same structure, and its keyword is still the one from the
  // good decode.
  EXPECT_EQ(read.keyword, u"Fast");
  EXPECT_EQ(MerivalUtil::DecodeTopologyPropertiesInfo(Variant::null(), read), E_INVALIDARG);
}

// Topology 1 exists, so 2 would be next. Its table T_2_LineErrors would clash with the class
// created here, as names ignore case, so the whole id is passed over and the tables get the number
// 3.
TEST_F(DatasetsTest, ATopologySkipsIdsWhosePrivateNamesAreTaken) {
  newClassIn(roads_.dataset, u"t_2_lineerrors", vornGeometryPoint);
  const auto topology = newTopology(roads_.dataset, u"Second");
  EXPECT_EQ(ask(*query<ITopologyIdentity>(topology), &ITopologyIdentity::get_ID), 3);
  const auto errors = query<ITopologyErrorTables>(topology);
  Ref<IFeatureClass> table;
  for (const auto& [type, name] : {std::pair{vornGeometryPoint, "T_3_PointErrors"},
                                   {vornGeometryPolyline, "T_3_LineErrors"},
                                   {vornGeometryPolygon, "T_3_PolyErrors"}}) {
    ASSERT_EQ(errors->GetErrorTable(type, table.out()), S_OK);
    EXPECT_EQ(nameOf(query<IDataset>(table)), name);
    EXPECT_EQ(ask(*table, &IFeatureClass::get_ShapeType), type);
  }
  // There are error tables for points, lines and polygons. Another shape type is refused, not
  // mapped to the nearest one.
  EXPECT_EQ(errors->GetErrorTable(vornGeometryMultipoint, table.out()), E_INVALIDARG);
  EXPECT_THAT(listing(), HasSubstr("t_2_lineerrors"));
}

TEST_F(DatasetsTest, ARelationshipClassDescribesItsEnds) {
  IRelationshipClass& related = *roads_.relationshipClass;
  EXPECT_TRUE(isSame(ask(related, &IRelationshipClass::get_OriginClass), roads_.streets));
  EXPECT_TRUE(isSame(ask(related, &IRelationshipClass::get_DestinationClass), roads_.junctions));
  EXPECT_EQ(ask(related, &IRelationshipClass::get_OriginPrimaryKey).view(), u"OBJECTID");
  EXPECT_EQ(ask(related, &IRelationshipClass::get_OriginForeignKey).view(), u"ParentID");
  EXPECT_EQ(ask(related, &IRelationshipClass::get_ForwardPathLabel).view(), u"has");
  EXPECT_EQ(ask(related, &IRelationshipClass::get_BackwardPathLabel).view(), u"belongs to");
  EXPECT_TRUE(ask(related, &IRelationshipClass::get_IsComposite));
  EXPECT_FALSE(ask(related, &IRelationshipClass::get_IsAttributed));

  const auto inRole = [](const Ref<IFeatureClass>& end, int32_t role) {
    Ref<IEnumRelationshipClass> found;
    EXPECT_EQ(end->get_RelationshipClasses(role, found.out()), S_OK);
    return itemsOf(found).size();
  };
  // Streets is the origin and Junctions the destination. Role 1 finds the relationship class from
  // both ends, role 2 from the origin only and role 3 from the destination only.
  EXPECT_THAT((std::vector{inRole(roads_.streets, 1), inRole(roads_.streets, 2), inRole(roads_.streets, 3),
                           inRole(roads_.junctions, 1), inRole(roads_.junctions, 2), inRole(roads_.junctions, 3)}),
              ElementsAre(1, 1, 0, 1, 0, 1));
}

// The listing is taken after the extra classes are in place and compared once at the end, so a
// dataset left behind by any of the refused calls would show.
TEST_F(DatasetsTest, ARefusedCreationStoresNothing) {
  const auto parks = newClassIn(roads_.dataset, u"Parks", vornGeometryPolygon);
  const auto outside = newFeatureClass(workspace_, u"Outside", memberFields(vornGeometryPoint));
  Ref<IFeatureClass> dirtyAreas = query<IFeatureClass>(openTable(workspace_, u"T_1_DirtyAreas"));
  // The same table in the same file, but opened through another connection; its object must not be
  // mixed into a dataset of this workspace.
  const auto foreign =
      query<IFeatureClass>(openTable(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory), u"Parks"));
  ASSERT_EQ(runSql(workspace_, u"CREATE TABLE Plain (OBJECTID INTEGER PRIMARY KEY)"), S_OK);
  const auto plain = query<IObjectClass>(openTable(workspace_, u"Plain"));
  const std::string before = listing();

  // The first four cases fail by their name, with no classes given. The others use a free name, so
  // the fault lies in the class: outside the feature dataset, from another connection, already in
  // a topology or network, private, given twice, or null.
  const struct {
    const char16_t* name;
    std::vector<IFeatureClass*> classes;
    HRESULT result;
  } groups[] = {
      {u"roads", {}, error::DatasetExists},
      {u"STREETS", {}, error::DatasetExists},
      {u"a b", {}, error::InvalidName},
      {u"GDB_Release", {}, error::InvalidName},
      {u"New", {outside.get()}, E_INVALIDARG},
      {u"New", {foreign.get()}, E_INVALIDARG},
      {u"New", {roads_.streets.get()}, E_INVALIDARG},
      {u"New", {roads_.junctions.get()}, E_INVALIDARG},
      {u"New", {dirtyAreas.get()}, E_INVALIDARG},
      {u"New", {parks.get(), parks.get()}, E_INVALIDARG},
      {u"New", {nullptr}, E_POINTER},
  };
  Ref<IDataset> created;
  for (const auto& [name, classes, result] : groups)
    EXPECT_EQ(creation_->CreateTopology(roads_.dataset.get(), BString(name), static_cast<int32_t>(classes.size()),
                                        classes.data(), created.out()),
              result)
        << lastError();
  // Parks lies in the feature dataset and is in no topology or network, which leaves its polygon
  // shape as the reason for the refusal.
  IFeatureClass* const polygons = parks.get();
  EXPECT_EQ(creation_->CreateGeometricNetwork(roads_.dataset.get(), BString(u"New"), 1, &polygons, created.out()),
            E_INVALIDARG);

  using Definition = RelationshipClassDefinition;
  const BString name(u"New"), key(u"objectid"), taken(u"RoadNetwork");
  // Each entry spoils one member. Plain was made with bare SQL and has no registration.
  // Cardinality 3 is a known value, unlike 0, but it asks for a field that this definition does
  // not name, hence FieldNotFound and not E_INVALIDARG.
  const std::pair<std::function<void(Definition&)>, HRESULT> definitions[] = {
      {[&](Definition& d) { d.name = taken; }, error::DatasetExists},
      {[&](Definition& d) { d.originForeignKey = name; }, error::FieldNotFound},
      {[&](Definition& d) { d.destination = plain.get(); }, error::ClassNotRegistered},
      {[&](Definition& d) { d.origin = nullptr; }, E_POINTER},
      {[&](Definition& d) { d.cardinality = 3; }, error::FieldNotFound},
      {[&](Definition& d) { d.cardinality = 0; }, E_INVALIDARG},
      {[&](Definition& d) { d.notification = 5; }, E_INVALIDARG},
  };
  for (const auto& [spoil, result] : definitions) {
    // Built anew in each pass, so that the faults of earlier cases do not add up. The lower case
    // key must still match the OBJECTID field.
    Definition definition{name, parks.get(), outside.get(), key, key};
    spoil(definition);
    Ref<IRelationshipClass> related;
    EXPECT_EQ(creation_->CreateRelationshipClass(nullptr, &definition, related.out()), result) << lastError();
  }
  EXPECT_EQ(listing(), before);
}

// The error follows the kind of thing being created or renamed, not the kind that holds the name:
// a table that meets a network gets TableExists, a feature dataset that meets a table gets
// DatasetExists.
TEST_F(DatasetsTest, TablesAndDatasetsShareOneSetOfNames) {
  Ref<ITable> table;
  Ref<IFeatureDataset> dataset;
  EXPECT_EQ(open_->CreateTable(BString(u"roadnetwork"), memberFields(vornGeometryPoint).get(), nullptr, nullptr,
                               nullptr, table.out()),
            error::TableExists);
  EXPECT_EQ(open_->CreateFeatureDataset(BString(u"Streets"), nullptr, dataset.out()), error::DatasetExists);
  EXPECT_EQ(query<IDataset>(roads_.streets)->Rename(BString(u"Roads")), error::TableExists);
  EXPECT_EQ(roads_.dataset->Rename(BString(u"RoadTopology")), error::DatasetExists);
  // SQL that goes through the workspace is held to the same names, here against a relationship
  // class.
  EXPECT_EQ(runSql(workspace_, u"CREATE VIEW streetjunctions AS SELECT 1"), error::DatasetExists);
  EXPECT_EQ(listing(), kRoadsOutline);

  ASSERT_EQ(roads_.dataset->Rename(BString(u"Übergänge")), S_OK);
  // Ignoring case has to work beyond ASCII: Ü matches ü, and ä matches Ä, both when a name is
  // checked and when it is opened.
  EXPECT_EQ(open_->CreateFeatureDataset(BString(u"übergÄnge"), nullptr, dataset.out()), error::DatasetExists);
  EXPECT_EQ(open_->OpenFeatureDataset(BString(u"übergÄnge"), dataset.out()), S_OK);
  EXPECT_EQ(roads_.dataset->Rename(BString(u"Roads")), S_OK);
  // Only the case changes, so the dataset must not count its own present name as taken.
  EXPECT_EQ(roads_.dataset->Rename(BString(u"ROADS")), S_OK);
  EXPECT_EQ(roads_.topology->Rename(BString(u"Fit")), S_OK);
  EXPECT_EQ(query<IDataset>(roads_.streets)->Rename(BString(u"Avenues")), S_OK);
  // Avenues now stands before Junctions, because the classes are listed by name, while Fit keeps
  // the last place that goes with being a topology.
  EXPECT_EQ(listing(), "ROADS(Avenues Junctions StreetJunctions RoadNetwork Fit)");
  // The link between relationship class and origin outlives the rename, so it cannot rest on the
  // name Streets.
  EXPECT_TRUE(isSame(ask(*roads_.relationshipClass, &IRelationshipClass::get_OriginClass), roads_.streets));
}

// Tables and datasets otherwise share their names, but the delta name that goes with Trees is not
// held against a feature dataset that already bears it.
TEST_F(DatasetsTest, ADatasetWithTheNameOfADeltaTableDoesNotBlockTheTable) {
  newFeatureDataset(workspace_, u"Trees_DELTA", nullptr);
  newTable(workspace_, u"Trees", newFields({newField(u"ID", vornFieldTypeOID)}));
  EXPECT_THAT(listing(), HasSubstr("Trees_DELTA"));
}

// The letters I and ı differ, although both have the upper case I.
TEST_F(DatasetsTest, NamesWithADotlessIAreDistinct) {
  newFeatureDataset(workspace_, u"Irmak", nullptr);
  Ref<IFeatureDataset> dataset;
  EXPECT_EQ(open_->OpenFeatureDataset(BString(u"ırmak"), dataset.out()), error::DatasetNotFound);
  newTable(workspace_, u"ırmak", newFields({newField(u"ID", vornFieldTypeOID)}));
  // By now the table ırmak exists as well. IRMAK must still lead to Irmak, whose lower case form
  // it shares; comparing in upper case would make the two names one.
  EXPECT_EQ(open_->OpenFeatureDataset(BString(u"IRMAK"), dataset.out()), S_OK);
}

// Streets is used by the topology, Junctions by the network, and T_1_PolyErrors is the topology's
// own table. Deleting through the object and dropping through SQL must both be refused, with the
// user named in the error and the table still there afterwards.
TEST_F(DatasetsTest, WhatADatasetDependsOnCannotBeTakenAway) {
  for (const auto& [name, user] : {std::pair{u"Streets", "topology RoadTopology"},
                                   {u"Junctions", "geometric network RoadNetwork"},
                                   {u"T_1_PolyErrors", "topology RoadTopology"}}) {
    const auto table = query<IDataset>(openTable(workspace_, name));
    EXPECT_FALSE(ask(*table, &IDataset::CanDelete));
    EXPECT_EQ(table->Delete(), error::NotSupported);
    EXPECT_THAT(lastError(), HasSubstr(user));
    EXPECT_EQ(runSql(workspace_, (u"DROP TABLE " + std::u16string(name)).c_str()), error::NotSupported);
    EXPECT_EQ(tryToOpen(name), S_OK);
  }
  const auto owned = query<IDataset>(openTable(workspace_, u"T_1_PolyErrors"));
  // A class that a topology merely uses may be renamed, but a table that the topology owns may
  // not.
  EXPECT_FALSE(ask(*owned, &IDataset::CanRename));
  EXPECT_EQ(owned->Rename(BString(u"Mine")), error::NotSupported);
  // A new field object that matches the existing one by name alone, and in another case. In
  // Junctions it is the foreign key of StreetJunctions and has to stay; in Streets the field of
  // that name is no key and can go.
  const auto key = newField(u"parentid", vornFieldTypeInteger);
  EXPECT_EQ(roads_.junctions->DeleteField(key.get()), error::FieldError);
  EXPECT_THAT(lastError(), HasSubstr("StreetJunctions"));
  EXPECT_EQ(roads_.streets->DeleteField(key.get()), S_OK);
  EXPECT_EQ(listing(), kRoadsOutline);
}

TEST_F(DatasetsTest, DeletingFreesTheMembersAndLeavesNoRows) {
  // The relationship class and Streets both have the id 1; this rule belongs to the relationship class.
  ASSERT_EQ(runSql(workspace_, u"INSERT INTO vorn_ValidationRules (ID, RuleType, ClassID) VALUES (9, 5, 1)"), S_OK);
  ASSERT_EQ(runSql(workspace_, u"INSERT INTO vorn_RelationshipRules (RuleID) VALUES (9)"), S_OK);
  // Opened before the deletion, to see that an object already held reports the missing table
  // instead of reading on.
  const auto errors = openTable(workspace_, u"T_1_PolyErrors");
  EXPECT_EQ(roads_.topology->Delete(), S_OK);
  EXPECT_EQ(roads_.topology->Delete(), error::DatasetNotFound);
  // The object of a deleted dataset still knows its name, although a second deletion finds
  // nothing.
  EXPECT_EQ(nameOf(roads_.topology), "RoadTopology");
  Ref<ICursor> cursor;
  EXPECT_EQ(errors->Search(nullptr, VARIANT_TRUE, cursor.out()), error::TableNotFound);
  EXPECT_EQ(roads_.network->Delete(), S_OK);
  // Both remaining feature classes, Streets and Junctions, are now free of the network, and the
  // private tables of the topology no longer have rows here.
  EXPECT_EQ(rowsOf(u"vorn_FeatureClasses", u"GeomNetworkID IS NULL"), 2);

  // With the network gone nothing protects Junctions any more. StreetJunctions does not block the
  // drop but goes with its destination class, which leaves Streets alone.
  EXPECT_EQ(runSql(workspace_, u"DROP TABLE Junctions"), S_OK);
  EXPECT_EQ(listing(), "Roads(Streets)");
  Ref<IObjectClass> origin;
  EXPECT_EQ(roads_.relationshipClass->get_OriginClass(origin.out()), error::DatasetNotFound);
  for (const auto* table : {u"vorn_TopoClasses", u"vorn_ValidationRules", u"vorn_RelationshipRules"})
    EXPECT_EQ(rowsOf(table), 0);
}

TEST_F(DatasetsTest, DeletingAFeatureDatasetIsOneChange) {
  const auto owners = query<IObjectClass>(newTable(workspace_, u"Owners", memberFields(vornGeometryPoint)));
  // This relationship class lies outside Roads but has its origin or destination in it, so
  // deleting Roads must take it along and leave only Owners.
  newRelationshipClass(nullptr, u"OwnerStreets", owners.get(), roads_.streets.get());
  const std::string before = listing();
  {
    const auto other = openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory);
    const auto locked = query<ISchemaLock>(openTable(other, u"T_1_PolyErrors"));  // the last one to be dropped
    ASSERT_EQ(locked->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK);
    // A lock on the last table must undo or prevent the work on all the others, or half a feature
    // dataset would remain. The end of the block releases the other connection, so the deletion
    // can succeed later.
    EXPECT_EQ(roads_.dataset->Delete(), error::LockRefused);
    EXPECT_EQ(roads_.topology->Delete(), error::LockRefused);
  }
  EXPECT_EQ(listing(), before);

  const auto transactions = query<ITransactions>(workspace_);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(roads_.dataset->Delete(), S_OK);
  EXPECT_EQ(listing(), "Owners");
  Ref<IFeatureClass> late;
  // The deleted feature dataset is still held as an object, but it must not take in new classes,
  // which would have no parent.
  EXPECT_EQ(roads_.dataset->CreateFeatureClass(BString(u"Late"), memberFields(vornGeometryPoint).get(), nullptr,
                                               nullptr, 1, nullptr, nullptr, late.out()),
            error::DatasetNotFound);
  // The one row left is Owners, so the private tables of the topology have lost their registration
  // too.
  EXPECT_EQ(rowsOf(u"vorn_ObjectClasses"), 1);
  for (const auto* table : {u"vorn_Topologies", u"vorn_TopoClasses", u"vorn_GeomNetworks", u"vorn_RelationshipClasses"})
    EXPECT_EQ(rowsOf(table), 0);

  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(listing(), before);
  // After the rollback the objects held since the start are valid again: the listing gives the
  // very same feature dataset, and Streets still has its one row.
  EXPECT_TRUE(isSame(datasetsOf(workspace_).front(), roads_.dataset));
  EXPECT_EQ(count(query<ITable>(roads_.streets)), 1);
}

// Rivers is undone with its edit operation and Lakes with the edit session, and then another
// connection creates Canals. If the old objects went by an id that had been given out again,
// deleting them would hit Canals.
TEST(RolledBackDatasetTest, ItsObjectNeverBecomesAnotherDataset) {
  const Folder folder;
  const auto workspace = newOlderWorkspace(folder.file());
  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK);
  ASSERT_EQ(edit->StartEditOperation(), S_OK);
  const auto first = newFeatureDataset(workspace, u"Rivers");
  ASSERT_EQ(edit->AbortEditOperation(), S_OK);
  const auto second = newFeatureDataset(workspace, u"Lakes");
  ASSERT_EQ(edit->StopEditing(VARIANT_FALSE), S_OK);
  newFeatureDataset(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Canals");
  EXPECT_EQ(first->Delete(), error::DatasetNotFound);
  EXPECT_EQ(second->Delete(), error::DatasetNotFound);
  EXPECT_EQ(outline(datasetsOf(workspace)), "Canals");
}

// The other tool leaves the records of Streets behind. The next SQL statement through the
// workspace must not fail over them, and afterwards they are gone.
TEST_F(DatasetsTest, AMemberThatAnotherToolDroppedDoesNotBlockTheWorkspace) {
  runAsOtherTool(folder_.file(), "DROP TABLE Streets");
  EXPECT_EQ(runSql(workspace_, u"CREATE TABLE Notes (Text TEXT)"), S_OK) << lastError();
  // StreetJunctions has gone as well, since it lost its origin. The topology stays, although the
  // only class it had no longer exists.
  EXPECT_EQ(listing(), "Roads(Junctions RoadNetwork RoadTopology) Notes");
  EXPECT_EQ(rowsOf(u"vorn_TopoClasses"), 0);
}

// The dropped table leaves a record named Parks. A feature dataset then gets that name, in the
// first pass when it is created and in the second by a rename after its metadata was set.
TEST_F(DatasetsTest, ADatasetWithTheNameOfATableThatAnotherToolDroppedKeepsItsMetadata) {
  const Variant author(u"Ada");
  for (const bool renames : {false, true}) {
    SCOPED_TRACE(renames);
    newTable(workspace_, u"Parks", newFields({newField(u"ID", vornFieldTypeOID)}));
    runAsOtherTool(folder_.file(), "DROP TABLE Parks");
    const auto dataset = newFeatureDataset(workspace_, renames ? u"Greens" : u"Parks");
    const auto metadata = create<IPropertySet>(CLSID_PropertySet);
    ASSERT_EQ(metadata->SetProperty(BString(u"Author"), &author), S_OK);
    ASSERT_EQ(query<IMetadata>(dataset)->SetMetadata(metadata.get()), S_OK);
    if (renames) {
      ASSERT_EQ(query<IDataset>(dataset)->Rename(BString(u"Parks")), S_OK);
    }
    // A further change to the schema gives the workspace occasion to clear up after the dropped
    // table. Doing so by name alone would take the metadata of the feature dataset with it.
    const auto notes = newTable(workspace_, u"Notes", newFields({newField(u"ID", vornFieldTypeOID)}));
    Variant kept;
    EXPECT_EQ(ask(*query<IMetadata>(dataset), &IMetadata::GetMetadata)->GetProperty(BString(u"Author"), kept.out()),
              S_OK);
    // Both names must be free again, because the second pass creates Parks and Notes once more.
    ASSERT_EQ(query<IDataset>(notes)->Delete(), S_OK);
    ASSERT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
  }
}

}  // namespace
}  // namespace vorn
