// The features of a spatial cache, by ObjectID and by place.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>
#include <vorn/rows.h>

namespace vorn {

// A quadtree finds the features, so a search is fast even if they crowd in a small part of the extent. The order of its
// results is that of a grid of 30 by 30 cells: row by row from the bottom, and from left to right, by the first cell
// that a feature shares with the search. Features with the same first cell are in the order in which they were added.
class FeatureIndex {
 public:
  struct Entry {
    int64_t oid;
    Ref<IFeature> feature;
    WKSEnvelope bounds;
  };
  struct Found {
    int64_t rank;  // the row and the column of the first shared cell, and when the feature was added
    const Entry* entry;
  };

  // Spreads the grid over the extent, and indexes the features again. Until then, all features are in one cell.
  void cover(const WKSEnvelope& extent);

  bool contains(int64_t oid) const noexcept { return entries_.contains(oid); }
  // Does nothing if there is a feature with this ObjectID already.
  void add(int64_t oid, Ref<IFeature> feature, const WKSEnvelope& bounds);
  void remove(int64_t oid) noexcept;
  void clear() noexcept;

  // Returns the features whose bounds intersect `reach` or, if that is empty, that share a cell with the window.
  std::vector<Found> find(const std::optional<WKSEnvelope>& reach, const WKSEnvelope& window) const;

 private:
  struct Item {
    WKSEnvelope cells;  // the bounds in the grid: (1.5, 0) is the middle of the lower edge of the second cell
    int64_t number;     // increases with each added feature
    const Entry* entry;
  };
  // A square of the grid. An item belongs to the smallest square that has the item's lower left corner in it and is at
  // least as wide and as high as the item.
  struct Node {
    double left, bottom, side;
    std::vector<Item> items;
    std::vector<Node> quarters;  // none or four

    Node& nodeOf(const WKSEnvelope& cells) noexcept;
    void add(const Item& item);
    void split();
    void collect(const WKSEnvelope& cells, std::vector<Found>& found) const;
  };

  WKSEnvelope cellsOf(const WKSEnvelope& bounds) const noexcept;

  WKSEnvelope extent_;
  std::unordered_map<int64_t, Entry> entries_;
  Node root_{0, 0, 32, {}, {}};
  int64_t lastNumber_ = 0;
};

}  // namespace vorn
