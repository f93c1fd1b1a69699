// What happens to related rows when a row is deleted.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <list>
#include <map>
#include <random>

#include <vorn/selections.h>

#include "platform/values/variant.h"
#include "relationship_objects/related.h"
#include "storage/listeners.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Null gives an empty string.
std::string keyText(const Variant& value) {
  // Null and an empty text look the same here, which suits the model below: it treats both as no
  // key. Anything else must be a whole number.
  if (value.vt == VT_BSTR) return toUtf8(view(value.bstrVal));
  return value.isNull() ? "" : std::to_string(wholeNumberOf(value).value());
}

using Values = std::vector<std::string>;
Values valuesOf(const Ref<IRow>& row) {
  // One text per field in field order, so the column constants can be used as indexes into the
  // result.
  Values values(ask(*ask(*row, &IRow::get_Fields), &IFields::get_FieldCount));
  for (size_t i = 0; i < values.size(); ++i) values[i] = keyText(valueOf(row, static_cast<int32_t>(i)));
  return values;
}

// Records the events of a table for as long as it exists.
struct Events {
  // Insertions are ignored, a minus goes to the deleted rows, and other events count as changes.
  // The callback keeps this pointer and the sink a reference to a member, so an Events object must
  // stay where it was built.
  explicit Events(const Ref<ITable>& table)
      : rows(table,
             [this](char event, IObject& row) {
               if (event != '+') (event == '-' ? deleted : changed).insert(valuesOf(Ref<IRow>(&row)));
             }),
        ids(table, make<IdSink, IRowDeletionEvents>(deletedIds)) {}

  struct IdSink final : Implements<IdSink, IRowDeletionEvents> {
    static constexpr ClassInfo about{};
    explicit IdSink(std::multiset<int64_t>& all) : all(all) {}
    HRESULT OnRowsDeleted(int64_t count, const int64_t* ids) noexcept override {
      all.insert(ids, ids + count);
      return S_OK;
    }
    std::multiset<int64_t>& all;
  };

  // The sets are declared before the listeners that fill them, so they are constructed first and
  // destroyed last. Being multisets, they also reveal an event that fires twice.
  std::multiset<Values> deleted, changed;
  std::multiset<int64_t> deletedIds;
  const RowListener rows;
  const Subscription ids;
};

// --- Every way of deleting -------------------------------------------------------------------------

Ref<ISet> setInOrder(const Ref<ITable>& table, const Oids& ids) {
  std::vector<Ref<IRow>> rows;
  for (const int64_t id : ids) rows.push_back(getRow(table, id));
  return setOf(rows);
}
// For the ways that delete one row at a time. Skips the rows that an earlier deletion cascaded to.
template <class Delete>
void deleteEach(const Ref<ITable>& table, const Oids& ids, Delete&& remove) {
  for (const int64_t id : ids)
    if (count(table, among({id}))) check(remove(getRow(table, id)));
}
template <class I, class Open>
void deleteByCursor(const Ref<I>& source, Open open, const Ref<IQueryFilter>& filter) {
  // The method that opens the cursor is passed as a member pointer, since tables and selections
  // have different ones with the same parameters. Rows that a cascade removes during the loop must
  // not be returned by the cursor afterwards.
  Ref<ICursor> cursor;
  check((*source.*open)(filter.get(), VARIANT_TRUE, cursor.out()));
  while (next(cursor)) check(cursor->DeleteRow());
}
Ref<ISelectionSet> select(const Ref<ITable>& table, const Oids& ids, vornSelectionType type) {
  Ref<ISelectionSet> selection;
  check(table->Select(among(ids).get(), type, vornSelectionOptionAll, nullptr, selection.out()));
  return selection;
}

