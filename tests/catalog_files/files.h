// Workspace files of both kinds, and what their tables say.
#pragma once

#include <string>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>

#include "datasets/listed.h"
#include "relationships/relations.h"
#include "storage/file_kinds.h"

namespace vorn::stored {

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
