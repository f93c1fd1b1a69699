// What workspaces tell about themselves only through several of their interfaces.
#pragma once

#include "interfaces/ref.h"
#include "interfaces/workspace.h"

namespace vorn::MerivalUtil {

// The name of the connected user; a failure when the workspace doesn't say.
HRESULT GetUserProperty(IWorkspace* workspace, BString& user) noexcept;

// The tables and feature classes with a field that has the domain, for one subtype or for all;
// S_FALSE: there are none.
HRESULT GetObjectClassesUsingDomain(IWorkspace* workspace, std::u16string_view domain, Ref<ISet>& classes) noexcept;

// Whether the workspace keeps its tables as shapefiles.
bool IsShapefileWorkspace(IWorkspace* workspace) noexcept;

}  // namespace vorn::MerivalUtil
