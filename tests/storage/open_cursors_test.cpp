// Cursors stay open while their workspace and another client make random changes to their table. The rows that they
// return are compared with a simple model of the table.
#include <algorithm>
#include <map>
#include <optional>
#include <random>
#include <set>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// These are positions in the field list that table_ is created with and in the subfields that
// open() names, so the order must be the same in all three places. "Extra" comes behind them and
// shifts none.
enum Field { kId, kShape, kTag, kText, kSize };
// Sizes run from 0 to 99. A size is also the X coordinate of the point in Shape.
constexpr int32_t kSizes = 100;

struct Thing {
  int64_t id;
  int32_t size;
};
using Things = std::map<int32_t, Thing>;  // keyed by a tag that is never reused

// Each event makes one change through the API, makes the same change to things_ and then calls
// noteAll(), which updates what each open walk may and must return. Walk events read a few rows
// and compare them with things_. An event that changes the model without noteAll() would leave the
// walks with outdated expectations.
class Simulation {
 public:
  // A folder workspace is edited all the time.
  Simulation(unsigned seed, const Guid& kind)
      : random_(seed), workspace_(newWorkspace(folder_.file(), kind)), isEdited_(kind == CLSID_FolderWorkspaceFactory) {
    if (isEdited_) vorn::check(query<IWorkspaceEdit>(workspace_)->StartEditing());
    for (int i = 0; i < 20; ++i) insertThing();
  }

  void step() {
    // An event is as likely as it is often listed: of 20 entries, 8 are walk and 3 are open, which
    // makes 40% and 15%.
    constexpr void (Simulation::*kEvents[])() = {
        &Simulation::open,       &Simulation::open,        &Simulation::open,         &Simulation::insertThing,
        &Simulation::storeNew,   &Simulation::changeThing, &Simulation::changeThing,  &Simulation::deleteThing,
        &Simulation::deleteSome, &Simulation::transact,    &Simulation::changeFields, &Simulation::changeOtherTable,
        &Simulation::walk,       &Simulation::walk,        &Simulation::walk,         &Simulation::walk,
        &Simulation::walk,       &Simulation::walk,        &Simulation::walk,         &Simulation::walk};
    (this->*kEvents[pick(std::size(kEvents))])();
  }

