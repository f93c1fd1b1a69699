// Fields on their way between the schema tables and the objects that clients see.
#pragma once

#include "storage/schema/domains.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

FieldSchema describeField(IField& field);
// `table.fields` without SQL names, and the geometry's definition.
void describeFields(IFields& fields, TableSchema& table);

// The value in the type that a field's values have, so that a row can take it as it is. Raises
// ValueTypeMismatch.
Variant inFieldType(const VARIANT& value, const FieldSchema& field);

// The objects for all fields of the table.
Ref<IFields> makeFields(const TableSchema& table, Domains& domains);

}  // namespace vorn::storage
