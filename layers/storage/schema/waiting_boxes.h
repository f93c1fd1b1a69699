// The spatial index entries of rows that fill an empty class.
//
// Inserting rows into an R-tree one by one takes several times as long as inserting them into the table. So while
// buffered rows (see Connection::beforeWaitingWrite) fill a class whose index was empty, the boxes of the shapes wait
// in memory. Later they are sorted, and the whole R-tree is written at once. If there are more than ten million, the
// leaves of the tree are written in several parts, and its inner nodes last. Until then no search can find the leaves,
// so their boxes count as waiting, too.
//
// Nobody can see the difference, because boxes wait only in a transaction, and only while it inserts buffered rows:
//  - Other clients see neither the rows nor the index until the commit, and cannot write meanwhile. The commit writes
//    the boxes first. If they cannot be written, the whole transaction is rolled back.
//  - The same connection writes the boxes before it prepares a statement that names the index. From then on the
//    triggers maintain it, as always. Each insert parks the open cursors, and a search prepares that statement only
//    when it begins.
//  - Every other write of the connection writes the boxes first, and so does the beginning of a savepoint. So all boxes
//    that wait belong to the innermost savepoint.
//  - A rollback, also one to a savepoint, discards the boxes. If the process ends early, the file has neither the rows
//    nor their boxes.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/geometry.h>

namespace vorn::storage {

class Connection;
struct TableSchema;

class WaitingBoxes {
 public:
  explicit WaitingBoxes(Connection& connection) noexcept : connection_(connection) {}

  // Call in a transaction, before a buffered row is inserted. Boxes may wait from now on until `clear` is called.
  void open() noexcept {
    if (state_ == State::Closed) state_ = State::Idle;
  }
  bool isOpen() const noexcept { return state_ != State::Closed; }
  // Calls `insert`, which inserts one row and returns its rowid.
  template <class Insert>
  int64_t collect(const TableSchema& table, Insert&& insert) {
    if (!isOpen()) return insert();
    FilledClass& filled = prepareFor(table);
    if (!filled.isCollecting) return insert();
    const std::unique_ptr<State, void (*)(State*)> end(&state_, [](State* state) {
      if (*state != State::Closed) *state = State::Idle;  // a failed insert may have rolled the transaction back
    });
    state_ = State::Inserting;
    const int64_t id = insert();
    if (state_ == State::Taken) filled.boxes.push_back({id, sides_});
    return id;
  }
  // The triggers of an insert ask for the bounds of its shape. If this returns true, the box waits, and the triggers
  // must not add it to the index.
  bool take(const WKSEnvelope& bounds) noexcept;

  // Whether boxes wait that a statement with this SQL may need.
  bool areNeededBy(std::string_view sql) const noexcept;
  // `All` completes the indexes. `Leaves` only makes room for more boxes, in the classes whose limit is reached.
  enum class Part : uint8_t { All, Leaves };
  // Park the readers first: a statement that is running fails afterwards as soon as it opens another table.
  void write(Part part = Part::All);
  // Discards the boxes that were not written.
  void clear() noexcept {
    classes_.clear();
    state_ = State::Closed;
  }

 private:
  using Sides = std::array<float, 4>;  // XMin, XMax, YMin and YMax, rounded outwards
  struct Box {
    int64_t id;  // the rowid, or the number of an R-tree node
    Sides sides;
  };
  struct FilledClass {
    int32_t id;
    std::string index;
    bool isCollecting;  // whether the boxes of its next rows wait
    std::vector<Box> boxes;
    std::vector<Box> leaves;  // the nodes that were written for earlier boxes

    bool isWaiting() const noexcept { return !boxes.empty() || !leaves.empty(); }
  };
  class IndexWriter;
  enum class State : uint8_t { Closed, Idle, Inserting, Taken };

  // Also allocates the memory for the next box, because a row that was inserted must not lack its box.
  FilledClass& prepareFor(const TableSchema& table);
  bool canCollect(const std::string& index);

  Connection& connection_;
  std::vector<FilledClass> classes_;  // those with new rows since `open`
  State state_ = State::Closed;
  Sides sides_{};  // of the row that is being inserted
};

}  // namespace vorn::storage
