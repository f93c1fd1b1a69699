// Queries on a workspace's catalog, for code that stores domains and rules in it.
#pragma once

#include <string_view>

#include <vorn/data_elements.h>
#include <vorn/workspace.h>

namespace vorn::GdbCatalogUtil {

// Returns true if the workspace stores its schema in a catalog instead of separate system tables.
bool IsCatalogSchema(IWorkspace* workspace) noexcept;

// Returns the catalog path of the root folder, which is the same in every workspace, with or without a catalog.
constexpr std::u16string_view GetRootFolderPath() noexcept { return u"\\"; }

// Gets the id of the domain's catalog item. Returns error::NeedsNewerRelease if there is no catalog.
HRESULT GetDomainID(IWorkspace* workspace, BSTR domain, Guid& id) noexcept;

// Reports whether any subtype of the described class assigns the domain to a field.
HRESULT DataElementUsesDomain(IDataElementSubtypes& element, std::u16string_view domain, bool& uses) noexcept;

}  // namespace vorn::GdbCatalogUtil
