// The JSON and the AMF serializer, which differ only in their writer.
#include <vorn/record_serializers.h>
#include <vorn/record_sets.h>
#include <vorn/rows.h>

#include "core/tables/row_copy.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"
#include "records/serializers/format_names.h"
#include "records/serializers/json_objects.h"
#include "records/serializers/result_writer.h"
#include "records/serializers/serializer_options.h"

namespace vorn {

// Self supplies `writerClass`, the class id of a Writer.
template <class Self, class Front, class Writer>
class SerializerGdb
    : public Implements<Self, Front, Also<IExternalSerializer, Front>,
                        Also<IExternalSerializerGdb, IExternalSerializerGdb2>, IExternalSerializerGdb2> {
 public:
  // Has to succeed with a writer before the Write methods can be used, since withWriter refuses to
  // run without one. A writer of another format is refused before writer_ changes, so an earlier
  // one stays in use. A null writer is accepted and clears writer_.
  HRESULT Init(IUnknown* writer, IPropertySet* options) noexcept override {
    const auto own = query<Writer>(writer);
    if (writer && !own) return refuse<Front>(E_NOINTERFACE, u"The writer is for another format.");
    writer_ = own;
    return guard([&] { omitGeometry_ = serializer_option::omitsGeometry(options); });
  }
  HRESULT get_Writer(IUnknown** writer) noexcept override { return answer(writer, writer_); }
  // The first interface in this order that the object answers to decides what is written. A row
  // gives E_NOTIMPL here and can be written through WriteRow. What is left goes to
  // writeOtherObject, which a subclass may override.
  HRESULT WriteObject(IUnknown* object, IPropertySet* options) noexcept override {
    if (!object) return E_POINTER;
    return guard([&] {
      const BString name = serializer_option::name(options);
      if (const auto reference = query<ISpatialReference>(object)) return WriteSpatialReference(name, reference.get());
      if (query<IRow>(object)) return E_NOTIMPL;
      if (const auto records = query<IRecordSet>(object))
        return WriteRecordSet(name, records.get(), serializer_option::geometryOptions(options).get());
      return writeOtherObject(*object, options);
    });
  }

  HRESULT WriteSpatialReference(BSTR name, ISpatialReference* reference) noexcept override {
    if (!reference) return E_POINTER;
    return write({}, [&](ResultWriter& out) { out.writeSpatialReference(name, *reference); });
  }
  HRESULT WriteGeometry(BSTR name, IGeometry* geometry) noexcept override {
    if (!geometry) return E_POINTER;
    return write({}, [&](ResultWriter& out) { out.writeGeometry(name, *geometry); });
  }
  HRESULT WriteRow(BSTR name, IRow* row, IFields* fields, SAFEARRAY* indexes,
                   IGeometryResultOptions* options) noexcept override {
    if (!row) return E_POINTER;
    if (indexes && indexes->type != VT_I4) return E_INVALIDARG;
    return write({omitGeometry_, options}, [&](ResultWriter& out) {
      // Held until the row is written, because written refers to this collection if the caller
      // gives no fields.
      const Ref<IFields> own = ask(*row, &IRow::get_Fields);
      IFields& written = fields ? *fields : *own;
      // Position i holds the index in the row of written field i. If the row has ID, NAME, AREA
      // and the caller gives AREA, NAME without indexes, the map becomes {2, 1}. Given indexes
      // take precedence over matching by name, and with neither, each field maps to itself.
      FieldMap map;
      if (indexes)
        std::copy_n(static_cast<const int32_t*>(indexes->data), indexes->count, std::back_inserter(map));
      else if (fields)
        map = mapFieldsByName(*fields, *own);
      else
        check(FdaCoreUtil::SetupIdentityFieldMap(own.get(), map));
      out.writeRow(name, *row, written, map);
    });
  }

  // The shorter forms each call the next longer one with a default, so WriteRecordSetEx4 is the
  // one place that does the work.
  HRESULT WriteRecordSet(BSTR name, IRecordSet* records, IGeometryResultOptions* options) noexcept override {
    return WriteRecordSetEx(name, records, options, VARIANT_FALSE);
  }
  HRESULT WriteRecordSetEx(BSTR name, IRecordSet* records, IGeometryResultOptions* options,
                           VARIANT_BOOL omitGeometry) noexcept override {
    return WriteRecordSetEx2(name, records, options, omitGeometry, nullptr);
  }
  HRESULT WriteRecordSetEx2(BSTR name, IRecordSet* records, IGeometryResultOptions* options, VARIANT_BOOL omitGeometry,
                            int32_t* count) noexcept override {
    return WriteRecordSetEx3(name, records, options, omitGeometry, count, nullptr);
  }
  HRESULT WriteRecordSetEx3(BSTR name, IRecordSet* records, IGeometryResultOptions* options, VARIANT_BOOL omitGeometry,
                            int32_t* count, ISpatialReference* reference) noexcept override {
    return WriteRecordSetEx4(name, records, options, omitGeometry, count, reference, nullptr);
  }
  HRESULT WriteRecordSetEx4(BSTR name, IRecordSet* records, IGeometryResultOptions* options, VARIANT_BOOL omitGeometry,
                            int32_t* count, ISpatialReference* reference, IJSONObject* members) noexcept override {
    // Cleared first, so that the caller reads 0 rows after a refusal or a failure.
    if (count) *count = 0;
    if (!records) return E_POINTER;
    // Geometry is left out if either Init or this call asks for it; a call cannot bring back what
    // Init turned off.
    return write({omitGeometry_ || omitGeometry, options, reference}, [&](ResultWriter& out) {
      const int32_t written = out.writeRecordSet(name, *records, members);
      if (count) *count = written;
    });
  }
  // There is no transform to give, which S_FALSE reports without counting as a failure.
  HRESULT GetQuantizationTransform(IJSONObject** transform) noexcept override {
    RETURN_IF_FAILED(clearOut(transform));
    return S_FALSE;
  }

  HRESULT WriteErrorObject(BSTR name, int32_t code, BSTR message, IStringArray* details) noexcept override {
    return write({}, [&](ResultWriter& out) { out.writeError(name, code, message, details); });
  }
  // Returns the error as bytes from a writer of its own, so it works before Init and leaves the
  // output of writer_ alone.
  HRESULT GetErrorObject(BSTR name, int32_t code, BSTR message, IStringArray* details,
                         SAFEARRAY** bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    return attempt<IExternalSerializerGdb>([&] {
      Ref<Writer> writer;
      check(create(Self::writerClass, writer));
      WriterSink sink(writer);
      // A name is accepted only inside an object, so a named error is wrapped in an outer object
      // that has it as its one member. Without a name the error stands at the top level.
      const bool isMember = !view(name).empty();
      if (isMember) sink.startObject(nullptr);
      ResultWriter(sink, converter_).writeError(name, code, message, details);
      if (isMember) sink.endObject();
      check(writer->GetOutput(bytes));
    });
  }

 protected:
  // Called by WriteObject for an object that is neither a spatial reference, a row nor a record
  // set. The default refuses it.
  virtual HRESULT writeOtherObject(IUnknown&, IPropertySet*) { return E_INVALIDARG; }

  // Runs an action that may throw, with the writer.
  template <class Action>
  HRESULT withWriter(Action&& action) noexcept {
    if (!writer_) return refuse<Front>(E_UNEXPECTED, u"The serializer has no writer; call Init first.");
    return attempt<IExternalSerializerGdb>([&] { return action(writer_); });
  }
  // Builds a new sink and ResultWriter for each call, so the parameters of one call do not reach
  // the next. Only writer_ lives on, which lets successive calls continue the same output.
  template <class Action>
  HRESULT write(ResultParameters parameters, Action&& action) noexcept {
    return withWriter([&](const Ref<Writer>& writer) {
      WriterSink sink(writer);
      ResultWriter out(sink, converter_, parameters);
      action(out);
    });
  }

  Ref<Writer> writer_;

 private:
  const Ref<IJSONConverterGeometry> converter_ = newGeometryConverter();
  bool omitGeometry_ = false;
};

// Extends WriteObject to a collection of fields, which becomes an array. The array is opened and
// closed here, since writeFieldElements writes just its elements.
class JSONSerializerGdb final : public SerializerGdb<JSONSerializerGdb, IJSONSerializer, IJSONWriter> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_JSONSerializerGdb, .name = u"JSONSerializerGdb", .errorSource = u"vorn.JSONSerializerGdb"};
  static constexpr Guid writerClass = CLSID_JSONWriter;

 private:
  HRESULT writeOtherObject(IUnknown& object, IPropertySet* options) override {
    const auto fields = query<IFields>(&object);
    if (!fields) return E_INVALIDARG;
    return write({.omitGeometry = serializer_option::omitsGeometry(options)}, [&](ResultWriter& out) {
      // The writer refuses a name unless an object is open.
      const HRESULT named = writer_->StartArray(member::kFields);
      // Only E_INVALIDARG leads to a second try without a name; another failure of the first try
      // throws at once.
      check(named == E_INVALIDARG ? writer_->StartArray(nullptr) : named);
      out.writeFieldElements(*fields);
      check(writer_->EndArray());
    });
  }
};

