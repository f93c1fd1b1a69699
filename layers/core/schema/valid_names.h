// The names that fields get in a new table.
#pragma once

#include <string>
#include <vector>

#include <vorn/schema.h>

namespace vorn {

// Returns the name that each of the fields gets in a new table. Names that a table accepts are kept. Each of the others
// is replaced by one that no other field has, so the Trees.Height of a join becomes Trees_Height. An empty name stays
// empty. Throws on a failure.
std::vector<std::u16string> namesInNewTable(IFields& fields);

// Gives the fields these names. Renamed fields are replaced by copies.
void renameFields(IFields& fields, const std::vector<std::u16string>& names);

}  // namespace vorn
