// Writing rows: id assignment, atomicity and events.
#include <fmt/format.h>

#include <functional>
#include <set>

#include <vorn/atomic_changes.h>
#include <vorn/events.h>

#include "core/schema/values.h"
#include "framework/classes/uid_of.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/file_kinds.h"
#include "storage/listeners.h"
#include "storage/rows.h"
#include "support/disk_syncs.h"
#include "support/forwarding.h"

namespace vorn {
namespace {

using namespace stored;

// These are positions in the list that fields() returns, where ID is 0. Change both together.
constexpr int32_t kName = 1, kGlobalId = 2;  // fields

// The dash stands for any value that is not a string, such as a null, so that it shows up in
// comparisons of text.
std::string textOf(const Variant& value) { return value.vt == VT_BSTR ? toUtf8(view(value.bstrVal)) : "-"; }

// Gives each test a table with three rows named a, b and c, whose ids the tests take to be 1, 2
// and 3.
class WritesTest : public EachKindTest {
 protected:
  WritesTest() {
    // The first value, the id, is left empty so that the table assigns it.
    for (const char16_t* name : {u"a", u"b", u"c"}) insert(things, {{}, name});
  }
  static Ref<IFields> fields() {
    return newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString),
                      newField(u"GlobalID", vornFieldTypeGlobalID)});
  }
  static Ref<ISet> setOf(std::initializer_list<Ref<IRow>> rows) {
    const auto set = create<ISet>(CLSID_Set);
    for (const auto& row : rows) EXPECT_EQ(set->Add(row.get()), S_OK);
    return set;
  }

  // The later members depend on the earlier ones, and destruction in reverse order closes the
  // workspace before its folder is removed.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<ITable> things = newTable(workspace, u"Things", fields());
};

TEST_P(WritesTest, EveryWriteFiresAnEventUnlessItIsSilent) {
  // Declared before the listener, whose callback writes to it. An insert of row 4 named d is
  // logged as "+4d ", a change starts with "*" and a deletion with "-".
  std::string events;
  const RowListener listener(things, [&](char what, IObject& object) {
    const Ref<IRow> row(&object);
    // A recycled object would be filled with the next row while a listener still holds it.
    EXPECT_FALSE(ask(*query<IRowSetup>(row), &IRowSetup::get_Recycled)) << "it may be kept";
    events += fmt::format("{}{}{} ", what, oidOf(row), textOf(valueOf(row, kName)));
  });
  const auto past = query<IStoredClassImpl>(things);
  const auto buffer = [&](const char16_t* name) { return newBuffer(things, {{}, name}); };
  const auto rename = [](const Ref<ICursor>& rows) {
    const auto row = next(rows);
    setValue(row, kName, u"x");
    return rows->UpdateRow(row.get());
  };
  // Next puts the cursor on the row that DeleteRow removes. An empty cursor becomes a failure, so
  // a case cannot pass without deleting anything.
  const auto remove = [](const Ref<ICursor>& rows) { return next(rows) ? rows->DeleteRow() : E_FAIL; };
  Ref<ICursor> rows;
  // The cases run in order and build on each other. Rows 4 and 5 are added to the first three, row
  // 1 is renamed and deleted, and then rows 2 and 3 are updated and deleted together. The last
  // cases, which expect an empty text, write through IStoredClassImpl.
  const struct {
    std::function<HRESULT()> write;
    const char* events;
  } cases[] = {
      {[&] { return openInsert(things)->InsertRow(buffer(u"d").get(), nullptr); }, "+4d "},
      {[&] {
         return createRow(things, {{}, u"e"})->Store();
       },
       "+5e "},
      {[&] { return rename(update(things)); }, "*1x "},
      {[&] { return remove(update(things)); }, "-1x "},
      {[&] { return things->UpdateSearchedRows(where(u"ID < 4", u"Name").get(), buffer(u"y").get()); }, "*2y *3y "},
      {[&] { return things->DeleteSearchedRows(where(u"ID < 4", u"GlobalID").get()); }, "-2y -3y "},
      {[&] { return past->CreateStoredRow(Ref<IRow>().out()); }, ""},
      {[&] {
         return past->CreateInsertCursor(VARIANT_FALSE, rows.out()) | rows->InsertRow(buffer(u"f").get(), nullptr);
       },
       ""},
      {[&] { return past->UpdateSearch(nullptr, VARIANT_TRUE, rows.out()) ? E_FAIL : rename(rows) | remove(rows); },
       ""},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.write(), S_OK) << &each - cases << lastError();
    // Emptying the log here keeps the events of one case out of the next. The pointer difference
    // in the message is the index of the case.
    EXPECT_EQ(std::exchange(events, ""), each.events) << &each - cases;
  }
  // The silent writes did take place: rows 4 and 5 remained, two were added and one was deleted.
  EXPECT_EQ(count(things), 3);
}

