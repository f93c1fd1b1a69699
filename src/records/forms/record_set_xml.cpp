// The two XML forms of a record set. They have the same elements, so each reads what the other writes:
//
//   <RecordSet> <Fields/> <Records> <Record> <Values> <Value/>... </Values> </Record>... </Records> </RecordSet>
#include <map>

#include <vorn/geometry_exchange.h>

#include "framework/documents/document.h"
#include "framework/text/text.h"
#include "platform/values/text_literal.h"
#include "records/forms/records.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"
#include "records/set/record_walk.h"
#include "records/values/value_exchange.h"

namespace vorn {
namespace {

constexpr BSTR kRecordSet = u"RecordSet"_bstr, kFields = u"Fields"_bstr, kRecords = u"Records"_bstr,
               kRecordsType = u"ArrayOfRecord"_bstr, kRecord = u"Record"_bstr, kValues = u"Values"_bstr,
               kValuesType = u"ArrayOfValue"_bstr, kValue = u"Value"_bstr;

// Writes the element of one record set. Methods throw on a failure.
class ElementWriter {
 public:
  // write sets a flag on this object, so a caller that passes none gets a private one. A caller's
  // own object keeps the flag after the write.
  ElementWriter(RecordSet& set, IXMLWriter& writer, IPropertySet* properties, IXMLFlags* flags)
      : state_(set.state()),
        walk_(set, {.selection = FieldSelection::Fetched}),
        writer_(writer),
        properties_(properties),
        flags_(flags ? flags : createOrThrow<IXMLFlags>(CLSID_XMLFlags)) {}

  void write(BSTR name, BSTR uri) {
    // Declared before any object is written. Only a write that reaches the last end tag calls
    // keep(); a throw on the way leaves the scope without it.
    PendingRasterFiles files;
    startRoot(view(name).empty() ? kRecordSet : name, uri);
    writeObject(nullptr, walk_.fields().get());
    start(kRecords, typeAttribute(view(kRecordsType)).get());
    // The flag comes after the fields, so it applies to the records but not to the field
    // definitions. Serialize keeps the same order.
    check(flags_->SetFlag(BString(c_bstr_xml_serialize_NoSpatialReference), VARIANT_TRUE));
    // Rows from an enumerator are serialized as whole Record objects. Other rows go through
    // writeRows, which writes the same elements by hand, needs no Record for a row, and is the
    // only branch that calls the listeners.
    if (state_.source.enumerator()) {
      while (walk_.next()) writeObject(nullptr, recordOf(walk_.values()).get());
    } else {
      writeRows();
    }
    end();
    end();
    files.keep();
  }

 private:
  // Declares the namespaces that the enclosing elements have not.
  void startRoot(BSTR name, BSTR uri) {
    const auto namespaces = createOrThrow<IXMLNamespaces>(CLSID_XMLNamespaces);
    // Reuses a prefix that is already in scope and declares the preferred one only when the lookup
    // finds none.
    const auto prefixFor = [&](std::u16string_view wanted, const char16_t* preferred) {
      BString prefix;
      if (hasValue(writer_.LookupPrefix(BString(wanted), prefix.out()))) return prefix.str();
      check(namespaces->AddNamespace(BString(preferred), BString(wanted)));
      return std::u16string(preferred);
    };
    if (!view(uri).empty()) prefixFor(view(uri), u"ns");
    prefixFor(c_xml_ns_xsi, c_bstr_xml_nsprefix_xsi);
    prefixFor(c_xml_ns_xsd, c_bstr_xml_nsprefix_xsd);
    const std::u16string selected = XmlNamespaceUtil::GetNamespace(properties_);
    // Must be set before the first typeAttribute call, which is in the StartElement below. A
    // prefix "p" becomes "p:" and gives the type "p:RecordSet"; an empty prefix gets no colon and
    // gives plain "RecordSet".
    typePrefix_ = prefixFor(selected.empty() ? c_xml_ns_vorn : selected, c_bstr_xml_nsprefix_vorn);
    if (!typePrefix_.empty()) typePrefix_ += u':';
    check(writer_.StartElement(name, uri, typeAttribute(view(kRecordSet)).get(), namespaces.get(), VARIANT_FALSE));
  }

