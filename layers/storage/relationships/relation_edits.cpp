#include "storage/relationships/relation_edits.h"

#include <vorn/relationship_internals.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relation_key.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "storage/relationships/edited_rows.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Sets a foreign key in memory. Converting a number to the field's type may round it, and so refer to another object.
// An equal value is set too, because the table may no longer hold what the row object does.
void putForeignKey(IRow& row, const KeyField& foreignKey, const Variant& key) {
  const auto wanted = foreignKey.keyOf(key);
  if (!wanted) throw Failure(error::InvalidForeignKey, u"The key of the object is null.");
  const int32_t index = foreignKey.indexIn(row);
  check(row.put_Value(index, &key));
  if (foreignKey.keyOf(row, index) != wanted) throw Failure(error::InvalidForeignKey, foreignKey.name());
}

// Whether the next Store of the row would write this field.
bool isPending(IRow& row, int32_t index) {
  uint32_t state = 0;
  if (const auto status = query<IRowStatusImpl>(&row)) check(status->get_FieldChangeState(index, &state));
  return state != 0;
}

// Keeps a later Store of the row from writing the foreign key, which would undo a link made through another object.
void markUnchanged(IRow& row, int32_t index) noexcept {
  if (const auto status = query<IRowStatusImpl>(&row)) static_cast<void>(status->put_FieldChangeState(index, 0));
  if (const auto changes = query<IRowChangesImpl>(&row))
    static_cast<void>(changes->put_ValueChanged(index, VARIANT_FALSE));
}

Ref<IRelationship> directRelationship(Relation& relation, IObject& origin, IObject& destination) {
  Ref<IDirectRelationshipImpl> relationship;
  check(create(CLSID_SimpleDirectRelationship, relationship));
  check(relationship->Init(&relation.owner(), &origin, &destination));
  return queryOrThrow<IRelationship>(relationship);
}

// No deletion would remove the relationship of an object that is gone already. A new object may be stored later.
void requireExisting(Relation& relation, vornRelRole role, IObject& object) {
  if (const auto row = query<IRowImpl>(&object); row && ask(*row, &IRowImpl::get_IsNew)) return;
  const Table& table = relation.end(role);
  const int64_t id = requireObjectId(object);
  if (relation.workspace().isEditingTables())
    return table.requireRow(!EditedRows(relation.workspace()).existing(*table.schema(), {&id, 1}).empty(), id);
  table.requireRow(hasStoredRow(relation.connection(), *table.schema(), id), id);
}

Ref<IRelationship> insertLink(Relation& relation, IObject& origin, IObject& destination) {
  Table& table = *relation.table();
  Ref<IRow> link;
  check(table.CreateRow(link.out()));
  const Table::Schema schema = table.schema();
  for (int32_t index = 0; index < std::ssize(schema->fields); ++index)
    if (const FieldSchema& field = schema->fields[index]; field.editable && !field.defaultValue.isNull())
      check(link->put_Value(index, &field.defaultValue));
  for (const auto& [role, object] : {std::pair{vornRelRoleOrigin, &origin}, {vornRelRoleDestination, &destination}})
    putForeignKey(*link, relation.linkKey(role), relation.currentKeyOf(*object, role));
  check(link->Store());
  return queryOrThrow<IRelationship>(link);
}

// Returns the stored foreign key of the destination if it refers to the origin. The object's own may be outdated.
std::optional<RelationKey> keyBetween(Relation& relation, IObject& origin, IObject& destination) {
  const KeyField foreignKey = relation.endKey(vornRelRoleDestination);
  const auto held = foreignKey.keyOf(relation.storedKeyOf(destination, foreignKey));
  return held == foreignKey.keyOf(relation.currentKeyOf(origin, vornRelRoleOrigin)) ? held : std::nullopt;
}

std::vector<Ref<IRow>> remainingRows(ICursor& cursor) {
  std::vector<Ref<IRow>> rows;
  for (Ref<IRow> row; fetchRow(cursor, row);) rows.push_back(std::move(row));
  return rows;
}

