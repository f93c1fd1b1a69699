// Loads the schemas of the tables that a query reads, and spells the names in its SQL as they are stored.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "framework/text/text.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

class NamedTables {
 public:
  // The SQL need not be valid.
  NamedTables(Connection& connection, std::u16string_view sql);

  // Returns the SQL with its names spelled as they are stored, because SQLite ignores the case of ASCII letters only.
  std::u16string spelled(std::u16string_view sql) const;
  // Returns an empty schema if there is no such table.
  const TableSchema& schemaOf(const std::u16string& table);

 private:
  Connection& connection_;
  std::map<std::u16string, TableSchema, FoldCaseLess> tables_;
  // Those of tables, fields and aliases. Empty if all names in the SQL consist of ASCII letters.
  std::multiset<std::u16string, FoldCaseLess> spellings_;
};

}  // namespace vorn::storage
