// How a table reports changed rows by their ObjectIDs alone.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Reports the rows of one table that the last undo or redo affected. Read it in the OnUndoEditOperation event of
// IWorkspaceEditEvents. A table need not implement it.
struct ILastUndoRedoInfo : IUnknown {
  static constexpr Guid iid{"018A3B11-6CB9-11D3-8A9A-000000000000"};
  // False before the first undo, and again once an edit operation starts or the session ends. Both lists are then
  // empty.
  virtual HRESULT get_HasInfo(VARIANT_BOOL* has) noexcept = 0;
  // The first list holds the rows that no longer exist. `count` must equal the list's length, or the result is
  // E_INVALIDARG.
  virtual HRESULT get_FirstIDCount(int64_t* count) noexcept = 0;
  virtual HRESULT GetFirstIDs(int64_t count, int64_t* ids) noexcept = 0;
  // The second list holds the rows that were restored or whose values changed.
  virtual HRESULT get_SecondIDCount(int64_t* count) noexcept = 0;
  virtual HRESULT GetSecondIDs(int64_t count, int64_t* ids) noexcept = 0;
};

// The events for a listener that needs only the ObjectIDs of deleted rows. They cost far less than
// IObjectClassEvents, for which the table must build an object for every row that is written.
//
// A listener that implements both interfaces connects as usual, with CLSID_ObjectClassEventsHelper and
// IObjectClassEvents::iid. If the table sends these events, the listener receives them in place of all
// IObjectClassEvents. Otherwise it receives IObjectClassEvents.
struct IRowDeletionEvents : IUnknown {
  static constexpr Guid iid{"C3B62B29-088B-45A1-931F-50D984694827"};
  // Sent after the rows have been deleted. `ids` is valid only during the call.
  virtual HRESULT OnRowsDeleted(int64_t count, const int64_t* ids) noexcept = 0;
};

}  // namespace vorn
