/*
 * Checks how a BaseArray manages its memory and its elements: when the capacity grows and shrinks,
 * which indexes are accepted, and what remains after an allocation fails. The expected capacities
 * are exact, so a change of the growth rule shows up here. Failures are reported in two ways, by a
 * false result or by an exception, and the tests pin down which one applies.
 */
#include "framework/collections/base_array.h"

#include <gtest/gtest.h>

#include <vector>

#include <vorn/types.h>

#include "support/failing_memory.h"

namespace vorn {
namespace {

// Returns the initial capacity followed by each new one, so the list shows when the array was
// reallocated.
template <class T>
std::vector<int32_t> capacitiesWhileAdding(BaseArray<T>& array, int count) {
  std::vector<int32_t> capacities{array.capacity()};
  for (int i = 0; i < count; ++i) {
    EXPECT_TRUE(array.Add(T{}));
    if (array.capacity() != capacities.back()) capacities.push_back(array.capacity());
  }
  return capacities;
}

TEST(BaseArrayTest, GrowsByHalf) {
  BaseArray<int64_t> wide;
  // The new capacity is the needed count plus half, rounded down: the 9th element gives 13, the
  // 14th 21, the 22nd 33 and the 34th 51.
  EXPECT_EQ(capacitiesWhileAdding(wide, 34), (std::vector<int32_t>{8, 13, 21, 33, 51}));
  BaseArray<int32_t> narrow;
  EXPECT_EQ(capacitiesWhileAdding(narrow, 26), (std::vector<int32_t>{16, 25, 39}));
  BaseArray<VARIANT> variants;
  EXPECT_EQ(variants.capacity(), 2);
  // Clear also gives up the initial room, so growth starts from 0.
  variants.Clear();
  EXPECT_EQ(capacitiesWhileAdding(variants, 4), (std::vector<int32_t>{0, 3, 6}));
}

TEST(BaseArrayTest, ShrinksLateAndKeepsItsElements) {
  struct Case {
    int32_t room, capacity, firstCountThatShrinks, shrunk;
  };
  for (const Case& each : {Case{0, 8, 0, 8}, {199, 256, 127, 128}, {999, 1024, 682, 768}}) {
    BaseArray<int64_t> array;
    ASSERT_TRUE(array.Reset(each.room));
    ASSERT_EQ(array.capacity(), each.capacity);
    for (int i = 0; i < each.capacity; ++i) ASSERT_TRUE(array.Add(i));
    while (array.count() > each.firstCountThatShrinks) {
      EXPECT_EQ(array.capacity(), each.capacity) << array.count();
      ASSERT_TRUE(array.RemoveAt(0));
    }
    EXPECT_EQ(array.capacity(), each.shrunk);
    // Elements were removed from the front, so the last ones remain. With 127 of 256 left, the
    // first is 129.
    for (int i = 0; i < array.count(); ++i) EXPECT_EQ(array[i], each.capacity - array.count() + i);
  }
}

TEST(BaseArrayTest, RejectsIndexesOutOfRange) {
  BaseArray<int32_t> array;
  EXPECT_THROW(array.RemoveAt(0), const char*);
  // Index -1 appends and an index equal to the count does too. The array becomes 2, 3, 4, 5.
  EXPECT_TRUE(array.InsertAt(2, 0) && array.InsertAt(4, 1) && array.InsertAt(5, -1) && array.InsertAt(3, 1));
  EXPECT_THROW(static_cast<void>(array.InsertAt(9, 5)), std::out_of_range);
  EXPECT_THROW(array.RemoveAt(4), std::out_of_range);
  // Here -1 means the last element, so 5 and then 2 are removed.
  EXPECT_TRUE(array.RemoveAt(-1) && array.RemoveAt(0));
  ASSERT_EQ(array.count(), 2);
  EXPECT_EQ(array[0], 3);
  EXPECT_EQ(array[1], 4);
}

TEST(BaseArrayTest, AFailedAllocationLeavesTheArrayUnchanged) {
  BaseArray<int64_t> array;
  // Fills the initial capacity, so that the next insertion has to allocate.
  for (int i = 0; i < 8; ++i) ASSERT_TRUE(array.Add(i));
  {
    FailingMemory memory(0);
    EXPECT_FALSE(array.InsertAt(9, 3));
    EXPECT_THROW(BaseArray<int32_t>(), std::bad_alloc);
  }
  EXPECT_EQ(array.count(), 8);
  EXPECT_EQ(array[3], 3);
  EXPECT_TRUE(array.InsertAt(9, 3));
  EXPECT_EQ(array[8], 7);

  // A failed Reset, unlike a failed insertion, does not keep the old room. The array can still be
  // used afterwards.
  EXPECT_FALSE(array.Reset(-1));
  EXPECT_FALSE(array.Reset(0x7FFFFFFF)) << "exceeds the maximum block size";
  EXPECT_EQ(array.capacity(), 0);
  EXPECT_TRUE(array.Add(1));
  EXPECT_EQ(array.capacity(), 8);
}

}  // namespace
}  // namespace vorn
