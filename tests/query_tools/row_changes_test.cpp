// How a table reports deleted rows and undone edits to listeners.
#include <vorn/events.h>
#include <vorn/row_changes.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// Deletes, undoes and edits rows, then checks what the table tells its listeners and its undo
// information. The fixture opens a workspace in a folder of its own, with a table of four rows
// whose ids are 1 to 4. Undo tests wrap edits in operation() and take them back one at a time with
// expectUndo(), newest first, inside an edit session. Listener tests attach DeletionListener
// objects and compare what those collected with the rows left in the table.
class RowChangesTest : public testing::Test {
 protected:
  void SetUp() override {
    for (const char16_t* name : {u"a", u"b", u"c", u"d"}) insert(things, {{}, name});
  }
  static Ref<IFields> fields() {
    return newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString)});
  }
  void sql(const char16_t* statement) { ASSERT_EQ(workspace->ExecuteSQL(BString(statement)), S_OK) << lastError(); }
  template <class Edits>
  void operation(Edits&& edits) {
    ASSERT_EQ(session->StartEditOperation(), S_OK);
    edits();
    ASSERT_EQ(session->StopEditOperation(), S_OK);
  }
  // Undoes the latest operation and compares the two id lists: first the rows that the undo took
  // away, then those that it brought back or changed back.
  void expectUndo(const Ref<ITable>& table, const Oids& removed, const Oids& restored) {
    ASSERT_EQ(session->UndoEditOperation(), S_OK);
    const auto info = query<ILastUndoRedoInfo>(table);
    EXPECT_TRUE(ask(*info, &ILastUndoRedoInfo::get_HasInfo));
    // The counts size the buffers, because a count that does not match the list is refused.
    Oids first(ask(*info, &ILastUndoRedoInfo::get_FirstIDCount)),
        second(ask(*info, &ILastUndoRedoInfo::get_SecondIDCount));
    EXPECT_EQ(info->GetFirstIDs(std::ssize(first), first.data()), S_OK);
    EXPECT_EQ(info->GetSecondIDs(std::ssize(second), second.data()), S_OK);
    EXPECT_EQ(first, removed);
    EXPECT_EQ(second, restored);
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IWorkspaceEdit> session = query<IWorkspaceEdit>(workspace);
  const Ref<ITable> things = newTable(workspace, u"Things", fields());
};

TEST_F(RowChangesTest, EachUndoReportsTheRowsOfItsOwnOperation) {
  const auto info = query<ILastUndoRedoInfo>(things);
  const auto spares = newTable(workspace, u"Spares", fields());
  ASSERT_EQ(spares->DeleteSearchedRows(nullptr), S_OK);  // caches the statement that truncates the table
  insert(spares, {});
  ASSERT_EQ(session->StartEditing(), S_OK);
  operation([&] { EXPECT_EQ(spares->DeleteSearchedRows(nullptr), S_OK); });
  operation([&] {
    // This row gets id 5. The change to Spares in the same operation must not show up in the lists
    // of Things.
    insert(things, {});
    insert(spares, {});
    EXPECT_EQ(getRow(things, 2)->Delete(), S_OK);
  });
  operation([&] {
    sql(u"INSERT INTO Things (ID) VALUES (2), (40)");
    sql(u"UPDATE Things SET Name = 'x' WHERE ID = 5");
  });
  operation([&] { sql(u"DELETE FROM Things"); });
  EXPECT_FALSE(ask(*info, &ILastUndoRedoInfo::get_HasInfo));

  // Takes back the DELETE, so all six rows of that moment return.
  expectUndo(things, {}, {1, 2, 3, 4, 5, 40});
  // The inserted rows 2 and 40 go. Row 5 was merely updated, and is listed with the restored ones.
  expectUndo(things, {2, 40}, {5});
  sql(u"INSERT INTO Things (ID) VALUES (50)");  // outside an operation, so the next undo removes it too
  expectUndo(things, {5, 50}, {2});
  int64_t id = 0;
  // The last undo removed two rows, 5 and 50, so a count of 1 is refused.
  EXPECT_EQ(info->GetFirstIDs(1, &id), E_INVALIDARG);
  expectUndo(spares, {}, {1});

  // A new operation clears the information even when it changes nothing; undoing it then gives
  // information with two empty lists.
  operation([] {});
  EXPECT_FALSE(ask(*info, &ILastUndoRedoInfo::get_HasInfo));
  expectUndo(things, {}, {});
  ASSERT_EQ(session->StopEditing(VARIANT_TRUE), S_OK);
  EXPECT_FALSE(ask(*info, &ILastUndoRedoInfo::get_HasInfo));
}

TEST_F(RowChangesTest, UndoingTheCreationOfATableReportsItsRowsAsRemoved) {
  Ref<ITable> added;
  ASSERT_EQ(session->StartEditing(), S_OK);
  // The table itself is created inside the operation, so its object has to answer after the undo
  // has removed the table.
  operation([&] { insert(added = newTable(workspace, u"Added", fields()), {}); });
  expectUndo(added, {1}, {});
}

