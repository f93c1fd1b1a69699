// Sorted rows and a selection that are read while their tables are edited at random, against a plain model. The tables
// may lack write counts, as those of a back end do.
//
// Run with --gtest_repeat=100 --gtest_shuffle to try many seeds.
#include <random>

#include <vorn/write_counts.h>

#include "core/schema/field_lookup.h"
#include "edit_sessions/sessions.h"
#include "joined_tables/joins.h"
#include "sorting/sorts.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

// Each edit is made to the table and to the model in the same step. Reading then compares every
// returned row with the model, so a row read ahead and not refreshed shows up as a wrong value or
// as a row that should be gone.
class ReadAheadTest : public testing::Test {
 protected:
  struct Tree {
    int32_t height = 0, park = 0;
  };
  // A sorted cursor, and the ids that it has yet to return.
  struct Held {
    Ref<ITable> table;
    bool isJoin = false;
    Ref<ITableSort2> sort{};
    Ref<ICursor> rows{};
    Oids left{};
  };

  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  // The model must not be empty. It is not, since edit inserts instead of deleting below 200
  // trees.
  int64_t anyId() { return std::next(model_.begin(), pick(model_.size()))->first; }
  // Null or a value of another type gives -1, which cannot be mistaken for a model value, as those
  // are never negative.
  static int32_t numberOf(const Ref<IRow>& row, const char16_t* field) {
    const Variant value = valueOf(row, fieldIndexOf(*ask(*row, &IRow::get_Fields), field));
    return value.vt == VT_I4 ? value.lVal : -1;
  }

  void edit(const Ref<ITable>& table, bool isSession) {
    if (model_.size() < 200 || pick(8) == 0) {
      const Tree tree{pick(1000), pick(10)};
      model_[insert(table, {{}, tree.height, tree.park})] = tree;
      return;
    }
    const int64_t id = anyId();
    const int32_t height = pick(1000);
    const bool deletes = pick(3) == 0;
    // A session is edited through update cursors alone, so only the first case can be drawn for
    // it.
    switch (pick(isSession ? 1 : 3)) {
      case 0: {
        const auto rows = update(table, among({id}));
        const auto row = next(rows);
        if (!deletes) setValue(row, 1, height);
        check(deletes ? rows->DeleteRow() : rows->UpdateRow(row.get()));
        break;
      }
      case 1: {
        const auto row = getRow(table, id);
        if (!deletes) setValue(row, 1, height);
        check(deletes ? row->Delete() : row->Store());
        break;
      }
      case 2:
        if (deletes)
          check(table->DeleteSearchedRows(among({id}).get()));
        else
          check(table->UpdateSearchedRows(among({id}).get(), newBuffer(table, {{}, height}).get()));
    }
    if (deletes)
      model_.erase(id);
    else
      model_[id].height = height;
  }

  static Oids idsOfSelection(const Ref<ISelectionSet>& selection) {
    Ref<IEnumIDs> ids;
    return selection->get_IDs(ids.out()) == S_OK ? sorted(itemsOf(ids)) : Oids{};  // otherwise not set up yet
  }
  // Parks have the codes 0 to 8 but trees may draw 9, and such trees are not in the inner join.
  bool isVisible(const Held& held, int64_t id) const {
    const auto tree = model_.find(id);
    return tree != model_.end() && (!held.isJoin || parks_.contains(tree->second.park));
  }
  void read(Held& held) {
    if (!held.rows) {
      held.sort = newSort(held.table, held.isJoin ? u"Trees.Height" : u"Height", Place::Memory);
      // The ids are taken in sorted order when the sort runs. Later edits of heights change values
      // but not this order.
      held.left = run(held.sort, Place::Memory);
      held.rows = rowsOf(held.sort);
    }
    const auto row = next(held.rows);
    const int64_t id = row ? oidOf(row) : 0;
    auto skipped = held.left.begin();
    // Ids passed over must belong to rows that have since been deleted. At the end the id is 0, so
    // the loop checks everything that is left.
    for (; skipped != held.left.end() && *skipped != id; ++skipped) EXPECT_FALSE(isVisible(held, *skipped)) << *skipped;
    if (!row) return void(held.rows = nullptr);
    // Fails for a row that comes twice, out of order, or was inserted after the sort.
    ASSERT_NE(skipped, held.left.end());
    held.left.erase(held.left.begin(), skipped + 1);
    ASSERT_TRUE(isVisible(held, id)) << id;
    // The height must be the current one, not the one the row was sorted by.
    EXPECT_EQ(numberOf(row, held.isJoin ? u"Trees.Height" : u"Height"), model_[id].height) << id;
    if (held.isJoin) {
      EXPECT_EQ(numberOf(row, u"Parks.Size"), parks_[model_[id].park]) << id;
    }
  }

