/*
 * Opens a workspace's catalog, tests whether a workspace could be upgraded to have one, creates
 * catalog tables, and maps datasets and domains to the ids of their catalog items. The interface
 * methods are noexcept, so their bodies run as lambdas inside produce or attempt, and a thrown
 * Failure leaves as an HRESULT. Whether the file has a catalog is asked of the connection on each
 * call that depends on it. The open catalog object is kept between calls until closeCatalog drops
 * it.
 */
#include "storage/catalog/workspace_catalog.h"

#include <fmt/format.h>

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "platform/or_throw.h"
#include "storage/catalog/dataset_items.h"
#include "storage/schema/schema_tables.h"
#include "storage/sqlite/file.h"
#include "storage/table/table.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

Ref<ICatalogDataset> WorkspaceCatalog::openCatalog() {
  if (!usesCatalog(connection())) throw Failure(error::NeedsNewerRelease, u"The workspace has no catalog.");
  if (!catalog_) {
    const auto created = createOrThrow<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    check(created->Init(&workspace(), BString(u"GDB")));
    // Assigned last, so that a failed Init leaves catalog_ empty and the next call starts again
    // with a new object.
    catalog_ = queryOrThrow<ICatalogDataset>(created);
  }
  return catalog_;
}

// The connection gets a pointer into this object's own optional, so stopPublishing has to run
// before this object goes away.
void WorkspaceCatalog::startPublishing() { connection().setPublisher(&publisher_.emplace(workspace())); }

HRESULT WorkspaceCatalog::GetCatalogDataset(IUnknown** catalog) noexcept {
  return produce<IWorkspaceCatalog>(catalog, [&] { return query<IUnknown>(openCatalog()); });
}

HRESULT WorkspaceCatalogSchema::get_UsesCatalog(VARIANT_BOOL* uses) noexcept {
  return produce<IWorkspaceCatalogSchema>(uses, [&] { return usesCatalog(connection()); });
}

// An upgrade drops every system table that is named by its constant, and nothing in a catalog can hold the rows of
// most.
HRESULT WorkspaceCatalogSchema::CheckUpgrade(ICatalogUpgraderImpl*, int32_t) noexcept {
  return attempt<IWorkspaceCatalogSchema>([&] {
    // Held until the lambda returns, so that the checks below read one state of the file even if
    // another client commits between them.
    const Statement snapshot = connection().readSnapshot();
    if (usesCatalog(connection())) throw Failure(error::NotSupported, u"The workspace already has a catalog.");
    if (workspace().kind().type == vornFileSystemWorkspace)
      throw Failure(error::NotSupported, u"A folder workspace cannot have a catalog.");
    // Comes after the reasons that no change of access could remove, so a read-only folder
    // workspace reports NotSupported, not ReadOnly.
    if (connection().isReadOnly()) throw Failure(error::ReadOnly);
    for (const SystemTable& table : systemTables()) {
      if (table.kind != SystemTable::Plain) continue;
      const std::string name = toUtf8(table.constant);
      // A missing table is passed over first, because preparing a SELECT on it would fail. One row
      // is enough to refuse the upgrade; an empty table does not matter.
      if (hasTable(connection(), name) && connection().prepare(fmt::format("SELECT 1 FROM {}", name)).number())
        throw Failure(error::NotSupported,
                      u"The upgrade would lose the rows of the table " + std::u16string(table.constant) + u".");
    }
    // A catalog identifies items by their names in capital letters, which i and the Turkish letter without a dot share.
    Statement same = connection().prepare(
        "SELECT group_concat(Name, ' and ') FROM (SELECT 1 AS Kind, Name FROM vorn_ObjectClasses "
        "UNION ALL SELECT 2, DomainName FROM vorn_Domains) GROUP BY Kind, vorn_upper(Name) HAVING count(*) > 1");
    // Each result row is a set of clashing names, and only the first is reported. Domains Road and
    // ROAD form one group of two and are refused, but a class Road and a domain Road differ in
    // Kind and do not clash.
    if (same.step())
      throw Failure(error::NotSupported, u"A catalog cannot distinguish the names " + same.text(0) + u".");
  });
}

HRESULT WorkspaceCatalogSchema::ResetCatalog() noexcept {
  workspace().closeCatalog();
  return S_OK;
}

