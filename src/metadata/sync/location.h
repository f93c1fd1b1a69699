// Describes where a workspace is, for the fact "DatasetLocation".
#pragma once

#include <optional>
#include <string>

#include <vorn/collections.h>
#include <vorn/workspace.h>

namespace vorn {

// Returns the path of a local database, or a string such as "Server=s1; Service=5151; User=u" for a remote one. It
// never includes a password. Other workspaces have no location, nor has a local one without the property DATABASE.
// `connection` may be null. Throws on a failure.
std::optional<std::u16string> locationOf(vornWorkspaceType type, IPropertySet* connection);
// Whether a location describes a connection and not a path. Any item of a connection may be missing, even the server.
bool isRemoteLocation(std::u16string_view location) noexcept;

}  // namespace vorn
