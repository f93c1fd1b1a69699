#include "storage/workspace/workspace_name_rules.h"

#include "storage/schema/schema.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// Names have no length limit, so only an empty name and a reserved table name have to change.
HRESULT WorkspaceNameRules::ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept {
  return produce<IWorkspaceNameRules>(storedName, [&]() -> std::u16string {
    if (view(name).empty()) return kind == vornTableNameKind ? u"T" : u"F";
    const bool isReserved = kind == vornTableNameKind && isSystemTable(view(name));
    return (isReserved ? u"T_" : u"") + std::u16string(view(name));
  });
}

}  // namespace vorn::storage
