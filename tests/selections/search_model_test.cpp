// Random searches among ids and within selections, beside a plain model.
#include <fmt/format.h>

#include <functional>
#include <map>
#include <random>
#include <set>

#include <vorn/record_number_set.h>

#include "folder_edits/folder_edits.h"
#include "selections/selections.h"

namespace vorn {
namespace {

using namespace stored;

// What the model knows of a row: its point lies at (x, 0).
struct Tree {
  int32_t x, height;
};
using Trees = std::map<int64_t, Tree>;
using Condition = std::function<bool(int64_t, const Tree&)>;

// Keeps a table and an equal map of its rows. A step draws ids and a filter, works out the
// matching rows from the map, and checks three ways to get them: a count, a search with an id set
// in the filter, and a search within a selection. In the edited case a row is changed first.
class SearchSimulation {
 public:
  SearchSimulation(const Guid& workspaceKind, bool isEditing, unsigned seed)
      : random_(seed), workspace_(newWorkspace(folder_.file(), workspaceKind)), isEditing_(isEditing) {
    table_ = newTrees(workspace_);
    const auto cursor = openInsert(table_);
    // Rows with a number divisible by 9 are entered in the model under the wide ids that the
    // UPDATE below gives them: 9 becomes 9007199254741001. Beyond 2^53 a double cannot hold each
    // whole number, so an id that passes through one would show up as a difference.
    for (int32_t i = 1; i <= 80; ++i) {
      const Tree tree{pick(100), pick(30)};
      check(cursor->InsertRow(newBuffer(table_, {{}, point(tree.x, 0), {}, tree.height}).get(), nullptr));
      trees_[i % 9 ? i : i + kWide] = tree;
    }
    // The rows must be written before the UPDATE, or it would miss some of them.
    check(cursor->Flush());
    for (const char16_t* sql : {u"UPDATE Trees SET OBJECTID = OBJECTID + 9007199254740992 WHERE OBJECTID % 9 = 0",
                                u"CREATE INDEX Heights ON Trees (Height)"})
      EXPECT_EQ(workspace_->ExecuteSQL(BString(sql)), S_OK) << lastError();
    // The 80 rows above are in place before the session starts, so just the later changes are
    // pending edits.
    if (!isEditing) return;
    edit_ = editOf(workspace_);
    check(edit_->StartEditing());
  }

  void step() {
    if (isEditing_) operate(edit_, [&] { changeRow(); });
    const std::set<int64_t> ids = someIds();
    Trees expected;
    // Besides expected, this sets the order, offset and limit that cut() applies, so compare() is
    // valid for the latest filter only.
    const Ref<IQueryFilter> filter = someFilter(ids, expected);
    const std::u16string clause = ask(*filter, &IQueryFilter::get_WhereClause).str();
    SCOPED_TRACE(fmt::format("{} ids, filter {}", ids.size(), toUtf8(clause)));

    // The ids go into a copy, because the selection search below uses the same filter without
    // them.
    const auto withIds = cloneOf(filter);
    const Ref<IFIDSet> set = setOf(ids);
    check(query<IQueryFilterFIDSet>(withIds)->putref_FIDSet(set.get()));
    // The count respects the offset and the limit as well, hence cut().
    EXPECT_EQ(count(table_, withIds), std::ssize(cut(expected)));
    const auto found = search(table_, withIds);
    check(set->RemoveAll());  // the search goes on with the ids that it was opened with
    compare(found, expected);

    const auto selection = create<ISelectionSetImpl>(CLSID_FIDSetSelection);
    // With this option the selection starts empty and gets its ids from the list below, among them
    // some that may have no row.
    check(selection->Init(table_.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionNone, nullptr));
    EXPECT_EQ(addList(query<ISelectionSet>(selection), {ids.begin(), ids.end()}), S_OK);
    compare(searchIn(query<ISelectionSet>(selection), filter), expected);
  }

 private:
  static constexpr int64_t kWide = int64_t{1} << 53;

