/*
 * Keeps running statistics, so that no value has to be stored. AddValue updates all totals
 * together, and the getters can be read at any time, because Complete has nothing left to work
 * out.
 */
#include <cmath>
#include <limits>

#include <vorn/statistics.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class StatisticsCalculator final
    : public Implements<StatisticsCalculator, IStatisticsAccumulator, IComputedStatistics> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StatisticsCalculator, .name = u"StatisticsCalculator"};

  // Uses Welford's algorithm. Summing the squares of the values would lose precision for large values.
  HRESULT AddValue(double value) noexcept override {
    // A single NaN would turn the sum and the mean into NaN for good.
    if (std::isnan(value)) return S_FALSE;
    ++count_;
    sum_ += value;
    // fmin and fmax ignore a NaN operand, so the first value replaces the initial NaN.
    minimum_ = std::fmin(minimum_, value);
    maximum_ = std::fmax(maximum_, value);
    const double distance = value - mean_;
    mean_ += distance / static_cast<double>(count_);
    // Multiplies the distances from the old and the new mean. For 2 and 4 these are 2 and 1, so
    // squares_ becomes 2.
    squares_ += distance * (value - mean_);
    return S_OK;
  }
  HRESULT Complete() noexcept override { return S_OK; }

  HRESULT get_Count(int64_t* count) noexcept override { return answer(count, count_); }
  HRESULT get_Minimum(double* minimum) noexcept override { return answer(minimum, minimum_); }
  HRESULT get_Maximum(double* maximum) noexcept override { return answer(maximum, maximum_); }
  HRESULT get_Sum(double* sum) noexcept override { return answer(sum, sum_); }
  HRESULT get_Mean(double* mean) noexcept override { return answer(mean, count_ ? mean_ : kNaN); }
  HRESULT get_StandardDeviation(double* deviation) noexcept override {
    // Divides by one less than the count, as for a sample; fewer than two values give 0.
    return answer(deviation, count_ > 1 ? std::sqrt(squares_ / static_cast<double>(count_ - 1)) : 0.0);
  }

 private:
  static constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

  int64_t count_ = 0;
  double sum_ = 0, mean_ = 0, squares_ = 0;
  double minimum_ = kNaN, maximum_ = kNaN;
};

}  // namespace vorn
