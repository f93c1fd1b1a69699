// What one client of a workspace sees, and may write, while others change the same file.
#include <chrono>
#include <thread>
#include <utility>

#include <vorn/bulk_load.h>

#include "core/tables/searches.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/listeners.h"
#include "storage/rows.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

// The tests act through notes_ and let somebody else change the file in between: a second
// connection from openElsewhere(), plain SQL through runAsOtherTool() or another process. Then
// they check what notes_, or rows and cursors obtained earlier, make of the change.
class OtherClientsTest : public testing::Test {
 protected:
  // Another connection to the same file.
  Ref<ITable> openElsewhere(const char16_t* name = u"Notes") const {
    // Opens a workspace of its own on each call, so the table shares no connection with notes_.
    return openTable(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory), name);
  }
  int32_t fieldCount() const { return ask(*fieldsOf(notes_), &IFields::get_FieldCount); }

  // The folder is declared first because the workspace is created in it, and so it is also
  // destroyed last.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> notes_ =
      newTable(workspace_, u"Notes",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger),
                          newField(u"Text", vornFieldTypeString)}));
};

// A filter that matches all rows, and lets something happen while it is read.
class Interruption final : public Implements<Interruption, IQueryFilter> {
 public:
  static constexpr ClassInfo about{.name = u"Interruption"};
  explicit Interruption(std::function<void()> action) : action_(std::move(action)) {}

