// Selections follow their rows: random edits, checked against a plain model.
#include <map>
#include <random>
#include <set>

#include "core/schema/field_lookup.h"
#include "selections/selections.h"

namespace vorn {
namespace {

using namespace stored;

class FollowedRowsTest : public TreesTest, public testing::WithParamInterface<Guid> {
 protected:
  using Heights = std::map<int64_t, int32_t>;  // of the living trees, by their ObjectIDs
  // A selection, and the rows that it chose. No ObjectID is issued twice.
  struct Chosen {
    Ref<ISelectionSet> selection;
    std::set<int64_t> ids;
    bool isStored;
  };

  size_t random(size_t below) { return below ? random_() % below : 0; }
  int64_t anyTree() { return std::next(living.begin(), random(living.size()))->first; }
  Oids sample(size_t most) {
    Oids all, some;
    for (const auto& [id, height] : living) all.push_back(id);
    std::ranges::sample(all, std::back_inserter(some), random(most + 1), random_);
    return some;
  }
  Oids visible(const Chosen& chosen) const {
    Oids ids;
    for (const int64_t id : chosen.ids)
      if (living.contains(id)) ids.push_back(id);
    return ids;
  }

  void choose(bool mayStore) {
    const Oids ids = sample(160);
    const auto type = static_cast<vornSelectionType>(1 + random(3));
    Ref<ISelectionSet> selection;
    const size_t kind = random(mayStore ? 4 : 3);
    if (kind == 0)
      ASSERT_EQ(trees->Select(among(ids).get(), type, vornSelectionOptionAll, nullptr, selection.out()), S_OK);
    else
      selection =
          select(std::array{CLSID_FIDSetSelection, CLSID_FileSelection, CLSID_Selection}[kind - 1], among(ids), type);
    held.push_back({selection, {ids.begin(), ids.end()}, kind == 3});
  }

  int64_t insertTree(int32_t height) {
    const auto buffer = newBuffer(trees, {});
    setValue(buffer, indexOf(trees, u"Height"), height);
    Variant id;
    EXPECT_EQ(openInsert(trees, false)->InsertRow(buffer.get(), id.out()), S_OK) << lastError();
    return *wholeNumberOf(id);
  }

  // Changes the trees, and also narrows, combines and changes selections that are not stored.
  void edit() {
    const size_t action = random(7);
    if (action == 0 || living.size() < 20) {
      const auto height = static_cast<int32_t>(random(1000));
      living[insertTree(height)] = height;
    } else if (action == 1) {
      const int64_t id = anyTree();
      ASSERT_EQ(getRow(trees, id)->Delete(), S_OK) << lastError();
      living.erase(id);
    } else if (action == 2) {
      const Oids ids = sample(8);
      ASSERT_EQ(trees->DeleteSearchedRows(among(ids).get()), S_OK) << lastError();
      for (const int64_t id : ids) living.erase(id);
    } else if (action == 3) {
      choose(false);
    } else if (!held.empty()) {
      Chosen& chosen = held[random(held.size())];
      if (chosen.isStored) return;
      const Oids ids = sample(30);
      if (action == 4) {
        Ref<ISelectionSet> narrowed;
        ASSERT_EQ(chosen.selection->Select(among(ids).get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                                           narrowed.out()),
                  S_OK);
        Chosen result{narrowed, {}, false};
        std::ranges::set_intersection(visible(chosen), ids, std::inserter(result.ids, result.ids.end()));
        held.push_back(result);
      } else if (action == 5) {
        const Oids own = visible(chosen);
        held.push_back({combine(chosen.selection, vornSetUnion, chosen.selection), {own.begin(), own.end()}, false});
      } else {
        ASSERT_EQ(addList(chosen.selection, ids), S_OK);
        chosen.ids.insert(ids.begin(), ids.end());
        const Oids removed = sample(30);
        ASSERT_EQ(removeList(chosen.selection, removed), S_OK);
        for (const int64_t id : removed) chosen.ids.erase(id);
      }
    }
  }

