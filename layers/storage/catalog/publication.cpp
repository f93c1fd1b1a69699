/*
 * Brings the catalog's items and relationships into line with the system tables, for the owners
 * that kUnpublishedTable lists. A run first extends the list with lost items and dependents, then
 * empties it and describes each owner as a Subject, or deletes the item of one that is not to have
 * any. Only when all are described are the items updated, then added, then related, each step over
 * all subjects. Two constant tables drive this: kPublishedKinds gives the order and the
 * dependents, kLinkKinds the relationships.
 */
#include "storage/catalog/publication.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include <vorn/serialize.h>

#include "core/catalog/catalog.h"
#include "core/catalog/catalog_path.h"
#include "core/errors.h"
#include "core/replicas/replica_items.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "storage/datasets/class_group.h"
#include "storage/schema/delta_tables.h"
#include "storage/schema/object_bytes.h"
#include "storage/schema/schema_tables.h"
#include "storage/table/table.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// In the order in which items are added: containers and domains come before what refers to them. The dependents are the
// datasets whose paths, definitions or relationships depend on this one.
struct PublishedKind {
  vornDatasetType type;  // of the ItemOwner
  const char* table;
  const char* dependents = nullptr;  // selects ItemOwners (see withNumbers); ?1 is the dataset's id
  const char* nameColumn = "Name";
};
// The position in this array is the sort key of takeUnpublished, so moving an entry changes the
// order of the work. Feature datasets must stay ahead of tables, for example, because
// describeDataset looks up the UUID of the container, which a new feature dataset gets only when
// it is described itself.
constexpr PublishedKind kPublishedKinds[] = {
    {vornDTFeatureDataset, "vorn_FeatureDatasets",
     "SELECT $Table, ID FROM vorn_ObjectClasses WHERE DatasetID = ?1 UNION ALL "
     "SELECT $RelationshipClass, ID FROM vorn_RelationshipClasses WHERE DatasetID = ?1 UNION ALL "
     "SELECT $Topology, ID FROM vorn_Topologies WHERE DatasetID = ?1 UNION ALL "
     "SELECT $GeometricNetwork, ID FROM vorn_GeomNetworks WHERE DatasetID = ?1"},
    {vornDTAny, "vorn_Domains",
     "SELECT $Table, ClassID FROM vorn_FieldInfo WHERE DefaultDomainName COLLATE ICUFOLDCASE = "
     "(SELECT DomainName FROM vorn_Domains WHERE ID = ?1) UNION ALL "
     "SELECT $Table, ClassID FROM vorn_ValidationRules AS rule JOIN vorn_AttributeRules ON RuleID = rule.ID "
     "WHERE DomainName COLLATE ICUFOLDCASE = (SELECT DomainName FROM vorn_Domains WHERE ID = ?1)",
     "DomainName"},
    {vornDTTable, "vorn_ObjectClasses",
     "SELECT $RelationshipClass, ID FROM vorn_RelationshipClasses WHERE ?1 IN (OriginClassID, DestClassID) UNION ALL "
     "SELECT $Topology, TopologyID FROM vorn_TopoClasses WHERE ClassID = ?1 UNION ALL "
     "SELECT $GeometricNetwork, GeomNetworkID FROM vorn_FeatureClasses WHERE ObjectClassID = ?1"},
    {vornDTRelationshipClass, "vorn_RelationshipClasses"},
    {vornDTGeometricNetwork, "vorn_GeomNetworks",
     "SELECT $Table, ObjectClassID FROM vorn_FeatureClasses WHERE GeomNetworkID = ?1"},
    {vornDTTopology, "vorn_Topologies", "SELECT $Table, ClassID FROM vorn_TopoClasses WHERE TopologyID = ?1"},
    {vornDTContainer, "vorn_Replicas"},
};

// Returns a reference into the array, not a copy, because takeUnpublished compares the addresses
// of the entries.
const PublishedKind& publishedKind(const ItemOwner& owner) {
  const auto* found = std::ranges::find(kPublishedKinds, owner.type, &PublishedKind::type);
  if (found == std::end(kPublishedKinds)) throw Failure(E_UNEXPECTED, u"An unknown kind of dataset has changed.");
  return *found;
}

