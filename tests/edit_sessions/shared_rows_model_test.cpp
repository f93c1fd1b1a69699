// A session and another client change the same rows at random, beside a plain model: saving changes exactly the fields
// that the session has changed and not undone.
#include <array>
#include <optional>
#include <random>

#include "edit_sessions/sessions.h"

namespace vorn {
namespace {

using namespace stored;

// The model has two layers: stored_ is what the table holds, with the commits of the other client,
// and edits_ has just the fields that the session changed. If {5, 5, 5} is stored, the session
// sets the first field to 7 and the other client the second to 9, saving has to give {7, 9, 5}.
class SharedRows {
 public:
  explicit SharedRows(int seed) : random_(seed) {
    for (int32_t i = 1; i <= kRows; ++i) stored_[insert(table_, {{}, i, i, i})] = {i, i, i};
  }

  void step() {
    switch (pick(10)) {
      case 0:
      case 1:
        return commitElsewhere();
      case 2:
      case 3:
        return edit();
      case 4:
        return startOrStop();
      case 5:
      case 6:
        return undoOrRedo();
      case 7:
        return rollBack();
      case 8:
        return pick(2) ? abort() : restart();
      default:
        // Ending the session is kept rare, at one step in thirty, so that edits and operations can
        // pile up in between.
        return pick(3) ? edit() : stop(pick(2));
    }
  }

  void compare() {
    std::map<int64_t, Values> shown;
    for (const auto cursor = search(tableOf(session_)); const auto row = next(cursor);)
      shown[oidOf(row)] = valuesOf(row);
    for (const auto& [id, values] : stored_) {
      const Edits& edits = edits_[id];
      ASSERT_EQ(shown.contains(id), !edits.isDeleted) << id;
      if (edits.isDeleted) continue;
      for (const auto& [field, value] : edits.values) EXPECT_EQ(shown[id][field], value) << id;
      // In a row with edits, the fields that the session left alone are not compared here; stop
      // checks them after saving. A row without edits has to show the latest commit of the other
      // client.
      EXPECT_TRUE(!edits.values.empty() || shown[id] == values) << id;
    }
  }
  void stop(bool saves) {
    EXPECT_EQ(session_->StopEditing(flag(saves)), S_OK) << lastError();
    // The exchange empties edits_ at once, so the next edits start afresh whether or not these
    // were saved.
    for (const auto& [id, edits] : std::exchange(edits_, {})) {
      // The deletion wins over commits that the other client has made to the row in the meantime.
      if (saves && edits.isDeleted) stored_.erase(id);
      if (saves && !edits.isDeleted)
        for (const auto& [field, value] : edits.values) stored_[id][field] = value;
    }
    forgetOperations();
    std::map<int64_t, Values> found;
    // Reading through the other client shows what has reached the file, not what the session
    // believes.
    for (const auto cursor = search(elsewhere_); const auto row = next(cursor);) found[oidOf(row)] = valuesOf(row);
    EXPECT_EQ(found, stored_) << "saves: " << saves;
  }

 private:
  static constexpr int32_t kRows = 8, kFields = 3;
  using Values = std::array<int32_t, kFields>;
  struct Edits {
    bool isDeleted = false;
    std::map<int32_t, int32_t> values;  // of the changed fields
    friend bool operator==(const Edits&, const Edits&) = default;
  };
  // What an operation has changed in a row, as it was before or, once it is undone, after it. A field without a value
  // was as it is stored.
  struct Change {
    std::optional<bool> isDeleted;
    std::map<int32_t, std::optional<int32_t>> values;
  };
  using Operation = std::map<int64_t, Change>;

  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  static Values valuesOf(const Ref<IRow>& row) {
    Values values;
    // Field 0 is the object id, so the values start at index 1.
    for (int32_t field = 0; field < kFields; ++field) values[field] = valueOf(row, field + 1).lVal;
    return values;
  }

  void commitElsewhere() {
    for (auto& [id, values] : stored_) {
      // About a third of the rows change, among them rows that the session has edited or deleted,
      // which is where the two sides meet.
      if (pick(3)) continue;
      const int32_t field = pick(kFields);
      const auto row = getRow(elsewhere_, id);
      setValue(row, field + 1, values[field] = pick(1000));
      EXPECT_EQ(row->Store(), S_OK) << lastError();
    }
  }

  void edit() {
    for (const auto& [id, values] : stored_) {
      Edits& edits = edits_[id];
      if (edits.isDeleted || pick(3)) continue;
      Change unused;
      // Outside an operation there is nothing to undo, so the old values go into a Change that is
      // thrown away.
      Change& before = isOpen_ ? operations_.back()[id] : unused;
      const auto row = getRow(tableOf(session_), id);
      if (pick(6) == 0) {
        // The model treats this call as the deletion of the row.
        EXPECT_EQ(session_->InsertDeltaCopy(row.get(), nullptr), S_OK) << lastError();
        edits.isDeleted = true;
        before.isDeleted = false;
        continue;
      }
      const int32_t field = pick(kFields);
      // emplace keeps a value that is already there, so the state before the operation survives
      // several edits of a field. It has to be read before the next line overwrites it.
      before.values.emplace(field, valueIn(edits, field));
      setValue(row, field + 1, edits.values[field] = pick(1000));
      EXPECT_EQ(session_->InsertDeltaUpdate(row.get(), nullptr, nullptr), S_OK) << lastError();
    }
  }

