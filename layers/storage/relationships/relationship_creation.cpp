/*
 * Turns a caller's definition into a stored relationship class. It fills the properties, checks
 * the definition and both end classes, and inserts the dataset row. Then it either creates a
 * relationship table with a foreign key to each end, or checks that an existing field of the
 * destination can refer to the origin. Last, it indexes the keys of both ends. Some checks can run
 * only after the row is inserted, so a failure relies on the surrounding Change to undo what was
 * written.
 */
#include "storage/relationships/relationship_creation.h"

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "storage/attachments/table_attachments.h"
#include "storage/relationships/relationship_properties.h"
#include "storage/schema/fields.h"
#include "storage/schema/indexes.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Used only if the attribute fields bring no object ID field of their own.
constexpr char16_t kRelationshipIdField[] = u"RID";

// Two key fields can be compared if this returns the same type for both.
vornFieldType comparedAs(const FieldSchema& key) {
  // All numeric types count as Double, so a SmallInteger can be matched with a BigInteger. Date
  // and DateOnly each stand for themselves, so they cannot be matched. There is no default case,
  // which lets a compiler warn about a type that is added to the enumeration but not here.
  switch (key.type) {
    case vornFieldTypeOID:
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
    case vornFieldTypeBigInteger:
    case vornFieldTypeSingle:
      return vornFieldTypeDouble;
    case vornFieldTypeGlobalID:
      return vornFieldTypeGUID;
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      throw Failure(error::InvalidFieldType, u"The field " + key.name + u" cannot be a key.");
    case vornFieldTypeDouble:
    case vornFieldTypeString:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeTimestampOffset:
    case vornFieldTypeGUID:
      break;
  }
  return key.type;
}

// Two fields of the same type can still fail, because comparedAs throws for types that cannot be
// keys, such as Blob.
void requireComparable(const FieldSchema& primary, const FieldSchema& foreign) {
  if (comparedAs(primary) != comparedAs(foreign))
    throw Failure(error::InvalidFieldType,
                  u"The keys " + primary.name + u" and " + foreign.name + u" have types that cannot be compared.");
}

// The result refers into `table`, so it must not be used after the fields of that table change.
const FieldSchema& requireKeyField(const TableSchema& table, BSTR name) {
  const int field = table.find(view(name));
  if (field < 0) throw Failure(error::FieldNotFound, table.name + u"." + std::u16string(view(name)));
  return table.fields[field];
}

void requireValidDefinition(const RelationshipClassDefinition& definition, bool hasTable) {
  // The range check relies on the enumerators having consecutive values.
  if (definition.cardinality < vornRelCardinalityOneToOne || definition.cardinality > vornRelCardinalityManyToMany)
    throw Failure(E_INVALIDARG, u"The cardinality is unknown.");
  if (definition.notification < vornRelNotificationNone || definition.notification > vornRelNotificationBoth)
    throw Failure(E_INVALIDARG, u"The notification is unknown.");
  if (definition.isComposite && definition.cardinality == vornRelCardinalityManyToMany)
    throw Failure(E_INVALIDARG, u"A many-to-many relationship class cannot be composite.");
  // A class that relates attachments must pass both tests: it has no relationship table, and it is
  // composite.
  if (definition.relatesAttachments && (hasTable || !definition.isComposite))
    throw Failure(E_INVALIDARG, u"Attachments need a simple, composite relationship class.");
}

void requireEndClass(const TableSchema& end) {
  // A negative index means that the table has no object ID field.
  if (end.key < 0) throw Failure(error::NoOidField, end.name);
  if (end.relationshipClass >= 0) throw Failure(E_INVALIDARG, end.name + u" is itself a relationship class.");
}

// Puts a foreign key in front of the table's fields, unless the caller has supplied it among the attribute fields.
// Returns its name as the table spells it.
std::u16string addForeignKey(TableSchema& table, std::u16string_view name, const FieldSchema& primary) {
  // Only a missing field is modelled on the primary key. One that the caller supplied keeps its
  // own type and has to pass the checks below.
  if (table.find(name) < 0) {
    FieldSchema& added = *table.fields.emplace(table.fields.begin());
    added.name = name;
    added.type = primary.type;
    added.length = primary.length;
    // A foreign key repeats values of another table. With the type GlobalID it would be refused by
    // the check below.
    if (primary.type == vornFieldTypeGlobalID) added.type = vornFieldTypeGUID;
    // The key refers to object IDs but is not one itself. Left as an OID, it would also make
    // addRelationshipId believe that the table already has its ID.
    if (primary.isKey()) {
      added.type = vornFieldTypeBigInteger;
      added.length = sizeof(int64_t);
    }
  }
  // The field is looked up again because it may be the caller's, at any position.
  FieldSchema& foreign = table.fields[table.find(name)];
  // A link is made by writing this field, so a key or read-only field cannot serve.
  if (foreign.isKey() || foreign.type == vornFieldTypeGlobalID || !foreign.editable)
    throw Failure(error::FieldNotEditable, foreign.name);
  requireComparable(primary, foreign);
  foreign.required = true;
  return foreign.name;
}