// The relationships of an item that follow from the system tables.
struct LinkKind {
  vornDatasetType type;
  Guid relationship;
  // Tells at which end the item of the type above stands: with vornFromOrigin it is the origin and
  // the others are destinations.
  vornRelationshipDirection direction;
  vornDatasetType otherType;
  const char* others;  // selects the ids of the datasets at the other ends; ?1 is the dataset's id
};
// Kinds without an entry get no relationships from here. The query for relationship classes uses
// UNION, not UNION ALL, because a class may be related to itself: with 5 as both origin and
// destination it must return 5 once, or relate would try to link the same pair twice.
constexpr LinkKind kLinkKinds[] = {
    {vornDTTable, kDomainInDataset, vornFromOrigin, vornDTAny,
     "SELECT ID FROM vorn_Domains WHERE DomainName COLLATE ICUFOLDCASE IN "
     "(SELECT DefaultDomainName FROM vorn_FieldInfo WHERE ClassID = ?1 UNION ALL "
     "SELECT DomainName FROM vorn_AttributeRules WHERE RuleID IN "
     "(SELECT ID FROM vorn_ValidationRules WHERE ClassID = ?1 AND RuleType <> $RelationshipRule))"},
    {vornDTRelationshipClass, kDatasetsRelatedThrough, vornFromDestination, vornDTTable,
     "SELECT OriginClassID FROM vorn_RelationshipClasses WHERE ID = ?1 UNION "
     "SELECT DestClassID FROM vorn_RelationshipClasses WHERE ID = ?1"},
    {vornDTTopology, kFeatureClassInTopology, vornFromOrigin, vornDTTable,
     "SELECT ClassID FROM vorn_TopoClasses WHERE TopologyID = ?1"},
    {vornDTGeometricNetwork, kFeatureClassInNetwork, vornFromOrigin, vornDTTable,
     "SELECT ObjectClassID FROM vorn_FeatureClasses WHERE GeomNetworkID = ?1"},
};

// Expects the type in the first column and the id in the second. The rows are read to the end
// before it returns, so callers may then change the table they came from.
std::vector<ItemOwner> ownersIn(Statement rows) {
  std::vector<ItemOwner> owners;
  while (rows.step())
    owners.push_back({static_cast<vornDatasetType>(rows.integer(0)), static_cast<int32_t>(rows.integer(1))});
  return owners;
}

// Makes the attributes that a relationship carries: the name of the network, or the name of the
// topology with the weight and ranks of the class. Other groups have none, and the result is null.
Ref<IXMLSerialize> membershipIn(Connection& connection, const ItemOwner& group, const std::u16string& groupName,
                                int32_t classId) {
  if (group.type == vornDTGeometricNetwork) {
    const auto membership = createOrThrow<INetworkMembership>(CLSID_NetworkMembership);
    check(membership->put_NetworkName(BString(groupName)));
    return queryOrThrow<IXMLSerialize>(membership);
  }
  if (group.type != vornDTTopology) return nullptr;
  Statement row = connection.prepare(
      "SELECT Weight, XYRank, ZRank FROM vorn_TopoClasses WHERE TopologyID = ? AND ClassID = ?", group.id, classId);
  // The row is there, because relate has taken classId from the same table.
  row.step();
  const auto membership = createOrThrow<ITopologyMembership>(CLSID_TopologyMembership);
  check(membership->put_TopologyName(BString(groupName)));
  check(membership->put_Weight(row.real(0)));
  check(membership->put_XYRank(static_cast<int32_t>(row.integer(1))));
  check(membership->put_ZRank(static_cast<int32_t>(row.integer(2))));
  return queryOrThrow<IXMLSerialize>(membership);
}

}  // namespace

// The three members are interfaces of one catalog object. catalog_ must be declared before the
// other two, since members are initialized in the order of their declaration and both are queried
// from it.
Publication::Publication(Workspace& workspace)
    : workspace_(workspace),
      connection_(workspace.connection()),
      catalog_(queryOrThrow<ICatalogDatasetImpl>(workspace.openCatalog())),
      search_(queryOrThrow<ICatalogSearch>(catalog_)),
      edit_(queryOrThrow<ICatalogEdit>(catalog_)) {}

