/*
 * Lets a loader collect many inserts in one uncommitted batch of the connection and suspend the
 * generation of ids for the table's id fields. An insert in load mode first checks that the batch
 * of the earlier rows was not lost, then joins the waiting batch and remembers its number. Ending
 * load mode flushes and checks the remembered number once more, so that a rollback in between
 * surfaces as an error.
 */
#include "storage/table/table_bulk_load.h"

#include <utility>

#include "storage/catalog/dataset_items.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Stores `value` in `setting` if `name` is the name of the table's field at `position`.
template <class I>
HRESULT setForField(const TableSchema& table, int position, BSTR name, bool& setting, bool value) noexcept {
  if (position < 0 || table.find(view(name)) != position) return refuse<I>(error::FieldNotFound, view(name));
  return store(setting, value);
}

}  // namespace

HRESULT TableLoadMode::get_LoadMode(VARIANT_BOOL* on) noexcept { return answer(on, isLoading_); }

HRESULT TableLoadMode::put_LoadMode(VARIANT_BOOL on) noexcept {
  if (on) return store(isLoading_, true);
  return attempt<ITableLoadMode>([&] {
    // Read before endLoad, which sets batch_ back to 0.
    const bool hasLoaded = batch_ != 0;
    endLoad();
    // The rows are committed, so a catalog that cannot be updated is no failure.
    if (hasLoaded && schema()->shape >= 0) static_cast<void>(guard([&] { publishExtent(connection(), schema()->id); }));
  });
}

void TableLoadMode::requireBatchKept(uint64_t batch) {
  if (batch && connection().wasLost(batch))
    throw Failure(error::DatabaseError, u"Rows that were inserted in load mode could not be written.");
}

uint64_t TableLoadMode::beforeInsert(bool buffered) {
  if (!isLoading_) {
    // Outside load mode batch_ stays untouched, so the caller has to keep the number itself.
    if (buffered) return connection().beforeWaitingWrite();
    connection().beforeWrite();
    return 0;
  }
  // Checked before batch_ is overwritten. If the batch was lost, the throw leaves its number in
  // place, so later inserts fail too until endLoad reports the loss.
  requireBatchKept(batch_);
  return batch_ = connection().beforeWaitingWrite();
}

void TableLoadMode::endLoad() {
  // Both fields are reset before the flush and the check can throw, so the table leaves load mode
  // even if the rows were lost.
  isLoading_ = false;
  const uint64_t batch = std::exchange(batch_, 0);
  connection().flush();  // also rows that a buffered cursor has inserted before
  requireBatchKept(batch);
}

HRESULT TableObjectIdGeneration::ResumeObjectIds(BSTR field, BSTR) noexcept {
  return setForField<IObjectIdGeneration>(*schema(), schema()->key, field, isSuspended_, false);
}
HRESULT TableObjectIdGeneration::SuspendObjectIds(BSTR field) noexcept {
  return setForField<IObjectIdGeneration>(*schema(), schema()->key, field, isSuspended_, true);
}

HRESULT TableGlobalIdGeneration::ResumeGlobalIds(BSTR field) noexcept {
  return setForField<IGlobalIdGeneration>(*schema(), schema()->globalId, field, isSuspended_, false);
}
HRESULT TableGlobalIdGeneration::SuspendGlobalIds(BSTR field) noexcept {
  return setForField<IGlobalIdGeneration>(*schema(), schema()->globalId, field, isSuspended_, true);
}

}  // namespace vorn::storage
