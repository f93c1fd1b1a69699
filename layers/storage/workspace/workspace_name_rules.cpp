#include "storage/workspace/workspace_name_rules.h"

#include "storage/schema/schema.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// Names have no length limit, so only a reserved table name has to change.
HRESULT WorkspaceNameRules::ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept {
  const bool isReserved = kind == vornTableNameKind && isSystemTable(view(name));
  return produce<IWorkspaceNameRules>(storedName,
                                      [&] { return (isReserved ? u"T_" : u"") + std::u16string(view(name)); });
}

}  // namespace vorn::storage
