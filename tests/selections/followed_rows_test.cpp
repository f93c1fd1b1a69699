// Selections follow their rows: random edits, checked against a plain model.
#include <map>
#include <random>
#include <set>

#include "core/schema/field_lookup.h"
#include "selections/selections.h"

namespace vorn {
namespace {

using namespace stored;

// Runs the same random edits on real tables and on a model made of living and held. The model
// keeps the ids that each selection chose, even after their rows are deleted, because a rollback
// or an undo can bring those rows back. What a selection should show at a given moment is
// therefore worked out by visible(), and verify() compares that with the real selection. A change
// made to the tables has to be made to the model in the same step.
class FollowedRowsTest : public TreesTest, public testing::WithParamInterface<Guid> {
 protected:
  using Heights = std::map<int64_t, int32_t>;  // of the living trees, by their ObjectIDs
  // A selection, and the rows that it chose. No ObjectID is issued twice.
  struct Chosen {
    Ref<ISelectionSet> selection;
    // May hold ids of deleted trees, so compare a selection with visible(), not with this set.
    std::set<int64_t> ids;
    // Identifies the selection in a State. Its position in held would not do, because verify()
    // erases entries at random.
    int32_t number;
  };
  // What a rollback restores: the trees, and the selections whose ids are stored in the workspace.
  struct State {
    Heights living;
    // Keyed by Chosen::number. Selections without storage are missing here and keep their ids
    // through a rollback.
    std::map<int32_t, std::set<int64_t>> stored;
  };

  // Gives 0 to below - 1. A bound of 0 gives 0 instead of dividing by zero.
  size_t random(size_t below) { return below ? random_() % below : 0; }
  // Needs at least one living tree. edit() sees to that by inserting while there are fewer than
  // 20.
  int64_t anyTree() { return std::next(living.begin(), random(living.size()))->first; }
  // Draws up to the given number of ids, possibly none. They come out ascending, since the map is
  // ordered and std::ranges::sample keeps the order of such a range; the set algorithms in edit()
  // depend on it.
  Oids sample(size_t most) {
    Oids all, some;
    for (const auto& [id, height] : living) all.push_back(id);
    std::ranges::sample(all, std::back_inserter(some), random(most + 1), random_);
    return some;
  }
  // The ids come out ascending, as verify() and the set intersection in edit() need them.
  Oids visible(const Chosen& chosen) const {
    Oids ids;
    for (const int64_t id : chosen.ids)
      if (living.contains(id)) ids.push_back(id);
    return ids;
  }

  // Call it last in a branch that uses a reference into held, because push_back may move the
  // elements.
  void hold(const Ref<ISelectionSet>& selection, std::set<int64_t> ids) {
    held.push_back({selection, std::move(ids), ++lastNumber_});
  }
  static bool isStored(const Chosen& chosen) {
    return ask(*query<ISelectionSetImpl>(chosen.selection), &ISelectionSetImpl::get_Storage) != nullptr;
  }
  State state() const {
    State state{living, {}};
    for (const Chosen& chosen : held)
      if (isStored(chosen)) state.stored.emplace(chosen.number, chosen.ids);
    return state;
  }
  // The trees are put back in either case, the ids of stored selections only if the workspace
  // rolls them back too.
  void restore(const State& state, bool withSelections) {
    living = state.living;
    if (!withSelections) return;
    for (Chosen& chosen : held) {
      if (!isStored(chosen)) continue;
      const auto found = state.stored.find(chosen.number);
      // A selection that is stored now but missing from the state was stored after the state was
      // taken. The rollback removes its stored ids, so the model expects it to be empty.
      chosen.ids = found == state.stored.end() ? std::set<int64_t>() : found->second;
    }
  }

  void choose() {
    const Oids ids = sample(160);
    // Draws one of the enumerator values 1 to 3.
    const auto type = static_cast<vornSelectionType>(1 + random(3));
    Ref<ISelectionSet> selection;
    // Kind 0 asks the table for a selection; kinds 1 to 3 create one of the three classes
    // directly, at index kind - 1.
    const size_t kind = random(4);
    if (kind == 0)
      ASSERT_EQ(trees->Select(among(ids).get(), type, vornSelectionOptionAll, nullptr, selection.out()), S_OK);
    else
      selection =
          select(std::array{CLSID_FIDSetSelection, CLSID_FileSelection, CLSID_Selection}[kind - 1], among(ids), type);
    hold(selection, {ids.begin(), ids.end()});
  }

