// Optional interfaces of workspaces whose database sorts or parses differently from SQLite.
//
// What is left to the database depends on the class id that IWorkspaceFactory::GetClassID returns. ITableSort adds
// ORDER BY to its searches only for CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory,
// CLSID_PersonalWorkspaceFactory and these ids, which belong to no class of this library; all other tables are sorted
// in memory:
//
//   30F6F271-852B-4EE8-BD2D-099F51D6B238   E1AD5705-A644-4B78-9A37-F1CB0F478A48   0C595586-6092-417E-9B44-051535E5591C
//   AEC034A2-A76D-451F-89EA-C083403E5CA2   2057FE25-E199-4F2A-934F-063DAE799BDB   10BE8ACD-4B84-4958-9231-A9A8B92C2709
//
// Two tables of one workspace are joined by its IQueryDefinition, unless IWorkspace::get_IsBooleanOption is true. An
// outer join also needs LEFT OUTER JOIN. Workspaces of type vornLocalDatabaseWorkspace are taken to have it, and so are
// those with the last id above; one of type vornRemoteDatabaseWorkspace must report the release 101005 or later through
// IWorkspaceViews. If the database refuses a join, the rows are joined in memory.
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
