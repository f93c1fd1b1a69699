// Records the rows that this thread's current move, rotation or transformation has edited or is about to edit.
//
// The parts of a composite feature follow it, through row objects of their own. Without this record, a part would be
// moved twice if it is in the set itself, or has two origins there.
#pragma once

#include <unordered_map>
#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// One object lives for the duration of each edit. Nested edits add to the record of the outermost one.
class EditedRows {
 public:
  // Records the members of the set. Throws Failure.
  explicit EditedRows(ISet& rows);
  ~EditedRows();
  EditedRows(const EditedRows&) = delete;
  EditedRows& operator=(const EditedRows&) = delete;

  // Removes the members that have the same table and ObjectID as a recorded row. Throws Failure.
  static void removeFrom(ISet& rows);

 private:
  static inline thread_local EditedRows* outermost_ = nullptr;

  // Most edits have no parts to move, so rows_ is indexed only on demand.
  std::vector<Ref<IUnknown>> rows_;
  size_t indexedCount_ = 0;
  std::unordered_multimap<int64_t, Ref<ITable>> tables_;  // of the indexed rows, by ObjectID
};

}  // namespace vorn
