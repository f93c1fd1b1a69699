// Two tables of a folder workspace are edited at random, beside a plain model.
#include <algorithm>
#include <array>
#include <random>

#include <vorn/collections.h>

#include "folder_edits/folder_edits.h"

namespace vorn {
namespace {

using namespace stored;

// Checks the pending edits of a folder workspace by making random ones and comparing the tables
// with what they should hold. The simulation changes a table and a plain map of heights by id side
// by side, and copies of that whole model serve as its undo and redo history. A session is open
// between steps; only stop() closes it and starts the next. The second test has no such model:
// after each step it reads the whole table and checks counts and searches by id against that.
class EditSimulation {
 public:
  // The first ten trees of each table are added before editing starts, so they are stored rows,
  // and discarding the first session must bring back exactly these.
  explicit EditSimulation(unsigned seed) : random_(seed) {
    for (size_t i = 0; i < kNames.size(); ++i) {
      tables_[i] = newTrees(workspace_, kNames[i]);
      for (int32_t height = 0; height < 10; ++height) now_[i][addTree(tables_[i], height)] = height;
    }
    saved_ = now_;
    check(edit_->StartEditing());
  }

  void step() {
    // Repeated entries are weights: of seven draws, three on average make an operation, two undo
    // or redo, one rolls back and one ends the session.
    static constexpr void (EditSimulation::*kEvents[])() = {
        &EditSimulation::operate,    &EditSimulation::operate,  &EditSimulation::operate, &EditSimulation::undoOrRedo,
        &EditSimulation::undoOrRedo, &EditSimulation::rollBack, &EditSimulation::stop};
    (this->*kEvents[pick(std::size(kEvents))])();
    if (pick(3) == 0) tables_[pick(2)] = nullptr;  // the edits outlive the table objects
    for (size_t i = 0; i < kNames.size(); ++i) {
      if (pick(3) == 0) continue;
      EXPECT_EQ(heightsOf(table(i)), now_[i]) << i;
      EXPECT_EQ(count(table(i)), std::ssize(now_[i])) << i;
    }
  }

 private:
  static constexpr std::array kNames{u"Trees", u"Shrubs"};
  using State = std::array<Heights, kNames.size()>;

  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  // The reference points into tables_, so it holds only until step() drops that object; the next
  // call opens the table again by name.
  const Ref<ITable>& table(size_t i) {
    if (!tables_[i]) tables_[i] = openTable(workspace_, kNames[i]);
    return tables_[i];
  }

  void operate() {
    check(edit_->StartEditOperation());
    const State before = now_;
    for (int i = pick(5); i > 0; --i) change(pick(2));
    // An aborted operation leaves both histories as they were: it cannot be undone, and what could
    // be redone before still can.
    if (pick(4) == 0) {
      EXPECT_EQ(edit_->AbortEditOperation(), S_OK) << lastError();
      now_ = before;
      return;
    }
    EXPECT_EQ(edit_->StopEditOperation(), S_OK) << lastError();
    // An operation without changes, when pick(5) gave 0, is recorded too, since it still counts as
    // one step to undo.
    done_.push_back(before);
    undone_.clear();
  }

