// Gives clients access to the domains that the workspace stores.
#pragma once

#include <optional>

#include "storage/schema/domains.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceDomains : public WorkspaceEntry<WorkspaceDomains, IWorkspaceDomains> {
 public:
  Domains& domains() noexcept;

  HRESULT AddDomain(IDomain* domain, int32_t* id) noexcept override;
  HRESULT AlterDomain(IDomain* domain) noexcept override;
  HRESULT DeleteDomain(BSTR name) noexcept override;
  HRESULT get_Domains(IEnumDomain** all) noexcept override;
  HRESULT get_DomainByName(BSTR name, IDomain** domain) noexcept override;

 private:
  std::optional<Domains> domains_;  // created on first use
};

}  // namespace vorn::storage
