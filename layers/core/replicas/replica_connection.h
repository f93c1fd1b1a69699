// How replicas identify other workspaces and their versions. Functions throw Failure.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/workspace_name.h>

namespace vorn::GDBReplicationUtil {

// Returns the workspace's connection string; see IWorkspaceFactory2 for the format. The additional property FACTORY
// identifies the workspace factory. A password is encrypted.
std::u16string GetConnectionInfo(IWorkspaceName& name);
// A string without FACTORY belongs to a local database.
Ref<IWorkspaceName> GetWorkspaceFromConnectionString(std::u16string_view text);
// Returns the string with its password encrypted. Throws E_INVALIDARG if it is malformed.
std::u16string EncryptConnectionInfo(std::u16string_view text);

// Returns the name of the version that collects a replica's changes.
std::u16string MakeReplicationChangesVersionName(int32_t replicaId, std::u16string_view replicaName);

}  // namespace vorn::GDBReplicationUtil
