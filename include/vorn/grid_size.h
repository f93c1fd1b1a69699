// Calculates grid sizes for the spatial index of a feature class.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IFeatureClass;
struct ITrackCancel;

struct IGridSizeCalculator : IUnknown {
  static constexpr Guid iid{"954FD652-F4DD-4781-B41E-73F760224BDA"};
  virtual HRESULT Calculate(IFeatureClass* featureClass, ITrackCancel* tracker) noexcept = 0;
  virtual HRESULT get_GridSize(int32_t level, double* size) noexcept = 0;  // levels 0 to 2; size 0 if not needed
  // Ignores the few features that are much larger than the rest.
  virtual HRESULT CalculateRemovingOutlier(IFeatureClass* featureClass, ITrackCancel* tracker) noexcept = 0;
};

}  // namespace vorn
