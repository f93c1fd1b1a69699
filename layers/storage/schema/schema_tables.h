// The system tables, which describe the workspace's datasets and domains.
//
// The engine tables, whose names start with kSystemPrefix, are the only source of schema information in every
// file. Clients can query them and write rows, but cannot drop or alter them. A file without a catalog presents
// them under the constants of core/workspace/system_tables.h, and has the remaining system tables as ordinary
// tables and views that are named by their constants.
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

struct SystemTable {
  enum Kind : uint8_t {
    Engine,
    Plain,
    Untracked,   // a plain table without a row in kChangesTable
    DomainView,  // a view of vorn_Domains
  };
  const char16_t* constant;
  Kind kind;
  std::span<const system_columns::Column> columns;
  const char* more = nullptr;  // further columns and constraints; for a view, its SELECT statement

  std::string sqlName() const;
};

// Returns the table with this constant, in any case, or null.
const SystemTable* findSystemTable(std::u16string_view constant) noexcept;

// Returns the statements that create the system tables of a new file.
std::string schemaTablesSql();

// Files of earlier releases lack the engine tables that were added later. Code that reads such a table asks hasTable
// first, and code that writes to it calls createIfMissing. Such a table has no row in kChangesTable.
bool hasTable(Connection& connection, std::string_view sqlName);
void createIfMissing(Connection& connection, std::u16string_view constant);

// Whether the file's catalog holds the release record 3.0.0. The mere presence of catalog tables does not count.
bool usesCatalog(Connection& connection);

}  // namespace vorn::storage
