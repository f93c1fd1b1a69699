// One row of a record set on its way to or from a stream or an XML document.
#include <vorn/class_ids.h>
#include <vorn/geometry.h>
#include <vorn/records.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "platform/values/text_literal.h"
#include "records/values/value_exchange.h"

namespace vorn {
namespace {

// The field defines the spatial reference, so a geometry is saved without it. The geometry may belong to a live
// row, so a copy is changed.
Variant streamedValue(Variant value) {
  if (value.vt != VT_UNKNOWN) return value;
  if (auto bytes = blobAsByteArray(value)) return *std::move(bytes);
  const auto geometry = query<IGeometry>(value.punkVal);
  if (!geometry || !ask(*geometry, &IGeometry::get_SpatialReference)) return value;
  Ref<IGeometry> copy;
  check(copyObject(geometry.get(), copy));
  check(copy->putref_SpatialReference(nullptr));
  return copy;
}

}  // namespace

class Record final : public Implements<Record, IRecord, XmlDocumented, Streamed, Also<IPersist, IPersistStream>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Record, .name = u"Record", .xmlType = u"Record"};
  static const StreamForm<Record> streamForm;
  static const DocumentForm<Record> documentForm;
  Record() { check(create(CLSID_ValueArray, values_)); }

  HRESULT get_Count(int32_t* count) noexcept override { return values_->get_Count(count); }
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override { return values_->get_Element(index, value); }
  HRESULT AddValue(const VARIANT* value) noexcept override {
    dirty_ = true;
    return values_->Add(value);
  }
  HRESULT put_Value(int32_t index, const VARIANT* value) noexcept override {
    dirty_ = true;
    return values_->put_Element(index, value);
  }

  // Returns S_FALSE and keeps the values if the element has none.
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (int32_t index = 0; data && data->Find(u"Values"_bstr, &index) != S_OK) return S_FALSE;
    return XmlDocumented::Body<Record>::Deserialize(data);
  }

 private:
  HRESULT replaceValues(IVariantArray* values) noexcept {
    return values ? store(values_, values) : values_->RemoveAll();
  }

  static HRESULT saveValues(const Record& self, IStream* stream) noexcept {
    return guard([&] {
      const int32_t count = ask(*self.values_, &IVariantArray::get_Count);
      check(write(stream, count));
      for (int32_t i = 0; i < count; ++i) {
        Variant value;
        check(self.values_->get_Element(i, value.out()));
        check(write(stream, streamedValue(std::move(value))));
      }
    });
  }
  // After a failure the record keeps the values read so far.
  static HRESULT loadValues(Record& self, IStream* stream) noexcept {
    return guard([&] {
      int32_t count = 0;
      check(read(stream, count));
      if (count < 0) throw Failure(E_FAIL, u"The record has a negative number of values.");
      check(self.values_->RemoveAll());
      for (; count > 0; --count) {
        Variant value;
        check(read(stream, value));
        byteArrayToBlob(value);
        check(self.values_->Add(&value));
      }
    });
  }

  Ref<IVariantArray> values_;  // never null
};

const StreamForm<Record> Record::streamForm({1}, {{saveValues, loadValues}});
const DocumentForm<Record> Record::documentForm = {
    {u"Values", nullptr, u"ArrayOfValue", &Record::values_, &Record::replaceValues},
};

}  // namespace vorn
