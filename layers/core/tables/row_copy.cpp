/*
 * Copies row values in two stages. Name matching yields a map from source to target indexes, and
 * FieldPlan turns its mapped entries into steps that hold what must be known about each target
 * field. PlannedRow then runs the steps for one row and decides for each value whether it can be
 * swapped straight into the row's slot or has to go through the row's methods. The name matching
 * gives a target field to at most one source field, and each later matching stage checks this
 * again before it adds a pair.
 */
#include "core/tables/row_copy.h"

#include <algorithm>
#include <numeric>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/stored_values.h"
#include "core/schema/valid_names.h"
#include "core/tables/held_row.h"
#include "core/tables/row_factory.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/list_size.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// VT_EMPTY keeps a type off the fast path in write: the comparison there is reached only by values
// that are set, so it can't match. Objects are excluded because they must be cloned first.
VARTYPE verbatimTypeOf(vornFieldType type) {
  VARTYPE values = VT_EMPTY;
  const bool isChecked = type == vornFieldTypeGUID || type == vornFieldTypeGlobalID || type == vornFieldTypeDateOnly ||
                         type == vornFieldTypeTimeOnly;
  if (isChecked || failed(FdaCoreUtil::FieldTypeToVarType(type, values)) || values == VT_UNKNOWN) return VT_EMPTY;
  return values;
}

// FindField finds neither a field without a name nor the second of two with the same name.
int32_t findUnmappedField(IFields& target, std::u16string_view name, const FieldMap& map) {
  // Skipping the targets already in the map is what lets duplicates pair up in order, and nameless
  // fields too.
  for (int32_t to = 0, count = ask(target, &IFields::get_FieldCount); to < count; ++to) {
    const Ref<IField> field = fieldAt(target, to);
    if (FoldCaseEqual()(ask(*field, &IField::get_Name).view(), name) && !std::ranges::count(map, to)) return to;
  }
  return -1;
}

// Maps the fields that one of the two collections has renamed, as the new table of a join does. The copy of a query
// also renames the shape, to SHAPE, and keeps its former name as the alias.
void mapRenamedFields(IFields& source, IFields& target, FieldMap& map) {
  // The map seen from the target's side. It is kept in step with the map below, so that no target
  // is given away twice.
  std::vector<bool> isMapped(ask(target, &IFields::get_FieldCount));
  for (const int32_t to : map)
    if (to != -1) isMapped[to] = true;
  // Without a free field on both sides there is nothing to pair, and the new names need not be
  // computed.
  if (!std::ranges::count(map, -1) || !std::ranges::count(isMapped, false)) return;
  const std::vector<std::u16string> newNames = namesInNewTable(source), newTargetNames = namesInNewTable(target);
  const auto isNamed = [](IFields& fields, size_t field, const std::u16string& name) {
    return FoldCaseEqual()(ask(*fieldAt(fields, static_cast<int32_t>(field)), &IField::get_Name).view(), name);
  };
  // Each unmatched source field takes the first free target that fits, and the inner loop ends as
  // soon as it has one. Both directions are tried, since either side may be the one that was
  // renamed.
  for (size_t from = 0; from < map.size(); ++from)
    for (size_t to = 0; to < isMapped.size() && map[from] == -1; ++to)
      if (!isMapped[to] && (isNamed(target, to, newNames[from]) || isNamed(source, from, newTargetNames[to]))) {
        map[from] = static_cast<int32_t>(to);
        isMapped[to] = true;
      }
  const int32_t shape = firstIndexOfType(source, vornFieldTypeGeometry);
  const int32_t targetShape = firstIndexOfType(target, vornFieldTypeGeometry);
  // Only the first geometry field of each side is considered, and only while both are still free.
  if (shape == -1 || targetShape == -1 || map[shape] != -1 || isMapped[targetShape]) return;
  const Ref<IField> from = fieldAt(source, shape), to = fieldAt(target, targetShape);
  const auto wasNamedLike = [](IField& renamed, IField& other) {
    return FoldCaseEqual()(ask(renamed, &IField::get_AliasName).view(), ask(other, &IField::get_Name).view());
  };
  // If a query's copy turned Geom into SHAPE with the alias Geom, the second test matches. The
  // first covers copying back.
  if (wasNamedLike(*from, *to) || wasNamedLike(*to, *from)) map[shape] = targetShape;
}

