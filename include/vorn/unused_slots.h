// Placeholders for unused methods, which keep the later methods of an interface in their slots.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

template <int>
struct Slot {};

// Extends `Before` with the slots First to Last. Slot numbers include the three methods of IUnknown.
template <class Before, int First, int Last>
struct Unused : Unused<Before, First, Last - 1> {
  virtual HRESULT Reserved(Slot<Last>) noexcept { return E_NOTIMPL; }
};
template <class Before, int First>
struct Unused<Before, First, First> : Before {
  virtual HRESULT Reserved(Slot<First>) noexcept { return E_NOTIMPL; }
};

}  // namespace vorn
