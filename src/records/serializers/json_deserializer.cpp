// Reads a spatial reference or a geometry from a JSON document.
#include <vorn/record_serializers.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "records/serializers/json_objects.h"

namespace vorn {

// Hands out spatial references and geometries from the documents of one reader, which Init must
// supply first. Each read goes through `document`, which moves on to the reader's next document if
// there is one and otherwise uses the last one again. ReadObject picks the kind by interface id,
// while the other two read methods name it directly.
class JSONDeserializerGdb final
    : public Implements<JSONDeserializerGdb, IJSONDeserializer, Also<IExternalDeserializer, IJSONDeserializer>,
                        IExternalDeserializerGdb> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_JSONDeserializerGdb, .name = u"JSONDeserializerGdb", .errorSource = u"vorn.JSONDeserializerGdb"};

  HRESULT Init(IJSONReader* reader, IPropertySet*) noexcept override {
    json_ = nullptr;
    return store(reader_, reader);
  }
  HRESULT get_Reader(IJSONReader** reader) noexcept override { return answer(reader, reader_); }
  HRESULT ReadObject(const Guid& kind, IPropertySet*, IUnknown** object) noexcept override {
    RETURN_IF_FAILED(clearOut(object));
    const vornGeometryType type = jsonGeometryTypeOf(kind);
    // vornGeometryNull results for a spatial reference as well as for an unsupported interface, so
    // the id itself must tell them apart.
    if (type == vornGeometryNull && kind != ISpatialReference::iid) return E_NOTIMPL;
    return produce<IExternalDeserializer>(object, [&] {
      return type == vornGeometryNull ? query<IUnknown>(readReference()) : query<IUnknown>(readGeometry(type));
    });
  }

  HRESULT ReadSpatialReference(ISpatialReference** reference) noexcept override {
    return produce<IExternalDeserializerGdb>(reference, [&] { return readReference(); });
  }
  HRESULT ReadGeometry(vornGeometryType type, IGeometry** geometry) noexcept override {
    return produce<IExternalDeserializerGdb>(geometry, [&] { return readGeometry(type); });
  }

 private:
  Ref<ISpatialReference> readReference() {
    Ref<ISpatialReference> reference;
    check(converter_->ReadSpatialReference(&document(), reference.out()));
    return reference;
  }
  Ref<IGeometry> readGeometry(vornGeometryType type) { return readJsonGeometry(*converter_, document(), type); }

  IJSONObject& document() {
    Ref<IJSONObject> next;
    const HRESULT result = reader_ ? reader_->ReadObject(nullptr, next.out()) : S_FALSE;
    // S_FALSE keeps the current document, so a reference and then a geometry can come from the
    // same one. On any other result the old document is dropped before `check` can throw, and a
    // later S_FALSE cannot bring it back.
    if (result != S_FALSE) json_ = next;
    check(result);
    if (!json_) throw Failure(E_UNEXPECTED, u"The deserializer has no document.");
    // The result is valid until the next call or Init, because json_ holds the document.
    return *json_;
  }

  const Ref<IJSONConverterGeometry> converter_ = newGeometryConverter();
  Ref<IJSONReader> reader_;
  Ref<IJSONObject> json_;  // the last document of the reader; null if it could not be read
};

}  // namespace vorn