  void change(size_t i) {
    const Ref<ITable>& trees = table(i);
    Heights& heights = now_[i];
    const int32_t height = pick(20);
    const auto some = where(u"Height % 5 = " + toUtf16(std::to_string(pick(5))));
    // The table itself is asked which ids match, one at a time, so the model needs no SQL of its
    // own. This must come before the edit, which can change the answer.
    std::vector<int64_t> found;
    for (const auto& [id, each] : heights)
      if (count(trees, among({id}, ask(*some, &IQueryFilter::get_WhereClause).view().data()))) found.push_back(id);
    // 0 stands for an empty table, where only the two inserting cases may run and pick() must not
    // be called with 0.
    const int64_t one = heights.empty() ? 0 : std::next(heights.begin(), pick(heights.size()))->first;
    switch (one ? pick(9) : pick(2)) {
      case 0:
        heights[addTree(trees, height)] = height;
        return;
      case 1: {
        const auto row = createRow(trees, {{}, point(1, 1), {}, height});
        EXPECT_EQ(row->Store(), S_OK) << lastError();
        heights[oidOf(row)] = height;
        return;
      }
      case 2:
      case 3: {
        const auto row = getRow(trees, one);
        setValue(row, kHeight, heights[one] = height);
        EXPECT_EQ(row->Store(), S_OK) << lastError();
        return;
      }
      case 4:
        EXPECT_EQ(getRow(trees, one)->Delete(), S_OK) << lastError();
        heights.erase(one);
        return;
      case 5:
        setHeights(trees, some, height);
        break;
      case 6:
        EXPECT_EQ(trees->UpdateSearchedRows(some.get(), newBuffer(trees, {{}, {}, {}, height}).get()), S_OK);
        break;
      case 7:
        EXPECT_EQ(trees->DeleteSearchedRows(some.get()), S_OK) << lastError();
        for (const int64_t id : found) heights.erase(id);
        return;
      default:  // a search whose rows are stored while it goes on
        // Adding 20 keeps the remainder by 5: 7 becomes 27, and both leave 2. The stored row thus
        // still matches the filter, and if the search returned it again, it would gain 40 and
        // differ from the model.
        for (const auto cursor = search(trees, some, false); const auto row = next(cursor);) {
          setValue(row, kHeight, valueOf(row, kHeight).lVal + 20);
          EXPECT_EQ(row->Store(), S_OK) << lastError();
        }
        for (const int64_t id : found) heights[id] += 20;
        return;
    }
    for (const int64_t id : found) heights[id] = height;
  }

  void undoOrRedo() {
    const bool undoes = pick(3);
    // With A last in done_ and now_ at B, undoing puts B on undone_ and A in now_; redoing goes
    // back the same way. With an empty history the call must answer S_FALSE, and the model stays
    // put.
    std::vector<State>&from = undoes ? done_ : undone_, &to = undoes ? undone_ : done_;
    EXPECT_EQ(undoes ? edit_->UndoEditOperation() : edit_->RedoEditOperation(), from.empty() ? S_FALSE : S_OK)
        << lastError();
    if (from.empty()) return;
    to.push_back(std::exchange(now_, from.back()));
    from.pop_back();
  }

  // The operations of an aborted transaction stay, but undoing them changes nothing.
  void rollBack() {
    const auto transactions = query<ITransactions>(workspace_);
    const State before = now_;
    const size_t operations = done_.size();
    EXPECT_EQ(transactions->StartTransaction(), S_OK) << lastError();
    for (int i = pick(3); i >= 0; --i) operate();
    EXPECT_EQ(transactions->AbortTransaction(), S_OK) << lastError();
    now_ = before;
    // If two operations were on record and the transaction stopped two more, entries three and
    // four now hold the state before it. What operate() cleared from undone_ stays cleared,
    // although the transaction was aborted.
    std::fill(done_.begin() + operations, done_.end(), before);
  }

  void stop() {
    const bool saves = pick(2);
    EXPECT_EQ(edit_->StopEditing(flag(saves)), S_OK) << lastError();
    (saves ? saved_ : now_) = saves ? now_ : saved_;
    done_.clear();
    undone_.clear();
    // No session is open here, so this reads what is really stored, whether the edits were saved
    // or discarded.
    for (size_t i = 0; i < kNames.size(); ++i) EXPECT_EQ(heightsOf(table(i)), saved_[i]) << i;
    check(edit_->StartEditing());
  }

