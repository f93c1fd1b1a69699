// An insert or update cursor that edits through row objects, so that their hooks run. An insert creates a
// row, fills it and calls Store. An update cursor calls Store or Delete on the row that it returned last.
//
// To keep the caller's ids, an insert writes the record to the table first, and then stores the row object
// over it.
#include <algorithm>
#include <utility>

#include <vorn/cursors.h>
#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/row_owner.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/schema/stored_values.h"
#include "core/tables/cursors.h"
#include "core/tables/held_row.h"
#include "core/tables/new_ids.h"
#include "core/tables/row_copy.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

int64_t toId(const Variant& value) {
  Variant id;
  check(convertValue(&id, &value, VT_I8));
  return id.llVal;
}

// Projects the buffer's shape to the spatial reference of the class that the buffer was created for.
void projectToOwnClass(IRowBuffer* buffer) {
  const auto projecting = query<IFeatureProject>(buffer);
  if (!projecting) return;
  Ref<IUnknown> ownClass;
  if (const auto target = query<IBufferTargetClass>(buffer)) {
    Ref<ITable> table;
    if (hasValue(target->get_TargetClass(table.out()))) ownClass = table;
  } else if (const auto feature = query<IFeature>(buffer)) {
    Ref<IObjectClass> objectClass;
    if (hasValue(feature->get_Class(objectClass.out()))) ownClass = objectClass;
  }
  Ref<ISpatialReference> reference;
  if (const auto dataset = query<IGeoDataset>(ownClass)) check(dataset->get_SpatialReference(reference.out()));
  if (reference) check(projecting->Project(reference.get()));
}

void copyOwnerFlags(IRowBuffer* from, IRow* to) {
  const auto source = query<IRowImpl>(from), target = query<IRowImpl>(to);
  if (!source || !target) return;
  VARIANT_BOOL a = VARIANT_FALSE, b = VARIANT_FALSE;
  check(source->get_OwnerFlagA(&a));
  check(source->get_OwnerFlagB(&b));
  check(target->put_OwnerFlagA(a));
  check(target->put_OwnerFlagB(b));
}

}  // namespace

class ObjectCursor final : public Implements<ObjectCursor, IObjectCursorImpl, CursorState, ICursor, When<FeatureCursor>,
                                             IXunRestoreRowImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectCursor, .name = u"ObjectCursor"};

  HRESULT Setup(ITable* table, VARIANT_BOOL forUpdate, IQueryFilter* filter) noexcept override;
  void FinalRelease() noexcept override { leaveTable(); }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    if (search_) return search_->FindField(name, index);
    return table_ ? table_->FindField(name, index) : E_FAIL;
  }
  HRESULT get_Fields(IFields** fields) noexcept override {
    if (search_) return search_->get_Fields(fields);
    return table_ ? table_->get_Fields(fields) : E_FAIL;
  }
  HRESULT NextRow(IRow** row) noexcept override;
  HRESULT UpdateRow(IRow* row) noexcept override;
  HRESULT DeleteRow() noexcept override;
  HRESULT Flush() noexcept override { return S_OK; }

  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override { return insert(buffer, {}, oid); }
  HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept override {
    return insert(buffer, {.oid = true, .globalId = true}, nullptr);
  }
  HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, {.globalId = true}, oid);
  }
  HRESULT RestoreRow(IRowBuffer* buffer) noexcept override {
    return insert(buffer, {.oid = true, .globalId = true, .restore = true}, nullptr);
  }

  HRESULT StartListener() noexcept override { return E_NOTIMPL; }

 private:
  enum class Mode { Insert, Update };
  struct Keep {
    bool oid = false, globalId = false, restore = false;
    bool any() const { return oid || globalId || restore; }
  };

  void leaveTable() noexcept {
    if (const auto stored = query<IStoredClassImpl>(table_)) static_cast<void>(stored->RemoveOpenCursor(this));
    table_ = nullptr;
  }
  // Fails unless the cursor was set up in the given mode and is still valid.
  HRESULT require(Mode mode) noexcept {
    if (!table_ || mode != (search_ ? Mode::Update : Mode::Insert))
      return refuse<ICursor>(error::CursorOperationNotSupported);
    return isInvalidated() ? refuse<ICursor>(error::CursorInvalidated) : S_OK;
  }

  HRESULT insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept;
  Ref<IRow> makeRow(IRowBuffer* buffer, Keep keep, bool& isStored);
  int64_t insertRecord(IRowBuffer* buffer, Keep keep);
  void matchFields(IRowBuffer& buffer);
  Variant valueForTable(IRowBuffer& buffer, int32_t field) const;
  void copyValues(IRowBuffer* from, IRow* to);

  Ref<ITable> table_;
  Ref<ICursor> search_;                         // null in insert mode
  Ref<IRow> current_;                           // the row that NextRow returned last
  Ref<ICursor> records_;                        // the table's direct insert cursor, opened on first use
  Ref<IFields> given_, wanted_;                 // of the latest buffer and of the table
  FieldMap map_;                                // from the first to the second
  int32_t oidField_ = -1, globalIdField_ = -1;  // of the table
};

