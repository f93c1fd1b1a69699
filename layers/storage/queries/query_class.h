// Tables and feature classes that the text of a SELECT statement defines.
#pragma once

#include <string>
#include <string_view>

#include <vorn/query_classes.h>
#include <vorn/ref.h>

namespace vorn::storage {

class Workspace;

// These throw Failure; see IWorkspaceQueryClass for the codes.
Ref<ISqlQueryDescription> describeQueryClass(Workspace& workspace, std::u16string_view query);
Ref<ITable> openQueryClass(Workspace& workspace, std::u16string_view name, ISqlQueryDescription& description);
// Returns the name with its invalid characters replaced, and with a number if it is taken.
std::u16string validQueryClassName(Workspace& workspace, std::u16string_view name);

}  // namespace vorn::storage