  std::mt19937 random_;
  // The order of these members matters: the workspace is made from the folder, and the edit
  // interface from the workspace.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newFolderWorkspace(folder_);
  const Ref<IWorkspaceEdit2> edit_ = editOf(workspace_);
  std::array<Ref<ITable>, kNames.size()> tables_;
  State now_, saved_;
  std::vector<State> done_, undone_;  // before each operation that can be undone, and after each that can be redone
};

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(FolderEditModelTest, MatchesTheModelUnderRandomEdits) {
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE(seed);
  EditSimulation simulation(seed);
  // After a failure the model and the tables may have drifted apart, so further steps would tell
  // nothing new.
  for (int step = 0; step < 80 && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE(step);
    simulation.step();
  }
}

// With many records, searches among many ids compare the two while they read. Numbers of rows are kept between edits.
TEST(FolderEditModelTest, CountsAndSearchesAmongManyIdsMatchTheWholeTable) {
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  const auto pick = [&](int count) { return static_cast<int32_t>(random() % count); };
  const Folder folder;
  // The second workspace opens the same file through another factory and plays another client that
  // deletes rows during the session.
  const auto workspace = newFolderWorkspace(folder), other = openWorkspace(folder.file(), CLSID_LocalWorkspaceFactory);
  const auto trees = newTrees(workspace);
  const auto writer = openInsert(trees);
  constexpr int32_t kTrees = 1600;
  for (int32_t i = 0; i < kTrees; ++i)
    ASSERT_EQ(writer->InsertRow(newBuffer(trees, {{}, point(i, i), {}, i}).get(), nullptr), S_OK) << lastError();
  ASSERT_EQ(writer->Flush(), S_OK) << lastError();
  const auto edit = editOf(workspace);
  const auto transactions = query<ITransactions>(workspace);
  const auto deleteStored = [&](const Ref<IWorkspace>& client) {
    const std::u16string sql = u"DELETE FROM Trees WHERE OBJECTID = " + toUtf16(std::to_string(pick(kTrees)));
    EXPECT_EQ(client->ExecuteSQL(BString(sql)), S_OK) << lastError();
  };
  check(edit->StartEditing());
  // About two thirds of the trees get a record before the loop starts. One stored with height 900
  // may now read 7, and "Height < 10" must find it by the new value.
  operate(edit, [&] { setHeights(trees, where(u"OBJECTID % 3 <> 0"), 7); });

  for (int step = 0; step < 30 && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const auto some = where(u"OBJECTID % 40 = " + toUtf16(std::to_string(pick(40))));
    switch (pick(8)) {
      case 0:
        operate(edit, [&] { setHeights(trees, some, pick(20)); });
        break;
      case 1:
        operate(edit, [&] { EXPECT_EQ(trees->DeleteSearchedRows(some.get()), S_OK) << lastError(); });
        break;
      case 2:
        operate(edit, [&] { addTree(trees, pick(20)); });
        break;
      case 3:
        // No history is kept here, so S_FALSE for nothing to undo or redo is accepted as well.
        EXPECT_TRUE(succeeded(edit->UndoEditOperation())) << lastError();
        break;
      case 4:
        EXPECT_TRUE(succeeded(edit->RedoEditOperation())) << lastError();
        break;
      case 5:
        check(transactions->StartTransaction());
        operate(edit, [&] { EXPECT_EQ(trees->DeleteSearchedRows(some.get()), S_OK) << lastError(); });
        check(transactions->AbortTransaction());
        break;
      case 6:  // also deletes stored rows that have records
        deleteStored(other);
        break;
      default:
        deleteStored(workspace);
    }
    const Heights all = heightsOf(trees);
    EXPECT_EQ(count(trees), std::ssize(all));
    std::vector<int64_t> ids;
    // The ids run up to 1649, past the planted trees, so the list can also take in trees added by
    // the loop and ids without a row.
    for (int64_t id = 1; id < kTrees + 50; ++id)
      if (pick(4)) ids.push_back(id);
    Heights found, foundLow;
    for (const int64_t id : ids)
      if (const auto tree = all.find(id); tree != all.end()) {
        found.insert(*tree);
        if (tree->second < 10) foundLow.insert(*tree);
      }
    EXPECT_EQ(heightsOf(trees, among(ids)), found);
    EXPECT_EQ(heightsOf(trees, among(ids, u"Height < 10")), foundLow);
    EXPECT_EQ(count(trees, among(ids)), std::ssize(found));
    EXPECT_EQ(count(trees, among(ids, u"Height < 10")), std::ssize(foundLow));
  }
}

}  // namespace
}  // namespace vorn