HRESULT ObjectCursor::Setup(ITable* table, VARIANT_BOOL forUpdate, IQueryFilter* filter) noexcept {
  if (!table) return E_POINTER;
  leaveTable();
  search_ = records_ = nullptr;
  current_ = nullptr;
  resetState();
  offerFeaturesOf(table);
  if (forUpdate) {
    RETURN_IF_FAILED(table->Search(filter, VARIANT_FALSE, search_.out()));
    if (!search_) return E_POINTER;
  }
  table_ = table;
  const auto stored = query<IStoredClassImpl>(table);
  return stored ? stored->AddOpenCursor(this) : S_OK;
}

// --- Updating --------------------------------------------------------------------------------------

HRESULT ObjectCursor::NextRow(IRow** row) noexcept {
  RETURN_IF_FAILED(clearOut(row));
  if (!search_) return refuse<ICursor>(error::CursorOperationNotSupported);
  const HRESULT result = search_->NextRow(current_.out());
  return succeeded(result) && current_ ? answer(row, current_) : result;
}

HRESULT ObjectCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  RETURN_IF_FAILED(require(Mode::Update));
  return sameObject(row, current_.get()) ? current_->Store() : E_FAIL;
}

HRESULT ObjectCursor::DeleteRow() noexcept {
  RETURN_IF_FAILED(require(Mode::Update));
  return current_ ? current_->Delete() : E_FAIL;
}

// --- Inserting -------------------------------------------------------------------------------------

HRESULT ObjectCursor::insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept {
  if (!buffer) return E_POINTER;
  RETURN_IF_FAILED(require(Mode::Insert));
  Ref<IRow> row;
  bool isStored = false;
  const HRESULT result = guard([&] {
    // Read the flag first, because projecting the buffer's shape may clear it.
    const auto tracking = query<IRowReplicaTracking>(buffer);
    const bool isUnchanged = tracking && ask(*tracking, &IRowReplicaTracking::get_IsUnchanged);
    matchFields(*buffer);
    row = makeRow(buffer, keep, isStored);
    copyOwnerFlags(buffer, row.get());
    projectToOwnClass(buffer);
    copyValues(buffer, row.get());
    if (isUnchanged) {
      if (const auto newTracking = query<IRowReplicaTracking>(row)) check(newTracking->MarkUnchanged());
      check(tracking->ClearUnchanged());
    }
    check(row->Store());
    if (!oid) return;
    int64_t id = 0;
    check(row->get_OID(&id));
    *oid = variantOfId(id).detach();
  });
  // Remove the record that makeRow inserted if the row could not be stored over it.
  if (failed(result) && isStored)
    if (const auto native = query<IRowImpl>(row)) static_cast<void>(native->DeleteFromTable());
  return result;
}

void ObjectCursor::matchFields(IRowBuffer& buffer) {
  Ref<IFields> given = ask(buffer, &IRowBuffer::get_Fields), wanted = ask(*table_, &ITable::get_Fields);
  if (given == given_ && wanted == wanted_) return;
  map_ = mapRowToTable(*given, *wanted);
  oidField_ = objectIdIndexOf(*wanted);
  globalIdField_ = firstIndexOfType(*wanted, vornFieldTypeGlobalID);
  given_ = std::move(given);
  wanted_ = std::move(wanted);
}

// Returns the buffer's value for a field of the table, or VT_EMPTY if either has no such field.
Variant ObjectCursor::valueForTable(IRowBuffer& buffer, int32_t field) const {
  const auto place = field < 0 ? map_.end() : std::ranges::find(map_, field);
  return place == map_.end() ? Variant() : valueAt(buffer, static_cast<int32_t>(place - map_.begin()));
}