using Table = const Ref<ITable>&;
// Each entry deletes the given rows of a table in its own way, and the flags tell the tests what
// to expect. With takesAll the identifiers are ignored, so the caller has to list every row for
// its expectations to hold.
const struct Way {
  const char* name;
  void (*remove)(Table, const Oids&);
  bool isOneCall = false;
  bool isSilent = false;  // fires no deletion events for the given rows
  bool takesAll = false;
} kWays[] = {
    {"DeleteSet", [](Table t, const Oids& ids) { check(query<ITableWrite>(t)->DeleteSet(setInOrder(t, ids).get())); },
     true},
    {"DeleteRowSet",
     [](Table t, const Oids& ids) {
       // The call is made on the first of the rows, so the list must not be empty.
       check(query<IRowEdit>(getRow(t, ids[0]))->DeleteRowSet(setInOrder(t, ids).get()));
     },
     true},
    {"DeleteSearchedRows", [](Table t, const Oids& ids) { check(t->DeleteSearchedRows(among(ids).get())); }, true},
    {"DeleteAllRows", [](Table t, const Oids&) { check(query<ITableWrite2>(t)->DeleteAllRows()); }, true, false, true},
    {"Delete",
     [](Table t, const Oids& ids) { deleteEach(t, ids, [](const Ref<IRow>& row) { return row->Delete(); }); }},
    {"DeleteFromTable",
     [](Table t, const Oids& ids) {
       deleteEach(t, ids, [](const Ref<IRow>& row) { return query<IRowImpl>(row)->DeleteFromTable(); });
     }},
    {"update cursor", [](Table t, const Oids& ids) { deleteByCursor(t, &ITable::Update, among(ids)); }},
    {"selection's cursor",
     [](Table t, const Oids& ids) {
       deleteByCursor(query<ISelectionSet2>(select(t, ids, vornSelectionTypeIDs)), &ISelectionSet2::Update, {});
     }},
    {"raw cursor",
     [](Table t, const Oids& ids) {
       deleteByCursor(query<IStoredClassImpl>(t), &IStoredClassImpl::UpdateSearch, among(ids));
     },
     false, true},
    {"selection's raw cursor",
     [](Table t, const Oids& ids) {
       deleteByCursor(query<ISelectionSetImpl2>(select(t, ids, vornSelectionTypeIDs)),
                      &ISelectionSetImpl2::UpdateInternal, {});
     },
     false, true},
};

// Three classes with every kind of relationship, shared keys, self-relations and cycles, beside a plain model.
class CascadeModelTest : public RelatedTest, public testing::WithParamInterface<Guid> {
 protected:
  // These values index the table list, the contents and the dependencies alike. The link tables
  // come after C, so a comparison with C separates them from the classes.
  enum { A, B, C, LinksBC, LinksCC, LinksAC };
  // Column positions in a link table, where column 0 holds the link's own identifier.
  enum { kFrom = 1, kTo = 2 };
  using Contents = std::vector<std::map<int64_t, Values>>;

  // A row of the holder table depends on a row of the other table when its held column equals that
  // row's key column. Once no such row is left, the holder is deleted or its column is emptied.
  struct Dependency {
    int table, key, holder, held;
    bool clears;  // otherwise the holder is deleted
  };
  // Has to mirror the relationships made in the constructor. LinksAC appears in both roles: its
  // links go with their A or C row, and a C row goes when the last link leading to it has gone.
  // The columns that are cleared are not key columns of any entry, so clearing orphans nothing
  // further.
  static constexpr Dependency kDependencies[] = {
      {A, kCode, B, kRef},        {B, kId, B, kParent},     {B, kId, A, kParent},     {A, kId, B, kFriend, true},
      {C, kCode, C, kRef, true},  {B, kId, LinksBC, kFrom}, {C, kCode, LinksBC, kTo}, {C, kId, LinksCC, kFrom},
      {C, kId, LinksCC, kTo},     {A, kId, LinksAC, kFrom}, {C, kId, LinksAC, kTo},   {LinksAC, kTo, C, kId},
      {B, kId, C, kFriend, true},
  };

