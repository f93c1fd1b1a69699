// Cursors that are created by class id, set up, and then used like any other.
#pragma once

#include "interfaces/tables.h"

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

}  // namespace vorn