Ref<IRow> ObjectCursor::makeRow(IRowBuffer* buffer, Keep keep, bool& isStored) {
  Ref<IRow> row;
  const auto creator = query<ICreateRowWithIDs>(table_);
  if (!keep.any()) {
    check(table_->CreateRow(row.out()));
  } else if (creator && MerivalUtil::isBeingEdited(table_.get())) {
    const Variant oid = keep.oid ? valueForTable(*buffer, oidField_) : Variant();
    if (wholeNumberOf(oid) == 0)
      throw Failure(error::NotSupported, u"A row with the ObjectID 0 cannot be inserted in an edit session.");
    const Variant globalId = keep.globalId ? valueForTable(*buffer, globalIdField_) : Variant();
    check(creator->CreateRowWithIDs(toId(oid), globalId.vt == VT_BSTR ? globalId.bstrVal : nullptr, row.out()));
  } else {
    check(table_->GetRow(insertRecord(buffer, keep), row.out()));
    isStored = true;
    if (const auto setup = query<IRowSetup>(row)) check(setup->put_IsNew(VARIANT_TRUE));
  }
  return row;
}

int64_t ObjectCursor::insertRecord(IRowBuffer* buffer, Keep keep) {
  const auto stored = query<IStoredClassImpl>(table_);
  if (!records_) check(stored ? stored->CreateInsertCursor(VARIANT_FALSE, records_.out()) : E_NOINTERFACE);
  const auto givenId = [&] { return valueForTable(*buffer, oidField_); };
  const bool hasId = keep.oid && wholeNumberOf(givenId());
  const auto bracket = query<IInsertBracket>(table_);
  if (bracket) check(bracket->BeginInsert());
  Variant oid;
  const HRESULT inserted = [&]() -> HRESULT {
    if (keep.restore) {
      const auto restoring = query<IXunRestoreRowImpl>(records_);
      return restoring ? restoring->RestoreRow(buffer) : E_NOINTERFACE;
    }
    const auto inserting = query<ICursorImpl>(records_);
    if (!inserting) return E_NOINTERFACE;
    return hasId ? inserting->InsertRowWithIDs(buffer) : inserting->InsertRowWithGlobalID(buffer, &oid);
  }();
  if (bracket) static_cast<void>(bracket->EndInsert());
  check(inserted);
  return toId(hasId || keep.restore ? givenId() : oid);
}

// Copies the buffer's values to the row, and returns the row's new ids to the buffer.
void ObjectCursor::copyValues(IRowBuffer* from, IRow* to) {
  const auto target = query<IRowBufferImpl>(to);
  if (!target) throw Failure(E_NOINTERFACE);
  const auto feature = query<IFeatureBufferImpl>(to);
  int32_t shapeField = -1;
  if (feature) check(feature->get_ShapeFieldIndex(&shapeField));
  const Ref<IFields> given = ask(*from, &IRowBuffer::get_Fields), wanted = ask(*to, &IRowBuffer::get_Fields);
  const RowPeek values(*from);
  for (int32_t place = 0; place < std::ssize(map_); ++place) {
    const int32_t index = map_[place];
    if (index == -1 || index == oidField_ || index == globalIdField_) continue;
    if (Variant value = values.value(place); value.vt != VT_EMPTY) {
      if (value.vt == VT_DATE && ask(*fieldAt(*wanted, index), &IField::get_Type) == vornFieldTypeString)
        value = stringOfDate(value.date, *fieldAt(*given, place));
      if (index == shapeField) value = ownCopy(value);  // SetShape may change it in place
      const auto geometry = objectIn<IGeometry>(value);
      check(index == shapeField ? feature->SetShape(geometry.get()) : target->WriteValue(index, &value));
    }
  }
  const auto ids = oidField_ < 0 ? nullptr : query<INewRowIds>(from);
  if (!ids) return;
  const Variant globalId = globalIdField_ < 0 ? Variant() : valueAt(*to, globalIdField_);
  static_cast<void>(ids->PutNewIds(toId(valueAt(*to, oidField_)), globalId.vt == VT_BSTR ? globalId.bstrVal : nullptr));
}

}  // namespace vorn
