// Decides whether a schema change may start. Every change of a class, another dataset or a domain asks here first,
// inside its Connection::Change: until that ends, nobody else can take a schema lock or make an edit.
//
// All throw LockRefused if another workspace object, in any process, has locked the schema of a class that would
// change. A class's relationship classes, topology, network, feature dataset and domains are part of its schema.
#pragma once

#include <string_view>

#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

class Workspace;

enum class ClassChange : uint8_t {
  Settings,  // pending edits stay valid, for example if an index, a subtype or a rule changes, or the name
  // The next two are also refused while the class has pending edits (see delta_tables.h), whoever made them. Undone
  // edits do not count, and a redo does not ask again.
  Fields,
  Deletion,  // of the class and the tables that are dropped with it; an edit session may delete its own edits
};
// While a delta table has records, it cannot change, and can be deleted only with the class it belongs to.
void requireChangeable(Workspace& workspace, int32_t classId, std::u16string_view name, ClassChange change);

// For a change or the deletion of a dataset that is not a class. Classes that are dropped with it need their own call.
void requireChangeable(Workspace& workspace, const DatasetKind& kind, int32_t id);

void requireChangeableDomain(Workspace& workspace, std::u16string_view name);

}  // namespace vorn::storage
