// Cursors that are created by class id, set up, and then used like any other.
#pragma once

#include <vorn/tables.h>

namespace vorn {

// No rows, but the fields that a search for them would have.
struct IEmptyCursorImpl : IUnknown {
  static constexpr Guid iid{"6E51B664-8E74-4D31-AC77-2C095AD88F03"};
  virtual HRESULT Setup(ITable* table, BSTR subFields) noexcept = 0;
};

// The rows whose key field has one of the keys, each once. The keys are an IVariantArray or an
// IStringArray; without quotes they must be numbers.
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

// --- What a table may offer the object cursor -------------------------------------------------------

// 0 and null: the table gives an id of its own.
struct ICreateRowWithIDs : IUnknown {
  static constexpr Guid iid{"4939C632-03AD-402C-B2D2-8A2C80EF58EA"};
  virtual HRESULT CreateRowWithIDs(int64_t oid, BSTR globalId, IRow** row) noexcept = 0;
};
// Stands around the insert of a raw record.
struct IInsertBracket : IUnknown {
  static constexpr Guid iid{"564C2F7D-7BD3-4CE0-BEA2-2379CBB3F948"};
  virtual HRESULT BeginInsert() noexcept = 0;
  virtual HRESULT EndInsert() noexcept = 0;
};

}  // namespace vorn