  HRESULT get_SubFields(BSTR* fields) noexcept override { return answer(fields, u"*"); }
  HRESULT put_SubFields(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT AddField(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WhereClause(BSTR* clause) noexcept override {
    // The action is taken out before it runs, so it happens once even if the call starts over and
    // asks for the clause again. Otherwise the repetition would try to delete the same field a
    // second time.
    if (const auto action = std::exchange(action_, nullptr)) action();
    return answer(clause, u"");
  }
  HRESULT put_WhereClause(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_OutputSpatialReference(BSTR, ISpatialReference** reference) noexcept override {
    return clearOut(reference);
  }
  HRESULT putref_OutputSpatialReference(BSTR, ISpatialReference*) noexcept override { return E_NOTIMPL; }

 private:
  std::function<void()> action_;
};

TEST_F(OtherClientsTest, ASchemaThatChangesDuringACallIsReadAgain) {
  insert(notes_, {{}, 1, u"a"});
  const auto elsewhere = openElsewhere();
  // Built while the table still has the field Text, and used below after that field was deleted.
  const auto buffer = newBuffer(notes_, {{}, 2});
  // The update comes last because it changes N from 1 to 2, while the search expects 1.
  const std::function<void(IQueryFilter*)> calls[] = {
      [&](IQueryFilter* filter) { EXPECT_EQ(count(notes_, filter), 1); },
      [&](IQueryFilter* filter) { EXPECT_EQ(valueOf(next(search(notes_, filter)), 1).lVal, 1); },
      [&](IQueryFilter* filter) {
        EXPECT_EQ(notes_->UpdateSearchedRows(filter, buffer.get()), S_OK) << lastError();
        EXPECT_EQ(valueOf(getRow(notes_, 1), 1).lVal, 2);
      }};
  // Each call is interrupted four times: by a deleted field, a new name, the old name and the
  // field added again. The schema is then as before, so the next call starts under the same
  // conditions.
  for (const auto& call : calls) {
    const auto interrupted = [&](const std::function<void()>& action) {
      // Each call needs a new filter, since an Interruption acts only once.
      call(make<Interruption, IQueryFilter>(action).get());
    };
    interrupted([&] { EXPECT_EQ(elsewhere->DeleteField(fieldOf(elsewhere, u"Text").get()), S_OK) << lastError(); });
    interrupted([&] { EXPECT_EQ(query<IDataset>(elsewhere)->Rename(BString(u"Remarks")), S_OK) << lastError(); });
    EXPECT_EQ(ask(*query<IDataset>(notes_), &IDataset::get_Name).view(), u"Remarks");
    interrupted([&] { EXPECT_EQ(query<IDataset>(elsewhere)->Rename(BString(u"Notes")), S_OK) << lastError(); });
    interrupted(
        [&] { EXPECT_EQ(elsewhere->AddField(newField(u"Text", vornFieldTypeString).get()), S_OK) << lastError(); });
    // ID, N and the Text that was added again.
    EXPECT_EQ(fieldCount(), 3);
  }
}

// Neither change alters the table in the database, only what the system tables say about it.
TEST_F(OtherClientsTest, AnOpenTableFollowsItsSubtypesDefaultsAndDomains) {
  const auto speed = newField(u"Speed", vornFieldTypeInteger);
  ASSERT_EQ(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()), S_OK);
  ASSERT_EQ(notes_->AddField(speed.get()), S_OK) << lastError();
  const auto elsewhere = openElsewhere();
  // Asks notes_ for the field and its domain each time, so that an outdated answer would show.
  const auto limit = [&] {
    const auto speeds = ask(*fieldOf(notes_, u"Speed"), &IField::get_Domain);
    return ask(*query<IRangeDomain>(speeds), &IRangeDomain::get_MaxValue).dblVal;
  };
  const auto speedOfNewRow = [&] {
    Ref<IRow> row;
    EXPECT_EQ(notes_->CreateRow(row.out()), S_OK) << lastError();
    EXPECT_EQ(query<IRowSubtypes>(row)->put_SubtypeCode(7), S_OK) << lastError();
    EXPECT_EQ(query<IRowSubtypes>(row)->InitDefaultValues(), S_OK) << lastError();
    // Speed has the index 3, behind ID, N and Text. The row is not stored, as only its defaults
    // matter.
    return valueOf(row, 3).lVal;
  };
  // Reads the domain before it is altered. Without this, the later checks could pass merely
  // because notes_ reads it for the first time.
  EXPECT_EQ(limit(), 130);

  const auto subtypes = query<IClassSubtypes>(elsewhere);
  ASSERT_EQ(subtypes->put_SubtypeFieldName(BString(u"N")), S_OK) << lastError();
  ASSERT_EQ(subtypes->AddSubtype(7, BString(u"seven")), S_OK) << lastError();
  // The second round is the harder one: notes_ has already used the default 30 and must now give
  // 50.
  for (const int32_t speed : {30, 50}) {
    const Variant value(speed);
    ASSERT_EQ(subtypes->put_DefaultValue(7, BString(u"Speed"), &value), S_OK) << lastError();
    EXPECT_EQ(speedOfNewRow(), speed);
  }

  const auto domains = query<IWorkspaceDomains>(ask(*query<IDataset>(elsewhere), &IDataset::get_Workspace));
  ASSERT_EQ(domains->AlterDomain(newRange(u"Speeds", 5, 200).get()), S_OK) << lastError();
  EXPECT_EQ(limit(), 200);
  // The name stays but the kind changes from a range to codes, so updating the limits of a known
  // range domain would not be enough.
  ASSERT_EQ(domains->AlterDomain(newCodes(u"Speeds", {30, 50}, vornFieldTypeInteger).get()), S_OK) << lastError();
  for (const auto& table : {notes_, elsewhere})
    EXPECT_TRUE(query<ICodedValueDomain>(ask(*fieldOf(table, u"Speed"), &IField::get_Domain)));
}

// Who opens the path again finds another file or none, so what is written now would be lost.
TEST_F(OtherClientsTest, NothingIsStoredInAFileThatWasMovedOrReplaced) {
  // The row is only created here. Each Store() below is an attempt to insert it.
  const auto row = createRow(notes_, {{}, 1});
  const std::string moved = folder_.file("moved.db");
  ASSERT_EQ(rename(folder_.file().c_str(), moved.c_str()), 0);
  // No file has the old path now, though the workspace still has the moved one open.
  EXPECT_TRUE(failed(row->Store()));
  // Now a file exists at the path, but a different one. A check that merely looks for some file
  // would let the row through.
  const auto replacement = newWorkspace(folder_.file());
  EXPECT_TRUE(failed(row->Store()));
  // Puts the original back in place of the replacement. The same row can then be stored, so the
  // refusals were not permanent.
  ASSERT_EQ(rename(moved.c_str(), folder_.file().c_str()), 0);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
}

// The locks on the file belong to the parent process.
TEST_F(OtherClientsTest, AForkedProcessCannotUseTheWorkspacesOfItsParent) {
  const auto row = createRow(notes_, {{}, 1});
  // The row exists before the fork, so the child inherits it together with the open workspace.
  // Step 0 writes through what was inherited, and step 1 opens the same path anew. Both must be
  // refused.
  const OtherProcess child([&](int step) {
    if (step == 0) return row->Store();
    return create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
        ->OpenFromFile(wide(folder_.file()), 0, Ref<IWorkspace>().out());
  });
  EXPECT_EQ(child.ask(0), error::DatabaseError);
  EXPECT_EQ(child.ask(1), error::DatabaseError);
  child.kill();  // without cleanup, as after exec
  // Neither the attempts of the child nor its end may cost the parent its ability to write.
  EXPECT_EQ(row->Store(), S_OK) << lastError();
}

// Another process changes the fields and the name of the table all the time.
TEST(OtherProcessTest, ChangingTheSchemaDisturbsNoCall) {
  const Folder folder;
  constexpr int kRounds = 60;
  // This process is set up before the workspace is opened below, as an inherited workspace could
  // not be used in it. It does its work only after start(0), when both tables exist.
  const OtherProcess other([&](int) {
    const auto workspace = openWorkspace(folder.file());
    const auto notes = openTable(workspace, u"Notes");
    for (int i = 0; i < kRounds; ++i) {
      EXPECT_EQ(notes->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK) << lastError();
      // Even rounds rename to "Remarks" and odd ones back to "Notes". As kRounds is even, the
      // table ends with its first name.
      EXPECT_EQ(query<IDataset>(notes)->Rename(BString(i % 2 ? u"Notes" : u"Remarks")), S_OK) << lastError();
      EXPECT_EQ(notes->DeleteField(fieldOf(notes, u"More").get()), S_OK) << lastError();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));  // leaves the other client time to write
    }
    // The row in Done tells the other process that all changes have been made.
    insert(openTable(workspace, u"Done"), {{}});
    return 0;
  });
  const auto workspace = newWorkspace(folder.file());
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger)}));
  const auto done = newTable(workspace, u"Done", newFields({newField(u"ID", vornFieldTypeOID)}));
  std::vector<int32_t> stored;  // the value of each row, whose ids are 1, 2 and so on
  // Only a cursor may fail, and only because a change of the fields invalidated it. The other
  // calls in the loop must succeed whatever the schema is at that moment.
  const auto requireAllowed = [](HRESULT result) {
    EXPECT_TRUE(result == S_OK || result == error::CursorInvalidated) << lastError();
    return result;
  };
  other.start(0);
  while (!count(done) && !testing::Test::HasFailure()) {
    // A new row first holds its index, and 1000 more after the update below: the third row goes
    // from 2 to 1002.
    const auto row = createRow(notes, {{}, static_cast<int32_t>(stored.size())});
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    EXPECT_EQ(oidOf(row), std::ssize(stored) + 1);
    stored.push_back(static_cast<int32_t>(stored.size()));
    // This cursor stays open while the row is updated, and is read before and after that.
    const auto walk = search(notes);
    Ref<IRow> read;
    if (requireAllowed(walk->NextRow(read.out())) == S_OK) {
      EXPECT_EQ(valueOf(read, 1).lVal, stored[0]);
    }
    setValue(row, 1, stored.back() += 1000);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    EXPECT_EQ(valueOf(getRow(notes, oidOf(row)), 1).lVal, stored.back());
    // In the second round this reads the row that has just been changed from 1 to 1001, so the
    // open cursor must return the new value.
    if (stored.size() > 1 && requireAllowed(walk->NextRow(read.out())) == S_OK) {
      EXPECT_EQ(valueOf(read, 1).lVal, stored[1]);
    }
    EXPECT_EQ(count(notes), std::ssize(stored));
  }
  other.finish();
  // Checks all rows again at the end, since a later change of the schema could have damaged rows
  // that were correct when written.
  for (size_t i = 0; i < stored.size(); ++i)
    EXPECT_EQ(valueOf(getRow(notes, static_cast<int64_t>(i) + 1), 1).lVal, stored[i]);
}

