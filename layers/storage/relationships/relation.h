// The state of an open relationship class, and the searches that follow it from one end to the other.
//
//   simple         origin.OriginPrimaryKey = destination.OriginForeignKey
//   with a table   origin.OriginPrimaryKey = table.OriginForeignKey
//                  table.DestForeignKey = destination.DestPrimaryKey
//
// A role is origin or destination. All functions throw Failure.
#pragma once

#include <span>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/id_sets.h>

#include "core/relationships/key_search.h"
#include "storage/relationships/relationship_properties.h"
#include "storage/table/table_row_write.h"

namespace vorn::storage {

class Table;
class Workspace;

// Rows that stand at the same end of a relation.
struct EndRows {
  vornRelRole role = vornRelRoleOrigin;
  std::vector<Ref<IRow>> rows;
};

class Relation {
 public:
  // `owner` is the object that this is the state of. `table` is the same object, or null if the class is simple.
  Relation(Workspace& workspace, const DatasetRow& row, IRelationshipClass& owner, Table* table);
  ~Relation();

  int32_t id() const noexcept { return row_.id; }
  const RelationshipProperties& properties() const noexcept { return properties_; }
  IRelationshipClass& owner() const noexcept { return owner_; }
  Workspace& workspace() const noexcept { return workspace_; }
  Connection& connection() const noexcept;
  // The relationship table; null if the class is simple.
  Table* table() const noexcept { return table_; }

  bool isDeleted() const { return !findDataset(connection(), kRelationshipClasses, id()); }
  // Reads the row again. Throws DatasetNotFound if the class has been deleted.
  const DatasetRow& currentRow();
  // Throws DatasetNotFound, or LockRefused if another client has locked the schema of the class or of one of its ends.
  void requireUnlocked();

  // Returns the class at one end, with its current schema. Call currentRow first.
  Table& end(vornRelRole role);
  // The key field of the class at one end.
  KeyField endKey(vornRelRole role);
  // The field of the relationship table that refers to one end.
  KeyField linkKey(vornRelRole role);

  // Both check the objects that a client has passed, and call currentRow. They throw E_INVALIDARG for null, and E_FAIL
  // for an object of the wrong class.
  EndRows classify(std::span<const Ref<IUnknown>> objects);
  void requireEnds(IObject* origin, IObject* destination);

  // Returns the key that a row object holds. It is read from the table if the row was fetched without it.
  Variant keyOf(IRow& row, const KeyField& key);
  // Returns the key that the table holds for a row, whatever the object holds. It is null if the row is not stored.
  Variant storedKeyOf(IRow& row, const KeyField& key);
  // Both return the keys by which objects at one end are related. These are the stored ones, because an undo or another
  // client may have changed them since the objects were read. Only an object that is not stored is asked for its own.
  Variant currentKeyOf(IRow& row, vornRelRole role) { return currentKeysOf({role, {Ref<IRow>(&row)}}).front(); }
  std::vector<Variant> currentKeysOf(const EndRows& objects);  // in the order of the objects

  // Returns the search for the rows of the other end that are related to the objects with these keys.
  KeySearch related(vornRelRole role, std::span<const Variant> keys);
  // Searches the rows that hold the relationships of the objects: rows of the relationship table, or in a simple class
  // those of the destination. `subFields` is as in a filter.
  Ref<ICursor> relationshipRows(const EndRows& objects, std::u16string_view subFields = u"*");
  // Searches the rows of the relationship table that link these two objects.
  Ref<ICursor> linksBetween(IRow& origin, IRow& destination);
  // Returns the first object at one end that has this key, or null.
  Ref<IRow> objectWithKey(vornRelRole role, const VARIANT& key, std::u16string_view subFields = u"*");

 private:
  Workspace& workspace_;
  IRelationshipClass& owner_;
  Table* const table_;
  DatasetRow row_;  // as it was last read
  const RelationshipProperties properties_;
  // Opened on first use and then kept, because opening a table reads its whole schema. This forms no cycle as long as
  // tables own no relationship classes; a relationship table is never an end.
  Ref<Table> origin_, destination_;
};

// Returns the ObjectIDs of a range of pointers to rows.
Ref<IFIDSet> idsOfRows(const auto& rows) {
  Ref<IFIDSet> ids;
  check(create(CLSID_FIDSet, ids));
  for (const auto& row : rows) check(ids->Add(requireObjectId(*row)));
  return ids;
}

}  // namespace vorn::storage
