/*
 * Keeps selections in two tables of a workspace: Selections has a row for each selection, and
 * SelectedObjects pairs SelectionIDs with ObjectIDs. SelectionTables::place picks the workspace,
 * preferring the target's own to the caller's container, and openOrCreate finds or makes the
 * tables there; open only finds them. addSelection then inserts the row whose new id identifies
 * the selection, and hasSelection and openTarget start from that id. A table is used only after
 * hasLayout has accepted its fields.
 */
#include "query/selections/selection_tables.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include <vorn/errors.h>
#include <vorn/virtual_tables.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/schema/required_fields.h"
#include "core/tables/filters.h"
#include "core/tables/table_copy.h"
#include "core/workspace/own_transaction.h"
#include "core/workspace/table_definition.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn::selections {
namespace {

// Serves both to create a table and to recognise an existing one, so a change here makes tables
// with the earlier fields unacceptable.
struct TableLayout {
  const char16_t* name;
  std::array<ColumnDef, 2> columns;
};
constexpr char16_t kTargetNameField[] = u"TargetName";
// SelectionID is the ObjectID field here, so inserting a row yields the number. In SelectedObjects
// it is a plain integer that can repeat.
constexpr TableLayout kSelections{u"Selections",
                                  {{{kSelectionIdField, vornFieldTypeOID}, {kTargetNameField, vornFieldTypeString}}}};
constexpr TableLayout kSelectedObjects{
    u"SelectedObjects", {{{kSelectionIdField, vornFieldTypeInteger}, {kObjectIdField, vornFieldTypeInteger}}}};

Ref<IWorkspaceOpen> tableAccessOf(IWorkspace* workspace) {
  auto access = query<IWorkspaceOpen>(workspace);
  if (!access) throw Failure(E_FAIL, u"No workspace is available to store the selection.");
  return access;
}

// Rows are deleted without notice, so a user's table of the same name must not be used. A back end may have ordered the
// fields differently, and added an ObjectID.
bool hasLayout(ITable& table, const TableLayout& layout) {
  const Ref<IFields> fields = ask(table, &ITable::get_Fields);
  const auto isThere = [&](const ColumnDef& column) {
    const Ref<IField> field = fieldNamed(*fields, column.name);
    return field && ask(*field, &IField::get_Type) == column.type;
  };
  const auto isObjectId = [](const ColumnDef& column) { return column.type == vornFieldTypeOID; };
  // An extra field is accepted only as an ObjectID in a layout that has none. SelectedObjects may
  // thus have two fields, or three with an added ObjectID, while Selections must have exactly two.
  const bool hasAddedId = std::ranges::none_of(layout.columns, isObjectId) && objectIdIndexOf(*fields) >= 0;
  return std::ranges::all_of(layout.columns, isThere) &&
         ask(*fields, &IFields::get_FieldCount) == std::ssize(layout.columns) + hasAddedId;
}

// Returns null if the table cannot be opened.
Ref<ITable> findTable(IWorkspaceOpen& workspace, const TableLayout& layout) {
  Ref<ITable> table;
  const BString name(layout.name);
  // Any failure to open counts as absence. A table with other fields throws instead, so that
  // openOrCreate does not try to create a second one of that name.
  if (!hasValue(keepingErrorInfo([&] { return workspace.OpenTable(name, table.out()); }))) return nullptr;
  if (!hasLayout(*table, layout))
    throw Failure(E_FAIL, u"The table " + std::u16string(layout.name) + u" has other fields than selections need.");
  return table;
}

Ref<IFields> fieldsFor(const TableLayout& layout) {
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const ColumnDef& column : layout.columns) {
    const auto field = newField(column.name, column.type);
    check(field->put_IsNullable(VARIANT_FALSE));
    check(fields->AddField(field.get()));
  }
  return fields;
}

Ref<ITable> createTable(IWorkspaceOpen& workspace, const TableLayout& layout) {
  Ref<ITable> table;
  check(workspace.CreateTable(BString(layout.name), fieldsFor(layout).get(), nullptr, nullptr, nullptr, table.out()));
  // The back end may have made other fields than requested, so a new table is checked like a found
  // one.
  if (!hasLayout(*table, layout)) refuseNewTable(*table, layout.name);
  return table;
}

// The index covers both fields. With SelectionID alone, removing an id would scan the whole selection.
Ref<ITable> createSelectedObjects(IWorkspaceOpen& workspace) {
  const Ref<ITable> table = createTable(workspace, kSelectedObjects);
  Ref<IIndexEdit> index;
  check(create(CLSID_Index, index));
  // SelectionID comes first in the layout, so the index also helps conditions on SelectionID
  // alone, such as those of filterForSelection.
  check(index->putref_Fields(fieldsFor(kSelectedObjects).get()));
  check(attempt<ITable>([&] { check(table->AddIndex(index.get())); }));  // describes the refusal if the table does not
  return table;
}

bool holdsNoSelectionTables(IWorkspace& workspace) { return ask(workspace, &IWorkspace::get_IsBooleanOption); }

bool canStoreOwnSelections(IWorkspace& workspace) {
  if (holdsNoSelectionTables(workspace)) return false;
  const auto dataset = query<IDataset>(&workspace);
  // A workspace that is no dataset has no category to test, and is accepted.
  return !dataset || ask(*dataset, &IDataset::get_Category).view() != u"XUN Database";
}

}  // namespace

void requireTablesAllowed(IWorkspace* workspace) {
  constexpr int32_t kGroup = 1, kSelectionsMayNotUseTables = 2;
  const Variant value = workspacePropertyValue(workspace, kGroup, kSelectionsMayNotUseTables);
  Variant forbids;
  // Only a value that converts to true forbids the tables; one that cannot be converted counts as
  // permission.
  if (hasValue(convertValue(&forbids, &value, VT_BOOL)) && forbids.boolVal)
    throw Failure(E_FAIL, u"The workspace does not allow selections in tables.");
}