void Publication::run() {
  purgeDroppedTables(connection_);
  restoreItems();
  addDependents();
  std::vector<Subject> subjects;
  for (const ItemOwner& owner : takeUnpublished()) {
    const Guid uuid = itemOf(connection_, owner);
    Subject subject{.owner = owner, .uuid = uuid, .stored = findItem(uuid)};
    bool exists = false;
    try {
      exists = describe(subject);
    } catch (const DamagedObject&) {
      // Another program has damaged this row. Its item stays as it is until the row is repaired, which lists it again.
      check(SetErrorInfo(0, nullptr));
      // The error object was cleared above, so that a later failure in this run is not reported
      // with the description of this one.
      continue;
    }
    if (exists) {
      subjects.push_back(std::move(subject));
    } else if (uuid != Guid{}) {
      // With a zero UUID no item is recorded, as for a delta table, and there is nothing to
      // delete. Otherwise the entry must go with the item, or restoreItems would list the owner
      // again on the next run.
      check(edit_->DeleteItem(uuid));
      setItem(connection_, owner, {});
    }
  }
  // Existing items are renamed first, because a new one may get an old name.
  for (const Subject& subject : subjects)
    if (subject.stored) update(subject);
  // The subjects are still in the order of kPublishedKinds, so the item of a new feature dataset
  // exists before those of its classes are put into it.
  for (Subject& subject : subjects)
    if (!subject.stored) add(subject);
  // Comes last because both ends of a relationship need their items, and the other end may have
  // been added just now.
  for (const Subject& subject : subjects) relate(subject);
}

// A host may have deleted the root folder or items, which other items need as containers or are related to. An item
// that the host has put in the place of a deleted one stays: it has the same name, but is not recorded as the item of
// any dataset. The name alone does not tell, because a domain and a table may share it.
void Publication::restoreItems() {
  Ref<ICatalogItem> root;
  checkExcept<error::ItemNotFound>(search_->GetRootFolder(root.out()));
  if (!root) check(catalog_->CreateRootFolder(0));
  // Lists each recorded owner whose item is gone, unless an unrecorded item has taken its name.
  // Suppose the item of the domain Color is lost: an item Color that is recorded for a table does
  // not count as its replacement, so the domain is listed, while one that no owner has recorded
  // does, and the domain is left alone. If the dataset's own row is gone too, the join finds
  // nothing and the owner is listed.
  for (const PublishedKind& kind : kPublishedKinds)
    connection_.run(
        fmt::format(
            "INSERT OR IGNORE INTO {} SELECT DatasetType, DatasetID FROM vorn_DatasetItems AS owner "
            "WHERE DatasetType = ? AND NOT EXISTS (SELECT 1 FROM GDB_Items WHERE UUID = owner.UUID) "
            "AND NOT EXISTS (SELECT 1 FROM GDB_Items AS item JOIN {} AS dataset ON dataset.ID = owner.DatasetID "
            "WHERE item.Name COLLATE ICUFOLDCASE = dataset.{} "
            "AND item.UUID NOT IN (SELECT UUID FROM vorn_DatasetItems))",
            kUnpublishedTable, kind.table, kind.nameColumn),
        int32_t{kind.type});
}

// The table of a relationship class is part of that class. Other dependents are concerned only by a new name or item.
void Publication::addDependents() {
  // Such a table is recognized by having the same name as the relationship class. describeClass
  // gives it no item, so without this step a change to it would not reach the item of the class.
  connection_.run(withNumbers(
      fmt::format("INSERT OR IGNORE INTO {0} SELECT $RelationshipClass, link.ID FROM {0} AS changed "
                  "JOIN vorn_ObjectClasses AS class ON DatasetType = $Table AND class.ID = changed.DatasetID "
                  "JOIN vorn_RelationshipClasses AS link ON link.Name = class.Name",
                  kUnpublishedTable)));
  // Works on a copy of the list, so dependents that are inserted below do not bring in dependents
  // of their own.
  for (const ItemOwner& owner : ownersIn(connection_.prepare(fmt::format("SELECT * FROM {}", kUnpublishedTable)))) {
    const auto& [type, table, dependents, nameColumn] = publishedKind(owner);
    const Guid uuid = dependents ? itemOf(connection_, owner) : Guid{};
    // Passes over kinds without dependents as well as owners that have no recorded item yet.
    if (uuid == Guid{}) continue;
    // Finds a row only if the item exists and has the current name. If the item says Roads and the
    // system table Streets, there is none, and the dependents are listed. The same happens if the
    // item is lost, or if the dataset is dropped: then the subquery is NULL, which equals nothing.
    Statement unchanged = connection_.prepare(
        fmt::format("SELECT 1 FROM GDB_Items WHERE UUID = ? AND Name = (SELECT {} FROM {} WHERE ID = ?)", nameColumn,
                    table),
        FormatGuidString(uuid), owner.id);
    if (!unchanged.number())
      connection_.run(fmt::format("INSERT OR IGNORE INTO {} {}", kUnpublishedTable, withNumbers(dependents)), owner.id);
  }
}

