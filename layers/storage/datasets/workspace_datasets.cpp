/*
 * Opens, creates and lists the datasets of a workspace, and drops system tables that its file no
 * longer uses. Datasets other than tables are opened through openDataset, which keeps one object
 * for each kind and id in datasets_ until FinalRelease calls forgetDataset. The creating methods
 * check the client's objects, store the rows and open the result inside one Change, and commit
 * last, so a failure on the way leaves nothing stored. The methods that clients call are noexcept
 * and do their work inside produce or attempt, where code can throw Failure.
 */
#include "storage/datasets/workspace_datasets.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/catalog.h>

#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "framework/text/text.h"
#include "storage/datasets/feature_dataset.h"
#include "storage/datasets/geometric_network.h"
#include "storage/datasets/listings.h"
#include "storage/datasets/name_maker.h"
#include "storage/datasets/topology.h"
#include "storage/relationships/relationship_class.h"
#include "storage/relationships/relationship_creation.h"
#include "storage/schema/schema_tables.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// The tables of the catalog "GDB".
constexpr std::u16string_view kCatalogTables[] = {
    c_tnCatalogItems,         c_tnCatalogItemTypes,
    c_tnCatalogRelationships, c_tnCatalogRelationshipTypes,
    u"GDB_EditingTemplates",  u"GDB_EditingTemplateRelationships",
};

// The caller must adopt the returned pointer. A kind without a case of its own becomes a
// FeatureDataset, so a new kind of dataset needs a case here.
StoredDataset* newDataset(Workspace& workspace, const DatasetKind& kind, const DatasetRow& row) {
  switch (kind.type) {
    case vornDTTopology:
      return new Topology(workspace, row);
    case vornDTGeometricNetwork:
      return new GeometricNetwork(workspace, row);
    case vornDTRelationshipClass:
      return new RelationshipClass(workspace, row);
    default:
      return new FeatureDataset(workspace, row);
  }
}

// Returns the T behind a client's pointer. Throws unless it was opened through this workspace object.
template <class T>
T& ownObject(Workspace& workspace, IUnknown* object) {
  if (!object) throw Failure(E_POINTER);
  T* found = implementationOf<T>(object);
  // Compares workspace objects, not files. A dataset that was opened through a second workspace
  // object on the same file is refused too, because its changes would run on another connection
  // than the Change that is open here.
  if (!found || &found->workspace() != &workspace)
    throw Failure(E_INVALIDARG, u"A dataset belongs to another workspace.");
  return *found;
}

// Returns the current schema of a class that a new dataset is to use. It must run inside a Change.
Table::Schema usableClass(Workspace& workspace, IUnknown* object) {
  // The refresh comes before the schema is read, so that the checks and the new dataset use the
  // class as it is inside this Change. A negative id marks a table that is not registered as a
  // class, and no dataset can refer to it.
  Table& table = ownObject<Table>(workspace, object);
  table.refresh();
  const Table::Schema& schema = table.schema();
  if (schema->id < 0) throw Failure(error::ClassNotRegistered, schema->name);
  requireChangeable(workspace, schema->id, schema->name, ClassChange::Settings);
  return schema;
}

// Creates a Topology or a GeometricNetwork.
template <class Group>
HRESULT createGroup(Workspace& workspace, const DatasetKind& kind, IFeatureDataset* container, BSTR name,
                    int32_t classCount, IFeatureClass* const* classes, IDataset** group) noexcept {
  return produce<IWorkspaceDatasetCreation>(group, [&] {
    // Must come before the span is made. There a count of -1 would turn into a huge unsigned
    // length, and the loop would run far past the array.
    if (classCount < 0) throw Failure(E_INVALIDARG, u"The number of classes is negative.");
    if (classCount > 0 && !classes) throw Failure(E_POINTER);
    FeatureDataset& parent = ownObject<FeatureDataset>(workspace, container);
    // Opened before the classes are examined, so that what the checks find still holds when the
    // rows are written.
    Connection::Change change(workspace.connection());
    std::vector<ListedClass> members;
    for (IFeatureClass* given : std::span(classes, classCount)) {
      // Reads the class again by id, because the schema does not tell its container or whether it
      // is in a topology or network.
      ListedClass member = findClass(workspace.connection(), usableClass(workspace, given)->id).value();
      if (member.container != parent.id())
        throw Failure(E_INVALIDARG, member.name + u" is not in the feature dataset.");
      // The second test catches a class that is passed twice. If class 4 comes twice, the database
      // does not yet show it as a member on the second round, but members already contains it.
      if (member.isInTopologyOrNetwork() || std::ranges::count(members, member.id, &ListedClass::id))
        throw Failure(E_INVALIDARG, member.name + u" already belongs to a topology or network.");
      members.push_back(std::move(member));
    }
    // Opened before the commit, so that a failure to open also undoes the stored rows.
    auto created = workspace.openDataset(kind, Group::store(parent, view(name), members));
    change.commit();
    return created;
  });
}

