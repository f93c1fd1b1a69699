// Delta tables, which hold the pending edits of other tables; see vorn/edit_sessions.h. They are not listed, and are
// dropped and renamed together with the tables that they belong to.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "core/schema/delta_names.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

// Whether the table has the name and the fields of a delta table.
bool isDeltaTable(const TableSchema& table) noexcept;

// Whether the class is the delta table of an existing class.
bool isDeltaTable(Connection& connection, int32_t classId);

// SQL that selects from the rows `edited` and `delta` of vorn_ObjectClasses, for each table that has a delta table.
const std::string& deltaTableJoin();

// Returns the id of the class's delta table, if it has one.
std::optional<int32_t> findDeltaTable(Connection& connection, int32_t classId);

// Drops the delta table that another tool has left behind when it dropped or renamed a table of this name. It must run
// inside a Change.
void dropLeftDeltaTable(Connection& connection, std::u16string_view tableName);

// Whether the class, or the one that this delta table belongs to, has edits that no client has saved or discarded yet.
bool hasPendingEdits(Connection& connection, int32_t classId);
// Returns the classes with such edits.
std::set<int32_t> classesWithPendingEdits(Connection& connection);

}  // namespace vorn::storage
