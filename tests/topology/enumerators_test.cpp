/*
 * Tests the factories that enumerate the relationship classes, topologies and networks of a
 * feature dataset, either as names or as opened datasets. The helpers choose the factory by Kind,
 * so one test can loop over all three kinds against the workspace that City builds.
 * EnumeratorSources runs its tests with and without schema caches, and the step log of the wrapped
 * workspace tells which source was read. The other tests use the wrapper mainly to inject failures
 * or hide interfaces, and the last fixture uses a folder workspace.
 */
#include "framework/collections/enumerators.h"

#include <vorn/dataset_enumerators.h>
#include <vorn/schema_caches.h>
#include <vorn/workspace_extensions.h>

#include "framework/text/upper_case.h"
#include "topology/city.h"

namespace vorn {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

// The values index kInRoads and the expected lists in the tests, so their order must match the
// order there.
enum Kind { Relationships, Topologies, Networks };
constexpr Kind kKinds[] = {Relationships, Topologies, Networks};
// Names stand in the order in which City creates them. Surface before Signage shows that the
// enumerators do not sort by name.
const Strings kInRoads[] = {{"StreetLanes", "StreetSigns"}, {"Surface", "Signage"}, {"Traffic", "Transit"}};

auto relationshipFactory() { return create<IRelationshipClassEnumFactoryImpl>(CLSID_RelationshipClassEnumFactoryImpl); }
auto topologyFactory() { return create<ITopologyEnumFactoryImpl>(CLSID_TopologyEnumFactoryImpl); }
auto networkFactory() { return create<IGeometricNetworkEnumFactoryImpl>(CLSID_GeometricNetworkEnumFactoryImpl); }

// Returns the HRESULT unchecked, so that tests can expect failures. namesOf is the variant for
// calls that must succeed.
HRESULT enumerate(Kind kind, const Ref<IDatasetName>& container, Ref<IEnumDatasetName>& names) {
  const BString category(u"Category");
  if (kind == Topologies) return topologyFactory()->CreateNameEnum(container.get(), category, names.out());
  if (kind == Networks) return networkFactory()->CreateNameEnum(container.get(), category, names.out());
  return relationshipFactory()->CreateNameEnumForFeatureDataset(container.get(), category, names.out());
}
Ref<IEnumDatasetName> namesOf(Kind kind, const Ref<IDatasetName>& container) {
  Ref<IEnumDatasetName> names;
  check(enumerate(kind, container, names));
  return names;
}
Strings list(Kind kind, const Ref<IDatasetName>& container) { return namesIn(namesOf(kind, container)); }

Ref<IEnumDataset> datasetsOf(Kind kind, const Ref<IDatasetName>& container) {
  Ref<IEnumDataset> datasets;
  check(kind == Topologies ? topologyFactory()->CreateDatasetEnum(container.get(), nullptr, datasets.out())
        : kind == Networks
            ? networkFactory()->CreateDatasetEnum(container.get(), nullptr, datasets.out())
            : relationshipFactory()->CreateDatasetEnumForFeatureDataset(container.get(), nullptr, datasets.out()));
  return datasets;
}

// Starts from the beginning, so one enumerator can be searched repeatedly and in any order. The
// comparison is case-sensitive, and the enumerator is left just behind the match.
Ref<IDatasetName> find(const Ref<IEnumDatasetName>& names, const std::string& wanted) {
  check(names->Reset());
  Ref<IDatasetName> name;
  while (fetched(names->Next(name.out())) && nameOf(name) != wanted) continue;
  return name;
}

// Runs each test once on the system tables and once on the schema caches.
class EnumeratorSources : public City, public testing::WithParamInterface<bool> {
 protected:
  // City's constructor has already filled the workspace when caching starts.
  EnumeratorSources() { check(isCached() ? query<IWorkspaceSchemaCacheImpl>(workspace_)->StartCaching() : S_OK); }
  ~EnumeratorSources() override {
    // With caches the wrapper must have seen no query step. Without them it must have seen at
    // least one, but only if the test asked for a name through the wrapper.
    EXPECT_EQ(wrapper_->log.steps == 0, isCached() || !usesWrapper_) << "the wrong source was read";
    EXPECT_EQ(isCached() ? query<IWorkspaceSchemaCacheImpl>(workspace_)->StopCaching() : S_OK, S_OK);
  }
  static bool isCached() { return GetParam(); }
  // Records that the wrapper is in use. A test that calls this without caches must go on to read
  // something, or the destructor reports the wrong source.
  Ref<IDatasetName> in(std::u16string_view dataset) {
    usesWrapper_ = true;
    return wrapper_->featureDatasetName(dataset);
  }

