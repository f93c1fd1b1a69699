#include "storage/services/dataset_services.h"

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "storage/catalog/item_metadata.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/schema/metadata.h"
#include "storage/schema/schema_tables.h"
#include "storage/services/dataset_metadata.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// The workspace's metadata is stored under a fixed name, so that it survives a rename of the file.
constexpr char16_t kWorkspaceMetadataName[] = u"duzizidudod";

constexpr char16_t kPrivilegesAreFixed[] = u"The permissions of the workspace file decide who may use it.";

struct FoundDataset {
  MetadataOwner owner;
  const char16_t* category;
  bool isRegistered = true;  // false for tables and views that the system tables do not describe
};

// Either table type finds any table, because a table name can also refer to a feature class.
FoundDataset lookUp(Workspace& workspace, vornDatasetType type, BSTR name) {
  if (type == vornDTContainer) return {{type, kWorkspaceMetadataName}, workspace.kind().category};
  if (type == vornDTTable || type == vornDTFeatureClass) {
    const TableSchema table = loadTable(workspace.connection(), view(name), UntypedColumns::Blobs);
    if (table.shape >= 0) return {{vornDTFeatureClass, table.name}, u"Feature Class", table.id >= 0};
    return {{vornDTTable, table.name}, u"Table", table.id >= 0};
  }
  const DatasetKind* kind = findKind(type);
  if (!kind) throw Failure(error::InvalidDatasetType);
  return {{type, requireDataset(workspace.connection(), *kind, view(name)).name}, kind->category};
}

Ref<IPropertySet> newMetadataDocument() {
  Ref<IPersistStreamInit> document;
  check(create(CLSID_XmlPropertySet, document));
  check(document->InitNew());
  return query<IPropertySet>(document);
}

}  // namespace

HRESULT WorkspaceMetadata::GetMetadata(vornDatasetType type, BSTR name, IPropertySet** metadata) noexcept {
  return produce<IWorkspaceMetadata>(metadata, [&] {
    const Statement snapshot = connection().readSnapshot();
    const MetadataOwner owner = lookUp(workspace(), type, name).owner;
    const auto stored =
        usesCatalog(connection()) ? readItemMetadata(workspace(), owner) : readMetadata(connection(), owner);
    return stored ? stored : newMetadataDocument();
  });
}

HRESULT WorkspaceMetadata::PutMetadata(vornDatasetType type, BSTR name, IPropertySet* metadata) noexcept {
  if (!metadata) return E_POINTER;
  return attempt<IWorkspaceMetadata>([&] {
    Connection::Change change(connection());
    const FoundDataset dataset = lookUp(workspace(), type, name);
    if (!dataset.isRegistered) throw Failure(error::ClassNotRegistered, dataset.owner.name);
    if (usesCatalog(connection()))
      writeItemMetadata(workspace(), dataset.owner, *metadata);
    else
      writeMetadata(connection(), dataset.owner, *metadata);
    change.commit();
  });
}

HRESULT WorkspaceMetadataEdit::CanEditMetadata(vornDatasetType type, BSTR name, VARIANT_BOOL* canEdit) noexcept {
  return produce<IWorkspaceMetadataEdit>(canEdit, [&] {
    return lookUp(workspace(), type, name).isRegistered && !connection().isReadOnly() &&
           (usesCatalog(connection()) || hasMetadataTable(connection()));
  });
}

HRESULT WorkspaceOwnMetadata::GetMetadata(IPropertySet** metadata) noexcept {
  return workspace().WorkspaceMetadata::GetMetadata(vornDTContainer, nullptr, metadata);
}

HRESULT WorkspaceOwnMetadata::SetMetadata(IPropertySet* metadata) noexcept {
  return workspace().PutMetadata(vornDTContainer, nullptr, metadata);
}

HRESULT WorkspaceOwnMetadata::SynchronizeMetadata(int32_t mode, int32_t minimumAge) noexcept {
  return attempt<IMetadata>([&] { return synchronizeMetadata(workspace(), workspace(), mode, minimumAge); });
}

HRESULT WorkspaceOwnMetadataEdit::CanEdit(VARIANT_BOOL* canEdit) noexcept {
  return workspace().CanEditMetadata(vornDTContainer, nullptr, canEdit);
}

HRESULT WorkspaceNativeType::GetNativeType(vornDatasetType type, BSTR name, IUnknown** nativeType) noexcept {
  return produce<IWorkspaceNativeType>(nativeType, [&] {
    const Variant format(u"SQLite"), kind(lookUp(workspace(), type, name).category);
    Ref<IPropertySet> properties;
    check(create(CLSID_PropertySet, properties));
    check(properties->SetProperty(BString(u"Format"), &format));
    check(properties->SetProperty(BString(u"Kind"), &kind));
    return properties;
  });
}

HRESULT WorkspacePrivileges::Grant(IDatasetName*, BSTR, int32_t, VARIANT_BOOL) noexcept {
  return refuse<IWorkspaceSQLPrivilege>(error::NotSupported, kPrivilegesAreFixed);
}

HRESULT WorkspacePrivileges::Revoke(IDatasetName*, BSTR, int32_t) noexcept {
  return refuse<IWorkspaceSQLPrivilege>(error::NotSupported, kPrivilegesAreFixed);
}

HRESULT WorkspacePrivileges::GetPrivileges(IDatasetName* name, int32_t* privileges) noexcept {
  return produce<IWorkspaceSQLPrivilege>(privileges, [&]() -> int32_t {
    if (!name) throw Failure(E_POINTER);
    lookUp(workspace(), ask(*name, &IDatasetName::get_Type), ask(*name, &IDatasetName::get_Name));
    if (connection().isReadOnly()) return vornSelectPrivilege;
    return vornSelectPrivilege | vornUpdatePrivilege | vornInsertPrivilege | vornDeletePrivilege;
  });
}

}  // namespace vorn::storage
