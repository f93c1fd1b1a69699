// The steps of a cascade while a folder workspace is being edited. They read the rows as the edit sessions show them,
// and let the sessions record the effects. So an undo or a discard takes those back too, and saving only has to write
// them.
#pragma once

#include <vector>

#include "core/relationships/relation_key.h"
#include "storage/relationships/cascade_rules.h"
#include "storage/sqlite/id_list.h"

namespace vorn::storage {

class Table;
class Workspace;

// All functions throw Failure.
class EditedRows {
 public:
  explicit EditedRows(Workspace& workspace) noexcept : workspace_(workspace) {}

  std::vector<int64_t> existing(const TableSchema& table, IdList ids);
  // See Cascade::holdersLeftBehind.
  std::vector<int64_t> holdersLeftBehind(const KeyReference& reference, IdList ids);
  void remove(const TableSchema& table, IdList ids);
  void clear(const KeyColumn& holder, IdList ids);

 private:
  static std::vector<Variant> keysLeftBehind(const KeyField& key, const KeyField& held, IdList ids);

  Workspace& workspace_;
};

}  // namespace vorn::storage