  // The tables are listed in the order of the enumeration, and the link tables must be appended in
  // that order as well.
  CascadeModelTest() : RelatedTest(GetParam()), tables{table(u"A"), table(u"B"), table(u"C")} {
    const auto a = tables[A], b = tables[B], c = tables[C];
    relate(u"AB", a, b, {u"Code", u"Ref", true});
    relate(u"BB", b, b, {.isComposite = true});
    relate(u"BA", b, a, {.isComposite = true});
    relate(u"Friends", a, b, {.foreignKey = u"Friend"});
    relate(u"CC", c, c, {u"Code", u"Ref"});
    relate(u"BC", b, c, {.foreignKey = u"Friend"});
    // A relationship class with a destination key is itself a table of links. This one refers to C
    // by Code and the other two by OBJECTID, which decides what refill writes into the second link
    // column.
    tables.push_back(query<ITable>(relate(u"LinksBC", b, c, {.destinationKey = u"Code"})));
    tables.push_back(query<ITable>(relate(u"LinksCC", c, c, {.destinationKey = u"OBJECTID"})));
    tables.push_back(query<ITable>(relate(u"LinksAC", a, c, {.isComposite = true, .destinationKey = u"OBJECTID"})));
  }

  void refill() {
    // Keys are drawn from the same 1 to 8 as the row identifiers, so that shared keys and cycles
    // come up often. The choice of rows in the test relies on 8 being the last identifier.
    constexpr int kRows = 8;
    const auto id = [&] { return std::to_string(1 + random() % kRows); };
    // Includes pairs that differ only in case or in a leading zero, and a quote doubled for SQL.
    // The model compares texts exactly, so a row with the code 'A' does not own a key 'a', nor
    // does '1' own '01'.
    const auto code = [&] { return std::array{"'a'", "'A'", "'b'", "'c'", "'it''s'", "'1'", "'01'"}[random() % 7]; };
    const auto orNull = [&](std::string value) { return random() % 3 ? value : "NULL"; };
    check(query<ITransactions>(workspace)->StartTransaction());
    for (size_t t = 0; t < tables.size(); ++t) {
      const std::u16string name = ask(*query<IDataset>(tables[t]), &IDataset::get_Name).str();
      std::string rows;
      for (int i = 1; i <= kRows; ++i)
        rows +=
            t <= C ? fmt::format(",({}, {}, {}, {}, {})", i, orNull(code()), orNull(code()), orNull(id()), orNull(id()))
                   : fmt::format(",({}, {}, {})", i, id(), t == LinksBC ? code() : id());
      execute(u"DELETE FROM " + name);
      // Each row's text begins with a comma, and the first one is cut off here.
      execute(u"INSERT INTO " + name + u" VALUES " + toUtf16(rows.substr(1)));
    }
    check(query<ITransactions>(workspace)->CommitTransaction());
  }

  Contents contents() const {
    Contents all(tables.size());
    for (size_t t = 0; t < tables.size(); ++t)
      for (const auto cursor = search(tables[t]); const auto row = next(cursor);) all[t][oidOf(row)] = valuesOf(row);
    return all;
  }

  // A row is an orphan if its key had an owner before and has none now.
  static Contents modelAfter(const Contents& before, int table, const Oids& ids) {
    // Works on plain maps with no use of the database, so that the result is an independent
    // expectation. The original contents stay at hand, because a key that had no owner to begin
    // with must be left alone.
    Contents now = before;
    for (const int64_t id : ids) now[table].erase(id);
    const auto isOrphan = [&](const Dependency& on, const Values& row) {
      // Any row with the same key value counts as an owner. If two A rows have the code 'a' and
      // one is deleted, the B rows that refer to 'a' stay.
      const auto owns = [&](const auto& owner) { return owner.second[on.key] == row[on.held]; };
      return !row[on.held].empty() && std::ranges::any_of(before[on.table], owns) &&
             std::ranges::none_of(now[on.table], owns);
    };
    // Repeats until a pass changes nothing. The exchange stores the current state and returns the
    // one before, so the two are equal only after an idle pass. The first pass runs because the
    // last state starts empty.
    for (Contents last; std::exchange(last, now) != now;)
      for (const Dependency& on : kDependencies)
        for (const auto& [id, row] : last[on.holder]) {
          // The loop walks the stored state while the current one is changed, so erasing does not
          // disturb it. The second condition skips rows already erased in this pass, which the
          // clearing below would otherwise insert again.
          if (!isOrphan(on, row) || !now[on.holder].contains(id)) continue;
          if (!on.clears)
            now[on.holder].erase(id);
          else
            now[on.holder][id][on.held].clear();
        }
    return now;
  }

