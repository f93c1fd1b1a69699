// The indexes of a table: those over its columns, and the one over its shapes.
#pragma once

#include "storage/schema/schema.h"

namespace vorn::storage {

Ref<IIndexes> loadIndexes(Connection& connection, const TableSchema& table);
void addIndex(Connection& connection, const TableSchema& table, IIndex& index);
void deleteIndex(Connection& connection, const TableSchema& table, IIndex& index);

}  // namespace vorn::storage
