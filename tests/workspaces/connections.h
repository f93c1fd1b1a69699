// Helpers that build connection properties and workspace names in tests.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/names.h>
#include <vorn/workspace_connections.h>

#include "platform/answer.h"
#include "storage/workspaces.h"

namespace vorn::stored {

// Also serves for other property sets, such as metadata. A property that can't be set fails the
// test but doesn't stop it.
inline Ref<IPropertySet> connection(std::initializer_list<std::pair<const char16_t*, Variant>> properties) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& [name, value] : properties) EXPECT_EQ(set->SetProperty(BString(name), &value), S_OK);
  return set;
}

// Without properties the name has just its path and its factory.
inline Ref<IWorkspaceName2> nameFor(const std::string& path, const Ref<IPropertySet>& properties = nullptr,
                                    const Guid& kind = CLSID_ServerWorkspaceFactory) {
  const auto name = create<IWorkspaceNameImpl>(CLSID_WorkspaceName);
  EXPECT_EQ(name->Init(wide(path), properties.get(), create<IWorkspaceFactory>(kind).get()), S_OK);
  return query<IWorkspaceName2>(name);
}

// Not a mere look at the name: once its properties were asked for, a name opens by them and no
// longer by its path.
inline Ref<IPropertySet> propertiesOf(const Ref<IUnknown>& name) {
  return ask(*query<IWorkspaceName>(name), &IWorkspaceName::get_ConnectionProperties);
}

// Returns "-" for a missing property.
inline std::string propertyOf(const Ref<IUnknown>& name, const char16_t* property) {
  // The value's type isn't checked before bstrVal is read, so ask for string properties only.
  Variant value;
  return succeeded(propertiesOf(name)->GetProperty(BString(property), value.out())) ? toUtf8(view(value.bstrVal)) : "-";
}

inline std::string pathOf(const Ref<IWorkspaceName>& name) {
  return toUtf8(ask(*name, &IWorkspaceName::get_PathName).view());
}

// Tests compare the result with a workspace they hold, to see that the name led to that same
// object.
inline Ref<IWorkspace> opened(const Ref<IUnknown>& name) {
  Ref<IUnknown> workspace;
  EXPECT_EQ(query<IName>(name)->Open(workspace.out()), S_OK) << lastError();
  return query<IWorkspace>(workspace);
}

}  // namespace vorn::stored
