// Name objects, which identify a workspace or a dataset without keeping it open.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IFields;
struct IPropertySet;
struct IWorkspaceFactory;

// The name string is for the caller's own use, except that it is the path of a file and the name of a topology.
struct IName : IUnknown {
  static constexpr Guid iid{"4BA33331-D55F-11D1-8882-0000F877762D"};
  virtual HRESULT put_NameString(BSTR name) noexcept = 0;
  virtual HRESULT get_NameString(BSTR* name) noexcept = 0;
  virtual HRESULT Open(IUnknown** object) noexcept = 0;  // opens what the name identifies
};

struct IWorkspaceNameImpl : IUnknown {
  static constexpr Guid iid{"5A35000F-E371-11D1-AA82-00C04FA33A15"};
  virtual HRESULT Init(BSTR path, IPropertySet* properties, IWorkspaceFactory* factory) noexcept = 0;
  virtual HRESULT put_DontPersistCredentials(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_DontPersistVersion(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_DontPersistHistoricalMarker(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_Type(int32_t type) noexcept = 0;
};

// Maps names for programs that use different ones. The default rules leave every name unchanged.
struct INamingRules : Unused<IUnknown, 3, 6> {
  static constexpr Guid iid{"43D4528B-764A-422B-B893-37590DFF6CF7"};
  virtual HRESULT MapName(BSTR name, BSTR* mapped) noexcept = 0;
  // Is called with the fields of a new table, and may refuse them. It must not change them.
  virtual HRESULT CheckFields(IFields* fields) noexcept = 0;
  // Splits a qualified name as ISQLSyntax::ParseTableName does.
  virtual HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept = 0;
};
inline constexpr Guid CLSID_NamingRules{"14D31324-EF5A-49CD-BB18-8F679E4829B1"};

}  // namespace vorn
