/*
 * Finds features by place with a quadtree, then sorts them into the order of a coarse grid. Each
 * feature has an entry in a map by ObjectID and one item in the tree, placed by its bounds in grid
 * units. remove computes those units again to reach the same node, so the extent may change only
 * while the tree is empty, as cover ensures. find collects by grid units and, given a reach,
 * compares the real bounds afterwards.
 */
#include "records/cache/feature_index.h"

#include <algorithm>
#include <cmath>

namespace vorn {

void FeatureIndex::cover(const WKSEnvelope& extent) {
  std::vector<Entry> held;
  held.reserve(entries_.size());
  for (auto& [oid, entry] : entries_) held.push_back(std::move(entry));
  // The map's own order is unspecified. Sorting makes the new numbers, and so the order within a
  // cell, follow the ObjectIDs.
  std::ranges::sort(held, {}, &Entry::oid);
  clear();
  extent_ = extent;
  for (Entry& entry : held) add(entry.oid, std::move(entry.feature), entry.bounds);
}

void FeatureIndex::add(int64_t oid, Ref<IFeature> feature, const WKSEnvelope& bounds) {
  const auto [place, isNew] = entries_.try_emplace(oid, Entry{oid, std::move(feature), bounds});
  if (!isNew) return;
  try {
    root_.add({cellsOf(bounds), ++lastNumber_, &place->second});
  } catch (...) {
    remove(oid);
    throw;
  }
}

void FeatureIndex::remove(int64_t oid) noexcept {
  const auto place = entries_.find(oid);
  if (place == entries_.end()) return;
  std::erase_if(root_.nodeOf(cellsOf(place->second.bounds)).items,
                [&](const Item& item) { return item.entry == &place->second; });
  entries_.erase(place);
}

void FeatureIndex::clear() noexcept {
  root_.items = {};
  root_.quarters = {};
  entries_.clear();
}

std::vector<FeatureIndex::Found> FeatureIndex::find(const std::optional<WKSEnvelope>& reach,
                                                    const WKSEnvelope& window) const {
  WKSEnvelope cells = cellsOf(reach.value_or(window));
  if (!reach) {
    // The window grows to whole cells: 1.9 to 2.1 becomes 1 to just under 3. An end of exactly 3
    // would reach into the next cell.
    const auto endOfCell = [](double at) { return std::nextafter(std::floor(at) + 1, 0); };
    cells = {std::floor(cells.XMin), std::floor(cells.YMin), endOfCell(cells.XMax), endOfCell(cells.YMax)};
  }
  std::vector<Found> found;
  root_.collect(cells, found);
  if (reach) std::erase_if(found, [&](const Found& at) { return !reach->Intersects(at.entry->bounds); });
  std::ranges::sort(found, {}, &Found::rank);
  return found;
}

// A coordinate belongs to the nearest multiple of the cell size, not to the cell that contains it. The order of a
// search's results depends on this. The last cell includes what lies beyond it, scaled to fit.
WKSEnvelope FeatureIndex::cellsOf(const WKSEnvelope& bounds) const noexcept {
  const auto cell = [](double at, double min, double max) {
    constexpr int kSize = 30, kLast = kSize - 1;
    const double size = (max - min) / kSize, place = (at - min) / size + 0.5;
    if (!(size > 0 && place > 0)) return 0.0;  // for NaN too
    // Here 30.5 becomes 29.75, and no result exceeds 29.99, so each lower left corner lies inside
    // the root square of side 32.
    return place < kLast ? place : kLast + std::min((place - kLast) / 2, 0.99);
  };
  const auto x = [&](double at) { return cell(at, extent_.XMin, extent_.XMax); };
  const auto y = [&](double at) { return cell(at, extent_.YMin, extent_.YMax); };
  return {x(bounds.XMin), y(bounds.YMin), x(bounds.XMax), y(bounds.YMax)};
}

FeatureIndex::Node& FeatureIndex::Node::nodeOf(const WKSEnvelope& cells) noexcept {
  const double half = side / 2;
  if (quarters.empty() || cells.XMax - cells.XMin > half || cells.YMax - cells.YMin > half) return *this;
  // The numbering must match the order in which split creates the quarters. In the root, a small
  // item with its corner at (3, 20) goes to quarter 2, the upper left.
  return quarters[(cells.XMin >= left + half ? 1 : 0) + (cells.YMin >= bottom + half ? 2 : 0)].nodeOf(cells);
}

void FeatureIndex::Node::add(const Item& item) {
  constexpr size_t kMostItems = 16;
  constexpr double kLeastSide = 1e-9;  // for any number of features in one place
  Node& node = nodeOf(item.cells);
  node.items.push_back(item);
  // The 17th item divides a square. Items too large for a quarter stay behind, so a divided square
  // may hold more than 16.
  if (node.quarters.empty() && node.items.size() > kMostItems && node.side > kLeastSide) node.split();
}

void FeatureIndex::Node::split() {
  const double half = side / 2;
  // The new node is built aside, so an exception leaves this one as it was.
  Node divided{left, bottom, side, {}, {}};
  for (const double y : {bottom, bottom + half})
    for (const double x : {left, left + half}) divided.quarters.push_back({x, y, half, {}, {}});
  for (const Item& item : items) divided.nodeOf(item.cells).items.push_back(item);
  *this = std::move(divided);
}

void FeatureIndex::Node::collect(const WKSEnvelope& cells, std::vector<Found>& found) const {
  // An item may extend beyond the upper right of its square, by no more than the square's side.
  if (!cells.Intersects({left, bottom, left + 2 * side, bottom + 2 * side})) return;
  for (const auto& [own, number, entry] : items) {
    if (!cells.Intersects(own)) continue;
    const auto row = static_cast<int64_t>(std::max(cells.YMin, own.YMin));
    const auto column = static_cast<int64_t>(std::max(cells.XMin, own.XMin));
    // The column fits in five bits and the number in the lower 48: row 2 and column 3 put 67 above
    // the number.
    found.push_back({(row << 5 | column) << 48 | number, entry});
  }
  for (const Node& quarter : quarters) quarter.collect(cells, found);
}

}  // namespace vorn
