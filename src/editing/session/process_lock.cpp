/*
 * Keeps the locked tables of the process in one list behind a mutex: tryToLock adds an object if
 * no listed one means the same table, and its destructor removes it.
 */
#include "editing/session/process_lock.h"

#include <algorithm>

#include "framework/text/text.h"

namespace vorn {
ProcessLock::ProcessLock(const EditedTable& table)
    : name_(table.name.str()), workspace_(table.workspace), database_(*table.workspace) {}

bool ProcessLock::locksSameTable(const ProcessLock& other) const {
  return FoldCaseEqual()(name_, other.name_) && (workspace_ == other.workspace_ || database_.isSameAs(other.database_));
}

std::unique_ptr<ProcessLock> ProcessLock::tryToLock(const EditedTable& table) {
  // Declared before the guard, so that a refusal releases the mutex before the destructor locks it
  // again.
  std::unique_ptr<ProcessLock> lock(new ProcessLock(table));
  const std::lock_guard changing(changing_);
  if (std::ranges::any_of(all_, [&](const ProcessLock* other) { return lock->locksSameTable(*other); })) return nullptr;
  all_.push_back(lock.get());
  return lock;
}

ProcessLock::~ProcessLock() {
  const std::lock_guard changing(changing_);
  std::erase(all_, this);
}

}  // namespace vorn
