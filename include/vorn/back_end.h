// Some of the optional interfaces that a back end implements on its workspaces and classes. The library has a default
// for each. docs/write-a-back-end.md lists those that matter most, and the headers that describe them.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Compares the release of a workspace's format with a given release. Without it, the workspace counts as the newest.
struct IWorkspaceRelease : IUnknown {
  static constexpr Guid iid{"FE8F2FEC-85AE-11D4-A0CA-00C04F6BDD84"};
  virtual HRESULT IsAtOrAbove(int32_t major, int32_t minor, int32_t bugfix, VARIANT_BOOL* is) noexcept = 0;
};

// A workspace whose domains are items of its catalog.
struct IWorkspaceDomainItems : IUnknown {
  static constexpr Guid iid{"5B7F0C31-92AE-4D64-8C17-E4A63D08B95F"};
  virtual HRESULT GetItemID(BSTR domainName, Guid* id) noexcept = 0;
};

// Marks a class that belongs to a utility network.
struct IUtilityNetworkClass : IUnknown {
  static constexpr Guid iid{"5B7F0C32-92AE-4D64-8C17-E4A63D08B95F"};
};

// A class that records who created and last edited each row, and when. A name is empty if there is no such field.
struct IEditorTrackedClass : IUnknown {
  static constexpr Guid iid{"5B7F0C33-92AE-4D64-8C17-E4A63D08B95F"};
  virtual HRESULT GetFieldNames(BSTR* creator, BSTR* creationDate, BSTR* editor, BSTR* editDate) noexcept = 0;
};

// A named moment in the history of a workspace.
struct IHistoricalMarker : IUnknown {
  static constexpr Guid iid{"5AF9A5B0-758A-46AE-A4F1-DFA76350F7DD"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_TimeStamp(VARIANT* time) noexcept = 0;
};
struct IEnumHistoricalMarker : IUnknown {
  static constexpr Guid iid{"4738F376-3398-4C40-A00D-59D144F5163A"};
  virtual HRESULT Next(IHistoricalMarker** marker) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;
};
// A workspace that keeps its history.
struct IHistoricalMarkers : IUnknown {
  static constexpr Guid iid{"39C92BB1-28E4-4333-8FBC-4E32FB50AE63"};
  virtual HRESULT get_HistoricalMarkers(IEnumHistoricalMarker** markers) noexcept = 0;
};

}  // namespace vorn