  // The base class is constructed before this member, so the workspace to wrap exists by then.
  const Ref<wrapped::Workspace> wrapper_ = wrap();
  bool usesWrapper_ = false;
};
INSTANTIATE_TEST_SUITE_P(, EnumeratorSources, testing::Bool(),
                         [](const auto& info) { return info.param ? "Cache" : "Sql"; });

TEST_P(EnumeratorSources, ListAndOpenWhatOneFeatureDatasetHolds) {
  const Strings inWater = {"RiverPipes", "Shores", "Flow"};
  for (const Kind kind : kKinds) {
    // The odd spelling shows that the feature dataset is found regardless of case.
    EXPECT_THAT(list(kind, in(u"rOADS")), ElementsAreArray(kInRoads[kind]));
    EXPECT_THAT(list(kind, in(u"Water")), ElementsAre(inWater[kind]));
    EXPECT_THAT(namesIn(datasetsOf(kind, in(u"Roads"))), ElementsAreArray(kInRoads[kind]));
  }
}

TEST_P(EnumeratorSources, NamesCarryTheStoredProperties) {
  // Only StreetSigns is changed, so StreetLanes shows the values that it was created with. The
  // NULL must read as false.
  execute(
      u"UPDATE vorn_RelationshipClasses SET Cardinality = 3, Notification = 4, IsComposite = NULL, "
      u"IsAttributed = 1 WHERE Name = 'StreetSigns'");
  const auto roads = in(u"Roads");
  const auto relationships = namesOf(Relationships, roads);
  const auto properties = [&](const char* name) {
    const auto found = query<IRelationshipClassName>(find(relationships, name));
    EXPECT_EQ(ask(*found, &IRelationshipClassName::get_FeatureDatasetName), roads);
    // VARIANT_TRUE is -1, so the stored 1 of IsAttributed has to come back converted and not as
    // the raw number.
    return std::vector<int>{
        ask(*found, &IRelationshipClassName::get_Cardinality), ask(*found, &IRelationshipClassName::get_Notification),
        ask(*found, &IRelationshipClassName::get_IsComposite), ask(*found, &IRelationshipClassName::get_IsAttributed)};
  };
  EXPECT_THAT(properties("StreetLanes"), ElementsAre(2, 2, VARIANT_TRUE, VARIANT_FALSE));
  EXPECT_THAT(properties("StreetSigns"), ElementsAre(3, 4, VARIANT_FALSE, VARIANT_TRUE));

  const auto signage = find(namesOf(Topologies, roads), "Signage");
  EXPECT_EQ(ask(*signage, &IDatasetName::get_Category).view(), u"Category");
  EXPECT_EQ(ask(*query<ITopologyName>(signage), &ITopologyName::get_FeatureDatasetName), roads);
  // Signage is the second topology that City creates, so its id differs from that of the first
  // row.
  EXPECT_EQ(ask(*query<ITopologyNameImpl>(signage), &ITopologyNameImpl::get_TopologyID), 2);
  EXPECT_EQ(ask(*query<ITopologyNameImpl>(signage), &ITopologyNameImpl::get_DatasetID), 2);

  const auto transit = query<IGeometricNetworkName>(find(namesOf(Networks, roads), "Transit"));
  EXPECT_EQ(ask(*transit, &IGeometricNetworkName::get_FeatureDatasetName), roads);
}

// Passes the plain workspace and never calls in, so the destructor expects an untouched wrapper in
// both modes.
TEST_P(EnumeratorSources, WorkspaceLevelListsRelationshipClassesOutsideOrEverywhere) {
  Ref<IEnumDatasetName> names;
  ASSERT_EQ(relationshipFactory()->CreateNameEnumForWorkspace(workspace_.get(), nullptr, VARIANT_FALSE, names.out()),
            S_OK);
  EXPECT_THAT(namesIn(names), ElementsAre("Crossings"));
  Ref<IEnumDataset> datasets;
  // The flag is 1 and not VARIANT_TRUE, so any nonzero value must count as true. The result then
  // includes classes inside the feature datasets as well as Crossings.
  ASSERT_EQ(relationshipFactory()->CreateDatasetEnumForWorkspace(workspace_.get(), nullptr, 1, datasets.out()), S_OK);
  EXPECT_THAT(namesIn(datasets), ElementsAre("StreetLanes", "StreetSigns", "RiverPipes", "Crossings"));
}

TEST_P(EnumeratorSources, FindFeatureDatasetsWithUnusualNames) {
  // The first text of each pair is an SQL literal with its quotes, the second is the name to look
  // up. 'O''Hare' stores O'Hare, which o'hare must find. Straße matches STRASSE because ß becomes
  // SS in upper case.
  for (const auto& [stored, asked] : {std::pair{u"'O''Hare'", u"o'hare"},
                                      {u"'Straße'", u"STRASSE"},
                                      {u"'Straße'", u"straße"},
                                      {u"'x'' OR ''1''=''1'", u"x' OR '1'='1"}}) {
    // The condition selects the dataset that is not Roads, because its name has changed since the
    // previous round.
    execute((u"UPDATE vorn_FeatureDatasets SET Name = " + std::u16string(stored) + u" WHERE Name <> 'Roads'").c_str());
    EXPECT_THAT(list(Topologies, in(asked)), ElementsAre("Shores")) << toUtf8(asked);
  }
}

// A workspace whose only extension keeps one relationship class private.
class Secretive final
    : public Implements<Secretive, IWorkspaceExtensionManager, IWorkspaceExtension, Extends<wrapped::Workspace>> {
 public:
  static constexpr ClassInfo about{};
  using Implements::Implements;

  // Claims two extensions, although only the one at index 1 can be fetched.
  HRESULT get_ExtensionCount(VARIANT_BOOL, VARIANT_BOOL, int32_t* count) noexcept override { return answer(count, 2); }
  HRESULT get_Extension(int32_t index, VARIANT_BOOL, VARIANT_BOOL, IWorkspaceExtension** out) noexcept override {
    // The failure at index 0 must not stop the factory from asking the next extension. The object
    // serves as both the manager and the extension.
    return index == 0 ? E_FAIL : answer(out, static_cast<IWorkspaceExtension*>(this));
  }
  HRESULT GetPrivateDatasetNames(vornDatasetType type, IEnumBSTR** names) noexcept override {
    // The spelling differs from StreetLanes in case only, so hiding must ignore case. Surface is
    // reported for every type, yet the topology of that name must stay visible.
    const std::vector<std::u16string> hidden{type == vornDTRelationshipClass ? u"STREETlanes" : u"", u"Surface"};
    return produce(names, [&] { return make<EnumBSTR, IEnumBSTR>(hidden); });
  }
  HRESULT get_Count(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Item(int32_t, IWorkspaceExtension**) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsRegistered(int32_t, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT GetExtensionForType(vornDatasetType, VARIANT_BOOL, IWorkspaceExtension**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_GUID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT GetOtherTableNames(IEnumBSTR**) noexcept override { return E_NOTIMPL; }
};

TEST_P(EnumeratorSources, ExtensionsHideOnlyRelationshipClasses) {
  // Uses a wrapper of its own instead of the fixture's, so the source that was read is checked at
  // the end of the test.
  const auto workspace = wrap<Secretive>();
  EXPECT_THAT(list(Relationships, workspace->featureDatasetName(u"Roads")), ElementsAre("StreetSigns"));
  EXPECT_THAT(list(Topologies, workspace->featureDatasetName(u"Roads")), ElementsAre("Surface", "Signage"));
  EXPECT_EQ(workspace->log.steps == 0, isCached());
}

using Enumerators = City;

// Creating an enumerator must already read all rows, since even a failure at the fetch after the
// last row is returned by the creating call. Roads holds two datasets of each kind, so step 0
// evaluates the query, steps 1 and 2 fetch rows and step 3 finds the end.
TEST_F(Enumerators, AFailureAtAnyStepIsReturned) {
  for (const Kind kind : kKinds) {
    for (int step = 0; step < 4; ++step) {  // Evaluate, two rows and the end
      const auto workspace = wrap();
      workspace->log.failingStep = step;
      Ref<IEnumDatasetName> names;
      EXPECT_EQ(enumerate(kind, workspace->featureDatasetName(u"Roads"), names), error::DatabaseError) << kind << step;
      // A failure after the first row must not hand out a partial list.
      EXPECT_EQ(names, nullptr);
    }
  }
}

TEST_F(Enumerators, AnUnreadableColumnOrCatalogFlagIsAFailure) {
  for (const Kind kind : kKinds) {
    const auto workspace = wrap();
    Ref<IEnumDatasetName> names;
    workspace->log.lacksColumns = true;
    EXPECT_EQ(enumerate(kind, workspace->featureDatasetName(u"Roads"), names), E_FAIL);
    // The columns are still missing here, so the new error shows that the catalog flag is asked
    // before the columns are read.
    workspace->usesCatalogResult = error::DatabaseError;
    EXPECT_EQ(enumerate(kind, workspace->featureDatasetName(u"Roads"), names), error::DatabaseError);
  }
}

// A missing table when the query starts means that there is nothing to list. The same error at
// step 2, after a row has been read, is a real failure.
TEST_F(Enumerators, AMissingSystemTableIsEmptyOnlyAtTheStart) {
  const auto workspace = wrap();
  workspace->log = {.failingStep = 0, .failure = error::TableNotFound};
  EXPECT_THAT(list(Topologies, workspace->featureDatasetName(u"Roads")), IsEmpty());
  // Assigning a new log also resets what the first listing recorded.
  workspace->log = {.failingStep = 2, .failure = error::TableNotFound};
  Ref<IEnumDatasetName> names;
  EXPECT_EQ(enumerate(Topologies, workspace->featureDatasetName(u"Roads"), names), error::TableNotFound);
}

TEST_F(Enumerators, SqlTextInANameMatchesNothing) {
  using namespace std::string_view_literals;
  const auto workspace = wrap();
  // The sv suffix keeps the null character in the fourth name, which has six characters and must
  // not match Roads. The percent sign would match everything if the names were compared with LIKE.
  // The last two names contain dots, so that the SQL text falls into the qualifying parts.
  for (const std::u16string_view name : {u"x' OR '1'='1"sv, u"Roads' --"sv, u"'; DELETE FROM vorn_Topologies; --"sv,
                                         u"Roads\0"sv, u"%"sv, u"x' OR 1 = 1 OR '.Roads"sv, u"' OR 1 OR '.x.Roads"sv})
    for (const Kind kind : kKinds) EXPECT_THAT(list(kind, workspace->featureDatasetName(name)), IsEmpty());
  // The topologies are still there, so the DELETE text was not executed.
  EXPECT_THAT(list(Topologies, workspace->featureDatasetName(u"Water")), ElementsAre("Shores"));
}

// The parts are database, owner and name, compared regardless of case, and parts left out of the
// request match any value. The returned names carry the stored parts, as in Gis.Ann.Shores.
TEST_F(Enumerators, QualifiedNamesAreMatchedAndReturnedWithTheirParts) {
  execute(u"UPDATE vorn_FeatureDatasets SET DatabaseName = 'Gis', Owner = 'Ann'");
  execute(u"UPDATE vorn_Topologies SET DatabaseName = 'Gis', Owner = 'Ann'");
  execute(u"UPDATE vorn_GeomNetworks SET DatabaseName = '', Owner = 'Ann'");
  const auto workspace = wrap();
  // In the last name the owner is left out, and then the foreign database is not compared either.
  for (const char16_t* name : {u"Water", u"ann.Water", u"gis.ann.Water", u"other..Water"}) {
    EXPECT_THAT(list(Topologies, workspace->featureDatasetName(name)), ElementsAre("Gis.Ann.Shores")) << toUtf8(name);
    EXPECT_THAT(list(Networks, workspace->featureDatasetName(name)), ElementsAre("Ann.Flow"));
  }
  // Here an owner is given, so a wrong owner or a wrong database excludes the dataset.
  for (const char16_t* name : {u"bob.Water", u"other.ann.Water"})
    EXPECT_THAT(list(Topologies, workspace->featureDatasetName(name)), IsEmpty()) << toUtf8(name);
}

// Lets the database compare its own UPPER with the result of MakeUpper. The table has rows, so a
// row comes back exactly if the two agree. The texts include letters that grow, such as ß to SS,
// and one outside the 16-bit range.
TEST_F(Enumerators, MakeUpperAgreesWithSql) {
  for (const char16_t* text : {u"straße", u"ıi", u"ǆŉ", u"ﬃ", u"ὀδυσσεύς", u"𐐨"}) {
    const auto definition = ask(*query<IWorkspaceOpen>(workspace_), &IWorkspaceOpen::CreateQueryDefinition);
    check(definition->put_Tables(BString(u"vorn_Topologies")));
    check(definition->put_SubFields(BString(u"ID")));
    check(definition->put_WhereClause(BString(u"UPPER('" + std::u16string(text) + u"') = '" + MakeUpper(text) + u"'")));
    EXPECT_NE(ask(*ask(*definition, &IQueryDefinition::Evaluate), &ICursor::NextRow), nullptr) << toUtf8(text);
  }
}

TEST_F(Enumerators, InterfacesFollowTheModeAndShareOnePosition) {
  const auto roads = wrap()->featureDatasetName(u"Roads");
  for (const Kind kind : kKinds) {
    EXPECT_EQ(query<IEnumDataset>(namesOf(kind, roads)), nullptr);
    EXPECT_EQ(query<IEnumDatasetName>(datasetsOf(kind, roads)), nullptr);
    // Only relationship classes have this additional typed interface.
    EXPECT_EQ(bool(query<IEnumRelationshipClass>(datasetsOf(kind, roads))), kind == Relationships);
  }
  const auto names = namesOf(Relationships, roads);
  // Both variables refer to one enumerator. Taking the first of two items through one interface
  // leaves a single item for the other, and a reset through one rewinds both.
  const auto classes = query<IEnumRelationshipClass>(names);
  const std::string first = nameOf(query<IDataset>(ask(*classes, &IEnumRelationshipClass::Next)));
  EXPECT_THAT(namesIn(names), ElementsAre(testing::Ne(first)));
  EXPECT_THAT(namesIn(names), IsEmpty());
  EXPECT_EQ(classes->Reset(), S_OK);
  EXPECT_EQ(nameOf(ask(*names, &IEnumDatasetName::Next)), first);
}

// Both enumerators exist before the deletion. The names are already read by then, while a dataset
// is opened when its turn comes, so the deleted one is skipped without an error.
TEST_F(Enumerators, ADeletedDatasetKeepsItsNameButIsNotOpened) {
  const auto roads = wrap()->featureDatasetName(u"Roads");
  const auto names = namesOf(Topologies, roads);
  const auto datasets = datasetsOf(Topologies, roads);
  ASSERT_EQ(openTopology(u"Surface")->Delete(), S_OK);
  EXPECT_THAT(namesIn(names), ElementsAre("Surface", "Signage"));
  EXPECT_THAT(namesIn(datasets), ElementsAre("Signage"));
}

TEST_F(Enumerators, OnlyEnumeratorsOfDatasetsKeepTheFileOpen) {
  // The name is assembled by hand from the workspace's name, so that it holds no open workspace.
  const auto roads = create<IDatasetName>(CLSID_FeatureDatasetName);
  check(roads->put_Name(BString(u"Roads")));
  check(roads->putref_WorkspaceName(
      query<IWorkspaceName>(ask(*query<IDataset>(workspace_), &IDataset::get_FullName)).get()));
  // The fixture's own reference would keep the file open and hide what the enumerators do.
  workspace_ = nullptr;
  const auto names = namesOf(Relationships, roads);
  // The enumerator of names is still alive at this point, so it has let go of the workspace that
  // it read from.
  EXPECT_FALSE(isFileOpen());
  auto datasets = datasetsOf(Relationships, roads);
  EXPECT_TRUE(isFileOpen());
  datasets = nullptr;
  EXPECT_FALSE(isFileOpen());
}

TEST_F(Enumerators, RefuseIncompleteArgumentsAndWorkspaces) {
  Ref<IEnumDatasetName> names;
  for (const Kind kind : kKinds) {
    EXPECT_EQ(enumerate(kind, nullptr, names), E_POINTER);
    // This name has no workspace to search in, which is reported differently from a null argument.
    EXPECT_EQ(enumerate(kind, create<IDatasetName>(CLSID_FeatureDatasetName), names), E_FAIL);
    const auto workspace = wrap();
    // The wrapper then behaves like a workspace without ISQLSyntax, and the failed query for that
    // interface must reach the caller.
    workspace->hidden = ISQLSyntax::iid;
    EXPECT_EQ(enumerate(kind, workspace->featureDatasetName(u"Roads"), names), E_NOINTERFACE);
  }
  const auto factory = relationshipFactory();
  EXPECT_EQ(factory->CreateNameEnumForWorkspace(nullptr, nullptr, 0, names.out()), E_POINTER);
  // The factory is a valid object but no workspace, and gets the same answer as null.
  EXPECT_EQ(factory->CreateNameEnumForWorkspace(factory.get(), nullptr, 0, names.out()), E_POINTER);
}

struct FolderEnumerators : City {
  FolderEnumerators() : City(CLSID_FolderWorkspaceFactory) {}
};

TEST_F(FolderEnumerators, ListOnlyRelationshipClasses) {
  const auto workspace = wrap();
  const auto roads = workspace->featureDatasetName(u"Roads");
  EXPECT_THAT(list(Topologies, roads), IsEmpty());
  EXPECT_THAT(list(Networks, roads), IsEmpty());
  // Stands before the relationship classes are listed, so it covers topologies and networks alone.
  // For those, no query may be sent at all.
  EXPECT_EQ(workspace->log.steps, 0);
  EXPECT_THAT(list(Relationships, roads), ElementsAreArray(kInRoads[Relationships]));
}

}  // namespace
}  // namespace vorn
