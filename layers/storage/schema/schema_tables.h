// The system tables, which describe the workspace's datasets and domains.
//
// The engine tables, whose names start with kSystemPrefix, are the only source of schema information in every
// file. Clients can query them and write rows, but cannot drop or alter them.
//
// There are two kinds of files. An older one presents the engine tables under the constants of
// vorn/system_tables.h, and has the remaining system tables as ordinary tables and views that are named by
// their constants. A newer one has a catalog instead, which describes each dataset and domain as an item; see
// catalog/catalog_publisher.h.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>

#include "core/workspace/system_columns.h"

namespace vorn::storage {

class Connection;

inline constexpr char kSystemPrefix[] = "vorn_";
// The SQL condition for a trigger in sqlite_schema that another program has created.
inline constexpr char kIsForeignTrigger[] = "type = 'trigger' AND name NOT LIKE 'vorn\\_%' ESCAPE '\\'";
// Has the columns TableName and Token. Triggers give a table a new random token whenever one of its rows changes.
inline constexpr char kChangesTable[] = "vorn_Changes";
// Lists the datasets that changed since the catalog was last updated, as ItemOwners (storage/catalog/dataset_items.h).
// Triggers fill it, in newer files.
inline constexpr char kUnpublishedTable[] = "vorn_Unpublished";

// Files of earlier formats are refused.
inline constexpr int kFirstFormat = 3;
// SQL that brings a file of the format kFirstFormat to the next one, and so on. Opening a file runs the steps that it
// lacks; new files run none. If a change of the system tables must reach existing files, append a step here. It runs in
// both kinds of files, so it may only use tables that newer ones have too. If it fails, no existing file can be opened.
// After any step, even an empty one, users without write access cannot open a file until somebody who may write it has.
inline constexpr std::array<std::string_view, 0> kUpgradeSteps{};
inline constexpr int kFormatVersion = kFirstFormat + kUpgradeSteps.size();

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
  // For an engine table, the ItemOwners that a row belongs to: an SQL row list, in which {0} is the row. See
  // withNumbers.
  const char* owners = nullptr;

  bool isInNewerFiles() const noexcept { return kind == Engine || kind == Log; }
  std::string sqlName() const;
};

// Returns the table with this constant, in any case, or null.
const SystemTable* findSystemTable(std::u16string_view constant) noexcept;

std::span<const SystemTable> systemTables() noexcept;

// Returns the statements that create the system tables of a new file, except those of a catalog.
std::string schemaTablesSql(FileKind kind);
// Gives a new table of the catalog a row in kChangesTable. It must run inside a Change.
void trackChanges(Connection& connection, std::string_view table);

bool hasTable(Connection& connection, std::string_view sqlName);

// Replaces names of numbers that the system tables store: $Table stands for vornDTTable, and likewise the other types
// of datasets that a workspace records, $Domain (vornDTAny), $RelationshipRule, $RangeDomain and $CodedValueDomain.
std::string withNumbers(std::string sql);

// Whether the file's catalog holds the release record 3.0.0. The mere presence of catalog tables does not count.
bool usesCatalog(Connection& connection);
// Reserves an id for a new row of an engine table. In a newer file it is also the ObjectID of the dataset's item.
// Returns 0 in an older file, where the table itself assigns the id. It must run inside a Change.
int64_t reserveDatasetId(Connection& connection, std::string_view engineTable);

}  // namespace vorn::storage
