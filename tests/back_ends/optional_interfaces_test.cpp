// Hides each optional interface that docs/write-a-back-end.md lists, one at a time, and finds the loss that it names.
#include <gmock/gmock.h>

#include <fstream>
#include <regex>

#include <vorn/application_locks.h>
#include <vorn/atomic_changes.h>
#include <vorn/attachment_manager.h>
#include <vorn/catalog_internals.h>
#include <vorn/dataset_services.h>
#include <vorn/edit_sessions.h>
#include <vorn/feature_edits.h>
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/metadata_sync.h>
#include <vorn/names.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/table_sort.h>
#include <vorn/validation.h>
#include <vorn/workspace_connections.h>
#include <vorn/workspace_extensions.h>
#include <vorn/write_counts.h>

#include "back_ends/limited_workspaces.h"
#include "bulk_load/loading.h"
#include "edit_sessions/sessions.h"
#include "platform/values/variant.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

// Two classes in UTM zone 32, with a point each.
struct Site {
  // The claims rely on this order of fields: OBJECTID is 0, Shape 1, GlobalID 2 and Kind 3. Each
  // class starts with one row, which they fetch as row 1, with x = 500000 and Kind = 1.
  Site() {
    for (Ref<ITable>* table : {&trees, &stones}) {
      const auto shape = newShapeField(u"Shape", vornGeometryPoint, reference(kUtm32));
      *table = query<ITable>(newFeatureClass(
          workspace, table == &trees ? u"Trees" : u"Stones",
          newFields({newField(u"OBJECTID", vornFieldTypeOID), shape, newField(u"GlobalID", vornFieldTypeGlobalID),
                     newField(u"Kind", vornFieldTypeInteger)})));
      insert(*table, {{}, point(500000, 5300000), {}, 1});
    }
  }

  // Members are destroyed in reverse order, so the cursor, the tables and the workspace are
  // released before the folder that holds their file.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<ITable> trees, stones;
  Ref<ICursor> inserting;  // into Stones
};

double xOf(const Ref<IRow>& row) { return ask(*objectIn<IPoint>(valueOf(row, 1)), &IPoint::get_X); }

// Joins on Kind, which is 1 in both classes. It returns null if the relationship class is refused,
// since claims count that as a loss, but a failure of the join itself fails the test.
Ref<ITable> joinTreesToStones(Site& site) {
  Ref<IRelationshipClass> relationship;
  Ref<IRelQueryTable> joined;
  const HRESULT related = create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
                              ->Open(BString(u"Kinds"), query<IObjectClass>(site.stones).get(), BString(u"Kind"),
                                     query<IObjectClass>(site.trees).get(), BString(u"Kind"), BString(u"trees"),
                                     BString(u"stones"), vornRelCardinalityOneToMany, relationship.out());
  if (failed(related)) return nullptr;
  EXPECT_EQ(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                ->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_TRUE, VARIANT_FALSE,
                       joined.out()),
            S_OK);
  return query<ITable>(joined);
}

// Metadata is reached through the full name of the table, not through the table object.
Ref<IMetadata> metadataOf(const Ref<ITable>& table) {
  return query<IMetadata>(ask(*query<IDataset>(table), &IDataset::get_FullName));
}

bool canAttachFiles(const Ref<ITable>& table) {
  return create<IAttachmentStorageAdmin>(CLSID_AttachmentManager)->CreateAttachmentStorage(table.get()) == S_OK;
}

// Needs both steps to succeed, as a table may be refused by Init or only by Validate.
bool canBeValidated(const Site& site) {
  const auto validator = create<IValidationImpl>(CLSID_ObjectClassValidator);
  return validator->Init(site.workspace.get(), site.trees.get(), 1) == S_OK &&
         query<IValidation>(validator)->Validate(nullptr, nullptr, Ref<ISelectionSet>().out()) == S_OK;
}

