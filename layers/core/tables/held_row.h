// A row object that a client holds, and its row.
#pragma once

#include "platform/answer.h"

namespace vorn {

// Implemented by every row of this library.
struct IHeldRow : IUnknown {
  static constexpr Guid iid{"D2A94E71-58C3-4B0F-8E16-7F3B92C05DA4"};
  // Fails with error::RowNotFound if a rollback has removed the row, because another row may have its ObjectID now. A
  // row that was never stored gets a new ObjectID instead.
  virtual HRESULT RequireNotTakenBack() noexcept = 0;
};

// Whatever writes or follows a row object that a client has passed calls this before it uses the ObjectID. Throws
// RowNotFound. Accepts the row objects of hosts.
inline void requireNotTakenBack(IUnknown* row) {
  if (const auto held = query<IHeldRow>(row)) check(held->RequireNotTakenBack());
}

}  // namespace vorn
