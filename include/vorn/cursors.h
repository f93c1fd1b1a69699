// Cursors that are created by class id, initialized with Setup, and then used like any other cursor.
#pragma once

#include <vorn/tables.h>

namespace vorn {

// A cursor that has the fields of a search but returns no rows.
struct IEmptyCursorImpl : IUnknown {
  static constexpr Guid iid{"6E51B664-8E74-4D31-AC77-2C095AD88F03"};
  virtual HRESULT Setup(ITable* table, BSTR subFields) noexcept = 0;
};

// Returns each row whose key field equals one of the keys, once. `keys` is an IVariantArray or an IStringArray.
// Unless `quoteKeys` is true, the keys must be numbers.
struct IBatchedInQueryCursorImpl : IUnknown {
  static constexpr Guid iid{"39D3B82F-0E6B-4531-A0CE-64E393BFD3F6"};
  virtual HRESULT Setup(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys, VARIANT_BOOL recycling,
                        BSTR subFields, BSTR whereClause) noexcept = 0;
  virtual HRESULT SetupWithFilter(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys,
                                  VARIANT_BOOL recycling, IQueryFilter* filter) noexcept = 0;
  virtual HRESULT SetupWithFilter2(ITable* table, IUnknown* keys, BSTR keyField, VARIANT_BOOL quoteKeys,
                                   VARIANT_BOOL recycling, IQueryFilter* filter) noexcept = 0;
};

// Inserts, or updates and deletes, through the row objects of a class, so that their hooks run.
struct IObjectCursorImpl : IUnknown {
  static constexpr Guid iid{"62DF4A0F-66FC-11D3-9F7F-00C04F6BDF0C"};
  virtual HRESULT Setup(ITable* table, VARIANT_BOOL forUpdate, IQueryFilter* filter) noexcept = 0;
};

// --- Optional table interfaces that the object cursor uses ---------------------------------------

// Creates a row with the given ids. For 0 or null, the table generates the id. ICursorImpl::InsertRowWithIDs therefore
// fails with error::NotSupported for the ObjectID 0 while such a table is being edited.
struct ICreateRowWithIDs : IUnknown {
  static constexpr Guid iid{"4939C632-03AD-402C-B2D2-8A2C80EF58EA"};
  virtual HRESULT CreateRowWithIDs(int64_t oid, BSTR globalId, IRow** row) noexcept = 0;
};
// Called before and after a raw record is inserted.
struct IInsertBracket : IUnknown {
  static constexpr Guid iid{"564C2F7D-7BD3-4CE0-BEA2-2379CBB3F948"};
  virtual HRESULT BeginInsert() noexcept = 0;
  virtual HRESULT EndInsert() noexcept = 0;
};

}  // namespace vorn
