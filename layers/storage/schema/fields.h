// Converts between stored field descriptions and the field objects that clients use.
#pragma once

#include "storage/schema/domains.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

FieldSchema describeField(IField& field);
// Throws InvalidFieldType for a range domain of a field without an order. The domain could test none of its values, so
// every validation of the table would fail.
void requireFittingDomain(IDomain& domain, const FieldSchema& field);
// Fills `table.fields`, except for their SQL names, and the table's geometry definition and type.
void describeFields(IFields& fields, TableSchema& table);

// Converts a default value to the field's type, so that rows can copy it unchanged. Throws ValueTypeMismatch.
Variant inFieldType(const VARIANT& value, const FieldSchema& field);

// Creates the field objects of a table.
Ref<IFields> makeFields(const TableSchema& table, Domains& domains);
// Brings the domains of these objects up to date. Returns false if a domain is a new object, because its type has
// changed or a client has renamed the old object: the fields must then be made again.
bool updateDomains(const TableSchema& table, Domains& domains);

}  // namespace vorn::storage
