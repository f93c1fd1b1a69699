// Notifies the optional listeners of the edited table of what a session's cursor writes.
#pragma once

#include <vorn/edit_sessions.h>
#include <vorn/ref.h>
#include <vorn/row_owner.h>
#include <vorn/spatial_cache.h>

namespace vorn {

// Functions that are not noexcept throw if a listener fails.
class EditNotices {
 public:
  EditNotices(ITable& table, int32_t shapeField);
  ~EditNotices() { end(); }
  EditNotices(const EditNotices&) = delete;
  EditNotices& operator=(const EditNotices&) = delete;

  // Whether a listener can make a write fail.
  bool canFail() const noexcept { return listener_ || batches_; }
  // Whether a class wants to know the ids of inserted rows.
  bool wantsIds() const noexcept { return batches_ != nullptr; }

  void start();  // does nothing when called again
  void end() noexcept;

  void onInserting(IRowBuffer& row);
  void onInserted(IRowBuffer& row, int64_t id);
  void onBatchInserted(IRowBuffer& row);
  void onBatchInserted(const std::vector<int64_t>& ids);
  void onFlushed();
  void onUpdating(IRowBuffer& row);
  void onUpdated(IRowBuffer& row, int64_t id);
  void onDeleted(IRowBuffer& row, int64_t id);

 private:
  void reportShape(IRowBuffer& row);
  WKSEnvelope boundsOf(IRowBuffer& row) const;

  ITable& table_;
  const Ref<IFields> fields_;
  const int32_t shapeField_;
  const Ref<IFeatureClassImpl> shapes_;  // null for a plain table
  Ref<IEditedTableListener> listener_;
  Ref<IBatchedFeatures> batches_;  // null unless it wants changes
  bool isStarted_ = false;
};

}  // namespace vorn
