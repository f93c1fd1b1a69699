// Placeholders for unused methods, which keep the later methods of an interface in their slots.
//
// If the unused methods are in several places, the used ones between them are declared in structs of their own, from
// which the interface derives. Such a struct has no id: query for the interface.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

template <int>
struct Slot {};

// Some compilers warn of overloads that hide those of a base class. Nobody calls these.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Woverloaded-virtual"

// Extends `Before` with the slots First to Last. Slot numbers include the three methods of IUnknown.
template <class Before, int First, int Last>
struct Unused : Unused<Before, First, Last - 1> {
  virtual HRESULT Reserved(Slot<Last>) noexcept { return E_NOTIMPL; }
};
template <class Before, int First>
struct Unused<Before, First, First> : Before {
  virtual HRESULT Reserved(Slot<First>) noexcept { return E_NOTIMPL; }
};

#pragma GCC diagnostic pop

}  // namespace vorn
