/*
 * Presents a table's SQLite indexes as the index objects that clients know. Indexes are created
 * under a name with the class id in front, and listing them takes this prefix off again. Indexes
 * that were made with plain SQL have no prefix and are listed and deleted as well. The spatial
 * index is not looked up in SQLite: a table with a shape field simply gets an entry for it, and
 * requests to add or delete it are refused.
 */
#include "storage/schema/indexes.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn::storage {
namespace {

// SQLite needs index names that are unique in the file, while clients' names are unique only within a table. The
// stored name is therefore prefixed with the class id.
std::string prefixOf(const TableSchema& table) { return table.id < 0 ? "" : fmt::format("{}:", table.id); }
// For the class 12, the index "ByName" is stored as "12:ByName". A table with a negative id has no
// prefix, so the name stays as it is.
std::u16string storedName(const TableSchema& table, std::u16string_view name) {
  return toUtf16(prefixOf(table)).append(name);
}

std::u16string nameOf(IIndex& index) {
  const BString name = ask(index, &IIndex::get_Name);
  // SQLite reads a statement up to the first null character, so a name that contains one would cut
  // the CREATE INDEX short.
  if (name.empty() || name.view().find(u'\0') != std::u16string_view::npos) throw Failure(error::InvalidName);
  return name.str();
}

// Returns the positions of the index's fields in the table.
std::vector<int> fieldsOf(IIndex& index, const TableSchema& table) {
  Ref<IFields> fields;
  check(index.get_Fields(fields.out()));
  int32_t count = 0;
  if (fields) check(fields->get_FieldCount(&count));
  if (!count) throw Failure(error::FieldError, u"An index needs a field.");
  std::vector<int> positions;
  for (int32_t i = 0; i < count; ++i) {
    const BString name = ask(*fieldAt(*fields, i), &IField::get_Name);
    // The positions keep the order of the index's fields, which becomes the order of its columns.
    positions.push_back(table.find(name.view()));
    if (positions.back() < 0) throw Failure(error::FieldNotFound, name.str());
  }
  return positions;
}

constexpr char16_t kShapeIndex[] = u"Shape";

}  // namespace

std::vector<IndexSchema> loadIndexes(Connection& connection, const TableSchema& table) {
  std::vector<IndexSchema> indexes;
  if (table.shape >= 0) indexes.push_back({.name = kShapeIndex, .fields = {table.shape}});

  const std::string prefix = prefixOf(table);
  // Origin 'c' means made by CREATE INDEX, which leaves out the indexes behind UNIQUE and PRIMARY
  // KEY constraints. A partial unique index does not make values unique in the whole table, so it
  // is listed as not unique.
  Statement found = connection.prepare(
      "SELECT name, \"unique\" AND NOT partial FROM pragma_index_list(?) WHERE origin = 'c' ORDER BY seq DESC",
      table.name);
  while (found.step()) {
    std::string_view name = found.characters(0);
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
    IndexSchema index{.name = toUtf16(name), .fields = {}, .isUnique = found.integer(1) != 0};
    // The xinfo variant also tells the direction of a column. It lists columns that are not part
    // of the key too, such as the rowid, and WHERE key drops them.
    Statement columns = connection.prepare("SELECT name, \"desc\" FROM pragma_index_xinfo(?) WHERE key ORDER BY seqno",
                                           found.characters(0));
    while (columns.step()) {
      index.fields.push_back(table.find(columns.text(0)));
      // IndexSchema has one direction for the whole index, so a single descending column is
      // enough: (A, B DESC) is listed as not ascending.
      index.isAscending &= !columns.integer(1);
    }
    // Skips indexes on expressions, which SQL can create but IIndex cannot describe.
    if (std::ranges::find(index.fields, -1) == index.fields.end()) indexes.push_back(std::move(index));
  }
  return indexes;
}