// The objects of the first deleted rows are kept, and those of the others are made again from their values.
TEST_P(WritesTest, EachOfManyDeletedRowsFiresAnEvent) {
  // Together with the fixture's rows this makes 23 deletions.
  for (int i = 0; i < 20; ++i) insert(things, {{}, u"d"});
  std::string names;
  const RowListener listener(things,
                             [&](char, IObject& object) { names += textOf(valueOf(Ref<IRow>(&object), kName)); });
  EXPECT_EQ(things->DeleteSearchedRows(nullptr), S_OK) << lastError();
  // Each row is reported once, in order and with its own name, whichever way its object was
  // obtained.
  EXPECT_EQ(names, "abc" + std::string(20, 'd'));
}

// A host's own row class, whose OnNew hook sets the name.
class SelfNamingRow final : public Implements<SelfNamingRow, IRowEvents, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5B0E3F6A-71C2-4D89-A4E7-2C96D8B1F035"}, .name = u"SelfNamingRow"};
  SelfNamingRow() : Implements(CLSID_Object) {}
  HRESULT OnNew() noexcept override {
    // This class implements only the events, so the row itself is reached through the controlling
    // object.
    setValue(query<IRow>(controlling()), kName, u"found");
    return S_OK;
  }
  HRESULT OnChanged() noexcept override { return S_OK; }
  HRESULT OnDelete() noexcept override { return S_OK; }
  HRESULT OnInitialize() noexcept override { return S_OK; }
  HRESULT OnValidate() noexcept override { return S_OK; }
};

TEST_P(WritesTest, InsertingRunsTheHooksOfAHostsRowClass) {
  static constexpr ClassRow kRows[] = {{u"SelfNamingRow", SelfNamingRow::about.clsid, classMaker<SelfNamingRow>}};
  const ObjectMap map(kRows);
  const auto table = newTable(workspace, u"SelfNamingRows", fields(), uidOf(SelfNamingRow::about.clsid));
  // The row is inserted without a name, so this text can only come from OnNew.
  EXPECT_EQ(textOf(valueOf(getRow(table, insert(table, {})), kName)), "found");
}

// The table's cached insert statement must be released before the connection closes.
TEST_P(WritesTest, ATableMayHoldTheLastReferenceToItsWorkspace) {
  const Folder other;
  // The workspace reference is a temporary that ends with this statement, which leaves the table
  // to keep the workspace alive. The folder is declared first so that it is removed last.
  const auto table = newTable(newWorkspace(other.file()), u"Things", fields());
  Ref<IRow> row;
  ASSERT_EQ(table->CreateRow(row.out()), S_OK) << lastError();
  EXPECT_EQ(row->Store(), S_OK) << lastError();
}

TEST_P(WritesTest, ASetThatFailedCanBeWrittenAgain) {
  // One row to update, one that will be missing and one to insert. The second must be read before
  // it is deleted below, as it could not be fetched afterwards.
  const auto changed = getRow(things, 1), gone = getRow(things, 2), added = createRow(things, {{}, u"new"});
  setValue(changed, kName, u"new");
  ASSERT_EQ(things->DeleteSearchedRows(among({2}).get()), S_OK);
  const auto write = query<ITableWrite>(things);
  EXPECT_EQ(write->WriteSet(setOf({changed, added, gone}).get()), error::RowNotFound);
  // Neither the update nor the insert may remain, in whatever order the set was written.
  EXPECT_EQ(count(things, where(u"Name = 'new'")), 0);
  // The same two objects are written again. The first must still count as changed and the second
  // as new, or fewer than two rows would have the name.
  EXPECT_EQ(write->WriteSet(setOf({changed, added}).get()), S_OK) << lastError();
  EXPECT_EQ(count(things, where(u"Name = 'new'")), 2);
}