template <class I>
HRESULT listContained(Workspace& workspace, IDatasetName* container, vornDatasetType type,
                      IEnumDatasetName** names) noexcept {
  return produce<I>(names, [&] {
    if (!container) throw Failure(E_POINTER);
    return containedNames(workspace, *container, type);
  });
}

}  // namespace

Ref<IDataset> WorkspaceDatasets::openDataset(const DatasetKind& kind, const DatasetRow& row) {
  // The kind is part of the key because ids are looked up within a kind. Topology 3 and feature
  // dataset 3 are two entries.
  const std::pair key{kind.type, row.id};
  // Returning the open object gives clients one identity for a dataset, and lets all of them see
  // the same row_.
  if (const auto open = datasets_.find(key); open != datasets_.end())
    return query<IDataset>(open->second->controlling());
  // A relationship class with a table of its own is opened as that table and never enters
  // datasets_.
  if (kind.type == vornDTRelationshipClass && relationshipClassOfTable(connection(), row.name) == row.id) {
    const Ref<Table> table = workspace().openTable(row.name);
    // The table was opened by name, so its schema must confirm that it still belongs to this
    // relationship class.
    if (table->schema()->relationshipClass != row.id) throw Failure(error::TableNotFound, row.name);
    return table;
  }
  // The map gets a plain pointer that holds no reference. A counted one would keep the dataset
  // alive, and FinalRelease, which removes the entry, would never run.
  const auto dataset = Ref<StoredDataset>::adopt(newDataset(workspace(), kind, row));
  datasets_.emplace(key, dataset.get());
  return query<IDataset>(dataset->controlling());
}

// The top level has no object, so its id gives null. For a missing row only the id is known, and
// the error carries the category in place of a name.
Ref<IFeatureDataset> WorkspaceDatasets::openFeatureDataset(int32_t id) {
  if (id == kTopLevel) return nullptr;
  const auto row = findDataset(connection(), kFeatureDatasets, id);
  if (!row) throw Failure(error::DatasetNotFound, kFeatureDatasets.category);
  return query<IFeatureDataset>(openDataset(kFeatureDatasets, *row));
}

// The container and both classes are checked inside the Change that stores the row, so none of
// them can be deleted in between.
Ref<IRelationshipClass> WorkspaceDatasets::addRelationshipClass(int32_t container,
                                                                const RelationshipClassDefinition& definition) {
  Connection::Change change(connection());
  openFeatureDataset(container);  // it must still exist
  const auto origin = usableClass(workspace(), definition.origin.get());
  const auto destination = usableClass(workspace(), definition.destination.get());
  const DatasetRow row = storeRelationshipClass(workspace(), container, definition, *origin, *destination);
  // The query works for both results of openDataset, a RelationshipClass or a Table. It runs
  // before the commit, so a failure here stores nothing.
  auto created = query<IRelationshipClass>(openDataset(kRelationshipClasses, row));
  change.commit();
  return created;
}

// The key is made from the kind and the id, which stay the same for the life of an object. Without
// this call the map would keep a pointer to a destroyed dataset, and the next openDataset would
// return it.
void WorkspaceDatasets::forgetDataset(StoredDataset& dataset) noexcept {
  datasets_.erase({dataset.kind().type, dataset.id()});
}

HRESULT WorkspaceDatasets::CreateTopology(IFeatureDataset* container, BSTR name, int32_t classCount,
                                          IFeatureClass* const* classes, IDataset** topology) noexcept {
  return createGroup<Topology>(workspace(), kTopologies, container, name, classCount, classes, topology);
}

