// Which class uses a validation rule object. Classes find their rules by id, so another class that copies a rule must
// not give the object the id of the copy.
#pragma once

#include <vorn/ref.h>
#include <vorn/validation.h>

namespace vorn {

// Compare it only: the workspace may be gone.
struct RuleOwner {
  const void* workspace = nullptr;  // null: no class uses the object
  int32_t classId = -1;
  bool isFromClient = false;  // a client made the object, and this class was the latest that stored a copy
};

// Implemented by CLSID_AttributeRule and CLSID_RelationshipRule.
struct IOwnedRule : IUnknown {
  static constexpr Guid iid{"0C0AC6E7-2E73-4C40-9FCB-51CC583A89B0"};
  virtual const RuleOwner& owner() noexcept = 0;
  virtual void setOwner(const RuleOwner& owner) noexcept = 0;
};

inline void setRuleOwner(IRule& rule, const RuleOwner& owner) noexcept {
  if (const auto owned = query<IOwnedRule>(&rule)) owned->setOwner(owner);
}
inline bool hasOtherOwner(IRule& rule, const RuleOwner& owner) noexcept {
  const auto owned = query<IOwnedRule>(&rule);
  return owned && owned->owner().workspace &&
         (owned->owner().workspace != owner.workspace || owned->owner().classId != owner.classId);
}
inline bool isFromClient(IRule& rule) noexcept {
  const auto owned = query<IOwnedRule>(&rule);
  return !owned || !owned->owner().workspace || owned->owner().isFromClient;
}

}  // namespace vorn