// Whether a listener offers IRowDeletionEvents depends on a constructor flag, so one class stands
// for listeners that take ids and those that take row objects.
class DeletionListener final : public Implements<DeletionListener, IObjectClassEvents, When<IRowDeletionEvents>> {
 public:
  static constexpr ClassInfo about{.name = u"DeletionListener"};
  DeletionListener(const Ref<ITable>& table, bool acceptsIds) : table_(table), acceptsIds_(acceptsIds) {
    // The helper's initializer has already run here, since members are initialized before the
    // constructor's body.
    EXPECT_EQ(helper_->Connect(controlling(), IObjectClassEvents::iid, table.get()), S_OK);
  }
  ~DeletionListener() override { EXPECT_EQ(helper_->Disconnect(table_.get()), S_OK); }
  bool offers(const IRowDeletionEvents*) const { return acceptsIds_; }

  HRESULT OnCreate(IObject*) noexcept override { return ++otherEvents, S_OK; }
  HRESULT OnChange(IObject*) noexcept override { return ++otherEvents, S_OK; }
  HRESULT OnDelete(IObject* object) noexcept override {
    names += view(valueOf(query<IRow>(object), 1).bstrVal);
    // AddRef returns the new count, which gives a sample of the references to the table; the
    // Release undoes it.
    mostReferences = std::max(mostReferences, table_->AddRef());
    table_->Release();
    return S_OK;
  }
  HRESULT OnRowsDeleted(int64_t count, const int64_t* ids) noexcept override {
    batches.emplace_back(ids, ids + count);
    return S_OK;
  }

  std::vector<Oids> batches;
  std::u16string names;
  int otherEvents = 0;
  uint32_t mostReferences = 0;  // to the table; each row object holds one

 private:
  const Ref<ITable> table_;
  const bool acceptsIds_;
  const Ref<IConnectionHelper> helper_ = create<IConnectionHelper>(CLSID_ObjectClassEventsHelper);
};

TEST_F(RowChangesTest, AListenerThatAcceptsIdsReceivesNoRowObjects) {
  const auto byId = make<DeletionListener, DeletionListener>(things, true);
  const auto byObject = make<DeletionListener, DeletionListener>(things, false);
  insert(things, {{}, u"e"});
  EXPECT_EQ(getRow(things, 2)->Delete(), S_OK);
  EXPECT_EQ(things->DeleteSearchedRows(where(u"ID > 3").get()), S_OK);
  // Nothing matches any more, so no empty batch may be sent.
  EXPECT_EQ(things->DeleteSearchedRows(where(u"ID > 3").get()), S_OK);
  // The inner expression is the smallest 64-bit integer, whose absolute value overflows and makes
  // the statement fail. Row 1 meets the first condition but must be neither deleted nor reported.
  EXPECT_NE(things->DeleteSearchedRows(where(u"ID < 3 OR abs(-9223372036854775807 - 1)").get()), S_OK);
  EXPECT_EQ(byId->batches, (std::vector<Oids>{{2}, {4, 5}}));
  EXPECT_EQ(byId->names, u"");
  // The insertion of e is not passed on to this listener either, while the other one counts it.
  EXPECT_EQ(byId->otherEvents, 0);
  EXPECT_EQ(byObject->names, u"bde");
  EXPECT_EQ(byObject->otherEvents, 1);
  EXPECT_EQ(count(things), 2);
}

TEST_F(RowChangesTest, ABulkDeletionReportsExactlyTheRowsThatItDeleted) {
  sql(u"INSERT INTO Things (Name) WITH RECURSIVE n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 96) "
      u"SELECT 'x' FROM n");
  Oids expected = oidsOf(search(things));
  const auto listener = make<DeletionListener, DeletionListener>(things, true);
  // The condition is random, so evaluating it a second time to find the ids would pick other rows
  // than those deleted.
  ASSERT_EQ(things->DeleteSearchedRows(where(u"(random() & 1) = (ID & 1)").get()), S_OK) << lastError();
  ASSERT_EQ(listener->batches.size(), 1);
  // Taking the reported ids out of the earlier list must leave exactly the rows still in the
  // table.
  for (const int64_t id : listener->batches[0]) std::erase(expected, id);
  EXPECT_EQ(oidsOf(search(things)), expected);
}

TEST_F(RowChangesTest, ABulkDeletionBuildsItsRowObjectsOneAtATime) {
  // These rows are too large for the spool's cache, so they pass through its file.
  sql(u"INSERT INTO Things (Name) WITH RECURSIVE n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 500) "
      u"SELECT printf('%.10000c', 'x') FROM n");
  const auto listener = make<DeletionListener, DeletionListener>(things, false);
  EXPECT_EQ(things->DeleteSearchedRows(nullptr), S_OK) << lastError();
  // A plain truth check keeps a failure from printing five million characters.
  EXPECT_TRUE(listener->names == u"abcd" + std::u16string(500 * 10000, u'x'));
  // Holding the objects of all 504 rows at once would push the count beyond 500.
  EXPECT_LT(listener->mostReferences, 20);
}

}  // namespace
}  // namespace vorn::stored
