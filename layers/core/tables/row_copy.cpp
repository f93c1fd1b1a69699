#include "core/tables/row_copy.h"

#include <numeric>

#include <vorn/geometry.h>
#include <vorn/streams.h>

#include "core/errors.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

Variant valueAt(IRowBuffer& row, int32_t index) {
  Variant value;
  check(row.get_Value(index, value.out()));
  return value;
}

// Clones object values, because clients and recycling cursors change shapes, blobs and timestamps in place.
Variant clonedValueAt(IRowBuffer& row, int32_t index) {
  Variant value = valueAt(row, index);
  const Ref<IUnknown> copy = value.vt == VT_UNKNOWN ? cloneObject(value.punkVal) : nullptr;
  if (copy) value = copy;
  return value;
}

class CopyTarget {
 public:
  explicit CopyTarget(IRowBuffer& row)
      : row_(row), impl_(query<IRowBufferImpl>(&row)), fields_(ask(row, &IRowBuffer::get_Fields)) {}

  Ref<IField> field(int32_t index) const {
    Ref<IField> found;
    check(fields_->get_Field(index, found.out()));
    return found;
  }

  HRESULT write(int32_t index, IField& field, vornFieldType type, const Variant& value) const {
    const bool isId = type == vornFieldTypeOID || type == vornFieldTypeGlobalID;
    if (value.vt == VT_EMPTY || (isId && value.isNull())) return unset(index);
    if (!impl_ || (!isId && ask(field, &IField::get_Editable))) return row_.put_Value(index, &value);
    if (const auto feature = type == vornFieldTypeGeometry ? query<IFeatureBufferImpl>(&row_) : nullptr)
      if (const auto shape = value.vt == VT_UNKNOWN ? query<IGeometry>(value.punkVal) : nullptr)
        return feature->SetShape(shape.get());
    if (!isId) return impl_->WriteValue(index, &value);
    if (type == vornFieldTypeGlobalID && value.vt == VT_BSTR) return impl_->PutGuidValue(index, value.bstrVal);
    if (const auto oid = wholeNumberOf(value); oid && type == vornFieldTypeOID) return impl_->PutOID64(*oid);
    return refuse<IRowBuffer>(error::ValueTypeMismatch, ask(field, &IField::get_Name).view());
  }

 private:
  // No method unsets a value, so this clears its slot directly. A row implemented by a host gets null instead.
  HRESULT unset(int32_t index) const {
    if (valueAt(row_, index).vt == VT_EMPTY) return S_OK;
    const auto own = query<IRowSetup>(&row_);
    const auto places = query<IFieldsInfo>(fields_);
    if (const Variant null = Variant::null(); !own || !places) return row_.put_Value(index, &null);
    int32_t* slotOfField = nullptr;
    void* slots = nullptr;
    uint32_t size = 0;
    Ref<IByteBufferStream> carrier;
    check(places->get_FieldMap(&slotOfField));
    check(create(CLSID_MemoryStream, carrier));
    check(own->CopyValuesTo(carrier.get()));
    check(carrier->GetBuffer(&slots, &size));
    const auto slot = static_cast<size_t>(slotOfField[index]);
    if (slot >= size / sizeof(RowValueSlot)) return refuse<IRowBuffer>(error::IndexOutOfRange);
    return VariantClear(&static_cast<RowValueSlot*>(slots)[slot].value);
  }

  IRowBuffer& row_;
  const Ref<IRowBufferImpl> impl_;
  const Ref<IFields> fields_;
};

}  // namespace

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
      check(to.write(map[from], field, type, clonedValueAt(*source, from)));
    };
    for (int32_t from = 0; from < std::ssize(map); ++from) {
      if (map[from] == -1) continue;
      const Ref<IField> field = to.field(map[from]);
      const vornFieldType type = ask(*field, &IField::get_Type);
      if (type == vornFieldTypeGeometry && shape == -1)
        shape = from;
      else
        copy(from, *field, type);
    }
    // The shape is copied last, because setting it recomputes area and length in the target's spatial reference.
    if (shape != -1) copy(shape, *to.field(map[shape]), vornFieldTypeGeometry);
  });
}

}  // namespace vorn