// Call it after both foreign keys are added, because it puts the ID in front of the fields that
// are there.
void addRelationshipId(TableSchema& table) {
  if (table.findType(vornFieldTypeOID) >= 0) return;
  FieldSchema& id = *table.fields.emplace(table.fields.begin());
  id.name = kRelationshipIdField;
  id.type = vornFieldTypeOID;
  id.length = sizeof(int32_t);
  id.required = true;
  id.nullable = id.editable = false;
}

// Describes the relationship table, and sets the names of the keys that only a class with such a table has.
TableSchema describeRelationshipTable(const RelationshipClassDefinition& definition, const FieldSchema& originKey,
                                      const FieldSchema& destinationKey, RelationshipProperties& properties) {
  TableSchema table;
  table.name = view(definition.name);
  table.rowClass = CLSID_AttributedRelationship;
  if (definition.attributeFields) describeFields(*definition.attributeFields, table);
  if (table.findType(vornFieldTypeGeometry) >= 0)
    throw Failure(error::InvalidFieldType, u"A relationship cannot have a shape.");
  properties.destinationPrimaryKey = destinationKey.name;
  // Each call puts its field in front, so the last one added comes first. Without supplied keys or
  // ID, the table reads: ID, origin key, destination key, attributes.
  properties.destinationForeignKey = addForeignKey(table, view(definition.destinationForeignKey), destinationKey);
  properties.originForeignKey = addForeignKey(table, view(definition.originForeignKey), originKey);
  // If both definitions name the same field, the second call finds the one that the first added.
  // One field would then have to refer to both ends.
  if (!properties.originForeignKey.empty() && properties.originForeignKey == properties.destinationForeignKey)
    throw Failure(error::FieldExists, properties.originForeignKey);
  addRelationshipId(table);
  return table;
}

}  // namespace

DatasetRow storeRelationshipClass(Workspace& workspace, int32_t container,
                                  const RelationshipClassDefinition& definition, const TableSchema& origin,
                                  const TableSchema& destination) {
  Connection& connection = workspace.connection();
  RelationshipProperties properties{};
  properties.origin = origin.id;
  properties.destination = destination.id;
  properties.forwardLabel = view(definition.forwardLabel);
  properties.backwardLabel = view(definition.backwardLabel);
  properties.cardinality = definition.cardinality;
  properties.notification = definition.notification;
  properties.isComposite = definition.isComposite;
  // Attribute fields make the class attributed even if the definition does not say so. An empty
  // collection does not.
  properties.isAttributed = definition.isAttributed ||
                            (definition.attributeFields && ask(*definition.attributeFields, &IFields::get_FieldCount));
  properties.relatesAttachments = definition.relatesAttachments;
  // hasTable() is asked only now, after the properties it can depend on have been filled in.
  requireValidDefinition(definition, properties.hasTable());
  requireEndClass(origin);
  requireEndClass(destination);
  // Attachments are held in a table without a shape, and that table cannot be the origin as well.
  if (definition.relatesAttachments && (destination.shape >= 0 || destination.id == origin.id))
    throw Failure(E_INVALIDARG, destination.name + u" cannot be an attachment table.");

  DatasetRow row = insertDataset(connection, kRelationshipClasses, view(definition.name), container);
  const FieldSchema& originKey = requireKeyField(origin, definition.originPrimaryKey);
  // Without a relationship table, the destination itself holds the reference, so its key is the
  // field that the definition calls the origin foreign key. With a table, it is the destination's
  // own primary key.
  const FieldSchema& destinationKey = requireKeyField(
      destination, properties.hasTable() ? definition.destinationPrimaryKey : definition.originForeignKey);
  // Takes the name from the schema, not from the definition, so that it is stored as the table
  // spells it.
  properties.originPrimaryKey = originKey.name;

  if (properties.hasTable()) {
    const TableSchema described = describeRelationshipTable(definition, originKey, destinationKey, properties);
    properties.save(connection, row.id);  // first, because it lets a table take the name
    if (definition.attributeFields) workspace.domains().addFrom(*definition.attributeFields);
    createTable(connection, described);
    // The indexes are made from the table as stored, not from the description it was created with.
    const TableSchema table = loadTable(connection, row.name);
    indexKeyField(connection, table, properties.originForeignKey);
    indexKeyField(connection, table, properties.destinationForeignKey);
  } else {
    requireComparable(originKey, destinationKey);
    // The two destination key names stay unset, because a simple class has only one foreign key.
    properties.originForeignKey = destinationKey.name;
    properties.save(connection, row.id);
  }
  indexKeyField(connection, origin, originKey.name);
  indexKeyField(connection, destination, destinationKey.name);
  for (const TableSchema* end : {&origin, &destination}) indexForAttachments(connection, *end);
  return row;
}

}  // namespace vorn::storage