// Empties the list before the work is done. That loses nothing on failure, because the deletion
// belongs to the caller's transaction and is rolled back with it.
std::vector<ItemOwner> Publication::takeUnpublished() {
  auto owners = ownersIn(connection_.prepare(fmt::format("SELECT * FROM {}", kUnpublishedTable)));
  connection_.run(fmt::format("DELETE FROM {}", kUnpublishedTable));
  // Sorts by the address of the entry in kPublishedKinds, which is its position. Owners of the
  // same kind keep the order in which they were read.
  std::ranges::stable_sort(owners, {}, [](const ItemOwner& owner) { return &publishedKind(owner); });
  return owners;
}

// A host may have deleted the item.
Ref<ICatalogItem> Publication::findItem(const Guid& uuid) {
  Ref<ICatalogItem> item;
  // An owner without a recorded item needs no search. Null therefore means either that it has no
  // UUID yet or that the catalog no longer has the item; in both cases run adds one.
  if (uuid == Guid{}) return item;
  checkExcept<error::ItemNotFound>(search_->GetItem(uuid, item.out()));
  return item;
}

// --- What the system tables say ------------------------------------------------------------------

bool Publication::describe(Subject& subject) {
  // Classes, domains and replicas have readers of their own. The remaining kinds are opened as
  // datasets through their DatasetKind.
  const ItemOwner& owner = subject.owner;
  if (owner.type == vornDTTable) return describeClass(subject);
  if (owner.type == vornDTAny) return describeDomain(subject);
  if (owner.type == vornDTContainer) return describeReplica(subject);
  const DatasetKind* kind = findKind(owner.type);
  if (!kind) throw Failure(E_UNEXPECTED);
  const auto row = findDataset(connection_, *kind, owner.id);
  // Only this throws a DamagedObject if the spatial reference is damaged. The dataset's methods return an error code.
  if (owner.type == vornDTFeatureDataset) static_cast<void>(referenceOfDataset(connection_, owner.id));
  if (row) describeDataset(subject, *workspace_.openDataset(*kind, *row), row->container);
  // False if the row has been deleted, which makes run remove the item.
  return row.has_value();
}

// The tables of the catalog, those of relationship classes and delta tables have no items of their own.
bool Publication::describeClass(Subject& subject) {
  const auto listed = findClass(connection_, subject.owner.id);
  if (!listed || isSystemTable(listed->name) || relationshipClassOfTable(connection_, listed->name) >= 0) return false;
  // Matters only when the item is added: update does not touch the visibility of an existing one.
  subject.isHidden = listed->isPrivate();
  // The table has to be opened before the next check, which needs its schema.
  const Ref<Table> table = workspace_.openTable(listed->name);
  if (isDeltaTable(*table->schema())) return false;
  // Stored together with the item's update, so that publishChangedExtents does not list the class
  // again for the same bounds. A negative shape index means that the class has no shape field.
  if (table->schema()->shape >= 0) recordExtent(connection_, subject.owner.id);
  describeDataset(subject, *query<IDataset>(table->controlling()), listed->container);
  return true;
}

void Publication::describeDataset(Subject& subject, IDataset& dataset, int32_t container) {
  // Empty if the dataset is in no feature dataset. Its path then starts at the root folder: Roads
  // in the feature dataset Transport gets root, Transport, Roads, and otherwise root, Roads.
  const auto parent = findDataset(connection_, kFeatureDatasets, container);
  subject.type = GdbCatalogUtil::CatalogTypeGUID(ask(dataset, &IDataset::get_Type));
  subject.name = ask(dataset, &IDataset::get_Name).str();
  const auto root = GdbCatalogUtil::GetRootFolderPath();
  subject.path =
      MerivalUtil::MakePath(parent ? MerivalUtil::MakePath(root, parent->name) : std::u16string(root), subject.name);
  subject.container =
      parent ? itemOf(connection_, {vornDTFeatureDataset, container}) : Guid{};  // zero: the root folder

  ensureUuid(subject);  // the element contains it
  const auto element = storage::describe(connection_, dataset);
  // An existing item may have another id than its dataset, because add cannot keep an id that is
  // taken. The definition has to name the id of the item.
  const int32_t id = subject.stored ? ask(*subject.stored, &ICatalogItem::get_ObjectID) : subject.owner.id;
  if (const auto identified = query<IDatasetElement>(element)) check(identified->put_DatasetID(id));
  check(element->put_CatalogPath(BString(subject.path)));
  subject.definition = element;
}

