/*
 * Looks up once, at construction, what a session keeps asking of its table: its names, field
 * indexes and what the user may do. These values belong to one Fields object. When isCurrent finds
 * another, EditSession binds again, which builds a new EditedTable, and indexesOf translates the
 * old field indexes for the operations that go on.
 */
#include "editing/session/edited_table.h"

#include <vorn/dataset_services.h>
#include <vorn/errors.h>
#include <vorn/split_policies.h>

#include "core/relationships/relationship_ends.h"
#include "core/schema/field_in_row.h"
#include "core/schema/field_lookup.h"
#include "core/schema/shared_fields.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

void requirePrivilege(bool has) {
  if (!has) throw Failure(error::NoPermission);
}

bool isEditedByWorkspace(ITable& table) noexcept {
  return query<IEditSessionChanges>(&table) && MerivalUtil::isBeingEdited(&table);
}

Ref<IQueryFilter> filterForRow(int64_t id) { return newFilter(u"*", {}, selections::idSetOf({&id, 1}).get()); }

// The members are initialized in the order of their declaration, so fields must stay ahead of
// fieldCount and shapeField, which read it.
EditedTable::EditedTable(ITable& edited)
    : table(edited),
      rows(*queryOrThrow<IStoredClassImpl>(&edited)),
      workspace(workspaceOfTable(&edited).get()),
      name(ask(*queryOrThrow<IDataset>(&edited), &IDataset::get_Name)),
      oidName(ask(edited, &ITable::get_OIDFieldName)),
      fields(ask(edited, &ITable::get_Fields)),
      fieldCount(ask(*fields, &IFields::get_FieldCount)),
      shapeField(firstIndexOfType(*fields, vornFieldTypeGeometry)) {
  check(fields->FindField(oidName, &oidField));
  if (oidName.empty() || oidField < 0) throw Failure(error::NoOidField, name.str());
  // Without this interface, all three permissions keep their default, true.
  if (const auto owner = query<ISQLPrivilege>(&edited)) {
    const int32_t privileges = ask(*owner, &ISQLPrivilege::get_SQLPrivileges);
    canInsert = privileges & vornInsertPrivilege;
    canUpdate = privileges & vornUpdatePrivilege;
    canDelete = privileges & vornDeletePrivilege;
  }
  if (const auto service = query<IFeatureServiceClass>(&edited)) {
    // Shapes stay editable unless the service answers with VARIANT_FALSE; an answer without a
    // value changes nothing.
    VARIANT_BOOL can = VARIANT_TRUE;
    if (hasValue(service->get_CanEditShapes(&can))) canEditShape = can != VARIANT_FALSE;
  }
}

Ref<ICursor> EditedTable::search(IQueryFilter* filter, bool recycling) const {
  Ref<ICursor> cursor;
  check(rows.SearchRows(filter, flag(recycling), cursor.out()));
  return cursor;
}

Ref<ICursor> EditedTable::update(IQueryFilter* filter) const {
  Ref<ICursor> cursor;
  check(rows.UpdateSearch(filter, VARIANT_TRUE, cursor.out()));
  return cursor;
}

int64_t EditedTable::count(IQueryFilter* filter) const {
  int64_t count = 0;
  check(rows.CountRows(filter, &count));
  return count;
}

int32_t EditedTable::indexIn(IRowBuffer& row, int32_t field) const { return indexInRow(row, *fields, field); }

// Asks the table anew each time, and compares the Fields objects rather than their fields one by
// one.
bool EditedTable::isCurrent() const { return ask(table, &ITable::get_Fields) == fields; }

bool EditedTable::isRegistered() const {
  const auto registered = query<IObjectClass>(&table);
  return registered && ask(*registered, &IObjectClass::get_ObjectClassID) >= 0;
}

bool EditedTable::deletesRelatedRows() const {
  // isRegistered comes before queryOrThrow, because it is false for a table without IObjectClass.
  // PendingEdits::save writes updates before deletions if this returns true.
  return !isEditedByWorkspace(table) && isRegistered() &&
         !relationshipClassesOf(*queryOrThrow<IObjectClass>(&table)).empty();
}

// If the earlier fields were A, B, C and these are C, A, the result is {1, -1, 0}. Lost fields
// keep their entry, because EditHistory::moveFields uses the old index as the subscript.
std::vector<int32_t> EditedTable::indexesOf(const EditedTable& earlier) const {
  std::vector<int32_t> indexes;
  for (int32_t i = 0; i < earlier.fieldCount; ++i)
    indexes.push_back(indexOfSameField(*fields, *fieldAt(*earlier.fields, i)));
  return indexes;
}

}  // namespace vorn
