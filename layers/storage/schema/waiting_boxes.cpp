#include "storage/schema/waiting_boxes.h"

#include <endian.h>
#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <span>
#include <utility>

#include <vorn/errors.h>

#include "storage/schema/schema.h"
#include "storage/schema/schema_tables.h"
#include "storage/schema/spatial_index.h"

namespace vorn::storage {
namespace {

// Limits the memory to about 400 MB. A lower limit would slow down searches, because each part of the leaves covers the
// whole area anew.
#ifdef __SANITIZE_ADDRESS__
constexpr size_t kMostBoxes = 100;  // so that the tests reach it
#else
constexpr size_t kMostBoxes = 10'000'000;
#endif

float roundedDown(double value) noexcept {
  const auto rounded = static_cast<float>(value);
  return rounded > value ? std::nextafter(rounded, -HUGE_VALF) : rounded;
}

// Twice the middle of two sides, which may be infinite.
double middle(float low, float high) noexcept { return double{std::max(low, -FLT_MAX)} + std::min(high, FLT_MAX); }

}  // namespace

// Writes an R-tree in SQLite's file format. Its table X consists of three others: X_node has the nodes, of which number
// 1 is the root, X_rowid the leaf of each box, and X_parent the parent of each other node. A node is two bytes with the
// height of the tree, which only the root needs, two with the number of its boxes, and then the boxes. All numbers are
// big-endian.
class WaitingBoxes::IndexWriter {
 public:
  IndexWriter(Connection& connection, FilledClass& filled)
      : connection_(connection),
        filled_(filled),
        index_(filled.index),
        node_(connection.prepare(fmt::format("SELECT length(data) FROM {}_node WHERE nodeno = 1", index_)).number(), 0),
        capacity_((node_.size() - kHeader) / kBox),
        lastNode_(1 + static_cast<int64_t>(filled.leaves.size())) {
    if (node_.size() < kSmallestNode) throw Failure(error::DatabaseError, u"A spatial index is damaged.");
    // The deleted rows of an earlier load may have left empty nodes. Their root stays until the new one replaces it.
    if (filled.leaves.empty())
      for (const char* part : {"node WHERE nodeno > 1", "rowid", "parent"})
        connection.run(fmt::format("DELETE FROM {}_{}", index_, part));
    insertNode_ = connection.prepare(fmt::format("REPLACE INTO {}_node (nodeno, data) VALUES (?, ?)", index_));
  }

  void writeLeaves() {
    if (filled_.boxes.empty()) return;
    std::vector<Box> boxes = std::exchange(filled_.boxes, {});
    std::vector<Link> links = writeLevel(boxes);
    std::ranges::sort(links);
    insertLinks("rowid (rowid, nodeno)", links);
    filled_.leaves.insert(filled_.leaves.end(), boxes.begin(), boxes.end());
  }
  void writeInnerNodes() {
    for (std::vector<Box> nodes = std::exchange(filled_.leaves, {}); nodes.size() > 1;) {
      ++height_;
      insertLinks("parent (nodeno, parentnode)", writeLevel(nodes));
    }
  }

 private:
  static constexpr size_t kHeader = 4, kBox = 24, kSmallestNode = 448;
  using Link = std::pair<int64_t, int64_t>;  // the number of a box and that of its node

  // Writes nodes for the boxes, and replaces the boxes by those of the nodes. The only node of a level is the root.
  std::vector<Link> writeLevel(std::vector<Box>& boxes) {
    std::vector<Link> links;
    links.reserve(boxes.size());
    // Some room is left, or each of the next insertions would split a node.
    const size_t count = boxes.size() <= capacity_ ? 1 : boxes.size() / (capacity_ * 4 / 5) + 1;
    const auto begin = [&, size = boxes.size()](size_t node) { return boxes.begin() + size * node / count; };
    const bool isRoot = count == 1 && (height_ || lastNode_ == 1);
    sortIntoTiles(boxes, count, begin);
    std::vector<Box> nodes;
    nodes.reserve(count);
    for (size_t i = 0; i < count; ++i) {
      const std::span members(begin(i), begin(i + 1));
      nodes.push_back(writeNode(isRoot ? 1 : ++lastNode_, members));
      for (const Box& box : members) links.emplace_back(box.id, nodes.back().id);
    }
    boxes = std::move(nodes);
    return links;
  }

  // Cuts the area into vertical strips, and sorts each by height, so that the boxes of one node are neighbours.
  static void sortIntoTiles(std::vector<Box>& boxes, size_t count, auto& begin) {
    std::ranges::sort(boxes, {}, [](const Box& box) { return middle(box.sides[0], box.sides[1]); });
    const auto strips = static_cast<size_t>(std::ceil(std::sqrt(count)));
    for (size_t i = 0; i < strips; ++i)
      std::ranges::sort(begin(count * i / strips), begin(count * (i + 1) / strips), {},
                        [](const Box& box) { return middle(box.sides[2], box.sides[3]); });
  }

