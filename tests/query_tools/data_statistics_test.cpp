// The statistics and the distinct values of a field.
#include <vorn/data_statistics.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/escape_key.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// Keeps one statistics object over a small table, so a test can run several passes on the same
// cursor and see what carries over between them.
class DataStatisticsTest : public testing::Test {
 protected:
  // Four heights, 2, 4, 9 and 5, add up to 20, and the first row has none. The species include a
  // repeated b, an a and an A that differ in case, and a missing one at the end.
  void SetUp() override {
    insert(trees, {{}, {}, u"b"});
    insert(trees, {{}, 2, u"a"});
    insert(trees, {{}, 4, u"b"});
    insert(trees, {{}, 9, u"A"});
    insert(trees, {{}, 5});
  }
  // Supplies a fresh cursor each time, since a pass uses up the rows it reads.
  void read(const char16_t* field, const Ref<IQueryFilter>& filter = {}) {
    ASSERT_EQ(statistics->put_Field(BString(field)), S_OK);
    ASSERT_EQ(statistics->putref_Cursor(search(trees, filter).get()), S_OK);
  }
  std::pair<int64_t, double> countAndSum() {
    const auto result = ask(*statistics, &IDataStatistics::ComputeStatistics);
    return {ask(*result, &IComputedStatistics::get_Count), ask(*result, &IComputedStatistics::get_Sum)};
  }
  // Joins the values in the order in which they arrive. Each species is a single letter, so the
  // length of the text is also the number of values that the tally must report.
  std::u16string uniqueValues() {
    const auto values = ask(*statistics, &IDataStatistics::CollectUniqueValues);
    std::u16string all;
    for (Variant value; fetched(values->Next(1, value.out(), nullptr));) all += view(value.bstrVal);
    EXPECT_EQ(ask(*statistics, &IDataStatistics::get_UniqueTally), std::ssize(all));
    return all;
  }
  // `prepare` runs before each of the two passes.
  template <class Prepare>
  void expectBothPassesReturn(HRESULT expected, Prepare&& prepare) {
    Ref<IComputedStatistics> result;
    Ref<IEnumVARIANT> values;
    prepare();
    EXPECT_EQ(statistics->ComputeStatistics(result.out()), expected);
    // The first pass may have consumed the cursor, so the second needs its own.
    prepare();
    EXPECT_EQ(statistics->CollectUniqueValues(values.out()), expected);
    // Neither pass may hand out a result, even when it returns S_FALSE, which does not count as a
    // failure.
    EXPECT_FALSE(result || values);
  }

  // Declared first and so destroyed last, after the table and the statistics that use its files
  // are released.
  const Folder folder;
  const Ref<ITable> trees =
      newTable(newWorkspace(folder.file()), u"Trees",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger),
                          newField(u"Species", vornFieldTypeString)}));
  const Ref<IDataStatistics> statistics = create<IDataStatistics>(CLSID_DataStatistics);
};

