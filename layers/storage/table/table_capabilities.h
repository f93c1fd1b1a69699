// Small interfaces that describe a table: its special fields, and how its rows can be fetched.
#pragma once

#include <vorn/tables.h>
#include <vorn/virtual_tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

// Gives the positions of the special fields in the schema. A negative position means that the
// table has no such field.
class TableFieldIndexes : public TableEntry<TableFieldIndexes, IClassFieldIndexes> {
 public:
  HRESULT get_OIDFieldIndex(int32_t* index) noexcept override;
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override;
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override;
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override;
  HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept override;
  HRESULT get_GlobalIDFieldIndex(int32_t* index) noexcept override;
  HRESULT get_HasQualifiedNames(VARIANT_BOOL* has) noexcept override;
};

// Both answers rest on the same position in the schema, so the table has a GlobalID exactly if
// that position is not negative.
class TableGlobalId : public TableEntry<TableGlobalId, IGlobalIDClass> {
 public:
  HRESULT get_HasGlobalID(VARIANT_BOOL* has) noexcept override;
  HRESULT get_GlobalIDFieldName(BSTR* name) noexcept override;
};

// Gives a fixed answer that does not depend on the schema.
class TableIdSetFilter : public TableEntry<TableIdSetFilter, IVirtualTableImpl> {
 public:
  HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept override;
};

class TableRowLookups : public TableEntry<TableRowLookups, IRowLookupFactory> {
 public:
  // Accepts only an empty `fields`. With `recycling`, the lookup keeps a read open between rows,
  // which pays off for many calls in a row.
  HRESULT CreateRowLookup(BSTR fields, VARIANT_BOOL recycling, IRowLookup** lookup) noexcept override;
};

}  // namespace vorn::storage
