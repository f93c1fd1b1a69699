/*
 * Gives out and takes in a row's values by field index, and writes its ids. A client's write
 * enters at put_Value, which sends shapes to FeatureShape, requires an editable field and then
 * joins WriteValue. That method fits the value to the field's type and hands it to replaceValue,
 * which swaps it into the slot and keeps the old one for the change records. The ids have paths of
 * their own, PutOID64 and PutGuidValue, which write to the slot directly and leave RowChanges
 * alone.
 */
#include "rows/feature/value_access.h"

#include <optional>
#include <utility>

#include "core/errors.h"
#include "core/schema/guid_braces.h"
#include "core/schema/stored_values.h"
#include "core/schema/values.h"
#include "framework/cloning/cloning.h"
#include "platform/system/locale.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// Refuses with the field's name as the detail.
template <class I>
HRESULT refuseField(HRESULT result, IField& field) noexcept {
  BString name;
  // The refusal matters more than its detail, so a failure to get the name is ignored.
  static_cast<void>(field.get_Name(name.out()));
  return refuse<I>(result, MerivalUtil::GetUnQualifiedNameForServer(name.view()));
}

// Returns a day that a user has typed in the short form of the user's language. WriteValue does not read it, because
// the same text in a document or another table may have been another day.
std::optional<double> typedDay(IField& field, const VARIANT& value) {
  if (value.vt != VT_BSTR) return {};
  const vornFieldType type = ask(field, &IField::get_Type);
  if (type != vornFieldTypeDate && type != vornFieldTypeDateOnly) return {};
  // Text that the general conversion can read is left to it; the user's language is tried only for
  // the rest.
  if (Variant date; hasValue(convertValue(&date, &value, VT_DATE))) return {};
  return Locale::of(LOCALE_USER_DEFAULT).readDate(view(value.bstrVal));
}

}  // namespace

// The common case is one copy from the slot. Null pointers, deleted rows, missing slots and shapes
// go to readValue, which sorts them out.
HRESULT ValueAccess::get_Value(int32_t index, VARIANT* value) noexcept {
  const RowValueSlot* slot = record().slotOf(index);
  if (!slot || !value || record().isDeleted() || index == entry<FeatureShape>().fieldIndex())
    return readValue(index, value, true);
  return copyToNew(value, slot->value);
}

HRESULT ValueAccess::readValue(int32_t index, VARIANT* value, bool isForClient) noexcept {
  RETURN_IF_FAILED(entry<RowStore>().requireNotDeleted());
  if (!value) return E_POINTER;
  if (!record().hasField(index))
    return refuse<IRowBuffer>(error::FieldNotFound,
                              record().oidSlot() && query<IDataset>(record().owner()) ? record().rowText() : u"");
  // A field that exists but has no slot gives VT_EMPTY and S_OK, so a caller must not take success
  // for a value.
  VariantInit(value);
  const RowValueSlot* slot = record().slotOf(index);
  if (!slot) return S_OK;  // the field was not fetched
  Ref<IGeometry> shape =
      index == entry<FeatureShape>().fieldIndex() ? entry<FeatureShape>().heldShape(isForClient) : nullptr;
  if (!shape) return copyToNew(value, slot->value);
  if (isForClient) RETURN_IF_FAILED(entry<ShapeChanges>().own(shape, true));
  return answer(value, Variant(shape));
}

HRESULT ValueAccess::put_Value(int32_t index, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!record().slotOf(index)) return refuse<IRowBuffer>(error::IndexOutOfRange);
  IField* field = record().peekField(index);
  if (!field) return refuse<IRowBuffer>(error::FieldNotFound);
  // A shape is passed on before the test for editable fields below, which therefore does not apply
  // to it.
  if (index == entry<FeatureShape>().fieldIndex()) {
    if (value->vt == VT_NULL) return putref_Shape(nullptr);
    if (value->vt == VT_UNKNOWN) return putref_Shape(query<IGeometry>(value->punkVal).get());
    return refuseField<IRowBuffer>(E_FAIL, *field);
  }
  VARIANT_BOOL editable = VARIANT_FALSE;
  RETURN_IF_FAILED(field->get_Editable(&editable));
  if (!editable) return refuseField<IRowBuffer>(error::FieldNotEditable, *field);
  return guard([&] {
    const std::optional<double> day = typedDay(*field, *value);
    // The 0 only fills the variant when no day was read; `value` is passed on in that case.
    const Variant date = Variant::ofDate(day.value_or(0));
    return WriteValue(index, day ? &date : value);
  });
}

