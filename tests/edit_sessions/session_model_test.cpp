/*
 * Drives an edit session over a table of points with random events, repeats the effect in a plain
 * map of records and checks that the two agree. A record keeps the stored tree apart from the
 * edits made to it, so saving, discarding, undoing and redoing become small changes to the
 * records. A step runs an event, restarts the session or rolls events back with a transaction, and
 * ends in a comparison through searches, counts, a single row and the reported changes. The
 * history of operations is one list, of which the first done_ entries are in effect.
 */
#include <optional>
#include <random>
#include <set>

#include <vorn/collections.h>
#include <vorn/id_sets.h>

#include "edit_sessions/sessions.h"

namespace vorn {
namespace {

using namespace stored;

// This is the first id past 32 bits, 4294967296. If it were cut to 32 bits on the way, it would
// become 0 and the comparison would miss the row.
constexpr int64_t kLargeId = int64_t{1} << 32;
constexpr int kTrees = 1'100;  // more than a search compares with its ids one by one
constexpr int32_t kPlaces = 8;

struct Tree {
  int32_t height = 0;
  int32_t place = 0;  // the X coordinate of its point
  friend bool operator==(const Tree&, const Tree&) = default;
};
std::ostream& operator<<(std::ostream& out, const Tree& tree) { return out << tree.height << '@' << tree.place; }
using Trees = std::map<int64_t, Tree>;

// Heights in the model are 0 to 99, so the -1 for a value of another type cannot match one of
// them.
int32_t numberOf(const Variant& value) { return value.vt == VT_I4 ? value.lVal : -1; }

Tree treeOf(const Ref<IRow>& row) {
  const auto shape = ask(*query<IFeature>(row), &IFeature::get_Shape);
  return {numberOf(valueOf(row, kHeight)), static_cast<int32_t>(pointsOf(shape).at(0).X)};
}

Trees treesOf(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}, bool recycling = true) {
  Trees trees;
  const auto cursor = search(table, filter, recycling);
  while (const auto row = next(cursor))
    EXPECT_TRUE(trees.emplace(oidOf(row), treeOf(row)).second) << "row " << oidOf(row) << " twice";
  return trees;
}

std::vector<int64_t> idsIn(const Ref<IPropertySet>& changes, const char16_t* kind) {
  Variant set;
  // A kind that has no property counts as an empty list, which is what compareChanges expects for
  // a kind without rows.
  if (failed(changes->GetProperty(BString(kind), set.out()))) return {};
  const auto found = query<IFIDSet>(set.punkVal);
  EXPECT_EQ(found->Reset(), S_OK);
  return itemsOf(found);
}

// Edits a session at random, and a plain model in the same way.
class EditSimulation {
 public:
  // The member initializers have already opened the session on the empty table. The rows go in
  // through plain_, beside the session, and so count as stored rows without edits.
  explicit EditSimulation(int seed) : random_(seed) {
    const auto cursor = openInsert(plain_);
    for (int64_t i = 1; i <= kTrees; ++i) {
      const int64_t id = i < kTrees ? i : kLargeId;  // the rows that are inserted later have larger ids
      const Tree tree{pick(100), pick(kPlaces)};
      const auto buffer = newBuffer(plain_, {{}, point(tree.place, 0), {}, tree.height});
      EXPECT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(id), S_OK);
      EXPECT_EQ(query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
      records_[id] = {.stored = tree, .edits = {}};
    }
    EXPECT_EQ(cursor->Flush(), S_OK);
    saved_ = shown();
  }

  void step() {
    // Repeated entries are weights: of the 13, undoOrRedo has three, changeTrees and startOrStop
    // two. The pick is made inside runEvent, so rollBack gets a new event with each call.
    static constexpr void (EditSimulation::*kEvents[])() = {
        &EditSimulation::addTree,      &EditSimulation::createTree,  &EditSimulation::changeTrees,
        &EditSimulation::changeTrees,  &EditSimulation::storeTree,   &EditSimulation::removeTrees,
        &EditSimulation::startOrStop,  &EditSimulation::startOrStop, &EditSimulation::abort,
        &EditSimulation::undoOrRedo,   &EditSimulation::undoOrRedo,  &EditSimulation::undoOrRedo,
        &EditSimulation::stopSometimes};
    const auto runEvent = [&] { (this->*kEvents[pick(std::size(kEvents))])(); };
    const int how = pick(10);
    if (how == 0)
      restart();
    else if (how <= 2)
      rollBack(runEvent);
    else
      runEvent();
    compare();
  }
  void save() { stop(true); }