TEST_F(OtherClientsTest, RowsWithoutObjectIdsAreReadToTheEndDespiteCommits) {
  // Without an ID field, a cursor has no object ID from which it could continue.
  const auto marks = newTable(workspace_, u"Marks", newFields({newField(u"N", vornFieldTypeInteger)}));
  for (int32_t i = 0; i < 6; ++i) insert(marks, {i});
  const auto elsewhere = openElsewhere();
  const auto all = search(marks), some = search(marks, where(u"N > 1"));
  int32_t expected = 0;
  // The cursor over all rows reads 0 to 3 here, and the filtered one 2 and 3. Both are then in the
  // middle, with 4 and 5 left.
  for (; expected < 4; ++expected) {
    EXPECT_EQ(valueOf(next(all), 0).lVal, expected);
    if (expected > 1) {
      EXPECT_EQ(valueOf(next(some), 0).lVal, expected);
    }
    // The other client commits between two reads, and the count makes this client notice it while
    // both cursors are open.
    insert(elsewhere, {{}, expected});
    EXPECT_EQ(count(notes_), expected + 1);
  }
  runAsOtherTool(folder_.file(), "DELETE FROM Marks WHERE N = 0; VACUUM");  // could renumber the rows
  // Makes this client notice the change before the cursors go on.
  count(notes_);
  for (const auto& rows : {all, some}) {
    EXPECT_EQ(valueOf(next(rows), 0).lVal, 4);
    EXPECT_EQ(valueOf(next(rows), 0).lVal, 5);
    EXPECT_FALSE(next(rows));
  }
}

