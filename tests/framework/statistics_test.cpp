/*
 * Checks the statistics of no values, then of four close values near a billion, where rounding
 * errors would show. One object takes the values and gives the results through two interfaces.
 */
#include <gtest/gtest.h>

#include <cmath>

#include <vorn/ref.h>
#include <vorn/statistics.h>

namespace vorn {
namespace {

TEST(StatisticsCalculatorTest, StaysPreciseForLargeCloseValues) {
  const auto values = create<IStatisticsAccumulator>(CLSID_StatisticsCalculator);
  const auto results = query<IComputedStatistics>(values);
  const auto ask = [&](HRESULT (IComputedStatistics::*getter)(double*) noexcept) {
    // Starts at -1 so that a getter that writes nothing is noticed.
    double value = -1;
    EXPECT_EQ((results.get()->*getter)(&value), S_OK);
    return value;
  };
  EXPECT_TRUE(std::isnan(ask(&IComputedStatistics::get_Minimum)));
  EXPECT_TRUE(std::isnan(ask(&IComputedStatistics::get_Mean)));
  EXPECT_EQ(ask(&IComputedStatistics::get_StandardDeviation), 0);
  // Adding to NaN gives NaN, which is accepted but not counted, so four values remain.
  for (const double value : {4.0, 7.0, double(NAN), 13.0, 16.0}) EXPECT_GE(values->AddValue(1e9 + value), 0);
  EXPECT_EQ(values->Complete(), S_OK);
  int64_t count = 0;
  EXPECT_EQ(results->get_Count(&count), S_OK);
  EXPECT_EQ(count, 4);
  EXPECT_EQ(ask(&IComputedStatistics::get_Minimum), 1e9 + 4);
  EXPECT_EQ(ask(&IComputedStatistics::get_Maximum), 1e9 + 16);
  EXPECT_EQ(ask(&IComputedStatistics::get_Sum), 4e9 + 40);
  EXPECT_EQ(ask(&IComputedStatistics::get_Mean), 1e9 + 10);
  // The distances from the mean are 6, 3, 3 and 6. Their squares add up to 90, and dividing by one
  // less than the count gives 30. Subtracting sums of squares near 1e18 would lose this precision.
  EXPECT_NEAR(ask(&IComputedStatistics::get_StandardDeviation), std::sqrt(30.0), 1e-9);
}

}  // namespace
}  // namespace vorn
