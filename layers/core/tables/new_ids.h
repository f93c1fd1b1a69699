// Gives the ids of an inserted row to the buffer that its values came from.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Implemented by every row and row buffer of this library.
struct INewRowIds : IUnknown {
  static constexpr Guid iid{"8E5A0C37-6D24-4F1B-A9E2-51C07B3D86F4"};
  // Writes the ids into a plain buffer, each time anew. A row object that was read from a table, or created for one,
  // keeps its own, because it would otherwise store and delete another row: S_FALSE. `globalId` is null if the new row
  // has none.
  virtual HRESULT PutNewIds(int64_t oid, BSTR globalId) noexcept = 0;
};

}  // namespace vorn
