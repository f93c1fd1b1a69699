// The spatial index entries of rows that fill an empty class.
//
// Inserting rows into an R-tree one by one takes several times as long as inserting them into the table. So while a
// batch of buffered rows (see Connection::beforeWaitingWrite) fills a class whose index was empty, the boxes of the
// shapes wait in memory. Later they are sorted, and the whole R-tree is written at once.
//
// Nobody can see the difference, because a batch is a transaction that only inserts rows:
//  - Other clients see neither the rows nor the index until the commit, and cannot write meanwhile. The commit writes
//    the boxes first. If that fails, the batch is rolled back.
//  - The same connection writes the boxes before it prepares a statement that names the index. From then on the
//    triggers maintain it, as always. Each insert parks the open cursors, and a search that was prepared earlier but
//    has not begun is prepared again.
//  - Every other write of the connection commits the batch first.
//  - A rollback discards the boxes. If the process ends early, the file has neither the rows nor their boxes.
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

  // Calls `insert`, which inserts one row of the batch and returns its rowid.
  template <class Insert>
  int64_t collect(const TableSchema& table, Insert&& insert) {
    FilledClass& filled = prepareFor(table);
    if (!filled.isCollecting) return insert();
    const std::unique_ptr<State, void (*)(State*)> end(&state_, [](State* state) { *state = State::Idle; });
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
  // Park the readers first: a statement that is running fails afterwards as soon as it opens another table.
  void write();
  // Call when a batch begins.
  void clear() noexcept { classes_.clear(); }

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
  };
  class IndexWriter;
  enum class State : uint8_t { Idle, Inserting, Taken };

  // Also allocates the memory for the next box, because a row that was inserted must not lack its box.
  FilledClass& prepareFor(const TableSchema& table);
  bool canCollect(const std::string& index);

  Connection& connection_;
  std::vector<FilledClass> classes_;  // all that the batch has inserted into
  State state_ = State::Idle;
  Sides sides_{};  // of the row that is being inserted
};

}  // namespace vorn::storage
