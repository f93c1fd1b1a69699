// The settings that a loader changes while it fills a table: load mode, and the generation of ids.
#pragma once

#include <utility>

#include <vorn/bulk_load.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

// In load mode, every insert joins the connection's batch of buffered rows, and cursors do not flush it.
class TableLoadMode : public TableEntry<TableLoadMode, ITableLoadMode> {
 public:
  HRESULT get_LoadMode(VARIANT_BOOL* on) noexcept override;
  HRESULT put_LoadMode(VARIANT_BOOL on) noexcept override;

  bool isLoading() const noexcept { return isLoading_; }
  // Calls `insert`, which inserts one row. If `buffered` is set or the table is in load mode, the row joins the
  // uncommitted batch, whose number `insert` gets from Connection::beforeWaitingWrite. Otherwise it gets 0. A batch
  // whose first row is refused ends at once, because it would keep other clients from writing.
  template <class Insert>
  int64_t insertInBatch(bool buffered, Insert&& insert) {
    const bool wasWaiting = connection().isWaiting();
    try {
      return insert(beforeInsert(buffered));
    } catch (...) {
      if (!wasWaiting) connection().tryToFlush();
      throw;
    }
  }
  // Calls `store`, which stores rows through their objects, and lets these join the batch, as in load mode. `batch` is
  // the one with the caller's latest rows.
  template <class Store>
  HRESULT storeInBatch(uint64_t& batch, Store&& store) {
    if (isLoading_) return store();
    isLoading_ = true;
    std::swap(batch, batch_);
    const HRESULT result = store();
    std::swap(batch, batch_);
    isLoading_ = false;
    return result;
  }
  // Turns load mode off and commits. Throws if any of the loaded rows were rolled back.
  void endLoad();

 private:
  uint64_t beforeInsert(bool buffered);
  void requireBatchKept(uint64_t batch);

  bool isLoading_ = false;
  uint64_t batch_ = 0;  // the batch with the latest loaded rows, or the first one that was lost; 0 if none
};

class TableObjectIdGeneration : public TableEntry<TableObjectIdGeneration, IObjectIdGeneration> {
 public:
  HRESULT ResumeObjectIds(BSTR field, BSTR configuration) noexcept override;
  HRESULT SuspendObjectIds(BSTR field) noexcept override;

  bool areObjectIdsSuspended() const noexcept { return isSuspended_; }

 private:
  bool isSuspended_ = false;
};

class TableGlobalIdGeneration : public TableEntry<TableGlobalIdGeneration, IGlobalIdGeneration> {
 public:
  HRESULT ResumeGlobalIds(BSTR field) noexcept override;
  HRESULT SuspendGlobalIds(BSTR field) noexcept override;

  bool areGlobalIdsSuspended() const noexcept { return isSuspended_; }

 private:
  bool isSuspended_ = false;
};

}  // namespace vorn::storage