 private:
  struct Edits {
    bool isDeleted = false;
    std::optional<int32_t> height = {}, place = {};  // if changed
    bool any() const { return isDeleted || height || place; }
  };
  // isTouched also covers rows that an update cursor has merely visited. isNew stays set when an
  // insertion is undone: the record remains, marked as deleted, so that a redo can bring the row
  // back.
  struct Record {
    Tree stored;
    Edits edits;
    bool isTouched = false, isNew = false;
    Tree tree() const { return {edits.height.value_or(stored.height), edits.place.value_or(stored.place)}; }
  };
  // What an operation has changed in a row, as it was before or, once it is undone, after it.
  struct Change {
    std::optional<bool> isDeleted;
    // The outer optional tells whether the operation changed the field, the inner one whether the
    // field had an edit before. For the first edit of a height, the outer one holds an empty inner
    // one, and undoing clears the edit.
    std::optional<std::optional<int32_t>> height, place;
  };
  using Operation = std::map<int64_t, Change>;

  // Yields 0 to count - 1. The count must not be 0, because the remainder is undefined then.
  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  Tree pickTree() { return {pick(100), pick(kPlaces)}; }

  Trees shown() const {
    Trees trees;
    for (const auto& [id, record] : records_)
      if (!record.edits.isDeleted) trees[id] = record.tree();
    return trees;
  }

  // Remembers a value that is about to change, unless the open operation has already changed it.
  template <class T>
  void remember(int64_t id, std::optional<T> Change::*member, const T& before) {
    if (!isOpen_) return;
    std::optional<T>& first = operations_.back()[id].*member;
    // If an operation turns an edited height of 5 into 8 and then into 9, undoing has to lead back
    // to 5, so the first value must not be replaced.
    if (!first) first.emplace(before);
  }
  void noteInsert(int64_t id, Tree tree) {
    EXPECT_GT(id, kLargeId);
    EXPECT_TRUE(records_.emplace(id, Record{tree, {}, true, true}).second);
    // Before its insertion a row counts as deleted, so undoing the operation swaps that state back
    // in.
    remember(id, &Change::isDeleted, true);
  }
  void noteDeletion(int64_t id) {
    remember(id, &Change::isDeleted, false);
    records_[id].edits.isDeleted = true;
  }
  int32_t noteHeight(int64_t id, int32_t height) {
    Record& record = records_[id];
    remember(id, &Change::height, record.edits.height);
    record.isTouched = true;
    return *(record.edits.height = height);
  }
  // Unlike noteHeight, this does not mark the row as touched. The caller has to do that, as
  // changeTrees does.
  int32_t notePlace(int64_t id, int32_t place) {
    Record& record = records_[id];
    remember(id, &Change::place, record.edits.place);
    return *(record.edits.place = place);
  }

  // --- Edits ---

  // Commits the writes of a scope together, which is faster. Does nothing inside a transaction.
  struct Committing {
    explicit Committing(const Ref<IWorkspace>& workspace) : transactions(query<ITransactions>(workspace)) {
      // Within the transaction of rollBack this start does not succeed, and the destructor must
      // then leave the commit alone, or the events could no longer be rolled back.
      isOpen = transactions->StartTransaction() == S_OK;
    }
    ~Committing() { EXPECT_EQ(isOpen ? transactions->CommitTransaction() : S_OK, S_OK); }
    const Ref<ITransactions> transactions;
    bool isOpen;
  };

  void addTree() {
    const Tree tree = pickTree();
    noteInsert(insert(table_, {{}, point(tree.place, 0), {}, tree.height}), tree);
  }
  void createTree() {
    const Tree tree = pickTree();
    const auto row = createRow(table_, {{}, point(tree.place, 0), {}, tree.height});
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    noteInsert(oidOf(row), tree);
  }

  // Often one of the same few, so that edits meet.
  int64_t pickId() { return std::next(records_.begin(), pick(pick(3) ? 5 : records_.size()))->first; }