HRESULT WorkspaceCatalogSchema::ReinitializeCatalog() noexcept {
  return attempt<IWorkspaceCatalogSchema>([&] {
    // The old object is dropped before the test, so it is gone even if this call then fails.
    workspace().closeCatalog();
    if (!usesCatalog(connection())) throw Failure(error::TableNotFound, u"The workspace has no catalog.");
    // Opened at once and not at the next use, so that a catalog that cannot be initialized fails
    // here.
    workspace().openCatalog();
  });
}

HRESULT WorkspaceCatalogTables::CreateCatalogTable(BSTR name, IFields* fields, ITable** table) noexcept {
  // The lambda dereferences fields, so null has to be refused before it.
  if (!fields) return refuse<IWorkspaceCatalogTables>(table, E_POINTER);
  return produce<IWorkspaceCatalogTables>(table, [&] {
    if (!isSystemTable(view(name)) || isEngineTable(view(name)))
      throw Failure(error::InvalidName, std::u16string(view(name)));
    Connection::Change change(connection());
    const TableSchema schema = describeTable(view(name), *fields, nullptr, nullptr);
    createTable(connection(), schema, FieldRules::CatalogTable);
    trackChanges(connection(), toUtf8(view(name)));
    auto created = workspace().openTable(schema.name);
    // Follows openTable, so that a table that was created but cannot be opened is not committed.
    change.commit();
    return created;
  });
}

HRESULT WorkspaceItemRegistration::GetItemUUID(vornDatasetType type, int32_t id, Guid* uuid) noexcept {
  return produce<IWorkspaceItemRegistration>(uuid, [&] { return itemOf(connection(), {type, id}); });
}
HRESULT WorkspaceItemRegistration::SetItemUUID(vornDatasetType type, int32_t id, const Guid& uuid) noexcept {
  return attempt<IWorkspaceItemRegistration>([&] { setItem(connection(), {type, id}, uuid); });
}

// The table of a relationship class has no item of its own.
HRESULT WorkspaceItemRegistration::GetItemUUIDByName(vornDatasetType type, BSTR name, Guid* uuid) noexcept {
  return produce<IWorkspaceItemRegistration>(uuid, [&]() -> std::optional<Guid> {
    if (!usesCatalog(connection())) return std::nullopt;
    // An id of -1 means not found, and stays if no branch below finds the name.
    ItemOwner owner{type, -1};
    if (type == vornDTTable || type == vornDTFeatureClass) {
      const auto listed = findClass(connection(), idOfClass(connection(), view(name)));
      // Feature classes are looked up as tables too: one with id 7 becomes {vornDTTable, 7},
      // whichever of the two types was asked for.
      if (listed && relationshipClassOfTable(connection(), listed->name) < 0) owner = {vornDTTable, listed->id};
    } else if (const DatasetKind* kind = findKind(type)) {
      if (const auto row = findDataset(connection(), *kind, view(name))) owner.id = row->id;
    }
    return owner.id < 0 ? std::nullopt : std::optional(itemOf(connection(), owner));
  });
}

HRESULT WorkspaceItemRegistration::UpdateExtents() noexcept {
  return attempt<IWorkspaceItemRegistration>([&] {
    if (connection().isReadOnly() || connection().inTransaction()) return;
    const auto mark = connection().history().readContentMark();
    // Without a mark nothing proves that the content is unchanged, so the extents are then
    // examined on every call.
    if (mark && mark == extentsCheckedAt_) return;
    const WithoutWaiting refusal;
    publishChangedExtents(connection());
    // Stores the mark that was read before publishing, so a change made meanwhile is noticed next
    // time. A failure skips this line, and the next call tries again.
    extentsCheckedAt_ = mark;
  });
}

HRESULT WorkspaceDomainItems::GetItemID(BSTR domainName, Guid* id) noexcept {
  return produce<IWorkspaceDomainItems>(id, [&] {
    if (!usesCatalog(connection())) throw Failure(error::NeedsNewerRelease, u"The workspace has no catalog.");
    const Statement snapshot = connection().readSnapshot();
    const auto domain = static_cast<int32_t>(findDomain(connection(), view(domainName)));
    const Guid item = itemOf(connection(), {vornDTAny, domain});
    // itemOf returns an empty Guid if there is no item. GetItemUUID passes that on, but here it is
    // an error.
    if (item == Guid{}) throw Failure(error::ItemNotFound, std::u16string(view(domainName)));
    return item;
  });
}

}  // namespace vorn::storage
