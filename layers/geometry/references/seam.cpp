#include "geometry/references/seam.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

namespace vorn::geometry {
namespace {

struct Vertex {
  WKSPoint place;
  Measures measures;
  uint32_t source;
};
using Vertices = std::vector<Vertex>;

// The meridians that differ from the map's western edge by whole turns divide the longitudes into cells. Cell 0 is the
// map itself, and every other cell is moved there.
class Cells {
 public:
  explicit Cells(const Seam& seam) : seam_(seam) {}

  double edge(double number) const noexcept { return seam_.west + number * seam_.turn; }
  double nearestEdge(double longitude) const noexcept { return std::round((longitude - seam_.west) / seam_.turn); }
  bool isOnEdge(const Vertex& vertex) const noexcept { return vertex.place.X == edge(nearestEdge(vertex.place.X)); }
  // Returns the cell of a segment that crosses no edge, or nothing for one along an edge.
  std::optional<double> cellOf(const Vertex& a, const Vertex& b) const noexcept {
    if (a.place.X == b.place.X && isOnEdge(a)) return std::nullopt;
    return std::floor(((a.place.X + b.place.X) / 2 - seam_.west) / seam_.turn);
  }

  // Appends a vertex, and before it one at each edge that the segment to it crosses.
  void append(Vertices& path, Vertex next) const {
    if (const double line = edge(nearestEdge(next.place.X)); std::abs(next.place.X - line) <= seam_.tolerance) {
      next.place.X = line;
      next.source = kOnEdge;
    }
    if (!path.empty()) {
      const Vertex last = path.back();
      const double step = next.place.X > last.place.X ? 1 : -1;
      for (double number = nearestEdge(last.place.X); step * (next.place.X - edge(number)) > 0; number += step) {
        if (!(step * (edge(number) - last.place.X) > 0)) continue;
        const double ratio = (edge(number) - last.place.X) / (next.place.X - last.place.X);
        path.push_back({{edge(number), std::lerp(last.place.Y, next.place.Y, ratio)},
                        between(last.measures, next.measures, ratio),
                        kOnEdge});
      }
    }
    path.push_back(next);
  }

  // Divides a path into its runs within one cell, and moves them to the map. A stretch along an edge between two cells
  // belongs to the first, but for an area to neither: joining the runs may lead back along it.
  std::vector<Vertices> runsOf(const Vertices& path, bool isArea) const {
    std::vector<Vertices> runs;
    std::optional<double> current;
    size_t begin = 0;
    const auto add = [&](size_t end, double cell) {
      Vertices& run = runs.emplace_back(path.begin() + begin, path.begin() + end + 1);
      for (Vertex& vertex : run) {
        if (vertex.source == kOnEdge)
          vertex.place.X = edge(nearestEdge(vertex.place.X) - cell);
        else if (cell != 0)
          vertex.place.X -= cell * seam_.turn;
      }
    };
    for (size_t i = 1; i < path.size(); ++i) {
      const std::optional<double> cell = cellOf(path[i - 1], path[i]);
      if (cell && current && *cell != *current) {
        size_t end = i - 1;
        while (isArea && end > begin && !cellOf(path[end - 1], path[end])) --end;
        add(end, *current);
        begin = i - 1;
      }
      if (cell) current = cell;
    }
    // A path that lies on one of the map's two edges, which have the numbers 0 and 1, stays there.
    const double first = nearestEdge(path[0].place.X);
    add(path.size() - 1, current.value_or(first == 1 ? 0 : first));
    return runs;
  }

 private:
  const Seam seam_;
};

class SeamCutter {
 public:
  SeamCutter(const Shape& shape, bool isArea, const Seam& seam, Poles inside)
      : shape_(shape),
        seam_(seam),
        cells_(seam),
        inside_(inside),
        result_{Shape(isArea ? vornGeometryPolygon : vornGeometryPolyline), {}} {
    result_.shape.hasZ = shape.hasZ;
    result_.shape.hasM = shape.hasM;
  }

  SeamCut run() {
    const bool isArea = result_.shape.hasRings();
    for (size_t part = 0; part < shape_.partCount(); ++part)
      isArea ? addRing(shape_.part(part)) : addLine(shape_.part(part));
    if (!runs_.empty())
      joinRuns();
    else if (isArea && inside_.south && inside_.north && !shape_.points.empty())
      addPart({corner(0, -1, vertexAt(0)), corner(0, 1, vertexAt(0)), corner(1, 1, vertexAt(0)),
               corner(1, -1, vertexAt(0)), corner(0, -1, vertexAt(0))});
    return std::move(result_);
  }

 private:
  Vertex vertexAt(size_t i) const { return {shape_.points[i], shape_.measuresAt(i), static_cast<uint32_t>(i)}; }
  Vertex corner(int edge, int hemisphere, const Vertex& like) const {
    return {{cells_.edge(edge), hemisphere * seam_.turn / 4}, like.measures, kOnEdge};
  }