bool Publication::describeDomain(Subject& subject) {
  Statement row = connection_.prepare("SELECT DomainName FROM vorn_Domains WHERE ID = ?", subject.owner.id);
  if (!row.step()) return false;
  subject.name = row.text(0);
  const auto domain = workspace_.domains().requireNamed(subject.name, subject.owner.id);
  // The type follows from the interface of the domain object, so it changes if a range domain is
  // replaced by one with coded values under the same id.
  subject.type = query<IRangeDomain>(domain) ? kRangeDomainItemType : kCodedValueDomainItemType;
  Ref<IDataElement> element;
  check(GdbCatalogUtil::GetGPDomainFromDomain(domain.get(), element.out()));
  subject.definition = element;
  return true;
}

bool Publication::describeReplica(Subject& subject) {
  Statement row = connection_.prepare("SELECT Name, Definition FROM vorn_Replicas WHERE ID = ?", subject.owner.id);
  if (!row.step()) return false;
  subject.name = row.text(0);
  subject.type = kReplicaItemType;
  const auto record = objectOf<IReplicaRecord>(row.blob(1), u"A stored replica is damaged.");
  // The id comes from the row and replaces whatever the stored bytes contain.
  check(record->put_ReplicaID(subject.owner.id));
  subject.definition = GDBReplicationUtil::DescribeReplica(*record);
  return true;
}

// --- Items ---------------------------------------------------------------------------------------

namespace {

// Sets what new and existing items have in common. The path is left to the callers: update sets
// it, while add lets the catalog derive it from the container.
void fill(ICatalogItem& item, const Guid& type, const std::u16string& name, IUnknown* definition) {
  check(item.put_Type(type));
  check(item.put_Name(BString(name)));
  check(item.put_PhysicalName(BString(name)));
  check(item.putref_DataElement(definition));
}

}  // namespace

// A host may have given the item a type of its own, below that of the dataset.
Guid Publication::typeOfStored(const Subject& subject) {
  // Keeps the stored type if the type of the dataset is among its ancestors. If it is not, as when
  // a range domain has become one with coded values, the dataset's type replaces it.
  const Guid stored = ask(*subject.stored, &ICatalogItem::get_Type);
  if (stored == subject.type) return stored;
  return std::ranges::count(GdbCatalogUtil::TypeWithAncestors(*search_, stored), subject.type) ? stored : subject.type;
}

void Publication::update(const Subject& subject) {
  fill(*subject.stored, typeOfStored(subject), subject.name, subject.definition.get());
  check(subject.stored->put_Path(BString(subject.path)));
  check(edit_->UpdateItem(subject.stored.get()));
}

// Does nothing on a second call. A new UUID is recorded at once, before the item exists, so that
// itemOf already returns it to the datasets described later that have this one as their container.
void Publication::ensureUuid(Subject& subject) {
  if (subject.uuid != Guid{}) return;
  check(CoCreateGuid(&subject.uuid));
  setItem(connection_, subject.owner, subject.uuid);
}

void Publication::add(Subject& subject) {
  // Datasets got their UUID in describeDataset, so this matters for domains and replicas. An owner
  // whose item was lost still has its old UUID, and the new item takes that over.
  ensureUuid(subject);
  const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
  fill(*item, subject.type, subject.name, subject.definition.get());
  const auto ids = queryOrThrow<ICatalogItemImpl>(item);
  check(ids->put_UUID(subject.uuid));
  check(ids->put_ObjectID(subject.owner.id));
  check(ids->put_VisibleValue(flag(!subject.isHidden)));
  // In an upgraded file, another item may have the id of a dataset whose own item a host has deleted.
  const bool isIdTaken = connection_.prepare("SELECT 1 FROM GDB_Items WHERE ObjectID = ?", subject.owner.id).number();
  // If no item has the ObjectID 7, the item of dataset 7 is added with that id. If one has it,
  // only the UUID is kept.
  const auto method = isIdTaken ? &ICatalogDatasetImpl::AddItemKeepingUUID : &ICatalogDatasetImpl::AddItemKeepingIds;
  check((*catalog_.*method)(item.get(), subject.container, Ref<ICatalogItem>().out()));
  // A host may have moved the container. The definition contains the path, too.
  if (const BString path = ask(*item, &ICatalogItem::get_Path); path.view() != subject.path) {
    const auto element = queryOrThrow<IDataElement>(subject.definition);
    check(element->put_CatalogPath(path));
    check(item->putref_DataElement(element.get()));
    // A second write is needed because the item was already stored with the path that was
    // expected.
    check(edit_->UpdateItem(item.get()));
  }
  // Done after the replica's own item has been added, whose UUID it passes on. update has no such
  // step.
  if (subject.type == kReplicaItemType)
    GDBReplicationUtil::AddReplicaDatasetItems(
        workspace_, *edit_, subject.uuid,
        *ask(*queryOrThrow<IReplicaElement>(subject.definition), &IReplicaElement::get_Record));
}

