// The features of a spatial cache, by ObjectID and by place.
#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>
#include <vorn/rows.h>

namespace vorn {

// A grid of 30 by 30 cells. Each cell lists the features whose bounds cover it, in the order in which they came.
class FeatureGrid {
 public:
  struct Cells {
    int firstColumn, lastColumn, firstRow, lastRow;
  };
  struct Entry {
    int64_t oid;
    Ref<IFeature> feature;
    WKSEnvelope bounds;
    Cells cells;
  };

  // Spreads the cells over the extent, and indexes the features again. Until then, all features are in one cell.
  void cover(const WKSEnvelope& extent);

  bool contains(int64_t oid) const noexcept { return entries_.contains(oid); }
  // Does nothing if there is a feature with this ObjectID already.
  void add(int64_t oid, Ref<IFeature> feature, const WKSEnvelope& bounds);
  void remove(int64_t oid) noexcept;
  void clear() noexcept;

  // Calls `visit(const Entry&)` once for each feature that shares a cell with the window: row by row from the
  // bottom, and from left to right.
  template <class Visit>
  void forEachNear(const WKSEnvelope& window, Visit&& visit) const {
    const Cells near = cellsOf(window);
    forEachCell(near, [&](int row, int column) {
      for (const Entry* entry : cells_[row][column]) {
        const bool isFirstSharedCell = row == std::max(near.firstRow, entry->cells.firstRow) &&
                                       column == std::max(near.firstColumn, entry->cells.firstColumn);
        if (isFirstSharedCell) visit(*entry);
      }
    });
  }

 private:
  static constexpr int kSize = 30;

  template <class Action>
  static void forEachCell(const Cells& cells, Action&& action) {
    for (int row = cells.firstRow; row <= cells.lastRow; ++row)
      for (int column = cells.firstColumn; column <= cells.lastColumn; ++column) action(row, column);
  }
  Cells cellsOf(const WKSEnvelope& bounds) const noexcept;

  WKSEnvelope extent_;
  std::unordered_map<int64_t, Entry> entries_;
  std::array<std::array<std::vector<const Entry*>, kSize>, kSize> cells_;  // point into entries_
};

}  // namespace vorn