 private:
  // The tags in sure are also in possible, as both start equal, sure only shrinks and possible
  // only grows. When the walk ends, seen must contain all of sure and nothing outside possible.
  struct Walk {
    Ref<ICursor> cursor;
    // low matches, high does not.
    int32_t low, high;  // the range of sizes that the filter matches
    bool writes;
    bool hasExtra = false;            // reads the field "Extra", which is added and deleted
    bool mayBeInvalid = false;        // "Extra" was deleted, which may invalidate the cursor
    bool inTransaction = false;       // opened in the transaction that is still open
    std::set<int32_t> sure = {};      // tags that have matched the whole time
    std::set<int32_t> possible = {};  // tags that have matched at some time
    std::set<int32_t> seen = {};
  };

  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }

  // Returns the table of the client that makes the next change. The other one can write only if this one does not.
  const Ref<ITable>& anyClient() {
    // An edit session or an open transaction rules out elsewhere_. Otherwise it is chosen half of
    // the time, after the rows that inserting_ may still hold back have been written.
    if (isEdited_ || before_ || pick(2)) return table_;
    EXPECT_GE(inserting_->Flush(), S_OK) << lastError();
    return elsewhere_;
  }

  // Call this after things_ and hasExtra_ have been brought up to date, since both steps compare
  // against them.
  void noteAll() {
    for (Walk& walk : walks_) note(walk);
    noticeChange();
  }
  // Any call must see the latest change, whoever has made it.
  void noticeChange() {
    // Only one check runs, so that each of them is sometimes the first call after a change. If all
    // ran in turn, the first could hide that the others do not notice a change themselves.
    switch (pick(3)) {
      case 0:
        EXPECT_EQ(count(table_), std::ssize(things_));
        break;
      case 1:
        EXPECT_EQ(ask(*fieldsOf(table_), &IFields::get_FieldCount), kSize + 1 + hasExtra_);
        break;
      case 2:
        // anyThing() needs a row to choose from, so another check is drawn until it is one of the
        // two that work on an empty table.
        if (things_.empty()) return noticeChange();
        const Thing& thing = anyThing()->second;
        EXPECT_EQ(valueOf(getRow(table_, thing.id), kSize).lVal, thing.size);
    }
  }
  // A row that leaves the range drops out of sure for good but stays in possible. With the range 0
  // to 20, a size that goes from 10 to 50 and back to 10 makes the row optional: the cursor may
  // return it or not.
  void note(Walk& walk) {
    std::set<int32_t> now;
    for (const auto& [tag, thing] : things_)
      if (thing.size >= walk.low && thing.size < walk.high) now.insert(tag);
    std::erase_if(walk.sure, [&](int32_t tag) { return !now.contains(tag); });
    walk.possible.insert(now.begin(), now.end());
    // This stays set when "Extra" is added again, because the new field is not the one that the
    // cursor was opened with.
    walk.mayBeInvalid |= walk.hasExtra && !hasExtra_;
  }

  void open() {
    // At most nine walks are open at a time: with nine, one is dropped unfinished before the new
    // one is added.
    if (walks_.size() > 8) walks_.erase(walks_.begin() + pick(walks_.size()));
    Walk walk{.cursor = {}, .low = 0, .high = kSizes, .writes = pick(3) == 0};
    auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    if (pick(3)) {
      walk.low = pick(kSizes);
      // The range holds at least one size and ends at 100 at most. For low = 97, pick(3) gives 0
      // to 2 and high becomes 98 to 100.
      walk.high = walk.low + 1 + pick(kSizes - walk.low);
      filter = pick(2) ? bySize(walk.low, walk.high) : byPlace(walk.low, walk.high);
    }
    if (pick(2)) {
      EXPECT_EQ(filter->put_SubFields(BString(u"OBJECTID, Shape, Tag, Text, Size")), S_OK);
    } else {
      // Without a list of subfields the cursor reads the fields that exist now, so it depends on
      // "Extra" only if that is there at this moment.
      walk.hasExtra = hasExtra_;
    }
    const VARIANT_BOOL recycling = flag(pick(2));
    const bool isSilent = !isEdited_ && pick(2);  // writes directly, as edit sessions do, and not through IRow::Store
    EXPECT_EQ(!walk.writes ? table_->Search(filter.get(), recycling, walk.cursor.out())
              : isSilent   ? stored_->UpdateSearch(filter.get(), recycling, walk.cursor.out())
                           : table_->Update(filter.get(), recycling, walk.cursor.out()),
              S_OK)
        << lastError();
    walk.inTransaction = before_.has_value();
    // At first sure is empty and possible receives the rows that match now. The copy below makes
    // both equal. Copying before note() would leave sure empty, and no missing row would be found.
    note(walk);
    walk.sure = walk.possible;
    walks_.push_back(std::move(walk));
  }
  Ref<IQueryFilter> bySize(int32_t low, int32_t high) {
    auto filter = where(u"Size >= " + number(low) + u" AND Size < " + number(high));
    // In descending order, a row whose size shrinks moves towards the end and could come up a
    // second time, which check() reports.
    const char16_t* order = pick(2) ? u"ORDER BY Size DESC" : u"";
    EXPECT_EQ(query<IQueryFilterDefinition>(filter)->put_PostfixClause(BString(order)), S_OK);
    return filter;
  }
  Ref<IQueryFilter> byPlace(int32_t low, int32_t high) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    // The points lie at (size, 0). For low = 3 and high = 5 the envelope spans 2.5 to 4.5 and
    // matches 3 and 4, just as bySize() does. The halves keep the points off its border.
    EXPECT_EQ(filter->putref_Geometry(envelope(low - 0.5, -1, high - 0.5, 1).get()), S_OK);
    EXPECT_EQ(filter->put_SpatialRel(vornSpatialRelIntersects), S_OK);
    return filter;
  }

  void walk() {
    if (walks_.empty()) return;
    const int32_t at = pick(walks_.size());
    // The reference stays valid during the loop, since write() changes the walks in place and the
    // only erase is followed by a return.
    Walk& walk = walks_[at];
    // Reads one to four rows and leaves the cursor where it is, so that other events happen
    // between two reads of a walk.
    for (int i = pick(4); i >= 0; --i) {
      Ref<IRow> row;
      const HRESULT result = walk.cursor->NextRow(row.out());
      if (result == S_OK) {
        check(walk, row);
        if (walk.writes && pick(2)) write(walk, row);
        continue;
      }
      EXPECT_FALSE(row);
      if (result == S_FALSE) {
        // Both sets are sorted, as std::ranges::includes requires. Rows that are only in possible
        // may be absent.
        EXPECT_TRUE(std::ranges::includes(walk.seen, walk.sure)) << "rows were left out";
      } else {
        EXPECT_EQ(result, error::CursorInvalidated) << lastError();
        EXPECT_TRUE(walk.mayBeInvalid) << lastError();
      }
      // The end and the invalidation are both final: a further call must give the same result.
      EXPECT_EQ(walk.cursor->NextRow(row.out()), result);
      walks_.erase(walks_.begin() + at);
      return;
    }
  }

  // A row must show the state of the table at the time of the read, not at the time when the
  // cursor was opened.
  void check(Walk& walk, const Ref<IRow>& row) {
    const int32_t tag = valueOf(row, kTag).lVal;
    const auto found = things_.find(tag);
    ASSERT_NE(found, things_.end()) << tag << " was deleted";
    EXPECT_TRUE(walk.possible.contains(tag)) << tag << " never matched";
    EXPECT_TRUE(walk.seen.insert(tag).second) << tag << " was returned twice";
    EXPECT_EQ(oidOf(row), found->second.id);
    EXPECT_EQ(valueOf(row, kSize).lVal, found->second.size);
    EXPECT_EQ(view(valueOf(row, kText).bstrVal), textOf(tag));
    // The shape must agree with the size, so a row that mixes old and new values is found.
    EXPECT_EQ(pointsOf(query<IGeometry>(valueOf(row, kShape).punkVal))[0].X, found->second.size);
  }

  void write(Walk& walk, const Ref<IRow>& row) {
    const int32_t tag = valueOf(row, kTag).lVal;
    if (pick(2)) {
      EXPECT_EQ(walk.cursor->DeleteRow(), S_OK) << lastError();
      things_.erase(tag);
    } else {
      // The new size may lie outside the filter of this walk or inside that of another one.
      // noteAll() sorts that out.
      setSize(row, things_[tag].size = pick(kSizes));
      EXPECT_EQ(walk.cursor->UpdateRow(row.get()), S_OK) << lastError();
    }
    noteAll();
  }

  static std::u16string number(int32_t value) {
    const std::string text = std::to_string(value);
    return {text.begin(), text.end()};
  }
  // The text follows from the tag, so the model need not store it. Tag 27 gives 27 times "b", and
  // tag 40 gives an empty text.
  static std::u16string textOf(int32_t tag) { return std::u16string(tag % 40, u'a' + tag % 26); }
  // Changes size and shape together, which keeps bySize() and byPlace() equivalent. The caller
  // still has to store the row.
  static void setSize(const Ref<IRow>& row, int32_t size) {
    const Variant value(size), place(point(size, 0));
    EXPECT_EQ(row->put_Value(kSize, &value), S_OK) << lastError();
    EXPECT_EQ(row->put_Value(kShape, &place), S_OK) << lastError();
  }

  void insertThing() {
    // transact() does not roll lastTag_ back, so a tag from an aborted transaction is not given to
    // another row.
    const int32_t size = pick(kSizes), tag = ++lastTag_;
    const auto buffer = newBuffer(table_, {{}, point(size, 0), tag, textOf(tag), size});
    Variant id;
    // A row that inserting_ still holds back counts as inserted at once: the model includes it,
    // and reads through table_ must do so too.
    const auto cursor = pick(2) ? inserting_ : openInsert(anyClient(), false);
    EXPECT_EQ(cursor->InsertRow(buffer.get(), id.out()), S_OK) << lastError();
    things_[tag] = {id.lVal, size};
    noteAll();
  }
  void storeNew() {
    Ref<IRow> row;
    EXPECT_EQ(anyClient()->CreateRow(row.out()), S_OK) << lastError();
    const int32_t size = pick(kSizes), tag = ++lastTag_;
    const Variant number(tag), text(textOf(tag));
    EXPECT_EQ(row->put_Value(kTag, &number), S_OK);
    EXPECT_EQ(row->put_Value(kText, &text), S_OK);
    setSize(row, size);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    // The object ID is read after Store().
    things_[tag] = {oidOf(row), size};
    noteAll();
  }

  // things_ must not be empty, or pick() would divide by zero.
  Things::iterator anyThing() { return std::next(things_.begin(), pick(things_.size())); }
  void changeThing() {
    if (things_.empty()) return;
    Thing& thing = anyThing()->second;
    Ref<IRow> row;
    EXPECT_EQ(anyClient()->GetRow(thing.id, row.out()), S_OK) << lastError();
    setSize(row, thing.size = pick(kSizes));
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    noteAll();
  }
  void deleteThing() {
    if (things_.empty()) return;
    const auto thing = anyThing();
    Ref<IRow> row;
    EXPECT_EQ(anyClient()->GetRow(thing->second.id, row.out()), S_OK) << lastError();
    EXPECT_EQ(row->Delete(), S_OK) << lastError();
    things_.erase(thing);
    noteAll();
  }
  void deleteSome() {
    // It may be that no row has this size. The deletion must succeed then, too.
    const int32_t size = pick(kSizes);
    const std::u16string clause = u"Size = " + number(size);
    if (isEdited_ || pick(2))  // SQL does not reach the edits
      EXPECT_EQ(anyClient()->DeleteSearchedRows(where(clause).get()), S_OK) << lastError();
    else
      EXPECT_EQ(workspace_->ExecuteSQL(BString(u"DELETE FROM Things WHERE " + clause)), S_OK) << lastError();
    std::erase_if(things_, [&](const auto& entry) { return entry.second.size == size; });
    noteAll();
  }

  void transact() {
    const auto transactions = query<ITransactions>(workspace_);
    if (!before_) {
      EXPECT_EQ(transactions->StartTransaction(), S_OK) << lastError();
      // The copy includes hasExtra_, because an abort also takes back added and deleted fields.
      before_ = {things_, hasExtra_};
    } else if (pick(3) == 0) {
      // An open transaction is committed in one of three cases and aborted in the others.
      EXPECT_EQ(transactions->CommitTransaction(), S_OK) << lastError();
      before_.reset();
    } else {
      EXPECT_EQ(transactions->AbortTransaction(), S_OK) << lastError();
      std::tie(things_, hasExtra_) = *before_;
      before_.reset();
      // In an edit session, these may leave out the rows whose edits were rolled back.
      if (isEdited_) std::erase_if(walks_, [](const Walk& walk) { return walk.inTransaction; });
    }
    // Once the transaction has ended, the remaining walks count as opened outside it. A start
    // changes nothing here, as the flag of earlier walks is already false.
    for (Walk& walk : walks_) walk.inTransaction &= before_.has_value();
    noteAll();
  }

  void changeFields() {
    if (isEdited_) return;
    // The field to delete is taken from table_ even if elsewhere_ deletes it.
    const Ref<ITable>& table = anyClient();
    if (hasExtra_)
      EXPECT_EQ(table->DeleteField(fieldOf(table_, u"Extra").get()), S_OK) << lastError();
    else
      EXPECT_EQ(table->AddField(newField(u"Extra", vornFieldTypeDouble).get()), S_OK) << lastError();
    hasExtra_ = !hasExtra_;
    noteAll();
  }
  // Changes the schema of the database but not of Things. mayBeInvalid is not set for it, so a
  // cursor that became invalid here would fail the test. The table is deleted again, which frees
  // its name for the next time.
  void changeOtherTable() {
    const auto other = newTable(workspace_, u"Other", newFields({newField(u"ID", vornFieldTypeOID)}));
    insert(other, {});
    EXPECT_EQ(query<IDataset>(other)->Delete(), S_OK) << lastError();
  }

  std::mt19937 random_;
  const Folder folder_;
  const Ref<IWorkspace> workspace_;
  const bool isEdited_;
  // The members are initialized in the order of their declaration: the table needs workspace_, and
  // elsewhere_ can open it only after it was created.
  const Ref<ITable> table_ = query<ITable>(
      newFeatureClass(workspace_, u"Things",
                      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"Tag", vornFieldTypeInteger), newField(u"Text", vornFieldTypeString),
                                 newField(u"Size", vornFieldTypeInteger)})));
  const Ref<ITable> elsewhere_ = openTable(openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory), u"Things");
  const Ref<IStoredClassImpl> stored_ = query<IStoredClassImpl>(table_);
  const Ref<ICursor> inserting_ = openInsert(table_);
  Things things_;
  int32_t lastTag_ = 0;
  bool hasExtra_ = false;
  std::optional<std::pair<Things, bool>> before_;  // the model at the start of the open transaction
  std::vector<Walk> walks_;
};

// Run with --gtest_shuffle --gtest_repeat=100 to try many seeds.
TEST(OpenCursorsTest, MatchTheModelUnderRandomChanges) {
  constexpr Guid kRuns[] = {CLSID_LocalWorkspaceFactory, CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory};
  constexpr int kEvents = 300;
  for (size_t i = 0; i < std::size(kRuns); ++i) {
    // Runs of successive seeds do not overlap: seed 5 gives 15, 16 and 17, and seed 6 starts at
    // 18. The trace names the number that repeats a failed run.
    const int seed = testing::UnitTest::GetInstance()->random_seed() * int{std::size(kRuns)} + static_cast<int>(i);
    SCOPED_TRACE(seed);
    Simulation simulation(seed, kRuns[i]);
    // After a failure, the model and the table may differ, and further steps would only report
    // consequences.
    for (int event = 0; event < kEvents && !HasFailure(); ++event) simulation.step();
  }
}

}  // namespace
}  // namespace vorn
