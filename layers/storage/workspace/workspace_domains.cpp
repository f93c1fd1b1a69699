/*
 * Hands clients' requests to one Domains object, which is created when first needed and then kept.
 * Only AlterDomain opens a change and asks the schema guard here; adding and removing go straight
 * to Domains. Pointer arguments that would be dereferenced here are checked before any work
 * starts.
 */
#include "storage/workspace/workspace_domains.h"

#include "framework/collections/enumerators.h"
#include "storage/workspace/schema_guard.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

Domains& WorkspaceDomains::domains() noexcept {
  if (!domains_) domains_.emplace(connection(), workspace());
  return *domains_;
}

HRESULT WorkspaceDomains::AddDomain(IDomain* domain, int32_t* id) noexcept {
  if (!domain || !id) return E_POINTER;
  return attempt<IWorkspaceDomains>([&] { *id = domains().add(*domain); });
}

HRESULT WorkspaceDomains::AlterDomain(IDomain* domain) noexcept {
  if (!domain) return E_POINTER;
  return attempt<IWorkspaceDomains>([&] {
    // Read outside the try block, because the handler needs the name too.
    const BString name = ask(*domain, &IDomain::get_Name);
    try {
      // The change is open before the guard is asked, so nobody can lock the schema between the
      // check and the write. As it is local to the try block, it has been rolled back when the
      // handler runs, and find there meets the stored domain.
      Connection::Change change(connection());
      requireChangeableDomain(workspace(), name.view());
      domains().alter(*domain);
      change.commit();
    } catch (...) {
      // After a failed commit, the object that clients hold must be as stored again.
      static_cast<void>(guard([&] { static_cast<void>(domains().find(name.view())); }));
      throw;
    }
  });
}

HRESULT WorkspaceDomains::DeleteDomain(BSTR name) noexcept {
  return attempt<IWorkspaceDomains>([&] { domains().remove(view(name)); });
}

HRESULT WorkspaceDomains::get_Domains(IEnumDomain** all) noexcept {
  return produce<IWorkspaceDomains>(all,
                                    [&] { return make<SimpleEnumerator2<IEnumDomain>, IEnumDomain>(domains().all()); });
}

HRESULT WorkspaceDomains::get_DomainByName(BSTR name, IDomain** domain) noexcept {
  return produce<IWorkspaceDomains>(domain, [&] {
    const auto found = domains().find(view(name));
    // A name that is not found becomes an empty optional here and does not throw.
    return found ? std::optional(found) : std::nullopt;
  });
}

}  // namespace vorn::storage