  std::vector<Ref<ITable>> tables;
  // The fixed seed gives the same sequence of random numbers in every run.
  std::mt19937 random{13};
};

INSTANTIATE_TEST_SUITE_P(, CascadeModelTest,
                         testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory));

// In a folder workspace, the rounds that end with an undo go through edit sessions.
TEST_P(CascadeModelTest, EveryWayOfDeletingLeavesNoOrphanAndCanBeTakenBack) {
  const auto transactions = query<ITransactions>(workspace);
  const auto edit = query<IWorkspaceEdit>(workspace);
  enum { Commit, Abort, Undo };
  std::vector<int> cascadedInto(tables.size());
  // Nine rounds cover each root class with each ending, and the other nine repeat them without
  // listeners. Round 14, for example, has root 14 % 3 = 2, which is C, and ending 14 / 3 % 3 = 1,
  // which is Abort, and does not listen.
  for (int round = 0; round < 18; ++round)
    for (const Way& way : kWays) {
      SCOPED_TRACE(fmt::format("round {}, {}", round, way.name));
      const int root = round % 3, ending = round / 3 % 3;
      const bool isInFolder = GetParam() == CLSID_FolderWorkspaceFactory;
      // Leaves out both selection ways in a folder workspace, as well as the raw cursor in rounds
      // that end with an undo.
      if (isInFolder && (strstr(way.name, "selection") || (way.isSilent && ending == Undo))) continue;
      const bool listens = round < 9;
      refill();
      const Contents before = contents();
      Oids ids;
      // Takes about a quarter of the rows. If none was chosen by the time the last row, 8, is
      // reached, that one is taken, because DeleteRowSet needs a first row.
      for (const auto& [id, row] : before[root])
        if (way.takesAll || random() % 4 == 0 || (id == 8 && ids.empty())) ids.push_back(id);
      const Contents expected = modelAfter(before, root, ids);

      // A list, because its elements do not move when more are added and the listeners point back
      // to them. They are attached after the refill, whose changes must not be counted.
      std::list<Events> events;
      for (size_t t = 0; listens && t < tables.size(); ++t) events.emplace_back(tables[t]);
      if (ending == Abort) check(transactions->StartTransaction());
      if (ending == Undo) check(edit->StartEditing()), check(edit->StartEditOperation());
      way.remove(tables[root], ids);
      ASSERT_EQ(contents(), expected);

      // The events are compared before the abort or undo below, so whatever those may fire is not
      // mistaken for events of the deletion.
      int t = 0;
      for (const Events& fired : events) {
        std::multiset<int64_t> deletedIds;
        std::multiset<Values> deleted, changed;
        for (const auto& [id, row] : before[t]) {
          const auto after = expected[t].find(id);
          // Identifiers are expected for links too. A deleted row is expected with its old values,
          // a changed one with its new values.
          if (after == expected[t].end()) deletedIds.insert(id);
          if (after == expected[t].end() && t <= C) deleted.insert(row);  // link rows fire no object events
          if (after != expected[t].end() && after->second != row) changed.insert(after->second);
        }
        // Adds one for each deletion that reached a table other than the root.
        if (t != root) cascadedInto[t] += !deletedIds.empty();
        // A silent way reports nothing for the rows it was given, so the root's identifiers cannot
        // be compared.
        if (t != root || !way.isSilent) {
          EXPECT_EQ(fired.deletedIds, deletedIds) << t;
        }
        if (way.isOneCall) {  // otherwise a row may be changed by one call and deleted by the next
          EXPECT_EQ(fired.deleted, deleted) << t;
          EXPECT_EQ(fired.changed, changed) << t;
        }
        ++t;
      }

      if (ending == Abort) check(transactions->AbortTransaction());
      if (ending == Undo) check(edit->StopEditOperation()), check(edit->UndoEditOperation());
      // A deletion without a transaction stays in effect, while after an abort or undo all tables
      // must be as they were, cascaded rows and cleared keys included.
      ASSERT_EQ(contents(), ending == Commit ? expected : before);
      if (ending == Undo) check(edit->StopEditing(VARIANT_TRUE));
    }
  // Guards against data so sparse that the comparisons would prove nothing: cascades must have
  // reached each table more than five times.
  EXPECT_THAT(cascadedInto, testing::Each(testing::Gt(5)));
}