  // A few trees, or about a tenth of them.
  Ref<IQueryFilter> pickFilter() {
    if (pick(3) == 0) return where(u"Trees.Height % 10 = " + toUtf16(std::to_string(pick(10))));
    std::vector<int64_t> ids;
    for (int i = 0; i < 3; ++i) ids.push_back(pickId());
    return among(ids);
  }
  void changeTrees() {
    // Declared before the cursor, so that the cursor is released first and the commit comes last.
    const Committing together(workspace_);
    const auto cursor = update(table_, pick(8) == 0 ? Ref<IQueryFilter>() : pickFilter());
    while (const auto row = next(cursor)) {
      const int64_t id = oidOf(row);
      records_[id].isTouched = true;
      // 1 changes the place, 2 the height and 3 both.
      const int how = pick(4);
      if (how == 0) continue;  // only read
      if (how != 1) setValue(row, kHeight, noteHeight(id, pick(100)));
      if (how != 2) {
        const int32_t place = notePlace(id, (records_[id].tree().place + 1) % kPlaces);
        const auto shape = query<IPoint>(ask(*query<IFeature>(row), &IFeature::get_Shape));
        EXPECT_EQ(shape->PutCoords(place, 0), S_OK);  // in place
      }
      EXPECT_EQ(cursor->UpdateRow(row.get()), S_OK) << lastError();
      // The places end at 7, so if the session still shared this shape with the row, the 99 would
      // show in the next comparison.
      check(query<IPoint>(ask(*query<IFeature>(row), &IFeature::get_Shape))->PutCoords(99, 0));  // changes only the row
    }
  }
  // As the table of a workspace does for IRow::Store.
  void storeTree() {
    const auto trees = shown();
    const int64_t id = std::next(trees.begin(), pick(trees.size()))->first;
    const auto row = getRow(table_, id);
    setValue(row, kHeight, noteHeight(id, pick(100)));
    EXPECT_EQ(session_->InsertDeltaUpdate(row.get(), nullptr, nullptr), S_OK) << lastError();
  }
  void removeTrees() {
    const Committing together(workspace_);
    const auto cursor = update(table_, pickFilter());
    while (const auto row = next(cursor)) {
      const int64_t id = oidOf(row);
      records_[id].isTouched = true;
      if (pick(3)) continue;
      EXPECT_EQ(cursor->DeleteRow(), S_OK) << lastError();
      noteDeletion(id);
    }
  }

  // --- Operations ---

  void startOrStop() {
    if (isOpen_) {
      EXPECT_EQ(session_->StopEditOperation(), S_OK);
      undone_.clear();
    } else {
      EXPECT_EQ(session_->StartEditOperation(), S_OK);
      // With five operations of which three are in effect, the last two are copied to undone_, the
      // list is cut to three and the new operation becomes the fourth. done_ is then 4, and
      // nothing can be redone while it is open.
      undone_.assign(operations_.begin() + done_, operations_.end());
      operations_.resize(done_++);
      operations_.emplace_back();
    }
    isOpen_ = !isOpen_;
  }
  // Swaps the recorded values with the present ones, so that the same entry can undo a change,
  // then redo it, and so on.
  void exchange(Operation& operation, bool redoes = false) {
    const auto isRolledBack = [&](const auto& entry) {
      const auto record = records_.find(entry.first);
      // Edits that a transaction took back are missing from the records, and undoing must skip
      // their entries. For a redo an untouched row is normal, since the undo has just cleared its
      // edits, so there only a missing record counts.
      return record == records_.end() || !(record->second.isTouched || redoes);
    };
    std::erase_if(operation, isRolledBack);
    isReadingInvalid_ |= !operation.empty();
    for (auto& [id, change] : operation) {
      Record& record = records_[id];
      if (change.isDeleted) std::swap(record.edits.isDeleted, *change.isDeleted);
      if (change.height) std::swap(record.edits.height, *change.height);
      if (change.place) std::swap(record.edits.place, *change.place);
      record.isTouched = record.isNew || record.edits.any();
    }
  }
  void abort() {
    EXPECT_EQ(session_->AbortEditOperation(), isOpen_ ? S_OK : S_FALSE) << lastError();
    if (!isOpen_) return;
    isOpen_ = false;
    exchange(operations_[--done_]);
    operations_.pop_back();
    // The operations that were undone before the start can be redone again. In the example of
    // startOrStop the list is back at five, with three in effect.
    operations_.insert(operations_.end(), undone_.begin(), undone_.end());
    undone_.clear();
  }
  void undoOrRedo() {
    const bool undoes = pick(3) != 0;
    const auto act = [&] { return undoes ? session_->UndoEditOperation() : session_->RedoEditOperation(); };
    Operation none;
    const bool isPossible = !isOpen_ && (undoes ? done_ > 0 : done_ < operations_.size());
    Operation& operation = isPossible ? operations_[undoes ? done_ - 1 : done_] : none;
    // Whether the operation is empty is checked before exchange, which may drop entries. An empty
    // operation gives S_FALSE, yet done_ still moves past it.
    EXPECT_EQ(act(), isOpen_ ? E_FAIL : operation.empty() ? S_FALSE : S_OK) << lastError();
    exchange(operation, !undoes);
    if (isPossible) done_ += undoes ? -1 : 1;
  }

