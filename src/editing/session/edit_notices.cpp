/*
 * Passes a cursor's writes on to whichever optional interfaces the table has; those it lacks stay
 * null and are skipped. Notices before a write go out whenever there is a listener_, but those
 * after it reach listener_ only between start and end. A failed answer throws, except from
 * OnShapeWritten and End, whose results are dropped.
 */
#include "editing/session/edit_notices.h"

#include <vorn/geometry.h>

#include "core/schema/field_in_row.h"
#include "core/tables/held_row.h"
#include "core/tables/searches.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {

EditNotices::EditNotices(ITable& table, int32_t shapeField)
    : table_(table),
      fields_(ask(table, &ITable::get_Fields)),
      shapeField_(shapeField),
      shapes_(query<IFeatureClassImpl>(&table)),
      listener_(query<IEditedTableListener>(&table)) {
  const auto batches = query<IBatchedFeatures>(&table);
  VARIANT_BOOL wants = VARIANT_FALSE;
  if (batches && hasValue(batches->get_WantsChanges(&wants)) && wants) batches_ = batches;
}

void EditNotices::start() {
  // Set only after Start has succeeded, isStarted_ also tells the other methods that listener_ is
  // not null.
  if (!listener_ || isStarted_) return;
  check(listener_->Start());
  isStarted_ = true;
}
void EditNotices::end() noexcept {
  // The flag is cleared first, so the destructor does nothing after an explicit end.
  if (std::exchange(isStarted_, false)) static_cast<void>(listener_->End());
}

// Returns an empty envelope if the row has no shape.
WKSEnvelope EditNotices::boundsOf(IRowBuffer& row) const {
  WKSEnvelope bounds;
  const int32_t index = indexInRow(row, *fields_, shapeField_);
  const auto measured = index < 0 ? nullptr : objectIn<IEnvelopeQuery>(RowPeek(row).value(index));
  if (measured) check(measured->QueryWKSEnvelope(&bounds));
  return bounds;
}

void EditNotices::reportShape(IRowBuffer& row) {
  if (!shapes_) return;
  const WKSEnvelope bounds = boundsOf(row);
  if (!bounds.IsEmpty()) static_cast<void>(shapes_->OnShapeWritten(&bounds));
}

void EditNotices::onInserting(IRowBuffer& row) {
  if (listener_) check(listener_->OnInserting(&row, 0));
}
// Leaves out batches_, which hears of inserts through onBatchInserted instead.
void EditNotices::onInserted(IRowBuffer& row, int64_t id) {
  reportShape(row);
  if (isStarted_) check(listener_->OnInserted(&row, id));
}
// Call either overload only if wantsIds returns true: batches_ is used without a test for null.
void EditNotices::onBatchInserted(IRowBuffer& row) { check(batches_->OnRowInserted(&row)); }
void EditNotices::onBatchInserted(const std::vector<int64_t>& ids) {
  check(batches_->OnRowsInserted(selections::idArrayOf(ids)));
}
void EditNotices::onFlushed() {
  if (isStarted_) check(listener_->OnFlushed());
}

void EditNotices::onUpdating(IRowBuffer& row) {
  if (listener_) check(listener_->OnUpdating(&row, 0));
}
void EditNotices::onUpdated(IRowBuffer& row, int64_t id) {
  reportShape(row);
  if (isStarted_) check(listener_->OnUpdated(&row, id));
  if (batches_) check(batches_->OnRowUpdated(&row));
}

void EditNotices::onDeleted(IRowBuffer& row, int64_t id) {
  const WKSEnvelope bounds = boundsOf(row);
  if (isStarted_) check(listener_->OnDeleted(&bounds, id));
  if (!batches_) return;
  // This row is made just to carry the ObjectID; the bounds go to listener_ alone.
  Ref<IRowBuffer> deleted;
  check(table_.CreateRowBuffer(deleted.out()));
  check(queryOrThrow<IRowBufferImpl>(deleted)->PutOID64(id));
  check(batches_->OnRowDeleted(deleted.get()));
}

}  // namespace vorn