Ref<IIndexes> indexObjects(const std::vector<IndexSchema>& indexes, const TableSchema& table) {
  Ref<IIndexesEdit> objects;
  check(create(CLSID_Indexes, objects));
  for (const IndexSchema& index : indexes) {
    Ref<IFieldsEdit> fields;
    check(create(CLSID_Fields, fields));
    // These are the table's own field objects, so table.fieldObjects must be filled before this is
    // called.
    for (const int position : index.fields) check(fields->AddField(fieldAt(*table.fieldObjects, position).get()));
    Ref<IIndexEdit> object;
    check(create(CLSID_Index, object));
    check(object->put_Name(BString(index.name)));
    check(object->putref_Fields(fields.get()));
    check(object->put_IsUnique(flag(index.isUnique)));
    check(object->put_IsAscending(flag(index.isAscending)));
    check(objects->AddIndex(object.get()));
  }
  return objects;
}

void addIndex(Connection& connection, const TableSchema& table, IIndex& index) {
  const std::u16string name = nameOf(index);
  std::string columns;
  VARIANT_BOOL unique = VARIANT_FALSE, ascending = VARIANT_TRUE;
  check(index.get_IsUnique(&unique));
  check(index.get_IsAscending(&ascending));
  for (const int position : fieldsOf(index, table)) {
    if (position == table.shape) throw Failure(error::NotSupported, u"The shape field already has a spatial index.");
    // The direction applies to the whole index, so a descending one on A and B gets DESC after
    // both.
    addToSqlList(columns, table.fields[position].sqlName + (ascending ? "" : " DESC"));
  }
  // The client's object has been read and checked by now, so a bad request fails before a Change
  // is opened.
  Connection::Change change(connection);
  connection.run(fmt::format("CREATE {}INDEX {} ON {} ({})", unique ? "UNIQUE " : "",
                             quotedName(storedName(table, name)), table.sqlName, columns));
  change.commit();
}

// An index serves lookups of a field if the field is its first column: one on (A, B) helps to find
// A, but not B. Partial indexes do not count, because they lack some rows. Indexes behind
// constraints do count here, unlike in loadIndexes().
void indexKeyField(Connection& connection, const TableSchema& table, std::u16string_view field) {
  const auto isIndexed = [&] {
    return connection
        .prepare(
            "SELECT 1 FROM pragma_index_list(?) AS list, pragma_index_info(list.name) AS info "
            "WHERE NOT list.partial AND info.seqno = 0 AND info.name = ? COLLATE NOCASE",
            table.name, field)
        .number();
  };
  if (table.find(field) == table.key || isIndexed()) return;
  // For the class 12 and the field OWNER, the name is "12:GDB_Key_OWNER".
  connection.run(fmt::format("CREATE INDEX {} ON {} ({})", quotedName(storedName(table, u"GDB_Key_").append(field)),
                             table.sqlName, quotedName(field)));
}

void deleteIndex(Connection& connection, const TableSchema& table, IIndex& index) {
  const std::u16string name = nameOf(index);
  if (table.shape >= 0 && FoldCaseEqual()(name, kShapeIndex))
    throw Failure(error::NotSupported, u"The spatial index cannot be deleted.");
  Connection::Change change(connection);
  const std::u16string own = storedName(table, name);  // an index that was created with SQL has no prefix
  // Searches this table's indexes for both forms of the name. If "12:ByName" and "ByName" both
  // exist, the sorting puts the one with the prefix first, and that one is deleted.
  Statement found = connection.prepare(
      "SELECT name FROM pragma_index_list(?1) WHERE origin = 'c' AND name COLLATE NOCASE IN (?2, ?3) "
      "ORDER BY name = ?2 COLLATE NOCASE DESC",
      table.name, own, name);
  if (!found.step()) throw Failure(E_INVALIDARG, u"The table has no index " + name + u".");
  // Takes the name as it is stored, and copies it before the reset ends the row that it is read
  // from.
  const std::string stored = quotedName(found.text(0));
  found.reset();  // SQLite drops no index while a statement is running
  connection.run("DROP INDEX " + stored);
  change.commit();
}

}  // namespace vorn::storage
