// Id sets, checked against std::set, and the collections that are keyed by numbers.
#include <algorithm>
#include <iterator>
#include <random>
#include <set>

#include <vorn/id_sets.h>

#include "core/tables/id_set.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"
#include "query/filters.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using Ids = std::vector<int64_t>;

// Takes ids in any order, and expects S_OK for a repeated id as well, since the random lists may
// contain one twice.
Ref<IFIDSet> setOf(const Ids& ids) {
  auto set = create<IFIDSet>(CLSID_FIDSet);
  for (const int64_t id : ids) EXPECT_EQ(set->Add(id), S_OK);
  return set;
}
// Goes on from the current position without a Reset, so a test can look at the rest of a walk. The
// end is told by the result and not by the value, because -1 can be a real id; at the end Next
// must still set the id to -1.
template <class Walk>
Ids walked(const Ref<Walk>& walk) {
  Ids ids;
  int64_t id = 0;
  while (fetched(walk->Next(&id))) ids.push_back(id);
  EXPECT_EQ(id, -1);
  return ids;
}
Ids idsOf(IUnknown* set) {
  Ref<IEnumIDs> ids;
  EXPECT_EQ(query<IFIDSet>(set)->get_IDs(ids.out()), S_OK);
  return walked(ids);
}
int64_t countOf(const Ref<IFIDSet>& set) { return get(set, &IFIDSet::Count); }

// Ids of a table without gaps, of one with many, and of a virtual table.
std::vector<Ids> kindsOfIds() {
  // The fixed seed makes the random ids the same in each run.
  std::mt19937_64 random(1);
  Ids dense(20000), thin(5000), wide(500);
  // These ids run from 60000 to 79999 and so cross 65536. Shuffling them makes the additions
  // arrive out of order.
  for (size_t i = 0; i < dense.size(); ++i) dense[i] = 60000 + i;
  std::ranges::shuffle(dense, random);
  // 5000 draws below 5000000 leave wide gaps, and a number may be drawn twice.
  for (int64_t& id : thin) id = random() % 5000000;
  for (int64_t& id : wide) id = random();
  // Adds the borders to the random 64-bit numbers: both sides of zero, both ends of the type and
  // both sides of 65536.
  wide.insert(wide.end(), {0, -1, INT64_MAX, INT64_MIN, 65535, 65536});
  return {dense, thin, wide};
}

TEST(FIDSetTest, BehavesLikeAStandardSet) {
  for (const Ids& ids : kindsOfIds()) {
    const auto set = create<IFIDSet>(CLSID_FIDSet);
    std::set<int64_t> expected;
    // Compares the count, the ascending walk and the lookup with the model. Find is asked for all
    // the original ids, so after the deletions it must also deny those that are gone.
    const auto check = [&] {
      EXPECT_EQ(countOf(set), std::ssize(expected));
      EXPECT_TRUE(std::ranges::equal(idsOf(set.get()), expected));
      for (const int64_t id : ids) ASSERT_EQ(ask(set, &IFIDSet::Find, id), expected.contains(id)) << id;
    };
    for (const int64_t id : ids) {
      ASSERT_EQ(set->Add(id), S_OK);
      expected.insert(id);
    }
    check();
    for (size_t i = 0; i < ids.size(); ++i) {
      // Every sixteenth position is skipped, so that a thinned set remains for the second check.
      if (i % 16 == 0) continue;
      // An id that occurs twice in the list is already gone the second time; the model then erases
      // nothing and Delete must answer S_FALSE.
      ASSERT_EQ(set->Delete(ids[i]), expected.erase(ids[i]) ? S_OK : S_FALSE);
    }
    check();
    // The other set is built afresh in descending order, so equality must depend neither on the
    // order of additions nor on earlier deletions.
    EXPECT_TRUE(equal(set.get(), setOf(Ids(expected.rbegin(), expected.rend())).get()));
    EXPECT_EQ(set->RemoveAll(), S_OK);
    EXPECT_EQ(idsOf(set.get()), Ids());
  }
}

TEST(IdSetTest, FindsTheEndOfConsecutiveIds) {
  for (const Ids& ids : kindsOfIds()) {
    IdSet set;
    for (const int64_t id : ids) set.add(id);
    int64_t last = 0;
    // Going from the largest id down, last stays the same while the next higher id is in the set.
    // For the dense ids, 79999 sets it first and the other 19999 ids must all give 79999 too.
    for (const int64_t id : std::set<int64_t, std::greater<>>(ids.begin(), ids.end())) {
      // The test for INT64_MAX comes first because id + 1 would overflow there.
      if (id == INT64_MAX || !set.contains(id + 1)) last = id;
      ASSERT_EQ(set.lastOfRun(id), last) << id;
    }
  }
}

