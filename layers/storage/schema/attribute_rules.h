// The stored attribute rules. Each is one row of vorn_ValidationRules and one of vorn_AttributeRules.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

struct TableSchema;

// The names of the domains that replace those of the fields, by subtype code and field. An empty name is none.
using SubtypeDomains = std::map<std::pair<int32_t, int>, std::u16string>;
// If a field has several rules for a subtype, the oldest counts.
SubtypeDomains loadSubtypeDomains(Connection& connection, const TableSchema& table);

// Deletes a class's rules of one subtype or, without one, of all; for one field or, if `field` is empty, for all.
void deleteAttributeRules(Connection& connection, int32_t classId, std::optional<int32_t> subtype,
                          std::u16string_view field);

void addAttributeRule(Connection& connection, int32_t classId, int32_t subtype, std::u16string_view field,
                      std::u16string_view domain);

// Whether a subtype gives the field another domain than this one.
bool hasOtherAttributeRule(Connection& connection, int32_t classId, std::u16string_view field,
                           std::u16string_view domain);

}  // namespace vorn::storage