TEST_F(OtherClientsTest, ARefusedInsertDoesNotKeepTheFileLocked) {
  // Both are opened while Text exists. The first stays unused until that field has been deleted.
  const auto invalidated = openInsert(notes_), refused = openInsert(notes_);
  const auto buffer = newBuffer(notes_, {{}, 1});
  // SQLite lets one connection write at a time, so this insert succeeds only if the refused write
  // has left no lock behind.
  const auto requireUnlocked = [&] { runAsOtherTool(folder_.file(), "INSERT INTO Notes (N) VALUES (7)"); };
  // The index and the existing 1 make each further row with N = 1 fail.
  runAsOtherTool(folder_.file(), "CREATE UNIQUE INDEX Once ON Notes (N); INSERT INTO Notes (N) VALUES (1)");
  EXPECT_NE(refused->InsertRow(buffer.get(), nullptr), S_OK);
  requireUnlocked();
  // The 7 has to go, or the unique index would refuse the next one and the check would fail for
  // the wrong reason.
  runAsOtherTool(folder_.file(), "DELETE FROM Notes WHERE N = 7");
  const auto loading = query<ITableLoadMode>(notes_);
  // Repeats the refusal in load mode, through Store() instead of an insert cursor.
  EXPECT_EQ(loading->put_LoadMode(VARIANT_TRUE), S_OK);
  EXPECT_NE(createRow(notes_, {{}, 1})->Store(), S_OK);
  requireUnlocked();
  EXPECT_EQ(loading->put_LoadMode(VARIANT_FALSE), S_OK) << lastError();

  // Here a valid row precedes the refused one in the same cursor. The refusal must not discard it,
  // and Flush() has to write it.
  EXPECT_EQ(refused->InsertRow(newBuffer(notes_, {{}, 2}).get(), nullptr), S_OK) << lastError();
  EXPECT_NE(refused->InsertRow(buffer.get(), nullptr), S_OK);
  EXPECT_EQ(refused->Flush(), S_OK) << "the first row still waits";

  const auto elsewhere = openElsewhere();
  EXPECT_EQ(elsewhere->DeleteField(fieldOf(elsewhere, u"Text").get()), S_OK) << lastError();
  runAsOtherTool(folder_.file(), "DELETE FROM Notes WHERE N = 7");
  // The cursor was opened for a table that still had Text, so it is refused for another reason
  // than the index. That path must release the file as well.
  EXPECT_EQ(invalidated->InsertRow(buffer.get(), nullptr), error::CursorInvalidated);
  requireUnlocked();
}

