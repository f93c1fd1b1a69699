#include "storage/workspace/workspace_properties.h"

#include <algorithm>

#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

struct Property {
  int32_t group, id;
  bool isSupported;
  Variant value;
};

// Unsupported properties have values too, because some callers read the value without checking IsSupported.
const Property* findProperty(const WorkspaceKind& kind, int32_t group, int32_t id) {
  static const Property kProperties[] = {
      {1, 2, false, false},      // whether selections may not use tables
      {1, 7, true, true},        // supports attachments, and rows keep their ObjectIDs
      {1, 8, false, INT32_MAX},  // the maximum length of an id list
      {1, 11, true, true},       // network datasets are listed among the extension datasets
      {2, 1, false, 0},          // -1 would mean that counting rows is slow
  };
  static const Property kRelationshipMaps[] = {{2, 6, false, false}, {2, 6, false, true}};
  if (group == 2 && id == 6) return &kRelationshipMaps[kind.type == vornFileSystemWorkspace];
  const auto found = std::ranges::find_if(
      kProperties, [&](const Property& property) { return property.group == group && property.id == id; });
  return found == std::end(kProperties) ? nullptr : found;
}

}  // namespace

HRESULT WorkspaceProperties::GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept {
  return produce<IWorkspaceProperties>(property, [&] {
    Ref<IWorkspaceProperty> created;
    check(create(CLSID_WorkspaceProperty, created));
    const Property* known = findProperty(workspace().kind(), group, id);
    if (known) check(created->put_PropertyValue(&known->value));
    check(created->put_IsSupported(flag(known && known->isSupported)));
    return created;
  });
}

}  // namespace vorn::storage