// Returns S_FALSE for the ObjectID and the GlobalID, which only PutOID and PutGuidValue may write.
HRESULT ValueAccess::WriteValue(int32_t index, const VARIANT* value) noexcept {
  RETURN_IF_FAILED(entry<RowStore>().requireNotDeleted());
  if (!value) return E_POINTER;
  // In a row without an ObjectID field oidField() is -1, so an index of -1 would match it.
  // hasField keeps such an index from being answered with S_FALSE, and it fails at the slot
  // instead.
  if (record().hasField(index) && index == record().oidField()) return S_FALSE;
  RowValueSlot* slot = record().slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  IField* field = record().peekField(index);
  if (!field) return refuse<IRowBuffer>(error::FieldNotFound);
  vornFieldType type{};
  RETURN_IF_FAILED(field->get_Type(&type));
  if (type == vornFieldTypeGlobalID) return S_FALSE;
  Variant fitted;
  // The value is fitted completely before the slot is touched, so a refused value leaves the row
  // as it was.
  RETURN_IF_FAILED(fitValue(index, *field, type, *value, fitted));
  return replaceValue(index, *slot, std::move(fitted));
}

HRESULT ValueAccess::fitValue(int32_t index, IField& field, vornFieldType type, const VARIANT& value,
                              Variant& fitted) noexcept {
  if (index == entry<FeatureShape>().fieldIndex() && value.vt == VT_UNKNOWN) {
    auto geometry = query<IGeometry>(value.punkVal);
    RETURN_IF_FAILED(entry<ShapeChanges>().copyForeign(geometry));
    fitted = geometry ? Variant(geometry) : Variant::null();
    // A VT_UNKNOWN with a null pointer is accepted as a null shape. An object that is no geometry
    // is refused.
    return geometry || !value.punkVal ? S_OK : refuseField<IRowBuffer>(E_NOINTERFACE, field);
  }
  if (const HRESULT result = convertToField(value, type, fitted); failed(result))
    return guard([&] {
      const BString name = ask(field, &IField::get_Name);
      return refuse<IRowBuffer>(result, detailOfRefusal(result, MerivalUtil::GetUnQualifiedNameForServer(name.view())));
    });
  // The converted value is tested, not the given one, so a value that becomes null only in the
  // conversion needs a nullable field too.
  if (fitted.vt != VT_NULL) return S_OK;
  VARIANT_BOOL nullable = VARIANT_FALSE;
  RETURN_IF_FAILED(field.get_IsNullable(&nullable));
  return nullable ? S_OK : refuseField<IRowBuffer>(error::FieldNotNullable, field);
}

// Swaps the new value in, after which `value` holds the old one. The caller must have checked that
// the row is not deleted and that the value fits the field.
HRESULT ValueAccess::replaceValue(int32_t index, RowValueSlot& slot, Variant&& value) noexcept {
  return guard([&] {
    Variant kept;
    if (index == entry<FeatureShape>().fieldIndex()) {
      auto& changes = entry<ShapeChanges>();
      changes.forgetLent();
      // Callers who hold the old shape may change it, or put it into another row.
      const auto before = entry<FeatureShape>().heldShape();
      const bool isReplaced = changes.isHandedOut(before.get()) && before != objectIn<IGeometry>(value);
      // The original needs a copy only if someone outside holds the old shape, another object
      // takes its place, and the field has no unsaved change yet. The copy is made before the
      // swap, so the slot still has its old value if copying fails.
      if (isReplaced && !entry<RowChanges>().isUnsaved(index)) kept = ownCopy(slot.value);
    }
    Variant* original = entry<RowChanges>().markChanged(index);
    auto& tracking = entry<ReplicaTracking>();
    // The comparison has to come before the swap. Writing an equal value still marks the slot as
    // changed, but ReplicaTracking is not told of it.
    if (tracking.isUnchanged() && !equalValues(slot.value, value)) tracking.noteChange();
    std::swap(slot.value, static_cast<VARIANT&>(value));
    slot.changed = 1;
    // An empty `kept` means that no copy was made, and the old value itself becomes the original.
    if (original) *original = std::move(kept.vt == VT_EMPTY ? value : kept);
  });
}

HRESULT ValueAccess::get_Fields(IFields** fields) noexcept { return record().get_Fields(fields); }

HRESULT ValueAccess::get_Table(ITable** table) noexcept {
  RETURN_IF_FAILED(answer(table, record().owner()));
  return record().owner() ? S_OK : E_FAIL;
}

HRESULT ValueAccess::get_Class(IObjectClass** objectClass) noexcept {
  const auto found = query<IObjectClass>(record().owner());
  RETURN_IF_FAILED(answer(objectClass, found));
  return found ? S_OK : E_FAIL;
}

HRESULT ValueAccess::get_FeatureType(int32_t* type) noexcept {
  RETURN_IF_FAILED(answer(type, kSimpleFeatureType));
  // The simple type is the answer for a row whose table is no feature class, and a failure of the
  // class's own answer is ignored.
  if (const auto featureClass = query<IFeatureClass>(record().owner()))
    static_cast<void>(featureClass->get_FeatureType(type));
  return S_OK;
}

