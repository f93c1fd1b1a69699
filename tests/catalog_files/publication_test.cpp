// Schema changes of a newer file appear in its catalog, in the same transaction.
#include <vorn/atomic_changes.h>
#include <vorn/back_end.h>
#include <vorn/dataset_registration.h>
#include <vorn/dataset_services.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/replicas.h>

#include "catalog_files/files.h"
#include "core/tables/row_pump.h"
#include "platform/values/guid_text.h"
#include "replica_records/replicas.h"
#include "spatial/classes.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// Changes the schema of a newer file and checks that the catalog's items and relationships follow,
// including in transactions, after failures and with a second process. Tests create tables with
// table() and then look from two sides: hasItem() asks the open workspace, which also shows
// changes not yet committed, while catalog() reads the tables by the file's path. Several tests
// damage or delete stored rows on purpose to see what the next schema change does with them.
class PublicationTest : public testing::Test {
 protected:
  Ref<ITable> table(const char16_t* name) {
    return newTable(workspace_, name,
                    newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger)}));
  }
  bool hasItem(const char16_t* name) { return itemNamed(workspace_, kTableItemType, name) != nullptr; }
  std::vector<std::string> catalog() { return catalogIn(folder_.file()); }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(Kind::Newer, folder_.file());
};

TEST_F(PublicationTest, DescribesEveryKindOfDatasetAndTheirRelationships) {
  const Roads roads(workspace_);
  const auto notes = table(u"Notes");
  const auto heights = newRange(u"Heights", 1, 9);
  addDomain(workspace_, heights);
  // Assigning the domain to a field is what creates the DomainInDataset relationship expected
  // below.
  check(query<IClassSubtypes>(notes)->putref_Domain(0, BString(u"Height"), heights.get()));
  newRelation(notes, notes, {.name = u"Follows", .originPrimaryKey = u"ID", .originForeignKey = u"Height"});
  check(query<IWorkspaceReplicas>(workspace_)->AddReplicaRecord(newRecord().get()));

  // Item rows consist of name, path, type and properties; relationship rows of origin, type,
  // destination and an empty column. The root folder has an empty name, so the row that places
  // Notes in it starts with the separator.
  for (const char* row :
       {"Roads|\\Roads|Feature Dataset|1", "Streets|\\Roads\\Streets|Feature Class|1", "Notes|\\Notes|Table|1",
        "Heights|NULL|Range Domain|1", "StreetJunctions|\\Roads\\StreetJunctions|Relationship Class|1",
        "RoadNetwork|\\Roads\\RoadNetwork|Geometric Network|1", "RoadTopology|\\Roads\\RoadTopology|Topology|1",
        "Roads|DatasetInFeatureDataset|Streets|", "Roads|DatasetInFeatureDataset|RoadTopology|",
        "|DatasetInFolder|Notes|", "Notes|DomainInDataset|Heights|", "Streets|DatasetsRelatedThrough|StreetJunctions|",
        "Junctions|DatasetsRelatedThrough|StreetJunctions|", "Notes|DatasetsRelatedThrough|Follows|",
        "RoadTopology|FeatureClassInTopology|Streets|", "RoadNetwork|FeatureClassInGeometricNetwork|Junctions|"})
    EXPECT_THAT(catalog(), Contains(row));
  EXPECT_THAT(catalog(), Contains(HasSubstr("|Replica|1")));
  // Notes is both the origin and the destination of Follows, yet the relationship must be stored
  // once.
  EXPECT_EQ(std::ranges::count(catalog(), "Notes|DatasetsRelatedThrough|Follows|"), 1);
  EXPECT_THAT(rowsIn(folder_.file(), "SELECT Path FROM GDB_Items WHERE Properties = 0"),
              Contains(HasSubstr("_DirtyAreas")))
      << "the private classes of the topology are hidden";

  // The ids of new datasets are those of their items.
  const auto item = itemNamed(workspace_, kTableItemType, u"Notes");
  EXPECT_EQ(ask(*item, &ICatalogItem::get_ObjectID),
            ask(*query<IObjectClass>(notes), &IObjectClass::get_ObjectClassID));
  Guid uuid{};
  // The domain was added as Heights; asking in lower case shows that the lookup ignores case.
  EXPECT_EQ(query<IWorkspaceDomainItems>(workspace_)->GetItemID(BString(u"heights"), &uuid), S_OK) << lastError();
  EXPECT_EQ(uuid, ask(*itemNamed(workspace_, kDomainItemType, u"Heights"), &ICatalogItem::get_UUID));
}