// Removes the relationships that these rows hold, with one statement. It skips the stored rows that fail `condition`.
void unlinkRows(Relation& relation, std::span<const Ref<IRow>> rows, std::u16string_view condition = {}) {
  if (rows.empty()) return;
  const auto filter = newFilterForChange(u"*", condition, idsOfRows(rows).get());
  if (relation.table()) return check(relation.table()->DeleteSearchedRows(filter.get()));

  const KeyField foreignKey = relation.endKey(vornRelRoleDestination);
  const Variant null = Variant::null();
  const Ref<IRowBuffer> buffer = ask(foreignKey.table(), &ITable::CreateRowBuffer);
  check(buffer->put_Value(foreignKey.index(), &null));
  std::vector<int32_t> indexes;
  for (const Ref<IRow>& row : rows) indexes.push_back(foreignKey.indexIn(*row));
  check(foreignKey.table().UpdateSearchedRows(filter.get(), buffer.get()));
  // The caller's own objects must not keep the old key. A failure here would not bring the relationships back.
  for (size_t i = 0; i < rows.size(); ++i) {
    Variant held;
    if (failed(rows[i]->get_Value(indexes[i], held.out())) || !held.isNull())
      static_cast<void>(rows[i]->put_Value(indexes[i], &null));
    markUnchanged(*rows[i], indexes[i]);
  }
}

}  // namespace

Ref<IRelationship> createRelationship(Relation& relation, IObject& origin, IObject& destination) {
  Connection::Change change(relation.connection());  // keeps other processes from deleting the objects meanwhile
  requireExisting(relation, vornRelRoleOrigin, origin);
  if (relation.table()) {
    requireExisting(relation, vornRelRoleDestination, destination);
    Ref<IRelationship> link = insertLink(relation, origin, destination);
    change.commit();
    return link;
  }

  const KeyField foreignKey = relation.endKey(vornRelRoleDestination);
  const int32_t index = foreignKey.indexIn(destination);
  const Variant before = foreignKey.valueIn(destination);
  const bool wasPending = isPending(destination, index);
  Ref<IRelationship> relationship = directRelationship(relation, origin, destination);
  check(queryOrThrow<ISimpleRelationshipChangesImpl>(relationship)
            ->put_ChangeValue(relation.storedKeyOf(destination, foreignKey)));
  try {
    putForeignKey(destination, foreignKey, relation.currentKeyOf(origin, vornRelRoleOrigin));
    check(destination.Store());
    change.commit();
  } catch (...) {
    if (const Variant now = foreignKey.valueIn(destination); foreignKey.keyOf(now) != foreignKey.keyOf(before))
      static_cast<void>(destination.put_Value(index, &before));
    if (!wasPending) markUnchanged(destination, index);
    throw;
  }
  return relationship;
}

Ref<IRelationship> findRelationship(Relation& relation, IObject& origin, IObject& destination) {
  if (!relation.table())
    return keyBetween(relation, origin, destination) ? directRelationship(relation, origin, destination) : nullptr;
  Ref<IRow> link;
  return fetchRow(*relation.linksBetween(origin, destination), link) ? queryOrThrow<IRelationship>(link) : nullptr;
}

bool deleteRelationship(Relation& relation, IObject& origin, IObject& destination) {
  if (relation.table()) {
    const std::vector<Ref<IRow>> links = remainingRows(*relation.linksBetween(origin, destination));
    unlinkRows(relation, links);
    return !links.empty();
  }
  const auto key = keyBetween(relation, origin, destination);
  if (!key) return false;
  // The condition spares a link that another process has made since the key was read.
  const Ref<IRow> rows[] = {&destination};
  unlinkRows(relation, rows, relation.endKey(vornRelRoleDestination).condition({&*key, 1}));
  return true;
}

void deleteRelationships(Relation& relation, const EndRows& objects) {
  if (relation.table() || objects.role == vornRelRoleOrigin) {
    const Table& holder = relation.table() ? *relation.table() : relation.end(vornRelRoleDestination);
    const std::u16string idField = sqlName(holder.fieldName(holder.schema()->key));
    return unlinkRows(relation, remainingRows(*relation.relationshipRows(objects, idField)));
  }
  unlinkRows(relation, objects.rows, sqlName(relation.properties().originForeignKey) + u" IS NOT NULL");
}

}  // namespace vorn::storage