TEST(FIDSetTest, SetsAreCombined) {
  const auto combined = [](auto operation, const Ref<IFIDSet>& a, const Ref<IFIDSet>& b) {
    Ref<IFIDSet> result;
    EXPECT_EQ((query<IFIDSetOperator>(a).get()->*operation)(b.get(), result.out()), S_OK);
    // The count of a result is compared with its walk, so a combination that gets the ids right
    // but the count wrong is noticed.
    EXPECT_EQ(countOf(result), std::ssize(idsOf(result.get())));
    return idsOf(result.get());
  };
  for (const Ids& ids : kindsOfIds()) {
    // The first set takes the first two thirds of the list and the second the last two thirds. Of
    // the 20000 dense ids, positions 0 to 13332 and 6666 to 19999 are used, so 6667 ids are in
    // both.
    std::set<int64_t> first(ids.begin(), ids.begin() + ids.size() * 2 / 3),
        second(ids.begin() + ids.size() / 3, ids.end());
    // None of these lies near the dense ids, so the second set also has ranges that the first
    // lacks altogether.
    second.insert({7, 1 << 20, int64_t{1} << 40});
    const auto a = setOf({first.begin(), first.end()}), b = setOf({second.begin(), second.end()});
    // The standard algorithms need sorted input, which std::set provides. Being function objects,
    // they can be passed as arguments although they are templates.
    const auto expect = [&](auto algorithm) {
      Ids expected;
      algorithm(first, second, std::back_inserter(expected));
      return expected;
    };
    EXPECT_EQ(combined(&IFIDSetOperator::Union, a, b), expect(std::ranges::set_union));
    EXPECT_EQ(combined(&IFIDSetOperator::Intersect, a, b), expect(std::ranges::set_intersection));
    EXPECT_EQ(combined(&IFIDSetOperator::Difference, a, b), expect(std::ranges::set_difference));
    EXPECT_EQ(combined(&IFIDSetOperator::SymmetricDifference, a, b), expect(std::ranges::set_symmetric_difference));
  }
  EXPECT_EQ(query<IFIDSetOperator>(setOf({1}))->Union(nullptr, Ref<IFIDSet>().out()), E_POINTER);
}

