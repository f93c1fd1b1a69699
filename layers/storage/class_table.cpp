// The classes that can be created by class id.
#include "platform/class_table.h"

#include <vorn/query_classes.h>
#include <vorn/workspace_connections.h>

#include "platform/system/prog_ids.h"

namespace vorn::storage {

// These are not in an anonymous namespace, because `class X` must declare the classes of vorn::storage.
static constexpr ClassRow kRows[] = {
    {u"LocalWorkspaceFactory", CLSID_LocalWorkspaceFactory, classMaker<class LocalWorkspaceFactory>},
    {u"ScratchWorkspaceFactory", CLSID_ScratchWorkspaceFactory, classMaker<class ScratchWorkspaceFactory>},
    {u"FolderWorkspaceFactory", CLSID_FolderWorkspaceFactory, classMaker<class FolderWorkspaceFactory>},
    {u"ServerWorkspaceFactory", CLSID_ServerWorkspaceFactory, classMaker<class ServerWorkspaceFactory>},
    {u"PersonalWorkspaceFactory", CLSID_PersonalWorkspaceFactory, classMaker<class PersonalWorkspaceFactory>},
    {u"SqlWorkspaceFactory", CLSID_SqlWorkspaceFactory, classMaker<class SqlWorkspaceFactory>},
    {u"ScratchWorkspaceSource", CLSID_ScratchWorkspaceSource, classMaker<class ScratchWorkspaceSource>},
    {u"SqlQueryDescription", CLSID_SqlQueryDescription, classMaker<class SqlQueryDescription>},
};
static const ObjectMap classes(kRows);
static const BuiltInProgIds progIds(u"vornStorage", kRows);

}  // namespace vorn::storage
