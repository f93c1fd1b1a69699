/*
 * Works out cell sizes for the grid of a spatial index from the features of a class. Both public
 * calculations go through calculate, which handles point classes by their average density and
 * other classes by the extents of their features, collected in a GridSizeCalc. The result stays in
 * grid_ and is read level by level with get_GridSize, so a calculation must run first. Levels that
 * were not needed, or not reached because of a failure, read as 0.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/grid_size.h>
#include <vorn/tables.h>

#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "core/workspace/cancellation.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Derives a grid from the sizes of features. Cells should be a few times as large as a feature, so
// that most features lie in one cell and no cell holds too many. Features that would span many cells
// get a coarser level.
class GridSizeCalc {
 public:
  using Sizes = std::array<double, 3>;

  // Returns false for an empty envelope.
  bool AddEnvelope(IEnvelope& envelope) {
    // The longer side stands for the feature, so an extent of 10 by 4 counts as 10.
    const double size = std::max(ask(envelope, &IEnvelope::get_Width), ask(envelope, &IEnvelope::get_Height));
    // A size of 0 is accepted but not recorded, since it could only pull the cell size towards 0.
    // The test below is false for NaN as well as for negative sizes.
    if (size > 0) sizes_.push_back(size);
    return size >= 0;
  }

  // Drops sizes that lie more than three quartile spreads above the upper quartile. For 1, 2, 3,
  // 4, 5, 6, 7, 100 the quartiles taken are 3 and 7, the spread is 4 and the limit is 19, so only
  // 100 goes. A size equal to the limit stays.
  void RemoveRightHandOutlier() {
    if (sizes_.empty()) return;
    std::ranges::sort(sizes_);
    const double upper = sizes_[sizes_.size() * 3 / 4], spread = upper - sizes_[sizes_.size() / 4];
    constexpr double kFarOut = 3;
    sizes_.erase(std::ranges::upper_bound(sizes_, upper + kFarOut * spread), sizes_.end());
  }

  // Each level takes three times the median of the sizes still left, then passes on only the sizes
  // above three times that cell. For 1, 2, 3, 40 the first median is 3 and the cell 9; only 40
  // exceeds 27, so the second cell is 120 and the third stays 0. Each level used is thus coarser
  // than the one before.
  Sizes GetGridSizes() {
    std::ranges::sort(sizes_);
    Sizes grid{};
    auto rest = sizes_.begin();
    for (double& cell : grid) {
      if (rest == sizes_.end()) break;
      constexpr double kCellsPerFeature = 3;
      cell = kCellsPerFeature * rest[(sizes_.end() - rest) / 2];
      // The search needs sorted sizes. It also moves past at least the median, because every
      // recorded size is positive.
      rest = std::upper_bound(rest, sizes_.end(), kCellsPerFeature * cell);
    }
    return grid;
  }

 private:
  std::vector<double> sizes_;
};

// Throws if any step towards the geometry definition yields nothing, so it must be called inside
// guard, as calculate does.
vornGeometryType shapeTypeOf(IFeatureClass& featureClass) {
  const auto fields = ask(featureClass, &IFeatureClass::get_Fields);
  const BString name = ask(featureClass, &IFeatureClass::get_ShapeFieldName);
  const auto shape = fields ? fieldNamed(*fields, name.view()) : nullptr;
  const auto definition = shape ? ask(*shape, &IField::get_GeometryDef) : nullptr;
  if (!definition) throw Failure(E_FAIL, u"The feature class has no geometry definition.");
  return ask(*definition, &IGeometryDef::get_GeometryType);
}

}  // namespace

class GridSizeCalculator final : public Implements<GridSizeCalculator, IGridSizeCalculator> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GridSizeCalculator, .name = u"GridSizeCalculator"};

  HRESULT Calculate(IFeatureClass* featureClass, ITrackCancel* tracker) noexcept override {
    return calculate(featureClass, tracker, false);
  }
  HRESULT CalculateRemovingOutlier(IFeatureClass* featureClass, ITrackCancel* tracker) noexcept override {
    return calculate(featureClass, tracker, true);
  }
  HRESULT get_GridSize(int32_t level, double* size) noexcept override {
    RETURN_IF_FAILED(clearOut(size));
    // Valid levels are 0 to 2.
    if (level < 0 || level >= std::ssize(grid_)) return E_UNEXPECTED;
    return answer(size, grid_[level]);
  }

 private:
  HRESULT calculate(IFeatureClass* featureClass, ITrackCancel* tracker, bool withoutOutlier) noexcept {
    if (!featureClass) return E_POINTER;
    // Cleared before the work starts, so a failed run does not leave the sizes of an earlier class
    // behind. A null class returns before this and keeps them.
    grid_ = {};
    return guard([&] {
      // Outlier removal has no effect on this path, because no sizes are collected for points.
      if (shapeTypeOf(*featureClass) == vornGeometryPoint) return fromDensity(*featureClass);
      GridSizeCalc extents = extentsOf(*featureClass, tracker);
      if (withoutOutlier) extents.RemoveRightHandOutlier();
      grid_ = extents.GetGridSizes();
      return S_OK;
    });
  }

  // Points have no size, so the cell size is chosen to give one point per cell if they were spread evenly.
  HRESULT fromDensity(IFeatureClass& featureClass) {
    const auto table = query<ITable>(&featureClass);
    const auto dataset = query<IGeoDataset>(&featureClass);
    if (!table || !dataset) return E_NOINTERFACE;
    int64_t count = 0;
    check(table->RowCount(nullptr, &count));
    // Without rows there is no density to compute, and the division below would be by zero. The
    // grid stays at 0.
    if (count <= 0) return S_FALSE;
    const auto extent = ask(*dataset, &IGeoDataset::get_Extent);
    if (!extent) return E_FAIL;
    const double area = ask(*extent, &IEnvelope::get_Width) * ask(*extent, &IEnvelope::get_Height);
    // Written as a negation so that NaN is caught too. Points on one vertical or horizontal line
    // also end here, as their extent has no area.
    if (!(area > 0)) return S_FALSE;
    // For 400 points in an extent of 200 by 50, each point has an area of 25, which gives a cell
    // size of 5. Only the first level is set.
    grid_[0] = std::sqrt(area / static_cast<double>(count));
    return S_OK;
  }

  static GridSizeCalc extentsOf(IFeatureClass& featureClass, ITrackCancel* tracker) {
    const auto filter = newFilter(ask(featureClass, &IFeatureClass::get_ShapeFieldName).view());
    Ref<IFeatureCursor> cursor;
    check(featureClass.Search(filter.get(), VARIANT_TRUE, cursor.out()));
    constexpr int64_t kCancelCheckInterval = 1000;
    GridSizeCalc extents;
    int64_t added = 0;
    for (Ref<IFeature> feature; fetched(cursor->NextFeature(feature.out())) && feature;) {
      Ref<IEnvelope> extent;
      // Features without a usable extent are skipped and do not advance the count that paces the
      // cancel check.
      if (!hasValue(feature->get_Extent(extent.out())) || !extent || !extents.AddEnvelope(*extent)) continue;
      // The tracker is asked at the first counted feature, then at the 1001st, and so on.
      if (added++ % kCancelCheckInterval == 0 && isCancelled(tracker)) throw Failure(E_ABORT);
    }
    // Features of size 0 were counted, so a class holding only those succeeds with every level at
    // 0. This failure means that no feature had a usable extent.
    if (!added) throw Failure(E_FAIL);
    return extents;
  }

  GridSizeCalc::Sizes grid_{};
};

}  // namespace vorn