  void writeRows() {
    // These attributes are the same for every row, so they are created once, before the loop.
    const auto recordType = typeAttribute(view(kRecord)), valuesType = typeAttribute(view(kValuesType));
    const int32_t byteField = shapeFieldWrittenAsBytes();
    while (walk_.next()) {
      start(kRecord, recordType.get());
      start(kValues, valuesType.get());
      const std::span<const Variant> values = walk_.values();
      for (int32_t i = 0; i < std::ssize(values); ++i) {
        // A null object pointer also takes this branch, so the two below can use punkVal without a
        // check.
        if (values[i].vt != VT_UNKNOWN || !values[i].punkVal)
          writeSimpleValue(values[i]);
        else if (i == byteField)
          writeShapeBytes(*queryOrThrow<IGeometry>(values[i].punkVal));
        else
          writeObjectValue(values[i]);
      }
      // Runs once per row, while Values and Record are still open. A cancellation throws from here
      // and leaves them open.
      notifyListeners();
      end();
      end();
    }
  }

  // Returns -1 unless the caller asks for bytes and the rows come from a stored feature class.
  int32_t shapeFieldWrittenAsBytes() const {
    VARIANT_BOOL wanted = VARIANT_FALSE;
    // A flag that cannot be read counts as not set, and shapes are then written as objects.
    if (!hasValue(flags_->GetFlag(BString(c_bstr_xml_serialize_XMLBinary), &wanted)) || !wanted) return -1;
    return query<IFeatureClass>(state_.source.storedTable()) ? walk_.shapeField() : -1;
  }

  // The writer adds xsi:type or xsi:nil.
  void writeSimpleValue(const Variant& value) {
    const Variant null = Variant::null();
    start(kValue, nullptr);
    // An empty variant and a null object pointer are both written as VT_NULL. Other values pass
    // unchanged.
    check(writer_.WriteValue(value.vt == VT_EMPTY || value.vt == VT_UNKNOWN ? &null : &value));
    end();
  }

  void writeObjectValue(const Variant& value) {
    // There are three outcomes: a substitute that is not an object is written as a simple value, a
    // substitute object takes the place of the original, and without a substitute the original
    // object is written.
    const auto substitute = xmlSubstitute(value, properties_, WithoutRasterWorkspace::OmitFile);
    if (substitute && substitute->vt != VT_UNKNOWN) return writeSimpleValue(*substitute);
    writeObject(kValue, substitute ? substitute->punkVal : value.punkVal);
  }

  void writeShapeBytes(IGeometry& shape) {
    const vornGeometryType type = ask(shape, &IGeometry::get_GeometryType);
    // Looks up the type name once per geometry type and keeps the attributes for later rows. An
    // unlisted type throws before the Value element is started.
    Ref<IXMLAttributes>& attributes = shapeTypes_[type];
    if (!attributes) {
      const auto found = std::ranges::find(kXmlByteTypes, type, &XmlByteType::type);
      if (found == std::end(kXmlByteTypes)) throw Failure(E_UNEXPECTED);
      attributes = typeAttribute(found->name);
    }
    Variant bytes;
    check(queryOrThrow<IGeometryBytes>(&shape)->ExportArray(&bytes.parray));
    // The type is set only after the export has succeeded. Until then the variant stays empty and
    // does not claim to hold an array.
    bytes.vt = VT_ARRAY | VT_UI1;
    start(kValue, attributes.get());
    start(bytesElement_, nullptr);
    check(writer_.WriteBytes(bytes.parray));
    end();
    end();
  }

  // A listener that fails does not stop the write. The loop uses an index because a listener may attach others.
  void notifyListeners() const {
    for (size_t i = 0; i < state_.listeners.size(); ++i) {
      // The copied reference keeps the listener alive during its calls, even if it detaches itself
      // in Step and changes the vector.
      const Ref<IRecordProgress> listener = state_.listeners[i];
      static_cast<void>(listener->Step());
      VARIANT_BOOL isCancelled = VARIANT_FALSE;
      // A listener that cannot answer counts as not cancelled.
      if (succeeded(listener->get_IsCancelled(&isCancelled)) && isCancelled) throw Failure(E_ABORT);
    }
  }

  Ref<IXMLAttributes> typeAttribute(std::u16string_view type) const {
    auto attributes = createOrThrow<IXMLAttributes>(CLSID_XMLAttributes);
    check(attributes->AddAttribute(u"type"_bstr, BString(c_xml_ns_xsi), BString(typePrefix_ + std::u16string(type))));
    return attributes;
  }
  void start(BSTR name, IXMLAttributes* attributes) {
    check(writer_.StartElement(name, nullptr, attributes, nullptr, VARIANT_FALSE));
  }
  void end() { check(writer_.EndElement()); }
  void writeObject(BSTR name, IUnknown* object) {
    check(serializer_->WriteObject(&writer_, properties_, flags_.get(), name, nullptr, object));
  }