  // Each kind of read comes first in turn, so each must notice the changes by itself.
  void verify() {
    for (const Chosen& chosen : held) {
      if (random(3) == 0) continue;
      const Oids expected = visible(chosen);
      const size_t first = random(3);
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
          for (const auto& [id, value] : found) ASSERT_EQ(value, living.at(id));
        }
      }
    }
    while (held.size() > 12) held.erase(held.begin() + random(held.size()));
  }

  // Deletes a field before the height, adds one at the end, and then writes heights through a selection.
  void changeSchema() {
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
      setValue(tree, height, living.at(oidOf(tree)) += 1);
      setValue(tree, last, step_);
      ASSERT_EQ(cursor->UpdateRow(tree.get()), S_OK) << lastError();
    }
    const auto rows = search(trees);
    while (const auto tree = next(rows))
      ASSERT_EQ(valueOf(tree, indexOf(trees, u"Height")).lVal, living.at(oidOf(tree)));
  }

  Heights living;
  std::vector<Chosen> held;
  int32_t step_ = 0;

 private:
  std::mt19937 random_{11};
};
INSTANTIATE_TEST_SUITE_P(, FollowedRowsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& info) { return std::string(info.index ? "Folder" : "Local"); });

TEST_P(FollowedRowsTest, SelectionsOfEveryClassFollowRandomEdits) {
  workspace = newWorkspace(folder.file("edited.db"), GetParam());
  constexpr vornFieldType kNumber = vornFieldTypeInteger;
  trees = newTable(
      workspace, u"Trees",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Old1", kNumber), newField(u"Old2", kNumber),
                 newField(u"Old3", kNumber), newField(u"Old4", kNumber), newField(u"Height", kNumber)}));
  for (int32_t height = 0; height < 200; ++height) living[insertTree(height)] = height;

  const auto session = query<IWorkspaceEdit>(workspace);
  const auto transactions = query<ITransactions>(workspace);
  std::vector<Heights> done, undone;  // the trees before each operation, and after each one that was undone
  Heights saved;
  bool isEditing = false;
  const auto operate = [&](auto&& finish) {
    const Heights before = living;
    for (size_t edits = 1 + random(4); edits > 0; --edits) {
      edit();
      if (random(2)) verify();
    }
    finish(before);
  };
  for (step_ = 0; step_ < 400 && !HasFatalFailure(); ++step_) {
    const size_t action = random(10);
    SCOPED_TRACE(testing::Message() << "step " << step_ << ", action " << action << ", editing " << isEditing);
    if (!isEditing && action < 3) {
      choose(true);
    } else if (!isEditing && action == 3) {
      changeSchema();
    } else if (!isEditing && action < 6) {
      ASSERT_EQ(transactions->StartTransaction(), S_OK) << lastError();
      operate([&](const Heights& before) {
        ASSERT_EQ(action == 4 ? transactions->AbortTransaction() : transactions->CommitTransaction(), S_OK);
        if (action == 4) living = before;
      });
    } else if (!isEditing) {
      ASSERT_EQ(session->StartEditing(), S_OK) << lastError();
      isEditing = true;
      saved = living;
    } else if (action < 5) {
      ASSERT_EQ(session->StartEditOperation(), S_OK) << lastError();
      operate([&](const Heights& before) {
        ASSERT_EQ(action == 0 ? session->AbortEditOperation() : session->StopEditOperation(), S_OK) << lastError();
        if (action == 0)
          living = before;
        else
          done.push_back(before);
        undone.clear();
      });
    } else if (action < 7 && !done.empty()) {
      ASSERT_EQ(session->UndoEditOperation(), S_OK) << lastError();
      undone.push_back(std::exchange(living, done.back()));
      done.pop_back();
    } else if (action < 9 && !undone.empty() && query<IWorkspaceEdit2>(session)) {
      ASSERT_EQ(query<IWorkspaceEdit2>(session)->RedoEditOperation(), S_OK) << lastError();
      done.push_back(std::exchange(living, undone.back()));
      undone.pop_back();
    } else if (action == 9) {
      const bool saves = random(2);
      ASSERT_EQ(session->StopEditing(flag(saves)), S_OK) << lastError();
      if (!saves) living = saved;
      isEditing = false;
      done.clear();
      undone.clear();
    }
    verify();
  }
}

}  // namespace
}  // namespace vorn