  void forgetOperations() {
    operations_.clear();
    undone_.clear();
    done_ = 0;
    isOpen_ = false;
  }

  // --- Interruptions ---

  // Runs a few events in a transaction that is then aborted.
  void rollBack(const std::function<void()>& runEvent) {
    // Only the rows and what was saved are restored below. The list of operations and isOpen_ stay
    // as the events have left them, because the transaction does not take back the starts and
    // stops.
    const auto records = records_;
    const Trees saved = saved_;
    const size_t operations = done_;
    const auto transactions = query<ITransactions>(workspace_);
    EXPECT_EQ(transactions->StartTransaction(), S_OK);
    isInTransaction_ = true;
    for (int events = pick(4); events > 0; --events) runEvent();
    isInTransaction_ = false;
    EXPECT_EQ(transactions->AbortTransaction(), S_OK);
    records_ = records;
    saved_ = saved;
    EXPECT_EQ(query<IOwnedEditSession>(session_)->ForgetOperations(static_cast<int32_t>(operations)), S_OK);
    // The operations since the start of the transaction have lost their changes but keep their
    // places, so that a later undo finds them empty and expects S_FALSE.
    for (size_t i = operations; i < done_; ++i) operations_[i].clear();
  }

  // A new session goes on with the edits of the last one.
  void restart() {
    // The cursor and the table are let go along with the session, so that no reference from here
    // keeps the old session alive when the new one starts.
    reading_ = nullptr;
    table_ = nullptr;
    session_ = nullptr;
    session_ = newSession(plain_);
    table_ = tableOf(session_);
    forgetOperations();
  }

  // --- The end ---

  void stopSometimes() {
    if (pick(4) == 0) stop(pick(2));
  }
  void stop(bool saves) {
    const HRESULT result = session_->StopEditing(flag(saves));
    EXPECT_TRUE(result == S_OK || (isInTransaction_ && result == S_FALSE)) << lastError();
    isReadingInvalid_ = true;
    // This has to come before the records are cleared. Without saving, saved_ keeps its older
    // trees and the records fall back to them.
    if (saves) saved_ = shown();
    records_.clear();
    for (const auto& [id, tree] : saved_) records_[id] = {.stored = tree, .edits = {}};
    forgetOperations();
    EXPECT_EQ(treesOf(plain_), saved_);
    // The expected trees come from shown(), which fits plain_ only now that no record has edits.
    compareWithin(plain_);
  }

  // --- Comparison ---

