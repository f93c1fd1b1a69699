// Bookkeeping objects for workspaces and their clients: a list of open workspaces, name maps and plain records.
#pragma once

#include <vorn/workspace.h>

namespace vorn {

// Finds an open workspace by its connection properties. The cache holds no references: remove a workspace, or clear
// the cache, before releasing the workspace.
struct IWorkspaceCache : IUnknown {
  static constexpr Guid iid{"F173FC1A-D63A-11D1-AA81-00C04FA33A15"};
  // Fails with E_FAIL if a cached workspace has the same connection, or if this one lacks IWorkspaceConnection.
  virtual HRESULT Add(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT Remove(IWorkspace* workspace) noexcept = 0;                           // E_FAIL if it is not cached
  virtual HRESULT Find(IPropertySet* properties, IWorkspace** workspace) noexcept = 0;  // S_FALSE and null if none
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Item(int32_t index, IWorkspace** workspace) noexcept = 0;  // in the order of Add
  // Calls IWorkspaceConnection::ReleaseResources on every workspace, and empties the cache.
  virtual HRESULT Clear() noexcept = 0;
};
struct IWorkspaceCache2 : IWorkspaceCache {
  static constexpr Guid iid{"ECCB7BC0-DA90-419B-A5E7-4812DD3253F3"};
};

// Maps workspace items, such as feature classes, to the names under which they appear, such as layers, and back.
// Lookups ignore letter case, and return S_FALSE and null if nothing is found. An empty string gives E_INVALIDARG.
struct IWorkspaceItemToNameMap : IUnknown {
  static constexpr Guid iid{"8C04673D-D1B0-4C5A-A263-571C038AA985"};
  // A duplicate item or name fails with E_INVALIDARG. If only the name is a duplicate, the item still maps to it.
  virtual HRESULT Add(BSTR item, BSTR name) noexcept = 0;
  virtual HRESULT GetName(BSTR item, BSTR* name) noexcept = 0;
  virtual HRESULT GetItem(BSTR name, BSTR* item) noexcept = 0;
};
struct IWorkspaceItemToNameMap2 : IWorkspaceItemToNameMap {
  static constexpr Guid iid{"83F2200B-32EF-4ED7-B148-803720013485"};
  // Both enumerate a snapshot in no particular order. The items are in lower case.
  virtual HRESULT get_Items(IEnumBSTR** items) noexcept = 0;
  virtual HRESULT get_Names(IEnumBSTR** names) noexcept = 0;
};
struct IWorkspaceItemToNameMap3 : IWorkspaceItemToNameMap2 {
  static constexpr Guid iid{"706EB3CE-4512-4501-B62C-AA01D891F1FA"};
  virtual HRESULT GetObject(BSTR key, IUnknown** object) noexcept = 0;
  virtual HRESULT SetObject(BSTR key, IUnknown* object) noexcept = 0;  // an existing key keeps its object: S_FALSE
};

// A negative id gives E_INVALIDARG, as does adding an id twice.
struct IWorkspaceItemIDToNameMap : IUnknown {
  static constexpr Guid iid{"EFDA8BB9-048E-4CDD-A9AA-2BB684A8EDD3"};
  virtual HRESULT Add(int32_t id, BSTR name) noexcept = 0;
  virtual HRESULT GetName(int32_t id, BSTR* name) noexcept = 0;  // S_FALSE and null if there is none
};

// A record about one item. The workspace that fills it defines what its members mean.
struct IWorkspaceItemInfo : IUnknown {
  static constexpr Guid iid{"065F7E94-F79D-46E6-BF30-6A9421057FDB"};
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text3(BSTR text) noexcept = 0;
  // The objects are null until they are set, and cannot be set to null.
  virtual HRESULT get_Object1(IUnknown** object) noexcept = 0;
  virtual HRESULT put_Object1(IUnknown* object) noexcept = 0;
  virtual HRESULT get_Object2(IUnknown** object) noexcept = 0;
  virtual HRESULT put_Object2(IUnknown* object) noexcept = 0;
};

// A record about one field. The workspace that fills it defines what its members mean.
struct IWorkspaceFieldInfo : IUnknown {
  static constexpr Guid iid{"CC70F91A-BEAD-40F5-89AC-E7BE5CDF46A7"};
  virtual HRESULT Init(BSTR text1, BSTR text2, int16_t value) noexcept = 0;  // neither string may be null
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Value16(int16_t* value) noexcept = 0;  // initially 1
  virtual HRESULT put_Value16(int16_t value) noexcept = 0;
};

}  // namespace vorn
