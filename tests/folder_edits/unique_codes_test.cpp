// Tables with a unique index in the edit sessions of a folder workspace.
#include <algorithm>
#include <optional>
#include <random>
#include <set>

#include "folder_edits/folder_edits.h"
#include "relationships/relations.h"

namespace vorn {
namespace {

using namespace stored;

// The values are field indexes and must follow the order in which the constructor passes the
// fields to newFields.
enum Field : int32_t { kId, kCode, kZone };
using Codes = std::map<int64_t, int32_t>;

// Holds a workspace with one table, Plots, whose rows start with codes equal to their ids: 1, 2, 3
// and so on. The tests rely on this when they name a row and its code by the same number. The
// editing methods return the result of the store instead of checking it, so that a test can expect
// a refusal.
class UniqueCodes {
 public:
  // The codes are unique within each zone. All rows are in the same one.
  explicit UniqueCodes(int32_t rows, bool isNullable = true) {
    const auto code = newField(u"Code", vornFieldTypeInteger);
    check(code->put_IsNullable(flag(isNullable)));
    const auto zone = newField(u"Zone", vornFieldTypeString, 10);
    table = newTable(workspace, u"Plots", newFields({newField(u"OBJECTID", vornFieldTypeOID), code, zone}));
    check(index->put_Name(BString(u"Codes")));
    check(index->put_IsUnique(VARIANT_TRUE));
    check(index->putref_Fields(newFields({zone, code}).get()));
    check(table->AddIndex(index.get()));
    // These rows are added before a test starts editing, so they are what a session that is not
    // saved returns to.
    for (int32_t i = 1; i <= rows; ++i) EXPECT_EQ(add(i), S_OK);
  }

  // Stores a new row through the row itself. Its id is left in added, or 0 if the row was refused.
  HRESULT add(int32_t code) {
    const auto row = createRow(table, {{}, code, u"A"});
    const HRESULT stored = row->Store();
    added = stored == S_OK ? oidOf(row) : 0;
    return stored;
  }
  // Inserts through a cursor, the second way for a new row to reach the unique check. It sets
  // added just as add does.
  HRESULT addByCursor(int32_t code) {
    Variant id;
    const HRESULT inserted = openInsert(table)->InsertRow(newBuffer(table, {{}, code, u"A"}).get(), id.out());
    added = inserted == S_OK ? id.lVal : 0;
    return inserted;
  }
  HRESULT set(int64_t id, int32_t code) const {
    const auto row = getRow(table, id);
    setValue(row, kCode, code);
    return row->Store();
  }
  // Reads through the table, so during a session the result includes edits that are not saved yet.
  Codes codes() const {
    Codes found;
    for (const auto cursor = search(table); const auto row = next(cursor);)
      found[oidOf(row)] = valueOf(row, kCode).lVal;
    return found;
  }

