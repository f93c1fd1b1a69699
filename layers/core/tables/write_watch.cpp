/*
 * Supplies the counter that a WriteWatch compares before and after a read. A table that answers
 * for ITableWriteCounts is used directly. For other tables an object subscribes to the events of
 * the table and of its workspace, and adds one to a single number for each event that may mean
 * other rows. The number starts at zero when the object is made, so only the difference between
 * two readings tells anything.
 */
#include "core/tables/write_watch.h"

#include "core/workspace/workspaces.h"
#include "framework/events/event_link.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Counts only the events after which the table may have other rows.
class EventCounts final : public Implements<EventCounts, ITableWriteCounts, IObjectClassEvents, IWorkspaceEditEvents> {
 public:
  static constexpr ClassInfo about{.name = u"EventCounts"};

  explicit EventCounts(ITable& table) {
    rowEvents_.connect(CLSID_ObjectClassEventsHelper, static_cast<IObjectClassEvents*>(this), IObjectClassEvents::iid,
                       &table);
    editEvents_.connect(CLSID_WorkspaceEditEventsHelper, static_cast<IWorkspaceEditEvents*>(this),
                        IWorkspaceEditEvents::iid, workspaceOfTable(&table).get());
  }
  void FinalRelease() noexcept override {
    rowEvents_.disconnect();
    editEvents_.disconnect();
  }

  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override {
    RETURN_IF_FAILED(clearOut(counts));
    counts->others = events_;
    return S_OK;
  }

  HRESULT OnCreate(IObject*) noexcept override { return count(); }
  HRESULT OnDelete(IObject*) noexcept override { return count(); }
  HRESULT OnChange(IObject*) noexcept override { return count(); }

  // A start changes no rows yet. A stop counts whatever its argument says, because leaving the
  // edit session may also drop edits.
  HRESULT OnStartEditing(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT OnStopEditing(VARIANT_BOOL) noexcept override { return count(); }
  HRESULT OnStartEditOperation() noexcept override { return S_OK; }
  HRESULT OnStopEditOperation() noexcept override { return S_OK; }
  HRESULT OnAbortEditOperation() noexcept override { return count(); }
  HRESULT OnUndoEditOperation() noexcept override { return count(); }
  HRESULT OnRedoEditOperation() noexcept override { return count(); }

 private:
  HRESULT count() noexcept {
    ++events_;
    return S_OK;
  }

  EventLink rowEvents_, editEvents_;
  uint64_t events_ = 0;
};

}  // namespace

Ref<ITableWriteCounts> writesOrEventsOf(ITable& table) {
  if (auto own = query<ITableWriteCounts>(&table)) return own;
  return make<EventCounts, ITableWriteCounts>(table);
}

}  // namespace vorn
