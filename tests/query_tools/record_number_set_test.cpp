// The record number set, checked against std::set.
#include <gtest/gtest.h>

#include <random>
#include <set>

#include <vorn/errors.h>
#include <vorn/record_number_set.h>

#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

using Numbers = std::set<int64_t>;

// Builds sets over a range of 32-bit record numbers and compares their contents, upper bound and
// result codes with a model. Tests create a set here with its bounds and first members, change it
// through one of its interfaces, and read it back with numbersOf and highOf. A set must be given
// its bounds by Init before it takes numbers; later additions may raise the upper bound, but
// nothing may go below the lower one.
Ref<IRecordNumberSet> newSet(int32_t low, int32_t high, const Numbers& numbers = {}) {
  const auto set = create<IRecordNumberSet>(CLSID_RecordNumberSet);
  EXPECT_EQ(set->Init(low, high), S_OK);
  for (const int64_t number : numbers) EXPECT_EQ(query<IFIDSet>(set)->Add(number), S_OK);
  return set;
}
// Reads the members through the general id set interface, so it serves results of any kind, and
// checks order and count on the way.
Numbers numbersOf(IUnknown* object) {
  const auto set = query<IFIDSet>(object);
  const auto ids = ask(*set, &IFIDSet::get_IDs);
  Numbers numbers;
  // The insertion stands in the loop's increment, so the body compares each id with the largest
  // one before it; a duplicate or a step backwards fails.
  for (int64_t id = 0; fetched(ids->Next(&id)); numbers.insert(id))
    EXPECT_TRUE(numbers.empty() || id > *numbers.rbegin());
  EXPECT_EQ(ask(*set, &IFIDSet::Count), std::ssize(numbers));
  return numbers;
}
int32_t highOf(const Ref<IRecordNumberSet>& set) { return ask(*set, &IRecordNumberSet::get_High); }

TEST(RecordNumberSetTest, BehavesLikeAStandardSetAtBothEndsOfTheIntegers) {
  // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
  std::mt19937 random(3);
  // The last value makes low + 199 exactly INT32_MAX, the highest number that the set can be asked
  // to hold.
  for (const int32_t low : {0, 5, -100, INT32_MIN, INT32_MAX - 199}) {
    SCOPED_TRACE(low);
    const auto set = newSet(low, low + 9);
    Numbers expected;
    int32_t high = low + 9;
    for (int round = 0; round < 300; ++round) {
      const int32_t number = low + static_cast<int32_t>(random() % 200);
      // Rounds 49, 99 and so on to 299 fill the set from a random number to the end of the window.
      // From round 49 the upper bound therefore stays at low + 199.
      if (round % 50 == 49) {
        high = low + 199;
        ASSERT_EQ(set->AddRange(number, high), S_OK);
        // The counter has 64 bits because high can be INT32_MAX, where a 32-bit counter would
        // overflow before the loop could end.
        for (int64_t each = number; each <= high; ++each) expected.insert(each);
      } else if (round % 2) {
        ASSERT_EQ(set->Remove(number), expected.erase(number) ? S_OK : S_FALSE);
      } else {
        ASSERT_EQ(set->Add(number), S_OK);
        expected.insert(number);
        high = std::max(high, number);
      }
      ASSERT_EQ(numbersOf(set.get()), expected);
      ASSERT_EQ(highOf(set), high);
    }
    // The last round was a range round, so the bounds span 200 numbers, and the set and its
    // complement must share them out without overlap.
    Numbers all = numbersOf(ask(*set, &IRecordNumberSet::Complement).get());
    EXPECT_EQ(all.size() + expected.size(), 200);
    all.merge(expected);
    EXPECT_EQ(set->SetAll(), S_OK);
    EXPECT_EQ(numbersOf(set.get()), all);
    EXPECT_EQ(set->RemoveAll(), S_OK);
    EXPECT_EQ(numbersOf(set.get()), Numbers{});
    // Emptying the set keeps its bounds.
    EXPECT_EQ(highOf(set), high);
  }
}

TEST(RecordNumberSetTest, HoldsARangeOfMoreThanInt32MaxNumbers) {
  // Adding INT32_MAX stretches the range to 0 through INT32_MAX, which is 2^31 numbers, one more
  // than an int32_t can count.
  const auto set = query<IFIDSet>(newSet(0, 9, {INT32_MAX}));
  VARIANT_BOOL found = VARIANT_FALSE;
  EXPECT_EQ(set->Find(INT32_MAX, &found), S_OK);
  EXPECT_TRUE(found);
  EXPECT_EQ(ask(*set, &IFIDSet::Next), INT32_MAX);
  int64_t id = 0;
  // An exhausted enumeration keeps answering S_FALSE and sets the id to -1.
  for (int round = 0; round < 2; ++round) EXPECT_EQ(set->Next(&id), S_FALSE);
  EXPECT_EQ(id, -1);
}

