// Whether searches return an item or relationship.
#pragma once

#include <vorn/errors.h>
#include <vorn/guid.h>

#include "platform/failure.h"

namespace vorn::catalog {

// Only a value that is not stored yet, and so has no id, can be hidden or shown.
template <class I>
HRESULT checkVisibilityChange(const Guid& id) noexcept {
  return id == Guid{} ? S_OK : refuse<I>(error::ItemVisibilityFixed);
}

}  // namespace vorn::catalog
