// Keeps the rows that an edit session shows unique where the table has a unique index.
//
// The database compares only the stored rows, and those still hold what the session has changed or deleted. So the
// session itself refuses an edit that makes a duplicate, and stored rows give up their outdated values when others
// take them:
//
// - A new row is stored without such a value until the session is saved. Its record has the value, marked as changed.
// - Saving first empties the unique fields that it will write, so that rows can exchange their values.
//
// All functions throw on a failure.
#pragma once

#include <map>
#include <span>

#include "editing/session/delta_table.h"
#include "editing/session/edit_history.h"

namespace vorn {

class PendingEdits;

// Values of stored rows, by their ids.
using StoredValues = std::map<int64_t, FieldValues>;
// Gives the stored rows these values, and returns those that they had. The values may be null in any field.
void exchangeStored(const EditedTable& table, StoredValues& rows);

// Throws DatabaseError if the changes would give the row the key of another row of the session. `values` are those
// before the changes.
void requireUnique(PendingEdits& edits, int64_t id, const FieldValues& changes, std::span<const RowValueSlot> values);
// The same for the rows that an undo or a redo has just given the states in these images.
void requireUnique(PendingEdits& edits, const DeltaImages& restored);
// The same for a new row. Returns a null for each outdated value that keeps the table from storing the row. The caller
// must put these nulls in place with exchangeStored while it inserts the row.
StoredValues findKeysToEmpty(PendingEdits& edits, IRowBuffer& row);

// Returns the fields of all unique indexes.
IdSet uniqueFieldsOf(const EditedTable& table);

}  // namespace vorn