TEST_P(WritesTest, ARowIsWrittenOnlyToItsOwnTable) {
  const auto others = newTable(workspace, u"Animals", fields());
  insert(others, {{}, u"other"});
  const auto write = query<IClassRowWrite>(things);
  // The first row's id also exists in Things, so a check of the id alone would let it overwrite a
  // row there. The second has not been stored yet.
  for (const auto& foreign : {getRow(others, 1), createRow(others)}) {
    setValue(foreign, kName, u"new");
    EXPECT_EQ(write->WriteRow(foreign.get()), E_INVALIDARG);
    EXPECT_EQ(write->WriteRowUnnoticed(foreign.get()), E_INVALIDARG);
  }
  EXPECT_EQ(count(things, where(u"Name = 'new'")), 0);

  // Another kind of factory gives a second object for the same table in the same file. Its rows
  // are accepted, so a row belongs to the table and not to one object that represents it.
  const auto sameTable = openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Things");
  ASSERT_FALSE(sameObject(sameTable.get(), things.get()));
  const auto own = getRow(sameTable, 1);
  setValue(own, kName, u"new");
  EXPECT_EQ(write->WriteRow(own.get()), S_OK) << lastError();
  EXPECT_EQ(count(things, where(u"Name = 'new'")), 1);
  EXPECT_EQ(write->DeleteRow(own.get()), S_OK) << lastError();
  EXPECT_EQ(count(things), 2);
}

// Ids are reserved in blocks, so an explicit id may fall inside a reserved block.
TEST_P(WritesTest, AnExplicitIdIsNotIssuedAgain) {
  int64_t last = 0;
  // A row gets its id when it is created, before it is stored, so these calls use up ids without
  // adding rows.
  for (int i = 0; i < 4; ++i) last = oidOf(createRow(things));
  const auto buffer = newBuffer(things, {});
  // This is the id that the table would be expected to issue next.
  ASSERT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(last + 1), S_OK);
  ASSERT_EQ(query<ICursorImpl>(openInsert(things))->InsertRowWithIDs(buffer.get()), S_OK);
  // If that id were issued again, this row would collide with the one just inserted.
  EXPECT_EQ(createRow(things)->Store(), S_OK) << lastError();
}

// After a rollback, the first insert also reserves ObjectIDs, which by itself need not wait.
TEST_P(WritesTest, TheFirstInsertAfterARollbackWaitsForTheDisk) {
  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  check(transactions->AbortTransaction());
  // Read immediately before the insert, so that only its own waiting is counted.
  const int before = diskSyncs();
  insert(things, {});
  EXPECT_GT(diskSyncs(), before);
}

// CreateRow reserves an ObjectID, which need not wait.
TEST_P(WritesTest, StoringANewRowWaitsForTheDisk) {
  // Created before the count is read, so that reserving the id cannot make the test pass.
  const auto row = createRow(things);
  const int before = diskSyncs();
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_GT(diskSyncs(), before);
}

// After some failures, SQLite rolls back the whole transaction. What follows would then be committed by itself.
TEST_P(WritesTest, AChangeThatSqliteHasRolledBackWritesNothingMore) {
  const auto changes = query<IWorkspaceAtomicChanges>(workspace);
  const auto run = [&](const char16_t* sql) { return workspace->ExecuteSQL(BString(sql)); };
  check(changes->BeginChange());
  check(run(u"DELETE FROM Things WHERE ID = 1"));
  // Row 2 exists, so the id collides, and OR ROLLBACK makes SQLite undo the whole transaction,
  // including the deletion of row 1.
  EXPECT_NE(run(u"INSERT OR ROLLBACK INTO Things (ID) VALUES (2)"), S_OK);
  // No transaction is open in the database any more, though the change has not been ended. Writes
  // through SQL and through a row must both be refused until then.
  EXPECT_EQ(run(u"DELETE FROM Things WHERE ID = 3"), error::DatabaseError);
  EXPECT_EQ(getRow(things, 2)->Delete(), error::DatabaseError);
  EXPECT_EQ(changes->CommitChange(), error::DatabaseError);
  // Row 1 is back, and neither row 2 nor row 3 has been deleted.
  EXPECT_EQ(count(things), 3);
}