  int64_t insertTree(int32_t height) {
    const auto buffer = newBuffer(trees, {});
    setValue(buffer, indexOf(trees, u"Height"), height);
    Variant id;
    // An EXPECT, because gtest's ASSERT macros return without a value and need a void function.
    EXPECT_EQ(openInsert(trees, false)->InsertRow(buffer.get(), id.out()), S_OK) << lastError();
    return *wholeNumberOf(id);
  }

  // Stores the ids if they are not, and opens the selection again.
  void reopen(Chosen& chosen) {
    // Kinds that cannot be stored answer E_NOTIMPL and stay as they are.
    if (chosen.selection->MakePersistent() == E_NOTIMPL) return;
    const int32_t id = selectionIdOf(chosen.selection);
    // Lets go of the old object first, so the model continues with the one that is opened from the
    // stored id.
    chosen.selection = nullptr;
    const auto opened = create<ISelectionSetImpl>(CLSID_Selection);
    ASSERT_EQ(opened->AttachStorage(workspace.get(), id), S_OK) << lastError();
    chosen.selection = query<ISelectionSet>(opened);
  }

  // Changes the trees, and also narrows, combines, stores and changes selections.
  void edit() {
    // Actions 4 to 7 need a held selection and do nothing without one. With fewer than 20 trees,
    // an insert replaces whatever was drawn.
    const size_t action = random(8);
    if (action == 0 || living.size() < 20) {
      const auto height = static_cast<int32_t>(random(1000));
      living[insertTree(height)] = height;
    } else if (action == 1) {
      const int64_t id = anyTree();
      ASSERT_EQ(getRow(trees, id)->Delete(), S_OK) << lastError();
      living.erase(id);
    } else if (action == 2) {
      const Oids ids = sample(8);
      // The sample may be empty, and then the model expects that no row is deleted.
      ASSERT_EQ(trees->DeleteSearchedRows(among(ids).get()), S_OK) << lastError();
      for (const int64_t id : ids) living.erase(id);
    } else if (action == 3) {
      choose();
    } else if (!held.empty()) {
      Chosen& chosen = held[random(held.size())];
      const Oids ids = sample(30);
      if (action == 4) {
        Ref<ISelectionSet> narrowed;
        ASSERT_EQ(chosen.selection->Select(among(ids).get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                                           narrowed.out()),
                  S_OK);
        // Narrowing keeps what is both visible and in the filter: {3, 5, 9} narrowed by {5, 9, 12}
        // gives {5, 9}. Ids of deleted trees are not carried over, so an undo does not bring them
        // into the new selection.
        std::set<int64_t> both;
        std::ranges::set_intersection(visible(chosen), ids, std::inserter(both, both.end()));
        hold(narrowed, both);
      } else if (action == 5) {
        // A union of a selection with itself keeps the living rows and drops the ids of deleted
        // ones, hence visible() and not chosen.ids.
        const Oids own = visible(chosen);
        hold(combine(chosen.selection, vornSetUnion, chosen.selection), {own.begin(), own.end()});
      } else if (action == 6) {
        reopen(chosen);
      } else {
        Oids added;  // stored ids would be counted twice
        std::ranges::set_difference(ids, chosen.ids, std::back_inserter(added));
        ASSERT_EQ(addList(chosen.selection, added), S_OK);
        chosen.ids.insert(added.begin(), added.end());
        // Some of these may not be in the selection. Removing them must still succeed, just as
        // erase ignores them in the model.
        const Oids removed = sample(30);
        ASSERT_EQ(removeList(chosen.selection, removed), S_OK);
        for (const int64_t id : removed) chosen.ids.erase(id);
      }
    }
  }

