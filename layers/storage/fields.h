// Fields on their way between the schema tables and the objects that clients see.
#pragma once

#include "storage/schema.h"

namespace vorn::storage {

FieldSchema describeField(IField& field);
// `table.fields` without SQL names, and the geometry's definition.
void describeFields(IFields& fields, TableSchema& table);

// The objects for all fields of the table.
Ref<IFields> makeFields(const TableSchema& table);

}  // namespace vorn::storage
