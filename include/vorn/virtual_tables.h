// Optional interfaces of tables whose rows come from other tables, and of the tables that supply those rows.
#pragma once

#include <vorn/tables.h>

namespace vorn {

// Marks a table that exists only in memory, such as a join. SQL statements cannot refer to it.
struct IVirtualTable : IUnknown {
  static constexpr Guid iid{"8006FF00-6A8B-4476-BDEF-0765C11B53EB"};
};

// Reports whether searches apply a filter's FID set. If not, callers must list the ids in the where clause. Stored
// tables implement it too.
struct IVirtualTableImpl : IUnknown {
  static constexpr Guid iid{"2788B7C8-FD09-4CAF-9C74-C9934FFC0EA5"};
  virtual HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept = 0;
};

// Fetches single rows for a join in memory.
struct IRowLookup : IUnknown {
  static constexpr Guid iid{"382D703A-75F6-4B3B-9E15-569F964D37B7"};
  // Returns the row with this ObjectID, or error::RowNotFound.
  virtual HRESULT GetRow(int64_t oid, IRow** row) noexcept = 0;
};
// Implemented by the tables of databases that have ObjectIDs, because fetching single rows is fast there. The tables of
// a file system workspace do not have it: a join should read them once instead.
struct IRowLookupFactory : IUnknown {
  static constexpr Guid iid{"5735AF8F-9BAA-11D4-9F7C-00C04F6BDF0E"};
  // `fields` must be empty, which fetches all fields (E_INVALIDARG). A recycling lookup is much faster, but it may
  // reuse one row object, and like a cursor it may not see what other processes write. Release it after the search.
  virtual HRESULT CreateRowLookup(BSTR fields, VARIANT_BOOL recycling, IRowLookup** lookup) noexcept = 0;
};

// Implemented by a table that needs to know when a join in memory reads from it.
struct IJoinReadState : IUnknown {
  static constexpr Guid iid{"5113116A-E65A-4AD4-BF6E-7E8C8099B2E8"};
  // False while the join fetches its next row.
  virtual HRESULT put_IsIdle(VARIANT_BOOL idle) noexcept = 0;
};

// Leads from a table or cursor to the object that supplies its rows and ObjectIDs, which may be a wrapper too. A
// joined table's IRelQueryTable has the same id and begins with the same method: the inner object is its source table.
struct ITableWrapper : IUnknown {
  static constexpr Guid iid{"E9075692-7072-11D3-A11E-0000F8775BF9"};
  virtual HRESULT get_InnerObject(IUnknown** inner) noexcept = 0;
};

struct IRowsByIDsEx : IUnknown {
  static constexpr Guid iid{"D3CB0FC1-8C02-11D3-9F91-00C04F6BDF0C"};
  // Like ITable::GetRows, but projects the shapes to `output` unless that is null.
  virtual HRESULT GetRowsEx(VARIANT oids, VARIANT_BOOL recycling, ISpatialReference* output,
                            ICursor** cursor) noexcept = 0;
};

}  // namespace vorn