  // Returns the vertices of a part with those at the edges. A ring may start at any of its vertices.
  Vertices pathOf(Range range, size_t start) const {
    Vertices path;
    for (size_t i = start; i < range.end; ++i) cells_.append(path, vertexAt(i));
    const double turns = std::round((shape_.points[range.end - 1].X - shape_.points[range.begin].X) / seam_.turn);
    for (size_t i = range.begin + 1; i <= start; ++i) {
      Vertex vertex = vertexAt(i);
      vertex.place.X += turns * seam_.turn;
      cells_.append(path, vertex);
    }
    return path;
  }

  void addLine(Range range) {
    for (const Vertices& run : cells_.runsOf(pathOf(range, range.begin), false)) addPart(run);
  }
  void addRing(Range range) {
    const Vertices path = pathOf(range, range.begin);
    std::vector<Vertices> runs = cells_.runsOf(path, true);
    const bool isClosed = std::abs(path.back().place.X - path.front().place.X) < seam_.turn / 2;
    if (runs.size() == 1 && isClosed) return addPart(runs[0]);
    // The ends of the runs must lie on the edges, so the first and the last run are joined at a vertex between them.
    size_t start = range.begin;
    while (start + 1 < range.end && cells_.isOnEdge(snapped(start))) ++start;
    if (start > range.begin) runs = cells_.runsOf(pathOf(range, start), true);
    Vertices& last = runs.back();
    if (runs.size() > 1) {
      last.insert(last.end(), runs[0].begin() + 1, runs[0].end());
      runs.erase(runs.begin());
    }
    std::ranges::move(runs, std::back_inserter(runs_));
  }
  Vertex snapped(size_t i) const {
    Vertices single;
    cells_.append(single, vertexAt(i));
    return single[0];
  }

  void addPart(const Vertices& vertices) {
    Shape& shape = result_.shape;
    if (!shape.points.empty()) shape.breaks.push_back(static_cast<uint32_t>(shape.points.size()));
    for (const Vertex& vertex : vertices) {
      shape.append(vertex.place, vertex.measures);
      result_.sources.push_back(vertex.source);
    }
  }

  // Along an edge, the inside and the outside of the area alternate at the ends of the runs. So each end is joined to
  // its neighbour, starting from the south. A pole inside the area joins the ends next to it on the two edges.
  void joinRuns() {
    struct End {
      size_t run;
      bool isLast;
    };
    const auto vertexOf = [&](End end) -> const Vertex& {
      return end.isLast ? runs_[end.run].back() : runs_[end.run].front();
    };
    std::array<std::vector<End>, 2> edges;  // west and east
    for (size_t run = 0; run < runs_.size(); ++run)
      for (const bool isLast : {false, true})
        edges[vertexOf({run, isLast}).place.X != cells_.edge(0)].push_back({run, isLast});

    struct Joint {
      End to{};
      int pole = 0;  // -1 or 1 if the joint follows the edge of a pole
    };
    std::vector<std::array<Joint, 2>> joints(runs_.size());
    const auto join = [&](End a, End b, int pole) {
      joints[a.run][a.isLast] = {b, pole};
      joints[b.run][b.isLast] = {a, pole};
    };
    double latitudes = 0;
    for (auto& ends : edges) {
      std::ranges::stable_sort(ends, {}, [&](End end) { return vertexOf(end).place.Y; });
      for (const End end : ends) latitudes += vertexOf(end).place.Y;
    }
    const bool hasOnePole = edges[0].size() % 2;
    const bool hasSouth =
        hasOnePole && inside_.south == inside_.north ? latitudes < 0 : inside_.south && (hasOnePole || inside_.north);
    for (const auto& ends : edges)
      for (size_t i = hasSouth; i + 1 < ends.size(); i += 2) join(ends[i], ends[i + 1], 0);
    if (hasSouth) join(edges[0].front(), edges[1].front(), -1);
    if (hasSouth != hasOnePole) join(edges[0].back(), edges[1].back(), 1);

    std::vector<bool> isUsed(runs_.size());
    for (size_t first = 0; first < runs_.size(); ++first) {
      Vertices ring;
      for (End at{first, false}; !isUsed[at.run];) {
        isUsed[at.run] = true;
        const Vertices& run = runs_[at.run];
        at.isLast ? ring.insert(ring.end(), run.rbegin(), run.rend()) : ring.insert(ring.end(), run.begin(), run.end());
        const auto [to, pole] = joints[at.run][!at.isLast];
        if (pole) {
          const int side = ring.back().place.X != cells_.edge(0);
          ring.push_back(corner(side, pole, ring.back()));
          ring.push_back(corner(!side, pole, vertexOf(to)));
        }
        at = to;
      }
      if (ring.empty()) continue;
      ring.push_back(ring[0]);
      const auto repeats = [](const Vertex& a, const Vertex& b) {
        return a.source == kOnEdge && b.source == kOnEdge && a.place == b.place;
      };
      ring.erase(std::unique(ring.begin(), ring.end(), repeats), ring.end());
      addPart(ring);
    }
  }

  const Shape& shape_;
  const Seam seam_;
  const Cells cells_;
  const Poles inside_;
  std::vector<Vertices> runs_;  // the pieces of cut rings, each from one edge of the map to an edge
  SeamCut result_;
};

}  // namespace

SeamCut cutAtSeam(const Shape& shape, bool isArea, const Seam& seam, Poles inside) {
  return SeamCutter(shape, isArea, seam, inside).run();
}

}  // namespace vorn::geometry
