// Relationship classes: which rows of two tables belong together.
#pragma once

#include "interfaces/unknown.h"

namespace vorn {

struct IRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00693-8895-11D2-8A0D-006097AFF44E"};
};
struct IEnumRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00697-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT Next(IRelationshipClass** relationshipClass) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn
