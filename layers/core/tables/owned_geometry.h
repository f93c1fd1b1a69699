#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Implemented by the geometries of this library. A geometry that clients can change in place belongs to at most one
// row, so that the change affects one feature only.
struct IOwnedGeometry : IUnknown {
  static constexpr Guid iid{"A4E87B15-3D6C-4F02-9B8A-51C7D0E26F39"};
  struct Owner {
    const void* row = nullptr;  // only compared; null if the geometry belongs to no row
    // The row has stored a copy. It follows further changes of the geometry until another row takes it.
    bool isLent = false;
  };
  // A copy of the geometry has an owner of its own.
  virtual Owner& owner() noexcept = 0;
};

}  // namespace vorn