// Splits a feature of a new class that lacks interface I if `isHidden` is true.
template <class I>
bool canBeSplit(const Site& site, bool isHidden) {
  // The classes of Site hold points, which cannot be split, so this makes a class of lines.
  const auto shape = newShapeField(u"Shape", vornGeometryPolyline);
  const auto paths = query<ITable>(
      newFeatureClass(site.workspace, u"Paths", newFields({newField(u"OBJECTID", vornFieldTypeOID), shape})));
  insert(paths, {{}, line({{0, 0}, {10, 0}})});
  // The interface stays hidden as long as this object lives, so it is held until the split has
  // returned. The row is fetched after the hiding. The split point (4, 0) lies inside the line
  // from x = 0 to x = 10.
  const auto hidden = isHidden ? std::make_unique<Without<I>>(paths) : nullptr;
  return query<IFeatureEdit2>(getRow(paths, 1))->SplitWithAttributes(point(4, 0).get(), Ref<ISet>().out()) == S_OK;
}

using Hide = std::function<std::unique_ptr<Overlay<IUnknown>>(Site&)>;
// Hides the interface on Trees only, and Stones keeps it. The returned object must be kept,
// because its destruction ends the hiding.
template <class I>
Hide ofTable() {
  return [](Site& site) { return std::make_unique<Without<I>>(site.trees); };
}
template <class I>
Hide ofWorkspace() {
  return [](Site& site) { return std::make_unique<Without<I>>(site.workspace); };
}

