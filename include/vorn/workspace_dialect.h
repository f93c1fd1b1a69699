// Optional interfaces of workspaces whose database sorts or parses differently from SQLite.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

// How a memory sort must order rows to match the database. Any other value means nulls first and the locale's order.
enum vornSortRuleSet : int32_t {
  vornSortNullsLastByCodeUnit = 1,
  vornSortNullsLast = 5,
};
struct IWorkspaceSortRules : IUnknown {
  static constexpr Guid iid{"0C9CFA21-0593-4BE2-9332-16C606AC53A5"};
  virtual HRESULT get_RuleSet(vornSortRuleSet* rules) noexcept = 0;
};

struct IWorkspaceSyntaxOption : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"995D5C92-15C6-11D2-89ED-006097AFF44E"};
  // True if joins and ordering cannot be left to the database at present.
  virtual HRESULT get_Option(VARIANT_BOOL* option) noexcept = 0;
};

// Qualifies the option: for the workspaces that report a level, it rules out ordering only at level 1.
struct IWorkspaceSyntaxLevel : IUnknown {
  static constexpr Guid iid{"61444C5B-A3B6-43EB-B869-1E253F3DB041"};
  virtual HRESULT get_Level(int32_t* level) noexcept = 0;
};

// A server whose dialect is 2 has no JOIN ... ON.
struct IWorkspaceJoinDialect : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"6557F590-8A8E-4F2C-A910-4EAC2785F986"};
  virtual HRESULT get_Dialect(int32_t* dialect) noexcept = 0;
};

}  // namespace vorn
