// Record sets, geometries, domains and errors as JSON and AMF, for web clients. docs/record-set-formats.md describes
// both formats.
//
//   const auto writer = create<IJSONWriter>(CLSID_JSONWriter);
//   const auto serializer = create<IJSONSerializer>(CLSID_JSONSerializerGdb);
//   serializer->Init(writer.get(), nullptr);
//   serializer->WriteObject(recordSet, nullptr);
//   writer->GetOutput(&bytes);
//
// IExternalSerializer::WriteObject accepts a spatial reference or a record set, with the options "Name" and
// "GeometryResultOptions". A row gives E_NOTIMPL, and another object E_INVALIDARG. The JSON serializer also accepts
// IFields, which become the member "fields" of the open object, or else an unnamed array; the option "WriteGeometry"
// set to false leaves the geometry fields out. Among the options of Init, it leaves them out of rows and record sets.
#pragma once

#include <vorn/amf.h>
#include <vorn/class_ids.h>
#include <vorn/external_serializer.h>
#include <vorn/geometry_exchange.h>
#include <vorn/json_reader.h>

namespace vorn {

struct IClassSubtypes;
struct IRecordSet;
struct IRow;
struct IStringArray;

// A serializer whose writer is an IAMFWriter. These methods call the writer's.
struct IAMFSerializer : IExternalSerializer {
  static constexpr Guid iid{"8F6F56FC-A942-44F5-AF7D-5312FDF0C0C6"};
  virtual HRESULT WriteAMF0MessageVersion(int16_t version) noexcept = 0;
  virtual HRESULT WriteAMF0HeaderCount(int16_t count) noexcept = 0;
  virtual HRESULT WriteAMF0Header(BSTR name, VARIANT_BOOL mustUnderstand, const VARIANT* value) noexcept = 0;
  virtual HRESULT WriteAMF0MessageCount(int16_t count) noexcept = 0;
  virtual HRESULT WriteAMF0MessageHeader(BSTR target, BSTR response, int32_t length) noexcept = 0;
};

// Each Write method adds one value to the writer; without a writer it gives E_UNEXPECTED. `name` is the value's name
// inside an object, and null elsewhere. `options` may be null. The caller's rows and shapes are never changed. After a
// failure the document may be incomplete, and the writer then refuses to return it.
struct IExternalSerializerGdb : IUnknown {
  static constexpr Guid iid{"EED3EEA0-A5A5-49E8-B23C-BA29AE21D3DA"};
  virtual HRESULT WriteSpatialReference(BSTR name, ISpatialReference* reference) noexcept = 0;
  virtual HRESULT WriteGeometry(BSTR name, IGeometry* geometry) noexcept = 0;
  // `indexes` holds the index in the row of each of `fields`, as VT_I4. If it is null, the fields are found by name;
  // if `fields` is null too, all of the row's are written.
  virtual HRESULT WriteRow(BSTR name, IRow* row, IFields* fields, SAFEARRAY* indexes,
                           IGeometryResultOptions* options) noexcept = 0;
  virtual HRESULT WriteRecordSet(BSTR name, IRecordSet* records, IGeometryResultOptions* options) noexcept = 0;
  // `details` may be null.
  virtual HRESULT WriteErrorObject(BSTR name, int32_t code, BSTR message, IStringArray* details) noexcept = 0;
  // Returns the error as a document of its own, and does not use the writer. With a name, the document is an object
  // with the error as that member.
  virtual HRESULT GetErrorObject(BSTR name, int32_t code, BSTR message, IStringArray* details,
                                 SAFEARRAY** bytes) noexcept = 0;
};

// Each WriteRecordSetEx method adds a parameter, which may be null if it is a pointer:
//
//   omitGeometry   leaves the geometry fields out
//   count          receives the number of rows written
//   reference      the system into which the shapes are projected, before the options are applied
//   members        is copied into the record set's object; the names of the format's own members give E_INVALIDARG
struct IExternalSerializerGdb2 : IExternalSerializerGdb {
  static constexpr Guid iid{"BD834841-484F-4903-AAAE-0FA26E5206CD"};
  virtual HRESULT WriteRecordSetEx(BSTR name, IRecordSet* records, IGeometryResultOptions* options,
                                   VARIANT_BOOL omitGeometry) noexcept = 0;
  virtual HRESULT WriteRecordSetEx2(BSTR name, IRecordSet* records, IGeometryResultOptions* options,
                                    VARIANT_BOOL omitGeometry, int32_t* count) noexcept = 0;
  // Returns S_FALSE and null, because coordinates are written as they are.
  virtual HRESULT GetQuantizationTransform(IJSONObject** transform) noexcept = 0;
  virtual HRESULT WriteRecordSetEx3(BSTR name, IRecordSet* records, IGeometryResultOptions* options,
                                    VARIANT_BOOL omitGeometry, int32_t* count,
                                    ISpatialReference* reference) noexcept = 0;
  virtual HRESULT WriteRecordSetEx4(BSTR name, IRecordSet* records, IGeometryResultOptions* options,
                                    VARIANT_BOOL omitGeometry, int32_t* count, ISpatialReference* reference,
                                    IJSONObject* members) noexcept = 0;
};

// Reads the reader's document. The deserializer keeps that document until the reader is given another one. Without
// any, the Read methods give E_UNEXPECTED.
struct IExternalDeserializer : IUnknown {
  static constexpr Guid iid{"09134DE8-4147-4564-82BD-6CC18414C389"};
  // `kind` is the id of ISpatialReference, IPoint, IMultipoint, IPolyline, IPolygon or IEnvelope; otherwise E_NOTIMPL.
  virtual HRESULT ReadObject(const Guid& kind, IPropertySet* ignored, IUnknown** object) noexcept = 0;
  virtual HRESULT get_Reader(IJSONReader** reader) noexcept = 0;
  virtual HRESULT Init(IJSONReader* reader, IPropertySet* ignored) noexcept = 0;
};
struct IJSONDeserializer : IExternalDeserializer {
  static constexpr Guid iid{"1E6DC0EB-5C8A-4401-A8AF-BB5602DDFB7E"};
};
struct IExternalDeserializerGdb : IUnknown {
  static constexpr Guid iid{"B3021BE9-C152-4DF8-AA79-3D834190DA67"};
  virtual HRESULT ReadSpatialReference(ISpatialReference** reference) noexcept = 0;
  virtual HRESULT ReadGeometry(vornGeometryType type, IGeometry** geometry) noexcept = 0;
};

struct IJSONConverterGdb : IUnknown {
  static constexpr Guid iid{"F28D230E-0F29-4022-B84F-E7E955A9A873"};
  // Both return a new record set that owns its rows. `fields`, `options` and `properties` may be null. With `fields`,
  // the record set has these instead of the document's, and values are matched by name; by position if the document
  // has no fields. `properties` receives "LimitExceeded", and "FieldNameMap" as IRecordsetImpl::InitFromFields
  // returns it. A document that is an error object gives E_FAIL, with its message in the error information.
  virtual HRESULT ReadRecordSet(IJSONReader* reader, IFields* fields, IPropertySet* options, IRecordSet** records,
                                IPropertySet** properties) noexcept = 0;
  virtual HRESULT ToRecordSet(IJSONObject* json, IFields* fields, IPropertySet* options, IRecordSet** records,
                              IPropertySet** properties) noexcept = 0;
  // Like IExternalSerializerGdb2::WriteRecordSetEx. A null `converter` means the usual one.
  virtual HRESULT WriteRecordSet(IJSONWriter* writer, IJSONConverterGeometry* converter, IPropertySet* options,
                                 BSTR name, IRecordSet* records, IGeometryResultOptions* geometryOptions,
                                 VARIANT_BOOL omitGeometry) noexcept = 0;

  // These add members to `json`. With `nameOnly`, a domain has only the member "name".
  virtual HRESULT WriteDomain(IDomain* domain, IJSONObject* json) noexcept = 0;
  virtual HRESULT WriteDomainEx(IDomain* domain, VARIANT_BOOL nameOnly, IJSONObject* json) noexcept = 0;
  // Without `nameOnly`, a domain of the same name as `fieldDomain`, which may be null, gives {"type": "inherited"}.
  virtual HRESULT DomainToJSON(IDomain* domain, IDomain* fieldDomain, VARIANT_BOOL nameOnly,
                               IJSONObject* json) noexcept = 0;
  // Adds "code", "name", and the subtype's "defaultValues" and "domains" by field name.
  virtual HRESULT SubtypesToJSON(IClassSubtypes* subtypes, int32_t code, BSTR name, IFields* fields,
                                 VARIANT_BOOL nameOnly, IJSONObject* json) noexcept = 0;
};

}  // namespace vorn
