// Holds the place of operations that no caller has, so that those behind them keep their slots.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

template <int>
struct Slot {};

// `Before` with slots First to Last behind it, counted with the three of IUnknown.
template <class Before, int First, int Last>
struct Unused : Unused<Before, First, Last - 1> {
  virtual HRESULT Reserved(Slot<Last>) noexcept { return E_NOTIMPL; }
};
template <class Before, int First>
struct Unused<Before, First, First> : Before {
  virtual HRESULT Reserved(Slot<First>) noexcept { return E_NOTIMPL; }
};

}  // namespace vorn
