/*
 * Keeps rows in memory in order of insertion and gives them their fields, ObjectIDs and deletion.
 * Setting the fields comes first, because it builds the factory that makes every row. An added
 * buffer is copied into a new row, which append numbers and stores. A copy made for a client
 * carries its original in a hidden slot, so deleting the copy reaches the stored row. The table
 * and its rows refer to each other, and Counter breaks that cycle when no other reference is left.
 */
#include "records/memory_table/mem_table.h"

#include <algorithm>
#include <unordered_map>

#include <vorn/collections.h>

#include "core/errors.h"
#include "core/schema/required_fields.h"
#include "core/schema/shape_measures.h"
#include "framework/classes/uid_of.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/elements.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"
#include "records/memory_table/mem_search_cursor.h"
#include "resources/texts.h"

namespace vorn {
namespace {

// Returns the index of the new field, or -1 for an empty name.
int32_t addMeasureField(IFields& fields, std::u16string_view name) {
  if (name.empty()) return -1;
  const auto field = newField(name, vornFieldTypeDouble);
  check(field->put_IsNullable(VARIANT_FALSE));
  check(field->put_Required(VARIANT_TRUE));
  check(query<IFieldsEdit>(&fields)->AddField(field.get()));
  return fieldIndexOf(fields, name);
}

// Returns the row that MemTableSchema::copyOf has copied, or else the row itself.
Ref<IRow> originalOf(const Ref<IRow>& row) {
  const auto own = query<IRowSetup>(row);
  const std::span<const RowValueSlot> slots = own ? SlotAccess().of(*own) : std::span<const RowValueSlot>();
  // Only a copy has an IRow in its last slot. A row of another implementation has no slots to look
  // at and is returned as it is.
  const auto original = slots.empty() ? nullptr : objectIn<IRow>(slots.back().value);
  return original ? original : row;
}

Guid rowClassFor(const FieldRoles& roles) { return roles.shape == -1 ? CLSID_Row : CLSID_Feature; }

}  // namespace

// --- Fields --------------------------------------------------------------------------------------

void MemTableSchema::setFields(IFields* fields) {
  // Everything is cleared first. If a later step throws, factory_ stays empty and newRow refuses
  // to make rows.
  factory_.reset();
  roles_ = {};
  shapeType_ = vornGeometryAny;
  reference_ = nullptr;
  areaField_ = lengthField_ = -1;
  fields_ = fields;
  if (!fields) return;
  if (const int32_t shape = FieldRoles(*fields).shape; shape != -1) describeShapes(*fields, shape);
  // The roles are looked up again because describeShapes can remove and add fields. If a field
  // ahead of the shape goes, a shape at index 3 moves to 2. The factory takes these final indexes,
  // so it is built last.
  roles_ = FieldRoles(*fields);
  factory_.emplace(*this, RowLayout{rowClassFor(roles_), fields_, roles_.oid, roles_.shape});
}

void MemTableSchema::describeShapes(IFields& fields, int32_t shapeField) {
  const Ref<IField> field = fieldAt(fields, shapeField);
  const auto definition = ask(*field, &IField::get_GeometryDef);
  if (!definition) {  // the table is still usable for rows without shapes
    static_cast<void>(refuse<ITable>(error::NoGeometryDef));
    return;
  }
  shapeType_ = ask(*definition, &IGeometryDef::get_GeometryType);
  reference_ = referenceIn(*definition);
  // A collection that cannot be edited gets no measure fields, and both of their indexes stay -1.
  if (!query<IFieldsEdit>(&fields)) return;
  const BString name = ask(*field, &IField::get_Name);
  check(MerivalUtil::DropGeometryAttributes(&fields, name.view()));
  const auto measures = measureFieldNames(name.view(), shapeType_);
  // The area field goes to the end of the collection, so the length index found here stays valid.
  lengthField_ = addMeasureField(fields, measures.length);
  areaField_ = addMeasureField(fields, measures.area);
}

HRESULT MemTableSchema::get_OIDFieldName(BSTR* name) noexcept {
  return produce(name, [&] {
    // This also covers a table without fields, so fields_ is not null below.
    if (roles_.oid == -1) throw Failure(E_FAIL);
    return ask(*fieldAt(*fields_, roles_.oid), &IField::get_Name);
  });
}

HRESULT MemTableSchema::get_CLSID(IUID** clsid) noexcept {
  return produce(clsid, [&] { return uidOf(fields_ ? rowClassFor(roles_) : Guid{}); });
}

HRESULT MemTableSchema::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return produce<ITable>(buffer, [&] { return newRow(); });
}

