/*
 * Builds row objects from the current record of a SQLite statement. The constructor fixes which
 * fields the rows carry and prepares one reader for each. Values are first read into an array of
 * slots that Slots owns, and wrap then passes the array to a new row. make and makeEmpty create a
 * row on each call, while refill keeps one row and overwrites its slots, so a caller must be done
 * with a record before it asks for the next.
 */
#include "storage/row_maker.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "interfaces/geometry.h"
#include "platform/guard.h"

namespace vorn::storage {
namespace {

// The table's own field objects in a collection that says which of them the rows carry.
Ref<IFields> someFields(const TableSchema& table, const std::vector<int>& fields) {
  Ref<IFieldsEdit> some;
  check(create(CLSID_Fields, some));
  const auto count = static_cast<int32_t>(table.fields.size());
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    check(table.fieldObjects->get_Field(i, field.out()));
    check(some->AddField(field.get()));
  }
  int32_t* map = nullptr;
  check(query<IFieldsInfo>(some)->get_FieldMap(&map));
  std::fill_n(map, count, -1);
  // The map goes from table field to slot, with -1 for fields that the rows lack. For fields {0,
  // 3} of a table with five, it becomes {0, -1, -1, 1, -1}.
  for (size_t slot = 0; slot < fields.size(); ++slot) map[fields[slot]] = static_cast<int32_t>(slot);
  return some;
}

std::vector<int> allFields(const TableSchema& table) {
  std::vector<int> fields(table.fields.size());
  std::iota(fields.begin(), fields.end(), 0);
  return fields;
}

}  // namespace

// A row's values until the row has them.
class RowMaker::Slots {
 public:
  // At least one slot is allocated even for a count of 0, so a null result means that memory ran
  // out. The slots are value-initialized at once because the destructor clears each of them,
  // including after a read that failed halfway.
  explicit Slots(size_t count)
      : data_(static_cast<RowValueSlot*>(CoTaskMemAlloc(std::max<size_t>(count, 1) * sizeof(RowValueSlot)))),
        count_(count) {
    if (!data_) throw std::bad_alloc();
    std::fill_n(data_, count, RowValueSlot{});
  }
  Slots(Slots&& other) noexcept : data_(std::exchange(other.data_, nullptr)), count_(other.count_) {}
  ~Slots() {
    if (!data_) return;
    for (size_t i = 0; i < count_; ++i) static_cast<void>(VariantClear(&data_[i].value));
    CoTaskMemFree(data_);
  }
  RowValueSlot* get() const noexcept { return data_; }
  // After this the destructor does nothing, and whoever took the array has to free it.
  RowValueSlot* handOver() noexcept { return std::exchange(data_, nullptr); }

 private:
  RowValueSlot* data_;
  size_t count_;
};

RowMaker::RowMaker(ITable& owner, std::shared_ptr<const TableSchema> table)
    : RowMaker(owner, table, allFields(*table)) {}

RowMaker::RowMaker(ITable& owner, std::shared_ptr<const TableSchema> table, const std::vector<int>& fields,
                   Ref<ISpatialReference> output)
    : owner_(owner), table_(std::move(table)), output_(std::move(output)) {
  // The order counts too: the table's own collection is used only if the fields are exactly 0, 1,
  // 2 and so on.
  fields_ = fields == allFields(*table_) ? table_->fieldObjects : someFields(*table_, fields);
  readers_.reserve(fields.size());
  for (const int field : fields) {
    if (field == table_->shape) shapeSlot_ = static_cast<int>(readers_.size());
    readers_.emplace_back(table_->fields[field].type, table_->reference);
  }
  check(create(CLSID_MemoryStream, buffer_));
}

void RowMaker::read(sqlite3_stmt* values, RowValueSlot* slots) const {
  for (size_t i = 0; i < readers_.size(); ++i) readers_[i].read(values, static_cast<int>(i), slots[i].value);
  if (shapeSlot_ < 0 || !output_) return;
  const VARIANT& shape = slots[shapeSlot_].value;
  // A shape that is null or empty has nothing to project.
  if (shape.vt != VT_UNKNOWN) return;
  check(static_cast<IGeometry*>(shape.punkVal)->Project(output_.get()));
  check(query<IChangeMark>(shape.punkVal)->put_IsModified(VARIANT_FALSE));  // or it would be written back
}

// The row receives its slot array through the memory stream, so the stream must be filled before
// Setup is called. The shape is given as an index in the table, not as a slot, because fields_
// maps one to the other.
void RowMaker::setUp(IRowSetup& row, RowValueSlot* slots) {
  check(buffer_->PutBuffer(slots, static_cast<uint32_t>(readers_.size() * sizeof(RowValueSlot)), 0));
  check(row.Setup(&owner_, table_->key, buffer_.get(), fields_.get()));
  if (table_->shape < 0) return;
  if (const auto feature = query<IFeatureSetup>(&row)) check(feature->SetShapeFieldIndex(table_->shape));
}

Ref<IRow> RowMaker::wrap(Slots slots) {
  Ref<IRowSetup> row;
  check(create(table_->rowClass, row));
  setUp(*row, slots.handOver());  // the row frees them from here on, whatever happens
  return query<IRow>(row);
}

Ref<IRow> RowMaker::make(sqlite3_stmt* values) {
  Slots slots(readers_.size());
  read(values, slots.get());
  return wrap(std::move(slots));
}

Ref<IRow> RowMaker::makeEmpty() { return wrap(Slots(readers_.size())); }

const Ref<IRow>& RowMaker::refill(sqlite3_stmt* values) {
  if (!recycled_) {
    Slots slots(readers_.size());
    read(values, slots.get());
    // The pointer has to be taken before wrap, which empties the Slots object. From then on the
    // array belongs to the recycled row, and recycledSlots_ is valid only as long as that row
    // keeps it.
    recycledSlots_ = slots.get();
    recycled_ = wrap(std::move(slots));
    recycledSetup_ = query<IRowSetup>(recycled_);
    if (shapeSlot_ >= 0) recycledChanges_ = query<IFeatureChangesImpl>(recycled_);
    check(recycledSetup_->put_Recycled(VARIANT_TRUE));
    return recycled_;
  }
  // Values that nobody wrote are filled in place; otherwise the row has to forget what they were.
  const bool wasWritten = std::any_of(recycledSlots_, recycledSlots_ + readers_.size(),
                                      [](const RowValueSlot& slot) { return slot.changed != 0; });
  if (wasWritten) check(recycledSetup_->ClearValues());
  read(values, recycledSlots_);
  if (wasWritten) setUp(*recycledSetup_, recycledSlots_);
  check(recycledSetup_->ClearDeleted());
  // The extent cached for the previous shape must not be taken for that of the new one.
  if (WKSEnvelope none; recycledChanges_) check(recycledChanges_->put_CachedExtent(&none));
  return recycled_;
}

}  // namespace vorn::storage
