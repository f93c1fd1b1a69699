/*
 * Runs the same random edits on a BitSet and on a std::set and compares their members after each
 * round. The combining operations are then checked through identities, such as a set joined with
 * its complement being full. The seed is fixed, so a failure can be repeated.
 */
#include "framework/collections/bit_set.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace vorn {
namespace {

// Next returns the first member after the given index, hence the start at -1, and a negative
// number at the end.
std::set<int64_t> members(const BitSet& bits) {
  std::set<int64_t> found;
  for (int64_t i = bits.Next(-1); i >= 0; i = bits.Next(i)) found.insert(i);
  EXPECT_EQ(bits.Count(), std::ssize(found));
  return found;
}

// Compares with std::set, at sizes on both sides of a word boundary.
TEST(BitSetTest, MatchesASetOfIntegers) {
  std::mt19937 random(7);
  for (const int64_t size : {1, 31, 32, 33, 64, 200}) {
    SCOPED_TRACE(size);
    BitSet bits(size);
    std::set<int64_t> expected;
    std::uniform_int_distribution<int64_t> any(0, size - 1);
    for (int round = 0; round < 200; ++round) {
      const int64_t a = any(random), b = any(random);
      if (round % 7 == 0) {
        // If a is greater than b, the range is empty and no bit may change.
        bits.SetRange(a, b);
        for (int64_t i = a; i <= b; ++i) expected.insert(i);
      } else {
        // Clearing comes first, so the bit ends up set when a equals b.
        bits.Clear(a);
        expected.erase(a);
        bits.Set(b);
        expected.insert(b);
      }
      ASSERT_EQ(members(bits), expected);
      ASSERT_EQ(bits.Test(a), expected.contains(a));
    }
    const BitSet before = bits;
    bits.Not();
    for (const int64_t i : members(bits)) EXPECT_FALSE(expected.contains(i));
    EXPECT_EQ(bits.Count(), size - before.Count()) << "bits past the end are not counted";
    bits.Or(before);
    EXPECT_EQ(bits.Count(), size);
    // Removing the old members from the full set leaves the complement, which shares nothing with
    // them.
    bits.XOr(before);
    bits.And(before);
    EXPECT_EQ(bits.Count(), 0);
    bits.SetAll();
    bits.Extend(40);
    EXPECT_EQ(bits.Count(), size) << "new bits are clear";
    EXPECT_EQ(members(BitSet(before.size(), before.Export())), expected);
  }
  EXPECT_EQ(BitSet().Next(-1), -1);
}

}  // namespace
}  // namespace vorn