Ref<IRow> MemTableSchema::newRow() {
  if (!factory_) throw Failure(E_FAIL, u"The table has no fields.");
  return factory_->make(RowSlots(ask(*fields_, &IFields::get_FieldCount)));
}

Ref<IRow> MemTableSchema::copyOf(const Ref<IRow>& row) {
  const std::span<const RowValueSlot> values = slots_.of(*queryOrThrow<IRowSetup>(row));
  // One slot more than the values: a row with 5 values gets a copy with 6 slots, and the last one
  // holds the original and keeps it alive.
  RowSlots copies(values.size() + 1);
  for (size_t i = 0; i < values.size(); ++i) copies.get()[i].value = ownCopy(values[i].value).detach();
  copies.get().back().value = Variant(row).detach();  // for originalOf; no field has this slot
  return factory_->make(std::move(copies));
}

// --- Rows ----------------------------------------------------------------------------------------

MemTableSchema& MemTableRows::schema() noexcept { return static_cast<MemTable&>(*this); }

HRESULT MemTableRows::SetFields(IFields* fields) noexcept {
  // The copy plan was made for the old fields. The next addCopy makes a new one.
  copying_.reset();
  return guard([&] { schema().setFields(fields); });
}

// The recycling argument is ignored, because the cursor hands out the stored row objects
// themselves.
HRESULT MemTableRows::Search(VARIANT_BOOL, ICursor** cursor) noexcept {
  return produce(cursor, [&] {
    const auto opened = make<MemSearchCursor, IMemCursorImpl>();
    check(opened->Init(this, flag(schema().roles().shape != -1)));
    return query<ICursor>(opened);
  });
}

HRESULT MemTableRows::GetRow(int64_t index, IRow** row) noexcept {
  RETURN_IF_FAILED(clearOut(row));
  return index >= 0 && index < std::ssize(rows_) ? answer(row, rows_[index]) : E_FAIL;
}

HRESULT MemTableRows::addCopy(IRowBuffer* buffer, RowId id, int64_t* oid) noexcept {
  if (!buffer) return E_POINTER;
  return guard([&] {
    // Throws if the table has no fields, so the dereference on the next line is valid.
    Ref<IRow> row = schema().newRow();
    IFields& fields = *schema().fields();
    requireSameFieldCount(*buffer, fields);
    if (!copying_) {
      FieldMap map;
      // The plan maps each field to itself, which is why the field counts had to match above.
      check(FdaCoreUtil::SetupIdentityFieldMap(&fields, map));
      copying_.emplace(fields, map);
    }
    copying_->copy(*buffer, *row);
    const int64_t added = append(std::move(row), id);
    if (oid) *oid = added;
  });
}

// The shape needs no attention here: a feature projects its shape to the table's reference when the shape is set.
int64_t MemTableRows::append(Ref<IRow> row, RowId id) {
  int64_t oid = -1;
  if (schema().roles().oid != -1) {
    if (id == RowId::New) {
      // Checked before the addition below, which would overflow.
      if (lastId_ == INT64_MAX) throw Failure(E_FAIL, u"There are no ObjectIDs left.");
      check(query<IRowBufferImpl>(row)->PutOID64(lastId_ + 1));
    }
    oid = ask(*row, &IRow::get_OID);
    // The row keeps this ObjectID when somebody inserts it into another table; see INewRowIds.
    if (const auto status = query<IRowStatusImpl>(row)) check(status->put_FieldChangeState(schema().roles().oid, 0));
  }
  // Runs after the ObjectID is set and before the change marks are cleared, so what the
  // transformers alter does not count as an edit of the new row.
  transformers_.apply(row.get());
  if (const auto changes = query<IRowChangesImpl>(row)) check(changes->put_AllChanged(VARIANT_FALSE));
  rows_.push_back(std::move(row));
  // Advances only once the row is stored, so a failed add uses up no ObjectID. With lastId_ at 7,
  // a new row gets 8. A kept row with 12 raises it to 12, and one with 3 leaves it there.
  lastId_ = std::max(lastId_, oid);
  return oid;
}