// Throws error::FieldNotFound if all values would be lost.
void requireCommonField(IFields& ofRow, IFields& ofTable, const FieldMap& map) {
  // Ids and measures have usual names, and say nothing about the other fields.
  const auto isOrdinary = [](IField& field) {
    return !isIdType(ask(field, &IField::get_Type)) && ask(field, &IField::get_Editable);
  };
  const auto isShape = [](IField& field) { return ask(field, &IField::get_Type) == vornFieldTypeGeometry; };
  std::u16string missing;
  for (int32_t i = 0; i < std::ssize(map); ++i) {
    const Ref<IField> field = fieldAt(ofRow, i);
    if (!isOrdinary(*field)) continue;
    // One mapped ordinary field is enough, and a shape counts as one.
    if (map[i] != -1) return;
    // An unmapped shape isn't reported, because completeRowMap may still pair it by type. A row
    // with nothing but a shape therefore passes.
    if (!isShape(*field)) missing.append(missing.empty() ? u"" : u", ").append(ask(*field, &IField::get_Name).view());
  }
  // The loop throws only if the table has an ordinary field besides its shape that could have
  // taken a value. A table of ids and a shape accepts the row.
  for (int32_t i = 0, count = missing.empty() ? 0 : ask(ofTable, &IFields::get_FieldCount); i < count; ++i)
    if (const Ref<IField> field = fieldAt(ofTable, i); isOrdinary(*field) && !isShape(*field))
      throw Failure(error::FieldNotFound, u"The table has none of the row's fields: " + missing);
}

}  // namespace

FieldMap mapFieldsByName(IFields& source, IFields& target) {
  FieldMap map;
  check(resetList(map, ask(source, &IFields::get_FieldCount)));
  // Entries not reached yet must be -1, because the search for taken targets reads the whole map.
  std::ranges::fill(map, -1);
  for (int32_t from = 0; from < std::ssize(map); ++from) {
    const BString name = ask(*fieldAt(source, from), &IField::get_Name);
    int32_t to = -1;
    if (!name.empty()) check(target.FindField(name, &to));
    // If both sides have two fields named A at 0 and 1, FindField returns 0 both times. The second
    // source field finds 0 taken and gets 1 from the scan.
    const bool isTaken = to != -1 && std::ranges::count(map, to);
    map[from] = name.empty() || isTaken ? findUnmappedField(target, name.view(), map) : to;
  }
  mapRenamedFields(source, target, map);
  return map;
}

void completeRowMap(IFields& ofRow, IFields& ofTable, FieldMap& map) {
  requireCommonField(ofRow, ofTable, map);
  const int32_t shape = firstIndexOfType(ofRow, vornFieldTypeGeometry);
  const int32_t tableShape = shape == -1 ? -1 : firstIndexOfType(ofTable, vornFieldTypeGeometry);
  // A table shape implies a row shape, so the index is valid here. A pair found by name takes
  // precedence over this one by type.
  if (tableShape != -1 && map[shape] == -1 && !std::ranges::count(map, tableShape)) map[shape] = tableShape;
}

FieldMap mapRowToTable(IFields& ofRow, IFields& ofTable) {
  FieldMap map;
  // The same collection object maps each field to itself, which needs no names and can't lose
  // values.
  if (&ofRow == &ofTable) {
    check(FdaCoreUtil::SetupIdentityFieldMap(&ofTable, map));
  } else {
    map = mapFieldsByName(ofRow, ofTable);
    completeRowMap(ofRow, ofTable, map);
  }
  return map;
}

// A field that either map skips stays skipped: {2, -1, 0} followed by {5, -1, 7} gives {7, -1, 5}.
// An index beyond the second map throws.
FieldMap composed(FieldMap first, const FieldMap& second) {
  for (int32_t& index : first)
    if (index != -1) index = second.at(index);
  return first;
}

