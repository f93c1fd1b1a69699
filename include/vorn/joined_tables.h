// Tables that join two tables along a relationship class, and their selections.
#pragma once

#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IRelationshipClass;

// Shares its id and its first method with ITableWrapper.
struct IRelQueryTable : IUnknown {
  static constexpr Guid iid{"E9075692-7072-11D3-A11E-0000F8775BF9"};
  virtual HRESULT get_SourceTable(ITable** table) noexcept = 0;
  virtual HRESULT get_DestinationTable(ITable** table) noexcept = 0;
  virtual HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept = 0;
};

struct IRelQueryTableImpl : Unused<IUnknown, 3, 11> {
  static constexpr Guid iid{"4561D304-1DFF-11D3-9F5D-00C04F6BC886"};
  // False if the rows are joined in memory.
  virtual HRESULT get_UsesDatabaseJoin(VARIANT_BOOL* inDatabase) noexcept = 0;
};

// Implemented by a table that stands in for a joined table.
struct IRelQueryTableHolder : IUnknown {
  static constexpr Guid iid{"03FEFAEE-B008-4433-A98F-85D1CB0853B8"};
  virtual HRESULT get_RelQueryTable(IRelQueryTable** table) noexcept = 0;
};

// A selection of a joined table, which is kept as a selection of its source table.
struct IRelQueryTableSelectionSet : IUnknown {
  static constexpr Guid iid{"90D0F0B9-5B96-4FBC-948C-D6C04B57910F"};
  virtual HRESULT get_SourceSelectionSet(ISelectionSet** selection) noexcept = 0;
};

}  // namespace vorn