  // Gives 0 to count - 1; the count must be above zero.
  int32_t pick(int32_t count) { return static_cast<int32_t>(random_() % count); }
  // Two times in three a number from 0 to 89, which may have no row; otherwise the id of an
  // existing row, which can be a wide one.
  int64_t pickId() { return pick(3) ? pick(90) : std::next(trees_.begin(), pick(std::ssize(trees_)))->first; }

  void changeRow() {
    const int64_t id = std::next(trees_.begin(), pick(std::ssize(trees_)))->first;
    const Tree tree{pick(100), pick(30)};
    const std::vector<Variant> values{{}, point(tree.x, 0), {}, tree.height};
    // One draw in four inserts, one deletes, and the other two update.
    switch (pick(4)) {
      case 0:
        trees_[insert(table_, values)] = tree;
        break;
      case 1:
        EXPECT_EQ(getRow(table_, id)->Delete(), S_OK) << lastError();
        trees_.erase(id);
        break;
      default: {
        const auto row = getRow(table_, id);
        setValue(row, kShape, values[kShape]);
        setValue(row, kHeight, tree.height);
        EXPECT_EQ(row->Store(), S_OK) << lastError();
        trees_[id] = tree;
      }
    }
  }

  // Some of them have no row. SQLite steps through a small set, and tests the found rows against a large one.
  std::set<int64_t> someIds() {
    std::set<int64_t> ids;
    // Repeated draws fall together in the set, so it may end up smaller than this size.
    const int32_t size = std::array{0, 1, 2, 10, 70}[pick(5)];
    for (int32_t i = 0; i < size; ++i) ids.insert(pickId());
    // Adds 2000 ids to one in three of the sets, except an empty one, so that a set without ids is
    // tried too.
    if (size && !pick(3))
      for (int64_t id = 1000; id < 3000; ++id) ids.insert(id);
    return ids;
  }
  Ref<IFIDSet> setOf(const std::set<int64_t>& ids) {
    // A record number set is used just when the largest id is below 2^53. The check for an empty
    // set has to come first, because rbegin() of an empty set must not be read.
    const bool isNarrow = ids.empty() || *ids.rbegin() < kWide;
    const auto set = create<IFIDSet>(isNarrow && pick(2) ? CLSID_RecordNumberSet : CLSID_FIDSet);
    if (const auto numbers = query<IRecordNumberSet>(set)) check(numbers->Init(0, 10));
    for (const int64_t id : ids) check(set->Add(id));
    return set;
  }

  Ref<IQueryFilter> someFilter(const std::set<int64_t>& ids, Trees& expected) {
    const int32_t height = pick(30), x = pick(100);
    const int64_t id = pickId();
    // Each clause stands beside the same condition in C++; change both together. The clause with
    // OR fails if it is joined to the id restriction without brackets.
    const struct {
      std::string clause;
      Condition holds;
    } conditions[] = {
        {"", [](int64_t, const Tree&) { return true; }},
        {fmt::format("Height = {}", height), [=](int64_t, const Tree& tree) { return tree.height == height; }},
        {fmt::format("Height > {}", height), [=](int64_t, const Tree& tree) { return tree.height > height; }},
        {fmt::format("Height % 2 = {}", height % 2),
         [=](int64_t, const Tree& tree) { return tree.height % 2 == height % 2; }},
        {fmt::format("OBJECTID = {}", id), [=](int64_t own, const Tree&) { return own == id; }},
        {fmt::format("Trees.OBJECTID IN ({}, 5, 6)", id),
         [=](int64_t own, const Tree&) { return own == id || own == 5 || own == 6; }},
        {fmt::format("objectid < {} OR Height = {}", id, height),
         [=](int64_t own, const Tree& tree) { return own < id || tree.height == height; }},
        {fmt::format("rowid >= {}", id), [=](int64_t own, const Tree&) { return own >= id; }},
        {fmt::format("OBJECTID IN (SELECT rowid FROM Trees WHERE Height = {})", height),
         [=](int64_t, const Tree& tree) { return tree.height == height; }},
    };
    // The last two clauses, with rowid and with a subquery, are left out while editing. A new
    // clause that works on pending edits belongs before them, and then both numbers change.
    const auto& condition = conditions[pick(isEditing_ ? 7 : 9)];
    const std::u16string clause = toUtf16(condition.clause);
    const bool hasWindow = pick(2);
    Ref<IQueryFilter> filter = where(clause);
    if (hasWindow)
      filter = lying(vornSpatialRelIntersects, envelope(x, -1, x + 30, 1), clause.c_str(),
                     pick(2) ? vornSearchOrderSpatial : vornSearchOrderAttribute);
    // The window includes its edges: with x = 40, trees at 40 and 70 both match. Its range from -1
    // to 1 in y takes in the points, which lie at 0.
    for (const auto& [own, tree] : trees_)
      if (ids.contains(own) && condition.holds(own, tree) && (!hasWindow || (tree.x >= x && tree.x <= x + 30)))
        expected.emplace(own, tree);

    const auto definition = query<IQueryFilterDefinition3>(filter);
    isOrdered_ = pick(2);
    // The ObjectID settles equal heights, so the order is complete and a limit picks definite
    // rows.
    if (isOrdered_) check(definition->put_PostfixClause(BString(u"ORDER BY Height DESC, OBJECTID")));
    offset_ = pick(3) ? 0 : pick(4);
    // -1 means no limit, while 0 is a real limit that leaves no rows.
    limit_ = pick(3) ? -1 : pick(10);
    check(definition->SetOffsetAndLimit(offset_, limit_));
    return filter;
  }