HRESULT ValueAccess::get_HasOID(VARIANT_BOOL* has) noexcept { return answer(has, record().oidSlot() != nullptr); }

HRESULT ValueAccess::get_OID(int64_t* oid) noexcept {
  RETURN_IF_FAILED(answer(oid, record().oid()));
  const RowValueSlot* const slot = record().oidSlot();
  if (!slot) return E_FAIL;
  const VARTYPE type = slot->value.vt;
  // An id that is empty or null is no error, since a row may not have been given one yet. Text or
  // a floating-point number in the slot is refused.
  if (isWhole(type) || type == VT_EMPTY || type == VT_NULL) return S_OK;
  return refuse<IRow>(error::ValueTypeMismatch, u"The table has given the row an ObjectID that is no integer.");
}

HRESULT ValueAccess::PutOID64(int64_t oid) noexcept {
  RETURN_IF_FAILED(entry<RowStore>().requireNotDeleted());
  // No ObjectID field at all is S_FALSE, but a field without a slot is an error.
  if (record().oidField() == -1) return S_FALSE;
  RowValueSlot* slot = record().oidSlot();
  if (!slot) return error::IndexOutOfRange;
  Variant next = variantOfId(oid);
  if (!wholeNumberOf(slot->value)) slot->changed = 1;  // an id that was read and is replaced stays unmarked
  std::swap(slot->value, static_cast<VARIANT&>(next));
  return S_OK;
}

// Only a buffer has no ObjectID, or one that is marked as changed. That of a new row object is marked until Store.
HRESULT ValueAccess::PutNewIds(int64_t oid, BSTR globalId) noexcept {
  const RowValueSlot* const id = record().oidSlot();
  // A buffer whose id slot is empty or marked as changed goes on to get the new id. A row that was
  // read with id 17, unmarked, is left alone with S_FALSE.
  if (!id || record().isNew() || (!id->changed && wholeNumberOf(id->value))) return S_FALSE;
  RETURN_IF_FAILED(PutOID64(oid));
  if (!globalId) return S_OK;
  // The table may have lost fields since the buffer was made, so only the buffer's own fields say where the id belongs.
  for (int32_t index = 0; index < record().fieldCount(); ++index) {
    vornFieldType type{};
    IField* const field = record().peekField(index);
    if (field && succeeded(field->get_Type(&type)) && type == vornFieldTypeGlobalID)
      return PutGuidValue(index, globalId);
  }
  return S_OK;
}

HRESULT ValueAccess::PutDesignatedGuid(BSTR text) noexcept {
  const auto indexes = query<IClassFieldIndexes>(record().owner());
  if (!indexes) return E_FAIL;
  int32_t index = -1;
  RETURN_IF_FAILED(indexes->get_GlobalIDFieldIndex(&index));
  return index == -1 ? S_FALSE : PutGuidValue(index, text);
}

// Text that is no GUID still changes the row: the slot becomes null and is marked, and only then
// does the call fail. Callers must not assume that the old value is kept.
HRESULT ValueAccess::PutGuidValue(int32_t index, BSTR text) noexcept {
  RETURN_IF_FAILED(entry<RowStore>().requireNotDeleted());
  RowValueSlot* slot = record().slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  Variant next = Variant::null();
  RETURN_IF_FAILED(guard([&] {
    const std::u16string guid = GDBReplicationUtil::EnsureGuidBraces(view(text));
    if (FdaCoreUtil::ValidateGuidFormat(guid)) next = guid;
  }));
  // This has to be asked before the swap, after which `next` holds the old value.
  const bool isGuid = !next.isNull();
  std::swap(slot->value, static_cast<VARIANT&>(next));
  slot->changed = 1;
  if (isGuid) return S_OK;
  Ref<IField> field;
  RETURN_IF_FAILED(record().findField(index, field));
  return refuseField<IRowBuffer>(error::FieldError, *field);
}

HRESULT ValueAccess::Store() noexcept {
  // A new row is inserted and any other updated; put_IsNew's state in the record makes the choice,
  // not the presence of an id.
  return record().isNew() ? entry<RowStore>().StoreNew() : entry<RowStore>().StoreExisting();
}
HRESULT ValueAccess::Delete() noexcept { return entry<RowStore>().DeleteRow(); }

HRESULT ValueAccess::get_Shape(IGeometry** shape) noexcept { return entry<FeatureShape>().getShape(shape); }
HRESULT ValueAccess::get_ShapeCopy(IGeometry** shape) noexcept { return entry<FeatureShape>().getShapeCopy(shape); }
HRESULT ValueAccess::putref_Shape(IGeometry* shape) noexcept { return entry<FeatureShape>().putShape(shape); }
HRESULT ValueAccess::get_Extent(IEnvelope** extent) noexcept { return entry<FeatureShape>().getExtent(extent); }

}  // namespace vorn
