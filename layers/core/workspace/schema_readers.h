// Reads rows from a workspace's system tables and schema caches, and items from its catalog. Every function reads
// the whole result or throws, so a failure never looks like a shorter list.
#pragma once

#include <span>
#include <string>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/schema_caches.h>
#include <vorn/table_naming.h>
#include <vorn/workspace.h>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::schema_readers {

// A qualified table name, split by the rules of an ISQLSyntax or INamingRules. Absent parts are null.
struct TableNameParts {
  template <class Rules>
  TableNameParts(Rules& rules, BSTR name) {
    check(rules.ParseTableName(name, database.out(), owner.out(), table.out()));
  }
  BString database, owner, table;
};
BString qualifiedTableName(ISQLSyntax& syntax, BSTR database, BSTR owner, BSTR table);

// Returns the name in SQL of the system table with this constant.
BString systemTableName(IWorkspaceTableNaming& naming, std::u16string_view constant);

// The values of one row, in the order in which their columns were requested.
class SchemaRow {
 public:
  explicit SchemaRow(std::vector<Variant> values) noexcept : values_(std::move(values)) {}
  // Converts a value of any numeric type. Null is 0.
  int32_t number(size_t column) const;
  // Null unless the value is a non-empty string. The row keeps ownership.
  BSTR text(size_t column) const noexcept;

 private:
  std::vector<Variant> values_;
};

enum class MissingTable { HasNoRows, Throws };
// Runs a query on system tables.
std::vector<SchemaRow> queryRows(IWorkspaceOpen& workspace, std::u16string_view tables,
                                 std::span<const BString> columns, std::u16string_view where,
                                 MissingTable missing = MissingTable::HasNoRows);
std::vector<SchemaRow> cachedRows(ISchemaCacheCursorImpl& cursor, std::span<const BString> columns);

// Unlike GdbCatalogUtil::IsCatalogSchema, this throws on a failure. A workspace with a catalog has no system tables,
// so falling back to them would give an empty list.
bool usesCatalog(IUnknown* workspace);

using CatalogItemList = std::vector<Ref<ICatalogItem>>;
Ref<ICatalogSearch> openCatalog(IUnknown* workspace);
CatalogItemList itemsOfPortion(const Ref<ICatalogItemsResultPortion>& portion);
CatalogItemList itemsOfType(ICatalogSearch& catalog, const Guid& type);
// Returns the items of a type to which `container` has a relationship of the type `containment`.
CatalogItemList itemsIn(ICatalogSearch& catalog, const Guid& container, const Guid& containment, const Guid& type);

}  // namespace vorn::schema_readers