  // Each kind of read comes first in turn, so each must notice the changes by itself.
  void verify() {
    for (const Chosen& chosen : held) {
      // Skips about a third of the selections, so some go through several edits before they are
      // read again.
      if (random(3) == 0) continue;
      const Oids expected = visible(chosen);
      const size_t first = random(3);
      // Runs all three reads, starting with a random one: if first is 2, the order is rows, count,
      // ids.
      for (size_t read = first; read < first + 3; ++read) {
        if (read % 3 == 0) {
          ASSERT_EQ(countOf(chosen.selection), std::ssize(expected)) << lastError();
        } else if (read % 3 == 1) {
          ASSERT_EQ(sorted(idsOf(chosen.selection)), expected);
        } else {
          Heights found;
          const auto cursor = searchIn(chosen.selection);
          int32_t height = -1;
          ASSERT_EQ(cursor->FindField(BString(u"Height"), &height), S_OK);
          while (const auto tree = next(cursor)) found[oidOf(tree)] = valueOf(tree, height).lVal;
          ASSERT_EQ(std::ssize(found), std::ssize(expected));
          // The heights show that the cursor returns current values, not those from the time of
          // the choice.
          for (const auto& [id, value] : found) ASSERT_EQ(value, living.at(id));
        }
      }
    }
    while (held.size() > 12) held.erase(held.begin() + random(held.size()));
  }

  // Renames the table, deletes a field before the height, adds one at the end, and then writes heights through a
  // selection.
  void changeSchema() {
    // The step number makes the table name, and the field name below, new at each call.
    ASSERT_EQ(query<IDataset>(trees)->Rename(BString(u"Trees" + toUtf16(std::to_string(step_)))), S_OK) << lastError();
    // Field 1 follows the ObjectID. The table starts with Old1 to Old4 there, so four calls delete
    // one each; after that, field 1 is Height and stays. Each deletion moves Height, so its
    // position has to be looked up by name again.
    const auto first = fieldAt(*ask(*trees, &ITable::get_Fields), 1);
    if (ask(*first, &IField::get_Name).view().starts_with(u"Old")) {
      ASSERT_EQ(trees->DeleteField(first.get()), S_OK);
    }
    const std::u16string added = u"New" + toUtf16(std::to_string(step_));
    ASSERT_EQ(trees->AddField(newField(added.c_str(), vornFieldTypeInteger).get()), S_OK) << lastError();
    if (held.empty()) return;
    Ref<ICursor> cursor;
    ASSERT_EQ(query<ISelectionSet2>(held[random(held.size())].selection)->Update(nullptr, VARIANT_FALSE, cursor.out()),
              S_OK);
    int32_t height = -1, last = -1;
    ASSERT_EQ(cursor->FindField(BString(u"Height"), &height), S_OK);
    ASSERT_EQ(cursor->FindField(BString(added), &last), S_OK);
    while (const auto tree = next(cursor)) {
      // Raises the height in the model and writes the same new value to the row.
      setValue(tree, height, living.at(oidOf(tree)) += 1);
      setValue(tree, last, step_);
      ASSERT_EQ(cursor->UpdateRow(tree.get()), S_OK) << lastError();
    }
    // Reads the whole table, so a height that was changed outside the selection is found as well.
    const auto rows = search(trees);
    while (const auto tree = next(rows))
      ASSERT_EQ(valueOf(tree, indexOf(trees, u"Height")).lVal, living.at(oidOf(tree)));
  }

  Heights living;
  std::vector<Chosen> held;
  int32_t step_ = 0;

