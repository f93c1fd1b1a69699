// Follows the rows that clients store or delete directly in the edited table.
#pragma once

#include <memory>

#include <vorn/ref.h>
#include <vorn/unknown.h>

namespace vorn {

struct ITable;
class PendingEdits;

class StoredRowEvents {
 public:
  StoredRowEvents() = default;
  ~StoredRowEvents() { disconnect(); }
  StoredRowEvents(const StoredRowEvents&) = delete;
  StoredRowEvents& operator=(const StoredRowEvents&) = delete;

  // Holds no reference to the table. Does nothing for a table that sends no events, or that its workspace is
  // editing.
  void connect(ITable& table, const std::shared_ptr<PendingEdits>& edits);
  void disconnect() noexcept;

 private:
  Ref<IConnectionPoint> point_;  // null unless connected
  uint32_t cookie_ = 0;
};

}  // namespace vorn
