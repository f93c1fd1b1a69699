// What an upgraded workspace contains.
#include <vorn/back_end.h>
#include <vorn/class_ids.h>
#include <vorn/class_membership.h>
#include <vorn/row_owner.h>
#include <vorn/workspace_extensions.h>

#include "catalog_upgrade/upgrades.h"
#include "framework/classes/uid_of.h"
#include "framework/collections/enumerators.h"
#include "spatial/classes.h"
#include "support/only_extension.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The names of a topology's private classes contain its id. An empty path may be null.
std::vector<std::string> catalogWithoutIds(const std::string& path) {
  auto rows = catalogIn(path);
  // One of the two groups is empty in each match, so a single replacement serves both:
  // T_12_Points|NULL becomes T__Points| because the digits and the NULL are dropped.
  for (std::string& row : rows) row = std::regex_replace(row, std::regex("(T_)[0-9]+|(\\|)NULL"), "$1$2");
  // Sorting follows the replacement, so that neither the ids nor the order of the rows in the file
  // can cause a difference.
  std::ranges::sort(rows);
  return rows;
}

TEST_F(UpgradeTest, AnUpgradedFileEqualsANewOneWithTheSameDatasets) {
  const Folder newFolder;
  {
    // The same fill makes the reference file and the files to upgrade, so a difference found below
    // comes from the upgrade and not from the content. The inner scope gives up the workspace
    // before its file is read.
    const auto newer = newWorkspaceOf(Kind::Newer, newFolder.file());
    fill(newer);
  }
  // Leaves out the system's own classes, whose names begin with GDB_. The ids of the others must
  // survive the upgrade, which the comparison with idsBefore checks.
  const std::string classIds = "SELECT ID, Name FROM vorn_ObjectClasses WHERE NOT Name GLOB 'GDB_*'";
  for (const Guid& factory :
       {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory, CLSID_PersonalWorkspaceFactory}) {
    const Folder folder;
    auto workspace = newWorkspaceOf(Kind::Older, folder.file(), factory);
    fill(workspace);
    const auto idsBefore = rowsIn(folder.file(), classIds);

    const auto messages = make<Messages, Messages>();
    const auto upgrader = newUpgrader(workspace);
    check(upgrader->putref_GPMessages(messages.get()));
    EXPECT_EQ(upgrader->CheckPrerequisites(VARIANT_TRUE), S_OK) << log();
    ASSERT_EQ(upgrader->Upgrade(), S_OK) << log();
    EXPECT_THAT(messages->texts(), Not(Contains(testing::StartsWith("warning"))));
    // The bool on the right counts as 1 or 0: the message must appear exactly once for the
    // personal factory and not at all for the other two.
    EXPECT_EQ(std::ranges::count(messages->texts(), "Fixed OID for Access."),
              factory == CLSID_PersonalWorkspaceFactory);

    workspace = nullptr;
    EXPECT_EQ(rowsIn(folder.file(), classIds), idsBefore);
    EXPECT_THAT(differences(systemSchemaIn(folder.file()), systemSchemaIn(newFolder.file())), IsEmpty());
    EXPECT_THAT(differences(catalogWithoutIds(folder.file()), catalogWithoutIds(newFolder.file())), IsEmpty());
    // These compare names and counts instead of whole rows. For Documentation and ItemInfo, what
    // counts is which items have one, not what it says.
    for (const char* sql :
         {"SELECT Name FROM GDB_ItemTypes", "SELECT Name FROM GDB_ItemRelationshipTypes",
          "SELECT DatasetType, count(*) FROM vorn_DatasetItems GROUP BY 1", "SELECT count(*) FROM vorn_Unpublished",
          "SELECT Name FROM GDB_Items WHERE Documentation IS NOT NULL",
          "SELECT Name FROM GDB_Items WHERE ItemInfo IS NOT NULL"})
      EXPECT_EQ(rowsIn(folder.file(), sql), rowsIn(newFolder.file(), sql)) << sql;
  }
}

