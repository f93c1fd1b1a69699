// The system tables, which describe the workspace's datasets and domains.
//
// The engine tables, whose names start with kSystemPrefix, are the only source of schema information in every
// file. Clients can query them and write rows, but cannot drop or alter them.
//
// There are two kinds of files. An older one presents the engine tables under the constants of
// core/workspace/system_tables.h, and has the remaining system tables as ordinary tables and views that are named by
// their constants. A newer one has a catalog instead, which describes each dataset and domain as an item; see
// catalog/catalog_publisher.h.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "core/workspace/system_columns.h"

namespace vorn::storage {

class Connection;

inline constexpr char kSystemPrefix[] = "vorn_";
// Has the columns TableName and Token. Triggers give a table a new random token whenever one of its rows changes.
inline constexpr char kChangesTable[] = "vorn_Changes";
// Lists the datasets that changed since the catalog was last updated, as ItemOwners. Triggers fill it, in newer files.
inline constexpr char kUnpublishedTable[] = "vorn_Unpublished";

enum class FileKind : uint8_t { Older, Newer };

struct SystemTable {
  enum Kind : uint8_t {
    Engine,
    Plain,       // only older files have it
    Untracked,   // the same, without a row in kChangesTable
    DomainView,  // the same, as a view of vorn_Domains
    Log,         // a plain table that newer files have too, without a row in kChangesTable
  };
  const char16_t* constant;
  Kind kind;
  std::span<const system_columns::Column> columns;
  const char* more = nullptr;  // further columns and constraints; for a view, its SELECT statement
  // For an engine table, the ItemOwners that a row belongs to: an SQL row list, in which {0} is the row.
  const char* owners = nullptr;

  bool isInNewerFiles() const noexcept { return kind == Engine || kind == Log; }
  std::string sqlName() const;
};

// Returns the table with this constant, in any case, or null.
const SystemTable* findSystemTable(std::u16string_view constant) noexcept;

std::span<const SystemTable> systemTables() noexcept;

// Returns the statements that create the system tables of a new file, except those of a catalog.
std::string schemaTablesSql(FileKind kind);
// Prepares the file for a catalog, if it was created by a release without kUnpublishedTable.
void trackUnpublished(Connection& connection);
// Gives a new table of the catalog a row in kChangesTable. It must run inside a Change.
void trackChanges(Connection& connection, std::string_view table);

// Files of earlier releases lack the engine tables that were added later. Code that reads such a table asks hasTable
// first, and code that writes to it calls createIfMissing. Such a table has no row in kChangesTable.
bool hasTable(Connection& connection, std::string_view sqlName);
void createIfMissing(Connection& connection, std::u16string_view constant);

// Whether the file's catalog holds the release record 3.0.0. The mere presence of catalog tables does not count.
bool usesCatalog(Connection& connection);
// Reserves an id for a new row of an engine table. In a newer file it is also the ObjectID of the dataset's item.
// Returns 0 in an older file, where the table itself assigns the id. It must run inside a Change.
int64_t reserveDatasetId(Connection& connection, std::string_view engineTable);

}  // namespace vorn::storage