TEST_F(PublicationTest, RelatesADomainThatAClassNamesInAnotherCase) {
  const auto notes = table(u"Notes");
  addDomain(workspace_, newRange(u"Höhen", 1, 9));
  // The names differ in the case of ö as well, which SQLite's built-in NOCASE does not fold. The
  // catalog has to match them and show the spelling of the stored domain.
  check(query<IClassSubtypes>(notes)->putref_Domain(0, BString(u"Height"), newRange(u"HÖHEN", 1, 9).get()));
  EXPECT_THAT(catalog(), Contains("Notes|DomainInDataset|Höhen|"));
}

TEST_F(PublicationTest, SearchesByLocationFindDatasetsWhereTheirRowsAre) {
  const auto town = newFeatureDataset(workspace_, u"Town", reference(kUtm32));
  const auto trees = newClassIn(town, u"Trees", vornGeometryPoint);
  const auto table = query<ITable>(trees);
  // The network and the feature dataset take their extent from the rows of Trees, so the three
  // items are found together or not at all.
  newNetwork(town, u"Grid", {trees.get()});
  const auto foundAt = [&](double x) {
    // The search area is 50 units wide and high. foundAt(400000) covers x from 400000 to 400050
    // and so includes the point at 400010, 10.
    const auto isHere =
        lying(vornSpatialRelIntersects, in(kUtm32, envelope(x, 0, x + 50, 50)), u"Name IN ('Grid', 'Town', 'Trees')");
    Ref<ICatalogItemsResultPortion> portion;
    EXPECT_EQ(catalogOf(workspace_)->SearchItems(isHere.get(), nullptr, portion.out()), S_OK) << lastError();
    return ask(*ask(*portion, &ICatalogItemsResultPortion::get_CatalogItems), &ICatalogItems::get_Count);
  };
  EXPECT_EQ(foundAt(600000), 3) << "an empty dataset may be anywhere";
  insert(table, {{}, point(400010, 10)});
  EXPECT_EQ(foundAt(400000), 3);
  EXPECT_EQ(foundAt(600000), 0);
  const auto transactions = query<ITransactions>(workspace_);
  check(transactions->StartTransaction());
  insert(table, {{}, point(600010, 10)});
  EXPECT_EQ(foundAt(600000), 0) << "the items are not updated in a transaction";
  check(transactions->CommitTransaction());
  EXPECT_EQ(foundAt(600000), 3);
  // Row 2 is the one at 600010. It is deleted behind the workspace's back, so the search itself
  // has to notice that the extent has shrunk.
  runAsOtherTool(folder_.file(), "DELETE FROM Trees WHERE OBJECTID = 2");
  EXPECT_EQ(foundAt(600000), 0);

  insert(table, {{}, point(600010, 10)});
  sqlite3* writer = nullptr;
  ASSERT_EQ(sqlite3_open(folder_.file().c_str(), &writer), SQLITE_OK);
  // BEGIN IMMEDIATE takes SQLite's write lock, so the search cannot store the new extent while
  // this connection is open.
  ASSERT_EQ(sqlite3_exec(writer, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  const auto sleep = system->xSleep;
  // SQLite waits for a lock by calling xSleep of its VFS, so replacing it turns any wait into a
  // test failure.
  system->xSleep = [](sqlite3_vfs*, int) {
    ADD_FAILURE() << "a search must not wait for the writer";
    return 0;
  };
  // The search answers from the items as they are, and these still cover the first tree.
  EXPECT_EQ(foundAt(400000), 3);
  // The VFS is shared by the whole process, so its own function has to be back before anything
  // else may need to wait.
  system->xSleep = sleep;
  ASSERT_EQ(sqlite3_close(writer), SQLITE_OK);
  // With the lock gone, the search can bring the items up to date and finds the row inserted
  // before it.
  EXPECT_EQ(foundAt(600000), 3);

  LoadMode loading(table.get());
  insert(table, {{}, point(500010, 10)});
  loading.finish();
  // The snapshot is taken after finish() and before the search, so a search that still had to
  // update the items would show as a difference.
  const auto before = rowsIn(folder_.file(), "SELECT * FROM GDB_Items");
  EXPECT_EQ(foundAt(500000), 3);
  EXPECT_EQ(rowsIn(folder_.file(), "SELECT * FROM GDB_Items"), before) << "the end of load mode updates the items";
}

// Repairing the row updates its item again.
TEST_F(PublicationTest, ADamagedRowBlocksNoOtherSchemaChange) {
  newClassIn(newFeatureDataset(workspace_, u"Town", reference(kUtm32)), u"Trees", vornGeometryPoint);
  addDomain(workspace_, newRange(u"Heights", 1, 9));
  check(query<IWorkspaceReplicas>(workspace_)->AddReplicaRecord(newRecord().get()));
  // Sorting by UUID makes two readings comparable whatever order the rows are stored in.
  const auto items = [&] { return rowsIn(folder_.file(), "SELECT UUID, Name, Definition FROM GDB_Items ORDER BY 1"); };
  const auto before = items();
  // The three parts name one stored cell and are joined into SQL as they stand.
  struct Row {
    std::string table, column, condition;
  };
  for (const Row& row : {Row{"vorn_Replicas", "Definition", "Name = 'City'"},
                         Row{"vorn_Domains", "Definition", "DomainName = 'Heights'"},
                         Row{"vorn_FeatureDatasets", "SpatialReference", "Name = 'Town'"},
                         Row{"vorn_FeatureClasses", "GeometryDef",
                             "ObjectClassID = (SELECT ID FROM vorn_ObjectClasses WHERE Name = 'Trees')"}}) {
    SCOPED_TRACE(row.table);
    // Reading the cell as hex gives text that write() can put back unchanged as a blob literal.
    const auto stored = [&] {
      return rowsIn(folder_.file(), "SELECT hex(" + row.column + ") FROM " + row.table + " WHERE " + row.condition);
    };
    const auto write = [&](const std::string& bytes) {
      const std::string sql =
          "UPDATE " + row.table + " SET " + row.column + " = x'" + bytes + "' WHERE " + row.condition;
      runAsOtherTool(folder_.file(), sql.c_str());
    };
    const std::string intact = stored().at(0);
    write("0102");
    // Creating and deleting Notes makes two schema changes while the row is damaged. Both must
    // succeed, leave the items as they were and not touch the damaged bytes.
    check(query<IDataset>(table(u"Notes"))->Delete());
    EXPECT_EQ(items(), before);
    EXPECT_EQ(stored().at(0), "0102");
    write(intact);
    // The repaired row is the one entry waiting to be published. The next schema change has to
    // clear it, or the following round would count two.
    EXPECT_EQ(rowsIn(folder_.file(), "SELECT * FROM vorn_Unpublished").size(), 1u);
    check(query<IDataset>(table(u"Notes"))->Delete());
    EXPECT_EQ(items(), before);
  }
}

TEST_F(PublicationTest, FollowsRenamesAndDeletions) {
  const Roads roads(workspace_);
  const auto streets = ask(*itemNamed(workspace_, kFeatureClassItemType, u"Streets"), &ICatalogItem::get_UUID);
  check(query<IDataset>(roads.dataset)->Rename(BString(u"Ways")));
  EXPECT_THAT(catalog(), Contains("Streets|\\Ways\\Streets|Feature Class|1"));
  // The item keeps its UUID although its path has changed with the name of the feature dataset.
  EXPECT_EQ(ask(*itemNamed(workspace_, kFeatureClassItemType, u"Streets"), &ICatalogItem::get_UUID), streets);

  // A new table may take the name that another one gives up in the same change.
  const auto a = table(u"A");
  check(query<ITransactions>(workspace_)->StartTransaction());
  check(query<IDataset>(a)->Rename(BString(u"B")));
  table(u"A");
  check(query<ITransactions>(workspace_)->CommitTransaction());
  EXPECT_TRUE(hasItem(u"A") && hasItem(u"B"));

  // Plain SQL has to update the catalog just as the dataset interfaces do.
  EXPECT_EQ(runSql(workspace_, u"DROP TABLE B"), S_OK) << lastError();
  EXPECT_FALSE(hasItem(u"B"));
  // The classes in the feature dataset go with it, so neither the new name nor Streets may remain
  // in any row.
  check(query<IDataset>(roads.dataset)->Delete());
  EXPECT_THAT(catalog(), Not(Contains(HasSubstr("Ways"))));
  EXPECT_THAT(catalog(), Not(Contains(HasSubstr("Streets"))));
}

TEST_F(PublicationTest, RestoresTheItemsThatAHostHasDeleted) {
  const Roads roads(workspace_);
  const auto height = newField(u"Height", vornFieldTypeInteger);
  check(height->putref_Domain(newRange(u"Streets", 1, 9).get()));  // a domain may have the name of a class
  const auto streets = query<ITable>(roads.streets);
  check(streets->AddField(height.get()));
  const auto before = catalog();
  const auto edit = query<ICatalogEdit>(catalogOf(workspace_));
  int fields = 0;
  // The list is read once, so each item must still have its UUID when its turn comes, after others
  // have been deleted and restored.
  for (const std::string& row : rowsIn(folder_.file(), "SELECT UUID, Path, Name FROM GDB_Items")) {
    SCOPED_TRACE(row);
    Guid uuid;
    check(VORN_CLSIDFromString(toUtf16(row.substr(0, row.find('|'))), uuid));
    // For the root folder the path is a single backslash and the name is empty, hence the ending
    // with a separator on both sides of the backslash.
    if (row.ends_with("|Workspace") || row.ends_with("|\\|")) {  // the item of the workspace, and the root folder
      EXPECT_EQ(edit->DeleteItem(uuid), E_INVALIDARG);
      continue;
    }
    check(edit->DeleteItem(uuid));
    // This proves that the deletion took effect; otherwise the equality after the schema change
    // would mean nothing.
    EXPECT_NE(catalog(), before);
    const std::u16string name = u"Field" + toUtf16(std::to_string(++fields));
    // A field added to Streets restores whatever item is missing, even that of another dataset.
    // The counter gives each field a new name: Field1, Field2 and so on.
    EXPECT_EQ(streets->AddField(newField(name.c_str(), vornFieldTypeInteger).get()), S_OK) << lastError();
    EXPECT_EQ(catalog(), before);
  }

  // An item in the place of a deleted one blocks no change of other datasets.
  const auto item = itemNamed(workspace_, kFeatureClassItemType, u"Junctions");
  const auto container = itemNamed(workspace_, kFeatureDatasetItemType, u"Roads");
  EXPECT_FALSE(ask(*item, &ICatalogItem::get_Documentation) || ask(*item, &ICatalogItem::get_ItemInfo));
  check(edit->DeleteItem(ask(*item, &ICatalogItem::get_UUID)));
  // The host puts an item of its own where that of Junctions was, in the same feature dataset and
  // with the same name.
  check(edit->AddItem(item.get(), ask(*container, &ICatalogItem::get_UUID), Ref<ICatalogItem>().out()));
  EXPECT_TRUE(table(u"Trees"));
}

TEST_F(PublicationTest, IsPartOfTheTransactionOrEditOperation) {
  const auto transactions = query<ITransactions>(workspace_);
  check(transactions->StartTransaction());
  table(u"A");
  // The item is visible before the commit because hasItem() asks the workspace that has the
  // transaction open.
  EXPECT_TRUE(hasItem(u"A"));
  check(transactions->AbortTransaction());
  EXPECT_FALSE(hasItem(u"A"));

  const auto edits = query<IWorkspaceEdit>(workspace_);
  check(edits->StartEditing());
  // Each table gets an operation of its own, so that undoing one removes C and leaves B.
  for (const char16_t* name : {u"B", u"C"}) {
    check(edits->StartEditOperation());
    table(name);
    check(edits->StopEditOperation());
  }
  EXPECT_TRUE(hasItem(u"B") && hasItem(u"C"));
  check(edits->UndoEditOperation());
  EXPECT_TRUE(hasItem(u"B") && !hasItem(u"C"));
  check(edits->StopEditing(VARIANT_TRUE));
  EXPECT_TRUE(hasItem(u"B") && !hasItem(u"C"));
  // The undone table has left no item behind that would block its name.
  table(u"C");
  EXPECT_TRUE(hasItem(u"C"));
}

TEST_F(PublicationTest, AFailureUndoesTheSchemaChange) {
  // This table has to exist before the root folder is changed, since creating one fails
  // afterwards.
  const auto trees = table(u"Trees");
  // The root folder becomes an item that cannot contain others.
  ASSERT_EQ(runSql(workspace_,
                   u"UPDATE GDB_Items SET Type = (SELECT Type FROM GDB_Items WHERE Name = 'Workspace') "
                   u"WHERE Path = '\\'"),
            S_OK)
      << lastError();
  const auto before = rowsIn(folder_.file(), "SELECT name FROM sqlite_schema");
  Ref<ITable> created;
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID)});
  // The new table cannot be placed in the changed root folder. That error reaches the caller, and
  // the table created in the file is taken back with it.
  EXPECT_EQ(query<IWorkspaceOpen>(workspace_)
                ->CreateTable(BString(u"Bushes"), fields.get(), nullptr, nullptr, nullptr, created.out()),
            error::ItemNotFound);
  EXPECT_THAT(lastError(), HasSubstr("The workspace's catalog could not be updated"));
  EXPECT_EQ(rowsIn(folder_.file(), "SELECT name FROM sqlite_schema"), before);
  EXPECT_EQ(datasetsOf(workspace_).size(), 1u);

  // An open table shows the schema that it still has.
  ASSERT_EQ(runSql(workspace_, u"UPDATE vorn_DatasetItems SET UUID = 'damaged'"), S_OK) << lastError();
  EXPECT_NE(trees->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK);
  // The count is still ID and Height, without the refused field, and the insert below fits those
  // two.
  EXPECT_EQ(ask(*fieldsOf(trees), &IFields::get_FieldCount), 2);
  EXPECT_EQ(insert(trees, {{}, 3}), 1);
}

