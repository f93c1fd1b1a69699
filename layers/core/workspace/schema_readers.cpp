/*
 * Turns query cursors, cache cursors and catalog portions into plain vectors. Queries and caches
 * share readRows, so both give SchemaRow values in the order of the requested columns, whatever
 * the cursor's own order is. Catalog searches all end in itemsOfPortion. Callers ask usesCatalog
 * first to learn which of the two sources a workspace has.
 */
#include "core/workspace/schema_readers.h"

#include <vorn/errors.h>
#include <vorn/query.h>
#include <vorn/rows.h>

#include "core/sql/sql.h"
#include "platform/values/variant.h"

namespace vorn::schema_readers {
namespace {

// A template because ICursor and the schema cache cursor are separate interfaces that both offer
// FindField and rows.
template <class Cursor>
std::vector<SchemaRow> readRows(Cursor& cursor, std::span<const BString> columns) {
  // A missing column matters only if there is a row to read, so its position stays -1 and that read fails.
  std::vector<int32_t> positions(columns.size(), -1);
  for (size_t i = 0; i < columns.size(); ++i) static_cast<void>(cursor.FindField(columns[i], &positions[i]));

  std::vector<SchemaRow> rows;
  for (Ref<IRow> row; fetchRow(cursor, row);) {
    std::vector<Variant> values(columns.size());
    for (size_t i = 0; i < columns.size(); ++i)
      if (!hasValue(row->get_Value(positions[i], values[i].out())))
        throw Failure(E_FAIL, u"The system table column " + columns[i].str() + u" could not be read.");
    rows.emplace_back(std::move(values));
  }
  return rows;
}

}  // namespace

BString qualifiedTableName(ISQLSyntax& syntax, BSTR database, BSTR owner, BSTR table) {
  BString name;
  check(syntax.QualifyTableName(database, owner, table, name.out()));
  return name;
}

BString systemTableName(IWorkspaceTableNaming& naming, std::u16string_view constant) {
  BString name;
  check(naming.GetSystemTableName(BString(constant), name.out()));
  return name;
}

// The index is not checked: it must be less than the number of columns requested.
int32_t SchemaRow::number(size_t column) const {
  if (values_[column].isNull()) return 0;
  Variant converted;
  check(convertValue(&converted, &values_[column], VT_I4));
  return converted.lVal;
}

// The pointer is valid only while this row lives. Null, an empty string and a value of another
// type all give null, so they cannot be told apart here.
BSTR SchemaRow::text(size_t column) const noexcept {
  const Variant& value = values_[column];
  return value.vt == VT_BSTR && SysStringLen(value.bstrVal) ? value.bstrVal : nullptr;
}

std::vector<SchemaRow> queryRows(IWorkspaceOpen& workspace, std::u16string_view tables,
                                 std::span<const BString> columns, std::u16string_view where, MissingTable missing) {
  std::u16string subFields;
  for (const BString& column : columns) addToSqlList(subFields, column.view());
  const auto definition = ask(workspace, &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_SubFields(BString(subFields)));
  check(definition->put_Tables(BString(tables)));
  check(definition->put_WhereClause(BString(where)));

  Ref<ICursor> cursor;
  const HRESULT result = definition->Evaluate(cursor.out());
  // S_FALSE must be caught before check, which lets it pass, because there may be no cursor to
  // read. It gives an empty list even with MissingTable::Throws, which matters only for
  // TableNotFound.
  if (result == S_FALSE || (result == error::TableNotFound && missing == MissingTable::HasNoRows)) return {};
  check(result);
  return readRows(*cursor, columns);
}

std::vector<SchemaRow> cachedRows(ISchemaCacheCursorImpl& cursor, std::span<const BString> columns) {
  return readRows(cursor, columns);
}

// A workspace without IWorkspaceCatalogSchema simply has no catalog, but an error from the
// property throws.
bool usesCatalog(IUnknown* workspace) {
  const auto schema = query<IWorkspaceCatalogSchema>(workspace);
  return schema && ask(*schema, &IWorkspaceCatalogSchema::get_UsesCatalog);
}

Ref<ICatalogSearch> openCatalog(IUnknown* workspace) {
  return queryOrThrow<ICatalogSearch>(
      ask(*queryOrThrow<IWorkspaceCatalog>(workspace), &IWorkspaceCatalog::GetCatalogDataset));
}

// A null portion or a null collection gives an empty list. A null element throws, so callers can
// use each item in the list without a test.
CatalogItemList itemsOfPortion(const Ref<ICatalogItemsResultPortion>& portion) {
  const Ref<ICatalogItems> items = portion ? ask(*portion, &ICatalogItemsResultPortion::get_CatalogItems) : nullptr;
  CatalogItemList list(items ? ask(*items, &ICatalogItems::get_Count) : 0);
  for (int32_t i = 0; i < std::ssize(list); ++i) {
    check(items->get_Element(i, list[i].out()));
    if (!list[i]) throw Failure(E_UNEXPECTED);
  }
  return list;
}

CatalogItemList itemsOfType(ICatalogSearch& catalog, const Guid& type) {
  Ref<ICatalogItemsResultPortion> portion;
  check(catalog.GetItemsOfType(type, nullptr, portion.out()));
  return itemsOfPortion(portion);
}

// The container is the origin of the relationship, so this looks from it towards its contents and
// not back.
CatalogItemList itemsIn(ICatalogSearch& catalog, const Guid& container, const Guid& containment, const Guid& type) {
  Ref<ICatalogItemsResultPortion> portion;
  check(catalog.GetRelatedItemsOfType(container, vornFromOrigin, containment, type, nullptr, portion.out()));
  return itemsOfPortion(portion);
}

}  // namespace vorn::schema_readers
