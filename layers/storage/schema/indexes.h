// Lists, adds and deletes a table's indexes. The spatial index is listed too, but cannot be added or deleted.
#pragma once

#include "storage/schema/schema.h"

namespace vorn::storage {

struct IndexSchema {
  std::u16string name;
  std::vector<int> fields;  // their positions in the table
  bool isUnique = false;
  bool isAscending = true;
};
std::vector<IndexSchema> loadIndexes(Connection& connection, const TableSchema& table);
// Returns new objects, because clients may change them.
Ref<IIndexes> indexObjects(const std::vector<IndexSchema>& indexes, const TableSchema& table);
void addIndex(Connection& connection, const TableSchema& table, IIndex& index);
void deleteIndex(Connection& connection, const TableSchema& table, IIndex& index);
// Indexes a field, unless it is the ObjectID or the first field of an index already. It must run inside a Change.
void indexKeyField(Connection& connection, const TableSchema& table, std::u16string_view field);

}  // namespace vorn::storage