TEST(RecordNumberSetTest, RefusesWhatItCannotHold) {
  const auto set = create<IRecordNumberSet>(CLSID_RecordNumberSet);
  const auto ids = query<IFIDSet64>(set);
  int64_t id = 0;
  EXPECT_EQ(set->Add(1), E_UNEXPECTED);
  EXPECT_EQ(ids->Next(&id), E_UNEXPECTED);
  EXPECT_EQ(ask(*ids, &IFIDSet64::Count), 0);
  EXPECT_EQ(set->Init(5, 3), E_INVALIDARG);
  // An upper bound one below the lower one is accepted as an empty range, while 3 is refused.
  ASSERT_EQ(set->Init(5, 4), S_OK);

  EXPECT_EQ(set->Add(4), E_FAIL);
  // A range that starts below the lower bound adds nothing, not even 5 to 7; the final check finds
  // no 5 or 6.
  EXPECT_EQ(set->AddRange(3, 7), S_FALSE);
  // The low 32 bits are 6, so a truncated value would land inside the permitted numbers.
  constexpr int64_t kWide = (int64_t{1} << 32) + 6;
  VARIANT_BOOL found = VARIANT_TRUE;
  EXPECT_EQ(ids->Add(kWide), error::ValueTooWide);
  EXPECT_EQ(ids->Delete(kWide), error::ValueTooWide);
  EXPECT_EQ(ids->Find(kWide, &found), S_FALSE);
  EXPECT_FALSE(found);

  const Variant list = makeArray(VT_I8, 5);
  // The list is taken in order: 7 is added, -1 is passed over, 9 is added, and the wide number
  // ends the call before 8 is reached.
  std::ranges::copy(std::initializer_list<int64_t>{7, -1, 9, kWide, 8}, elementsOf<int64_t>(list).begin());
  EXPECT_EQ(ids->AddList(list), error::ValueTooWide);
  EXPECT_EQ(ids->AddList(Variant(7)), E_INVALIDARG);
  EXPECT_EQ(numbersOf(set.get()), (Numbers{7, 9}));
}

TEST(RecordNumberSetTest, CombinesWithAnyIdSet) {
  const struct {
    HRESULT (IFIDSetOperator::*operation)(IFIDSet*, IFIDSet**) noexcept;
    Numbers expected;
  } cases[] = {{&IFIDSetOperator::Union, {10, 11, 12, 90}},
               {&IFIDSetOperator::Intersect, {11}},
               {&IFIDSetOperator::Difference, {10}},
               {&IFIDSetOperator::SymmetricDifference, {10, 12, 90}}};
  const auto general = create<IFIDSet>(CLSID_FIDSet);
  // Neither 3, below the lower bound of 10, nor 2^40, too wide for a record number, may appear in
  // a result, not even in the union.
  for (const int64_t id : Numbers{3, 11, 12, 90, int64_t{1} << 40}) ASSERT_EQ(general->Add(id), S_OK);
  for (const auto& [operation, expected] : cases) {
    const Ref<IFIDSet> others[] = {general, query<IFIDSet>(newSet(0, 0, {3, 11, 12, 90})),
                                   query<IFIDSet>(newSet(10, 10, {11, 12, 90}))};
    for (const auto& other : others) {
      const auto set = newSet(10, 19, {10, 11});
      Ref<IFIDSet> result;
      ASSERT_EQ((query<IFIDSetOperator>(set).get()->*operation)(other.get(), result.out()), S_OK);
      EXPECT_EQ(numbersOf(result.get()), expected);
      EXPECT_EQ(numbersOf(set.get()), (Numbers{10, 11}));
      // The third operand alone shares the lower bound 10, and its 90 raises the bound of the set
      // from 19 although its members stay the same.
      EXPECT_EQ(highOf(set), &other == &others[2] ? 90 : 19) << "only the bitwise path raises the range";
    }
  }
}

TEST(RecordNumberSetTest, BitwiseOperationsNeedEqualLowBoundsAndRaiseBothRanges) {
  const auto wide = newSet(0, 70, {1, 70}), narrow = newSet(0, 9, {1, 2});
  Ref<IRecordNumberSet> result;
  // The lower bounds 0 and 1 differ, and the refusal comes before the upper bound is touched.
  EXPECT_EQ(narrow->Union(newSet(1, 99).get(), result.out()), E_FAIL);
  EXPECT_EQ(highOf(narrow), 9);
  // The operand is widened too: narrow goes from 9 to 70 although its members are only read.
  ASSERT_EQ(wide->Difference(narrow.get(), result.out()), S_OK);
  EXPECT_EQ(numbersOf(result.get()), Numbers{70});
  EXPECT_EQ(highOf(narrow), 70);
}

TEST(RecordNumberSetTest, ClonesAreIndependentAndEnumeratorsAreLive) {
  const auto set = newSet(5, 9, {6}), clone = cloneOf(set);
  EXPECT_TRUE(equalObjects(set.get(), clone.get()));
  // The first set differs just in its upper bound and gives S_FALSE; the second has equal bounds
  // but another member and gives S_OK. Both count as unequal.
  for (const auto& [other, result] : {std::pair{newSet(5, 10, {6}), S_FALSE}, {newSet(5, 9, {7}), S_OK}}) {
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(query<IClone>(set)->IsEqual(query<IClone>(other).get(), &equal), result);
    EXPECT_FALSE(equal);
  }
  const auto ids = ask(*set, &IRecordNumberSet::get_IDs);
  EXPECT_EQ(ask(*ids, &IEnumIDs::Next), 6);
  ASSERT_EQ(set->Add(8), S_OK);
  // The enumerator was made before 8 was added and still finds it.
  EXPECT_EQ(ask(*ids, &IEnumIDs::Next), 8);
  EXPECT_FALSE(equalObjects(set.get(), clone.get()));
  EXPECT_EQ(query<IClone>(clone)->Assign(query<IClone>(set).get()), S_OK);
  EXPECT_EQ(numbersOf(clone.get()), (Numbers{6, 8}));
}

}  // namespace
}  // namespace vorn
