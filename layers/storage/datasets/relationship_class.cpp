/*
 * Stores relationship classes, reads them back, and finds and opens them from the classes that
 * they link. A row refers to its origin and destination by id, and the id is resolved to a name
 * only when an end is opened, so renaming a class does not break the link. store writes the
 * columns that load later reads into a plain value.
 */
#include "storage/datasets/relationship_class.h"

#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Only the ends of the ranges are named here. The values between them are accepted too, such as
// cardinality 2 or notification 3.
constexpr int32_t kOneToOne = 1, kManyToMany = 3;
constexpr int32_t kNotifyNone = 1, kNotifyBoth = 4;
constexpr int32_t kAnyRole = 1, kOriginRole = 2, kDestinationRole = 3;

// Returns the key's name as the table spells it.
std::u16string_view keyName(const TableSchema& table, BSTR name) {
  // The result points into the table's schema, so the schema must outlive its use.
  const int field = table.find(view(name));
  if (field < 0) throw Failure(error::FieldNotFound, table.name + u"." + std::u16string(view(name)));
  return table.fields[field].name;
}

}  // namespace

// The column numbers below follow the order of the SELECT list, so the two must change together.
RelationshipProperties RelationshipProperties::load(Connection& connection, const DatasetRow& row) {
  Statement found = connection.prepare(
      "SELECT OriginClassID, DestClassID, OriginPrimaryKey, DestPrimaryKey, OriginForeignKey, DestForeignKey, "
      "ForwardLabel, BackwardLabel, Cardinality, Notification, IsComposite, IsAttributed "
      "FROM vorn_RelationshipClasses WHERE ID = ?",
      row.id);
  // The caller's row may have been read earlier and its dataset deleted since.
  if (!found.step()) throw Failure(error::DatasetNotFound, row.name);
  const auto number = [&](int column) { return static_cast<int32_t>(found.integer(column)); };
  return {.origin = number(0),
          .destination = number(1),
          .originPrimaryKey = found.text(2),
          .destinationPrimaryKey = found.text(3),
          .originForeignKey = found.text(4),
          .destinationForeignKey = found.text(5),
          .forwardLabel = found.text(6),
          .backwardLabel = found.text(7),
          .cardinality = number(8),
          .notification = number(9),
          .isComposite = number(10) != 0,
          .isAttributed = number(11) != 0};
}

DatasetRow RelationshipClass::store(Connection& connection, int32_t container,
                                    const RelationshipClassDefinition& definition, const TableSchema& origin,
                                    const TableSchema& destination) {
  // Tested before the range so that 3 gives NotSupported, while 0 and 4 give E_INVALIDARG. What
  // remains to be stored is 1 or 2.
  if (definition.cardinality == kManyToMany)
    throw Failure(error::NotSupported, u"Many-to-many relationship classes cannot be created.");
  if (definition.cardinality < kOneToOne || definition.cardinality > kManyToMany)
    throw Failure(E_INVALIDARG, u"The cardinality is unknown.");
  if (definition.notification < kNotifyNone || definition.notification > kNotifyBoth)
    throw Failure(E_INVALIDARG, u"The notification is unknown.");
  // From here on there are two writes, and keyName can still throw between them for an unknown
  // field. No Change is opened here, so the caller needs one to avoid keeping a half-filled row.
  DatasetRow row = insertDataset(connection, kRelationshipClasses, view(definition.name), container);
  // The origin's primary key is looked up in the origin table, but the foreign key in the
  // destination table, whose rows point back to the origin. The two destination key columns are
  // not set.
  connection.run(
      "UPDATE vorn_RelationshipClasses SET OriginClassID = ?, DestClassID = ?, OriginPrimaryKey = ?, "
      "OriginForeignKey = ?, ForwardLabel = ?, BackwardLabel = ?, Cardinality = ?, Notification = ?, IsComposite = ?, "
      "IsAttributed = 0 WHERE ID = ?",
      origin.id, destination.id, keyName(origin, definition.originPrimaryKey),
      keyName(destination, definition.originForeignKey), view(definition.forwardLabel), view(definition.backwardLabel),
      definition.cardinality, definition.notification, int{definition.isComposite != VARIANT_FALSE}, row.id);
  return row;
}

// Serves either end, depending on the id passed. The snapshot keeps the class from being renamed
// or deleted between finding its name and opening its table.
HRESULT RelationshipClass::openEnd(int32_t classId, IObjectClass** objectClass) noexcept {
  return produce<IRelationshipClass>(objectClass, [&] {
    const Statement snapshot = connection().readSnapshot();
    const std::u16string& name = currentRow().name;
    const auto end = findClass(connection(), classId);
    if (!end) throw Failure(error::TableNotFound, u"A class of the relationship class " + name);
    return workspace().openTable(end->name);
  });
}

HRESULT RelationshipClass::get_FeatureDataset(IFeatureDataset** dataset) noexcept {
  return produce<IRelationshipClass>(dataset, [&] { return openContainer(); });
}

// Finds the relationship classes in which a class plays the given role. The role switches the two
// halves of the condition: 2 gives ?2 = 1 and ?3 = 0, so only origins match, and 1 turns on both.
// A class related to itself is still listed once, since one row is tested once.
Ref<IEnumRelationshipClass> relationshipClassesOf(Workspace& workspace, int32_t classId, int32_t role) {
  if (role < kAnyRole || role > kDestinationRole) throw Failure(E_INVALIDARG, u"The role is unknown.");
  Statement ids = workspace.connection().prepare(
      "SELECT ID FROM vorn_RelationshipClasses WHERE (?2 AND OriginClassID = ?1) OR (?3 AND DestClassID = ?1) "
      "ORDER BY ID",
      classId, int{role != kDestinationRole}, int{role != kOriginRole});
  std::vector<Ref<IRelationshipClass>> found;
  // The SELECT stays active during the loop, so the lookups on the same connection see the state
  // from which the ids come, and value() relies on the row being there.
  while (ids.step()) {
    const auto row = findDataset(workspace.connection(), kRelationshipClasses, static_cast<int32_t>(ids.integer(0)));
    found.push_back(query<IRelationshipClass>(workspace.openDataset(kRelationshipClasses, row.value())));
  }
  return make<SimpleEnumerator2<IEnumRelationshipClass>, IEnumRelationshipClass>(std::move(found));
}

}  // namespace vorn::storage
