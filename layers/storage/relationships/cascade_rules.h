// What the stored relationship classes demand when a row of a table is deleted or changed.
#pragma once

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include <vorn/relationships.h>

#include "storage/datasets/dataset_rows.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

// A field of a table, which need not be open.
struct KeyColumn {
  std::shared_ptr<const TableSchema> table;
  int index;
  const FieldSchema& field() const noexcept { return table->fields[index]; }
};

// A row of the holder's table depends on the rows of the key's table that have the same value.
struct KeyReference {
  KeyColumn key, holder;
};

struct DeleteRule {
  enum class Action : uint8_t { DeleteHolders, ClearKey };
  KeyReference reference;
  Action action;
  // Set if the holders are the links of a composite class. It leads on from the links to the parts.
  std::optional<KeyReference> parts;
};

struct NotifyRule {
  DatasetRow relationshipClass;
  vornRelRole role;  // of the row that changes
  int32_t notifiedClass;
};

// The rules for the rows of one table. A class that is related to itself has rules for both of its roles.
struct CascadeRules {
  std::vector<DeleteRule> onDelete;
  std::vector<NotifyRule> onChange;
  bool holdsParts = false;  // the table is the destination of a composite class
};

// Keeps each table's rules until the schema mark changes, so that a write needs no query to find them.
class CascadeRuleCache {
 public:
  // Returns null if the table has no rules. `mark` is the connection's current mark. Throws on a failure.
  std::shared_ptr<const CascadeRules> rulesOf(Connection& connection, SchemaMark mark, int32_t classId);

 private:
  SchemaMark mark_;
  std::unordered_map<int32_t, std::shared_ptr<const CascadeRules>> byClass_;
};

}  // namespace vorn::storage