  // Members are initialized in the order of their declaration: the workspace needs the folder, and
  // the edit session needs the workspace.
  const Folder folder;
  const Ref<IWorkspace> workspace = newFolderWorkspace(folder);
  const Ref<IWorkspaceEdit2> edit = editOf(workspace);
  const Ref<IIndexEdit> index = create<IIndexEdit>(CLSID_Index);
  Ref<ITable> table;
  int64_t added = 0;
};

TEST(UniqueCodesTest, WhatIsUniqueInTheSessionCanBeStoredAndSaved) {
  struct Case {
    const char* name;
    std::function<void(UniqueCodes&)> edit;
    Codes expected;
  };
  const Case cases[] = {
      {"renumber",
       [](UniqueCodes& plots) {
         // Row 2 must leave code 2 before row 1 can take it. The stored rows still have 1 and 2,
         // so a save that wrote row 1 first would run into the old code of row 2.
         EXPECT_EQ(plots.set(2, 3), S_OK) << lastError();
         EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
       },
       {{1, 2}, {2, 3}}},
      {"swap",
       [](UniqueCodes& plots) {
         // The detour over 9 is needed because a store that makes a duplicate is refused at once.
         // At the end the two rows have traded codes, so neither can simply be written before the
         // other.
         EXPECT_EQ(plots.set(1, 9), S_OK) << lastError();
         EXPECT_EQ(plots.set(2, 1), S_OK) << lastError();
         EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
       },
       {{1, 2}, {2, 1}}},
      {"insert the code of a deleted row",
       [](UniqueCodes& plots) {
         // The deleted row gives up code 1 within the session. The row that takes it gets a new
         // id, 3.
         EXPECT_EQ(getRow(plots.table, 1)->Delete(), S_OK) << lastError();
         EXPECT_EQ(plots.add(1), S_OK) << lastError();
       },
       {{2, 2}, {3, 1}}},
      {"insert the code of a changed row",
       [](UniqueCodes& plots) {
         EXPECT_EQ(plots.set(1, 5), S_OK) << lastError();
         EXPECT_EQ(plots.addByCursor(1), S_OK) << lastError();
       },
       {{1, 5}, {2, 2}, {3, 1}}},
      {"insert the code of a row whose insertion was undone",
       [](UniqueCodes& plots) {
         // The undone insertion has used up id 3, so the second row with code 7 gets id 4.
         operate(plots.edit, [&] { EXPECT_EQ(plots.add(7), S_OK) << lastError(); });
         EXPECT_EQ(plots.edit->UndoEditOperation(), S_OK) << lastError();
         EXPECT_EQ(plots.add(7), S_OK) << lastError();
       },
       {{1, 1}, {2, 2}, {4, 7}}},
  };
  // Runs each case with a nullable and a required code field, and with the session saved and
  // discarded.
  for (const Case& each : cases) {
    for (const bool isNullable : {true, false}) {
      for (const bool saves : {true, false}) {
        SCOPED_TRACE(each.name);
        UniqueCodes plots(2, isNullable);
        check(plots.edit->StartEditing());
        each.edit(plots);
        EXPECT_EQ(plots.codes(), each.expected);
        EXPECT_EQ(plots.edit->StopEditing(flag(saves)), S_OK) << lastError();
        // Discarding has to bring back the two initial rows, whatever the case did to them.
        EXPECT_EQ(plots.codes(), (saves ? each.expected : Codes{{1, 1}, {2, 2}}));
      }
    }
  }
}

TEST(UniqueCodesTest, ADuplicateIsRefusedWhenItIsStored) {
  UniqueCodes plots(3);
  check(plots.edit->StartEditing());
  // Code 2 belongs to a row that this session has not touched, so the conflict is with stored
  // data.
  EXPECT_EQ(plots.set(1, 2), error::DatabaseError) << "stored";
  EXPECT_EQ(plots.set(3, 4), S_OK) << lastError();
  // Code 4 exists only as an edit of row 3 in this session; the stored row still has 3.
  EXPECT_EQ(plots.set(1, 4), error::DatabaseError) << "pending";
  EXPECT_EQ(plots.add(4), error::DatabaseError);
  EXPECT_EQ(plots.addByCursor(2), error::DatabaseError);
  // An update cursor is another way to change a row and has to refuse the same duplicate.
  const auto cursor = update(plots.table, among({1}));
  const auto row = next(cursor);
  setValue(row, kCode, 4);
  EXPECT_EQ(cursor->UpdateRow(row.get()), error::DatabaseError);
  // The four kinds of refused edit leave no trace: the change of row 3 is the sole difference from
  // the start, both before and after saving.
  EXPECT_EQ(plots.codes(), (Codes{{1, 1}, {2, 2}, {3, 4}}));
  EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(plots.codes(), (Codes{{1, 1}, {2, 2}, {3, 4}}));
}

TEST(UniqueCodesTest, AnIndexOnSomeRowsLeavesTheOthersAlone) {
  UniqueCodes plots(2);
  // The index on zone and code would refuse the duplicate, so it goes before the partial one is
  // created.
  check(plots.table->DeleteIndex(plots.index.get()));
  check(plots.workspace->ExecuteSQL(BString(u"CREATE UNIQUE INDEX Few ON Plots (Code) WHERE Zone = 'B'")));
  check(plots.edit->StartEditing());
  // Rows 1 and 2 now both have code 2. Their zone is A and the index covers zone B, so neither
  // storing nor saving may object.
  EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
  EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

TEST(UniqueCodesTest, ARowMayTakeTheCodeOfADeletedOneIfTheIndexIsNotListed) {
  // Both indexes cover the rows of the table, one through a condition and the other through an
  // expression.
  for (const char16_t* index : {u"(Code) WHERE Zone = 'A'", u"(lower(Code))"}) {
    SCOPED_TRACE(toUtf8(index));
    UniqueCodes plots(3);
    check(plots.table->DeleteIndex(plots.index.get()));
    check(plots.workspace->ExecuteSQL(BString(std::u16string(u"CREATE UNIQUE INDEX Unlisted ON Plots ") + index)));
    const auto posts =
        newTable(plots.workspace, u"Posts",
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Plot", vornFieldTypeInteger)}));
    newRelation(plots.table, posts,
                {.name = u"PlotPosts", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"Plot"});
    check(plots.edit->StartEditing());
    operate(plots.edit, [&] {
      // Row 2 takes the code that row 1 has just given up. Undo and redo repeat both steps, and
      // the index must not see code 1 twice on the way.
      EXPECT_EQ(getRow(plots.table, 1)->Delete(), S_OK) << lastError();
      EXPECT_EQ(plots.set(2, 1), S_OK) << lastError();
    });
    EXPECT_EQ(plots.edit->UndoEditOperation(), S_OK) << lastError();
    EXPECT_EQ(plots.edit->RedoEditOperation(), S_OK) << lastError();
    // Storing this duplicate of row 2 succeeds, unlike with the listed index of the other tests.
    // The conflict comes up when the session is saved.
    EXPECT_EQ(plots.set(3, 1), S_OK) << lastError();
    EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), error::DatabaseError) << "two rows have the code";
    // The failed save leaves the session open with its edits, so the duplicate can be corrected
    // and the save tried again.
    EXPECT_EQ(plots.codes(), (Codes{{2, 1}, {3, 1}}));
    EXPECT_EQ(plots.set(3, 7), S_OK) << lastError();
    EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
    EXPECT_EQ(plots.codes(), (Codes{{2, 1}, {3, 7}}));
  }
}

TEST(UniqueCodesTest, AnUndoOrRedoThatWouldMakeADuplicateIsRefused) {
  UniqueCodes plots(2);
  check(plots.edit->StartEditing());
  operate(plots.edit, [&] {
    EXPECT_EQ(plots.set(1, 5), S_OK) << lastError();
    EXPECT_EQ(getRow(plots.table, 2)->Delete(), S_OK) << lastError();
  });
  // The new row 3 takes code 2 from the deleted row 2. Undoing the operation would bring row 2
  // back beside it.
  EXPECT_EQ(plots.add(2), S_OK) << lastError();  // outside an operation
  EXPECT_EQ(plots.edit->UndoEditOperation(), error::DatabaseError);
  EXPECT_EQ(plots.codes(), (Codes{{1, 5}, {3, 2}}));
  // The refused undo is still available. Once row 3 has moved to code 3, the same call succeeds.
  EXPECT_EQ(plots.set(3, 3), S_OK) << lastError();
  EXPECT_EQ(plots.edit->UndoEditOperation(), S_OK) << lastError();
  // The redo would give row 1 code 5 again, which row 3 now has.
  EXPECT_EQ(plots.set(3, 5), S_OK) << lastError();
  EXPECT_EQ(plots.edit->RedoEditOperation(), error::DatabaseError);
  EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(plots.codes(), (Codes{{1, 1}, {2, 2}, {3, 5}}));
}

// Edits the codes at random, beside a plain model. Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(UniqueCodesTest, MatchTheModelUnderRandomEdits) {
  // With so few codes for about as many rows, duplicates come up often.
  constexpr int32_t kCodes = 8;
  // Without shuffling GoogleTest reports seed 0, so a plain run repeats the same edits. The trace
  // shows the seed of a failed run.
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  const auto pick = [&](size_t count) { return static_cast<int32_t>(random() % count); };