FieldPlan::Step FieldPlan::makeStep(IFields& target, int32_t from, int32_t to) {
  const Ref<IField> field = fieldAt(target, to);
  const vornFieldType type = ask(*field, &IField::get_Type);
  // Ids count as not editable whatever the field says, so that put sends them to the methods meant
  // for ids.
  return {.from = from,
          .to = to,
          .field = field,
          .type = type,
          .verbatimType = verbatimTypeOf(type),
          .isEditable = !isIdType(type) && ask(*field, &IField::get_Editable),
          .isNullable = ask(*field, &IField::get_IsNullable) != VARIANT_FALSE};
}

FieldPlan::FieldPlan(IFields& target, std::span<const int32_t> map) {
  steps_.reserve(map.size());
  for (int32_t from = 0; from < std::ssize(map); ++from)
    if (map[from] != -1) steps_.push_back(makeStep(target, from, map[from]));
  // The shape is copied last, because setting it recomputes area and length in the target's spatial reference.
  if (const auto shape = std::ranges::find(steps_, vornFieldTypeGeometry, &Step::type); shape != steps_.end()) {
    // The flag must be set before the rotation, after which the iterator points to another step.
    // Steps A, Shape, B become A, B, Shape.
    shape->isShape = true;
    std::rotate(shape, shape + 1, steps_.end());
  }
}

// A source index of -1 makes fill write an empty value. Ids that already have a step are left
// alone, so a second call adds nothing.
void FieldPlan::unsetUnmappedIds(IFields& target) {
  for (int32_t to = 0, count = ask(target, &IFields::get_FieldCount); to < count; ++to)
    if (Step step = makeStep(target, -1, to); isIdType(step.type) && !std::ranges::count(steps_, to, &Step::to))
      steps_.push_back(std::move(step));
}

// Each call looks up the target's slots anew. To fill the same row repeatedly, keep a PlannedRow
// instead.
void FieldPlan::copy(IRowBuffer& source, IRowBuffer& target) const {
  PlannedRow(*this, target, PlannedRow::Changes::Tracked).fill(source);
}
void FieldPlan::copy(std::span<const Variant> values, IRowBuffer& target) const {
  PlannedRow(*this, target, PlannedRow::Changes::Tracked).fill(values);
}

PlannedRow::PlannedRow(const FieldPlan& plan, IRowBuffer& row, Changes changes)
    : plan_(plan), row_(row), changes_(changes), impl_(query<IRowBufferImpl>(&row)) {}

void PlannedRow::fill(IRowBuffer& source) {
  const RowPeek given(source);
  for (const FieldPlan::Step& step : plan_.steps_) {
    Variant value = step.from < 0 ? Variant() : given.value(step.from);
    // Text is made from a date here because this needs the source's field, while write knows only
    // the target's.
    if (value.vt == VT_DATE && step.type == vornFieldTypeString)
      value = stringOfDate(value.date, *fieldAt(*ask(source, &IRowBuffer::get_Fields), step.from));
    write(step, std::move(value));
  }
}

void PlannedRow::fill(std::span<const Variant> values) {
  for (const FieldPlan::Step& step : plan_.steps_)
    write(step, step.from >= 0 && step.from < std::ssize(values) ? Variant(values[step.from]) : Variant());
}

