/*
 * Drives the library's parsers with fuzzed bytes. A constant table pairs a name with a function
 * that consumes one input and a function that builds starting inputs, and callers get it through a
 * single accessor. A reader typically parses the input, writes or uses the result, and treats
 * rejection as an ordinary end of the run: it ignores a failed result, returns, or lets check stop
 * it. Where accepted data has to keep a property, such as surviving another round trip, the reader
 * calls std::abort, so that a broken property shows up as a crash. Seeds come mostly from sample
 * objects, saved in the same form that the matching reader takes.
 */
#include "fuzz/readers.h"

#include <cstdlib>
#include <regex>
#include <sstream>

#include <vorn/attachments.h>
#include <vorn/class_ids.h>
#include <vorn/contingent_values.h>
#include <vorn/data_elements.h>
#include <vorn/geometry_editing.h>
#include <vorn/geometry_exchange.h>
#include <vorn/integer_map.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/record_serializers.h>
#include <vorn/record_sets.h>
#include <vorn/rows.h>
#include <vorn/streams.h>
#include <vorn/text_file_fields.h>
#include <vorn/time_values.h>
#include <vorn/workspace_connections.h>
#include <vorn/xml_streams.h>

#include "catalog/values/item_definition.h"
#include "catalog/values/stored_xml.h"
#include "core/sql/sql_query.h"
#include "framework/documents/document.h"
#include "framework/files/private_files.h"
#include "framework/streams/stream.h"
#include "fuzz/odd_calls.h"
#include "location/lines.h"
#include "platform/component.h"
#include "platform/values/byte_array.h"
#include "support/class_samples.h"
#include "support/geometry_documents.h"
#include "support/set_transfer.h"
#include "support/stream_bytes.h"