TEST_F(UpgradeTest, TheUpgradedWorkspaceWorksThroughItsCatalog) {
  auto workspace = older();
  fill(workspace);
  ASSERT_EQ(newUpgrader(workspace)->Upgrade(), S_OK) << log();
  EXPECT_EQ(log(), "(no file)");
  for (const bool isReopened : {false, true}) {  // the workspace that was upgraded stays usable
    // The old workspace is released first. A plain assignment would call openWorkspace while the
    // old one was still held, and the second round would not start from the file alone.
    if (isReopened) workspace = nullptr, workspace = openWorkspace(folder_.file());
    EXPECT_EQ(titleOf(openTable(workspace, u"Trees").get()), "Old trees");
    EXPECT_EQ(titleOf(datasetsOf(workspace, vornDTFeatureDataset).front().get()), "All roads");
    EXPECT_EQ(titleOf(workspace.get()), "The town");
  }

  const auto catalog = catalogOf(workspace);
  Ref<ICatalogItem> streets;
  ASSERT_EQ(catalog->GetItemByPath(kFeatureClassItemType, BString(u"\\Roads\\Streets"), streets.out()), S_OK)
      << lastError();
  Ref<ICatalogItemsResultPortion> portion;
  // Finds items by their extent, so the upgrade must have stored shapes that a spatial search can
  // use, not just names and paths.
  const auto isHere = lying(vornSpatialRelIntersects, in(kUtm32, envelope(0, 0, 50, 50)));
  ASSERT_EQ(catalog->SearchItems(isHere.get(), nullptr, portion.out()), S_OK) << lastError();
  EXPECT_GT(ask(*ask(*portion, &ICatalogItemsResultPortion::get_CatalogItems), &ICatalogItems::get_Count), 0);

  // The cache is on while the schema changes. The next checks read the file itself, so a new field
  // that reached the cache but not the stored definition would be noticed.
  EXPECT_EQ(query<ICatalogDatasetSchemaCache>(catalog)->EnableCache(), S_OK) << lastError();
  const auto trees = openTable(workspace, u"Trees");
  EXPECT_EQ(trees->AddField(newField(u"Age", vornFieldTypeInteger).get()), S_OK) << lastError();
  EXPECT_THAT(rowsIn(folder_.file(), "SELECT CAST(Definition AS TEXT) FROM GDB_Items WHERE Name = 'Trees'"),
              Contains(HasSubstr("<Name>Age</Name>")));
  // Deleting the table must remove its item too, both from the file and from what the open
  // workspace finds.
  EXPECT_EQ(query<IDataset>(trees)->Delete(), S_OK) << lastError();
  EXPECT_THAT(catalogIn(folder_.file()), Not(Contains(testing::StartsWith("Trees|\\Trees|Table"))));
  EXPECT_EQ(itemNamed(workspace, kTableItemType, u"Trees"), nullptr);
}

// --- Stand-ins for what no stored workspace has ----------------------------------------------------

class Marker final : public Implements<Marker, IHistoricalMarker> {
 public:
  static constexpr ClassInfo about{.name = u"Marker"};
  // ExtensionsTakePart looks for this name among the catalog's items.
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"Opening day"); }
  HRESULT get_TimeStamp(VARIANT* time) noexcept override { return answer(time, Variant(4.0)); }
};

// Answers for a workspace's historical markers with a list of one Marker, so that the upgrade has
// a marker to turn into an item.
class History final : public Overlay<IHistoricalMarkers> {
 public:
  using Overlay::Overlay;
  HRESULT get_HistoricalMarkers(IEnumHistoricalMarker** markers) noexcept override {
    // Builds a new enumerator at each call, so that each caller starts at the first marker.
    return produce(markers, [] {
      return make<SimpleEnumerator2<IEnumHistoricalMarker>, IEnumHistoricalMarker>(
          std::vector{make<Marker, IHistoricalMarker>()});
    });
  }
};