  Box writeNode(int64_t number, std::span<const Box> members) {
    char* at = node_.data();
    const auto put = [&](auto value) {
      std::memcpy(at, &value, sizeof value);
      at += sizeof value;
    };
    put(htobe16(static_cast<uint16_t>(number == 1 ? height_ : 0)));
    put(htobe16(static_cast<uint16_t>(members.size())));
    Box node{number, members[0].sides};
    for (const Box& box : members) {
      put(htobe64(box.id));
      for (const float side : box.sides) put(htobe32(std::bit_cast<uint32_t>(side)));
      for (const size_t low : {0, 2}) {
        node.sides[low] = std::min(node.sides[low], box.sides[low]);
        node.sides[low + 1] = std::max(node.sides[low + 1], box.sides[low + 1]);
      }
    }
    std::fill(at, node_.data() + node_.size(), '\0');
    insertNode_.bind(1, number);
    insertNode_.bindBlob(2, node_.data(), node_.size());
    insertNode_.run();
    return node;
  }

  void insertLinks(std::string_view table, const std::vector<Link>& links) {
    Statement insert = connection_.prepare(fmt::format("INSERT INTO {}_{} VALUES (?, ?)", index_, table));
    for (const auto& [box, node] : links) {
      insert.bind(1, box);
      insert.bind(2, node);
      insert.run();
    }
  }

  Connection& connection_;
  FilledClass& filled_;
  const std::string& index_;
  std::string node_;  // the node that is being written
  const size_t capacity_;
  Statement insertNode_;
  int64_t lastNode_;
  int height_ = 0;  // of the level that is being written
};

WaitingBoxes::FilledClass& WaitingBoxes::prepareFor(const TableSchema& table) {
  const auto find = [&] { return std::ranges::find(classes_, table.id, &FilledClass::id); };
  auto filled = find();
  if (filled != classes_.end() && filled->boxes.size() == kMostBoxes) {
    connection_.writeWaitingBoxes(Part::Leaves);
    filled = find();
  }
  if (filled == classes_.end()) {
    std::string index = spatialIndexName(table.id);
    const bool isCollecting = canCollect(index);
    filled = classes_.insert(classes_.end(), {table.id, std::move(index), isCollecting, {}, {}});
  }
  std::vector<Box>& boxes = filled->boxes;
  if (filled->isCollecting && boxes.size() == boxes.capacity()) boxes.reserve(std::max<size_t>(64, boxes.size() * 2));
  return *filled;
}

// Other programs may have created triggers, which can write the shapes of any class or read its index, and views of the
// index, whose readers need not name it.
bool WaitingBoxes::canCollect(const std::string& index) {
  return !connection_.prepare(fmt::format("SELECT 1 FROM {} LIMIT 1", index)).number() &&
         !connection_
              .prepare(fmt::format("SELECT 1 FROM sqlite_schema WHERE ({}) OR (type = 'view' AND sql LIKE '%' || ? || "
                                   "'%')",
                                   kIsForeignTrigger),
                       index)
              .number();
}

bool WaitingBoxes::take(const WKSEnvelope& bounds) noexcept {
  if (state_ != State::Inserting) return false;
  sides_ = {roundedDown(bounds.XMin), -roundedDown(-bounds.XMax), roundedDown(bounds.YMin), -roundedDown(-bounds.YMax)};
  state_ = State::Taken;
  return true;
}

bool WaitingBoxes::areNeededBy(std::string_view sql) const noexcept {
  const auto isSameLetter = [](char a, char b) { return (a | 0x20) == (b | 0x20); };
  return std::ranges::any_of(classes_, [&](const FilledClass& filled) {
    return filled.isWaiting() &&
           std::search(sql.begin(), sql.end(), filled.index.begin(), filled.index.end(), isSameLetter) != sql.end();
  });
}

void WaitingBoxes::write(Part part) {
  if (std::ranges::none_of(classes_, &FilledClass::isWaiting)) return;
  // Meanwhile no boxes wait, so the statements below, which name the indexes, do not lead back here.
  std::vector<FilledClass> classes = std::exchange(classes_, {});
  // Normally SQLite protects the tables of an R-tree from all statements but its own.
  const Connection::Settings unprotected(connection_, {SQLITE_DBCONFIG_DEFENSIVE});
  for (FilledClass& filled : classes) {
    if (part == Part::All ? !filled.isWaiting() : filled.boxes.size() < kMostBoxes) continue;
    IndexWriter writer(connection_, filled);
    writer.writeLeaves();
    if (part == Part::Leaves) continue;
    writer.writeInnerNodes();
    filled.isCollecting = false;
  }
  classes_ = std::move(classes);
}

}  // namespace vorn::storage
