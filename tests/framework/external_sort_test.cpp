/*
 * Checks that sorting returns all added records, and keeps equal ones in the order of their
 * addition. Records go in through Add, Sort is called once, and Next returns them one by one until
 * it gives null. The comparison comes from the caller and may even contradict itself.
 */
#include "framework/collections/external_sort.h"

#include <gtest/gtest.h>

#include <string>

namespace vorn {
namespace {

std::string_view text(const SortElement& element) { return {static_cast<const char*>(element.record), element.size}; }

struct ByFirstLetter final : SortFunction {
  int32_t Compare(const SortElement& a, const SortElement& b) override { return text(a)[0] - text(b)[0]; }
};

TEST(ExternalSortTest, KeepsTheOrderOfEqualRecords) {
  ByFirstLetter function;
  for (const size_t count : {0, 1, 2, 7, 1000}) {
    ExternalSort sort(function);
    for (size_t i = 0; i < count; ++i) {
      // The letter is the sort key, the dots vary the record size, and the number rises with i: 8
      // gives "b..10008". Starting at 10000 keeps all numbers at five digits, so comparing them as
      // text matches their order.
      const std::string record = char('a' + i * 7 % 5) + std::string(i % 3, '.') + std::to_string(10'000 + i);
      // The record is destroyed after each pass, so Add must copy its bytes.
      sort.Add(static_cast<uint32_t>(record.size()), record.data());
    }
    sort.Sort();
    std::string last;
    for (size_t i = 0; i < count; ++i) {
      const SortElement* element = sort.Next();
      ASSERT_TRUE(element);
      std::string record(text(*element));
      std::erase(record, '.');
      // Without the dots, records must rise strictly: by letter, then by number within a letter. A
      // swap of two equal keys would break this.
      EXPECT_LT(last, record);
      last = record;
    }
    EXPECT_FALSE(sort.Next());
  }
}

// A caller's comparison need not be a consistent ordering.
struct Contradicting final : SortFunction {
  // Returns -1, 0 and 1 in turn, whatever the records are.
  int32_t Compare(const SortElement&, const SortElement&) override { return calls_++ % 3 - 1; }
  int32_t calls_ = 0;
};

TEST(ExternalSortTest, SurvivesAnInconsistentComparison) {
  Contradicting function;
  ExternalSort sort(function);
  int64_t sum = 0;
  for (int32_t i = 0; i < 1000; ++i) sort.Add(sizeof i, &i);
  sort.Sort();
  while (const SortElement* element = sort.Next()) sum += *static_cast<const int32_t*>(element->record);
  EXPECT_EQ(sum, 1000 * 999 / 2) << "each record is returned once";
}

}  // namespace
}  // namespace vorn
