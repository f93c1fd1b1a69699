/*
 * Checks two kinds of relationship map, one that hands out related rows and one that answers with
 * their ids, while the tables beneath them change. The helpers hide the difference between the
 * kinds: filled makes a map and calls Init once, and lookUpAll turns a run of source ids into a
 * list in which -1 means no related row. Tests then write through rows, cursors, SQL, edit
 * sessions or a second process and look up again on the same map. The model test at the end mixes
 * writes at random and compares long-lived maps with a result worked out from the tables.
 */
#include <map>
#include <random>

#include <vorn/events.h>
#include <vorn/write_counts.h>

#include "memory_relationships/parks.h"
#include "storage/listeners.h"
#include "support/other_process.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

using MakeMap = Ref<IRelationshipMap> (*)();
// The model test picks from this array with random() % 2, so that expression has to change along
// with the number of entries.
constexpr MakeMap kMaps[] = {newCachedRelationshipMap, newRandomRelationshipMap};

// An empty filter reaches Init as a null pointer. A failed Init is only recorded, because the
// ASSERT macros cannot be used in a function that returns a value, so the map is returned in
// either case.
Ref<IRelationshipMap> filled(MakeMap make, const Ref<IRelationshipClass>& relationship, bool forward = true,
                             const Ref<IQueryFilter>& filter = {}) {
  const auto map = make();
  EXPECT_EQ(map->Init(relationship.get(), flag(forward), filter.get()), S_OK) << lastError();
  return map;
}
// Works only for maps that offer ICachedRelationshipMap. check throws on a failure first, so the
// comparison below only tells S_OK with a row from S_FALSE without one.
Ref<IRow> heldRow(const Ref<IRelationshipMap>& map, int64_t source) {
  Ref<IRow> row;
  const HRESULT result = query<ICachedRelationshipMap>(map)->GetRelatedRow(source, row.out());
  check(result);
  EXPECT_EQ(result, row ? S_OK : S_FALSE);
  return row;
}
// Returns -1 if no row is related. Throws if the lookup fails.
int64_t lookUp(const Ref<IRelationshipMap>& map, int64_t source) {
  int64_t related = -1;
  // The interface that the map offers decides how it is asked: for an id, or for the row, whose id
  // is then read.
  if (const auto random = query<IRandomRelationshipMap>(map))
    check(random->GetRelatedObjectID(source, &related));
  else if (const auto row = heldRow(map, source))
    related = oidOf(row);
  return related;
}
// The answer for source id n is at index n - 1. Ids without a source row are asked for too and
// should give -1.
Oids lookUpAll(const Ref<IRelationshipMap>& map, int64_t lastSource = 5) {
  Oids related;
  for (int64_t id = 1; id <= lastSource; ++id) related.push_back(lookUp(map, id));
  return related;
}

class RelationshipMaps : public Parks {
 protected:
  RelationshipMaps() : Parks(CLSID_FolderWorkspaceFactory) {}

  static void change(const Ref<IRow>& row, int32_t field, const Variant& value) {
    setValue(row, field, value);
    check(row->Store());
  }
  const Ref<IWorkspaceEdit2> edit = query<IWorkspaceEdit2>(workspace);
};