// An extension that keeps datasets of its own.
class Extension final : public Implements<Extension, IWorkspaceExtension, IWorkspaceExtensionImpl> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("22EFDF34-A07A-4A69-9564-B1999259CFE7"), .name = u"Extension", .isCreatable = false};
  explicit Extension(bool fails) : fails_(fails) {}
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"Gardens"); }
  HRESULT get_GUID(IUID** clsid) noexcept override {
    return produce(clsid, [] { return uidOf(about.clsid); });
  }
  // The extension offers no names here or in GetOtherTableNames. It takes part through
  // UpgradeItems and DeleteUpgradedTables.
  HRESULT GetPrivateDatasetNames(vornDatasetType, IEnumBSTR** names) noexcept override { return clearOut(names); }
  HRESULT GetOtherTableNames(IEnumBSTR** names) noexcept override { return clearOut(names); }

  // Runs in the middle of an upgrade and tests what the upgrader offers an extension at that
  // point: the ids of items, the memberships of classes and a catalog that can be edited.
  HRESULT UpgradeItems(ICatalogUpgraderImpl* upgrader) noexcept override {
    ++upgrades;
    Guid uuid{};
    EXPECT_EQ(upgrader->GetItemUUID(BString(u"Streets"), &uuid), S_OK);
    EXPECT_NE(uuid, Guid{});
    // An unknown name is no error here, but it must overwrite the id that uuid still holds from
    // Streets. GetClassMembershipArray differs: it fails for an unknown name.
    EXPECT_EQ(upgrader->GetItemUUID(BString(u"Nothing"), &uuid), S_OK);
    EXPECT_EQ(uuid, Guid{});
    Ref<IUnknown> memberships, catalog;
    EXPECT_EQ(upgrader->GetClassMembershipArray(BString(u"Streets"), memberships.out()), S_OK);
    EXPECT_EQ(ask(*query<IArray>(memberships), &IArray::get_Count), 1);
    EXPECT_EQ(upgrader->GetClassMembershipArray(BString(u"Nothing"), memberships.out()), error::ClassNotRegistered);
    EXPECT_EQ(upgrader->get_CatalogDataset(catalog.out()), S_OK);
    EXPECT_TRUE(query<ICatalogEdit>(catalog));
    // An error undoes the upgrade, even if this method succeeds.
    if (fails_) static_cast<void>(upgrader->LogErrorFormat(E_FAIL, BString(u"No %s."), BString(u"gardens")));
    return S_OK;
  }
  // By then, an error undoes nothing.
  HRESULT DeleteUpgradedTables(ICatalogUpgraderImpl* upgrader, int32_t) noexcept override {
    // The error returned below must reach the log while Upgrade still returns S_OK;
    // ExtensionsTakePart checks both.
    ++cleanups;
    return upgrader->LogError(E_FAIL, BString(u"The gardens remain."));
  }

  // Public, so that the test can read after an upgrade how often each method was called.
  int upgrades = 0, cleanups = 0;

 private:
  const bool fails_;
};

// The table of a class that another dataset has added to its topology.
class ManagedMember final : public Overlay<ITopologyParticipation> {
 public:
  using Overlay::Overlay;
  // Together with the answer below, describes a member that is managed but was not added
  // implicitly.
  HRESULT get_IsManaged(VARIANT_BOOL* isManaged) noexcept override { return answer(isManaged, true); }
  HRESULT get_IsImplicit(VARIANT_BOOL* isImplicit) noexcept override { return answer(isImplicit, false); }
};

TEST_F(UpgradeTest, HidesTheRelationshipsOfManagedTopologyMembers) {
  const auto workspace = older();
  const Roads roads(workspace);
  const ManagedMember managed(roads.streets);
  const Without<IClassStoreNoticeFilter> hasNoMembership(roads.streets);
  ASSERT_EQ(newUpgrader(workspace)->Upgrade(), S_OK) << log();
  // A LIKE that matches yields 1, so 0|1|1 is a link with Properties 0, where both its attributes
  // and the definition of its destination item mention RoadTopology. ElementsAre also rules out a
  // second link.
  EXPECT_THAT(rowsIn(folder_.file(),
                     "SELECT link.Properties, CAST(Attributes AS TEXT) LIKE '%RoadTopology%', "
                     "CAST(Definition AS TEXT) LIKE '%RoadTopology%' FROM GDB_ItemRelationships AS link "
                     "JOIN GDB_Items AS item ON DestID = item.UUID JOIN GDB_ItemRelationshipTypes AS type "
                     "ON type.UUID = link.Type WHERE type.Name = 'FeatureClassInTopology'"),
              testing::ElementsAre("0|1|1"));
}

// Other code may have created a catalog, which does not make the file one of the newer kind.
TEST_F(UpgradeTest, ReplacesExistingCatalogTables) {
  // Two factories, because existing tables are treated in two ways: in a server workspace they are
  // emptied, in a local one they are deleted.
  for (const Guid& factory : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory}) {
    const Folder folder;
    const auto workspace = newWorkspaceOf(Kind::Older, folder.file(), factory);
    const Roads roads(workspace);
    const auto other = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    ASSERT_EQ(other->Create(workspace.get(), BString(u"GDB"), 0, nullptr), S_OK) << lastError();
    // Puts a row into the foreign catalog, so that its tables are not empty when the upgrade finds
    // them.
    ASSERT_EQ(other->CreateRootFolder(0), S_OK) << lastError();
    const auto messages = make<Messages, Messages>();
    const auto upgrader = newUpgrader(workspace);
    check(upgrader->putref_GPMessages(messages.get()));
    ASSERT_EQ(upgrader->Upgrade(), S_OK) << log();
    EXPECT_THAT(messages->texts(), Contains(factory == CLSID_ServerWorkspaceFactory
                                                ? "warning: Catalog tables are not empty.  Truncating."
                                                : "warning: Catalog tables already exist.  Deleting."));
    // Exactly one root: the foreign one must be gone, not joined by a second.
    EXPECT_EQ(rowsIn(folder.file(), "SELECT * FROM GDB_Items WHERE Path = '\\'").size(), 1u);
    EXPECT_TRUE(itemNamed(workspace, kFeatureClassItemType, u"Streets"));
  }
}