HRESULT WorkspaceDatasets::CreateGeometricNetwork(IFeatureDataset* container, BSTR name, int32_t classCount,
                                                  IFeatureClass* const* classes, IDataset** network) noexcept {
  return createGroup<GeometricNetwork>(workspace(), kNetworks, container, name, classCount, classes, network);
}

HRESULT WorkspaceDatasets::CreateRelationshipClass(IFeatureDataset* container,
                                                   const RelationshipClassDefinition* definition,
                                                   IRelationshipClass** relationshipClass) noexcept {
  return produce<IWorkspaceDatasetCreation>(relationshipClass, [&] {
    if (!definition) throw Failure(E_POINTER);
    // A null container means the top level here, unlike in createGroup, where ownObject refuses
    // it.
    return addRelationshipClass(container ? ownObject<FeatureDataset>(workspace(), container).id() : kTopLevel,
                                *definition);
  });
}

HRESULT WorkspaceDescribedDatasets::CreateDescribedRelationshipClass(IDataElement* description, BSTR name,
                                                                     int32_t featureDatasetId, const Guid&,
                                                                     IRelationshipClass** relationshipClass) noexcept {
  return produce<IWorkspaceDescribedDatasets>(relationshipClass, [&] {
    const auto described = query<IRelationshipDescription>(description);
    if (!described) throw Failure(E_INVALIDARG, u"The description is not that of a relationship class.");
    const auto get = [&](auto getter) { return ask(*described, getter); };
    using I = IRelationshipDescription;
    // An empty name falls back to the one in the description. The two classes are opened by name,
    // and addRelationshipClass then checks them like those of any other caller.
    return workspace().addRelationshipClass(
        featureDatasetId,
        {.name = view(name).empty() ? ask(*description, &IDataElement::get_Name) : BString(view(name)),
         .origin = workspace().openTable(get(&I::get_OriginClassName).view()),
         .destination = workspace().openTable(get(&I::get_DestinationClassName).view()),
         .originPrimaryKey = get(&I::get_OriginPrimaryKey),
         .originForeignKey = get(&I::get_OriginForeignKey),
         .forwardLabel = get(&I::get_ForwardPathLabel),
         .backwardLabel = get(&I::get_BackwardPathLabel),
         .cardinality = get(&I::get_Cardinality),
         .notification = get(&I::get_Notification),
         .isComposite = get(&I::get_IsComposite),
         .isAttributed = get(&I::get_IsAttributed),
         .attributeFields = get(&I::get_AttributeFields),
         .destinationPrimaryKey = get(&I::get_DestinationPrimaryKey),
         .destinationForeignKey = get(&I::get_DestinationForeignKey),
         .relatesAttachments = get(&I::get_RelatesAttachments)});
  });
}

HRESULT WorkspaceDescribedDatasets::CreateDatasetName(ICatalogItem* item, IDatasetName** name) noexcept {
  return produce<IWorkspaceDescribedDatasets>(name, [&] {
    if (!item) throw Failure(E_POINTER);
    const auto catalog = queryOrThrow<ICatalogSearch>(workspace().openCatalog());
    const auto type = GdbCatalogUtil::DatasetTypeFromCatalogType(
        GdbCatalogUtil::DatasetItemType(*catalog, ask(*item, &ICatalogItem::get_Type)));
    BString dataset = ask(*item, &ICatalogItem::get_CasedPhysicalName);
    if (dataset.empty()) dataset = ask(*item, &ICatalogItem::get_PhysicalName);  // the item was read without its name
    // Kept until the end, so that the lookup and the name maker see the same state.
    const Statement snapshot = connection().readSnapshot();
    NameMaker maker(workspace());
    // Tables and feature classes are found among the classes, the other types among the datasets
    // of their kind. A type that is unknown or has no kind ends in InvalidDatasetType.
    if (type == vornDTTable || type == vornDTFeatureClass)
      return maker.nameOf(requireClass(connection(), dataset.view()));
    const DatasetKind* kind = type ? findKind(*type) : nullptr;
    if (!kind) throw Failure(error::InvalidDatasetType);
    return maker.nameOf(*kind, requireDataset(connection(), *kind, dataset.view()));
  });
}

