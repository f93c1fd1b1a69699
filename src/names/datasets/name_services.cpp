#include "names/datasets/name_services.h"

#include "core/errors.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Opens the name's workspace and passes its privilege interface to `call`.
template <class Call>
HRESULT withPrivileges(const NameServices& services, const FdbDatasetName& name, Call call) noexcept {
  return guard([&] {
    if (const auto privileges = query<IWorkspaceSQLPrivilege>(name.openWorkspace())) return call(*privileges);
    const HRESULT missing = services.withoutPrivileges;
    return services.chainsWithoutPrivileges ? chainError<IDatasetName2>(missing) : missing;
  });
}

// Identifies a dataset to the workspace methods that take a type and a name.
struct DatasetKey {
  vornDatasetType type;
  BString name;
};

DatasetKey keyOf(const NameServices& services, FdbDatasetName& name, const Ref<IUnknown>& workspace) {
  DatasetKey key{ask(name, &IDatasetName::get_Type), ask(name, &IDatasetName::get_Name)};
  if (!services.qualifiesName) return key;
  VARIANT_BOOL isQualified = VARIANT_FALSE;
  check(withoutReason(queryOrThrow<IWorkspace>(workspace, E_FAIL)->get_IsBooleanOption(&isQualified)));
  if (isQualified == VARIANT_TRUE && name.featureDatasetName()) {
    BString container;
    check(withoutReason(name.featureDatasetName()->get_Name(container.out())));
    key.name = container.str() + u':' + key.name.str();
  }
  return key;
}

}  // namespace

HRESULT NameServices::getPrivileges(FdbDatasetName& name, int32_t* privileges) const noexcept {
  RETURN_IF_FAILED(clearOut(privileges));
  return withPrivileges(*this, name, [&](auto& workspace) { return workspace.GetPrivileges(&name, privileges); });
}

HRESULT NameServices::grant(FdbDatasetName& name, BSTR user, int32_t privileges,
                            VARIANT_BOOL withGrantOption) const noexcept {
  return withPrivileges(*this, name,
                        [&](auto& workspace) { return workspace.Grant(&name, user, privileges, withGrantOption); });
}

HRESULT NameServices::revoke(FdbDatasetName& name, BSTR user, int32_t privileges) const noexcept {
  return withPrivileges(*this, name, [&](auto& workspace) { return workspace.Revoke(&name, user, privileges); });
}

HRESULT NameServices::getMetadata(FdbDatasetName& name, IPropertySet** metadata) const noexcept {
  RETURN_IF_FAILED(clearOut(metadata));
  return guard([&] {
    const auto workspace = name.openWorkspace();
    const auto byKey = query<IWorkspaceMetadata>(workspace);
    if (!byKey) return withoutMetadata;
    const DatasetKey key = keyOf(*this, name, workspace);
    return byKey->GetMetadata(key.type, key.name, metadata);
  });
}

HRESULT NameServices::setMetadata(FdbDatasetName& name, IPropertySet* metadata) const noexcept {
  if (!metadata) return E_POINTER;
  return guard([&] {
    const auto workspace = name.openWorkspace();
    const auto byKey = query<IWorkspaceMetadata>(workspace);
    const auto byObject = byKey || putsMetadataByObjectAlone ? query<IWorkspaceDatasetMetadata>(workspace) : nullptr;
    if (!byKey && !byObject) throwMissingInterface(E_NOINTERFACE, interfaceName<IWorkspaceMetadata>());
    const DatasetKey key = keyOf(*this, name, workspace);
    return byObject ? byObject->PutMetadata(&name, metadata) : byKey->PutMetadata(key.type, key.name, metadata);
  });
}

HRESULT NameServices::synchronizeMetadata(FdbDatasetName& name, int32_t action, int32_t interval) noexcept {
  Ref<IUnknown> dataset;
  RETURN_IF_FAILED(withoutReason(name.Open(dataset.out())));
  return guard([&] { return queryOrThrow<IMetadata>(dataset, E_FAIL)->SynchronizeMetadata(action, interval); });
}

HRESULT NameServices::canEditMetadata(FdbDatasetName& name, VARIANT_BOOL* canEdit) const noexcept {
  RETURN_IF_FAILED(answer(canEdit, true));
  return guard([&] {
    const auto workspace = name.openWorkspace();
    const auto byKey = query<IWorkspaceMetadataEdit>(workspace);
    const auto byObject = byKey || asksCanEditByObjectAlone ? query<IWorkspaceDatasetMetadata>(workspace) : nullptr;
    if (!byKey && !byObject) throwMissingInterface(E_NOINTERFACE, interfaceName<IWorkspaceMetadataEdit>());
    const DatasetKey key = keyOf(*this, name, workspace);
    return byObject ? byObject->CanEditMetadata(&name, canEdit) : byKey->CanEditMetadata(key.type, key.name, canEdit);
  });
}

HRESULT NameServices::getNativeType(FdbDatasetName& name, IUnknown** nativeType) const noexcept {
  RETURN_IF_FAILED(clearOut(nativeType));
  Ref<IUnknown> workspace;
  if (const HRESULT opened = guard([&] { workspace = name.openWorkspace(); }); failed(opened))
    return nativeTypeReportsOpenFailure ? opened : E_FAIL;
  return guard([&] {
    const auto types = query<IWorkspaceNativeType>(workspace);
    if (!types) return withoutNativeType;
    const DatasetKey key = keyOf(*this, name, workspace);
    return types->GetNativeType(key.type, key.name, nativeType);
  });
}

}  // namespace vorn
