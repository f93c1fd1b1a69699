/*
 * Keeps features in a hash map by ObjectID, and pointers to them in each grid cell that their
 * bounds cover. add stores the cell range in the entry and remove walks the same range, so no list
 * is missed. The pointers stay valid because an unordered_map does not move its elements as it
 * grows, but they must leave the cells before the entry leaves the map.
 */
#include "records/cache/feature_grid.h"

#include <algorithm>

namespace vorn {

void FeatureGrid::cover(const WKSEnvelope& extent) {
  std::vector<Entry> held;
  held.reserve(entries_.size());
  for (auto& [oid, entry] : entries_) held.push_back(std::move(entry));
  std::ranges::sort(held, {}, &Entry::oid);
  clear();
  extent_ = extent;
  for (Entry& entry : held) add(entry.oid, std::move(entry.feature), entry.bounds);
}

void FeatureGrid::add(int64_t oid, Ref<IFeature> feature, const WKSEnvelope& bounds) {
  const auto [place, isNew] = entries_.try_emplace(oid, Entry{oid, std::move(feature), bounds, cellsOf(bounds)});
  if (!isNew) return;
  const Entry& entry = place->second;
  try {
    forEachCell(entry.cells, [&](int row, int column) { cells_[row][column].push_back(&entry); });
  } catch (...) {
    // Perhaps only some cells list the entry by now; erasing from the others finds nothing.
    remove(oid);
    throw;
  }
}

void FeatureGrid::remove(int64_t oid) noexcept {
  const auto place = entries_.find(oid);
  if (place == entries_.end()) return;
  const Entry& entry = place->second;
  forEachCell(entry.cells, [&](int row, int column) { std::erase(cells_[row][column], &entry); });
  entries_.erase(place);
}

void FeatureGrid::clear() noexcept {
  for (auto& row : cells_) row.fill({});
  entries_.clear();
}

// A coordinate belongs to the nearest multiple of the cell size, not to the cell that contains it. The order of a
// search's results depends on this.
FeatureGrid::Cells FeatureGrid::cellsOf(const WKSEnvelope& bounds) const noexcept {
  const auto cell = [](double at, double min, double max) {
    // With an extent from 0 to 300, 14 gives 1.9 and cell 1, 16 gives 2.1 and cell 2, and 300
    // gives 30.5, limited to cell 29.
    const double size = (max - min) / kSize, place = (at - min) / size + 0.5;
    return size > 0 && place > 0 ? static_cast<int>(std::min<double>(place, kSize - 1)) : 0;  // 0 for NaN too
  };
  const auto column = [&](double x) { return cell(x, extent_.XMin, extent_.XMax); };
  const auto row = [&](double y) { return cell(y, extent_.YMin, extent_.YMax); };
  return {column(bounds.XMin), column(bounds.XMax), row(bounds.YMin), row(bounds.YMax)};
}

}  // namespace vorn