 private:
  int32_t lastNumber_ = 0;
  // Without shuffling gtest reports the same seed on each run, so the sequence repeats.
  std::mt19937 random_{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed() + 11)};
};
// The suffix comes from the position in the list, and index 1 or above is called Folder. A third
// workspace kind needs a name of its own here, as gtest refuses duplicates.
INSTANTIATE_TEST_SUITE_P(, FollowedRowsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& info) { return std::string(info.index ? "Folder" : "Local"); });

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST_P(FollowedRowsTest, SelectionsOfEveryClassFollowRandomEdits) {
  SCOPED_TRACE(testing::UnitTest::GetInstance()->random_seed());
  workspace = newWorkspace(folder.file("edited.db"), GetParam());
  constexpr vornFieldType kNumber = vornFieldTypeInteger;
  trees = newTable(
      workspace, u"Trees",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Old1", kNumber), newField(u"Old2", kNumber),
                 newField(u"Old3", kNumber), newField(u"Old4", kNumber), newField(u"Height", kNumber)}));
  for (int32_t height = 0; height < 200; ++height) living[insertTree(height)] = height;

  const auto session = query<IWorkspaceEdit>(workspace);
  const auto transactions = query<ITransactions>(workspace);
  const bool rollsSelectionsBack = GetParam() == CLSID_LocalWorkspaceFactory;  // in an edit session
  // Two stacks of model states. With A before an operation and B after it, undo moves B to undone
  // and restores A; redo moves A back to done and restores B.
  std::vector<State> done, undone;  // before each operation, and after each one that was undone
  // The state at the start of the edit session, restored when the session ends without saving.
  State saved;
  bool isEditing = false;
  // Notes the state, makes one to four edits with reads in between, and lets finish end the
  // operation. The state has to be taken before the first edit, as it is what an abort or a later
  // undo returns to.
  const auto operate = [&](auto&& finish) {
    const State before = state();
    for (size_t edits = 1 + random(4); edits > 0; --edits) {
      edit();
      if (random(2)) verify();
    }
    finish(before);
  };
  // An ASSERT inside a helper or lambda leaves just that function, so the loop looks for fatal
  // failures itself.
  for (step_ = 0; step_ < 400 && !HasFatalFailure(); ++step_) {
    // Outside a session, 0 to 2 choose, 3 changes the schema, 4 aborts and 5 commits a
    // transaction, and 6 to 9 start a session. Inside one, 0 aborts and 1 to 4 keep an operation,
    // 5 and 6 undo, 7 and 8 redo, and 9 ends the session. With nothing to undo, 5 and 6 redo if
    // they can.
    const size_t action = random(10);
    SCOPED_TRACE(testing::Message() << "step " << step_ << ", action " << action << ", editing " << isEditing);
    if (!isEditing && action < 3) {
      choose();
    } else if (!isEditing && action == 3) {
      changeSchema();
    } else if (!isEditing && action < 6) {
      ASSERT_EQ(transactions->StartTransaction(), S_OK) << lastError();
      operate([&](const State& before) {
        ASSERT_EQ(action == 4 ? transactions->AbortTransaction() : transactions->CommitTransaction(), S_OK);
        // An aborted transaction takes stored selections back in both kinds of workspace, unlike
        // an edit session.
        if (action == 4) restore(before, true);
      });
    } else if (!isEditing) {
      ASSERT_EQ(session->StartEditing(), S_OK) << lastError();
      isEditing = true;
      saved = state();
    } else if (action < 5) {
      ASSERT_EQ(session->StartEditOperation(), S_OK) << lastError();
      operate([&](const State& before) {
        ASSERT_EQ(action == 0 ? session->AbortEditOperation() : session->StopEditOperation(), S_OK) << lastError();
        if (action == 0)
          restore(before, rollsSelectionsBack);
        else
          done.push_back(before);
        // A new operation ends the chance to redo, and in this model an aborted one does so too.
        undone.clear();
      });
    } else if (action < 7 && !done.empty()) {
      // Has to come before the undo, because state() asks the selections themselves whether they
      // are stored.
      undone.push_back(state());
      ASSERT_EQ(session->UndoEditOperation(), S_OK) << lastError();
      restore(done.back(), rollsSelectionsBack);
      done.pop_back();
    } else if (action < 9 && !undone.empty() && query<IWorkspaceEdit2>(session)) {
      done.push_back(state());
      ASSERT_EQ(query<IWorkspaceEdit2>(session)->RedoEditOperation(), S_OK) << lastError();
      restore(undone.back(), rollsSelectionsBack);
      undone.pop_back();
    } else if (action == 9) {
      const bool saves = random(2);
      ASSERT_EQ(session->StopEditing(flag(saves)), S_OK) << lastError();
      if (!saves) restore(saved, rollsSelectionsBack);
      isEditing = false;
      // Operations of a finished session can no longer be undone or redone.
      done.clear();
      undone.clear();
    }
    verify();
  }
}

}  // namespace
}  // namespace vorn