  // Applies order, offset and limit to the matches. The map yields ascending ids, and the stable
  // sort keeps them so among equal heights, like the ORDER BY clause. Heights 5, 9, 5 for ids 1,
  // 2, 3 give 2, 1, 3; offset 1 and limit 1 then leave id 1.
  Oids cut(const Trees& expected) const {
    Oids ids;
    for (const auto& [id, tree] : expected) ids.push_back(id);
    if (isOrdered_) std::ranges::stable_sort(ids, std::greater(), [&](int64_t id) { return expected.at(id).height; });
    // The offset may exceed the number of matches, so it is cut to that number before erasing.
    ids.erase(ids.begin(), ids.begin() + std::min<ptrdiff_t>(offset_, std::ssize(ids)));
    if (limit_ >= 0 && limit_ < std::ssize(ids)) ids.resize(limit_);
    return ids;
  }
  // The edited rows follow the others, so their order and a limit only decide how many rows there are.
  void compare(const Ref<ICursor>& cursor, const Trees& expected) {
    const Oids found = oidsOf(cursor);
    if (!isEditing_) {
      EXPECT_EQ(found, cut(expected));
      return;
    }
    EXPECT_EQ(found.size(), cut(expected).size());
    // No row may appear twice, for example both as stored and as edited.
    EXPECT_EQ(std::set(found.begin(), found.end()).size(), found.size());
    for (const int64_t id : found) EXPECT_TRUE(expected.contains(id)) << id;
  }

  std::mt19937 random_;
  // Declared before the workspace, which is created in it; members are destroyed in reverse order,
  // so the folder also outlives the workspace.
  const Folder folder_;
  const Ref<IWorkspace> workspace_;
  const bool isEditing_;
  Ref<IWorkspaceEdit2> edit_;
  Ref<ITable> table_;
  Trees trees_;
  bool isOrdered_ = false;
  int32_t offset_ = 0, limit_ = -1;
};

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(SearchModelTest, ASearchAmongIdsFindsTheRowsThatTheModelFinds) {
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE(seed);
  const struct {
    const char* name;
    Guid kind;
    bool isEditing;
  } cases[] = {{"local", CLSID_LocalWorkspaceFactory, false},
               {"folder", CLSID_FolderWorkspaceFactory, false},
               {"folder with pending edits", CLSID_FolderWorkspaceFactory, true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    // The three cases start from the same seed, but each simulation has its own generator.
    SearchSimulation simulation(each.kind, each.isEditing, seed);
    // Stops at the first failure, since later steps would only repeat it. The failure counts for
    // the whole test, so the remaining cases take no steps either.
    for (int step = 0; step < 100 && !testing::Test::HasFailure(); ++step) {
      SCOPED_TRACE(step);
      simulation.step();
    }
  }
}

}  // namespace
}  // namespace vorn
