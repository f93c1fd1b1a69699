// Statistics over numbers that are added one at a time.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

struct IStatisticsAccumulator : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"B9C43589-78B8-11D2-AE60-080009EC732A"};
  virtual HRESULT AddValue(double value) noexcept = 0;
  virtual HRESULT Complete() noexcept = 0;  // ends a pass; another may follow
};

// The statistics of all values added so far. Without values, the minimum, maximum and mean are NaN.
struct IComputedStatistics : IUnknown {
  static constexpr Guid iid{"B9C4358A-78B8-11D2-AE60-080009EC732A"};
  virtual HRESULT get_Count(int64_t* count) noexcept = 0;
  virtual HRESULT get_Minimum(double* minimum) noexcept = 0;
  virtual HRESULT get_Maximum(double* maximum) noexcept = 0;
  virtual HRESULT get_Sum(double* sum) noexcept = 0;
  virtual HRESULT get_Mean(double* mean) noexcept = 0;
  virtual HRESULT get_StandardDeviation(double* deviation) noexcept = 0;  // of a sample; 0 for under two values
};
inline constexpr Guid CLSID_StatisticsCalculator{"B9C4358C-78B8-11D2-AE60-080009EC732A"};

}  // namespace vorn