namespace vorn {
namespace {

// One seed for each sample that can be saved this way.
template <class Save>
std::vector<std::string> savedSamples(Save&& save) {
  // Calls save for each sample with a new, empty string. A save that fails drops the sample, along
  // with anything it had already written to that string, so the list can be shorter than the list
  // of samples.
  std::vector<std::string> seeds;
  for (const auto& [name, object] : classSamples()) {
    std::string seed;
    if (succeeded(save(object.get(), seed))) seeds.push_back(std::move(seed));
  }
  return seeds;
}

// --- Streams --------------------------------------------------------------------------------------

void readStream(std::string_view input) {
  // A load can succeed and still give no object, hence the second test. The save goes to a new
  // stream and its result is ignored, because an object that was loaded from odd bytes may well
  // refuse to be saved.
  Ref<IUnknown> object;
  if (succeeded(LoadObject(reinterpret_cast<void**>(object.out()), IUnknown::iid, streamOf(input).get())) && object)
    static_cast<void>(SaveObject(object.get(), streamOf({}).get(), true));
}

// Gives the bytes that SaveObject writes, which is the form that readStream hands to LoadObject. A
// failure here makes savedSamples skip the object.
HRESULT saveStream(IUnknown* object, std::string& seed) {
  const auto stream = streamOf({});
  RETURN_IF_FAILED(SaveObject(object, stream.get(), true));
  // Writing leaves the position behind the last byte. Without going back to the start, there would
  // be nothing left to measure or to read.
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  seed.resize(bytesLeft(stream.get()));
  return QxStreamRead(stream.get(), seed.data(), static_cast<uint32_t>(seed.size()));
}

// --- Documents ------------------------------------------------------------------------------------

HRESULT saveDocument(IUnknown* object, std::string& xml) { return saveXml(object, u"Object", nullptr, xml); }

// Uses the same saving function as the seeds, so a loaded object is written in the form from which
// the corpus started.
void readXml(std::string_view input) {
  Ref<IUnknown> object;
  std::string xml;
  if (succeeded(loadXml(input, nullptr, object)) && object) static_cast<void>(saveDocument(object.get(), xml));
}

// Record sets read their element piece by piece here, and all other objects from a tree of it.
void readXmlStream(std::string_view input) {
  // Here the serializer pulls from an XML reader on the stream, whereas readXml hands the whole
  // text to loadXml. Both targets start from the same seeds.
  const auto reader = made<IXMLReader>(CLSID_XMLReader);
  const auto serializer = made<IXMLSerializer>(CLSID_XMLSerializer);
  Ref<IUnknown> object;
  if (failed(reader->SetStream(streamOf(input).get())) ||
      failed(serializer->ReadObject(reader.get(), nullptr, nullptr, object.out())))
    return;
  // The object is written through a separate writer into a stream that is then dropped. Only the
  // act of writing matters, so the result is ignored.
  const auto writer = made<IXMLWriter>(CLSID_XMLWriter);
  check(writer->SetStream(streamOf({}).get()));
  static_cast<void>(serializer->WriteObject(writer.get(), nullptr, nullptr, nullptr, nullptr, object.get()));
}

// The first line names the class that reads the rest.
void readJson(std::string_view input) {
  // Without a newline, find returns npos, and the minimum turns that into the size of the input:
  // the whole input is then the class name and the JSON is empty. For "A\n{}", line is 1, the name
  // is "A" and the rest is "\n{}". The newline stays in front of the JSON, where it is plain white
  // space.
  const size_t line = std::min(input.find('\n'), input.size());
  Guid clsid;
  // An unknown name ends the run before an object is created, so mutations of the first line are
  // useful only if they give another known name.
  if (!findXmlType(toUtf16(input.substr(0, line)), clsid)) return;
  const auto object = create<IUnknown>(clsid);
  std::u16string json;
  if (succeeded(loadJson(toUtf16(input.substr(line)), nullptr, object.get())))
    static_cast<void>(saveJson(object.get(), nullptr, json));
}

// Puts the class name and a newline in front of the JSON, because readJson needs the name to
// create the object that it fills.
std::vector<std::string> jsonSeeds() {
  return savedSamples([](IUnknown* object, std::string& seed) {
    std::u16string json;
    RETURN_IF_FAILED(saveJson(object, nullptr, json));
    void* self = nullptr;
    // Asks for the implementation itself and not for an interface, since the XML name of the class
    // is in its class information.
    RETURN_IF_FAILED(object->QueryInterface(Unknown::implementationId, &self));
    const char16_t* type = static_cast<Unknown*>(self)->classInfo().xmlType;
    // QueryInterface added a reference that no Ref holds, so it must be given back by hand, and
    // before the return below. The caller still holds the object.
    object->Release();
    // A class without an XML name could not be found again by readJson, so it gives no seed.
    if (!type) return E_FAIL;
    seed = toUtf8(type) + '\n' + toUtf8(json);
    return S_OK;
  });
}

// --- Record sets as JSON, and coordinates as text -------------------------------------------------

void readRecordSetJson(std::string_view input) {
  // Turns JSON into a record set and then writes that set with the AMF serializer, so that one
  // input tests both conversions. Each step needs the result of the one before, and check ends the
  // run at the first failure.
  const auto reader = made<IJSONReader>(CLSID_JSONReader);
  check(reader->SetStream(streamOf(input).get()));
  Ref<IRecordSet> records;
  check(made<IJSONConverterGdb>(CLSID_JSONConverterGdb)
            ->ReadRecordSet(reader.get(), nullptr, nullptr, records.out(), nullptr));
  const auto serializer = made<IExternalSerializer>(CLSID_AMFSerializerGdb);
  check(serializer->Init(made<IAMFWriter>(CLSID_AMFWriter).get(), nullptr));
  check(serializer->WriteObject(records.get(), nullptr));
}

std::vector<std::string> recordSetJsonSeeds() {
  // The first part of each pair continues the text "vornFieldType" and closes the quote itself,
  // which lets the geometry entry add its geometryDef after the type. The second part is the value
  // as JSON. Infinity is a string there, because JSON has no number for it.
  const std::pair<std::string, std::string> values[] = {
      {"Integer\"", "7"},
      {"Single\"", R"("INF")"},
      {"Date\"", "1714979289123"},
      {"Raster\"", R"("AP8=")"},
      {"GlobalID\"", R"("{00000000-AAAA-4BBB-8CCC-000000001000}")"},
      {"TimestampOffset\"", R"("2024-05-06T07:08:09+02:00")"},
      {R"(Geometry","geometryDef":{"geometryType":"vornGeometryPolyline"})", R"({"coordinates":[[[0,0],[1,1]]]})"},
  };
  std::vector<std::string> seeds;
  // For the first pair this gives a field T.F of type vornFieldTypeInteger and the rows [1,7] and
  // [2,null]. The second row makes sure that each type is also read with a null value.
  for (const auto& [type, value] : values)
    seeds.push_back(R"({"fields":[{"name":"ID","type":"vornFieldTypeOID"},{"name":"T.F","type":"vornFieldType)" + type +
                    R"(}],"rows":[[1,)" + value + R"(],[2,null]],"limitExceeded":true})");
  return seeds;
}

// A string that is recognized must also be parsed.
void readLatLong(std::string_view input) {
  const auto helper = made<ITextFileFieldHelper>(CLSID_TextFileFieldHelper);
  const BString text(toUtf16(input));
  VARIANT_BOOL isRecognized = VARIANT_FALSE;
  double first = 0;
  // A failure of the test itself ends the run. The abort below therefore compares two answers
  // about the same text, and a text that is not recognized may fail to parse or not.
  check(helper->IsLatLong(text, &isRecognized));
  if (failed(helper->ParseFirstValue(text, &first)) && isRecognized) std::abort();
}

// --- SQL ------------------------------------------------------------------------------------------

void readSql(std::string_view input) {
  // Gives the same text to three separate consumers: the translation of clauses, the parser of
  // table lists and the query. The first two may reject it without keeping the query from being
  // tried.
  const std::u16string text = toUtf16(input);
  std::u16string translated;
  static_cast<void>(MerivalUtil::TranslateClause(text, translated));
  static_cast<void>(SqlParse::ParseTableList(text));
  SqlQuery query(text);
  // The number of columns is taken once and used for both the types and the values, so the two
  // lists have the same length. With two columns, the types are two integers and the values are 7
  // and 7.
  const size_t columns = query.QueryExpressionColumns().size();
  if (!query.IsValid()) return;
  query.SetColumnTypes(std::vector(columns, vornFieldTypeInteger));
  // Validity is tested again because setting the column types can make a query invalid that was
  // valid as plain text.
  if (query.IsValid()) static_cast<void>(query.EvaluateExpression(std::vector(columns, Variant(int32_t{7}))));
}

// Each seed leads into other parts of the grammar, such as quoted names, a subquery, a doubled
// quote inside a string or a blob literal. Mutations would rarely build these from nothing.
std::vector<std::string> sqlSeeds() {
  return {
      "Name LIKE 'a%' AND (Size BETWEEN 1 AND 5 OR Size IS NOT NULL)",
      "\"T\".\"F\" IN (1, 2, 3) ORDER BY x COLLATE NOCASE DESC",
      "CASE WHEN a > 0 THEN UPPER(b) ELSE CAST(c AS TEXT) END = 'it''s'",
      "id IN (SELECT ObjectID FROM SelectedObjects WHERE SelectionID = 4 GROUP BY ObjectID HAVING COUNT(*) > 1)",
      "LENGTH(PRINTF('%.*c', 99, REPLACE(HEX(a), '0', 'bc'))) > 1",
      "SUBSTR(name, 1, 3) || 'x' <> x'00ff' AND NOT a = -1.5e3 % 2",
  };
}

// --- Stored shapes --------------------------------------------------------------------------------

// Any shape that a reader accepts must be safe to store and to process.
void useShape(const Ref<IGeometry>& shape) {
  const auto bytes = query<IGeometryBytes>(shape);
  // The buffer gets exactly the size that the shape reports, so an export that writes more than it
  // announced runs past the end of the string.
  std::string stored(ask(*bytes, &IGeometryBytes::get_ByteCount), '\0');
  check(bytes->ExportBytes(static_cast<int32_t>(stored.size()), stored.data()));
  // The shape has to take back its own bytes. A failure means that it exported something which it
  // would itself reject, so that a stored row could not be read again.
  if (failed(bytes->ImportBytes(stored.data(), static_cast<uint32_t>(stored.size())))) std::abort();
  // Not all shapes have these two interfaces, so each is asked for first. The results are ignored:
  // an odd shape may be refused, but it must not crash the call.
  if (const auto vertices = query<IVertexDensity>(shape)) static_cast<void>(vertices->Generalize(1));
  if (const auto simplify = query<ISimplify>(shape)) static_cast<void>(simplify->Simplify());
}

void readShape(std::string_view input) {
  // The bytes are offered to an empty shape of each type, since a shape can reject bytes that
  // belong to another type. A type that rejects them is passed over.
  for (const auto type : {vornGeometryPoint, vornGeometryMultipoint, vornGeometryPolyline, vornGeometryPolygon}) {
    const auto shape = made<IGeometry>(geometryClassId(type));
    if (succeeded(query<IGeometryBytes>(shape)->ImportBytes(input.data(), static_cast<uint32_t>(input.size()))))
      useShape(shape);
  }
  // The spatial test takes the raw bytes without a shape object, so it also has to cope with input
  // that all imports above rejected. A sample polygon is the other side of the comparison.
  const auto test = made<ISpatialTest>(CLSID_SpatialTest);
  check(test->Init(query<IGeometry>(sampleOf(CLSID_Polygon)).get(), vornSpatialRelIntersects, nullptr));
  VARIANT_BOOL passes;
  static_cast<void>(test->PassesBytes(input.data(), static_cast<uint32_t>(input.size()), &passes));
}

HRESULT saveShape(IUnknown* object, std::string& seed) {
  const auto bytes = query<IGeometryBytes>(object);
  // Samples that are not shapes end here, and savedSamples leaves them out.
  if (!bytes) return E_NOINTERFACE;
  int32_t size = 0;
  RETURN_IF_FAILED(bytes->get_ByteCount(&size));
  seed.resize(size);
  return bytes->ExportBytes(size, seed.data());
}

// --- Shapes in documents --------------------------------------------------------------------------

void readShapeJson(std::string_view input) {
  // The caller says which type to expect, so the same JSON is tried as each type, with a new shape
  // every time. Envelopes are included here, unlike in readShape.
  for (const auto type :
       {vornGeometryPoint, vornGeometryMultipoint, vornGeometryPolyline, vornGeometryPolygon, vornGeometryEnvelope})
    if (Ref<IGeometry> shape; succeeded(geometryFromJson(toUtf16(input), type, shape))) useShape(shape);
}

std::vector<std::string> shapeJsonSeeds() {
  std::vector<std::string> seeds = savedSamples([](IUnknown* object, std::string& seed) {
    const auto shape = query<IGeometry>(object);
    // geometryToJson returns its text and has no result code, so guard turns its failure into one.
    // A shape that cannot be written as JSON is then skipped like an object that is no shape.
    return shape ? guard([&] { seed = toUtf8(geometryToJson(shape.get())); }) : E_NOINTERFACE;
  });
  // Adds ordinates that are not plain numbers: with both flags set, the Z of the first point is
  // null and that of the second is "INF", while the M values are 1 and 2.
  seeds.push_back(R"({"hasZ":true,"hasM":true,"coordinates":[[0,0,null,1],[1,1,"INF",2]],)"
                  R"("spatialReference":{"definition":"EPSG:4326"}})");
  return seeds;
}

// Wraps the input as the byte form of every geometry type. The "xml" target covers damage to the markup.
void readShapeXml(std::string_view input) {
  // The input is the bare bytes of a shape, which is why the seeds of saveShape fit this target.
  // Mutations then damage the shape and leave the XML around it intact.
  for (const XmlByteType& each : kXmlByteTypes)
    if (Ref<IUnknown> shape; succeeded(loadXml(byteFormOf(each.name, input), nullptr, shape)))
      useShape(query<IGeometry>(shape));
}

// --- Locations ------------------------------------------------------------------------------------

// Whatever lines came first, valid ones must give the right position and time.
void readSentences(std::string_view input) {
  // One processor gets all lines, so whatever an earlier line left behind is still there when the
  // later ones, and the final test, arrive.
  const auto processor = made<IStreamingConnectionClient>(CLSID_NMEAProcessor);
  while (!input.empty()) {
    // The line includes its newline. In "ab\ncd", find gives 2 and the line has 3 characters; for
    // the remaining "cd" it gives npos, the minimum is 1 and the line has 2. Adding 1 to npos
    // directly would give 0, an empty line, and the loop would not end. The loop condition keeps
    // size() - 1 from wrapping around.
    const std::string_view line = input.substr(0, std::min(input.find('\n'), input.size() - 1) + 1);
    static_cast<void>(gps::feed(*processor, line));
    input.remove_prefix(line.size());
  }
  if (!gps::recoversFix(*processor)) std::abort();
}

std::vector<std::string> sentenceSeeds() {
  std::vector<std::string> seeds;
  for (const std::string_view body : gps::kSampleBodies) {
    seeds.push_back(gps::sentence(body));
    seeds.push_back('$' + std::string(body) + "\r\n");  // without a checksum, mutations reach the fields
  }
  return seeds;
}

// An accepted form must be written back byte for byte.
void readSnapshot(std::string_view input) {
  const auto snapshot = made<INMEASnapshotNative>(CLSID_NMEASnapshot);
  std::istringstream stream{std::string(input)};
  // Compares with starts_with and not for equality, because the stream may hold more bytes behind
  // the form that was read. Input that Read rejects is not compared.
  if (succeeded(snapshot->Read(&stream)) && !input.starts_with(gps::formOf(snapshot.get()))) std::abort();
}

std::vector<std::string> snapshotSeeds() {
  // The processor is kept from one sentence to the next, and its snapshot is written after each,
  // so later seeds can contain what several sentences have set. Here a sentence that is refused is
  // an error, unlike in readSentences.
  const auto processor = made<IStreamingConnectionClient>(CLSID_NMEAProcessor);
  std::vector<std::string> seeds;
  for (const std::string_view body : gps::kSampleBodies) {
    check(gps::feed(*processor, gps::sentence(body)));
    seeds.push_back(gps::formOf(gps::currentSnapshot(*processor).get()));
  }
  return seeds;
}

// --- Attachments ----------------------------------------------------------------------------------

// A row whose field indexes are the attachment roles. It stores its values in an attachment.
class AttachmentRow final : public Implements<AttachmentRow, IRowBuffer, IRowBufferImpl> {
 public:
  static constexpr ClassInfo about{.name = u"AttachmentRow"};
  explicit AttachmentRow(Ref<IAttachmentImpl> attachment) : attachment_(std::move(attachment)) {}