TEST_F(RelationshipMaps, MapEachSourceToItsFirstRelatedRow) {
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Parks (OBJECTID, Code) VALUES (5000000000, 'A')")));
  for (const MakeMap make : kMaps) {
    const auto map = filled(make, relationship);
    // Park 3 has a null key, park 4 has the key c that no tree has, and park 6 does not exist, so
    // all three give -1. Parks 1 and 5 share the key a, held by trees 1 and 3, and the lower id
    // wins.
    EXPECT_EQ(lookUpAll(map, 6), (Oids{1, 2, -1, -1, 1, -1}));
    // Only tree 5 has the key A, so keys must match in case. The id does not fit in 32 bits, which
    // would expose a map that shortens ids.
    EXPECT_EQ(lookUp(map, 5'000'000'000), 5);
    // The source id -1 is an error, unlike the unknown id 6, which is a plain miss.
    EXPECT_EQ(guard([&] { lookUp(map, -1); }), E_FAIL);
    // Backward, the trees are the sources. Trees 1 and 3 give park 1 rather than park 5, and tree
    // 5 gives the large id.
    EXPECT_EQ(lookUpAll(filled(make, relationship, false)), (Oids{1, 2, 1, -1, 5'000'000'000}));
    // The filter's order decides which row is first. The trees left are read as 5, 3, 1, so the
    // key a gives tree 3 instead of tree 1, and park 2 finds nothing.
    EXPECT_EQ(lookUpAll(filled(make, relationship, true, ordered(u"Code <> 'b'", u"ORDER BY OBJECTID DESC"))),
              (Oids{3, -1, -1, -1, 3}));
  }
}

TEST_F(RelationshipMaps, InitRefuses) {
  check(workspace->ExecuteSQL(BString(u"CREATE TABLE Plain (Code TEXT)")));
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Plain VALUES ('b')")));
  const auto plain = openTable(workspace, u"Plain");
  const auto local = newKeyedTable(newWorkspace(folder.file("local.db")), u"Local");
  const auto byNote = relate(parks, trees, u"Note", u"Note");
  check(trees->DeleteField(fieldOf(trees, u"Note").get()));
  for (const MakeMap make : kMaps) {
    // In turn, the sources lie in another workspace, the sources have no OBJECTID field, and the
    // key field was deleted after the relationship was made.
    for (const auto& refused : {relate(local, trees), relate(plain, trees), byNote}) {
      const auto map = make();
      EXPECT_EQ(map->Init(refused.get(), VARIANT_TRUE, nullptr), E_FAIL);
      // A refused Init uses up the map: a relationship that is otherwise accepted is turned down
      // too, and lookups fail.
      EXPECT_EQ(map->Init(relationship.get(), VARIANT_TRUE, nullptr), E_FAIL) << "a second call";
      EXPECT_TRUE(failed(guard([&] { lookUp(map, 1); })));
    }
    // The table in the second workspace is accepted here as the related end, though it was refused
    // above as the source.
    EXPECT_EQ(make()->Init(relate(parks, local).get(), VARIANT_TRUE, nullptr), S_OK);
    for (const auto& end : {parks, trees}) {
      // Declared inside the loop so that it ends with each pass. Otherwise the second pass would
      // run with both ends limited and prove nothing about trees alone.
      const Without<ITableWriteCounts> limited(end);
      EXPECT_EQ(make()->Init(relationship.get(), VARIANT_TRUE, nullptr), E_FAIL);
    }
  }
  // Plain has no object ids to answer with, so the random map refuses it as the related end. The
  // cached map can hand out the row itself, and park 2 finds the one with the key b.
  EXPECT_EQ(newRandomRelationshipMap()->Init(relate(parks, plain).get(), VARIANT_TRUE, nullptr), E_FAIL);
  EXPECT_TRUE(heldRow(filled(newCachedRelationshipMap, relate(parks, plain)), 2));
}

// The map would hold a new object for tree 2 if it had read the whole table again.
TEST_F(RelationshipMaps, ReportedWritesAndUndoReadOnlyTheirRows) {
  const auto ponds = newKeyedTable(workspace, u"Ponds");
  const auto map = filled(newCachedRelationshipMap, relationship);
  // Holding this reference keeps the row alive, so a new row cannot take its address and pass the
  // comparisons below by chance.
  const Ref<IRow> untouched = heldRow(map, 2);
  check(edit->StartEditing());
  check(edit->StartEditOperation());
  // Ponds is not part of the relationship, and tree 5 is stored below without a change. Neither
  // write may alter an answer.
  addRows(ponds, {u"a"});
  addRows(parks, {u"A"});
  change(getRow(trees, 4), kCode, u"c");
  check(getRow(trees, 5)->Store());
  check(trees->DeleteSearchedRows(where(u"OBJECTID = 1").get()));
  check(edit->StopEditOperation());
  // Tree 1 is gone, so parks 1 and 5 move on to tree 3. Tree 4 now has the key c of park 4, and
  // the new park 6 finds tree 5 by the key A.
  EXPECT_EQ(lookUpAll(map, 6), (Oids{3, 2, -1, 4, 3, 5}));
  check(edit->UndoEditOperation());
  EXPECT_EQ(lookUpAll(map, 6), (Oids{1, 2, -1, -1, 1, -1}));
  EXPECT_EQ(heldRow(map, 2), untouched);
  check(edit->RedoEditOperation());
  EXPECT_EQ(lookUpAll(map, 6), (Oids{3, 2, -1, 4, 3, 5}));
  EXPECT_EQ(heldRow(map, 2), untouched);
  check(edit->StopEditing(VARIANT_FALSE));
}

TEST_F(RelationshipMaps, FollowTheKeysThatADeletionClears) {
  const auto map = filled(newCachedRelationshipMap, relateInWorkspace(parks, u"Code", trees));
  check(trees->UpdateSearchedRows(where(u"OBJECTID = 4").get(), newBuffer(trees, {{}, {}, u"c"}).get()));
  check(getRow(parks, 2)->Delete());
  addRows(parks, {u"b"});
  // Deleting park 2 also cleared the key of tree 2, so the new park 6 finds nothing although it
  // has the key b again. Only a map that notices this second write to trees gets it right.
  EXPECT_EQ(lookUpAll(map, 6), (Oids{1, -1, -1, 4, 1, -1}));
}

TEST_F(RelationshipMaps, FollowAViewWhenItsTableIsWritten) {
  check(workspace->ExecuteSQL(BString(u"CREATE VIEW Codes AS SELECT Code FROM Trees")));
  const auto map = filled(newCachedRelationshipMap, relate(parks, openTable(workspace, u"Codes")));
  // Tree 4 has a null key, so nothing has the key c of park 4 until the row below is added to the
  // table under the view.
  EXPECT_FALSE(heldRow(map, 4));
  addRows(trees, {u"c"});
  EXPECT_TRUE(heldRow(map, 4));
}

TEST_F(RelationshipMaps, CachedRowHasTheStoredValues) {
  const auto map = filled(newCachedRelationshipMap, relationship);
  // This row is fetched without Code. Storing it must not leave the map with a row that lacks the
  // other fields.
  const Ref<IRow> partial = rowsOf(trees, where(u"OBJECTID = 2", u"OBJECTID, Note")).at(0);
  change(partial, kNote, u"stored");
  setValue(partial, kNote, u"not stored");
  EXPECT_EQ(view(valueOf(heldRow(map, 2), kNote).bstrVal), u"stored");

  // Deleting Note moves Code to another index, so the position is looked up again instead of using
  // kCode.
  check(trees->DeleteField(fieldOf(trees, u"Note").get()));
  EXPECT_EQ(view(valueOf(heldRow(map, 2), indexOf(trees, u"Code")).bstrVal), u"b");
  check(query<IDataset>(trees)->Delete());
  EXPECT_EQ(guard([&] { lookUp(map, 2); }), error::TableNotFound);
}

TEST_F(RelationshipMaps, AreCurrentForAListenerThatIsNotifiedFirst) {
  Ref<IRelationshipMap> map;
  Oids seen;
  {
    // The listener is registered before the map is filled, so it hears of a write before the map
    // does. Its lookups must find the change without waiting for the map's own event.
    const RowListener listener(trees, [&](char, IObject&) { seen.push_back(lookUp(map, 1)); });
    map = filled(newRandomRelationshipMap, relationship);
    check(trees->DeleteSearchedRows(where(u"Code = 'a'").get()));
  }
  // Trees 1 and 3 are both gone by the first event. Otherwise the first lookup could still answer
  // with tree 3.
  EXPECT_EQ(seen, (Oids{-1, -1}));

  // The events that arrived after those lookups must not hide a later write that sends none.
  check(trees->UpdateSearchedRows(where(u"OBJECTID = 4").get(), newBuffer(trees, {{}, {}, u"a"}).get()));
  EXPECT_EQ(lookUp(map, 1), 4);
}

TEST_F(RelationshipMaps, FailedReadIsReportedAndRepeated) {
  const auto origin = observe(parks), destination = observe(trees);
  const auto observed = relate(origin->objectClass(), destination->objectClass());
  for (const MakeMap make : kMaps) {
    const auto map = filled(make, observed);
    for (WrappedTable* table : {&origin->table(), &destination->table()}) {
      // A failure is placed at several calls so that different stages of a read are interrupted,
      // for each end in turn.
      for (const int failingCall : {1, 2, 4}) {
        table->failCall(failingCall);
        EXPECT_EQ(make()->Init(observed.get(), VARIANT_TRUE, nullptr), WrappedTable::kFailure);
        // The new map's Init has used up the first failure, so it is set again for the lookup on
        // the older map.
        table->failCall(failingCall);
        // This write goes to the inner table and changes no value, but it makes the map read again
        // and so reach the failing call.
        check(getRow(trees, 1)->Store());
        EXPECT_EQ(guard([&] { lookUp(map, 1); }), WrappedTable::kFailure);
        // The failed read must not be taken for a finished one: the next lookups read again and
        // give the full answer.
        EXPECT_EQ(lookUpAll(map), (Oids{1, 2, -1, -1, 1}));
      }
    }
  }
}

TEST_F(RelationshipMaps, FollowTablesWhoseRowsNameAnotherObject) {
  const auto origin = observe(parks), destination = observe(trees);
  auto map = filled(newRandomRelationshipMap, relate(origin->objectClass(), destination->objectClass()));
  check(edit->StartEditing());
  // Leaves the edit operation open, so that each use below can take the deletion back in another
  // way: by abort, by undo, and by ending the session without saving.
  const auto deleteTree = [&] {
    check(edit->StartEditOperation());
    check(getRow(trees, 2)->Delete());
    EXPECT_EQ(lookUp(map, 2), -1);
  };
  deleteTree();
  check(edit->AbortEditOperation());
  EXPECT_EQ(lookUp(map, 2), 2);
  deleteTree();
  check(edit->StopEditOperation());
  check(edit->UndoEditOperation());
  EXPECT_EQ(lookUp(map, 2), 2);
  deleteTree();
  check(edit->StopEditing(VARIANT_FALSE));
  EXPECT_EQ(lookUp(map, 2), 2);

  // The last use of each table ends when the map is released. The single pair of entries shows
  // that lookups in between began no further use.
  map = nullptr;
  for (const auto& end : {origin, destination}) EXPECT_EQ(end->uses, (std::vector{3, -1}));
}

TEST(RelationshipMapsAcrossProcesses, NoticeACommit) {
  const Folder folder;
  // The statement names Trees, so the first ask has to come after the table and its rows exist.
  const OtherProcess other([&](int) {
    return openWorkspace(folder.file())->ExecuteSQL(BString(u"UPDATE Trees SET Code = 'b' WHERE OBJECTID = 1"));
  });
  const auto workspace = newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
  addRows(parks, {u"a", u"b"});
  addRows(trees, {u"a"});
  const auto idle = filled(newCachedRelationshipMap, relate(parks, trees));
  EXPECT_EQ(other.ask(0), S_OK);
  EXPECT_EQ(lookUpAll(idle, 2), (Oids{-1, 1}));

  // A join looks rows up while its cursor is open, which is inside a read transaction.
  check(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Code = 'a'")));
  const auto lookUpWhileReading = [&] {
    // A named variable keeps the cursor open until the lookup in the return statement is done.
    const auto cursor = search(parks);
    return lookUp(idle, oidOf(next(cursor)));
  };
  EXPECT_EQ(lookUpWhileReading(), 1);
  EXPECT_EQ(other.ask(0), S_OK);
  // The first cursor is closed by now, so this read begins after the other process committed and
  // has to see its change.
  EXPECT_EQ(lookUpWhileReading(), -1);
}

// Random writes of every kind, inside and outside of transactions and edit sessions.
class RelationshipMapModel : public RelationshipMaps, public testing::WithParamInterface<unsigned> {
 protected:
  struct Watched {
    Ref<ITable> source, related;
    int32_t sourceKey, relatedKey;
    const char16_t* filter;  // may be null
    Ref<IRelationshipClass> relationship;
    bool forward;
    std::vector<Ref<IRelationshipMap>> maps;

    // Fills a map with the settings of the long-lived ones, so any difference comes from the time
    // of filling.
    Ref<IRelationshipMap> fresh(MakeMap make) const {
      return filled(make, relationship, forward, filter ? where(filter) : nullptr);
    }
  };

  // One draw in eight gives null. The other keys differ in case only, or contain quotes and SQL
  // words, which must be matched as plain text.
  Variant anyKey() {
    constexpr const char16_t* kKeys[] = {u"a", u"A", u"b", u"c", u"", u"it's", u"x' OR '1'='1", u"1 OR 1"};
    return random() % 8 ? kKeys[random() % std::size(kKeys)] : Variant::null();
  }

  void write() {
    const Ref<ITable> table = random() % 2 ? parks : trees;
    const Rows rows = rowsOf(table);
    const auto field = random() % 3 ? kCode : kNote;
    const Ref<IRow> row = rows.empty() ? nullptr : rows[random() % rows.size()];
    const auto some = where(u"OBJECTID % 4 = " + toUtf16(std::to_string(random() % 4)));
    std::vector<Variant> values(3);
    values[field] = anyKey();
    // With an empty table row is null, and case 0 inserts, so the cases that use row always have
    // one. Of 16 draws, four insert, two delete one row and four store a change; the rest have one
    // each.
    switch (row ? random() % 16 : 0) {
      case 0:
      case 1:
        return check(createRow(table, {{}, anyKey(), anyKey()})->Store());
      case 2:
      case 3:
        return addRows(table, {anyKey(), anyKey()});
      case 4:
      case 5:
        return check(row->Delete());
      case 6:
        return check(table->DeleteSearchedRows(some.get()));
      case 7:
        return check(table->UpdateSearchedRows(some.get(), newBuffer(table, values).get()));
      case 8:
        setValue(row, field, anyKey());
        return check(query<IClassRowWrite>(table)->WriteRowUnnoticed(row.get()));
      case 9:
        for (const auto cursor = update(table, some); const auto each = next(cursor);) {
          setValue(each, field, anyKey());
          check(random() % 4 ? cursor->UpdateRow(each.get()) : cursor->DeleteRow());
        }
        return;
      case 10:
        // Both right-hand sides use the old values, so this swaps the two fields in rows with odd
        // ids.
        return check(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Code = Note, Note = Code WHERE OBJECTID % 2")));
      case 11:
        return check(row->Store());
      default:
        return change(row, field, anyKey());
    }
  }

  enum class State { Idle, Transaction, Editing, Operation };
  // Makes one step that is allowed in the given state and returns the state after it. A failed
  // call throws before the new state is returned.
  State moveOn(State state) {
    const auto transactions = query<ITransactions>(workspace);
    const bool keeps = random() % 2;
    switch (state) {
      case State::Idle:
        if (random() % 3) return check(edit->StartEditing()), State::Editing;
        return check(transactions->StartTransaction()), State::Transaction;
      case State::Transaction:
        return check(keeps ? transactions->CommitTransaction() : transactions->AbortTransaction()), State::Idle;
      case State::Editing:
        // Each line draws again from what is left: 1/6 of the steps stop, 5/18 undo, 5/36 redo and
        // 5/12 start an operation. Undo and redo may come with nothing to act on and must still
        // succeed.
        if (random() % 6 == 0) return check(edit->StopEditing(flag(keeps))), State::Idle;
        if (random() % 3 == 0) return check(edit->UndoEditOperation()), State::Editing;
        if (random() % 4 == 0) return check(edit->RedoEditOperation()), State::Editing;
        return check(edit->StartEditOperation()), State::Operation;
      default:
        return check(random() % 3 ? edit->StopEditOperation() : edit->AbortEditOperation()), State::Editing;
    }
  }

  // Works out the answers from the rows alone. emplace keeps the first row of a key, which is the
  // rule for the maps, and null keys are left out on both ends.
  void expectCurrent(const Watched& watched) {
    std::map<std::u16string, int64_t> firstOfKey;
    Rows related = rowsOf(watched.related, where(watched.filter ? watched.filter : u""));
    // Without a filter, the map takes the row with the lowest id, which an edit session may return late.
    if (!watched.filter) std::ranges::sort(related, {}, oidOf);
    for (const auto& row : related)
      if (const Variant key = valueOf(row, watched.relatedKey); !key.isNull())
        firstOfKey.emplace(view(key.bstrVal), oidOf(row));
    const Rows sources = rowsOf(watched.source);
    // This never goes down, so ids of deleted sources are still looked up and must give -1.
    for (const auto& row : sources) highestId = std::max(highestId, oidOf(row));
    Oids expected(highestId, -1);
    for (const auto& row : sources)
      if (const Variant key = valueOf(row, watched.sourceKey); !key.isNull())
        if (const auto first = firstOfKey.find(std::u16string(view(key.bstrVal))); first != firstOfKey.end())
          expected[oidOf(row) - 1] = first->second;

    for (const auto& map : watched.maps) ASSERT_EQ(lookUpAll(map, highestId), expected);
    // If a new map fails here too, filling is wrong; if only the older maps fail, they missed a
    // change.
    ASSERT_EQ(lookUpAll(watched.fresh(kMaps[random() % 2]), highestId), expected);
  }

  // The parameter is the seed, so a failing run can be repeated.
  std::mt19937 random{GetParam()};
  int64_t highestId = 0;
};

TEST_P(RelationshipMapModel, EqualsAFreshMap) {
  Watched all[] = {
      {parks, trees, kCode, kCode, nullptr, relationship, true},
      {trees, parks, kCode, kCode, nullptr, relationship, false},
      {parks, trees, kCode, kCode, u"Note IS NULL", relationship, true},
      {trees, trees, kCode, kNote, nullptr, relate(trees, trees, u"Code", u"Note"), true},
  };
  for (Watched& watched : all)
    for (const MakeMap make : kMaps) watched.maps.push_back(watched.fresh(make));

  State state = State::Idle;
  for (int step = 0; step < 300; ++step) {
    // In an edit session without an open operation, nine steps in ten move on, so that most writes
    // fall inside operations and undo has something to work on.
    const unsigned writesInTen = state == State::Editing ? 1 : 7;
    if (random() % 10 < writesInTen)
      write();
    else
      state = moveOn(state);
    // Skipping checks lets changes pile up between two lookups.
    for (const Watched& watched : all) {
      if (random() % 2) continue;
      // An ASSERT in expectCurrent only leaves that function. This macro ends the test at the
      // first wrong step.
      ASSERT_NO_FATAL_FAILURE(expectCurrent(watched)) << "map " << &watched - all << " at step " << step;
    }
  }
}

// The prefix is empty, and test names count from 0, so the run that ends in /0 has the seed 1.
INSTANTIATE_TEST_SUITE_P(, RelationshipMapModel, testing::Values(1, 2, 3));

}  // namespace
}  // namespace vorn::stored