// --- Single cases ----------------------------------------------------------------------------------

class CascadeTest : public RelatedTest {
 protected:
  const Ref<ITable> parks = table(u"Parks"), trees = table(u"Trees");
};

TEST_F(CascadeTest, AKeyThatCannotBeClearedRefusesTheWholeDeletion) {
  const auto owner = newField(u"Owner", vornFieldTypeInteger);
  // Deleting a tree would have to empty this column in its permits, which the field does not
  // allow.
  check(owner->put_IsNullable(VARIANT_FALSE));
  const auto permits = table(u"Permits", owner);
  relate(u"ParkTrees", parks, trees, {.isComposite = true});
  relate(u"TreePermits", trees, permits, {.foreignKey = u"Owner"});
  const int32_t park = add(parks);
  // The permit names the park as its parent and the tree as its owner. Deleting the park therefore
  // reaches the tree and then fails at the permit, and the parent comes into play only with the
  // last relationship of the test.
  insert(permits, {{}, {}, {}, park, {}, add(trees, park)});

  const auto transactions = query<ITransactions>(workspace);
  for (const bool inTransaction : {false, true}) {
    if (inTransaction) check(transactions->StartTransaction());
    // A tree of no park, added before the failing calls. In the second pass it belongs to the open
    // transaction, so it shows that a refused deletion takes back its own changes but not the
    // caller's earlier ones.
    const int32_t earlier = add(trees);
    for (const Way& way : kWays) {
      SCOPED_TRACE(way.name);
      Events events(trees);
      const HRESULT result = guard([&] { way.remove(parks, {park}); });
      // The ways that go through a selection may report a general failure instead of the specific
      // error.
      EXPECT_TRUE(result == error::FieldNotNullable || (result == E_FAIL && strstr(way.name, "selection"))) << result;
      EXPECT_EQ(count(parks), 1);
      EXPECT_THAT(oidsOf(search(trees)), ElementsAre(1, earlier));
      // The refusal must come before any event is fired, as listeners would otherwise hear of
      // deletions that did not happen.
      EXPECT_THAT(events.deletedIds, IsEmpty());
    }
    // Leaves one tree, so that the second pass starts from the same rows as the first.
    check(getRow(trees, earlier)->Delete());
    if (inTransaction) check(transactions->CommitTransaction());
  }
  EXPECT_EQ(getRow(parks, park)->Delete(), error::FieldNotNullable);
  EXPECT_THAT(lastError(), testing::HasSubstr("Permits.Owner"));

  // The key is no obstacle once its row is deleted too.
  relate(u"ParkPermits", parks, permits, {.isComposite = true});
  // The permit is now deleted as a part of the park, so its owner no longer has to be emptied.
  EXPECT_EQ(getRow(parks, park)->Delete(), S_OK) << lastError();
  EXPECT_EQ(count(trees) + count(permits), 0);
}

