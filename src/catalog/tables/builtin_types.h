// The types of items and relationships that every catalog starts with.
#pragma once

#include "catalog/values/new_values.h"

namespace vorn::catalog {

enum class BuiltinTypes : uint8_t {
  All,
  Core,   // those that workspaces need
  Newer,  // the core types that catalogs of earlier releases lack
};
std::vector<ItemTypeValues> builtinItemTypes(BuiltinTypes wanted);
std::vector<RelationshipTypeValues> builtinRelationshipTypes(BuiltinTypes wanted);

}  // namespace vorn::catalog
