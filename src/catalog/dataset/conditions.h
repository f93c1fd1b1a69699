// Conditions on the rows of a catalog's tables, in SQL. They can be joined with AND.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "catalog/dataset/catalog_state.h"

namespace vorn::catalog {

// For items and relationships.
inline constexpr char16_t kIsVisible[] = u"(Properties IS NULL OR Properties & 1 = 1)";

// Returns the item type and everything below it in the tree of types.
std::vector<Guid> withSubtypes(CatalogState& catalog, const Guid& type);

// --- Items ------------------------------------------------------------------------------------------

std::u16string isNamed(std::u16string_view name);  // compares the physical name, which is indexed
std::u16string isOfType(CatalogState& catalog, const Guid& type);
std::u16string isContainedIn(const CatalogState& catalog, const std::vector<Guid>& containers);
std::u16string isRelatedTo(const CatalogState& catalog, const Guid& item, vornRelationshipDirection direction,
                           const Guid& relationshipType);

}  // namespace vorn::catalog