// --- Relationships -------------------------------------------------------------------------------

// A host may have related the two items in another way, which leaves no place for this relationship.
void Publication::link(const Guid& type, const Guid& origin, const Guid& destination,
                       const Ref<IXMLSerialize>& attributes) {
  const auto relationship = createOrThrow<ICatalogRelationship>(CLSID_CatalogRelationship);
  check(relationship->put_Type(type));
  check(relationship->put_OriginID(origin));
  check(relationship->put_DestID(destination));
  check(relationship->putref_Attributes(attributes.get()));
  checkExcept<error::ItemRelationshipExists>(
      edit_->AddRelationship(relationship.get(), Ref<ICatalogRelationship>().out()));
}

// Collects the wanted relationships, strikes out those that the catalog has, and links the rest.
// If a topology has the classes 3, 4 and 5 and the catalog relates it to 3, 4 and 9, then 3 and 4
// are struck out, 9 is deleted and 5 is linked.
void Publication::relate(const Subject& subject) {
  const auto* kind = std::ranges::find(kLinkKinds, subject.owner.type, &LinkKind::type);
  if (kind == std::end(kLinkKinds)) return;
  struct Other {
    Guid uuid;
    Ref<IXMLSerialize> attributes;
  };
  std::vector<Other> missing;
  for (Statement ids = connection_.prepare(withNumbers(kind->others), subject.owner.id); ids.step();) {
    const auto id = static_cast<int32_t>(ids.integer(0));
    const Guid uuid = itemOf(connection_, {kind->otherType, id});
    // A dataset without a recorded item cannot be an end of a relationship and is left out.
    if (uuid != Guid{}) missing.push_back({uuid, membershipIn(connection_, subject.owner, subject.name, id)});
  }

  const bool isOrigin = kind->direction == vornFromOrigin;
  Ref<ICatalogRelationshipsResultPortion> portion;
  // An item that was added in this run is not asked for relationships, so all wanted ones count as
  // missing.
  if (subject.stored) check(catalog_->GetRelationshipsOfItem(subject.uuid, kind->direction, nullptr, portion.out()));
  const auto present = portion ? ask(*portion, &ICatalogRelationshipsResultPortion::get_CatalogRelationships) : nullptr;
  for (int32_t i = 0, count = present ? ask(*present, &ICatalogRelationships::get_Count) : 0; i < count; ++i) {
    Ref<ICatalogRelationship> relationship;
    check(present->get_Element(i, relationship.out()));
    // Relationships of other types do not follow from kLinkKinds and stay as they are.
    if (ask(*relationship, &ICatalogRelationship::get_Type) != kind->relationship) continue;
    const Guid other =
        ask(*relationship, isOrigin ? &ICatalogRelationship::get_DestID : &ICatalogRelationship::get_OriginID);
    const auto wanted = std::ranges::find(missing, other, &Other::uuid);
    // Also true for a second relationship to the same item, because the first one has already
    // taken the entry out of the list. The duplicate is deleted.
    if (wanted == missing.end()) {
      check(edit_->DeleteRelationship(ask(*relationship, &ICatalogRelationship::get_UUID)));
      continue;
    }
    // Written again even if the relationship exists, since the name, weight or ranks may have
    // changed. Without attributes there is nothing to update.
    if (wanted->attributes) {
      check(relationship->putref_Attributes(wanted->attributes.get()));
      check(edit_->UpdateRelationship(relationship.get()));
    }
    // Must come after the last use of wanted, which erasing invalidates.
    missing.erase(wanted);
  }
  for (const Other& other : missing)
    link(kind->relationship, isOrigin ? subject.uuid : other.uuid, isOrigin ? other.uuid : subject.uuid,
         other.attributes);
}

}  // namespace vorn::storage