  // The cast from index to role is right only because readAttachment maps each role to the field
  // of the same number.
  HRESULT put_Value(int32_t index, const VARIANT* value) noexcept override {
    return attachment_->SetValue(AttachmentFieldRole{index}, value);
  }
  // Ignores the index: a GUID that is written to the row is taken as the global ID.
  HRESULT PutGuidValue(int32_t, BSTR text) noexcept override { return attachment_->put_GlobalID(text); }
  // This row is only a target for values, so reading from it and the other ways of writing to it
  // are refused.
  HRESULT get_Value(int32_t, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Fields(IFields**) noexcept override { return E_NOTIMPL; }
  HRESULT WriteValue(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT PutOID(int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT PutDesignatedGuid(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT PutOID64(int64_t) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IAttachmentImpl> attachment_;
};

// Reads an attachment from JSON and saves it to a file. The input may choose the file's extension and nothing more.
void readAttachment(std::string_view input) {
  const auto json = made<IJSONObject>(CLSID_JSONObject);
  check(json->Parse(BString(toUtf16(input))));
  const auto roles = made<IIntegerMap>(CLSID_IntegerMap);
  // Maps each role to itself, up to and including vornAttachmentExifInfo. Role 3 is thus field 3,
  // which AttachmentRow::put_Value turns back into role 3.
  for (int32_t role = 0; role <= vornAttachmentExifInfo; ++role) check(roles->Put(role, role));
  const auto attachment = made<IAttachmentImpl>(CLSID_Attachment);
  // The attachment is both the object that reads the JSON and, through the row, the place where
  // the values end up.
  check(attachment->FromJSON(json.get(), VARIANT_TRUE, nullptr, 1, roles.get(), VARIANT_FALSE,
                             make<AttachmentRow, IRowBuffer>(attachment).get()));

  const TemporaryDirectory directory;
  const auto data = made<IAttachmentDataImpl>(CLSID_AttachmentData);
  std::filesystem::create_directory(directory.path() / "out.d");  // lets an extension such as "d/x" be written
  check(data->InitFromAttachmentToFile(query<IAttachment>(attachment).get(), vornTransportTypeUrl,
                                       BString((directory.path() / "out").u16string()), nullptr));
  const std::string path = toUtf8(ask(*query<IAttachmentData>(data), &IAttachmentData::get_URL).view());
  static const std::regex allowed(R"(/out(\.[A-Za-z0-9]+)?)");
  // What follows the directory must match as a whole. "/out" and "/out.png" pass, but "/out.d/x"
  // does not, because a slash is not allowed in the extension, and neither is a second dot.
  if (!std::regex_match(path.substr(directory.path().native().size()), allowed)) std::abort();
}

// The names test how the extension is found: one has no dot, one has a slash behind its dot, which
// aims at the directory "out.d" in readAttachment, and one has two dots.
std::vector<std::string> attachmentSeeds() {
  return {
      R"({"globalId":"1","contentType":"image/png","name":"a","data":"YWJj","keywords":"k","exifInfo":"e"})",
      R"({"globalId":"{1}","contentType":"a/b","name":"a.d/x","data":"","size":0,"uploadId":""})",
      R"({"globalId":"1","contentType":"a/b","name":"a.b.c","data":"YQ=="})",
  };
}

// --- Metadata -------------------------------------------------------------------------------------

// A document that was loaded, copied, edited and saved must load again.
void readMetadata(std::string_view input) {
  const auto loaded = made<IPersistStream>(CLSID_XmlPropertySet);
  check(loaded->Load(streamOf(input).get()));
  // The edits are made to a copy, which brings cloning into the test and leaves the first object
  // free to load the result at the end.
  const auto document = query<IXmlPropertySet2>(ask(*query<IClone>(loaded), &IClone::Clone));
  // These edits may find nothing to change or may fail, so their results are ignored. What counts
  // is that the document can still be saved and loaded afterwards.
  static_cast<void>(document->InitExisting());
  static_cast<void>(document->GetXAttr(BString(u"Sync"), nullptr, VARIANT_TRUE, Variant().out(), Variant().out()));
  static_cast<void>(document->DeleteAttributeMatch(BString(u"/*"), BString(u"k"), nullptr, VARIANT_TRUE));
  const auto stream = streamOf({});
  // A document that refuses to be saved only ends the run. Once it has been saved, a failure to
  // load it is fatal.
  check(query<IPersistStream>(document)->Save(stream.get(), true));
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  if (failed(loaded->Load(stream.get()))) std::abort();
}

std::vector<std::string> metadataSeeds() {
  // This seed is UTF-16 in the byte order of the machine, with a byte order mark in front. Its
  // ASCII characters contain zero bytes, so the string below is built from a pointer and a length
  // in bytes, as a C string would stop at the first zero.
  constexpr std::u16string_view wide = u"\uFEFF<?xml version='1.0' encoding='UTF-16'?><m><a>\u20AC</a></m>";
  return {
      "<?xml version='1.0'?><m xml:lang='en'><a Sync='TRUE'>R&amp;D&#13;</a><b><c "
      "k=''><![CDATA[<]]></c></b></m><!--c-->",
      "<?xml version='1.0' encoding='ISO-8859-1'?><?style s?><g:m xmlns:g='u' xmlns='v'>\xE9</g:m>next",
      "<!DOCTYPE m SYSTEM 'm.dtd' [<!ELEMENT m (a|b)*><!ATTLIST a k ID 'v'><!NOTATION n SYSTEM 'n'>]><m><a k='1'/></m>",
      "<m><f Sync='TRUE' VornPropertyType='Picture' OriginalFileName='a/b'>Qk0A</f></m>",
      std::string(reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(char16_t)),
  };
}

// --- Item information -----------------------------------------------------------------------------

HRESULT saveItemText(IUnknown* object, std::string& seed) {
  // Serves both as the source of seeds and as the second half of readItemText. Objects that are
  // not item information give no seed.
  const auto item = query<IItemInfoImpl>(object);
  if (!item) return E_NOINTERFACE;
  BString text;
  RETURN_IF_FAILED(item->GetItemInformationXml(nullptr, VARIANT_FALSE, text.out()));
  seed = toUtf8(text.view());
  return S_OK;
}

void readItemText(std::string_view input) {
  const auto item = made<IItemInfoImpl>(CLSID_ItemInfo);
  check(item->LoadItemInformationXml(BString(toUtf16(input)), VARIANT_TRUE));
  std::string text;
  check(saveItemText(item.get(), text));
}

// --- Data elements and the definitions of catalog items ---------------------------------------------

// A definition that can be stored must be readable again.
void readDefinition(std::string_view input) {
  // readStoredObject reports damage by throwing. Here that simply ends the run, while the same
  // call on the stored definition below is wrapped in guard, so that its failure can be told apart
  // and lead to an abort.
  const auto element = catalog::readStoredObject(byteArrayOf(input));
  if (!element) return;
  catalog::completeDefinition(*element, 7);
  catalog::ItemValues item;
  catalog::storeDefinition(*element, item);
  if (failed(guard([&] { catalog::readStoredObject(*item.definition); }))) std::abort();
}

std::vector<std::string> definitionSeeds() {
  // The first group are the XML documents of data elements, and the second are the bytes that
  // storeDefinition makes of any sample it accepts. The reader takes both kinds.
  std::vector<std::string> seeds = savedSamples([](IUnknown* object, std::string& seed) {
    return query<IDataElement>(object) ? saveDocument(object, seed) : E_NOINTERFACE;
  });
  for (std::string& definition : savedSamples([](IUnknown*object, std::string&seed) {
         return guard([&] {
           catalog::ItemValues item;
           catalog::storeDefinition(*object, item);
           const std::span bytes = elementsOf<char>(*item.definition);
           // The span only refers to the array inside the local item, so the bytes must be copied
           // before the item is gone.
           seed.assign(bytes.begin(), bytes.end());
         });
       }))
    seeds.push_back(std::move(definition));
  return seeds;
}

// --- Contingent values ----------------------------------------------------------------------------

// Reads the input as one set and as a collection of sets.
void readContingentValues(std::string_view input) {
  const auto set = made<IContingentValueSet>(CLSID_ContingentValueSet);
  if (succeeded(set->Import(streamOf(input).get()))) {
    const auto exported = streamOf({});
    check(set->Export(exported.get()));
    // Imports into a new set, so that nothing left in the first one can hide a gap in the exported
    // form.
    if (failed(made<IContingentValueSet>(CLSID_ContingentValueSet)->Import(exported.get()))) std::abort();
  }
  const auto collection = made<IContingentValueCollection>(CLSID_ContingentValueCollection);
  // Starts again with a new stream, because the import above has already used up its own.
  check(collection->Import(streamOf(input).get()));
  // The input need not contain a set with this number, so a failure is accepted, and the
  // collection is exported in either case.
  static_cast<void>(collection->ReadSet(0, transferOf(set).get()));
  check(collection->Export(BString(u"json"), Variant().out()));
}

std::vector<std::string> contingentValueSeeds() {
  const auto group = made<IFieldGroupEdit>(CLSID_FieldGroup);
  check(group->put_Name(BString(u"Roads")));
  const Variant values[] = {7, 2.5, u"gravel", Variant::ofDate(2)};
  for (const char16_t* field : {u"A", u"B", u"C", u"D", u"E", u"F"}) check(group->AddField(BString(field)));
  const auto value = made<IContingentValueEdit>(CLSID_ContingentValue);
  check(value->SetFieldGroup(group.get()));
  int32_t index = 0;
  // The four values take the indexes 0 to 3, the range takes 4 and the null value takes 5.
  // Together they fill the six fields A to F, so that the seed has each kind of value once. A
  // field that is added above needs a value here.
  for (const Variant& each : values) check(value->SetValue(index++, &each));
  check(value->SetRange(index++, 1, 5.5));
  check(value->SetNullValue(index));

  const auto set = made<IContingentValueSet>(CLSID_ContingentValueSet);
  check(set->Add(value.get()));
  const auto exported = streamOf({});
  check(set->Export(exported.get()));
  const auto collection = made<IContingentValueCollection>(CLSID_ContingentValueCollection);
  check(collection->WriteSet(0, transferOf(set).get()));
  Variant sets;
  // The second seed is a whole collection in another encoding, since readContingentValues reads
  // its input as a collection, too.
  check(collection->Export(BString(u"pbf"), sets.out()));
  const std::span bytes = elementsOf<char>(sets);
  std::string one(bytesLeft(exported.get()), '\0');
  check(QxStreamRead(exported.get(), one.data(), static_cast<uint32_t>(one.size())));
  return {one, std::string(bytes.begin(), bytes.end())};
}

// --- Connection strings and times -----------------------------------------------------------------

// The string that is made from the parsed properties must give the same properties.
void readConnection(std::string_view input) {
  const auto factory = made<IWorkspaceFactory2>(CLSID_LocalWorkspaceFactory);
  // Parses a text and writes it again from the properties alone. Either step can fail, and check
  // then leaves the lambda at once.
  const auto rewritten = [&](const BString& text) {
    Ref<IPropertySet> properties;
    check(factory->ParseConnectionString(text, properties.out()));
    BString again;
    check(factory->GetConnectionString(properties.get(), again.out()));
    return again;
  };
  // The first pass may change quotes, spaces or empty items, so its result is not compared with
  // the input. Only this rewritten text has to stay the same in the second pass. If the first pass
  // fails, the input was no connection string and the run ends.
  const BString text = rewritten(BString(toUtf16(input)));
  std::u16string second;
  if (failed(guard([&] { second = rewritten(text).str(); })) || second != text.view()) std::abort();
}

// A time that was parsed must survive being written and parsed again.
void readTime(std::string_view input) {
  const auto time = made<ITimeValue>(CLSID_TimeValue);
  // Goes through the formats by number, both ends included, which relies on their values being
  // consecutive. A text that does not fit one format is tried with the next.
  for (int32_t code = vornTimeFormatStandard; code <= vornTimeFormatMonthFirstSeconds; ++code) {
    const vornTimeStringFormat format{code};
    if (failed(time->Parse(BString(toUtf16(input)), format))) continue;
    BString written, again;
    // Compares the two written texts and not the input, which may spell the same time differently.
    // A failure in any of these steps counts as much as a difference, because the text came from
    // the time value itself.
    if (failed(time->Format(format, written.out())) || failed(time->Parse(written, format)) ||
        failed(time->Format(format, again.out())) || again.view() != written.view())
      std::abort();
  }
}

// The seed functions are plain function pointers, so the lambdas here cannot capture anything, and
// no sample is made until someone asks for seeds. Targets that take the same form share their
// seeds, such as "shape" and "shape-xml". Only "odd-calls" sets mayLeak.
constexpr Reader kReaders[] = {
    {"stream", readStream, [] { return savedSamples(saveStream); }},
    {"xml", readXml, [] { return savedSamples(saveDocument); }},
    {"xml-stream", readXmlStream, [] { return savedSamples(saveDocument); }},
    {"json", readJson, jsonSeeds},
    {"record-set-json", readRecordSetJson, recordSetJsonSeeds},
    {"lat-long", readLatLong,
     [] {
       return std::vector<std::string>{"48°08'15\"N 11:34.5W", "-48.1, 11.5"};
     }},
    {"time", readTime,
     [] {
       return std::vector<std::string>{"2024-05-06T07:08:09", "20240506070809", "06.05.2024", "12/29/1899 06:00:00"};
     }},
    {"connection", readConnection,
     [] {
       // The quoted values contain the separator itself, and the strings also have a doubled
       // quote, spaces around an equals sign and an empty item at the end, which are the places
       // where parsing and writing can disagree.
       return std::vector<std::string>{"DATABASE=/a b.db;USER=\"x;\"\"y\"", "a='b;c';VERSION = 7;;"};
     }},
    {"metadata", readMetadata, metadataSeeds},
    {"sql", readSql, sqlSeeds},
    {"attachment", readAttachment, attachmentSeeds},
    {"definition", readDefinition, definitionSeeds},
    {"contingent", readContingentValues, contingentValueSeeds},
    {"item-text", readItemText, [] { return savedSamples(saveItemText); }},
    {"shape", readShape, [] { return savedSamples(saveShape); }},
    {"shape-json", readShapeJson, shapeJsonSeeds},
    {"shape-xml", readShapeXml, [] { return savedSamples(saveShape); }},
    {"nmea", readSentences, sentenceSeeds},
    {"snapshot", readSnapshot, snapshotSeeds},
    {"odd-calls", callOddly, oddCallSeeds, true},
};

}  // namespace

// The span refers to a constant array that lives as long as the program, so callers may keep it.
std::span<const Reader> readers() { return kReaders; }

}  // namespace vorn
