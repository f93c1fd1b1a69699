// Keeps the edit sessions of this process apart on tables whose workspace has no application locks.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "core/workspace/database_identity.h"
#include "editing/session/edited_table.h"

namespace vorn {

class ProcessLock {
 public:
  // Returns null if another session has locked the table, through this or any other object.
  static std::unique_ptr<ProcessLock> tryToLock(const EditedTable& table);
  ~ProcessLock();
  ProcessLock(const ProcessLock&) = delete;
  ProcessLock& operator=(const ProcessLock&) = delete;

 private:
  explicit ProcessLock(const EditedTable& table);
  bool locksSameTable(const ProcessLock& other) const;

  inline static std::mutex changing_;
  inline static std::vector<const ProcessLock*> all_;

  const std::u16string name_;
  IWorkspace* const workspace_;  // only compared: the other session may belong to another thread
  const DatabaseIdentity database_;
};

}  // namespace vorn
