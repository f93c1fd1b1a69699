// Lists, adds and deletes a table's indexes. The spatial index is listed too, but cannot be added or deleted.
#pragma once

#include "storage/schema/schema.h"

namespace vorn::storage {

Ref<IIndexes> loadIndexes(Connection& connection, const TableSchema& table);
void addIndex(Connection& connection, const TableSchema& table, IIndex& index);
void deleteIndex(Connection& connection, const TableSchema& table, IIndex& index);
// Indexes a field, unless it is the ObjectID or the first field of an index already. It must run inside a Change.
void indexKeyField(Connection& connection, const TableSchema& table, std::u16string_view field);

}  // namespace vorn::storage