  void startOrStop() {
    EXPECT_EQ(isOpen_ ? session_->StopEditOperation() : session_->StartEditOperation(), S_OK);
    isOpen_ = !isOpen_;
    if (!isOpen_) return;
    undone_.assign(operations_.begin() + done_, operations_.end());
    // The list is cut to the operations in effect before done_ is raised, and the new one takes
    // the freed place. With four operations and two in effect, the new one is the third.
    operations_.resize(done_++);
    operations_.emplace_back();
  }
  static std::optional<int32_t> valueIn(const Edits& edits, int32_t field) {
    const auto found = edits.values.find(field);
    return found == edits.values.end() ? std::nullopt : std::optional(found->second);
  }
  void exchange(Operation& operation, bool redoes = false) {
    // Edits that were rolled back are not undone, and so not redone either.
    if (!redoes) std::erase_if(operation, [&](const auto& entry) { return edits_[entry.first] == Edits(); });
    for (auto& [id, change] : operation) {
      Edits& edits = edits_[id];
      if (change.isDeleted) std::swap(edits.isDeleted, *change.isDeleted);
      for (auto& [field, value] : change.values) {
        // If a stored 5 was edited to 7, the operation holds no value. Undoing removes the edit
        // and keeps the 7 here, and redoing puts the 7 back and leaves no value again.
        const auto previous = std::exchange(value, valueIn(edits, field));
        edits.values.erase(field);
        if (previous) edits.values[field] = *previous;
      }
    }
  }
  void abort() {
    EXPECT_EQ(session_->AbortEditOperation(), isOpen_ ? S_OK : S_FALSE) << lastError();
    if (!std::exchange(isOpen_, false)) return;
    exchange(operations_[--done_]);
    operations_.pop_back();
    operations_.insert(operations_.end(), undone_.begin(), undone_.end());
  }
  void undoOrRedo() {
    // An open operation is completed first, so that the calls below have finished operations to
    // work on.
    if (isOpen_) startOrStop();
    const bool undoes = pick(2);
    EXPECT_GE(undoes ? session_->UndoEditOperation() : session_->RedoEditOperation(), S_OK) << lastError();
    if (undoes && done_)
      exchange(operations_[--done_]);
    else if (!undoes && done_ < operations_.size())
      exchange(operations_[done_++], true);
  }
  void forgetOperations() {
    operations_.clear();
    done_ = 0;
    isOpen_ = false;
  }

  void rollBack() {
    const auto transactions = query<ITransactions>(workspace_);
    const auto before = edits_;
    EXPECT_EQ(transactions->StartTransaction(), S_OK);
    if (pick(2)) edit();
    EXPECT_EQ(transactions->AbortTransaction(), S_OK);
    // The open operation keeps its entries for the edits that were just lost. exchange drops those
    // of rows without edits when the operation is undone.
    edits_ = before;
  }
  // As a process that ends early. The next session goes on with its edits.
  void restart() {
    // The old session is released before the new one starts. edits_ is kept, since the edits
    // outlive the session, while its operations are forgotten.
    session_ = nullptr;
    session_ = newSession(table_);
    forgetOperations();
  }

  std::mt19937 random_;
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> table_ =
      newTable(workspace_, u"Wells",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Depth", vornFieldTypeInteger),
                          newField(u"Yield", vornFieldTypeInteger), newField(u"Kind", vornFieldTypeInteger)}));
  // A second workspace on the same file plays the other client. It is declared after table_
  // because the table has to exist before it can be opened.
  const Ref<ITable> elsewhere_ = openTable(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory), u"Wells");
  Ref<IEditSession> session_ = newSession(table_);

  std::map<int64_t, Values> stored_;
  std::map<int64_t, Edits> edits_;
  std::vector<Operation> operations_;
  std::vector<Operation> undone_;  // those that were undone when the open operation started
  size_t done_ = 0;
  bool isOpen_ = false;
};

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(SharedRowsModelTest, SavingChangesExactlyWhatTheSessionHasChanged) {
  constexpr int kRuns = 3, kSteps = 80;
  for (int i = 0; i < kRuns; ++i) {
    const int seed = testing::UnitTest::GetInstance()->random_seed() * kRuns + i;
    SCOPED_TRACE(seed);
    SharedRows rows(seed);
    for (int step = 0; step < kSteps && !testing::Test::HasFailure(); ++step) {
      SCOPED_TRACE(step);
      rows.step();
      rows.compare();
    }
    rows.stop(true);
  }
}

}  // namespace
}  // namespace vorn
