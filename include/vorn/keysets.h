// Objects that carry a keyset between a host's components. A keyset is a set of keys that its owner stores under an id.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unused_slots.h>

namespace vorn {

// Implemented by the host. The library calls it without QueryInterface, so any interface with this slot will do.
struct IKeysetOwner : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"A94AB981-3036-4874-8E68-A21ADA81AAC9"};
  virtual HRESULT ReleaseKeyset(int32_t id) noexcept = 0;
};

// Holds a keyset's id, and calls the owner's ReleaseKeyset when it is destroyed (CLSID_KeysetIDImpl).
struct IKeysetIDImpl : IUnknown {
  static constexpr Guid iid{"E66F4EE1-27A7-4438-AA77-B5FC840C0A7A"};
  // E_INVALIDARG for a null owner or an id below 1. A further call replaces the keyset without releasing it.
  virtual HRESULT Setup(int32_t id, IKeysetOwner* owner) noexcept = 0;
  virtual HRESULT get_KeysetID(int32_t* id) noexcept = 0;  // -1 before Setup
};

// Holds an object and three strings, whose meaning is up to the host (CLSID_KeysetInfoImpl).
struct IKeysetInfoImpl : IUnknown {
  static constexpr Guid iid{"ED1760CD-AF50-4412-9A74-A11D90FC7BF4"};
  // E_POINTER for a null object. If a string is empty, the arguments are stored but the result is E_FAIL.
  virtual HRESULT Setup(IUnknown* object, BSTR text1, BSTR text2, BSTR text3) noexcept = 0;
  virtual HRESULT get_Object(IUnknown** object) noexcept = 0;  // null before Setup
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
};

}  // namespace vorn
