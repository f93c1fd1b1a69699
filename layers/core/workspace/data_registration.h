// Finds out how the edits of a table are kept, which decides whether a replica can contain it.
#pragma once

#include <vorn/ref.h>

namespace vorn {

// The workspaces of this library have no tables of the last two types.
enum vornDataRegistrationType : int32_t {
  vornDataNotVersioned = 1,
  vornDataVersioned = 2,
  vornDataVersionedInPlace = 3,
  vornDataArchivedInPlace = 4,
};

// Implemented by tables of the last two types. The others are told apart by IVersionedObject.
struct IDataRegistration : IUnknown {
  static constexpr Guid iid{"5CF49B03-C3DD-4FA6-B8C4-87EAA3106A56"};
  virtual HRESULT get_DataRegistrationType(vornDataRegistrationType* type) noexcept = 0;
};

class DataRegistrationHelper {
 public:
  explicit DataRegistrationHelper(IUnknown* table) noexcept : table_(table) {}
  HRESULT GetDataRegistrationType(vornDataRegistrationType& type) const noexcept;

 private:
  const Ref<IUnknown> table_;
};

}  // namespace vorn
