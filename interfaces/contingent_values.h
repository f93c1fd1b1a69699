// Which values the fields of a table may hold together: groups of fields, the combinations that are
// allowed for each group, and the messages in which they travel.
#pragma once

#include "interfaces/class_ids.h"
#include "interfaces/unknown.h"

namespace vorn {

struct IArray;
struct IEnumBSTR;
struct IStringArray;

// --- Field groups --------------------------------------------------------------------------------

struct IFieldGroup : IUnknown {
  static constexpr Guid iid{"2F7F6446-7F4F-406D-8AC8-07921AEB9363"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_FieldCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_FieldName(int32_t index, BSTR* name) noexcept = 0;
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;  // none: -1 and S_FALSE
  virtual HRESULT get_FieldNames(IEnumBSTR** names) noexcept = 0;
  virtual HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept = 0;
};

struct IFieldGroupEdit : IFieldGroup {
  static constexpr Guid iid{"977D604F-E12F-4F35-B4BD-223D8B94279A"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT AddField(BSTR name) noexcept = 0;
  virtual HRESULT InsertField(int32_t index, BSTR name) noexcept = 0;  // the group needs a name first
  virtual HRESULT RemoveField(const VARIANT* indexOrName) noexcept = 0;
  virtual HRESULT RemoveAllFields() noexcept = 0;
  virtual HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept = 0;
};

struct IEnumFieldGroup : IUnknown {
  static constexpr Guid iid{"F4630DF4-A676-4DA7-B10B-666DA95170C7"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IFieldGroup** group) noexcept = 0;  // S_FALSE at the end
};

// The groups of one class. It keeps the groups themselves, not copies of them.
struct IFieldGroupSet : IUnknown {
  static constexpr Guid iid{"D258B0CA-B65A-46DE-BAC2-6CF382DB8503"};
  virtual HRESULT Add(IFieldGroup* group) noexcept = 0;
  virtual HRESULT Remove(BSTR name) noexcept = 0;
  virtual HRESULT Replace(BSTR name, IFieldGroup* group) noexcept = 0;
  virtual HRESULT get_FieldGroups(IEnumFieldGroup** groups) noexcept = 0;
  virtual HRESULT get_FieldGroup(BSTR name, IFieldGroup** group) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT get_IsFieldGrouped(BSTR fieldName, VARIANT_BOOL* grouped) noexcept = 0;
  virtual HRESULT get_Descriptions(IArray** descriptions) noexcept = 0;  // of IFieldGroupDescription
  virtual HRESULT RenameField(BSTR oldName, BSTR newName) noexcept = 0;  // in every group
};

// A group as the rest of the product describes it.
struct IFieldGroupDescription : IUnknown {
  static constexpr Guid iid{"DC6412C9-AE28-4C8F-8CDF-509FF5B3F1E4"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_FieldNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_FieldNames(IStringArray* names) noexcept = 0;
};
struct IFieldGroupRestriction : IUnknown {
  static constexpr Guid iid{"5DAD368F-E628-4385-AD11-7FDB54CBE83F"};
  virtual HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept = 0;
  virtual HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept = 0;
};
inline constexpr Guid CLSID_FieldGroupDescription{"EBED7805-93C6-4920-9B77-F835263AA134"};

}  // namespace vorn
