// Questions about a workspace's catalog, for those who keep domains and rules in it.
#pragma once

#include <string_view>

#include <vorn/data_elements.h>
#include <vorn/workspace.h>

namespace vorn::GdbCatalogUtil {

// Whether the schema is kept in a catalog, not in tables of its own.
bool IsCatalogSchema(IWorkspace* workspace) noexcept;

// The id of the domain's item; error::NeedsNewerRelease without a catalog.
HRESULT GetDomainID(IWorkspace* workspace, BSTR domain, Guid& id) noexcept;

// Whether a subtype of the described class gives the domain to a field.
HRESULT DataElementUsesDomain(IDataElementSubtypes& element, std::u16string_view domain, bool& uses) noexcept;

}  // namespace vorn::GdbCatalogUtil
