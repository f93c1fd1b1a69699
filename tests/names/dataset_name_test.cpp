// Opening, listing and saving the names of stored datasets.
#include "core/names/dataset_name.h"

#include <gmock/gmock.h>

#include <fstream>

#include <vorn/dataset_name_details.h>
#include <vorn/dataset_services.h>
#include <vorn/streams.h>
#include <vorn/topologies.h>

#include "names/town.h"
#include "support/file_content.h"
#include "support/other_process.h"
#include "support/stream_bytes.h"

namespace vorn::named {
namespace {

// Each test gets its own folder and town. The folder is declared first because the town's database
// is a file in it, and so it is also destroyed last.
class DatasetNameTest : public testing::Test {
 protected:
  stored::Folder folder_;
  Town town_{folder_.file()};
};

// Writes the values one after another, as a saved object would. The type of an argument decides
// its encoding, so int16_t{1} and a plain 1 are not interchangeable.
template <class... Values>
std::string bytesOfValues(const Values&... values) {
  const auto stream = streamOf("");
  (check(write(stream.get(), values)), ...);
  return bytesOf(stream);
}

// Loads into an existing name, so the values start at the version number, without the class ID
// that precedes an object read from a stream.
template <class... Values>
HRESULT loadValues(const Ref<IDatasetName>& name, const Values&... values) {
  return query<IPersistStream>(name)->Load(streamOf(bytesOfValues(values...)).get());
}

// Takes a plain number so that tests can ask for types that have no enumerator, such as 33.
Strings parentNames(const Ref<IDatasetName>& name, int32_t type) {
  Ref<IEnumDatasetName> parents;
  check(query<IDatasetName2>(name)->GetParentNames(vornDatasetType{type}, parents.out()));
  return namesIn(parents);
}

// Names are listed and saved here but opened in another process, so they must carry everything
// needed to find their datasets, including the workspace.
TEST(SavedDatasetNameTest, EveryListedNameOpensItsDatasetInAnotherProcess) {
  for (const Guid& factory : {CLSID_LocalWorkspaceFactory, CLSID_ScratchWorkspaceFactory, CLSID_FolderWorkspaceFactory,
                              CLSID_ServerWorkspaceFactory}) {
    Strings expected = {"Lanes", "Owners", "ParkOwners", "Parks", "Plain", "Roads", "Signs", "StreetSigns", "Streets"};
    // A file system workspace lists neither topologies nor networks.
    if (factory != CLSID_FolderWorkspaceFactory) expected.insert(expected.end(), {"Rules", "Traffic"});
    // Both lists are sorted because the order of listing is not part of the test.
    std::ranges::sort(expected);
    const stored::Folder folder;
    // The other process is set up before this one opens the workspace. Its function runs for
    // ask(0) below, once the file of names has been written.
    const OtherProcess other([&](int) {
      return guard([&] {
        std::vector<Ref<IDatasetName>> names;
        check(read(streamOf(fileContent(folder.file("names"))).get(), names));
        Strings found;
        for (const auto& name : names) {
          const auto dataset = query<IDataset>(opened(name));
          found.push_back(nameOf(dataset));
          EXPECT_EQ(found.back(), nameOf(name));
          EXPECT_EQ(ask(*dataset, &IDataset::get_Type), ask(*name, &IDatasetName::get_Type)) << found.back();
          // Opening the file again must give the very workspace object the dataset belongs to, not
          // a second one for the same file.
          EXPECT_TRUE(sameObject(ask(*dataset, &IDataset::get_Workspace).get(),
                                 stored::openWorkspace(folder.file(), factory).get()));
        }
        std::ranges::sort(found);
        EXPECT_EQ(found, expected);
      });
    });

    const Town town(folder.file(), factory);
    // Plain SQL creates the table without registering it as a class, and it must be listed all the
    // same.
    check(town.workspace->ExecuteSQL(BString(u"CREATE TABLE Plain (a INTEGER)")));
    Ref<IEnumDatasetName> topLevel;
    check(town.workspace->get_DatasetNames(vornDTAny, topLevel.out()));
    auto names = itemsOf(topLevel);
    // The vector grows during the loop, so iterators would become invalid and the index is
    // compared with the current size. Appended names are visited in turn, which would also pick up
    // subsets of subsets.
    for (size_t i = 0; i < names.size(); ++i)
      if (const auto subsets = ask(*names[i], &IDatasetName::get_SubsetNames))
        std::ranges::copy(itemsOf(subsets), std::back_inserter(names));
    // The temporary stream is closed at the end of this statement, so the whole file is on disk
    // before the other process reads it.
    std::ofstream(folder.file("names"), std::ios::binary) << bytesOfValues(names);
    EXPECT_EQ(other.ask(0), S_OK);
  }
}

TEST_F(DatasetNameTest, StreamsHaveAFixedLayout) {
  const auto roads = town_.name(CLSID_FeatureDatasetName, u"Roads");
  const auto rules = town_.nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules");
  // Each text field gets a different letter, so that two swapped fields would be noticed.
  const std::u16string name = u"N", nameString = u"S", category = u"C", more = u"M";
  // Loads the bytes, which must then be saved unchanged.
  const auto loaded = [](const Guid& clsid, const auto&... values) {
    // A saved object starts with its class ID and a 32-bit zero. The values passed in start with
    // the version number.
    const std::string bytes = bytesOfValues(clsid, int32_t{0}, values...);
    Ref<IDatasetName> result;
    check(read(streamOf(bytes).get(), result));
    EXPECT_EQ(bytesOfValues(result), bytes);
    EXPECT_EQ(nameOf(result), "N");
    EXPECT_EQ(ask(*result, &IDatasetName::get_Category).view(), u"C");
    EXPECT_TRUE(ask(*result, &IDatasetName::get_WorkspaceName));
    expectDamageIsSurvived(result.get());
    return result;
  };
  // Versions and flags are stored in 16 bits, so these need a type of their own; a plain literal
  // would shift everything after it.
  constexpr int16_t kOne = 1, kTwo = 2, kZero = 0;

  // A table name ends with its workspace name. Network and topology names end with a feature
  // dataset name instead and get their workspace from it, and a topology name has one text field
  // less.
  loaded(CLSID_TableName, kOne, name, nameString, category, town_.workspaceName);
  loaded(CLSID_GeometricNetworkName, kOne, name, nameString, category, roads);
  loaded(CLSID_TopologyName, kOne, name, category, roads);

  const auto dataset = query<IFeatureDatasetNameImpl>(
      loaded(CLSID_FeatureDatasetName, kOne, name, nameString, category, more, true, town_.workspaceName));
  EXPECT_EQ(ask(*dataset, &IFeatureDatasetNameImpl::get_StoredText).view(), more);
  EXPECT_EQ(ask(*dataset, &IFeatureDatasetNameImpl::get_StoredFlag), VARIANT_TRUE);

  // In version 2, the 1 before roads says that a feature dataset name follows, where 0 would mean
  // a workspace name. The next 1 is followed by a topology name, and a 0 there by nothing.
  const auto lines =
      loaded(CLSID_FeatureClassName, kTwo, name, nameString, category, more, 3, 8, kOne, roads, kOne, rules);
  EXPECT_EQ(ask(*query<IFeatureClassName>(lines), &IFeatureClassName::get_ShapeType), vornGeometryPolyline);
  EXPECT_EQ(ask(*query<IFeatureClassName>(lines), &IFeatureClassName::get_ShapeFieldName).view(), more);
  EXPECT_EQ(parentNames(lines, vornDTTopology), Strings{"Rules"});

  // The first of the two numbers is the cardinality, 3, and VARIANT_TRUE marks the relationship as
  // composite.
  const auto related = query<IRelationshipClassName>(
      loaded(CLSID_RelationshipClassName, kOne, name, nameString, category, 3, 4, VARIANT_TRUE, kZero, kOne, roads));
  EXPECT_EQ(ask(*related, &IRelationshipClassName::get_Cardinality), 3);
  EXPECT_EQ(ask(*related, &IRelationshipClassName::get_IsComposite), VARIANT_TRUE);
}

TEST_F(DatasetNameTest, LoadReplacesTheParentsOfAFeatureClassName) {
  const auto name = town_.nameInRoads<IFeatureClassName>(CLSID_FeatureClassName, u"Streets");
  // The name now has two parents, Roads and Rules, so each load below shows which of them it
  // replaces.
  check(query<IDatasetName2>(name)->AddParentName(newName(CLSID_TopologyName, u"Rules").get()));
  const std::u16string parks = u"Parks", empty;

  // The 0 selects a workspace name, which replaces Roads. This version says nothing about a
  // topology, so the load must leave Rules alone.
  ASSERT_EQ(loadValues(name, int16_t{1}, parks, empty, empty, empty, 3, 1, int16_t{0}, town_.workspaceName), S_OK);
  EXPECT_EQ(nameOf(opened(name)), "Parks");
  EXPECT_EQ(parentNames(name, vornDTTopology), Strings{"Rules"}) << "version 1 has no topology";

  // The last 0 states that there is no topology, which does remove Rules.
  ASSERT_EQ(loadValues(name, int16_t{2}, parks, empty, empty, empty, 3, 1, int16_t{0}, town_.workspaceName, int16_t{0}),
            S_OK);
  EXPECT_EQ(parentNames(name, vornDTTopology), Strings{});
}

// The streams are well formed and announce a feature dataset name, but hold a null object in its
// place. Load must report that instead of accepting a name without a parent.
TEST_F(DatasetNameTest, LoadFailsIfTheFeatureDatasetNameIsNull) {
  const std::u16string text;
  const Ref<IDatasetName> none;
  constexpr int16_t kOne = 1;
  EXPECT_EQ(loadValues(newName(CLSID_FeatureClassName, u""), kOne, text, text, text, text, 3, 1, kOne, none), E_FAIL);
  EXPECT_EQ(loadValues(newName(CLSID_RelationshipClassName, u""), kOne, text, text, text, 2, 1, kOne, kOne, kOne, none),
            E_FAIL);
  EXPECT_EQ(loadValues(newName(CLSID_TopologyName, u""), kOne, text, text, none), E_FAIL);
}

TEST_F(DatasetNameTest, OpenFailsWithoutAWorkspaceName) {
  // These names have a dataset name but no workspace. The error differs by class, and callers may
  // depend on the code, so each one is fixed here.
  for (const auto& [clsid, expected] : {std::pair{CLSID_TableName, E_FAIL},
                                        {CLSID_FeatureClassName, E_UNEXPECTED},
                                        {CLSID_FeatureDatasetName, E_FAIL},
                                        {CLSID_GeometricNetworkName, E_FAIL},
                                        {CLSID_TopologyName, E_UNEXPECTED},
                                        {CLSID_RelationshipClassName, E_FAIL},
                                        {CLSID_UnknownDatasetName, error::DatasetUnknown}})
    EXPECT_EQ(resultOfOpen(newName(clsid, u"Roads")), expected);
}

TEST_F(DatasetNameTest, HostileNamesFindNothingAndChangeNothing) {
  for (const auto& name : town_.nameOfEachKind()) {
    const BString real = ask(*name, &IDatasetName::get_Name);
    // Quotes, a second statement, a letter outside ASCII and a wildcard must all be treated as
    // plain text to compare with, never as part of the SQL.
    for (const char16_t* hostile : {u"x' OR '1'='1", u"\"; DROP TABLE Owners; --", u"Straße", u"%", u""}) {
      check(name->put_Name(BString(hostile)));
      const HRESULT result = resultOfOpen(name);
      // The kind of name decides which of the two errors is reported.
      EXPECT_TRUE(result == error::TableNotFound || result == error::DatasetNotFound) << std::hex << result;
      EXPECT_NE(stored::lastError().find(toUtf8(hostile)), std::string::npos);
      // Writing must fail as well as opening, so that metadata never reaches some other dataset.
      EXPECT_TRUE(failed(query<IMetadata>(name)->SetMetadata(made<IPropertySet>(CLSID_PropertySet).get())));
    }
    // Opening under the real name shows that the name object has recovered and that its dataset
    // still exists.
    check(name->put_Name(real));
    EXPECT_EQ(nameOf(opened(name)), nameOf(name));
  }
}

TEST_F(DatasetNameTest, ANewWorkspaceNameDropsTheFeatureDatasetExceptForATopology) {
  const auto network = town_.nameInRoads<IGeometricNetworkName>(CLSID_GeometricNetworkName, u"Traffic");
  EXPECT_EQ(ask(*network, &IDatasetName::get_WorkspaceName), town_.workspaceName);
  // This is the workspace the network already had through Roads, yet setting it still drops Roads,
  // and a network cannot be opened without its feature dataset.
  check(network->putref_WorkspaceName(town_.workspaceName.get()));
  EXPECT_EQ(resultOfOpen(network), E_FAIL);

  const auto topology = town_.nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules");
  // A topology name keeps its feature dataset, so it opens through Roads even with no workspace
  // name. Once both are gone it fails, and a workspace name alone is then enough.
  check(topology->putref_WorkspaceName(nullptr));
  EXPECT_EQ(resultOfOpen(topology), S_OK);
  check(query<ITopologyName>(topology)->put_FeatureDatasetName(nullptr));
  EXPECT_EQ(resultOfOpen(topology), E_UNEXPECTED);
  check(topology->putref_WorkspaceName(town_.workspaceName.get()));
  EXPECT_EQ(nameOf(opened(topology)), "Rules");
}

TEST_F(DatasetNameTest, AFeatureDatasetNameListsItsContentsByKind) {
  const auto roads = town_.name(CLSID_FeatureDatasetName, u"Roads");
  EXPECT_THAT(namesIn(ask(*roads, &IDatasetName::get_SubsetNames)),
              testing::UnorderedElementsAre("Lanes", "Signs", "Streets", "StreetSigns", "Traffic", "Rules"));
  // A known type with no members, such as a table, gives an empty list. Type 19 also succeeds, but
  // with a result that namesIn shows as "(null)", so callers must expect both.
  for (const auto& [type, expected] : {std::pair{vornDTFeatureClass, Strings{"Lanes", "Signs", "Streets"}},
                                       {vornDTGeometricNetwork, {"Traffic"}},
                                       {vornDTTopology, {"Rules"}},
                                       {vornDTTable, {}},
                                       {vornDTRelationshipClass, {"StreetSigns"}},
                                       {vornDatasetType{19}, {"(null)"}}}) {
    Ref<IEnumDatasetName> names;
    EXPECT_EQ(query<IDatasetContainerName>(roads)->GetSubsetNames(type, names.out()), S_OK) << type;
    EXPECT_EQ(namesIn(names), expected);
  }
  // Making a name does not check that its dataset exists; the error appears when the contents are
  // listed.
  EXPECT_EQ(town_.name(CLSID_FeatureDatasetName, u"Rivers")->get_SubsetNames(Ref<IEnumDatasetName>().out()),
            error::DatasetNotFound);
}

TEST_F(DatasetNameTest, FetchedClassFactsFollowTheNameAndGivenOnesStay) {
  // The prefix makes the model name differ from the table name, for example MParks for Parks, so
  // one cannot pass for the other.
  check(town_.workspace->ExecuteSQL(BString(u"UPDATE vorn_ObjectClasses SET ModelName = 'M' || Name")));
  const auto idOf = [](const auto& name) {
    return ask(*query<IObjectClassName>(name), &IObjectClassName::get_ObjectClassID);
  };
  const auto modelOf = [](const auto& name) { return ask(*query<IModelInfo>(name), &IModelInfo::get_ModelName).str(); };
  for (const Guid& clsid : {CLSID_ObjectClassName, CLSID_FeatureClassName}) {
    // One name object is used for both tables, so an ID or model name still held from Parks would
    // be wrong for Signs.
    const auto name = town_.name(clsid, u"");
    for (const std::u16string table : {u"Parks", u"Signs"}) {
      check(name->put_Name(BString(table)));
      EXPECT_EQ(idOf(name), ask(*query<IObjectClass>(opened(name)), &IObjectClass::get_ObjectClassID));
      EXPECT_EQ(modelOf(name), u"M" + table);
    }
    check(name->putref_WorkspaceName(nullptr));
    int32_t id = 0;
    // Without a workspace the ID cannot be fetched, and the one from Signs must not be returned in
    // its place.
    EXPECT_EQ(query<IObjectClassName>(name)->get_ObjectClassID(&id), E_FAIL);

    EXPECT_EQ(query<IObjectClassNameImpl>(name)->put_ObjectClassID(-2), E_INVALIDARG);
    // -1 is a valid ID to give, while -2 is refused. Given values stay when the name changes, so
    // Parks reports -1 below although it has a real ID.
    check(query<IObjectClassNameImpl>(name)->put_ObjectClassID(-1));
    check(query<IModelInfo>(name)->put_ModelName(BString(u"Given")));
    check(name->put_Name(BString(u"Parks")));
    EXPECT_EQ(idOf(name), -1);
    EXPECT_EQ(modelOf(name), u"Given");
  }
}

TEST_F(DatasetNameTest, OnlyARealClassIdIsRemembered) {
  const auto name = query<IObjectClassName>(town_.name(CLSID_TableName, u"Late"));
  int32_t id = 0;
  // A table made by plain SQL has no class ID, which gives S_FALSE and -1. That answer must not be
  // remembered, because the table may become a class later.
  check(town_.workspace->ExecuteSQL(BString(u"CREATE TABLE Late (a INTEGER)")));
  EXPECT_EQ(name->get_ObjectClassID(&id), S_FALSE);
  EXPECT_EQ(id, -1);

  check(town_.workspace->ExecuteSQL(BString(u"DROP TABLE Late")));
  // The same name object now finds a real ID, since this table is created through the library.
  stored::newTable(town_.workspace, u"Late", stored::newFields({stored::newField(u"OBJECTID", vornFieldTypeOID)}));
  EXPECT_EQ(name->get_ObjectClassID(&id), S_OK);
  // With the table gone, the ID can only come from what the name remembered.
  check(town_.workspace->ExecuteSQL(BString(u"DROP TABLE Late")));
  EXPECT_EQ(ask(*name, &IObjectClassName::get_ObjectClassID), id);
}

TEST_F(DatasetNameTest, FileStatisticsExistOnlyInAFileSystemWorkspace) {
  const Town files(folder_.file("files.db"), CLSID_FolderWorkspaceFactory);
  const auto name = files.name(CLSID_TableName, u"Owners");
  // The interface is offered only while the name belongs to a file system workspace. After the
  // change of workspace at the end, the same object no longer has it.
  const auto statistics = query<IDatasetNameFileStat2>(name);
  ASSERT_TRUE(statistics);
  // A size outside 0 to INT32_MAX is reported as INT32_MAX in 32 bits: 7 stays 7, but both 2^32
  // and -5 are capped.
  for (const auto& [size, reported] : {std::pair{int64_t{7}, 7}, {int64_t{1} << 32, INT32_MAX}, {-5, INT32_MAX}}) {
    check(statistics->put_StatSize64(size));
    EXPECT_EQ(ask(*statistics, &IDatasetNameFileStat::get_StatSize), reported);
  }
  // Setting an unknown kind succeeds without effect. Afterwards 2 returns the 9, 1 returns -1
  // because it was never set, and the unknown kinds -1 and 3 return 0. The initial 5 shows that
  // the output is written each time.
  for (const int32_t kind : {-1, 2, 3}) check(statistics->put_StatTime(kind, 9));
  for (const auto& [kind, expected] : {std::pair{-1, 0}, {1, -1}, {2, 9}, {3, 0}}) {
    int32_t time = 5;
    check(statistics->get_StatTime(kind, &time));
    EXPECT_EQ(time, expected);
  }
  check(name->putref_WorkspaceName(town_.workspaceName.get()));
  EXPECT_FALSE(query<IDatasetNameFileStat>(name));
}

// The name of a dataset that an extension manages.
struct ExtensionDatasetName final : Implements<ExtensionDatasetName, Extends<FdbDatasetName>> {
  static constexpr ClassInfo about{};
  // The caller chooses the type, so the name can have one that the library has no class for.
  // Nothing here opens it, so open returns null.
  explicit ExtensionDatasetName(int32_t type) : Implements(NameTraits{.type = vornDatasetType{type}}) { name_ = u"E"; }
  Ref<IUnknown> open() override { return {}; }
};

TEST_F(DatasetNameTest, AFeatureClassNameSortsItsParentsByType) {
  const auto name = query<IDatasetName2>(newName(CLSID_FeatureClassName, u"Signs"));
  const auto extension = make<ExtensionDatasetName, IDatasetName>(33);
  // The name starts with no parent at all. The extension is added twice with S_OK but is listed
  // once below.
  for (const auto& parent : {town_.name(CLSID_FeatureDatasetName, u"Roads"), extension, extension})
    EXPECT_EQ(name->AddParentName(parent.get()), S_OK);
  EXPECT_EQ(parentNames(name, vornDTFeatureDataset), Strings{"Roads"});
  EXPECT_EQ(parentNames(name, 33), Strings{"E"});
  EXPECT_EQ(parentNames(name, 19), Strings{});
  // Roads is the only source of a workspace here, so opening works only if AddParentName really
  // attached it.
  EXPECT_EQ(resultOfOpen(name), S_OK);

  // A feature class cannot be a parent, so the type is refused. Asking for table parents is an
  // error too, whereas type 19 above merely has none.
  EXPECT_EQ(name->AddParentName(name.get()), error::InvalidDatasetType);
  EXPECT_EQ(name->GetParentNames(vornDTTable, Ref<IEnumDatasetName>().out()), error::InvalidDatasetType);
}

TEST_F(DatasetNameTest, ATopologyNameNamesItsTablesByTheDatasetId) {
  const auto name = query<ITopologyName>(town_.nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules"));
  const int32_t id = ask(*query<ITopologyIdentity>(opened(name)), &ITopologyIdentity::get_ID);
  check(query<ITopologyNameImpl>(name)->put_DatasetID(id));
  // The two IDs are made to differ, so a table name built from the topology ID would not match.
  check(query<ITopologyNameImpl>(name)->put_TopologyID(id + 1));

  // With a dataset ID of 5, the tables are T_5_DirtyAreas, T_5_PointErrors and so on.
  const std::string prefix = "T_" + std::to_string(id);
  EXPECT_EQ(nameOf(opened(ask(*name, &ITopologyName::get_MetadataTableName))), prefix + "_DirtyAreas");
  Ref<IName> table;
  for (const auto& [type, suffix] : {std::pair{vornGeometryPoint, "_PointErrors"},
                                     {vornGeometryPolyline, "_LineErrors"},
                                     {vornGeometryPolygon, "_PolyErrors"}}) {
    check(name->get_MetadataTableNameByType(type, table.out()));
    EXPECT_EQ(nameOf(opened(table)), prefix + suffix);
  }
  // Errors have tables only for points, lines and polygons.
  EXPECT_EQ(name->get_MetadataTableNameByType(vornGeometryMultipoint, table.out()), E_INVALIDARG);
  check(name->put_FeatureDatasetName(nullptr));
  // The IDs are still set, but without the feature dataset there is no workspace in which to name
  // a table.
  EXPECT_EQ(name->get_MetadataTableName(table.out()), E_UNEXPECTED);
}

TEST_F(DatasetNameTest, ALoadedTopologyNameFindsItsTablesWithoutAnId) {
  const auto listed = ask(*query<IDataset>(opened(town_.nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules"))),
                          &IDataset::get_FullName);
  // The stream does not carry the dataset ID, so the loaded name has to find its tables by looking
  // up the topology by name.
  const auto loaded = query<ITopologyName>(throughStream(listed.get()));
  EXPECT_EQ(nameOf(opened(ask(*loaded, &ITopologyName::get_MetadataTableName))),
            nameOf(ask(*query<ITopologyName>(listed), &ITopologyName::get_MetadataTableName)));
  // The lookup does not store what it found: the ID still reads -1 afterwards.
  EXPECT_EQ(ask(*query<ITopologyNameImpl>(loaded), &ITopologyNameImpl::get_DatasetID), -1);

  // A changed name must be looked up again, so the earlier success cannot hide that this topology
  // does not exist.
  check(query<IDatasetName>(loaded)->put_Name(BString(u"Missing")));
  EXPECT_EQ(loaded->get_MetadataTableName(Ref<IName>().out()), error::DatasetNotFound);
}

TEST(UnknownDatasetNameTest, HasNoTypeAndAFixedCategory) {
  const auto name = newName(CLSID_UnknownDatasetName, u"Future");
  // Starts as 0, so the -1 below shows that the output is written even though the call fails.
  vornDatasetType type{};
  EXPECT_EQ(name->get_Type(&type), error::DatasetUnknown);
  EXPECT_EQ(type, -1);
  EXPECT_NE(stored::lastError().find("unknown to this version"), std::string::npos);
  // Setting the category succeeds but has no effect.
  check(name->put_Category(BString(u"Table")));
  EXPECT_EQ(ask(*name, &IDatasetName::get_Category).view(), u"Unknown Dataset");
  EXPECT_FALSE(query<IPersistStream>(name));
}

}  // namespace
}  // namespace vorn::named
