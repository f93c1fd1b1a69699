/*
 * Answers for the catalog as a dataset from its name and workspace, and as a versioned object from
 * its tables. For the registration and the version state, each table is opened in the workspace
 * and asked in turn. The workspace is fetched inside produce or attempt, because workspace() can
 * throw and these methods are noexcept.
 */
#include "catalog/dataset/catalog_identity.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/or_throw.h"

namespace vorn::catalog {

HRESULT CatalogIdentity::get_Name(BSTR* name) noexcept {
  return answer(name, static_cast<CatalogDataset&>(*this).name);
}
HRESULT CatalogIdentity::get_FullName(IName** name) noexcept { return refuse<IDataset>(name, E_NOTIMPL); }
HRESULT CatalogIdentity::get_Category(BSTR* category) noexcept {
  // The output is cleared first, so the caller gets an empty result with S_FALSE, which still
  // counts as success.
  RETURN_IF_FAILED(clearOut(category));
  return S_FALSE;
}
HRESULT CatalogIdentity::get_Workspace(IWorkspace** workspace) noexcept {
  return produce<IDataset>(workspace, [&] { return static_cast<CatalogDataset&>(*this).workspace(); });
}

HRESULT CatalogVersioning::get_Version(IVersion** version) noexcept {
  return produce<IVersionedObject>(version, [&]() -> std::optional<Ref<IVersion>> {
    auto found = query<IVersion>(catalog().workspace());
    // A workspace that is not a version gives nullopt instead of a null version.
    return found ? std::optional(std::move(found)) : std::nullopt;
  });
}

HRESULT CatalogVersioning::get_IsRegisteredAsVersioned(VARIANT_BOOL* isRegistered) noexcept {
  return produce<IVersionedObject>(isRegistered, [&] {
    const auto workspace = catalog().workspace();
    // Stops at the first table that is not registered. A table without IVersionedObject is an
    // error here, not a no.
    return std::ranges::all_of(catalog().tables(), [&](const CatalogTableBase* table) {
      return ask(*queryOrThrow<IVersionedObject>(table->open(*workspace), E_FAIL),
                 &IVersionedObject::get_IsRegisteredAsVersioned) != VARIANT_FALSE;
    });
  });
}

HRESULT CatalogVersioning::put_IsRegisteredAsVersioned(VARIANT_BOOL isRegistered) noexcept {
  return attempt<IVersionedObject>([&] {
    const auto workspace = catalog().workspace();
    // The first table that fails throws and ends the loop.
    for (const CatalogTableBase* table : catalog().tables())
      check(queryOrThrow<IVersionedObject>(table->open(*workspace), E_FAIL)->put_IsRegisteredAsVersioned(isRegistered));
  });
}

HRESULT CatalogVersioning::get_HasVersionState(VARIANT_BOOL* has) noexcept {
  return produce<IVersionedObject>(has, [&] {
    const auto workspace = catalog().workspace();
    return std::ranges::any_of(catalog().tables(), [&](const CatalogTableBase* table) {
      // Uses query, not queryOrThrow, so a table without IVersionedObject simply has no version
      // state.
      const auto versioned = query<IVersionedObject>(table->open(*workspace));
      return versioned && ask(*versioned, &IVersionedObject::get_HasVersionState);
    });
  });
}

}  // namespace vorn::catalog
