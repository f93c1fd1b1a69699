// What the attachment manager requires of the tables and the workspace that store attachments.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

// --- Implemented by stored tables ------------------------------------------------------------------

// Deleting a class also deletes its attachment table, if their relationship class is marked as relating attachments.
// Renaming it keeps them.
struct IClassAttachments : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"8FA8C2B0-5EA0-47C3-BBD2-509487498154"};
  // True if the class has an attachment table, even an empty one.
  virtual HRESULT get_HasAttachments(VARIANT_BOOL* has) noexcept = 0;
};

struct IClassGlobalIDEdit : Unused<IUnknown, 3, 12> {
  static constexpr Guid iid{"4B35F814-0417-47E3-8DFC-CAD58746693B"};
  // Appends a GlobalID field and fills it. Fails with error::FieldExists if the table already has one.
  virtual HRESULT AddGlobalID(BSTR fieldName) noexcept = 0;
};

// Called after the fields of an attachment table have changed. Both fail with E_FAIL for any other table.
struct IAttachmentTableFields : IUnknown {
  static constexpr Guid iid{"2679CA02-2EBD-4E60-B8C0-9A506CB111B3"};
  virtual HRESULT OnOptionalFieldsAdded() noexcept = 0;
  virtual HRESULT OnOptionalFieldsRemoved() noexcept = 0;
};

struct IAttachmentTableRemoval : IUnknown {
  static constexpr Guid iid{"C83795F1-678B-4747-A981-22BF6BE3A17C"};
  // Deletes the relationship class to the owning class. With `keepTable` the attachment table and its rows remain as
  // an ordinary table; otherwise it is deleted too. Fails with E_FAIL for any other table.
  virtual HRESULT RemoveFromOwner(VARIANT_BOOL keepTable) noexcept = 0;
};

// --- Optional; the workspace of this library implements none of them ---------------------------------

struct IDatabaseReleaseInfo : Unused<IUnknown, 3, 4> {
  // `number` is the whole release as one number, such as 101005.
  virtual HRESULT GetDatabaseRelease(int32_t* major, int32_t* minor, int32_t* bugfix, int32_t* number) noexcept {
    return major && minor && bugfix && number ? E_NOTIMPL : E_POINTER;
  }
};
struct IWorkspaceViews : Unused<IDatabaseReleaseInfo, 6, 15> {
  static constexpr Guid iid{"F2DCDCCB-186E-11D3-9F40-00C04F6BDDD9"};
  virtual HRESULT IsView(BSTR className, VARIANT_BOOL* isView) noexcept = 0;
};

// A class that can keep the history of its rows. A new attachment table takes this setting from its owning class.
struct IArchivableObject : IUnknown {
  static constexpr Guid iid{"5A6D0742-CD6B-4502-9251-AF9CB7ACAD51"};
  virtual HRESULT get_IsArchiving(VARIANT_BOOL* isArchiving) noexcept = 0;
  // A null `registration` and an empty `startTime` select the defaults.
  virtual HRESULT EnableArchiving(IUnknown* registration, VARIANT startTime, VARIANT_BOOL includeRelated) noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
};

// Another setting of a back end that a new attachment table takes from its owning class.
struct IInheritedClassSetting : IUnknown {
  static constexpr Guid iid{"E50EFA0E-8419-4E76-9EAD-59B4CE4E9B56"};
  virtual HRESULT get_IsEnabled(VARIANT_BOOL* isEnabled) noexcept = 0;
  virtual HRESULT Enable(int32_t options) noexcept = 0;
};

// The setting that IAttachmentStorageAdminImpl::ResetAttachmentTableSetting sets to 0.
struct IAttachmentTableSetting : IUnknown {
  static constexpr Guid iid{"3250C70B-F6EF-45DA-B46D-9C2BECD7D9D3"};
  virtual HRESULT put_Setting(int32_t value) noexcept = 0;
};

}  // namespace vorn