// One optional interface and what is lost without it. The function `works` returns whether the
// main feature works, and compares the other losses with that result, so that they have to appear
// and vanish together. The two texts are compared with the page word for word.
struct Claim {
  const char* interface;
  const char* loss;
  Hide hide;
  std::function<bool(Site&)> works;
};
// The order matters too: it has to be that of the rows on the page.
const Claim kClaims[] = {
    {"IObjectClass",
     "Relationship classes and joins refuse the table. It cannot be validated or have attachments, and its features "
     "cannot be split.",
     ofTable<IObjectClass>(),
     [](Site& site) {
       // The join decides the result. With the interface visible, the four checks must succeed,
       // and with it hidden, the four must fail.
       const bool isJoined = joinTreesToStones(site) != nullptr;
       EXPECT_EQ(canBeValidated(site), isJoined);
       // This function is not told whether the interface is hidden, so it takes that from the
       // first result: if the join failed, the interface is hidden for the new class as well.
       EXPECT_EQ(canBeSplit<IObjectClass>(site, !isJoined), isJoined);
       EXPECT_EQ(canAttachFiles(site.trees), isJoined);
       return isJoined;
     }},
    {"IFeatureClass", "A join of the table is not a feature class, and its features cannot be split.",
     ofTable<IFeatureClass>(),
     [](Site& site) {
       const bool isJoined = query<IFeatureClass>(joinTreesToStones(site)) != nullptr;
       EXPECT_EQ(canBeSplit<IFeatureClass>(site, !isJoined), isJoined);
       return isJoined;
     }},
    {"IGeoDataset", "Rows do not project shapes of other coordinate systems, so the table has to.",
     ofTable<IGeoDataset>(),
     [](Site& site) {
       // The point is in degrees. Longitude 9 is the central meridian of UTM zone 32, so a
       // projected x is about 500000, while an unprojected one stays 9. The limit of 1000 tells
       // them apart.
       const auto place = point(9, 48);
       check(place->putref_SpatialReference(reference(kWgs84).get()));
       const auto row = getRow(site.trees, 1);
       setValue(row, 1, Variant(Ref<IGeometry>(place)));
       return xOf(row) > 1000;
     }},
    {"IClassSubtypes",
     "Rows get no default values, copies get no subtypes, and `CLSID_ObjectClassValidator` refuses the table.",
     ofTable<IClassSubtypes>(),
     [](Site& site) {
       const bool isAccepted = canBeValidated(site);
       EXPECT_EQ(query<IRowSubtypes>(getRow(site.trees, 1))->InitDefaultValues() == S_OK, isAccepted);
       return isAccepted;
     }},
    {"IValidationImpl", "Rows cannot be validated.", ofTable<IValidationImpl>(),
     [](Site& site) {
       Ref<IFields> invalid;
       return query<IValidate>(getRow(site.trees, 1))->Validate(invalid.out()) == S_OK;
     }},
    {"IClassRowWrite", "`IRow::Store` fails, and so do splits, edit sessions and saving record sets.",
     ofTable<IClassRowWrite>(),
     [](Site& site) {
       const auto row = getRow(site.trees, 1);
       setValue(row, 3, 2);
       return row->Store() == S_OK;
     }},
    {"ITableWrite", "`IRow::Delete` fails.", ofTable<ITableWrite>(),
     [](Site& site) { return getRow(site.trees, 1)->Delete() == S_OK; }},
    {"IStoredClassImpl", "`CLSID_EditSession` cannot edit the table.", ofTable<IStoredClassImpl>(),
     [](Site& site) { return create<IEditSession>(CLSID_EditSession)->SetTable(site.trees.get()) == S_OK; }},
    {"ICursorImpl",
     "Rows that have GlobalIDs cannot be copied into the table, record sets cannot be saved as such a table, and "
     "`CLSID_EditSession` refuses edits.",
     [](Site& site) { return std::make_unique<Without<ICursorImpl>>(site.inserting); },
     [](Site& site) {
       // Copies the row of Trees into Stones through the cursor that the test opened before hiding
       // anything. The interface is hidden on that cursor, so opening another one here would miss
       // the loss.
       return succeeded(guard([&] {
         RowPump pump(*fieldsOf(site.trees), *site.inserting, *newBuffer(site.stones, {}), RowPump::Ids::New);
         pump.pushAll(*search(site.trees));
       }));
     }},
    {"IMetadata", "`IMetadata::SynchronizeMetadata` of its name fails.", ofTable<IMetadata>(),
     [](Site& site) { return metadataOf(site.trees)->SynchronizeMetadata(vornSyncAlways, 0) == S_OK; }},
    {"IConnectionPointContainer", "Selections keep rows that are deleted.", ofTable<IConnectionPointContainer>(),
     [](Site& site) {
       // The selection is made before the rows are deleted, so a count of 0 means that it learned
       // of the deletion.
       Ref<ISelectionSet> all;
       check(site.trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, all.out()));
       check(site.trees->DeleteSearchedRows(nullptr));
       return ask(*all, &ISelectionSet::get_Count) == 0;
     }},
    {"ITableWriteCounts",
     "Selections keep rows whose creation is rolled back, and lose rows whose deletion is. After a write that sends no "
     "event, a sorted cursor may still return some rows as they were. Some joins take longer.",
     ofTable<ITableWriteCounts>(),
     [](Site& site) {
       // The selection is made inside the transaction, when Trees has two rows. After the rollback
       // only the first exists, so a current selection counts 1, and one that noticed nothing
       // still counts 2.
       const auto transactions = query<ITransactions>(site.workspace);
       Ref<ISelectionSet> all;
       check(transactions->StartTransaction());
       insert(site.trees, {{}, point(1, 1), {}, 2});
       check(site.trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, all.out()));
       check(transactions->AbortTransaction());
       const bool isCurrent = ask(*all, &ISelectionSet::get_Count) == 1;

       // The reverse case: the deletion takes the row out of the selection with or without the
       // interface, hence the fixed 0. Only a current selection has it back after the rollback.
       check(site.trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, all.out()));
       check(transactions->StartTransaction());
       check(getRow(site.trees, 1)->Delete());
       EXPECT_EQ(ask(*all, &ISelectionSet::get_Count), 0);
       check(transactions->AbortTransaction());
       EXPECT_EQ(ask(*all, &ISelectionSet::get_Count) == 1, isCurrent);

       // Now the rows have Kind 1 and 2, and they are sorted outside the database. The first is
       // read, then SQL changes the second from 2 to 3 behind the table's back. The cursor returns
       // 3 if it noticed the write, and otherwise the old 2.
       insert(site.trees, {{}, point(1, 1), {}, 2});
       const auto sort = create<ITableSort>(CLSID_TableSort);
       check(sort->putref_Table(site.trees.get()));
       check(sort->put_Fields(BString(u"Kind")));
       check(query<ITableSortImpl>(sort)->put_AllowDatabaseSort(VARIANT_FALSE));
       check(sort->Sort(nullptr));
       const auto rows = ask(*sort, &ITableSort::get_Rows);
       next(rows);
       check(site.workspace->ExecuteSQL(BString(u"UPDATE Trees SET Kind = 3 WHERE Kind = 2")));
       EXPECT_EQ(valueOf(next(rows), 3).lVal == 3, isCurrent);
       return isCurrent;
     }},
    {"IWorkspaceOpen",
     "The names of its tables cannot be opened, nothing can be copied into it, `CLSID_EditSession` refuses edits, and "
     "its classes cannot have attachments.",
     ofWorkspace<IWorkspaceOpen>(),
     [](Site& site) {
       Ref<IUnknown> opened;
       const auto name = ask(*query<IDataset>(site.trees), &IDataset::get_FullName);
       const bool isOpened = name->Open(opened.out()) == S_OK;

       // The source is in another file with its workspace whole, so only the target of the copy
       // lacks the interface.
       const Folder folder;
       const auto source =
           newTable(newWorkspace(folder.file()), u"Notes", newFields({newField(u"OBJECTID", vornFieldTypeOID)}));
       EXPECT_EQ(copyTable(source, site.workspace, u"Copy") == S_OK, isOpened);

       // Making the session is not yet the test. The loss shows when its table is asked for an
       // update cursor.
       const auto session = newSession(site.trees);
       EXPECT_EQ(tableOf(session)->Update(nullptr, VARIANT_TRUE, Ref<ICursor>().out()) == S_OK, isOpened);
       EXPECT_EQ(canAttachFiles(site.stones), isOpened);
       return isOpened;
     }},
    {"ISQLSyntax",
     "The fields of a join are not qualified with the names of their tables, and its classes cannot have attachments.",
     ofWorkspace<ISQLSyntax>(),
     [](Site& site) {
       // The name is found only if the join puts the table's name before the field's. Otherwise
       // the index stays below zero, which stands for the loss.
       int32_t index = -1;
       check(fieldsOf(joinTreesToStones(site))->FindField(BString(u"Trees.Kind"), &index));
       EXPECT_EQ(canAttachFiles(site.trees), index >= 0);
       return index >= 0;
     }},
    {"ITransactions", "Storing a selection leaves empty tables behind if it fails.", ofWorkspace<ITransactions>(),
     [](Site& site) {
       {
         // The tables of this workspace refuse indexes, which makes storing the selection fail
         // midway. The block ends that wrapping before the workspace is searched for what was
         // left.
         const Unindexed limited(site.workspace);
         EXPECT_NE(create<ISelectionSetImpl>(CLSID_Selection)
                       ->Init(site.trees.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr),
                   S_OK);
       }
       Ref<ITable> left;
       // The table not being found is the good result here: the transaction has taken it back.
       const HRESULT opened = query<IWorkspaceOpen>(site.workspace)->OpenTable(BString(u"Selections"), left.out());
       // Discards the text of the expected failure, because the test accepts no error text after a
       // feature that works.
       lastError();
       return opened == error::TableNotFound;
     }},
    {"IWorkspaceAtomicChanges",
     "An edit of several rows that fails midway keeps a part of its changes. `IRow::Store` reads each row again that "
     "the row object has stored before, and fails if others have replaced its values since, or if the database has "
     "rounded them and the table has not written that into the row object.",
     ofWorkspace<IWorkspaceAtomicChanges>(),
     [](Site& site) {
       // Both row objects are read before the loop, when Kind is 1. The held one stores 2, then
       // the other stores 3. When the held one stores again, the database no longer has the 2 that
       // it wrote, and without the interface that makes Store fail.
       const auto held = getRow(site.trees, 1);
       for (const auto& each : {held, getRow(site.trees, 1)}) {
         setValue(each, 3, each == held ? 2 : 3);
         check(each->Store());
       }
       const bool isStored = held->Store() == S_OK;
       lastError();

       // Makes the move of the stone fail while the tree can be moved. If the edit is undone as a
       // whole, the tree is still at x = 500000, and if a part is kept, it is at 500100.
       const Without<ITableWrite> refusing(site.stones);
       const auto rows = create<ISet>(CLSID_Set);
       const auto tree = getRow(site.trees, 1);
       check(rows->Add(tree.get()));
       check(rows->Add(getRow(site.stones, 1).get()));
       EXPECT_TRUE(failed(query<IFeatureEdit>(tree)->MoveRowSet(rows.get(), vectorOf(100, 0).get())));
       // Reading the text also takes it away, so that it does not reach the check at the end of
       // the test.
       EXPECT_THAT(lastError(), testing::HasSubstr("ITableWrite"));
       EXPECT_EQ(xOf(getRow(site.trees, 1)) == 500000, isStored);
       return isStored;
     }},
    {"IWorkspaceApplocks",
     "Two `CLSID_EditSession` can edit one table at once, and lose edits, unless they are in one process and their "
     "connections are the same.",
     ofWorkspace<IWorkspaceApplocks>(),
     [](Site& site) {
       const auto edit = [](const Ref<IEditSession>& session) {
         return tableOf(session)->Update(nullptr, VARIANT_TRUE, Ref<ICursor>().out());
       };
       check(edit(newSession(site.trees)));  // makes the delta table
       // Another factory stands for another connection.
       Ref<IWorkspace> other;
       check(create<IWorkspaceFactory>(CLSID_PersonalWorkspaceFactory)
                 ->OpenFromFile(wide(site.folder.file()), 0, other.out()));
       // Hides ISchemaLock on the delta table in both connections, so that a refusal of the second
       // session does not come from that interface.
       const Without<ISchemaLock> first(openTable(site.workspace, u"Trees_DELTA")),
           second(openTable(other, u"Trees_DELTA"));
       const auto trees = openTable(other, u"Trees");
       // The first session edits through the connection of Site and the second through the other
       // one, on the same file. The claim holds if the second edit is refused while the first
       // session is still alive.
       const auto session = newSession(site.trees), later = newSession(trees);
       EXPECT_EQ(edit(session), S_OK);
       const HRESULT edited = edit(later);
       lastError();
       return edited == error::LockRefused;
     }},
    {"IWorkspaceEdit",
     "`CLSID_EditSessionDataChanges` refuses the workspace. Of others, it reports tables that implement `IDatasetEdit` "
     "and `IEditSessionChanges`.",
     ofWorkspace<IWorkspaceEdit>(),
     [](Site& site) {
       // The names are asked for only if Init accepted the workspace, so a failure of either
       // counts as the loss.
       const auto changes = create<IDataChangesEx>(CLSID_EditSessionDataChanges);
       Ref<IEnumBSTR> names;
       return succeeded(query<IEditDataChangesImpl>(changes)->Init(site.workspace.get(), vornEditDataChangesSession)) &&
              succeeded(changes->get_ModifiedClasses(names.out()));
     }},
    {"IWorkspaceProperties", "Its classes cannot have attachments, and record sets cannot be saved as its tables.",
     ofWorkspace<IWorkspaceProperties>(),
     [](Site& site) {
       const auto records = create<IRecordSetInit>(CLSID_RecordSet);
       Ref<ITable> saved;
       // The records come from Stones and are saved into the same workspace under a new name, so
       // source and target both lack the interface when it is hidden.
       check(records->SetSourceTable(site.stones.get(), nullptr));
       const bool isSaved =
           query<IRecordSet2>(records)->SaveAsTable(site.workspace.get(), BString(u"Saved"), saved.out()) == S_OK;
       EXPECT_EQ(canAttachFiles(site.trees), isSaved);
       return isSaved;
     }},
    {"IWorkspaceMetadata", "`IMetadata::SetMetadata` of a table's name fails.", ofWorkspace<IWorkspaceMetadata>(),
     [](Site& site) {
       return metadataOf(site.trees)->SetMetadata(create<IPropertySet>(CLSID_PropertySet).get()) == S_OK;
     }},
    {"IWorkspaceConnection", "A workspace name with both a path and properties cannot be opened.",
     ofWorkspace<IWorkspaceConnection>(),
     [](Site& site) {
       // The path and the DATABASE property name the same file, so the two do not contradict each
       // other and the name should open.
       const auto path = wide(site.folder.file());
       const auto name = nameFor(site.folder.file(), connection({{u"DATABASE", path}}), CLSID_LocalWorkspaceFactory);
       Ref<IUnknown> opened;
       return query<IName>(name)->Open(opened.out()) == S_OK;
     }},
    {"IWorkspaceHelperSource", "It cannot have a catalog.", ofWorkspace<IWorkspaceHelperSource>(),
     [](Site& site) {
       const auto catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
       return catalog->Create(site.workspace.get(), BString(u"Own"), 0, nullptr) == S_OK;
     }},
};