// No method of a row unsets a value or puts null into a non-nullable field, so those go straight to the slot.
void PlannedRow::write(const FieldPlan::Step& step, Variant&& value) {
  if (value.vt == VT_NULL && isIdType(step.type)) value = Variant();
  const bool isUnset = value.vt == VT_EMPTY;
  const bool isUntracked = changes_ == Changes::Untracked;
  // Null bypasses the methods if the field isn't nullable or nobody tracks changes, but never for
  // the shape. Thus null for a nullable text field goes through put when tracked, and into the
  // slot when untracked. Other values that are set need both an untracked row and the verbatim
  // type.
  const bool isDirect = value.vt == VT_NULL ? !step.isShape && (isUntracked || !step.isNullable)
                                            : isUnset || (isUntracked && value.vt == step.verbatimType);
  if (RowValueSlot* slot = isDirect ? findSlot(step.to) : nullptr) {
    // The swap avoids a copy and leaves the slot's former value in the caller's variant. Unsetting
    // neither marks the slot as changed nor withdraws an earlier mark.
    std::swap(slot->value, static_cast<VARIANT&>(value));
    slot->changed |= !isUnset;
    return;
  }
  if (isUnset) {  // a row that a host implements gets null instead
    // Without a slot, the current value decides: a field that is already empty needs no write.
    check(row_.get_Value(step.to, &value));
    if (value.vt == VT_EMPTY) return;
    value = Variant::null();
  }
  if (value.vt == VT_UNKNOWN) value = ownCopy(value);
  // put_Value would also read a day in the user's language, in which it was not written.
  if (value.vt == VT_BSTR && isDateType(step.type))
    value = convertedToField(value, step.type, ask(*step.field, &IField::get_Name).view());
  check(put(step, value));
}

// Uses put_Value where it can write the field, and for rows without IRowBufferImpl, which offer
// nothing else. The remaining fields need the internal methods: SetShape for the feature's own
// shape field, WriteValue for other fields that are not ids, and a separate method for each kind
// of id. An id value of an unsuitable type is refused with the field's name.
HRESULT PlannedRow::put(const FieldPlan::Step& step, const Variant& value) {
  if (!impl_ || step.isEditable) return row_.put_Value(step.to, &value);
  if (const auto feature = step.type == vornFieldTypeGeometry ? query<IFeatureBufferImpl>(&row_) : nullptr) {
    const auto shape = objectIn<IGeometry>(value);
    if ((shape || value.vt == VT_NULL) && ask(*feature, &IFeatureBufferImpl::get_ShapeFieldIndex) == step.to)
      return feature->SetShape(shape.get());
  }
  if (!isIdType(step.type)) return impl_->WriteValue(step.to, &value);
  if (step.type == vornFieldTypeGlobalID && value.vt == VT_BSTR) return impl_->PutGuidValue(step.to, value.bstrVal);
  if (const auto oid = wholeNumberOf(value); oid && step.type == vornFieldTypeOID) return impl_->PutOID64(*oid);
  return refuse<IRowBuffer>(error::ValueTypeMismatch, ask(*step.field, &IField::get_Name).view());
}

// Returns null if the row does not expose its slots, or has none for the field.
RowValueSlot* PlannedRow::findSlot(int32_t field) {
  // An empty map means that the slots haven't been found yet, so the lookup is repeated for a row
  // that doesn't expose them.
  if (slotOfField_.empty()) {
    const auto own = query<IRowSetup>(&row_);
    const Ref<IFields> fields = own ? ask(*own, &IRowSetup::get_Fields) : nullptr;
    if (!query<IFieldsInfo>(fields)) return nullptr;
    // The temporary SlotAccess ends here, but the span stays usable because it refers to the row's
    // own memory.
    slots_ = SlotAccess().of(*own);
    slotOfField_ = fieldMapOf(*fields);
  }
  if (std::cmp_greater_equal(field, slotOfField_.size())) return nullptr;
  // A field without a slot has a negative index, which becomes a huge unsigned number and fails
  // the bounds check below.
  const auto slot = static_cast<size_t>(slotOfField_[field]);
  return slot < slots_.size() ? &slots_[slot] : nullptr;
}

HRESULT FdaCoreUtil::SetupIdentityFieldMap(IFields* fields, FieldMap& map) noexcept {
  if (!fields) return E_POINTER;
  return guard([&] {
    check(resetList(map, ask(*fields, &IFields::get_FieldCount)));
    std::iota(map.begin(), map.end(), 0);
  });
}

HRESULT FdaCoreUtil::CopyRowBuffer(IRowBuffer* source, IRowBuffer* target, std::span<const int32_t> map) noexcept {
  if (!source || !target) return E_POINTER;
  // This examines the mapped target fields on every call, so loops over many rows should hold a
  // FieldPlan.
  return guard([&] { FieldPlan(*ask(*target, &IRowBuffer::get_Fields), map).copy(*source, *target); });
}

}  // namespace vorn
