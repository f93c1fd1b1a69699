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
std::u16string hasPath(std::u16string_view path);  // in this letter case
std::u16string isOfType(CatalogState& catalog, const Guid& type);
std::u16string isContainedIn(const CatalogState& catalog, const std::vector<Guid>& containers);
std::u16string isContainerOf(const CatalogState& catalog, const Guid& item);
// The item is the destination of a relationship that meets the condition. Tests one item after the other, so it is fast
// if the other conditions leave few of them.
std::u16string isDestination(const CatalogState& catalog, const std::u16string& relationship);
std::u16string isRelatedTo(const CatalogState& catalog, const Guid& item, vornRelationshipDirection direction,
                           const Guid& relationshipType);

// --- Relationships ----------------------------------------------------------------------------------

std::u16string isContainment(const CatalogState& catalog);

}  // namespace vorn::catalog