// Adds calls for AMF0 messages and headers, which go straight to the writer and not through a
// ResultWriter. It keeps the default writeOtherObject, so WriteObject refuses a lone collection of
// fields.
class AMFSerializerGdb final : public SerializerGdb<AMFSerializerGdb, IAMFSerializer, IAMFWriter> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_AMFSerializerGdb, .name = u"AMFSerializerGdb", .errorSource = u"vorn.AMFSerializerGdb"};
  static constexpr Guid writerClass = CLSID_AMFWriter;

  HRESULT WriteAMF0MessageVersion(int16_t version) noexcept override {
    return withWriter([&](auto& writer) { return writer->WriteAMF0MessageVersion(version); });
  }
  HRESULT WriteAMF0HeaderCount(int16_t count) noexcept override {
    return withWriter([&](auto& writer) { return writer->WriteAMF0HeaderCount(count); });
  }
  HRESULT WriteAMF0Header(BSTR name, VARIANT_BOOL mustUnderstand, const VARIANT* value) noexcept override {
    return withWriter([&](auto& writer) { return writer->WriteAMF0Header(name, mustUnderstand, value); });
  }
  HRESULT WriteAMF0MessageCount(int16_t count) noexcept override {
    return withWriter([&](auto& writer) { return writer->WriteAMF0MessageCount(count); });
  }
  HRESULT WriteAMF0MessageHeader(BSTR target, BSTR response, int32_t length) noexcept override {
    return withWriter([&](auto& writer) { return writer->WriteAMF0MessageHeader(target, response, length); });
  }
};

}  // namespace vorn