// SQLite reports success for a row that a trigger leaves out.
TEST_F(OtherClientsTest, ATriggerThatIgnoresAWriteMakesItFail) {
  insert(notes_, {{}, 1});
  insert(notes_, {{}, 2});
  // The triggers leave out only the row with N = 1. The one with N = 2 can be written normally.
  runAsOtherTool(folder_.file(),
                 "CREATE TRIGGER NoInsert BEFORE INSERT ON Notes WHEN NEW.N = 1 BEGIN SELECT RAISE(IGNORE); END;"
                 "CREATE TRIGGER NoUpdate BEFORE UPDATE ON Notes WHEN OLD.N = 1 BEGIN SELECT RAISE(IGNORE); END;"
                 "CREATE TRIGGER NoDelete BEFORE DELETE ON Notes WHEN OLD.N = 1 BEGIN SELECT RAISE(IGNORE); END");
  const auto ignored = getRow(notes_, 1);
  // The update is still ignored, because the trigger looks at the old value, which is 1.
  setValue(ignored, 1, 3);
  const auto buffer = newBuffer(notes_, {{}, 1});
  const auto updating = update(notes_, where(u"N = 1"));
  // DeleteRow() needs a current row.
  next(updating);
  const std::function<HRESULT()> writes[] = {
      [&] { return openInsert(notes_)->InsertRow(buffer.get(), nullptr); },
      [&] {
        return createRow(notes_, {{}, 1})->Store();
      },
      [&] { return ignored->Store(); },
      [&] { return ignored->Delete(); },
      [&] { return updating->DeleteRow(); },
      [&] {
        // This deletes all rows, and no trigger protects the second one. As the first is left out,
        // the whole call must fail, bring the second back and report no deletion to listeners.
        const RowListener listener(notes_, [](char, IObject&) { ADD_FAILURE() << "no row was deleted"; });
        return notes_->DeleteSearchedRows(nullptr);
      },
  };
  for (size_t i = 0; i < std::size(writes); ++i) {
    EXPECT_EQ(writes[i](), error::DatabaseError) << i;
    EXPECT_NE(lastError().find("A trigger of the table Notes"), std::string::npos) << i;
    // Both rows must be unchanged after each write, which also gives the next one the same start.
    EXPECT_EQ(rowsIn(folder_.file(), "SELECT N FROM Notes"), (std::vector<std::string>{"1", "2"})) << i;
  }
}

TEST_F(OtherClientsTest, ATableThatAnotherProgramHasReplacedIsReadAnew) {
  // The new table has the same name but other fields, and a value that does not fit into 32 bits.
  runAsOtherTool(folder_.file(),
                 "DROP TABLE Notes; CREATE TABLE Notes (ID INTEGER PRIMARY KEY, Size INT); "
                 "INSERT INTO Notes VALUES (5, 5000000000)");
  const auto table = openTable(workspace_, u"Notes");
  // Opening the name again must not return the object that describes the dropped table.
  EXPECT_NE(table, notes_);
  EXPECT_EQ(valueOf(getRow(table, 5), 1).llVal, 5000000000);
  // The old object stays bound to the table that is gone and does not switch to the new one of
  // that name.
  EXPECT_EQ(notes_->Search(nullptr, VARIANT_TRUE, Ref<ICursor>().out()), error::TableNotFound);
}

TEST_F(OtherClientsTest, ADomainWithoutAValidNameIsReported) {
  const auto domains = query<IWorkspaceDomains>(workspace_);
  const int32_t id = addDomain(workspace_, newRange(u"Heights", 1, 9));
  // A null and a blob stand where a text is expected.
  for (const char* damaged : {"NULL", "X'48FF'"}) {
    runAsOtherTool(folder_.file(), std::string("UPDATE vorn_Domains SET DomainName = ") + damaged);
    EXPECT_EQ(domains->get_Domains(Ref<IEnumDomain>().out()), error::DatabaseError) << damaged;
    // The message has to identify the domain by its ID, as it has no usable name.
    EXPECT_NE(lastError().find("The domain with the ID " + std::to_string(id)), std::string::npos) << damaged;
    // One damaged domain must not block other changes of the schema. The first round adds A and
    // the second B, because A exists by then.
    EXPECT_EQ(notes_->AddField(newField(damaged[0] == 'N' ? u"A" : u"B", vornFieldTypeInteger).get()), S_OK)
        << "the catalog could not be brought up to date: " << lastError();
  }
}

}  // namespace
}  // namespace vorn