  void play(bool hidesTrees, bool hidesParks, bool inSession) {
    const Folder folder;
    const auto workspace = newWorkspace(folder.file());
    const auto newNumbers = [&](const char16_t* name, const char16_t* first, const char16_t* second) {
      return newTable(workspace, name,
                      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(first, vornFieldTypeInteger),
                                 newField(second, vornFieldTypeInteger)}));
    };
    const auto trees = newNumbers(u"Trees", u"Height", u"Park"), parks = newNumbers(u"Parks", u"Code", u"Size");
    model_.clear();
    parks_.clear();
    for (int32_t code = 0; code < 9; ++code) insert(parks, {{}, code, parks_[code] = pick(1000)});
    const auto transactions = query<ITransactions>(workspace);
    check(transactions->StartTransaction());
    while (model_.size() < 250) {
      const Tree tree{pick(1000), pick(10)};
      model_[insert(trees, {{}, tree.height, tree.park})] = tree;
    }
    check(transactions->CommitTransaction());
    // The write counts stay hidden for as long as these objects live, which is to the end of the
    // play.
    std::optional<Without<ITableWriteCounts>> hidden, hiddenParks;
    if (hidesTrees) hidden.emplace(trees);
    if (hidesParks) hiddenParks.emplace(parks);

    const auto session = inSession ? newSession(trees) : nullptr;
    const auto table = inSession ? tableOf(session) : trees;
    const auto selection = create<ISelectionSetImpl>(CLSID_FIDSetSelection);
    // The ids that the selection held when it was last set up. Until then both are empty.
    Oids selected;
    std::vector<Held> held{{table}, {table}};
    if (!inSession) held.push_back({openJoin(relate(parks, trees, u"Code", u"Park"), {.staysInMemory = true}), true});
    const auto workspaceEdit = query<IWorkspaceEdit>(workspace);
    if (!inSession) check(workspaceEdit->StartEditing());
    for (int step = 0; step < 200 && !HasFailure(); ++step) {
      // Kept for the step that undoes an operation, as the model cannot undo by itself.
      const auto before = model_;
      switch (pick(12)) {
        case 0:
          edit(table, inSession);
          break;
        case 1: {  // an operation that is undone
          if (inSession)
            inOperation(session, [&] { edit(table, true); });
          else
            check(workspaceEdit->StartEditOperation()), edit(table, false), check(workspaceEdit->StopEditOperation());
          // Half of the operations stay, the others are undone at once, before any further edit.
          if (pick(2)) break;
          check(inSession ? session->UndoEditOperation() : workspaceEdit->UndoEditOperation());
          model_ = before;
          break;
        }
        case 2: {
          const int32_t code = pick(9), size = pick(1000);
          const auto rows = update(parks, where(u"Code = " + toUtf16(std::to_string(code))));
          const auto row = next(rows);
          setValue(row, 2, parks_[code] = size);
          check(rows->UpdateRow(row.get()));
          break;
        }
        case 3: {
          // Edits never change a park, so a selected tree leaves the selection only by being
          // deleted. New trees with a fitting park are not added until the selection is set up
          // again.
          Oids present;
          for (const int64_t id : selected)
            if (model_.contains(id)) present.push_back(id);
          EXPECT_EQ(idsOfSelection(query<ISelectionSet>(selection)), present);
          if (pick(5)) break;
          check(selection->Init(table.get(), where(u"Park < 5").get(), vornSelectionTypeIDs, vornSelectionOptionAll,
                                nullptr));
          selected.clear();
          for (const auto& [id, tree] : model_)
            if (tree.park < 5) selected.push_back(id);
          break;
        }
        // Eight of twelve steps read between 1 and 60 rows, so cursors are usually left partway
        // when the next edit comes.
        default: {
          Held& each = held[pick(held.size())];
          for (int i = pick(60); i >= 0 && !HasFailure(); --i) read(each);
        }
      }
    }
    // Releases the cursors and sorts before editing stops.
    held.clear();
    if (inSession)
      check(session->StopEditing(VARIANT_TRUE));
    else
      check(workspaceEdit->StopEditing(VARIANT_TRUE));
  }

  // One generator runs through all variations, so a failure is repeated by its seed with the
  // variations in the same order.
  std::mt19937 random_{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
  std::map<int64_t, Tree> model_;
  std::map<int32_t, int32_t> parks_;
};

TEST_F(ReadAheadTest, SortedRowsFollowTheEditsOfTheirTables) {
  for (int variation = 0; variation < 6; ++variation) {
    SCOPED_TRACE(testing::Message() << "variation " << variation << ", seed "
                                    << testing::UnitTest::GetInstance()->random_seed());
    // The lowest bit hides the write counts of the trees and the next bit those of the parks.
    // Variations 0 to 3 try each combination without a session. Variations 4 and 5 use a session,
    // with the counts of the trees shown and then hidden.
    play(variation & 1, variation & 2, variation >= 4);
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace vorn::stored