TEST_F(PublicationTest, AChangeIsRolledBackEvenIfEachCommitFails) {
  const auto trees = table(u"Trees");
  // This entry makes the publication fail at each commit, so the change cannot be saved by trying
  // again.
  rowsIn(folder_.file(), "INSERT INTO vorn_Unpublished VALUES (99, 1)");  // no dataset is of this kind
  const auto changes = query<IWorkspaceAtomicChanges>(workspace_);
  check(changes->BeginChange());
  insert(trees, {});
  EXPECT_EQ(changes->CommitChange(), E_UNEXPECTED);
  // The inserted row must be gone, which shows that the failed commit did not leave the change
  // open.
  EXPECT_EQ(count(trees), 0);
}

TEST_F(PublicationTest, WorksForSeveralProcesses) {
  const Folder folder;
  newWorkspaceOf(Kind::Newer, folder.file());
  Ref<IWorkspace> workspace;
  const OtherProcess other([&](int step) -> int64_t {
    // The function opens its workspace on first use, so each process has a connection of its own.
    // SQLite connections must not be carried across a fork.
    if (!workspace) workspace = openWorkspace(folder.file());
    const std::u16string name = u"Other" + std::u16string(1, static_cast<char16_t>(u'A' + step));
    const auto created = newTable(workspace, name.c_str(), newFields({newField(u"ID", vornFieldTypeOID)}));
    return ask(*query<IObjectClass>(created), &IObjectClass::get_ObjectClassID);
  });
  workspace = openWorkspace(folder.file());
  std::vector<int64_t> ids;
  // The processes take turns: OtherA, A, OtherB, B, OtherC, C. Each has to take account of the ids
  // that the other has used in between.
  for (int step = 0; step < 3; ++step) {
    ids.push_back(other.ask(step));
    const std::u16string name(1, static_cast<char16_t>(u'A' + step));
    const auto created = newTable(workspace, name.c_str(), newFields({newField(u"ID", vornFieldTypeOID)}));
    ids.push_back(ask(*query<IObjectClass>(created), &IObjectClass::get_ObjectClassID));
  }
  // With less_equal as the order, is_sorted rejects equal neighbours too, so the six ids must be
  // strictly increasing and thus distinct.
  EXPECT_TRUE(std::ranges::is_sorted(ids, std::less_equal()));
  for (const char16_t* name : {u"A", u"OtherA", u"C", u"OtherC"})
    EXPECT_TRUE(itemNamed(workspace, kTableItemType, name));
}