TEST_F(CascadeTest, ADeepCycleNeedsNoStack) {
  relate(u"Offshoots", trees, trees, {.isComposite = true});
  // Tree i gets the parent i % 20000 + 1, so tree 1 hangs on 2 and tree 20000 on 1, which closes
  // the circle.
  execute(
      u"INSERT INTO Trees (OBJECTID, Parent) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
      u"WHERE i < 20000) SELECT i, i % 20000 + 1 FROM n");
  const int32_t unrelated = add(trees);
  // Takes tree 6 with it, then 5, and so on round to 8. That is one level per row, far too deep
  // for a method that calls itself for each level.
  EXPECT_EQ(getRow(trees, 7)->Delete(), S_OK) << lastError();
  EXPECT_THAT(oidsOf(search(trees)), ElementsAre(unrelated));
}

TEST_F(CascadeTest, DeletingALinkDeletesNeitherEnd) {
  const auto links = relate(u"ParkTrees", parks, trees, {.isComposite = true, .destinationKey = u"OBJECTID"});
  check(links->CreateRelationship(objectAt(parks, add(parks)).get(), objectAt(trees, add(trees)).get(), nullptr));
  // The relationship is composite, but only the deletion of an origin may take the destination
  // along, not the deletion of the link between them.
  check(getRow(query<ITable>(links), 1)->Delete());
  EXPECT_EQ(count(parks) + count(trees), 2);
}

TEST_F(CascadeTest, ASetMayHoldAnOriginWithItsParts) {
  relate(u"ParkTrees", parks, trees, {.isComposite = true});
  const auto links = query<ITable>(relate(u"Visits", parks, trees, {.destinationKey = u"OBJECTID"}));
  const int32_t kept = add(parks), gone = add(parks);
  // Braces evaluate their elements from left to right, so the tree of the doomed park gets
  // identifier 1 and the tree of the kept park gets 2.
  const std::array rows{getRow(parks, gone), getRow(trees, add(trees, gone)), getRow(trees, add(trees, kept)),
                        getRow(links, insert(links, {{}, gone, 1}))};
  const auto set = setOf(rows);

  // The first tree has the ObjectID of the park that is kept.
  const auto parkAndTree = setOf(std::span(rows).first(2));
  // The call on a table takes only rows of that table. If it went by identifiers alone, tree 1
  // would cost the kept park its row.
  EXPECT_EQ(query<ITableWrite>(parks)->DeleteSet(parkAndTree.get()), E_INVALIDARG);
  EXPECT_EQ(query<ITableWrite>(parks)->WriteSet(parkAndTree.get()), E_INVALIDARG);
  EXPECT_EQ(count(parks), 2);

  Events events(trees);
  // The call works from a park, a tree or a link. The first one deletes all four rows, and the
  // later ones must succeed although nothing is left to delete.
  for (const int first : {0, 1, 3}) EXPECT_EQ(query<IRowEdit>(rows[first])->DeleteRowSet(set.get()), S_OK) << first;
  EXPECT_THAT(oidsOf(search(parks)), ElementsAre(kept));
  EXPECT_EQ(count(trees) + count(links), 0);
  // Tree 1 is both in the set and a part of the deleted park, yet it is reported once. Tree 2 goes
  // because the set names it, although its park stays.
  EXPECT_THAT(events.deletedIds, ElementsAre(1, 2));
  EXPECT_EQ(events.deleted.size(), 2u);
}

TEST_F(CascadeTest, OpenCursorsAndSelectionsOfTheDependentsFollow) {
  relate(u"ParkTrees", parks, trees, {.isComposite = true});
  relate(u"Favourites", parks, trees, {.foreignKey = u"Friend"});
  const int32_t gone = add(parks), kept = add(parks);
  // All three trees have the doomed park as their friend, but only the second has it as its
  // parent.
  for (const int32_t park : {kept, gone, kept}) insert(trees, {{}, {}, {}, park, gone});
  const auto selection = select(trees, {1, 2, 3}, vornSelectionTypeRows);
  const auto cursor = search(trees);
  EXPECT_EQ(oidOf(next(cursor)), 1);

  check(getRow(parks, gone)->Delete());
  // The open cursor passes over the deleted tree 2 and returns tree 3 with its friend already
  // emptied, not the values from before the deletion.
  EXPECT_THAT(valuesOf(next(cursor)), ElementsAre("3", "", "", "2", ""));
  EXPECT_FALSE(next(cursor));
  EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 2);
}

