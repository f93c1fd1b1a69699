// Workspace files of both kinds, and what their tables say.
#pragma once

#include <sqlite3.h>

#include <algorithm>
#include <string>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>

#include "datasets/listed.h"
#include "relationships/relations.h"
#include "storage/file_kinds.h"

namespace vorn::stored {

// Runs SQL without the library. Returns one string for each row, sorted.
inline std::vector<std::string> rowsIn(const std::string& path, const std::string& sql) {
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READONLY, nullptr), SQLITE_OK);
  std::vector<std::string> rows;
  const auto add = [](void* list, int count, char** values, char**) {
    std::string row;
    for (int i = 0; i < count; ++i) row += std::string(i ? "|" : "") + (values[i] ? values[i] : "NULL");
    static_cast<std::vector<std::string>*>(list)->push_back(row);
    return 0;
  };
  EXPECT_EQ(sqlite3_exec(database, sql.c_str(), add, &rows, nullptr), SQLITE_OK) << sqlite3_errmsg(database) << sql;
  sqlite3_close(database);
  std::ranges::sort(rows);
  return rows;
}

inline Ref<ICatalogSearch> catalogOf(const Ref<IWorkspace>& workspace) {
  return query<ICatalogSearch>(ask(*query<IWorkspaceCatalog>(workspace), &IWorkspaceCatalog::GetCatalogDataset));
}
// Returns null if there is no such item.
inline Ref<ICatalogItem> itemNamed(const Ref<IWorkspace>& workspace, const Guid& type, const char16_t* name) {
  Ref<ICatalogItem> item;
  const HRESULT result = catalogOf(workspace)->GetItemByName(type, BString(name), item.out());
  EXPECT_EQ(result, item ? S_OK : error::ItemNotFound) << lastError();
  return item;
}

// Every item with its path, and every relationship between two items by their names.
inline std::vector<std::string> catalogIn(const std::string& path) {
  return rowsIn(path,
                "SELECT item.Name, item.Path, type.Name, Properties FROM GDB_Items AS item "
                "JOIN GDB_ItemTypes AS type ON item.Type = type.UUID UNION ALL "
                "SELECT origin.Name, type.Name, destination.Name, '' FROM GDB_ItemRelationships AS link "
                "LEFT JOIN GDB_ItemRelationshipTypes AS type ON link.Type = type.UUID "
                "LEFT JOIN GDB_Items AS origin ON OriginID = origin.UUID "
                "LEFT JOIN GDB_Items AS destination ON DestID = destination.UUID");
}

}  // namespace vorn::stored