SqlNames::SqlNames(ITable& table)
    : table(toUtf8(tableInClause(table))),
      selectionId(toUtf8(columnInClause(table, kSelectionIdField))),
      objectId(toUtf8(columnInClause(table, kObjectIdField))) {}

// The condition follows the number directly, so it must bring its own leading space and operator:
// id 7 with " AND X > 40" ends in "= 7 AND X > 40". An empty condition covers the whole selection.
Ref<IQueryFilter> filterForSelection(ITable& table, int32_t id, std::string_view condition) {
  return newFilterForChange({},
                            columnInClause(table, kSelectionIdField) + toUtf16(fmt::format(" = {}{}", id, condition)));
}

// Fields are looked up by name because their order can differ between back ends.
int32_t columnOf(ITable& table, const char16_t* field) { return fieldIndexOf(*ask(table, &ITable::get_Fields), field); }

Ref<ICursor> openInsert(ITable& table, VARIANT_BOOL buffered) {
  Ref<ICursor> cursor;
  const auto stored = query<IStoredClassImpl>(&table);
  check(stored ? stored->CreateInsertCursor(buffered, cursor.out()) : table.Insert(buffered, cursor.out()));
  return cursor;
}

SelectionTables SelectionTables::open(IWorkspace* workspace) {
  const auto access = tableAccessOf(workspace);
  SelectionTables tables{workspace, findTable(*access, kSelections), findTable(*access, kSelectedObjects)};
  if (!tables.selections || !tables.selectedObjects) throw Failure(E_FAIL, u"The workspace stores no selections.");
  return tables;
}

// Permission is checked even if both tables already exist. In that common case no transaction is
// started.
SelectionTables SelectionTables::openOrCreate(IWorkspace* workspace) {
  const auto access = tableAccessOf(workspace);
  requireTablesAllowed(workspace);
  const auto find = [&] {
    return SelectionTables{workspace, findTable(*access, kSelections), findTable(*access, kSelectedObjects)};
  };
  SelectionTables tables = find();
  if (tables.selections && tables.selectedObjects) return tables;
  OwnTransaction transaction(workspace);
  // Looks again inside the transaction, as another client may have created a table since the first
  // search. Only what is still missing is created.
  tables = find();
  if (!tables.selections) tables.selections = createTable(*access, kSelections);
  if (!tables.selectedObjects) tables.selectedObjects = createSelectedObjects(*access);
  transaction.commit();
  return tables;
}

// A virtual table is not asked for a workspace, so its selections can go only to the container.
// For other tables the container is the fallback, used if their own workspace is unsuitable or
// fails.
SelectionTables SelectionTables::place(ITable& target, IWorkspace* container) {
  const Ref<IWorkspace> own = query<IVirtualTable>(&target) ? nullptr : workspaceOfTable(&target);
  if (own && canStoreOwnSelections(*own)) {
    try {
      return openOrCreate(own.get());
    } catch (const Failure& failure) {
      tolerate(failure.result);
      // Without a container there is nothing left to try, so the caller gets the original failure.
      if (!container) throw;
    }
  }
  if (container && holdsNoSelectionTables(*container))
    throw Failure(E_FAIL, u"The given workspace cannot store selections.");
  return openOrCreate(container);
}

bool SelectionTables::holds(ITable& target) const {
  return !query<IVirtualTable>(&target) && sameObject(workspaceOfTable(&target).get(), workspace.get());
}

int32_t SelectionTables::addSelection(ITable& target) const {
  const auto dataset = query<IDataset>(&target);
  if (!dataset) throw Failure(E_FAIL, u"The table has no name.");
  // The name is stored only if the target lives in this workspace, where it can be opened again.
  // Otherwise it is empty, which openTarget refuses.
  const Variant name(holds(target) ? ask(*dataset, &IDataset::get_Name) : BString(u""));
  const Ref<IRowBuffer> buffer = ask(*selections, &ITable::CreateRowBuffer);
  check(buffer->put_Value(columnOf(*selections, kTargetNameField), &name));
  const Ref<ICursor> cursor = openInsert(*selections, VARIANT_FALSE);
  Variant inserted;
  check(cursor->InsertRow(buffer.get(), inserted.out()));
  const auto id = wholeNumberOf(inserted);
  // Ids are 32 bits wide throughout, so 2147483648 is refused here rather than cut down to another
  // selection's number.
  if (!id || !std::in_range<int32_t>(*id)) throw Failure(E_FAIL, u"The new SelectionID is not a 32-bit integer.");
  return static_cast<int32_t>(*id);
}

bool SelectionTables::hasSelection(int32_t id) const {
  int64_t count = 0;
  // If the table has been dropped, the count stays 0 and the selection is reported as absent.
  checkExcept<error::TableNotFound>(selections->RowCount(filterForSelection(*selections, id).get(), &count));
  return count > 0;
}

Ref<ITable> SelectionTables::openTarget(int32_t id) const {
  Ref<IRow> row;
  // The id works as a row number because SelectionID is the ObjectID field of this table.
  check(selections->GetRow(id, row.out()));
  const Variant name = valueAt(*row, columnOf(*selections, kTargetNameField));
  if (name.vt != VT_BSTR || view(name.bstrVal).empty())
    throw Failure(E_FAIL, u"The workspace does not hold the table of the stored selection.");
  Ref<ITable> target;
  check(tableAccessOf(workspace.get())->OpenTable(name.bstrVal, target.out()));
  return target;
}

}  // namespace vorn::selections
