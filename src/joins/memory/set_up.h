// The interfaces that set up the classes of an in-memory join if they are created by class id. This library constructs
// them directly.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/selections.h>

#include "relationships/maps/relationship_maps.h"

namespace vorn {

struct IRelQueryCursorImpl : IUnknown {
  static constexpr Guid iid{"B5756220-1E8C-11D3-A0E4-0000F8775BF9"};
  // Defines the join. `table` is the joined table. The source filter and the map may be null. A map that does not suit
  // the destination is not used. `sourceSelection` is ignored; see putref_SourceSelectionSet. Once a row has been read,
  // this and PrepareFilter fail with E_UNEXPECTED.
  virtual HRESULT Init(IRelationshipClass* relationshipClass, IRelationshipMap* map, ITable* source,
                       ITable* destination, VARIANT_BOOL recycling, IQueryFilter* sourceFilter,
                       ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL hasObjectIds, ITable* table,
                       VARIANT_BOOL leftOuterJoin, int32_t batchSize) noexcept = 0;
  // Sets the filter of the search, which may be null.
  virtual HRESULT PrepareFilter(IQueryFilter* filter) noexcept = 0;
  // Returns where the value of each joined field comes from: its index in the source table, the number of source fields
  // plus its index in the destination, or -1 if the filter leaves the field out. Frees the array that `map` points to,
  // and allocates a new one with CoTaskMemAlloc.
  virtual HRESULT GetFieldMap(IQueryFilter* filter, int32_t** map, int32_t* count) noexcept = 0;
  // Each restricts the source rows: to an array of ObjectIDs, or to a selection.
  virtual HRESULT put_SourceIDs(const VARIANT* ids) noexcept = 0;
  virtual HRESULT putref_SourceSelectionSet(ISelectionSet* selection) noexcept = 0;
};

struct IRelQueryRowImpl : IUnknown {
  static constexpr Guid iid{"51F1238E-1ED6-11D3-A0E4-0000F8775BF9"};
  // The destination may be null. Then its values are null if `wasDestinationSought`, and otherwise VT_EMPTY. `map` is
  // that of IRelQueryCursorImpl::GetFieldMap, and is copied. Further calls replace only the two rows.
  virtual HRESULT Init(IRow* source, IRow* destination, VARIANT_BOOL wasDestinationSought, IFields* joinedFields,
                       IFields* destinationFields, VARIANT_BOOL hasObjectIds, const int32_t* map, int32_t fieldCount,
                       ITable* table) noexcept = 0;
};

}  // namespace vorn