HRESULT WorkspaceTopologies::OpenDataset(BSTR container, BSTR name, vornDatasetType type, IDataset** dataset) noexcept {
  return produce<IWorkspaceTopologies>(dataset, [&] {
    if (type != vornDTTopology) throw Failure(error::InvalidDatasetType);
    // Stays unset for an empty container name, so that the topology is looked up by its own name
    // alone. This differs from kTopLevel, which would name a particular parent.
    std::optional<int32_t> parent;
    if (!view(container).empty()) parent = requireDataset(connection(), kFeatureDatasets, view(container)).id;
    return workspace().openDataset(kTopologies, requireDataset(connection(), kTopologies, view(name), parent));
  });
}

// A null BSTR counts as an empty string, so no container is given.
HRESULT WorkspaceTopologyOpen::OpenTopology(BSTR name, IDataset** topology) noexcept {
  return workspace().OpenDataset(nullptr, name, vornDTTopology, topology);
}

HRESULT WorkspaceContainedNames::GetTableDataset(BSTR name, IDataset** dataset) noexcept {
  // The return type is spelled out because the branches return different types. A missing table
  // gives nullopt, not a Failure.
  return produce<IWorkspaceContainedNames>(dataset, [&]() -> std::optional<Ref<IDataset>> {
    VARIANT_BOOL exists = VARIANT_FALSE;
    check(workspace().TableExists(name, &exists));
    if (!exists) return std::nullopt;
    return workspace().openTable(view(name));
  });
}

// A file of the newer kind no longer needs the tables of the older kind, and the other way round. Engine tables
// cannot be dropped: `name` must be a table's name both in SQL and for clients, and theirs differ.
HRESULT WorkspaceContainedNames::DeleteSystemTable(BSTR name) noexcept {
  return attempt<IWorkspaceContainedNames>([&] {
    Connection::Change change(connection());
    const auto isNamed = [&](std::u16string_view other) { return FoldCaseEqual()(other, view(name)); };
    bool isView = false;
    {
      // The inner block ends this statement before the DROP, which SQLite refuses while a query is
      // still being read. The query also tells views from tables, since each needs its own form of
      // DROP.
      Statement found = connection().prepare(
          "SELECT type = 'view' FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? COLLATE NOCASE",
          view(name));
      if (!found.step()) throw Failure(error::TableNotFound, std::u16string(view(name)));
      isView = found.integer(0);
    }
    const SystemTable* known = findSystemTable(view(name));
    // In a file that uses the catalog, the known system tables are obsolete, except those of kind
    // Log. In any other file only the names in kCatalogTables are, in upper or lower case. A name
    // that is in neither group is refused, so a user's table cannot be dropped this way.
    const bool isObsolete = usesCatalog(connection()) ? known && known->kind != SystemTable::Log
                                                      : std::ranges::any_of(kCatalogTables, isNamed);
    if (!isObsolete) throw Failure(error::NotSupported, std::u16string(view(name)) + u" is still in use.");
    connection().run(fmt::format("DROP {} {}", isView ? "VIEW" : "TABLE", quotedName(view(name))));
    connection().run(fmt::format("DELETE FROM {} WHERE TableName = ?", kChangesTable), view(name));
    purgeDroppedTables(connection());  // the tables of a catalog are also described in the engine tables
    change.commit();
    // Follows the commit, so that the workspace updates its tables from the final state.
    workspace().updateTables();
  });
}

// This and the listings below differ only in the dataset type and in the interface that reports
// errors.
HRESULT WorkspaceContainedNames::GetTableNames(IDatasetName* container, IEnumDatasetName** names) noexcept {
  return listContained<IWorkspaceContainedNames>(workspace(), container, vornDTTable, names);
}
HRESULT WorkspaceContainedNames::GetFeatureClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept {
  return listContained<IWorkspaceContainedNames>(workspace(), container, vornDTFeatureClass, names);
}
HRESULT WorkspaceContainedNames::GetRelationshipClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept {
  return listContained<IWorkspaceContainedNames>(workspace(), container, vornDTRelationshipClass, names);
}
HRESULT WorkspaceContainedNames::GetGeometricNetworkNames(IDatasetName* container, IEnumDatasetName** names) noexcept {
  return listContained<IWorkspaceContainedNames>(workspace(), container, vornDTGeometricNetwork, names);
}
HRESULT WorkspaceTopologyNames::GetTopologyNames(IDatasetName* container, IEnumDatasetName** names) noexcept {
  return listContained<IWorkspaceTopologyNames>(workspace(), container, vornDTTopology, names);
}

}  // namespace vorn::storage
