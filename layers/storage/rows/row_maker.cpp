/*
 * Turns the current record of a SQLite statement into row objects for a chosen set of fields. The
 * constructor settles the row layout, one reader per field, and the positions of the shape and the
 * ObjectID. Both make and refill go through read, which fills the slots, notes the checksum of the
 * stored shape and projects the shape if asked. The row factory then takes over the slots; refill
 * remembers where they are and writes later records into the same array.
 */
#include "storage/rows/row_maker.h"

#include <sqlite3.h>

#include <algorithm>
#include <numeric>
#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/schema/fetched_fields.h"
#include "core/tables/cursor_base.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "platform/values/variant.h"

namespace vorn::storage {
namespace {

std::vector<int> allFields(const TableSchema& table) {
  std::vector<int> fields(table.fields.size());
  std::iota(fields.begin(), fields.end(), 0);
  return fields;
}

// Compares with allFields without creating it.
bool areAllFields(const TableSchema& table, const std::vector<int>& fields) {
  // The predicate counts along while the fields are visited in order, so {0, 1, 2} matches a table
  // of three fields and {0, 2, 1} does not.
  int next = 0;
  return fields.size() == table.fields.size() &&
         std::ranges::all_of(fields, [&](int field) { return field == next++; });
}

Ref<IFields> fieldObjectsOf(const TableSchema& table, const std::vector<int>& fields) {
  if (areAllFields(table, fields)) return table.fieldObjects;
  std::optional<FieldSelection>& last = table.lastSelection.value;
  // Only the selection that the table remembers shares its field objects between makers. Any other
  // selection gets a collection of its own, and the remembered one stays as it is.
  if (!last || last->fields != fields) return withFetchedFields(*table.fieldObjects, fields);
  if (!last->fieldObjects) last->fieldObjects = withFetchedFields(*table.fieldObjects, fields);
  return last->fieldObjects;
}

RowLayout layoutOfRows(const TableSchema& table, const std::vector<int>& fields) {
  return {.rowClass = table.rowClass,
          .fields = fieldObjectsOf(table, fields),
          .oidField = table.key,
          .shapeField = table.shape};
}

}  // namespace

RowMaker::RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table)
    : RowMaker(owner, table, allFields(*table)) {}

RowMaker::RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table, const std::vector<int>& fields,
                   Ref<ISpatialReference> output, std::optional<int16_t> timeOffset)
    : factory_(owner, layoutOfRows(*table, fields)), output_(std::move(output)) {
  // If the key is not among the fields, the search ends at fields.size(). For fields {2, 5} and
  // key 0 this gives column 2, the first one after the fields.
  idColumn_ = static_cast<int>(std::ranges::find(fields, table->key) - fields.begin());
  readers_.reserve(fields.size());
  for (const int field : fields) {
    if (field == table->shape) shapeSlot_ = static_cast<int>(readers_.size());
    const FieldSchema& schema = table->fields[field];
    // A field with a geometry definition brings its own spatial reference; the others use the
    // table's.
    readers_.emplace_back(schema.type, schema.geometryDef ? schema.reference : table->reference, timeOffset);
  }
}

void RowMaker::read(sqlite3_stmt* values, int64_t id, std::span<RowValueSlot> slots) const {
  try {
    for (int column = 0; const ValueReader& reader : readers_) {
      // This can hold only if the rows carry the ObjectID, since otherwise idColumn_ lies past the
      // last reader.
      if (column == idColumn_ && id)
        putObjectId(id, slots[column].value);
      else
        reader.read(values, column, slots[column].value);
      ++column;
    }
  } catch (Failure& failure) {
    // The id is fetched only to name the row in the message, and only if the statement has that
    // column. An id of 7 turns the message into "Row 7: ..."; other kinds of failure pass
    // unchanged.
    if (!id && idColumn_ < sqlite3_column_count(values)) id = sqlite3_column_int64(values, idColumn_);
    if (id && failure.result == error::ValueTypeMismatch)
      failure.message = u"Row " + toUtf16(std::to_string(id)) + u": " + failure.message;
    throw;
  }
  if (shapeSlot_ < 0) return;
  sqlite3_value* const stored = sqlite3_column_value(values, shapeSlot_);
  const void* const bytes = sqlite3_value_blob(stored);
  // The checksum is taken from the stored bytes, before any projection, so it describes the shape
  // in the table and not the one that the row shows.
  slots[shapeSlot_].checksum = checksumOf(bytes, sqlite3_value_bytes(stored));
  if (!output_) return;
  const auto shape = objectIn<IGeometry>(slots[shapeSlot_].value);
  if (!shape) return;
  if (const HRESULT result = shape->Project(output_.get()); failed(result)) {
    const bool hasId = idColumn_ < sqlite3_column_count(values);
    throwProjectionFailure(result, *shape, *output_,
                           hasId ? std::optional<int64_t>(sqlite3_column_int64(values, idColumn_)) : std::nullopt);
  }
  check(query<IChangeMark>(shape)->put_IsModified(VARIANT_FALSE));  // projecting is not an edit
}

Ref<IRow> RowMaker::make(sqlite3_stmt* values, int64_t id) {
  RowSlots slots(readers_.size());
  read(values, id, slots.get());
  return factory_.make(std::move(slots));
}

const Ref<IRow>& RowMaker::refill(sqlite3_stmt* values, int64_t id) {
  if (!recycled_) {
    RowSlots slots(readers_.size());
    read(values, id, slots.get());
    // This must come before the factory takes the slots, because the row owns them afterwards.
    recycledSlots_ = slots.get();
    recycled_ = factory_.make(std::move(slots));
    recycledSetup_ = query<IRowSetup>(recycled_);
    recycledHeld_ = query<IHeldRow>(recycled_);
    check(recycledSetup_->put_Recycled(VARIANT_TRUE));
    return recycled_;
  }
  // The strings and objects in the slots are reused, unless the row is a host's.
  check(recycledHeld_ ? recycledHeld_->StartNextRecord() : recycledSetup_->ClearValues());
  read(values, id, recycledSlots_);
  // A host's row had its values cleared above, so it is given its slots again and loses its
  // deleted mark. A held row needs only StartNextRecord.
  if (!recycledHeld_) {
    factory_.setUp(*recycledSetup_, recycledSlots_);
    check(recycledSetup_->ClearDeleted());
  }
  return recycled_;
}

}  // namespace vorn::storage
