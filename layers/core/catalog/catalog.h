// Queries on a workspace's catalog, and the item types of datasets.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/data_elements.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::GdbCatalogUtil {

// Returns true if the workspace stores its schema in a catalog instead of separate system tables.
bool IsCatalogSchema(IWorkspace* workspace) noexcept;

// Returns the catalog path of the root folder, which is the same in every workspace, with or without a catalog.
constexpr std::u16string_view GetRootFolderPath() noexcept { return u"\\"; }

// Gets the id of the domain's catalog item. Returns error::NeedsNewerRelease if there is no catalog.
HRESULT GetDomainID(IWorkspace* workspace, BSTR domain, Guid& id) noexcept;

// A domain that a class assigns to one of its fields, for the rows of a subtype.
struct SubtypeDomain {
  int32_t subtype;
  BString field, domain;
};
std::vector<SubtypeDomain> subtypeDomainsIn(IDataElementSubtypes& element);
// Reports whether any subtype of the described class assigns the domain to a field.
HRESULT DataElementUsesDomain(IDataElementSubtypes& element, std::u16string_view domain, bool& uses) noexcept;

// The type of the items of a kind of datasets; zero if the kind has no items of its own.
Guid CatalogTypeGUID(vornDatasetType type) noexcept;
// The inverse. Returns nothing for the items of other things than datasets.
std::optional<vornDatasetType> DatasetTypeFromCatalogType(const Guid& itemType) noexcept;
// The name of that item type, such as "Feature Class"; empty if there is none.
std::u16string_view CatalogTypeName(vornDatasetType type) noexcept;
// An item type and those above it, the nearest first. Hosts can add types below those of datasets.
std::vector<Guid> TypeWithAncestors(ICatalogSearch& catalog, const Guid& itemType);
// The nearest of them whose items are datasets, or `itemType` if there is none.
Guid DatasetItemType(ICatalogSearch& catalog, const Guid& itemType);

// Describes a domain as a CLSID_DomainDataElement, which holds a copy of it.
HRESULT GetGPDomainFromDomain(IDomain* domain, IDataElement** element) noexcept;

}  // namespace vorn::GdbCatalogUtil