// As some hosts do to set the next ObjectID.
TEST_P(WritesTest, BufferedRowsTolerateASecondSequenceOfTheirTable) {
  // SQLite has no unique constraint on the names in this table, so the statement adds a second
  // record for Things and does not replace the first.
  check(workspace->ExecuteSQL(BString(u"INSERT INTO sqlite_sequence (name, seq) VALUES ('Things', 500)")));
  const auto inserting = openInsert(things);
  EXPECT_EQ(inserting->InsertRow(newBuffer(things, {}).get(), nullptr), S_OK) << lastError();
  // Buffered rows may be written only now, so a failure might not show until this call.
  EXPECT_EQ(inserting->Flush(), S_OK) << lastError();
}

TEST_P(WritesTest, AnInsertThatFailsInsertsNothing) {
  const auto insertRow = [&](const Ref<IRow>& row) {
    Variant oid;
    return openInsert(things, false)->InsertRow(row.get(), oid.out());
  };
  // The search reads only Name, so the row lacks fields for the ObjectID and the GlobalID. It is
  // inserted all the same.
  EXPECT_EQ(insertRow(next(search(things, where(u"", u"Name"), false))), S_OK) << "it has no place for the new ids";
  EXPECT_EQ(count(things), 4);
  const auto deleted = getRow(things, 1);
  EXPECT_EQ(deleted->Delete(), S_OK);
  // The object still holds its values after the deletion, but it must not bring the row back.
  EXPECT_EQ(insertRow(deleted), error::FeatureDeleted);
  EXPECT_EQ(count(things), 3);
}

TEST_P(WritesTest, EveryRowHasAGlobalIdOfItsOwn) {
  const auto expectOwn = [](const Ref<ITable>& table, size_t rows) {
    // Equal ids collapse into one entry, so eight rows of which two share an id would give a size
    // of 7.
    std::set<std::string> ids;
    const auto all = search(table);
    while (const auto row = next(all)) {
      const std::string id = textOf(valueOf(row, kGlobalId));
      // The ids must also be read in upper case, whatever spelling they were given in.
      EXPECT_TRUE(FdaCoreUtil::ValidateGuidFormat(toUtf16(id)) && id.find_first_of("abcdef") == id.npos) << id;
      ids.insert(id);
    }
    EXPECT_EQ(ids.size(), rows);
  };
  const auto buffer = newBuffer(things, {{}, u"d"});
  // Designated in lower case on purpose: the query below finds it in this spelling, while
  // expectOwn accepts only the upper-case form.
  ASSERT_EQ(query<IRowBufferImpl>(buffer)->PutDesignatedGuid(BString(u"{0c7a4e52-9b1d-4f6a-8e33-5d2b7c90a1f4}")), S_OK);
  ASSERT_EQ(query<ICursorImpl>(openInsert(things))->InsertRowWithGlobalID(buffer.get(), nullptr), S_OK);
  EXPECT_EQ(count(things, where(u"GlobalID = '{0c7a4e52-9b1d-4f6a-8e33-5d2b7c90a1f4}'")), 1);
  // Doubles the four rows to eight. The statement does not mention GlobalID, so the new rows have
  // to get their ids without the help of a row object.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"INSERT INTO Things (Name) SELECT Name FROM Things")), S_OK);
  expectOwn(things, 8);
  // The buffer still carries the designated id. Copying it along with the name would give all
  // eight rows the same one.
  ASSERT_EQ(things->UpdateSearchedRows(nullptr, buffer.get()), S_OK) << "which knows the last row's id";
  expectOwn(things, 8);

  // Rows and cursors that were created before the field was added.
  ASSERT_EQ(things->DeleteField(fieldOf(things, u"GlobalID").get()), S_OK) << lastError();
  // Both objects are made while the field does not exist, and are used only after it has been
  // added. They must not rely on the fields they saw at first.
  const auto early = createRow(things);
  const auto earlyRows = openInsert(things);
  ASSERT_EQ(things->AddField(newField(u"GlobalID", vornFieldTypeGlobalID).get()), S_OK) << lastError();
  EXPECT_EQ(early->Store(), S_OK) << lastError();
  EXPECT_EQ(earlyRows->InsertRow(newBuffer(things, {}).get(), nullptr), S_OK) << lastError();
  // The eight older rows received ids when the field was added, and the two late inserts have
  // theirs as well.
  expectOwn(things, 10);
  EXPECT_EQ(things->DeleteField(fieldOf(things, u"GlobalID").get()), S_OK) << lastError();
}

INSTANTIATE_FOR_EACH_KIND(WritesTest);

}  // namespace
}  // namespace vorn
