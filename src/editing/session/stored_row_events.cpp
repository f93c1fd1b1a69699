/*
 * Tells the pending edits when a row of the stored table is changed or deleted. connect registers
 * a sink with the table, and the sink passes the ObjectID of each such row to PendingEdits until
 * disconnect removes it.
 */
#include "editing/session/stored_row_events.h"

#include <vorn/events.h>

#include "editing/session/pending_edits.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// The table owns this object, so it must not own the edits.
class StoredRowSink final : public Implements<StoredRowSink, IObjectClassEvents> {
 public:
  static constexpr ClassInfo about{.name = u"StoredRowSink"};
  explicit StoredRowSink(const std::shared_ptr<PendingEdits>& edits) : edits_(edits) {}

  HRESULT OnCreate(IObject*) noexcept override { return S_OK; }
  HRESULT OnDelete(IObject* row) noexcept override { return follow(row, &PendingEdits::onStoredRowDeleted); }
  HRESULT OnChange(IObject* row) noexcept override { return follow(row, &PendingEdits::onStoredRowChanged); }

 private:
  HRESULT follow(IObject* row, void (PendingEdits::*event)(int64_t)) noexcept {
    const auto edits = edits_.lock();
    // The workspace may have begun to edit since connect, so this is asked again for each event.
    if (!row || !edits || isEditedByWorkspace(edits->table().table)) return S_OK;
    return guard([&] { (edits.get()->*event)(ask(*row, &IObject::get_OID)); });
  }
  const std::weak_ptr<PendingEdits> edits_;
};

}  // namespace

void StoredRowEvents::connect(ITable& table, const std::shared_ptr<PendingEdits>& edits) {
  // There is room for one cookie only, so an earlier registration must end first.
  disconnect();
  const auto container = query<IConnectionPointContainer>(&table);
  if (!container || isEditedByWorkspace(table)) return;
  Ref<IConnectionPoint> point;
  if (!hasValue(container->FindConnectionPoint(IObjectClassEvents::iid, point.out()))) return;
  check(point->Advise(make<StoredRowSink, IObjectClassEvents>(edits).get(), &cookie_));
  // Set only after Advise has succeeded, so that disconnect never passes on a cookie that was not
  // given.
  point_ = point;
}

void StoredRowEvents::disconnect() noexcept {
  if (point_) static_cast<void>(point_->Unadvise(cookie_));
  point_ = nullptr;
}

}  // namespace vorn
