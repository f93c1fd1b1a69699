// What the serializers, the deserializer and the converter do with objects other than record sets.
#include <gmock/gmock.h>

#include "platform/component.h"
#include "serializers/documents.h"

namespace vorn::stored {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Objects other than record sets go through the serializers, the deserializer, the JSON reader and
// the converter here: fields, spatial references, rows, errors, shapes and subtypes. Most
// expectations compare complete JSON text, and the rest check which error a wrong object or a
// wrong order of calls gives. The reading tests feed JSON to a reader, partly text that the
// serializer has just written, and ElementCounter stands in for a handler that takes array
// elements one at a time.
TEST(SerializerTest, WriteObjectDispatchesOnTheKindOfObject) {
  const auto workspace = scratchWorkspace();
  const auto table = seededTable(workspace, u"Things", {.rows = 1});
  const JsonOutput json;
  const AmfOutput amf;
  for (const auto& front : {json.front, amf.front}) {
    EXPECT_EQ(front->WriteObject(nullptr, nullptr), E_POINTER);
    EXPECT_EQ(front->WriteObject(getRow(table, 3).get(), nullptr), E_NOTIMPL);
    EXPECT_EQ(front->WriteObject(table.get(), nullptr), E_INVALIDARG);
  }
  // The JSON serializer accepts fields on their own, as shown below, but the AMF one does not.
  EXPECT_EQ(amf.front->WriteObject(fieldsOf(table).get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(amf.front->Init(json.writer.get(), nullptr), E_NOINTERFACE);
  // This serializer has had no Init, so it has no writer.
  EXPECT_EQ(create<IExternalSerializer>(CLSID_JSONSerializerGdb)->WriteObject(reference(4326).get(), nullptr),
            E_UNEXPECTED);

  EXPECT_THAT(jsonOf(fieldsOf(table)), AllOf(StartsWith(R"([{"name":"OBJECTID")"), HasSubstr("geometryDef")));
  check(json.writer->StartObject(nullptr));
  // Inside an object a value needs a name. It comes from the Name option, and the number 12
  // becomes the key "12".
  EXPECT_EQ(json.front->WriteObject(reference(4326).get(), propertySetOf(u"Name", 12).get()), S_OK);
  // Without a Name option the key is "fields", and a WriteGeometry of 0 leaves out the geometryDef
  // that the default output has.
  EXPECT_EQ(json.front->WriteObject(fieldsOf(table).get(), propertySetOf(u"WriteGeometry", 0).get()), S_OK);
  check(json.writer->EndObject());
  EXPECT_THAT(json.text(), AllOf(StartsWith(R"({"12":{"definition":)"), HasSubstr(R"("fields":[{"name":"OBJECTID")"),
                                 Not(HasSubstr("geometryDef"))));
}

TEST(SerializerTest, WritesTheChosenValuesOfARow) {
  const auto workspace = scratchWorkspace();
  const auto id = newField(u"ID", vornFieldTypeOID), text = newField(u"Text", vornFieldTypeString, 5);
  const auto table = newTable(workspace, u"Texts", newFields({id, text}));
  // The id is left empty, and the table assigns 1.
  const auto row = getRow(table, insert(table, {{}, u"a"}));
  const Variant indexes = makeArray(VT_I4, 1);  // holds 0
  const JsonOutput out;
  check(out.writer->StartArray(nullptr));
  EXPECT_EQ(out.serializer->WriteRow(nullptr, row.get(), nullptr, nullptr, nullptr), S_OK);
  // The given fields set both the choice and the order of the values, so the text comes before the
  // id.
  EXPECT_EQ(out.serializer->WriteRow(nullptr, row.get(), newFields({text, id}).get(), nullptr, nullptr), S_OK);
  EXPECT_EQ(out.serializer->WriteRow(nullptr, row.get(), newFields({id}).get(), indexes.parray, nullptr), S_OK);
  // Indexes need fields to go with them. The refused call writes nothing, as the three arrays in
  // the text below show.
  EXPECT_EQ(out.serializer->WriteRow(nullptr, row.get(), nullptr, indexes.parray, nullptr), E_INVALIDARG);
  check(out.writer->EndArray());
  EXPECT_EQ(out.text(), R"([[1,"a"],["a",1],[1]])");
}

TEST(SerializerTest, WritesErrorObjects) {
  const auto details = create<IStringArray>(CLSID_StringArray);
  check(details->Add(BString(u"why")));
  const JsonOutput out;
  SAFEARRAY* bytes = nullptr;
  // This error object comes back as bytes of its own and leaves the writer alone, whose text
  // further down holds just the second error. The missing message and details become an empty
  // string and an empty array.
  ASSERT_EQ(out.serializer->GetErrorObject(BString(u"r"), 500, nullptr, nullptr, &bytes), S_OK);
  EXPECT_EQ(takeBytes(bytes), R"({"r":{"error":{"code":500,"message":"","details":[]}}})");
  EXPECT_EQ(out.serializer->WriteErrorObject(nullptr, 400, BString(u"Bad"), details.get()), S_OK);
  EXPECT_EQ(out.text(), R"({"error":{"code":400,"message":"Bad","details":["why"]}})");
}

TEST(DeserializerTest, ReadsWhatTheSerializerWrote) {
  const auto shape = polygon(square(1, 2, 3));
  const JsonOutput out;
  check(out.serializer->WriteGeometry(nullptr, shape.get()));
  const auto reader = jsonReaderOf(out.text());
  const auto deserializer = create<IJSONDeserializer>(CLSID_JSONDeserializerGdb);
  Ref<IUnknown> object;
  EXPECT_EQ(deserializer->ReadObject(IPolygon::iid, nullptr, object.out()), E_UNEXPECTED);
  check(deserializer->Init(reader.get(), nullptr));
  EXPECT_EQ(deserializer->ReadObject(IRow::iid, nullptr, object.out()), E_NOTIMPL);
  // The text holds a polygon, so asking for a polyline fails. That does not use up the text,
  // because the next call reads the polygon from it.
  EXPECT_EQ(deserializer->ReadObject(IPolyline::iid, nullptr, object.out()), E_INVALIDARG);
  ASSERT_EQ(deserializer->ReadObject(IPolygon::iid, nullptr, object.out()), S_OK);
  EXPECT_TRUE(equal(object.get(), shape.get()));
  Ref<IGeometry> any;
  // vornGeometryNull asks for no particular type and accepts the polygon that is there.
  ASSERT_EQ(query<IExternalDeserializerGdb>(deserializer)->ReadGeometry(vornGeometryNull, any.out()), S_OK);
  EXPECT_TRUE(equal(any.get(), shape.get()));

  // The deserializer keeps the reader from Init, so new text in that reader is enough for the next
  // object.
  check(reader->SetText(BString(toUtf16(jsonOf(reference(kUtm32))))));
  ASSERT_EQ(deserializer->ReadObject(ISpatialReference::iid, nullptr, object.out()), S_OK);
  EXPECT_TRUE(equal(object.get(), reference(kUtm32).get()));
}

// Names the array "a" and counts what it is handed, without keeping the elements.
class ElementCounter final : public Implements<ElementCounter, IJSONElementHandler> {
 public:
  static constexpr ClassInfo about{.name = u"ElementCounter"};
  HRESULT get_ArrayName(BSTR* name) noexcept override { return answer(name, u"a"); }
  HRESULT OnElement(IJSONObject*, const VARIANT*) noexcept override { return store(count, count + 1); }
  int count = 0;
};

TEST(JsonReaderTest, HandsOverOnlyTheElementsOfTheNamedArrayOfTheRoot) {
  const auto reader = jsonReaderOf(R"({"a":[1,[2,3],{"a":[4]}],"b":{"a":[7]},"c":[9]})");
  const auto counter = make<ElementCounter, ElementCounter>();
  Ref<IJSONObject> root;
  ASSERT_EQ(reader->ReadObject(counter.get(), root.out()), S_OK);
  // The three are 1, [2,3] and the object with 4. The nested array counts as one element, and
  // neither the "a" inside that object nor the one below "b" is handed over.
  EXPECT_EQ(counter->count, 3);
  // The elements went to the handler, so the root keeps an empty "a", while the "a" below "b" is
  // complete.
  EXPECT_EQ(toUtf8(ask(*root, &IJSONObject::ToText).view()), R"({"a":[],"b":{"a":[7]},"c":[9]})");
  // The reader has come to the end of its text, which gives S_FALSE and not an error.
  EXPECT_EQ(reader->ReadObject(nullptr, root.out()), S_FALSE);
}

TEST(JsonReaderTest, LimitsOnlyTheValuesOutsideTheHandlersArray) {
  // Two brackets are opened: an outer array whose single element is an array of 500,001 zeros. The
  // closing brackets are added below.
  std::string values = "[[0";
  for (int i = 0; i < 500'000; ++i) values += ",0";
  const auto counter = make<ElementCounter, IJSONElementHandler>();
  Ref<IJSONObject> root;
  // Below "a" the long array goes to the handler and is not limited; the same values below "b"
  // stay in the root and are refused.
  EXPECT_EQ(jsonReaderOf(R"({"a":)" + values + "]]}")->ReadObject(counter.get(), root.out()), S_OK);
  EXPECT_EQ(jsonReaderOf(R"({"b":)" + values + "]]}")->ReadObject(counter.get(), root.out()), E_INVALIDARG);
}

TEST(ConverterTest, WritesSubtypesWithTheirDefaultsAndDomains) {
  Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto heights = newRange(u"Heights", 0, 50), small = newRange(u"Small", 0, 5);
  for (const auto& domain : {heights, small}) addDomain(workspace, domain);
  const auto height = newField(u"Height", vornFieldTypeInteger), width = newField(u"Width", vornFieldTypeInteger);
  // Both fields start with Heights, so the output can tell a domain that the field supplies from
  // one that the subtype sets.
  for (const auto& field : {height, width}) check(field->putref_Domain(heights.get()));
  const auto table =
      newTable(workspace, u"Trees",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger), height, width}));
  const auto subtypes = query<IClassSubtypes>(table);
  // The case differs from the field's name on purpose. The default of 4 for "Kind" in the output
  // shows that the field was found.
  check(subtypes->put_SubtypeFieldName(BString(u"kind")));
  check(subtypes->AddSubtype(4, BString(u"Bush")));
  // Subtype 4 replaces the domain of Width alone; Height keeps the one from its field.
  check(subtypes->putref_Domain(4, BString(u"Width"), small.get()));
  const Variant two(2);
  check(subtypes->put_DefaultValue(4, BString(u"Height"), &two));

  const auto converter = create<IJSONConverterGdb>(CLSID_JSONConverterGdb);
  const auto describe = [&](VARIANT_BOOL nameOnly) {
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    EXPECT_EQ(
        converter->SubtypesToJSON(subtypes.get(), 4, BString(u"Bush"), fieldsOf(table).get(), nameOnly, json.get()),
        S_OK);
    return toUtf8(ask(*json, &IJSONObject::ToText).view());
  };
  // This part does not depend on nameOnly. Kind defaults to the code of the subtype, Height to the
  // 2 set above, and the others to null.
  const std::string start =
      R"({"code":4,"name":"Bush","defaultValues":{"ID":null,"Kind":4,"Height":2,"Width":null},"domains":)";
  EXPECT_EQ(describe(VARIANT_TRUE), start + R"({"Height":{"name":"Heights"},"Width":{"name":"Small"}}})");
  // In full form, Height is given as inherited because its domain comes from the field, while
  // Width carries the whole definition of Small.
  EXPECT_EQ(describe(VARIANT_FALSE),
            start + R"({"Height":{"type":"inherited"},"Width":)" + toUtf8(savedJson(small.get())) + "}}");
}

}  // namespace
}  // namespace vorn::stored
