/*
 * Copies the values of one row into another along a map from source to target field indexes.
 * CopyRowBuffer clones values that are objects, and CopyTarget then chooses the way of writing
 * that each target field allows. The first shape is held back until all other fields are written.
 */
#include "core/row_copy.h"

#include <numeric>

#include "core/cloning.h"
#include "core/errors.h"
#include "platform/answer.h"
#include "platform/variant.h"

namespace vorn {
namespace {

Variant valueAt(IRowBuffer& row, int32_t index) {
  Variant value;
  check(row.get_Value(index, value.out()));
  return value;
}

// Shapes, blobs and timestamps are changed in place, by clients and by recycling cursors.
Variant ownValueAt(IRowBuffer& row, int32_t index) {
  Variant value = valueAt(row, index);
  const Ref<IUnknown> copy = value.vt == VT_UNKNOWN ? cloneObject(value.punkVal) : nullptr;
  if (copy) value = copy;
  return value;
}

class CopyTarget {
 public:
  explicit CopyTarget(IRowBuffer& row)
      : row_(row), inside_(query<IRowBufferImpl>(&row)), fields_(ask(row, &IRowBuffer::get_Fields)) {}

  Ref<IField> field(int32_t index) const {
    Ref<IField> found;
    check(fields_->get_Field(index, found.out()));
    return found;
  }

  // Editable fields, and all fields of a row without IRowBufferImpl, go through the public
  // put_Value. Ids and fields that are not editable need the internal interface.
  HRESULT write(int32_t index, IField& field, vornFieldType type, Variant value) const {
    const bool isId = type == vornFieldTypeOID || type == vornFieldTypeGlobalID;
    if (value.vt == VT_EMPTY || (isId && value.isNull())) {
      // Null onto null is no change, so a null id does not fail in a new row.
      if (valueAt(row_, index).isNull()) return S_OK;
      value = Variant::null();
    }
    if (!inside_ || (!isId && ask(field, &IField::get_Editable))) return row_.put_Value(index, &value);
    if (!isId) return inside_->WriteValue(index, &value);
    if (type == vornFieldTypeGlobalID && value.vt == VT_BSTR) return inside_->PutGuidValue(index, value.bstrVal);
    if (const auto oid = wholeNumberOf(value); oid && type == vornFieldTypeOID) return inside_->PutOID64(*oid);
    // Reached by ids only: a null that would replace an existing id, or a value of the wrong type.
    return fail<IRowBuffer>(value.isNull() ? error::FieldNotNullable : error::ValueTypeMismatch,
                            ask(field, &IField::get_Name).view());
  }

 private:
  IRowBuffer& row_;
  const Ref<IRowBufferImpl> inside_;
  const Ref<IFields> fields_;
};

}  // namespace

// Three fields give the map 0, 1, 2.
HRESULT FdaCoreUtil::SetupIdentityFieldMap(IFields* fields, std::vector<int32_t>& map) noexcept {
  if (!fields) return E_POINTER;
  return guard([&] {
    map.resize(ask(*fields, &IFields::get_FieldCount));
    std::iota(map.begin(), map.end(), 0);
  });
}

HRESULT FdaCoreUtil::CopyRowBuffer(IRowBuffer* source, IRowBuffer* target, std::span<const int32_t> map) noexcept {
  if (!source || !target) return E_POINTER;
  return guard([&] {
    const CopyTarget to(*target);
    int32_t shape = -1;
    const auto copy = [&](int32_t from, IField& field, vornFieldType type) {
      check(to.write(map[from], field, type, ownValueAt(*source, from)));
    };
    for (int32_t from = 0; from < std::ssize(map); ++from) {
      // With the map 2, -1, 0, source field 0 goes to target field 2, field 1 is skipped and field
      // 2 goes to field 0.
      if (map[from] == -1) continue;
      const Ref<IField> field = to.field(map[from]);
      const vornFieldType type = ask(*field, &IField::get_Type);
      if (type == vornFieldTypeGeometry && shape == -1)
        shape = from;
      else
        copy(from, *field, type);
    }
    // Last: it brings the area and the length that it has in the target's system.
    if (shape != -1) copy(shape, *to.field(map[shape]), vornFieldTypeGeometry);
  });
}

}  // namespace vorn
