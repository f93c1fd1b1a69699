// Tables with a unique index in the edit sessions of a folder workspace.
#include <algorithm>
#include <optional>
#include <random>

#include "folder_edits/folder_edits.h"

namespace vorn {
namespace {

using namespace stored;

enum Field : int32_t { kId, kCode, kZone };
using Codes = std::map<int64_t, int32_t>;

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
    for (int32_t i = 1; i <= rows; ++i) EXPECT_EQ(add(i), S_OK);
  }

  HRESULT add(int32_t code) {
    const auto row = createRow(table, {{}, code, u"A"});
    const HRESULT stored = row->Store();
    added = stored == S_OK ? oidOf(row) : 0;
    return stored;
  }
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
  Codes codes() const {
    Codes found;
    for (const auto cursor = search(table); const auto row = next(cursor);)
      found[oidOf(row)] = valueOf(row, kCode).lVal;
    return found;
  }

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
         EXPECT_EQ(plots.set(2, 3), S_OK) << lastError();
         EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
       },
       {{1, 2}, {2, 3}}},
      {"swap",
       [](UniqueCodes& plots) {
         EXPECT_EQ(plots.set(1, 9), S_OK) << lastError();
         EXPECT_EQ(plots.set(2, 1), S_OK) << lastError();
         EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
       },
       {{1, 2}, {2, 1}}},
      {"insert the code of a deleted row",
       [](UniqueCodes& plots) {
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
         operate(plots.edit, [&] { EXPECT_EQ(plots.add(7), S_OK) << lastError(); });
         EXPECT_EQ(plots.edit->UndoEditOperation(), S_OK) << lastError();
         EXPECT_EQ(plots.add(7), S_OK) << lastError();
       },
       {{1, 1}, {2, 2}, {4, 7}}},
  };
  for (const Case& each : cases) {
    for (const bool isNullable : {true, false}) {
      for (const bool saves : {true, false}) {
        SCOPED_TRACE(each.name);
        UniqueCodes plots(2, isNullable);
        check(plots.edit->StartEditing());
        each.edit(plots);
        EXPECT_EQ(plots.codes(), each.expected);
        EXPECT_EQ(plots.edit->StopEditing(flag(saves)), S_OK) << lastError();
        EXPECT_EQ(plots.codes(), (saves ? each.expected : Codes{{1, 1}, {2, 2}}));
      }
    }
  }
}

TEST(UniqueCodesTest, ADuplicateIsRefusedWhenItIsStored) {
  UniqueCodes plots(3);
  check(plots.edit->StartEditing());
  EXPECT_EQ(plots.set(1, 2), error::DatabaseError) << "stored";
  EXPECT_EQ(plots.set(3, 4), S_OK) << lastError();
  EXPECT_EQ(plots.set(1, 4), error::DatabaseError) << "pending";
  EXPECT_EQ(plots.add(4), error::DatabaseError);
  EXPECT_EQ(plots.addByCursor(2), error::DatabaseError);
  const auto cursor = update(plots.table, among({1}));
  const auto row = next(cursor);
  setValue(row, kCode, 4);
  EXPECT_EQ(cursor->UpdateRow(row.get()), error::DatabaseError);
  EXPECT_EQ(plots.codes(), (Codes{{1, 1}, {2, 2}, {3, 4}}));
  EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(plots.codes(), (Codes{{1, 1}, {2, 2}, {3, 4}}));
  lastError();
}

TEST(UniqueCodesTest, AnIndexOnSomeRowsLeavesTheOthersAlone) {
  UniqueCodes plots(2);
  check(plots.table->DeleteIndex(plots.index.get()));
  check(plots.workspace->ExecuteSQL(BString(u"CREATE UNIQUE INDEX Few ON Plots (Code) WHERE Zone = 'B'")));
  check(plots.edit->StartEditing());
  EXPECT_EQ(plots.set(1, 2), S_OK) << lastError();
  EXPECT_EQ(plots.edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

// Edits the codes at random, beside a plain model. Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(UniqueCodesTest, MatchTheModelUnderRandomEdits) {
  constexpr int32_t kCodes = 8;
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  const auto pick = [&](size_t count) { return static_cast<int32_t>(random() % count); };

  UniqueCodes plots(5, pick(2));
  Codes now = plots.codes(), saved = now;
  std::vector<Codes> done, undone;
  const auto change = [&] {
    const int32_t code = pick(kCodes);
    const int64_t id = now.empty() || pick(3) == 0 ? 0 : std::next(now.begin(), pick(now.size()))->first;
    if (id && pick(3) == 0) {
      EXPECT_EQ(getRow(plots.table, id)->Delete(), S_OK) << lastError();
      now.erase(id);
      return;
    }
    const bool isFree =
        std::ranges::none_of(now, [&](const auto& row) { return row.second == code && row.first != id; });
    const HRESULT stored = id ? plots.set(id, code) : pick(2) ? plots.add(code) : plots.addByCursor(code);
    EXPECT_EQ(stored, isFree ? S_OK : error::DatabaseError) << lastError();
    lastError();
    if (isFree) now[id ? id : plots.added] = code;
  };

  check(plots.edit->StartEditing());
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const int event = pick(11);
    if (event < 6) {
      const Codes before = now;
      check(plots.edit->StartEditOperation());
      for (int i = pick(5); i > 0; --i) change();
      if (event == 0) {
        EXPECT_EQ(plots.edit->AbortEditOperation(), S_OK) << lastError();
        now = before;
      } else {
        EXPECT_EQ(plots.edit->StopEditOperation(), S_OK) << lastError();
        done.push_back(before);
        undone.clear();
      }
    } else if (event < 9) {
      const bool undoes = event < 8;
      std::vector<Codes>&from = undoes ? done : undone, &to = undoes ? undone : done;
      EXPECT_EQ(undoes ? plots.edit->UndoEditOperation() : plots.edit->RedoEditOperation(),
                from.empty() ? S_FALSE : S_OK)
          << lastError();
      if (from.empty()) continue;
      to.push_back(std::exchange(now, from.back()));
      from.pop_back();
    } else if (event < 10) {
      const Codes before = now;
      const auto transactions = query<ITransactions>(plots.workspace);
      check(transactions->StartTransaction());
      for (int i = pick(5); i > 0; --i) change();
      check(transactions->AbortTransaction());
      now = before;
    } else {
      const bool saves = pick(2);
      EXPECT_EQ(plots.edit->StopEditing(flag(saves)), S_OK) << lastError();
      (saves ? saved : now) = saves ? now : saved;
      done.clear();
      undone.clear();
      EXPECT_EQ(plots.codes(), now);
      check(plots.edit->StartEditing());
    }
    EXPECT_EQ(plots.codes(), now);
  }
}

}  // namespace
}  // namespace vorn