TEST_F(UpgradeTest, IsPartOfTheClientsTransaction) {
  const auto workspace = older();
  fill(workspace);
  const auto transactions = query<ITransactions>(workspace);
  // The first round aborts the transaction, so the second must be able to upgrade the same
  // workspace again, and this time the upgrade is kept.
  for (const bool isKept : {false, true}) {
    const auto before = contentOf(folder_.file());
    check(transactions->StartTransaction());
    ASSERT_EQ(newUpgrader(workspace)->Upgrade(), S_OK) << log();
    EXPECT_EQ(contentOf(folder_.file()), before) << "others still see the older file";
    check(isKept ? transactions->CommitTransaction() : transactions->AbortTransaction());
    // Creating a table shows that the open workspace knows which kind it is now: older after the
    // abort, newer after the commit.
    newTable(workspace, isKept ? u"Late" : u"Early", newFields({newField(u"ID", vornFieldTypeOID)}));
    // Early is removed again, so that the second upgrade starts with the same datasets as the
    // first.
    if (!isKept) check(query<IDataset>(openTable(workspace, u"Early"))->Delete());
  }
  // Trees got its item from the upgrade. Late was created after the commit, so its item shows that
  // the workspace now maintains the catalog itself.
  EXPECT_TRUE(itemNamed(workspace, kTableItemType, u"Trees"));
  EXPECT_TRUE(itemNamed(workspace, kTableItemType, u"Late"));
}

TEST_F(UpgradeTest, AnErrorThatRefersToAnotherLogKeepsThisOne) {
  // No upgrade runs here. The upgrader and its workspace are temporaries that are gone before the
  // log is read, so the log must outlast them.
  EXPECT_EQ(newUpgrader(older())->LogErrorWithLogReference(E_FAIL, BString(u"No gardens."), BString(u"gardens.log")),
            S_OK);
  EXPECT_THAT(log(), testing::AllOf(HasSubstr("No gardens."), HasSubstr("GDBUpgrade.log and gardens.log.")));
}

TEST_F(UpgradeTest, ExtensionsTakePart) {
  const auto workspace = older();
  const Roads roads(workspace);
  const auto before = contentOf(folder_.file());
  const History history(workspace);
  // The failing round comes first: the successful one then shows that the file and the open
  // workspace can still be upgraded after an extension's error.
  for (const bool fails : {true, false}) {
    // A new extension in each round starts its counters at zero, so the numbers below belong to a
    // single upgrade.
    const auto extension = make<Extension, Extension>(fails);
    const OnlyExtension only(workspace, extension);
    EXPECT_EQ(newUpgrader(workspace)->Upgrade(), fails ? E_FAIL : S_OK) << log();
    // A successful upgrade calls UpgradeItems twice, whereas the logged error ends a failing one
    // after the first call. Cleanup runs once, and only after success.
    EXPECT_EQ(extension->upgrades, fails ? 1 : 2);
    EXPECT_EQ(extension->cleanups, fails ? 0 : 1);
    if (fails) {
      EXPECT_EQ(contentOf(folder_.file()), before);
      EXPECT_THAT(log(), HasSubstr("No gardens."));
    }
  }
  EXPECT_THAT(log(), HasSubstr("The gardens remain."));
  EXPECT_THAT(log(), Not(HasSubstr("not found"))) << "most of the old tables do not exist";
  // The second field is the path, which is NULL here and in the next row: extensions and markers
  // are items without a place in the folder tree.
  EXPECT_THAT(catalogIn(folder_.file()), Contains("Gardens|NULL|Workspace Extension|1"));
  EXPECT_THAT(catalogIn(folder_.file()), Contains("Opening day|NULL|Historical Marker|1"));
}

}  // namespace
}  // namespace vorn::stored
