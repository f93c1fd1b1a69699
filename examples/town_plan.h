// The plan of the tour's town. Its unit is the block: streets run at whole numbers, and the centre is at (0, 0).
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include <vorn/geometry.h>

namespace plan {

using vorn::WKSEnvelope, vorn::WKSPoint;

constexpr int kEdge = 8;  // of the town, in blocks from the centre

// Converts a place on the plan to coordinates in metres. The waves bend the streets and make the blocks unequal.
inline WKSPoint onMap(double east, double north) {
  const double x = 150 * east + 15 * std::sin(2.4 * east) + 70 * std::sin(0.5 * north + 0.6);
  const double y = 150 * north + 15 * std::sin(2.4 * north) + 60 * std::sin(0.4 * east);
  const double turn = 0.3 + 0.2 * std::sin(0.17 * east + 0.5) + 0.2 * std::cos(0.19 * north);
  return {502000 + x * std::cos(turn) - y * std::sin(turn), 5502000 + x * std::sin(turn) + y * std::cos(turn)};
}

inline const WKSPoint kTownHall = onMap(0.18, 0.5);

// --- Areas ---------------------------------------------------------------------------------------

struct Park {
  const char16_t* name;
  WKSEnvelope area;
};
constexpr Park kParks[] = {{u"", {-kEdge, -2, kEdge, -1}},        {u"Castle Park", {-2, 0, 0, 2}},
                           {u"Abbey Green", {1, -4, 3, -3}},      {u"Lime Gardens", {1, 1, 2, 2}},
                           {u"Station Park", {-5, 2, -3, 4}},     {u"Mill Meadow", {-3, -5, -1, -4}},
                           {u"Observatory Hill", {3, -6, 5, -4}}, {u"Orchard", {4, 1, 5, 3}}};
constexpr const Park& kRiverBanks = kParks[0];
constexpr WKSEnvelope kRiver{-kEdge, -1.68, kEdge, -1.32};

inline const Park* parkAt(double east, double north) {
  for (const Park& park : kParks)
    if (park.area.Contains({east, north, east, north})) return &park;
  return nullptr;
}

// Each block outside the parks has a building around a courtyard. The margins are measured from the middle of the
// streets.
constexpr double kBuildingMargin = 0.13, kCourtyardMargin = 0.23;
inline WKSEnvelope blockAt(double east, double north, double margin) {
  const double west = std::floor(east), south = std::floor(north);
  return {west + margin, south + margin, west + 1 - margin, south + 1 - margin};
}

inline std::vector<WKSPoint> outline(const WKSEnvelope& area) {
  const WKSPoint corners[] = {
      {area.XMin, area.YMin}, {area.XMax, area.YMin}, {area.XMax, area.YMax}, {area.XMin, area.YMax}};
  std::vector<WKSPoint> points;
  for (int i = 0; i < 4; ++i) {
    const WKSPoint from = corners[i], to = corners[(i + 1) % 4];
    const double steps = std::ceil(2 * std::hypot(to.X - from.X, to.Y - from.Y));  // enough to follow the bends
    for (double step = 0; step < steps; ++step)
      points.push_back(onMap(std::lerp(from.X, to.X, step / steps), std::lerp(from.Y, to.Y, step / steps)));
  }
  return points;
}

// --- Streets -------------------------------------------------------------------------------------

// The part of a street between two crossings.
struct Street {
  bool isNorthward;
  int number, block;

  // Converts a place in this street: `along` runs from 0 to 1, and `aside` is the distance from its middle.
  WKSPoint onMap(double along, double aside = 0) const {
    return isNorthward ? plan::onMap(number + aside, block + along) : plan::onMap(block + along, number + aside);
  }
  const Park* parkBeside(double aside) const {
    return isNorthward ? parkAt(number + aside, block + 0.5) : parkAt(block + 0.5, number + aside);
  }
  bool isMain() const { return number % 3 == 0; }
  bool isBridge() const { return parkBeside(0.5) == &kRiverBanks && parkBeside(-0.5) == &kRiverBanks; }
  // Every second street crosses the river. Parks have no streets, and some small streets are missing elsewhere.
  bool exists() const {
    if (isBridge()) return number % 2 == 0;
    if (parkBeside(0.5) && parkBeside(0.5) == parkBeside(-0.5)) return false;
    return isMain() || (7 * number + 5 * block + 3 * isNorthward) % 6 != 0;
  }
};

inline std::vector<Street> streets() {
  std::vector<Street> streets;
  for (const bool isNorthward : {false, true})
    for (int number = -kEdge; number <= kEdge; ++number)
      for (int block = -kEdge; block < kEdge; ++block)
        if (const Street street{isNorthward, number, block}; street.exists()) streets.push_back(street);
  return streets;
}

// --- Trees ---------------------------------------------------------------------------------------

enum TreeKind : int32_t { StreetTree = 1, ParkTree = 2, GardenTree = 3 };
constexpr int kSpeciesCount = 5;

struct Tree {
  TreeKind kind;
  WKSPoint place;
  int species;
  double height;
};

// Plants rows of one species along the streets, and a mixture in the parks and courtyards.
inline std::vector<Tree> trees(size_t count, std::mt19937& random) {
  const auto between = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
  std::vector<Tree> trees;
  for (const Street& street : streets()) {
    if (street.isBridge() || (street.number + kEdge) % 4 == 1) continue;
    const int variety = 3 * (street.number + kEdge) + street.isNorthward;
    for (int i = 1; i <= 8; ++i)
      for (const double side : {-0.08, 0.08})
        if (between(0, 1) < 0.9)
          trees.push_back(
              {StreetTree, street.onMap(i / 9.0, side), variety % kSpeciesCount, 10 + variety % 12 + between(-3, 3)});
  }
  while (trees.size() < count) {
    const double east = between(-kEdge, kEdge), north = between(-kEdge, kEdge), room = 0.05;
    const Park* park = parkAt(east, north);
    const WKSEnvelope area = park ? park->area : blockAt(east, north, kCourtyardMargin);
    if (park == &kRiverBanks || !area.Contains({east - room, north - room, east + room, north + room})) continue;
    const int species = static_cast<int>(random() % kSpeciesCount);
    trees.push_back({park ? ParkTree : GardenTree, onMap(east, north), species, between(2, 38)});
  }
  std::shuffle(trees.begin(), trees.end(), random);  // so that the first rows of a search are not all alike
  return trees;
}

}  // namespace plan