TEST(OptionalInterfacesTest, EachLossIsTheOneThatThePageNames) {
  for (const Claim& claim : kClaims) {
    const testing::Message trace = testing::Message() << claim.interface << ": " << claim.loss;
    SCOPED_TRACE(trace);
    // Each claim runs first with the interface visible, to show that the feature works at all, and
    // then with it hidden. Both runs get a new Site, since the claims change its rows and add
    // tables.
    for (const bool isHidden : {false, true}) {
      Site site;
      // Opened before the hiding, because the claim for ICursorImpl hides the interface on this
      // very cursor.
      site.inserting = openInsert(site.stones);
      // Declared after the Site, so it is destroyed first and the hiding ends while the hidden
      // object still exists.
      const auto hidden = isHidden ? claim.hide(site) : nullptr;
      lastError();  // discards an earlier one
      EXPECT_EQ(claim.works(site), !isHidden);
      const std::string text = lastError();
      // A feature that works may leave no error text. One that fails may leave none either, but if
      // it leaves one, the text has to name the hidden interface, so that an unrelated failure is
      // not taken for the loss.
      EXPECT_TRUE(text.empty() || (isHidden && text.find(claim.interface) != text.npos)) << text;
    }
  }
}

TEST(OptionalInterfacesTest, ThePageListsTheseAndNoOthers) {
  std::ifstream page(SOURCE_DIRECTORY "/docs/write-a-back-end.md");
  std::vector<std::string> listed, tested;
  // Matches a whole table row whose next to last cell is "optional". The first group is the
  // interface between backquotes and the second is the loss in the last cell. Rows with another
  // word in that cell are passed over.
  const std::regex optional(R"(\| `(\w+)` \|.*\| optional \| (.*) \|)");
  std::smatch found;
  for (std::string line; std::getline(page, line);)
    if (std::regex_match(line, found, optional)) listed.push_back(found.str(1) + ": " + found.str(2));
  for (const Claim& claim : kClaims) tested.push_back(std::string(claim.interface) + ": " + claim.loss);
  // Compares the lists in order, so an interface that is added, removed, moved or reworded on one
  // side has to be changed on the other too. A page that cannot be read gives an empty list and
  // fails as well.
  EXPECT_EQ(listed, tested);
}

}  // namespace
}  // namespace vorn::stored
