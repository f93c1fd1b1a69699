// Optional interfaces of tables whose rows come from other tables.
#pragma once

#include <vorn/tables.h>

namespace vorn {

// Marks a table that exists only in memory, such as a join. SQL statements cannot refer to it.
struct IVirtualTable : IUnknown {
  static constexpr Guid iid{"8006FF00-6A8B-4476-BDEF-0765C11B53EB"};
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
