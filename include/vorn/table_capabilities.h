// Optional interfaces that report what a table supports. Read-only tables over other tables implement them.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct ITableCapabilities : IUnknown {
  static constexpr Guid iid{"8B0338B9-3B3D-11D4-9FBB-00C04F6BDF0C"};
  virtual HRESULT get_CanSelect(VARIANT_BOOL* can) noexcept = 0;  // false if the rows have no ObjectIDs
};

struct IDatasetEditEx : IUnknown {
  static constexpr Guid iid{"60E8162B-1AE0-11D4-9FB1-00C04F6BDF0C"};
  // If the dataset cannot be edited, `reason` is an error code that says why.
  virtual HRESULT IsEditable(VARIANT_BOOL* isEditable, HRESULT* reason) noexcept = 0;
};
struct IDatasetEditInfo : IUnknown {
  static constexpr Guid iid{"234C31C1-9740-11D1-89E2-006097AFF44E"};
  virtual HRESULT get_CanEdit(VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT get_CanUndo(VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT get_CanRedo(VARIANT_BOOL* can) noexcept = 0;
};

}  // namespace vorn