  // A deleted row stays in the model with exists set to false, so that an undo can bring it back
  // with its code.
  struct Plot {
    int32_t code = 0;
    bool exists = true;
  };
  // What an operation has changed, as it was before or, once that is undone, after it.
  struct Image {
    // An empty value means that the operation did not touch this part of the row.
    std::optional<int32_t> code;
    std::optional<bool> exists;
  };
  using Plots = std::map<int64_t, Plot>;
  using Operation = std::map<int64_t, Image>;
  const auto codesOf = [](const Plots& all) {
    Codes codes;
    for (const auto& [id, plot] : all)
      if (plot.exists) codes[id] = plot.code;
    return codes;
  };
  // Inserting into the set fails for a code that is already there, which ends the check.
  const auto areUnique = [&](const Plots& all) {
    std::set<int32_t> codes;
    return std::ranges::all_of(codesOf(all), [&](const auto& plot) { return codes.insert(plot.second).second; });
  };
  // Swapping makes the same function serve undo and redo. If a code went from 3 to 5, the image
  // holds 3; after the undo the row has 3 and the image 5, ready for the redo.
  const auto exchange = [](Plots& all, Operation& operation) {
    for (auto& [id, image] : operation) {
      if (image.code) std::swap(all[id].code, *image.code);
      if (image.exists) std::swap(all[id].exists, *image.exists);
    }
  };