  // Reads on in a search that stays open over edits. It returns each tree as it is then, until edits are taken back or
  // the session ends.
  void readOn(const Trees& trees) {
    // The flag is cleared even if no search is open, so that it does not affect one that is opened
    // later.
    if (std::exchange(isReadingInvalid_, false) && reading_) {
      EXPECT_EQ(reading_->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
      reading_ = nullptr;
    }
    if (!reading_) {
      reading_ = search(table_, ordered(u"", pick(2) ? u"ORDER BY Height" : u""), pick(2));
      // These are the trees that the search still has to return. Rows that are inserted later may
      // turn up, but are not required.
      unread_ = trees;
    }
    std::erase_if(unread_, [&](const auto& entry) { return !trees.contains(entry.first); });
    for (int i = pick(120); i > 0 && reading_; --i) {
      const auto row = next(reading_);
      if (!row) {
        EXPECT_TRUE(unread_.empty()) << unread_.begin()->first << " is missing";
        reading_ = nullptr;
        return;
      }
      const int64_t id = oidOf(row);
      ASSERT_TRUE(trees.contains(id)) << id << " is gone";
      ASSERT_EQ(treeOf(row), trees.at(id)) << id;
      unread_.erase(id);
    }
  }

  void compare() {
    const Trees trees = shown();
    readOn(trees);
    EXPECT_EQ(treesOf(table_, {}, pick(2)), trees);
    EXPECT_EQ(count(table_), std::ssize(trees));
    compareWithin(table_);
    compareDistinctHeights();
    compareChanges(vornEditDataChangesSession);
    compareChanges(vornEditDataChangesOperation);

    const int64_t id = pickId();
    Ref<IRow> row;
    EXPECT_EQ(table_->GetRow(id, row.out()), trees.contains(id) ? S_OK : error::RowNotFound);
    EXPECT_EQ(row ? numberOf(valueOf(row, kHeight)) : 0, row ? trees.at(id).height : 0);

    VARIANT_BOOL has = VARIANT_FALSE;
    EXPECT_EQ(session_->HasUndos(&has), S_OK);
    EXPECT_EQ(has != VARIANT_FALSE, done_ > 0);
    EXPECT_EQ(session_->HasRedos(&has), S_OK);
    EXPECT_EQ(has != VARIANT_FALSE, done_ < operations_.size());
  }

  // Compares a search that uses the spatial index and a clause.
  void compareWithin(const Ref<ITable>& table) {
    const int32_t place = pick(kPlaces), height = pick(100);
    Trees expected = shown();
    std::erase_if(expected,
                  [&](const auto& entry) { return entry.second.place > place || entry.second.height >= height; });
    // The half keeps the edge of the box away from the points: for place 3 it ends at 3.5 and
    // takes in the places 0 to 3.
    const auto filter = lying(vornSpatialRelIntersects, envelope(-1, -1, place + 0.5, 1));
    EXPECT_EQ(filter->put_WhereClause(BString(u"Height < " + toUtf16(std::to_string(height)))), S_OK);
    EXPECT_EQ(treesOf(table, filter), expected);
    EXPECT_EQ(count(table, filter), std::ssize(expected));
  }

  void compareDistinctHeights() {
    const auto filter = where(u"", u"Height");
    check(query<IQueryFilterDefinition2>(filter)->put_PrefixClause(BString(u"DISTINCT")));
    // A multiset keeps repeats, so a height that is returned twice fails the comparison with the
    // set.
    std::multiset<int32_t> found;
    for (const auto cursor = search(table_, filter); const auto row = next(cursor);)
      found.insert(numberOf(valueOf(row, kHeight)));
    std::set<int32_t> expected;
    for (const auto& [id, tree] : shown()) expected.insert(tree.height);
    EXPECT_THAT(found, testing::ElementsAreArray(expected));
  }

  void compareChanges(int32_t source) {
    std::map<std::u16string, std::vector<int64_t>> expected{{u"INSERT", {}}, {u"DELETE", {}}, {u"UPDATE", {}}};
    const bool isSession = source == vornEditDataChangesSession;
    for (const auto& [id, record] : records_) {
      if (!record.isTouched || (!isSession && (!isOpen_ || !operations_.back().contains(id)))) continue;
      const bool isDeleted = record.edits.isDeleted;
      if (record.isNew && isDeleted) continue;
      // For an operation, a row that has its stored values again is no update. The changes of the
      // whole session still list it, as they do rows that were merely visited.
      if (!isSession && !record.isNew && !isDeleted && record.stored == record.tree()) continue;
      expected[record.isNew ? u"INSERT" : isDeleted ? u"DELETE" : u"UPDATE"].push_back(id);
    }
    Ref<IPropertySet> changes;
    EXPECT_GE(query<IEditSessionChanges>(session_)->GetChanges(source, VARIANT_TRUE, VARIANT_TRUE, VARIANT_TRUE,
                                                               changes.out()),
              S_OK)
        << lastError();
    bool any = false;
    for (const auto& [kind, ids] : expected) {
      EXPECT_EQ(idsIn(changes, kind.c_str()), ids) << toUtf8(kind) << " of source " << source;
      any |= !ids.empty();
    }
    VARIANT_BOOL has = VARIANT_FALSE;
    EXPECT_EQ(query<IEditSessionChanges>(session_)->HasChanges(source, &has), S_OK) << lastError();
    EXPECT_EQ(has != VARIANT_FALSE, any);
  }

  std::mt19937 random_;
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> plain_ = newTrees(workspace_);
  Ref<IEditSession> session_ = newSession(plain_);
  Ref<ITable> table_ = tableOf(session_);

  std::map<int64_t, Record> records_;
  Trees saved_;
  Ref<ICursor> reading_;
  bool isReadingInvalid_ = false;
  Trees unread_;
  std::vector<Operation> operations_;
  std::vector<Operation> undone_;  // those that were undone when the open operation started
  // While an operation is open, it is the last entry and done_ equals the size of operations_.
  // Otherwise the entries from done_ on are those that can be redone.
  size_t done_ = 0;
  bool isOpen_ = false;
  bool isInTransaction_ = false;
};

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(EditSessionModelTest, MatchesTheModelUnderRandomEdits) {
  constexpr int kRuns = 2, kSteps = 60;
  for (int i = 0; i < kRuns; ++i) {
    // A random seed of 7 gives the runs 14 and 15, and 8 gives 16 and 17, so neighbouring seeds do
    // not repeat a run.
    const int seed = testing::UnitTest::GetInstance()->random_seed() * kRuns + i;
    SCOPED_TRACE(seed);
    EditSimulation simulation(seed);
    for (int step = 0; step < kSteps && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      simulation.step();
    }
    simulation.save();
  }
}

}  // namespace
}  // namespace vorn
