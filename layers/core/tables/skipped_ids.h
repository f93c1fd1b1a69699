// Ids that a search leaves out.
#pragma once

#include <memory>

#include <vorn/unknown.h>

#include "core/tables/id_set.h"

namespace vorn {

using SharedIds = std::shared_ptr<const IdSet>;

// Implemented by filters. A search leaves out the rows with these ids. This takes far less time than returning them.
// The set is shared, so opening a search takes no longer if it is large. Tables of other back ends ignore the ids.
struct ISkippedIds : IUnknown {
  static constexpr Guid iid{"B0C6E5D2-7A41-4F0E-9D38-26E4F1A57C90"};
  virtual HRESULT get_SkippedIDs(SharedIds* ids) noexcept = 0;  // may be null
  virtual HRESULT put_SkippedIDs(const SharedIds& ids) noexcept = 0;
};

}  // namespace vorn
