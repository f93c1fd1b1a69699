// The workspace extension that manages catalogs.
#include <vorn/catalog_datasets.h>
#include <vorn/catalog_extension.h>
#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/helpers.h>

#include "catalog_files/files.h"
#include "core/names/table_name_set.h"
#include "support/slots.h"
#include "topology/city.h"

namespace vorn {
namespace {

// These tests obtain the workspace extension for catalog datasets and use it to create, find and
// describe catalogs in a fresh workspace file. The extension helper asks the workspace's extension
// manager for it and queries the interface a test needs, so different interfaces are reached
// through one route. Catalogs are created from the data elements that elementFor prepares and
// looked up again with find. Further tests cover a rolled back or failed creation, the tables that
// belong to a catalog, and the lifetime of the workspace. The folder is declared before the
// workspace, so the workspace is released before the folder is destroyed.
class CatalogExtension : public testing::Test {
 protected:
  template <class I>
  Ref<I> extension() const {
    Ref<IWorkspaceExtension> found;
    check(query<IWorkspaceExtensionManager>(workspace_)->GetExtensionForType(vornDTCatalogDataset, 0, found.out()));
    return query<I>(found);
  }
  // The spatial reference is required: CreateDataset answers InvalidSpatialReference for an
  // element without one, as RefusesOtherDatasets shows.
  static Ref<IDataElement> elementFor(const char16_t* name) {
    const auto element = create<IDataElement>(CLSID_CatalogDataElement);
    check(query<IGeoDatasetElement>(element)->putref_SpatialReference(reference(kWgs84).get()));
    check(element->put_Name(BString(name)));
    return element;
  }
  // The result code is returned unchecked, because several tests expect the lookup to fail with a
  // particular error.
  HRESULT find(const char16_t* name, Ref<IDataset>& found) const {
    return extension<IDatasetContainer3>()->GetDataset(vornDTAny, BString(name), found.out());
  }