TEST_F(PublicationTest, MetadataIsTheDocumentationOfTheItems) {
  const auto trees = table(u"Trees");
  for (const auto& owner : {query<IMetadata>(trees), query<IMetadata>(workspace_)}) {
    // Neither owner has been given metadata, yet asking for it must succeed and yield a document
    // that can be filled in.
    ASSERT_EQ(owner->GetMetadata(Ref<IPropertySet>().out()), S_OK) << lastError();
    const auto document = query<IXmlPropertySet>(ask(*owner, &IMetadata::GetMetadata));
    const Variant title(u"Old trees");
    ASSERT_EQ(document->SetPropertyX(BString(u"idinfo/title"), &title, vornXmlText, 0, VARIANT_FALSE), S_OK)
        << lastError();
    EXPECT_EQ(owner->SetMetadata(query<IPropertySet>(document).get()), S_OK) << lastError();
    BString text;
    // The document is fetched again, so the title comes from what was stored and not from the
    // object just edited.
    const auto stored = query<IXmlPropertySet>(ask(*owner, &IMetadata::GetMetadata));
    EXPECT_EQ(stored->SimpleGetProperty(BString(u"idinfo/title"), text.out()), S_OK);
    EXPECT_EQ(text.view(), u"Old trees");
  }
  check(query<IDataset>(trees)->Rename(BString(u"Bushes")));
  // The two rows are the items of the table and of the workspace; renaming the table must not lose
  // its documentation.
  EXPECT_EQ(rowsIn(folder_.file(), "SELECT Name FROM GDB_Items WHERE Documentation IS NOT NULL").size(), 2u);
}

}  // namespace
}  // namespace vorn::stored
