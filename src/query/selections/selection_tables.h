// The two tables in which a workspace stores selections. They are created on first use and never dropped.
//
//   Selections       one row for each selection: SelectionID (the ObjectID) and TargetName
//   SelectedObjects  one row for each selected id: SelectionID and ObjectID
//
// The workspace keeps TargetName up to date when the table is renamed, and deletes the rows of both tables when it is
// dropped. The name is empty for a table that the workspace does not hold, such as a joined one.
//
// All functions throw on a failure.
#pragma once

#include <string>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::selections {

inline constexpr char16_t kSelectionIdField[] = u"SelectionID";
inline constexpr char16_t kObjectIdField[] = u"ObjectID";

struct SelectionTables {
  Ref<IWorkspace> workspace;
  Ref<ITable> selections, selectedObjects;

  // Throws if a table is missing, or if a table of that name has other fields.
  static SelectionTables open(IWorkspace* workspace);
  // Like open, but creates the missing tables, unless another client has created them in the meantime.
  static SelectionTables openOrCreate(IWorkspace* workspace);
  // Chooses the target's own workspace if that can store selections, and otherwise `container`.
  static SelectionTables place(ITable& target, IWorkspace* container);

  // Whether the target is a table of the workspace that holds these tables.
  bool holds(ITable& target) const;
  // Adds a row to "Selections" and returns its SelectionID.
  int32_t addSelection(ITable& target) const;
  // False also if the table itself is gone.
  bool hasSelection(int32_t id) const;
  Ref<ITable> openTarget(int32_t id) const;
};

// Throws if the workspace reports that selections may not use tables.
void requireTablesAllowed(IWorkspace* workspace);
// Returns the index of a field in either table.
int32_t columnOf(ITable& table, const char16_t* field);
// Opens a cursor for either table. An edit session does not record what it inserts.
Ref<ICursor> openInsert(ITable& table, VARIANT_BOOL buffered);
// The names of either table and of its columns, as the SQL of their database writes them.
struct SqlNames {
  explicit SqlNames(ITable& table);
  std::string table, selectionId, objectId;
};
// Matches the rows of one selection in either table. A further condition starts with " AND ".
Ref<IQueryFilter> filterForSelection(ITable& table, int32_t id, std::string_view condition = {});

}  // namespace vorn::selections
