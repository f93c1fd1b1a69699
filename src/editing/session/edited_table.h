// What an edit session needs to know of the table that it edits.
#pragma once

#include <vector>

#include <vorn/edit_sessions.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

// Throws NoPermission if the user does not have it.
void requirePrivilege(bool has);

// Whether the table passes its writes to a session of its workspace, so that its events are not about stored rows.
bool isEditedByWorkspace(ITable& table) noexcept;

// Returns a filter for the row with this ObjectID, with all of its fields.
Ref<IQueryFilter> filterForRow(int64_t id);

// Reads and writes only the stored rows: the table's ITable may lead back to the session.
class EditedTable {
 public:
  // Throws NoOidField, or E_NOINTERFACE for a table without stored rows.
  explicit EditedTable(ITable& edited);

  Ref<ICursor> search(IQueryFilter* filter, bool recycling = true) const;
  Ref<ICursor> update(IQueryFilter* filter) const;
  int64_t count(IQueryFilter* filter) const;
  // Returns the index that this field has in a client's row, or -1. The row may be older than the table's last schema
  // change.
  int32_t indexIn(IRowBuffer& row, int32_t field) const;
  // Whether the table still has the fields that it had at construction.
  bool isCurrent() const;
  // False for a table that was created with plain SQL. Its columns may have constraints and collations that nobody
  // reports.
  bool isRegistered() const;
  // Whether deleting a stored row may also delete or detach related rows. A workspace that edits the table has recorded
  // that as further edits.
  bool deletesRelatedRows() const;
  // Returns the index that each field of `earlier` has here, or -1 if there is no field of its name and type. Reads
  // nothing from the tables.
  std::vector<int32_t> indexesOf(const EditedTable& earlier) const;

  // Non-owning, because the table's workspace may own the session.
  ITable& table;
  IStoredClassImpl& rows;
  IWorkspace* const workspace;

  const BString name, oidName;
  const Ref<IFields> fields;
  const int32_t fieldCount;
  int32_t oidField = -1;
  const int32_t shapeField;  // the first geometry field, or -1
  bool canInsert = true, canUpdate = true, canDelete = true;
  bool canEditShape = true;
};

}  // namespace vorn