  const RecordSetState& state_;
  RecordWalk walk_;
  IXMLWriter& writer_;
  IPropertySet* const properties_;
  const Ref<IXMLFlags> flags_;
  const Ref<IXMLSerializer> serializer_ = createOrThrow<IXMLSerializer>(CLSID_XMLSerializer);
  const BString bytesElement_{c_bstr_xml_element_Bytes};
  std::u16string typePrefix_;  // with its colon, or empty
  std::map<vornGeometryType, Ref<IXMLAttributes>> shapeTypes_;
};

}  // namespace

HRESULT RecordSetElement::WriteXMLElement(IXMLWriter* writer, IPropertySet* properties, IXMLFlags* flags, BSTR name,
                                          BSTR uri) noexcept {
  if (!writer) return E_POINTER;
  const HRESULT result = guard([&] { ElementWriter(recordSet(), *writer, properties, flags).write(name, uri); });
  // The elements stay open, so that the output cannot be taken for a complete document.
  if (failed(result)) static_cast<void>(writer->Flush());
  // The result of Flush is dropped, so the caller gets the failure that stopped the write.
  return result;
}

// Reads forward through the stream: the fields first, since the loader needs them, then one record
// at a time. The loader commits only after the root element has been left, so a malformed or
// truncated document throws before commit.
HRESULT RecordSetElement::ReadXMLElement(IXMLReader* reader, IPropertySet* properties, IXMLFlags* flags) noexcept {
  if (!reader) return E_POINTER;
  return guard([&] {
    const auto serializer = createOrThrow<IXMLSerializer>(CLSID_XMLSerializer);
    const auto readObject = [&] {
      Ref<IUnknown> object;
      check(serializer->ReadObject(reader, properties, flags, object.out()));
      return object;
    };
    const auto hasElement = [&] { return ask(*reader, &IXMLReader::get_HasElement); };

    check(reader->EnterElement());
    if (!hasElement() || !FoldCaseEqual()(ask(*reader, &IXMLReader::get_LocalName).view(), view(kFields)))
      throw Failure(E_FAIL, u"The record set does not begin with its fields.");
    RecordLoader loader(recordSet(), *loadedFields(readObject().get()));
    // A root that holds only fields is accepted, and the loader then commits without any record.
    if (fetched(reader->NextElement())) {
      check(reader->EnterElement());
      for (int64_t number = 1; hasElement(); ++number) {
        const auto record = queryOrThrow<IRecord>(readObject());
        // The stream does not tell the number of records in advance, so the expected count grows
        // with each one: 1, 2, 3. Deserialize knows the total and passes it once.
        loader.expect(number);
        loader.add(*record);
        // The result is checked only for failure; hasElement ends the loop after the last record.
        check(reader->NextElement());
      }
      check(reader->LeaveElement());
    }
    check(reader->LeaveElement());
    loader.commit();
  });
}

HRESULT RecordSetDocument::Serialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  return guard([&] {
    check(data->put_TypeName(kRecordSet));
    check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
    // All records stay in the array until the walk is over and share the objects among the values,
    // so the walk must not reuse its objects from row to row.
    RecordWalk walk(recordSet(), {.recycling = false});
    check(data->AddObject(kFields, walk.fields().get()));
    check(data->SetFlag(BString(c_bstr_xml_serialize_NoSpatialReference), VARIANT_TRUE));
    const auto records = createOrThrow<IRecordArray>(CLSID_RecordArray);
    while (walk.next()) check(records->Add(recordOf(walk.values()).get()));
    // Covers only the call that writes the records; keep() is reached only if that call succeeds.
    PendingRasterFiles files;
    check(data->AddObject(kRecords, records.get()));
    files.keep();
  });
}

HRESULT RecordSetDocument::Deserialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  int32_t index = 0;
  // Without fields the answer is S_FALSE, and no loader is created for the record set.
  if (data->Find(kFields, &index) != S_OK) return S_FALSE;
  return guard([&] {
    const BString uri(c_xml_ns_vorn);
    Ref<IUnknown> fields, records;
    check(data->GetObject(index, uri, kFields, fields.out()));
    RecordLoader loader(recordSet(), *loadedFields(fields.get()));
    // The records are optional. If they are absent, the pointer stays null and the loader commits
    // the fields with no rows.
    if (data->Find(kRecords, &index) == S_OK) check(data->GetObject(index, uri, kRecordsType, records.out()));
    if (records) {
      const auto array = queryOrThrow<IRecordArray>(records);
      loader.expect(ask(*array, &IRecordArray::get_Count));
      loader.add(*array);
    }
    loader.commit();
  });
}

}  // namespace vorn