  UniqueCodes plots(5, pick(2));
  Plots now;
  for (const auto& [id, code] : plots.codes()) now[id].code = code;
  Plots saved = now;
  std::vector<Operation> done, undone;
  const auto change = [&](Operation& operation) {
    const int32_t code = pick(kCodes);
    const Codes shown = codesOf(now);
    // Id 0 stands for a new row. It is chosen one time in three, and whenever there is no row left
    // to change.
    const int64_t id = shown.empty() || pick(3) == 0 ? 0 : std::next(shown.begin(), pick(shown.size()))->first;
    if (id && pick(3) == 0) {
      EXPECT_EQ(getRow(plots.table, id)->Delete(), S_OK) << lastError();
      // Only the first change of a row in an operation sets its image, because an undo goes back
      // to the state before the whole operation.
      if (Image& image = operation[id]; !image.exists) image.exists = true;
      now[id].exists = false;
      return;
    }
    // The outcome is predicted on a copy. A new row sits there under id 0, as its real id is not
    // known until it is stored.
    Plots after = now;
    after[id] = {code};
    const HRESULT stored = id ? plots.set(id, code) : pick(2) ? plots.add(code) : plots.addByCursor(code);
    EXPECT_EQ(stored, areUnique(after) ? S_OK : error::DatabaseError) << lastError();
    // A refused edit must leave both the model and the images as they were.
    if (!areUnique(after)) return;
    Image& image = operation[id ? id : plots.added];
    if (!id) image.exists = false;
    // If one operation takes a code from 3 to 4 and then to 6, the image keeps 3.
    if (id && !image.code) image.code = now[id].code;
    now[id ? id : plots.added] = {code};
  };

  check(plots.edit->StartEditing());
  // Stops at the first failure, since the model and the table may differ from then on.
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    // Of twelve events, 0 to 5 are operations, with 0 aborted; 6 and 7 undo, 8 redoes, 9 aborts a
    // transaction, 10 edits outside an operation and 11 ends the session.
    const int event = pick(12);
    Operation operation;
    if (event < 6) {
      const Plots before = now;
      check(plots.edit->StartEditOperation());
      // Makes zero to four edits. An operation without changes still counts as a step to undo.
      for (int i = pick(5); i > 0; --i) change(operation);
      if (event == 0) {
        EXPECT_EQ(plots.edit->AbortEditOperation(), S_OK) << lastError();
        now = before;
      } else {
        EXPECT_EQ(plots.edit->StopEditOperation(), S_OK) << lastError();
        done.push_back(operation);
        // A new operation makes the undone ones unavailable for redo.
        undone.clear();
      }
    } else if (event < 9) {
      const bool undoes = event < 8;
      std::vector<Operation>&from = undoes ? done : undone, &to = undoes ? undone : done;
      Plots after = now;
      // The exchange works on a copy of the rows and of the operation. That operation then holds
      // the images for the opposite direction and goes to the other list if the call succeeds.
      if (!from.empty()) exchange(after, operation = from.back());
      EXPECT_EQ(undoes ? plots.edit->UndoEditOperation() : plots.edit->RedoEditOperation(), from.empty() ? S_FALSE
                                                                                            : areUnique(after)
                                                                                                ? S_OK
                                                                                                : error::DatabaseError)
          << lastError();
      // After a refusal the rows and both lists stay the same, so a later event may try the same
      // operation again.
      if (from.empty() || !areUnique(after)) continue;
      now = after;
      to.push_back(operation);
      from.pop_back();
    } else if (event < 10) {
      const Plots before = now;
      const auto transactions = query<ITransactions>(plots.workspace);
      check(transactions->StartTransaction());
      // These edits go into neither list: aborting the transaction takes them back, and the
      // earlier operations can still be undone.
      for (int i = pick(5); i > 0; --i) change(operation);
      check(transactions->AbortTransaction());
      now = before;
    } else if (event < 11) {
      change(operation);  // cannot be undone
    } else {
      // Saving makes the current rows the saved ones, and discarding does the reverse. Deleted
      // rows then leave the model for good, and nothing of the ended session can be undone.
      const bool saves = pick(2);
      EXPECT_EQ(plots.edit->StopEditing(flag(saves)), S_OK) << lastError();
      (saves ? saved : now) = saves ? now : saved;
      std::erase_if(now, [](const auto& plot) { return !plot.second.exists; });
      saved = now;
      done.clear();
      undone.clear();
      EXPECT_EQ(plots.codes(), codesOf(now));
      check(plots.edit->StartEditing());
    }
    EXPECT_EQ(plots.codes(), codesOf(now));
  }
}

}  // namespace
}  // namespace vorn