TEST_F(DataStatisticsTest, TimesWithinASecondAreDistinct) {
  const auto visits = newTable(newWorkspace(folder.file("visits")), u"Visits",
                               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Seen", vornFieldTypeDate)}));
  // A day has 86,400,000 milliseconds, so these times lie a thousandth of a second apart. The
  // first one is repeated, which leaves three distinct values.
  for (const int milliseconds : {1, 2, 3, 1})
    insert(visits, {{}, Variant::ofDate(45000 + milliseconds / 86'400'000.0)});
  ASSERT_EQ(statistics->put_Field(BString(u"Seen")), S_OK);
  ASSERT_EQ(statistics->putref_Cursor(search(visits).get()), S_OK);
  static_cast<void>(ask(*statistics, &IDataStatistics::CollectUniqueValues));
  EXPECT_EQ(ask(*statistics, &IDataStatistics::get_UniqueTally), 3);
}

TEST_F(DataStatisticsTest, TheLimitCountsValuesAndPassesAccumulate) {
  read(u"Height", where(u"", u"ID"));
  EXPECT_EQ(countAndSum().first, 0) << "a field that is not fetched has no values";
  read(u"Height");
  ASSERT_EQ(statistics->put_ReadLimit(3), S_OK);
  // The row without a height does not count towards the limit, so the pass reads on to 2 + 4 + 9 =
  // 15. The next pass continues with the remaining 5 and adds it to the earlier values.
  EXPECT_EQ(countAndSum(), std::pair(int64_t{3}, 15.0));
  EXPECT_EQ(ask(*statistics, &IDataStatistics::get_LimitReached), 1);
  EXPECT_EQ(countAndSum(), std::pair(int64_t{4}, 20.0));
  EXPECT_EQ(ask(*statistics, &IDataStatistics::get_LimitReached), 0);
}

TEST_F(DataStatisticsTest, EachDistinctValueIsReturnedOncePerCursor) {
  read(u"Species");
  EXPECT_EQ(uniqueValues(), u"baA");
  // The cursor is at its end, and the values already returned are not repeated.
  EXPECT_EQ(uniqueValues(), u"");
  // Puts the row without a species first, then the others by ID. Three rows give null, b and a.
  // The second pass skips the repeated b and returns A.
  read(u"Species", ordered(u"", u"ORDER BY Species IS NOT NULL, ID"));
  ASSERT_EQ(statistics->put_ReadLimit(3), S_OK);
  EXPECT_EQ(uniqueValues(), u"ba") << "the limit counts the row with null too";
  EXPECT_EQ(uniqueValues(), u"A");
}

// Finds every field at an index that its rows do not have, so that reading the value fails.
class MisleadingCursor final : public Implements<MisleadingCursor, ICursor> {
 public:
  static constexpr ClassInfo about{.name = u"MisleadingCursor"};
  explicit MisleadingCursor(Ref<ICursor> rows) : rows_(std::move(rows)) {}
  HRESULT FindField(BSTR, int32_t* index) noexcept override { return answer(index, 99); }
  HRESULT NextRow(IRow** row) noexcept override { return rows_->NextRow(row); }
  HRESULT get_Fields(IFields**) noexcept override { return E_NOTIMPL; }
  HRESULT UpdateRow(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRow() noexcept override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT Flush() noexcept override { return E_NOTIMPL; }

 private:
  const Ref<ICursor> rows_;
};

TEST_F(DataStatisticsTest, AFailureIsNotTakenForTheEndOfTheRows) {
  // Neither a field nor a cursor has been set yet.
  expectBothPassesReturn(E_FAIL, [] {});
  expectBothPassesReturn(E_INVALIDARG, [&] { read(u"Missing"); });
  // The difference reaches the smallest 64-bit integer at ID 4, where abs fails. Three rows have
  // been read by then, so the error arrives in the middle of a pass.
  expectBothPassesReturn(error::InvalidSql, [&] { read(u"Height", where(u"abs(-9223372036854775804 - ID) > 0")); });
  // Only the cursor is replaced, and the field remains Height from the step before.
  expectBothPassesReturn(error::FieldNotFound, [&] {
    ASSERT_EQ(statistics->putref_Cursor(make<MisleadingCursor, ICursor>(search(trees)).get()), S_OK);
  });
  read(u"Species");
  EXPECT_EQ(statistics->ComputeStatistics(Ref<IComputedStatistics>().out()), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(lastError(), "The field Species has a value that is not a number.");
}

TEST_F(DataStatisticsTest, EscapeCancelsAfterOneRow) {
  const EscapeKeyHook previous = SetEscapeKeyHook([]() noexcept { return true; });
  // Leaves out the row without a height, so the one row read before the cancellation contributes
  // the value 2.
  expectBothPassesReturn(S_FALSE, [&] { read(u"Height", where(u"ID > 1")); });
  // Restored before the next pass, which would otherwise be cancelled as well. That pass continues
  // on the same cursor and adds 4, 9 and 5 to the 2 already taken.
  SetEscapeKeyHook(previous);
  EXPECT_EQ(countAndSum(), std::pair(int64_t{4}, 20.0)) << "the cancelled pass's value is kept";
}

}  // namespace
}  // namespace vorn::stored