// A host's set whose enumerator fails after the first id, or is missing.
class FailingIdSet final : public Implements<FailingIdSet, IFIDSet, IEnumIDs> {
 public:
  static constexpr ClassInfo about{.name = u"FailingIdSet"};
  explicit FailingIdSet(bool hasEnumerator = true) : hasEnumerator_(hasEnumerator) {}
  // These methods refuse, so a caller can get at the ids only through get_IDs. One that relied on
  // Count or Find would meet E_NOTIMPL instead of the error that the tests expect.
  HRESULT Add(int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT Delete(int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT Find(int64_t, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Count(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT RemoveAll() noexcept override { return E_NOTIMPL; }
  HRESULT get_IDs(IEnumIDs** ids) noexcept override { return answer(ids, hasEnumerator_ ? this : nullptr); }
  HRESULT Reset() noexcept override { return S_OK; }
  // Gives the id 1 once and then fails. Reset does not set the counter back, so each instance
  // serves a single walk.
  HRESULT Next(int64_t* id) noexcept override { return calls_++ == 0 ? answer(id, 1) : E_UNEXPECTED; }

 private:
  const bool hasEnumerator_;
  int calls_ = 0;
};

TEST(FIDSetTest, AFailingEnumeratorIsNotTakenForAShorterSet) {
  Ref<IFIDSet> result;
  const auto set = query<IFIDSetOperator>(setOf({2}));
  // If the failure were taken for the end, the union would succeed with 1 and 2.
  EXPECT_EQ(set->Union(make<FailingIdSet, IFIDSet>().get(), result.out()), E_UNEXPECTED);
  EXPECT_EQ(set->Union(make<FailingIdSet, IFIDSet>(false).get(), result.out()), E_POINTER);

  const stored::Folder folder;
  const auto table = stored::newTable(stored::newWorkspace(folder.file()), u"Towns",
                                      stored::newFields({stored::newField(u"ID", vornFieldTypeOID)}));
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  // Setting the ids succeeds, so the failure has to come out of Search. The table has no rows,
  // which means that the error comes from reading the ids.
  ASSERT_EQ(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(make<FailingIdSet, IFIDSet>().get()), S_OK);
  Ref<ICursor> cursor;
  EXPECT_EQ(table->Search(filter.get(), VARIANT_FALSE, cursor.out()), E_UNEXPECTED);
}

TEST(FIDSetTest, AnEnumerationSeesChangesAheadOfIt) {
  const auto set = setOf({1, 2, 3, 100});
  int64_t id = 0;
  EXPECT_EQ(set->Next(&id), S_OK);
  EXPECT_EQ(id, 1);
  // The walk has just given 1. Deleting 2 and adding 50 change what lies ahead, while 0 lands
  // behind the position and appears only after Reset.
  EXPECT_EQ(set->Delete(2), S_OK);
  EXPECT_EQ(set->Add(50), S_OK);
  EXPECT_EQ(set->Add(0), S_OK);
  EXPECT_EQ(walked(set), Ids({3, 50, 100}));
  EXPECT_EQ(set->Reset(), S_OK);
  EXPECT_EQ(walked(set), Ids({0, 1, 3, 50, 100}));
}

// Negative elements of a list are dropped without an error, whereas Add keeps a single negative
// id, as the wide ids show. A plain number in place of an array is refused.
TEST(FIDSetTest, ListsAreAddedWithoutTheirNegativeIds) {
  const auto set = create<IFIDSet64>(CLSID_FIDSet);
  Variant small = makeArray(VT_I4, 3), large = makeArray(VT_I8, 2);
  std::ranges::copy(std::array{3, -1, 4}, elementsOf<int32_t>(small).begin());
  std::ranges::copy(std::array{int64_t{1} << 40, int64_t{-9}}, elementsOf<int64_t>(large).begin());
  EXPECT_EQ(set->AddList(small), S_OK);
  EXPECT_EQ(set->AddList(large), S_OK);
  EXPECT_EQ(set->AddList(Variant(5)), E_INVALIDARG);
  EXPECT_EQ(idsOf(set.get()), Ids({3, 4, int64_t{1} << 40}));
}

TEST(FIDSetTest, StreamsAndDocumentsReadBackEqual) {
  for (const Ids& ids : kindsOfIds()) {
    const auto set = setOf(ids);
    for (const auto& copy : {throughStream(set.get()), throughXml(set.get()), Ref<IUnknown>(cloneOf(set))})
      EXPECT_TRUE(equal(set.get(), copy.get()));
  }
  const auto filter = create<IQueryFilterFIDSet>(CLSID_QueryFilter);
  const auto set = setOf({5, 3, 900000});
  EXPECT_EQ(filter->putref_FIDSet(set.get()), S_OK);
  expectDamageIsSurvived(filter.get());
  for (const auto& copy : {throughStream(filter.get()), throughXml(filter.get()), Ref<IUnknown>(cloneOf(filter))}) {
    EXPECT_TRUE(equal(filter.get(), copy.get()));
    Ref<IFIDSet> held;
    EXPECT_EQ(query<IQueryFilterFIDSet>(copy)->get_FIDSet(held.out()), S_OK);
    // The copy must have a set of its own. Deleting 3 from it therefore leaves the filter
    // unchanged for the next copy and for the display text, which lists the ids in ascending
    // order.
    EXPECT_NE(held, set);
    EXPECT_EQ(held->Delete(3), S_OK);
    EXPECT_FALSE(equal(filter.get(), copy.get()));
  }
  EXPECT_EQ(query<IQueryFilterText>(filter)->GetDisplayText({}, {}, {}), u"\nFID Set: 3,5,900000");
}

TEST(FIDSetTest, SurvivesDamagedInput) {
  Ids ids(1500);  // one block stored as a bitmap and one as a list
  // Gives 1400 multiples of 3 from 0 to 4197, followed by the 100 ids from 71400 to 71499.
  for (size_t i = 0; i < ids.size(); ++i) ids[i] = i < 1400 ? i * 3 : 70000 + i;
  const auto stream = saved(setOf(ids).get());
  const uint64_t size = bytesLeft(stream.get());
  const auto target = setOf({1, 2});
  // The length is decremented after the comparison, so the body sees size - 1 down to 0 and the
  // unsigned number does not wrap within it. As the lengths only fall, one stream can be cut again
  // and again.
  for (uint64_t length = size; length-- > 0;) {
    ASSERT_EQ(stream->SetSize(length), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    // A failing HRESULT is negative, so a success code such as S_FALSE would not do here. No
    // failed Load may touch the target, which is checked after the loop.
    ASSERT_LT(query<IPersistStream>(target)->Load(stream.get()), 0) << length;
  }
  EXPECT_EQ(idsOf(target.get()), Ids({1, 2}));
  expectDamageIsSurvived(setOf({1, 70000, 80000}).get());
}

TEST(GUIDSetTest, ItHoldsGlobalIds) {
  const auto set = create<IGUIDSet>(CLSID_GUIDSet);
  const Guid ids[] = {CLSID_FIDSet, CLSID_Feature, CLSID_FIDSet};
  for (const Guid& id : ids) EXPECT_EQ(set->Add(id), S_OK);
  EXPECT_EQ(get(set, &IGUIDSet::Count), 2);
  EXPECT_TRUE(ask(set, &IGUIDSet::Find, CLSID_Feature));
  for (const auto& copy : {throughStream(set.get()), throughXml(set.get()), Ref<IUnknown>(cloneOf(set))})
    EXPECT_TRUE(equal(set.get(), copy.get()));
  expectDamageIsSurvived(set.get());
  Guid id;
  EXPECT_EQ(set->Next(&id), S_OK);
  // Deleting the id just given must not disturb the walk: the other of the two ids still follows,
  // and then the end. Which comes first is left open.
  EXPECT_EQ(set->Delete(id), S_OK);
  EXPECT_EQ(set->Next(&id), S_OK);
  EXPECT_EQ(set->Next(&id), S_FALSE);
  EXPECT_EQ(get(set, &IGUIDSet::Count), 1);
}

// --- Keyed by numbers ----------------------------------------------------------------------------------

template <class I>
std::vector<int32_t> keys(const Ref<I>& walk, bool fromStart = true) {
  // When fromStart is false the condition is true at once and Reset is not called, so the walk
  // goes on from where it stands.
  EXPECT_TRUE(!fromStart || walk->Reset() == S_OK);
  std::vector<int32_t> found;
  int32_t key = 0;
  if constexpr (std::is_same_v<I, IEnumIDMapping>) {
    for (int32_t to = 0; fetched(walk->Next(&key, &to));) found.push_back(key);
  } else if constexpr (std::is_same_v<I, IEnumFIDSet>) {
    for (Ref<IFIDSet> set; fetched(walk->Next(&key, set.out()));) found.push_back(key);
  } else {
    for (Ref<IGUIDSet> set; fetched(walk->Next(&key, set.out()));) found.push_back(key);
  }
  return found;
}

TEST(IndexedSetsTest, FidSetsAreEnumeratedInBucketOrder) {
  const auto sets = create<IIndexedFIDSets>(CLSID_IndexedFIDSets);
  for (const int32_t key : {18, 1, 35, 0}) EXPECT_EQ(sets->Add(key, setOf({key}).get()), S_OK);
  const auto walk = query<IEnumFIDSet>(sets);
  EXPECT_EQ(keys(walk), (std::vector{0, 1, 18, 35}));
  // A key that is taken is answered with E_FAIL, but the new set replaces the old one all the
  // same, as Find shows.
  EXPECT_EQ(sets->Add(18, setOf({7}).get()), E_FAIL);
  Ref<IFIDSet> found;
  EXPECT_EQ(sets->Find(18, found.out()), S_OK);
  EXPECT_EQ(idsOf(found.get()), Ids({7}));
  EXPECT_EQ(sets->Find(19, found.out()), S_FALSE);

  EXPECT_EQ(walk->Reset(), S_OK);
  // The entry that the walk would give first is removed after Reset, so the walk has to begin with
  // 1.
  EXPECT_EQ(sets->Remove(0), S_OK);
  EXPECT_EQ(sets->Remove(0), S_FALSE);
  EXPECT_EQ(keys(walk, false), (std::vector{1, 18, 35}));
  EXPECT_EQ(sets->RemoveAll(), S_OK);
  EXPECT_EQ(keys(walk), std::vector<int32_t>());
}

TEST(IndexedSetsTest, AnIdIsMappedToTheLastOneGiven) {
  const auto mapping = create<IIndexedIDMapping>(CLSID_IndexedIDMapping);
  EXPECT_EQ(mapping->Add(7, 70), S_OK);
  EXPECT_EQ(mapping->Add(7, 71), E_FAIL);
  EXPECT_EQ(mapping->Add(84, 1), S_OK);
  int32_t to = 0;
  EXPECT_EQ(mapping->Find(7, &to), S_OK);
  EXPECT_EQ(to, 71);
  // The order is neither that of the keys nor that of the additions: 84 was added last and comes
  // first.
  EXPECT_EQ(keys(query<IEnumIDMapping>(mapping)), (std::vector{84, 7}));
  EXPECT_EQ(mapping->Remove(7), S_OK);
  EXPECT_EQ(mapping->Remove(7), S_FALSE);
}

TEST(IndexedSetsTest, GuidSetsKeepTheFirstOneGiven) {
  const auto sets = create<IIndexedGUIDSets>(CLSID_IndexedGUIDSets);
  const auto first = create<IGUIDSet>(CLSID_GUIDSet);
  for (const int32_t key : {5, 1, 3}) EXPECT_EQ(sets->Add(key, first.get()), S_OK);
  // Here a second set for the key 3 is answered with S_OK and ignored, unlike in the FID sets,
  // where it replaces the first.
  EXPECT_EQ(sets->Add(3, create<IGUIDSet>(CLSID_GUIDSet).get()), S_OK);
  Ref<IGUIDSet> found;
  EXPECT_EQ(sets->Find(3, found.out()), S_OK);
  EXPECT_EQ(found, first);
  const auto walk = query<IEnumGUIDSet>(sets);
  EXPECT_EQ(keys(walk), (std::vector{1, 3, 5}));

  // Removing an entry sends this walk back to its start. After 1 has been given, removing 2 leaves
  // 1 and 3 to come, so 1 is given again; after 1 and 2, removing 1 leaves 2 and 3.
  const auto walkTwiceAndRemove = [&](int steps, int32_t key) {
    const auto again = create<IIndexedGUIDSets>(CLSID_IndexedGUIDSets);
    for (const int32_t each : {1, 2, 3}) EXPECT_EQ(again->Add(each, first.get()), S_OK);
    const auto position = query<IEnumGUIDSet>(again);
    EXPECT_EQ(position->Reset(), S_OK);
    int32_t at = 0;
    for (; steps > 0; --steps) EXPECT_EQ(position->Next(&at, found.out()), S_OK);
    EXPECT_EQ(again->Remove(key), S_OK);
    return keys(position, false);
  };
  EXPECT_EQ(walkTwiceAndRemove(1, 2), (std::vector{1, 3}));
  EXPECT_EQ(walkTwiceAndRemove(2, 1), (std::vector{2, 3}));
}

TEST(IndexedObjectSetTest, OnlyObjectsWithoutOtherReferencesArePurged) {
  const auto set = create<IIndexedObjectSet>(CLSID_IndexedObjectSet),
             other = create<IIndexedObjectSet>(CLSID_IndexedObjectSet);
  const auto held = create<IUnknown>(CLSID_QueryFilter);
  EXPECT_EQ(set->Add(1, held.get()), S_OK);
  EXPECT_EQ(set->Add(1, held.get()), E_FAIL);
  // The temporary reference ends with the statement, so only the set still holds this object and
  // the purge must count it. The other one is also referenced by held and has to stay.
  EXPECT_EQ(set->Add(2, create<IUnknown>(CLSID_QueryFilter).get()), S_OK);
  int64_t purged = 0;
  EXPECT_EQ(set->PurgeUnused64(&purged), S_OK);
  EXPECT_EQ(purged, 1);

  const auto theirs = create<IUnknown>(CLSID_QueryFilter);
  for (const int64_t key : {1, 9}) EXPECT_EQ(other->Add(key, theirs.get()), S_OK);
  // The entries are moved, so the other set ends up empty. The key 1 is already taken and keeps
  // its object, and only 9 is added.
  EXPECT_EQ(set->AddFromSet(other.get()), S_OK);
  EXPECT_EQ(get(other, &IIndexedObjectSet::get_Count), 0);
  Ref<IUnknown> found;
  EXPECT_EQ(set->Find(1, found.out()), S_OK);
  EXPECT_EQ(found, held);

  Ref<IEnumIndexedObjects> objects;
  EXPECT_EQ(set->get_Objects(objects.out()), S_OK);
  int64_t key = 0;
  EXPECT_EQ(objects->Next(&key, found.out()), S_OK);
  EXPECT_EQ(key, 1);
  // Removes the entry that the enumerator has just given; it must still find its way to 9.
  EXPECT_EQ(set->Remove(1), S_OK);
  EXPECT_EQ(objects->Next(&key, found.out()), S_OK);
  EXPECT_EQ(key, 9);
  EXPECT_EQ(found, theirs);
  EXPECT_EQ(objects->Next(&key, found.out()), S_FALSE);
  EXPECT_EQ(key, -1);
}

TEST(IndexedObjectCacheTest, DestroyedRowsLeaveTheCache) {
  const stored::Folder folder;
  const auto workspace = stored::newWorkspace(folder.file());
  const auto table =
      stored::newTable(workspace, u"Towns", stored::newFields({stored::newField(u"ID", vornFieldTypeOID)}));
  for (int i = 0; i < 3; ++i) stored::insert(table, {});
  const auto row = [&](int64_t oid) { return stored::getRow(table, oid); };
  const auto cache = create<IObjectCache>(CLSID_IndexedObjectCache);
  auto first = row(1);
  EXPECT_EQ(cache->Add(first.get()), S_OK);
  // The rejected object shares the ObjectID and is destroyed at the end of the statement, which
  // must not remove the first from the cache.
  EXPECT_EQ(cache->Add(row(1).get()), E_FAIL);
  EXPECT_EQ(cache->Remove(row(2).get()), S_FALSE);
  Ref<IRow> found;
  EXPECT_EQ(cache->Find(1, found.out()), S_OK);
  EXPECT_EQ(found, first);
  // Removing another object with the same ObjectID deregisters the first, whose destruction then has no effect.
  const auto twin = row(1);
  EXPECT_EQ(cache->Remove(twin.get()), S_OK);
  EXPECT_EQ(cache->Add(twin.get()), S_OK);
  // found refers to the first row as well, so both references have to go before the row is
  // destroyed.
  found = first = nullptr;
  EXPECT_EQ(cache->Find(1, found.out()), S_OK);
  EXPECT_EQ(found, twin);
  found = nullptr;
  EXPECT_EQ(cache->Remove(twin.get()), S_OK);

  EXPECT_EQ(cache->Add(row(1).get()), S_OK);
  EXPECT_EQ(cache->Find(1, found.out()), S_FALSE) << "the row object was destroyed";

  const auto set = create<IIndexedObjectSet>(CLSID_IndexedObjectSet);
  const auto second = row(2);
  EXPECT_EQ(set->Add(2, second.get()), S_OK);
  EXPECT_EQ(set->Add(3, row(3).get()), S_OK);
  // The set gives up its references as its rows move to the cache, which does not keep rows alive.
  // The second row survives through the variable.
  EXPECT_EQ(cache->AddFromSet(set.get()), S_OK);
  EXPECT_EQ(get(set, &IIndexedObjectSet::get_Count), 0);
  EXPECT_EQ(get(cache, &IObjectCache::get_Count), 1) << "only the set referenced the third row";
  EXPECT_EQ(cache->Remove(second.get()), S_OK);
  EXPECT_EQ(cache->Add(second.get()), S_OK);

  // A row that left a cache by its id must not notify that cache, which may be gone.
  auto renumbered = row(1);
  {
    const auto brief = create<IObjectCache>(CLSID_IndexedObjectCache);
    EXPECT_EQ(brief->Add(renumbered.get()), S_OK);
    EXPECT_EQ(brief->RemoveByID(1), S_OK);
  }
  // A destroyed row leaves the cache even if its ObjectID has changed.
  EXPECT_EQ(cache->Add(renumbered.get()), S_OK);
  // The row was added under 1, is renumbered to 7 without being added, and is then added again
  // under 8. Its destruction must clear each entry, although its ObjectID is 8 by then.
  for (const int64_t id : {7, 8}) {
    EXPECT_EQ(query<IRowBufferImpl>(renumbered)->PutOID64(id), S_OK);
    EXPECT_EQ(id == 8 ? cache->Add(renumbered.get()) : S_OK, S_OK);
  }
  renumbered = nullptr;
  for (const int64_t id : {1, 7, 8}) EXPECT_EQ(cache->Find(id, found.out()), S_FALSE) << id;
}

}  // namespace
}  // namespace vorn