  stored::Folder folder_;
  Ref<IWorkspace> workspace_ = stored::newWorkspaceOf(stored::Kind::Newer, folder_.file());
};

TEST_F(CatalogExtension, CreatesCatalogsThatAreFoundAgain) {
  Ref<IDataset> created, found;
  const auto element = elementFor(u"Parcels");
  ASSERT_EQ(extension<IDatasetContainer3>()->CreateDataset(element.get(), created.out()), S_OK) << stored::lastError();
  EXPECT_EQ(nameOf(created), "Parcels");
  // CreateDataset writes the path back into the element that the caller passed.
  EXPECT_EQ(ask(*element, &IDataElement::get_CatalogPath).view(), u"\\Parcels");
  ASSERT_EQ(find(u"PARCELS", found), S_OK);
  // While the created catalog is still held, a lookup returns the same object, even with the name
  // in other letter case.
  EXPECT_EQ(found, created);
  EXPECT_EQ(extension<IDatasetContainer3>()->CreateDataset(elementFor(u"parcels").get(), found.out()),
            error::DatasetExists);

  auto list = create<ICatalogDatasetEnumImpl>(CLSID_CatalogDatasetEnum);
  ASSERT_EQ(list->Initialize(workspace_.get(), VARIANT_TRUE, nullptr), S_OK) << stored::lastError();
  EXPECT_THAT(namesIn(query<IEnumDatasetName>(list)), testing::IsEmpty()) << "its tables are private";

  // The references to the catalog, the list and the workspace are dropped before the file is
  // opened again, so that the lookup below has to work from what was stored.
  created = found = nullptr;
  list = nullptr;
  workspace_ = nullptr;
  workspace_ = stored::openWorkspace(folder_.file());
  ASSERT_EQ(find(u"Parcels", found), S_OK) << stored::lastError();
  const auto folder = create<ICatalogItem>(CLSID_CatalogItem);
  check(folder->put_Type(kFolderItemType));
  check(folder->put_Name(BString(u"Plans")));
  Ref<ICatalogItem> added;
  ASSERT_EQ(query<ICatalogEdit>(found)->AddItem(folder.get(), {}, added.out()), S_OK) << stored::lastError();
  // The path starts at the root of the Parcels catalog, so the name of the catalog itself does not
  // appear in it.
  EXPECT_EQ(ask(*added, &ICatalogItem::get_Path).view(), u"\\Plans");
}

TEST_F(CatalogExtension, DoesNotFindACatalogWhoseCreationWasRolledBack) {
  Ref<IDataset> found;
  const auto transactions = query<ITransactions>(workspace_);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  ASSERT_EQ(extension<IDatasetContainer3>()->CreateDataset(elementFor(u"Parcels").get(), found.out()), S_OK);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  // The created object is still held in found when the transaction is aborted. The lookup must
  // nevertheless report that the catalog does not exist, instead of returning that object.
  EXPECT_EQ(find(u"Parcels", found), error::DatasetNotFound);
}

TEST_F(CatalogExtension, LeavesNothingOfACatalogThatCannotBeListed) {
  const auto tables = [&] { return stored::rowsIn(folder_.file(), "SELECT name FROM sqlite_schema ORDER BY name"); };
  // The workspace's own catalog is requested first, so that whatever its first use writes is in
  // place before the trigger is added and the names are recorded.
  static_cast<void>(ask(*query<IWorkspaceCatalog>(workspace_), &IWorkspaceCatalog::GetCatalogDataset));
  // The trigger rejects the row that would list the new catalog, since its name ends in Parcels.
  // Creation therefore fails at that insertion, and what was made for the catalog before it must
  // be removed again.
  stored::runAsOtherTool(folder_.file(),
                         "CREATE TRIGGER refuse BEFORE INSERT ON GDB_Items WHEN NEW.Name LIKE '%Parcels' "
                         "BEGIN SELECT RAISE(ABORT, 'no'); END");
  const auto before = tables();
  Ref<IDataset> created;
  EXPECT_EQ(extension<IDatasetContainer3>()->CreateDataset(elementFor(u"Parcels").get(), created.out()),
            error::DatabaseError);
  // The names from sqlite_schema cover tables, indexes and triggers, so a leftover of one of these
  // kinds would show.
  EXPECT_EQ(tables(), before);
}

// Compiled hosts call interface methods by their position in the virtual table. Adding or moving a
// method ahead of one of these would make such hosts call the wrong function.
TEST(CatalogExtensionSlots, AreThoseOfCompiledHosts) {
  EXPECT_EQ(slotOf(&IDatasetContainer2::GetDataset), 7u);
  EXPECT_EQ(slotOf(&IDatasetContainer3::CreateDataset), 10u);
  EXPECT_EQ(slotOf(&IWorkspaceDataElementsExtension2::UpdateDataset), 9u);
  EXPECT_EQ(slotOf(&IWorkspaceDatasetExtensionTransfer::AddNameMappings), 12u);
}

TEST_F(CatalogExtension, RefusesOtherDatasets) {
  Ref<IDataset> found;
  const auto container = extension<IDatasetContainer3>();
  EXPECT_EQ(find(u"", found), error::InvalidNetworkDatasetName);
  EXPECT_EQ(find(u"Missing", found), error::DatasetNotFound);
  EXPECT_EQ(container->GetDataset(vornDTTopology, BString(u"GDB"), found.out()), error::DatasetTypeUnsupported);
  EXPECT_EQ(container->CreateDataset(create<IDataElement>(CLSID_TableDataElement).get(), found.out()),
            error::WrongDataElementType);
  EXPECT_EQ(container->CreateDataset(create<IDataElement>(CLSID_CatalogDataElement).get(), found.out()),
            error::InvalidSpatialReference);
  EXPECT_EQ(extension<IWorkspaceDataElementsExtension2>()->UpdateDataset(nullptr), error::PropertyNotUpdatable);
}

TEST_F(CatalogExtension, KnowsTheTablesOfACatalog) {
  const auto names = extension<IWorkspaceExtension>();
  Ref<IEnumBSTR> tables;
  ASSERT_EQ(names->GetPrivateDatasetNames(vornDTFeatureClass, tables.out()), S_OK);
  EXPECT_EQ(ask(*tables, &IEnumBSTR::Next).view(), u"GDB_Items");
  ASSERT_EQ(names->GetPrivateDatasetNames(vornDTTopology, tables.out()), S_OK);
  // A type without private datasets succeeds with a null enumerator, so callers must check the
  // pointer as well as the result.
  EXPECT_EQ(tables, nullptr);

  const auto set = make<TableNameSet, TableNameSet>();
  // The set mixes letter case and holds two near misses: Parcels and Items each match just one
  // half of a table name such as Parcels_Items, so they must survive the removal below.
  for (const char16_t* name : {u"PARCELS_ITEMS", u"Parcels_ItemTypes", u"Parcels", u"Items"})
    check(set->Add(BString(name), workspace_.get()));
  const auto matcher = extension<ICatalogWorkspaceExtension>();
  VARIANT_BOOL contains = VARIANT_FALSE;
  EXPECT_EQ(matcher->ContainsItemsTable(BString(u"parcels"), set.get(), &contains), S_OK);
  EXPECT_EQ(contains, VARIANT_TRUE);
  EXPECT_EQ(matcher->RemoveOwnedTableNames(BString(u"parcels"), 1, 1, set.get()), S_OK);
  for (const auto& [name, stays] : {std::pair{u"Parcels_Items", false}, {u"Parcels", true}, {u"Items", true}}) {
    check(set->Contains(BString(name), &contains));
    EXPECT_EQ(contains != VARIANT_FALSE, stays);
  }
}

TEST_F(CatalogExtension, SharesTheWorkspacesCatalogAndDoesNotKeepItOpen) {
  const auto catalogs = extension<ICatalogDatasetWorkspaceExtension>();
  const auto catalog = ask(*catalogs, &ICatalogDatasetWorkspaceExtension::get_CatalogDataset);
  EXPECT_TRUE(sameObject(catalog.get(),
                         ask(*query<IWorkspaceCatalog>(workspace_), &IWorkspaceCatalog::GetCatalogDataset).get()));
  // The extension and the catalog are both still held here, and neither may keep the workspace
  // alive. SQLite removes the write-ahead log when the last connection closes, so its absence
  // below shows that the file was really closed.
  workspace_ = nullptr;
  Ref<ICatalogDataset> none;
  EXPECT_EQ(catalogs->get_CatalogDataset(none.out()), E_FAIL);
  EXPECT_FALSE(std::filesystem::exists(folder_.file("test.db-wal"))) << "the workspace is closed";
}

}  // namespace
}  // namespace vorn