// Rows are taken out of rows_ before they are released, here and in deleteRows, because the counter reads its size.
HRESULT MemTableRows::Clear() noexcept {
  // lastId_ is not reset, so rows added later do not reuse the ObjectIDs of the cleared ones.
  const auto released = std::exchange(rows_, {});
  return S_OK;
}

void MemTableRows::deleteFromSuccessor(ISet& rows) {
  Ref<ISet> moved;
  check(create(CLSID_Set, moved));
  for (const Ref<IUnknown>& element : elementsOf(rows)) {
    const Ref<IRow> row = originalOf(queryOrThrow<IRow>(element, E_INVALIDARG));
    // Rows of other tables are skipped. Both sides are compared as IUnknown, since the pointers of
    // other interfaces to one object can differ.
    if (query<IUnknown>(ask(*row, &IRow::get_Table)) != query<IUnknown>(this)) continue;
    if (!successor_) throw Failure(error::RowNotFound, u"The record set has replaced its rows.");
    if (ask(*queryOrThrow<IRowSetup>(row), &IRowSetup::get_IsDeleted)) throw Failure(error::RowNotFound);
    Ref<IRow> stored;
    check(successor_->GetRow(ask(*row, &IRow::get_OID), stored.out()));
    // The stored rows are collected first and deleted in one call at the end, so a row that is not
    // found throws before anything is deleted.
    check(moved->Add(stored.get()));
  }
  if (successor_) check(queryOrThrow<ITableWrite>(successor_)->DeleteSet(moved.get()));
}

// An element that is not a row ends the list. The rows before it are still deleted.
void MemTableRows::deleteRows(ISet& rows) {
  if (isReplaced_) return deleteFromSuccessor(rows);
  std::unordered_map<IUnknown*, bool> doomed;  // the set keeps them alive; true if it holds a copy
  bool onlyRows = true, isMissing = false;
  check(rows.Reset());
  for (Ref<IUnknown> element; onlyRows && fetched(rows.Next(element.out())) && element;) {
    const auto row = query<IRow>(element);
    onlyRows = row != nullptr;
    if (!row) continue;
    const Ref<IRow> original = originalOf(row);
    // The original of this copy was already deleted through a copy. It is reported at the end, and
    // the other rows are still deleted.
    if (original != row && ask(*queryOrThrow<IRowSetup>(original), &IRowSetup::get_IsDeleted)) {
      isMissing = true;
      continue;
    }
    // If the set holds both a row and its copy, the entry becomes true in whichever order they
    // come. Only such rows are marked as deleted below, which is how a later attempt through a
    // copy is recognized.
    doomed[query<IUnknown>(original).get()] |= original != row;
  }
  std::vector<Ref<IRow>> others;
  for (const Ref<IRow>& row : rows_)
    if (const auto found = doomed.find(query<IUnknown>(row).get()); found == doomed.end())
      others.push_back(row);
    else if (found->second)
      check(queryOrThrow<IRowImpl>(row)->MarkDeleted());
  rows_.swap(others);
  // Both errors are thrown after the swap, so the valid rows are gone even when the call fails.
  if (!onlyRows) throw Failure(E_INVALIDARG);
  if (isMissing) throw Failure(error::RowNotFound);
}

HRESULT MemTable::DeleteSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  return guard([&] {
    if (roles().oid == -1) return refuseVerbatim(E_FAIL, ITableWrite::iid, formatText(text::RecordSetHasNoOid, {}));
    deleteRows(*rows);
    return S_OK;
  });
}

// --- Lifetime ------------------------------------------------------------------------------------

HRESULT MemTable::Counter::QueryInterface(const Guid& iid, void** out) noexcept {
  // IUnknown is answered with the counter itself, so the table has one identity to compare. Other
  // interfaces, and a null out, go to the table's own QueryInterface.
  if (!out || iid != IUnknown::iid) return table_.Unknown::QueryInterface(iid, out);
  AddRef();
  *out = this;
  return S_OK;
}

uint32_t MemTable::Counter::Release() noexcept {
  // With 3 rows and one client, the count is 4. The client's release finds 4 - 1 == 3 and clears
  // the rows, whose own releases bring the count to 1, and the last line brings it to 0. A row
  // that a client still holds keeps its reference, and so the table, alive.
  if (table_.referenceCount() - 1 == table_.rows().size()) static_cast<void>(table_.Clear());
  return table_.Release();
}

}  // namespace vorn