TEST_F(CascadeTest, GuidKeysMatchInAnyCaseAndTheDependentsNeedNotBeOpen) {
  const auto sites = table(u"Sites", newField(u"GlobalID", vornFieldTypeGlobalID));
  // The photo table is a temporary, so the test itself holds no reference to it when the site is
  // deleted.
  relate(u"SitePhotos", sites, table(u"Photos", newField(u"Site", vornFieldTypeGUID)), {u"GlobalID", u"Site", true});
  add(sites), add(sites);
  // Stores the keys in lower case and in the order of the sites, so that photo 1 belongs to site
  // 1.
  execute(u"INSERT INTO Photos (Site) SELECT lower(GlobalID) FROM Sites ORDER BY OBJECTID");
  check(getRow(sites, 1)->Delete());
  EXPECT_THAT(oidsOf(search(openTable(workspace, u"Photos"))), ElementsAre(2));
}

// The foreign key is indexed from the start, so that creating the class changes no SQL schema by itself.
TEST(CascadeRulesTest, FollowTheClassesThatAnotherProcessCreatesAndDeletes) {
  const Folder folder;
  enum { Create, Delete };
  // Runs one step in the other process and returns a number that the caller reads as a result
  // code. The negation yields 0, which is S_OK, when the class was created.
  OtherProcess other([&](int step) {
    const auto workspace = openWorkspace(folder.file());
    Ref<IUnknown> opened;
    if (step == Create)
      return int64_t{!newRelationshipClass({}, u"ParkTrees", query<IObjectClass>(openTable(workspace, u"Parks")).get(),
                                           query<IObjectClass>(openTable(workspace, u"Trees")).get())};
    check(query<IWorkspaceOpen>(workspace)->OpenRelationshipClass(BString(u"ParkTrees"), opened.out()));
    return int64_t{query<IDataset>(opened)->Delete()};
  });
  const auto workspace = newWorkspace(folder.file());
  const auto parks = newTable(workspace, u"Parks", memberFields(vornGeometryPoint));
  const auto trees = newTable(workspace, u"Trees", memberFields(vornGeometryPoint));
  check(workspace->ExecuteSQL(BString(u"CREATE INDEX ByPark ON Trees (ParentID)")));
  // Adds a park with one tree, optionally lets the other process change the rules, deletes the
  // park and tells whether its tree went too. The change falls between the insertion and the
  // deletion, so rules remembered from before would give the wrong answer.
  const auto cascades = [&](const Way& way = kWays[0], std::optional<int> step = {}) {
    const int64_t park = insert(parks, {}), tree = insert(trees, {{}, {}, static_cast<int32_t>(park)});
    const auto reading = search(trees);
    next(reading);  // the connection sees nothing of the other process until it writes
    if (step) check(static_cast<HRESULT>(other.ask(*step)));
    way.remove(parks, {park});
    return count(trees, among({tree})) == 0;
  };
  EXPECT_FALSE(cascades());
  // Each way meets a class that has just appeared and then one that has just gone, so neither
  // answer can come from the round before.
  for (const Way& way : kWays) {
    EXPECT_TRUE(cascades(way, Create)) << way.name;
    EXPECT_FALSE(cascades(way, Delete)) << way.name;
  }

  // The same has to hold within one connection: a class created in a transaction takes effect at
  // once, and aborting removes its rule together with the class.
  check(query<ITransactions>(workspace)->StartTransaction());
  newRelationshipClass({}, u"ParkTrees", query<IObjectClass>(parks).get(), query<IObjectClass>(trees).get());
  EXPECT_TRUE(cascades());
  check(query<ITransactions>(workspace)->AbortTransaction());
  EXPECT_FALSE(cascades());
}

}  // namespace
}  // namespace vorn::stored
