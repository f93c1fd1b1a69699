/*
 * Follows a relationship class from rows at one end to rows at the other, either directly by the
 * foreign key or by way of the links in a relationship table. Objects from a client first pass
 * classify or requireEnds, which also refresh row_. currentKeysOf then turns rows into keys, and
 * related, relationshipRows and linksBetween turn keys into searches. The null or non-null table_
 * decides the path throughout. The two end tables are opened on demand and shared by all later
 * calls.
 */
#include "storage/relationships/relation.h"

#include <array>
#include <unordered_map>
#include <unordered_set>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "platform/or_throw.h"
#include "storage/table/table.h"
#include "storage/workspace/schema_guard.h"

namespace vorn::storage {
namespace {

KeySearch searchOfKeys(KeyField target, std::span<const Variant> keys) {
  KeySearch search(std::move(target));
  for (const Variant& key : keys) search.add(key);
  return search;
}

}  // namespace

Relation::Relation(Workspace& workspace, const DatasetRow& row, IRelationshipClass& owner, Table* table)
    : workspace_(workspace),
      owner_(owner),
      table_(table),
      row_(row),
      properties_(RelationshipProperties::load(workspace.connection(), row)) {}
Relation::~Relation() = default;

Connection& Relation::connection() const noexcept { return workspace_.connection(); }

const DatasetRow& Relation::currentRow() {
  auto row = findDataset(connection(), kRelationshipClasses, id());
  if (!row) throw Failure(error::DatasetNotFound, row_.name);
  // The search goes by id, so a class that has been renamed is still found. row_ is replaced only
  // on success, which leaves the last known name for the error above.
  return row_ = *std::move(row);
}

void Relation::requireUnlocked() {
  // This comes first so that a deleted class is reported as DatasetNotFound before its locks are
  // looked at.
  currentRow();
  requireChangeable(workspace_, kRelationshipClasses, id());
}

Table& Relation::end(vornRelRole role) {
  const bool isOrigin = role == vornRelRoleOrigin;
  Ref<Table>& end = isOrigin ? origin_ : destination_;
  if (!end) {
    // Held while the class id is turned into a name and the table is opened by that name, so that
    // both steps see the same state of the database.
    const Statement snapshot = connection().readSnapshot();
    const auto listed = findClass(connection(), isOrigin ? properties_.origin : properties_.destination);
    if (!listed) throw Failure(error::TableNotFound, u"A class of the relationship class " + row_.name);
    end = workspace_.openTable(listed->name);
  }
  // Outside the condition on purpose: a table that was kept from an earlier call needs its schema
  // brought up to date as well.
  end->currentSchema();
  return *end;
}

KeyField Relation::endKey(vornRelRole role) {
  // In a simple class the destination has no key of its own in the relation. It is matched by the
  // foreign key that it holds, so that field serves as its end key.
  const std::u16string& destinationKey = table_ ? properties_.destinationPrimaryKey : properties_.originForeignKey;
  return KeyField(end(role), role == vornRelRoleOrigin ? properties_.originPrimaryKey : destinationKey);
}

KeyField Relation::linkKey(vornRelRole role) {
  // Call this only for a class with a relationship table, since table_ is used here without a
  // check.
  table_->currentSchema();
  return KeyField(*table_,
                  role == vornRelRoleOrigin ? properties_.originForeignKey : properties_.destinationForeignKey);
}

EndRows Relation::classify(std::span<const Ref<IUnknown>> objects) {
  currentRow();
  EndRows found;
  for (const Ref<IUnknown>& object : objects) {
    if (!object) throw Failure(E_INVALIDARG, u"An object is null.");
    found.rows.push_back(queryOrThrow<IRow>(object, E_FAIL));
  }
  found.role = roleOfRows(owner_, objects);
  return found;
}

void Relation::requireEnds(IObject* origin, IObject* destination) {
  if (!origin || !destination) throw Failure(E_INVALIDARG, u"An object is null.");
  currentRow();
  // In a class that is related to itself, a row of the table is reported as an origin whichever
  // end it stands for. Both objects are then expected to be origins, and either order of the two
  // is accepted.
  const bool isRelatedToItself = properties_.origin == properties_.destination;
  if (roleOfRow(owner_, origin) != vornRelRoleOrigin ||
      roleOfRow(owner_, destination) != (isRelatedToItself ? vornRelRoleOrigin : vornRelRoleDestination))
    throw Failure(E_FAIL, u"The objects are not an origin and a destination of " + row_.name + u".");
}

Variant Relation::keyOf(IRow& row, const KeyField& key) {
  Variant value = key.valueIn(row);
  // VT_EMPTY means that the row was fetched without the field. A null key is a different type and
  // is returned as it is.
  return value.vt == VT_EMPTY ? storedKeyOf(row, key) : value;
}

Variant Relation::storedKeyOf(IRow& row, const KeyField& key) {
  const std::vector<Variant> stored = keysOfObjects(key, *idsOfRows(std::array{&row}));
  return stored.empty() ? Variant::null() : stored.front();
}

std::vector<Variant> Relation::currentKeysOf(const EndRows& objects) {
  Table& table = end(objects.role);
  const KeyField key = endKey(objects.role);
  const int oidField = table.schema()->key;
  std::vector<int64_t> ids;  // -1 if the object was fetched without its ObjectID
  std::unordered_map<int64_t, Variant> stored;
  const auto wanted = createOrThrow<IFIDSet>(CLSID_FIDSet);
  // The entry is appended even if get_OID fails, so ids[i] always belongs to objects.rows[i]. Only
  // ids that could be read enter the search.
  for (const Ref<IRow>& row : objects.rows)
    if (succeeded(row->get_OID(&ids.emplace_back(-1)))) check(wanted->Add(ids.back()));
  if (key.index() != oidField && ask(*wanted, &IFIDSet::Count)) {  // an ObjectID does not change
    const auto filter = newFilter(sqlName(table.fieldName(oidField)) + u',' + sqlName(key.name()), {}, wanted.get());
    Ref<ICursor> found;
    check(static_cast<ITable&>(table).Search(filter.get(), VARIANT_TRUE, found.out()));
    for (Ref<IRow> row; fetchRow(*found, row);) stored.emplace(requireObjectId(*row), valueAt(*row, key.index()));
  }
  std::vector<Variant> keys;
  // The stored key wins over the one in the object. If the object with id 5 holds 7 but the table
  // holds 8, the result is 8. An object that the search did not find, or any object if the key is
  // the ObjectID, goes through keyOf instead. An object passed twice gets its key twice.
  for (size_t i = 0; i < ids.size(); ++i) {
    const auto found = stored.find(ids[i]);
    keys.push_back(found == stored.end() ? keyOf(*objects.rows[i], key) : found->second);
  }
  return keys;
}

KeySearch Relation::related(vornRelRole role, std::span<const Variant> keys) {
  if (!table_) return searchOfKeys(endKey(oppositeOf(role)), keys);
  KeySearch search(endKey(oppositeOf(role)));
  const KeyField far = linkKey(oppositeOf(role));
  // The links are read now, but the search for the far rows is only prepared. For origin key 7 and
  // the links (7, 20) and (7, 21), the returned search asks for the destinations with 20 or 21.
  const auto links = searchOfKeys(linkKey(role), keys).open(newFilter(sqlName(far.name())).get(), VARIANT_TRUE);
  for (Ref<IRow> link; fetchRow(*links, link);) search.add(*link, far.index());
  return search;
}

Ref<ICursor> Relation::relationshipRows(const EndRows& objects, std::u16string_view subFields) {
  if (table_ || objects.role == vornRelRoleOrigin) {
    const KeyField foreignKey = table_ ? linkKey(objects.role) : endKey(vornRelRoleDestination);
    return searchOfKeys(foreignKey, currentKeysOf(objects)).open(newFilter(subFields).get());
  }
  // A destination holds a relationship only if its foreign key refers to an origin. A subquery would not find the
  // pending edits of a folder workspace.
  const Statement snapshot = connection().readSnapshot();
  const KeyField originKey = endKey(vornRelRoleOrigin);
  const std::vector<Variant> keys = currentKeysOf(objects);
  const auto origins = searchOfKeys(originKey, keys).open(newFilter(sqlName(originKey.name())).get(), VARIANT_TRUE);
  std::unordered_set<RelationKey, RelationKey::Hash> found;
  // Both sides are converted by originKey, so that a foreign key of another field type can still
  // equal the origin's key.
  for (Ref<IRow> origin; fetchRow(*origins, origin);)
    if (const auto key = originKey.keyOf(*origin, originKey.index())) found.insert(*key);

  std::vector<Ref<IRow>> holders;
  // keys[i] belongs to objects.rows[i]. Of two destinations with foreign keys 7 and 9, only the
  // first is kept if there is an origin 7 but no origin 9.
  for (size_t i = 0; i < keys.size(); ++i)
    if (const auto key = originKey.keyOf(keys[i]); key && found.contains(*key)) holders.push_back(objects.rows[i]);
  const auto filter = newFilter(subFields, {}, idsOfRows(holders).get());
  Ref<ICursor> cursor;
  check(static_cast<ITable&>(end(vornRelRoleDestination)).Search(filter.get(), VARIANT_FALSE, cursor.out()));
  return cursor;
}

Ref<ICursor> Relation::linksBetween(IRow& origin, IRow& destination) {
  KeySearch search(linkKey(vornRelRoleOrigin));
  const KeyField far = linkKey(vornRelRoleDestination);
  const auto filter = newFilter(u"*");
  // The destination's key becomes a condition of the filter and the origin's key goes into the
  // search, so a link must match both. If the destination's key has no form in the link field, the
  // search is opened without any key.
  if (const auto farKey = far.keyOf(currentKeyOf(destination, vornRelRoleDestination))) {
    check(filter->put_WhereClause(BString(far.condition({&*farKey, 1}))));
    search.add(currentKeyOf(origin, vornRelRoleOrigin));
  }
  return search.open(filter.get());
}

Ref<IRow> Relation::objectWithKey(vornRelRole role, const VARIANT& key, std::u16string_view subFields) {
  KeySearch search(endKey(role));
  search.add(key);
  Ref<IRow> object;
  // Only one row is fetched, so further rows with the same key go unnoticed.
  check(search.open(newFilter(subFields).get())->NextRow(object.out()));
  return object;
}

}  // namespace vorn::storage
