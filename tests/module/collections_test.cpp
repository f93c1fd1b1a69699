// The methods that all collection classes share. persistence_test.cpp tests their persisted forms.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vorn/attachments.h>
#include <vorn/catalog.h>
#include <vorn/catalog_documentation.h>
#include <vorn/class_ids.h>
#include <vorn/collection_classes.h>
#include <vorn/item_info.h>
#include <vorn/workspace_records.h>

#include "framework/documents/document.h"
#include "framework/streams/stream_bytes.h"
#include "platform/answer.h"
#include "support/class_samples.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {

namespace {

// Stream collections can be saved through IPersistStream. Catalog collections do not offer that
// interface, and so cannot be cloned either.
enum class Kind { Stream, Catalog };

template <class IColl>
struct Row {
  const char* name;
  const Guid& clsid;
  const Guid& elementClass;
  // The first document version that supports the class.
  int32_t since;
  Kind kind = Kind::Stream;
  using I = IColl;
};

// Runs the test for each collection of objects.
template <class Test>
void forEachCollection(Test&& test) {
  // The fold calls one inner lambda per row, so each trace ends with its row and a failure names
  // just the collection concerned. The rows differ in type, which gives the test the interface at
  // compile time.
  const auto run = [&](const auto&... rows) {
    (
        [&] {
          SCOPED_TRACE(rows.name);
          test(rows);
        }(),
        ...);
  };
  run(Row<IFieldArray>{"FieldArray", CLSID_FieldArray, CLSID_Field, 1},
      Row<ICodedValues>{"XMLCodedValues", CLSID_XMLCodedValues, CLSID_XMLCodedValue, 1},
      Row<IRecordArray>{"RecordArray", CLSID_RecordArray, CLSID_Record, 1},
      Row<IFilterDefs>{"FilterDefs", CLSID_FilterDefs, CLSID_FieldValuesFilterDef, 2},
      Row<IWorkspaceFieldInfos>{"WorkspaceFieldInfos", CLSID_WorkspaceFieldInfos, CLSID_WorkspaceFieldInfo, 4},
      Row<IAttachmentInfoArray>{"AttachmentInfoArray", CLSID_AttachmentInfoArray, CLSID_AttachmentInfo, 4},
      Row<IAttachmentDataArray>{"AttachmentDataArray", CLSID_AttachmentDataArray, CLSID_AttachmentData, 4},
      Row<IItemInfos>{"ItemInfos", CLSID_ItemInfos, CLSID_ItemInfo, 4},
      Row<ICatalogItems>{"CatalogItems", CLSID_CatalogItems, CLSID_CatalogItem, 4, Kind::Catalog},
      Row<ICatalogItemTypes>{"CatalogItemTypes", CLSID_CatalogItemTypes, CLSID_CatalogItemType, 4, Kind::Catalog},
      Row<ICatalogRelationshipTypes>{"CatalogRelationshipTypes", CLSID_CatalogRelationshipTypes,
                                     CLSID_CatalogRelationshipType, 4, Kind::Catalog},
      Row<ICatalogRelationships>{"CatalogRelationships", CLSID_CatalogRelationships, CLSID_CatalogRelationship, 4,
                                 Kind::Catalog},
      Row<IDocMaps>{"DocMaps", CLSID_DocMaps, CLSID_DocMap, 4, Kind::Catalog},
      Row<IDocTypes>{"DocTypes", CLSID_DocTypes, CLSID_DocType, 4, Kind::Catalog},
      Row<IDocProps>{"DocProps", CLSID_DocProps, CLSID_DocProp, 4, Kind::Catalog},
      Row<INodes>{"Nodes", CLSID_Nodes, CLSID_GdbNode, 4, Kind::Catalog});
}

Ref<IField> newField(std::u16string_view name) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  EXPECT_EQ(field->put_Name(BString(name)), S_OK);
  return field;
}

Ref<IFieldArray> fieldsNamed(std::initializer_list<std::u16string_view> names) {
  const auto fields = create<IFieldArray>(CLSID_FieldArray);
  for (const auto name : names) EXPECT_EQ(fields->Add(newField(name).get()), S_OK);
  return fields;
}

// Returns the fields' names concatenated, with "-" for null.
template <class C>
std::u16string names(const C& fields) {
  // A missing interface gives "none", so it cannot be confused with an empty collection, which
  // gives an empty string.
  const auto objects = query<IXMLObjectArrayImpl>(fields);
  if (!objects) return u"none";
  std::u16string result;
  int32_t count = 0;
  EXPECT_EQ(objects->get_Count(&count), S_OK);
  for (int32_t i = 0; i < count; ++i) {
    Ref<IUnknown> object;
    EXPECT_EQ(objects->get_Object(i, object.out()), S_OK);
    result += object ? ask(*query<IField>(object), &IField::get_Name).view() : u"-";
  }
  return result;
}

// Returns the stream form. The stream has to be rewound after Save, or reading would start at its
// end. By default the dirty flag is left alone, so that taking the bytes does not disturb a test.
template <class C>
std::string bytesOf(const C& object, int32_t clearDirty = false) {
  const auto stream = memoryStreamOf("");
  EXPECT_EQ(query<IPersistStream>(object)->Save(stream.get(), clearDirty), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  return readToEnd(*stream);
}

template <class C>
HRESULT load(const C& object, std::string_view bytes) {
  return query<IPersistStream>(object)->Load(memoryStreamOf(bytes).get());
}

TEST(CollectionsTest, EachReportsItsInterfacesClassIdAndFirstVersion) {
  forEachCollection([](const auto& row) {
    const auto collection = create<typename std::decay_t<decltype(row)>::I>(row.clsid);
    ASSERT_TRUE(collection);
    EXPECT_TRUE(query<IXMLObjectArrayImpl>(collection));
    const auto persisted = query<IPersistStream>(collection);
    // Catalog collections must offer neither IPersistStream nor its base IPersist.
    EXPECT_EQ(static_cast<bool>(persisted), row.kind == Kind::Stream);
    EXPECT_EQ(static_cast<bool>(query<IPersist>(collection)), row.kind == Kind::Stream);
    Guid clsid;
    EXPECT_EQ(query<IClassID>(collection)->GetCLSID(&clsid), S_OK);
    EXPECT_EQ(clsid, row.clsid);

    const auto versions = query<IDocumentVersionSupport>(collection);
    // The variable starts as true, so the false expected first has to be written by the call. For
    // a class with since 4, version 3 is refused and version 4 accepted.
    VARIANT_BOOL supported = VARIANT_TRUE;
    EXPECT_EQ(versions->IsSupportedAtVersion(row.since - 1, &supported), S_OK);
    EXPECT_EQ(supported, VARIANT_FALSE);
    EXPECT_EQ(versions->IsSupportedAtVersion(row.since, &supported), S_OK);
    EXPECT_EQ(supported, VARIANT_TRUE);
    BString uri;
    EXPECT_EQ(query<IXMLVersionSupport>(collection)->get_MinNamespaceSupported(uri.out()), S_OK);
    EXPECT_EQ(uri.view(), XmlNamespaceUtil::MapVersionToNamespace(row.since));
  });
}

TEST(CollectionsTest, EachHoldsItsElements) {
  forEachCollection([](const auto& row) {
    using IColl = typename std::decay_t<decltype(row)>::I;
    using I = std::remove_pointer_t<typename IColl::Element>;
    const auto element = create<I>(row.elementClass);
    ASSERT_TRUE(element);
    const auto collection = create<IColl>(row.clsid);
    EXPECT_EQ(collection->Add(element.get()), S_OK);
    Ref<I> held;
    EXPECT_EQ(collection->get_Element(0, held.out()), S_OK);
    // The collection returns the same object that was added, not a copy.
    EXPECT_EQ(held, element);
  });
}

TEST(CollectionsTest, SavingFailsForElementsWithoutThatForm) {
  const auto codes = create<ICodedValues>(CLSID_XMLCodedValues);
  EXPECT_EQ(codes->Add(query<ICodedValue>(sampleOf(CLSID_XMLCodedValue)).get()), S_OK);
  // Going through XML or JSON and back must lose nothing, so the second saved text equals the
  // first.
  EXPECT_EQ(savedXml(throughXml(codes.get()).get()), savedXml(codes.get()));
  EXPECT_EQ(savedJson(throughJson(codes.get()).get()), savedJson(codes.get()));
  Ref<IClone> copy;
  EXPECT_EQ(query<IClone>(codes)->Clone(copy.out()), E_NOINTERFACE) << "coded values have no stream form";

  const auto infos = create<IWorkspaceFieldInfos>(CLSID_WorkspaceFieldInfos);
  EXPECT_EQ(infos->Add(create<IWorkspaceFieldInfo>(CLSID_WorkspaceFieldInfo).get()), S_OK);
  std::string xml;
  // Here the elements lack an XML form, and the collection must report that instead of leaving
  // them out.
  EXPECT_TRUE(failed(saveXml(infos.get(), u"Infos", nullptr, xml)));
}

TEST(CollectionsTest, FieldTypesAreNumbersInStreamsAndNamesInDocuments) {
  // The local name hides vorn::create, hence the qualified call inside.
  const auto create = [] { return vorn::create<IArrayOfFieldType>(CLSID_ArrayOfFieldType); };
  const auto types = create();
  ASSERT_TRUE(types);
  // The elements are numbers, not objects, so the shared object interface is absent.
  EXPECT_FALSE(query<IXMLObjectArrayImpl>(types));
  EXPECT_EQ(types->Add(vornFieldTypeString), S_OK);
  EXPECT_EQ(types->Insert(0, vornFieldTypeInteger), S_OK);
  const std::string bytes = bytesOf(types);
  // Two bytes of version, four for the count 2, then four for each type, low byte first: 1 for the
  // integer that was inserted in front and 4 for the string. That makes 14 bytes. The length is
  // passed because the literal contains zero bytes.
  EXPECT_EQ(bytes, std::string("\1\0\2\0\0\0\1\0\0\0\4\0\0\0", 14));

  std::string xml;
  EXPECT_EQ(saveXml(types.get(), u"Types", nullptr, xml), S_OK);
  EXPECT_THAT(xml, testing::HasSubstr("<FieldType>vornFieldTypeInteger</FieldType>"));
  std::u16string json;
  EXPECT_EQ(saveJson(types.get(), nullptr, json), S_OK);
  EXPECT_EQ(json, u"[\"vornFieldTypeInteger\",\"vornFieldTypeString\"]");

  Ref<IUnknown> fromXml;
  EXPECT_EQ(loadXml(xml, nullptr, fromXml), S_OK);
  const auto fromStream = create(), fromJson = create();
  EXPECT_EQ(load(fromStream, bytes), S_OK);
  EXPECT_EQ(loadJson(json, nullptr, fromJson.get()), S_OK);
  for (const auto& read : {query<IArrayOfFieldType>(fromXml), fromStream, fromJson}) {
    ASSERT_TRUE(read);
    EXPECT_EQ(bytesOf(read), bytes);
  }

  EXPECT_TRUE(failed(loadJson(u"[\"Text\"]", nullptr, fromJson.get()))) << "no type has this name";
  // The count reads 0x70000000, about 1.9 billion, but only one element follows.
  EXPECT_TRUE(failed(load(fromStream, std::string_view("\1\0\0\0\0\x70\1\0\0\0", 10))))
      << "fewer elements than the count says";
}

TEST(CollectionsTest, KeepTheirElementsInOrder) {
  // The steps give bd, abd, abcd, abcd- and abcd-e. Inserting at 4, the current count, appends,
  // and so does -1. A null element is allowed and keeps its place.
  const auto fields = fieldsNamed({u"b", u"d"});
  EXPECT_EQ(fields->Insert(0, newField(u"a").get()), S_OK);
  EXPECT_EQ(fields->Insert(2, newField(u"c").get()), S_OK);
  EXPECT_EQ(fields->Insert(4, nullptr), S_OK);
  EXPECT_EQ(fields->Insert(-1, newField(u"e").get()), S_OK);
  EXPECT_EQ(names(fields), u"abcd-e");
  // The null element is dropped in XML, so five of the six elements come back.
  EXPECT_EQ(names(throughXml(fields.get())), u"abcde");
  EXPECT_EQ(query<IPersistStream>(fields)->Save(memoryStreamOf("").get(), false), E_UNEXPECTED)
      << "it could not be read back";

  Ref<IField> field;
  // A null element is a valid answer, so the call succeeds and clears the pointer.
  EXPECT_EQ(fields->get_Element(4, field.out()), S_OK);
  EXPECT_FALSE(field);
  EXPECT_EQ(fields->get_Element(0, nullptr), E_POINTER);
  EXPECT_EQ(fields->get_Count(nullptr), E_POINTER);
  // With six elements, -2 and 7 are invalid for each method. The values -1 and 6 mean "append" to
  // Insert, so Remove is tested with them separately.
  for (const int32_t outside : {-2, 7}) {
    EXPECT_EQ(fields->Insert(outside, nullptr), E_INVALIDARG);
    EXPECT_EQ(fields->get_Element(outside, field.out()), E_INVALIDARG);
    EXPECT_EQ(fields->Remove(outside), E_INVALIDARG);
  }
  EXPECT_EQ(fields->Remove(-1), E_INVALIDARG);
  EXPECT_EQ(fields->Remove(6), E_INVALIDARG);
  // This takes out the null element. The later index goes first, because removing index 0 shifts
  // the others down.
  EXPECT_EQ(fields->Remove(4), S_OK);
  EXPECT_EQ(fields->Remove(0), S_OK);
  EXPECT_EQ(names(fields), u"bcde");

  // An object is found by any of its interfaces.
  const auto objects = query<IXMLObjectArrayImpl>(fields);
  ASSERT_EQ(fields->get_Element(1, field.out()), S_OK);
  // Index 1 is c. It is passed as another interface of the same object, so comparing plain
  // pointers would not be enough. Once it is gone, a second removal finds nothing and returns
  // S_FALSE.
  EXPECT_EQ(objects->RemoveObject(query<IPersistStream>(field).get()), S_OK);
  EXPECT_EQ(objects->RemoveObject(field.get()), S_FALSE);
  EXPECT_EQ(objects->RemoveObject(nullptr), E_POINTER);
  EXPECT_EQ(names(fields), u"bde");
  EXPECT_EQ(fields->RemoveAll(), S_OK);
  EXPECT_EQ(names(fields), u"");
}

TEST(CollectionsTest, TrackTheDirtyFlag) {
  const auto fields = create<IFieldArray>(CLSID_FieldArray);
  const auto persisted = query<IPersistStream>(fields);
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
  // An empty collection is just the version and a count of zero.
  EXPECT_EQ(bytesOf(fields), std::string("\1\0\0\0\0\0", 6));
  EXPECT_EQ(fields->Add(newField(u"a").get()), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  // Saving without clearDirty leaves the flag set; the next save clears it.
  const std::string bytes = bytesOf(fields);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  static_cast<void>(bytesOf(fields, true));
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
  EXPECT_EQ(fields->Remove(0), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  // Loading changes the content but leaves the collection clean, since it now matches its stream.
  EXPECT_EQ(load(fields, bytes), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
}

TEST(CollectionsTest, AreClonedAndComparedByContent) {
  const auto fields = fieldsNamed({u"a", u"b"});
  const auto original = query<IClone>(fields);
  Ref<IClone> copy;
  ASSERT_EQ(original->Clone(copy.out()), S_OK);
  EXPECT_EQ(names(copy), u"ab");
  // Making a clone must not clear the dirty flag of the original.
  EXPECT_EQ(query<IPersistStream>(fields)->IsDirty(), S_OK);

  const auto equals = [&](const auto& other) {
    // The value 7 is neither true nor false, so a true result must have been written by the call.
    VARIANT_BOOL equal = 7;
    EXPECT_EQ(original->IsEqual(query<IClone>(other).get(), &equal), S_OK);
    return equal == VARIANT_TRUE;
  };
  EXPECT_TRUE(equals(copy));
  EXPECT_TRUE(equals(original));
  // Null, another order and another class are ordinary unequal cases, not errors: IsEqual still
  // returns S_OK.
  EXPECT_FALSE(equals(Ref<IClone>()));
  EXPECT_FALSE(equals(fieldsNamed({u"b", u"a"})));
  EXPECT_FALSE(equals(sampleOf(CLSID_RecordArray)));
  EXPECT_EQ(original->IsEqual(copy.get(), nullptr), E_POINTER);

  VARIANT_BOOL identical = 7;
  // Identity means the same object. An equal copy is not identical, while another reference to the
  // original is.
  EXPECT_EQ(original->IsIdentical(copy.get(), &identical), S_FALSE);
  EXPECT_EQ(identical, VARIANT_FALSE);
  EXPECT_EQ(original->IsIdentical(query<IClone>(fields).get(), &identical), S_OK);
  EXPECT_EQ(identical, VARIANT_TRUE);
  EXPECT_EQ(original->IsIdentical(nullptr, &identical), S_FALSE);

  EXPECT_EQ(copy->Assign(query<IClone>(fieldsNamed({u"c"})).get()), S_OK);
  EXPECT_EQ(names(copy), u"c");
  // A collection of another class is refused, and the target keeps its content.
  EXPECT_EQ(copy->Assign(query<IClone>(sampleOf(CLSID_RecordArray)).get()), E_FAIL);
  EXPECT_EQ(names(copy), u"c");
  EXPECT_EQ(copy->Assign(nullptr), E_INVALIDARG);
  EXPECT_EQ(copy->Clone(nullptr), E_INVALIDARG);

  const auto items = query<IClone>(sampleOf(CLSID_CatalogItems));
  EXPECT_EQ(items->Clone(copy.out()), E_FAIL) << "catalog collections have no stream form";
  // The comparison still succeeds with a collection that has no stream form, and says unequal.
  EXPECT_FALSE(equals(items));
}

TEST(CollectionsTest, DamagedStreamsFailInLittleMemory) {
  const auto fields = fieldsNamed({u"old"});
  // The version is checked before the old elements are dropped, so they survive this failure.
  EXPECT_EQ(load(fields, std::string_view("\2\0\0\0\0\0", 6)), E_FAIL) << "a newer version";
  EXPECT_EQ(names(fields), u"old");
  EXPECT_EQ(load(fields, std::string_view("\1\0\xff\xff\xff\xff", 6)), S_OK) << "a negative count loads as empty";
  EXPECT_EQ(names(fields), u"");

  const std::string bytes = bytesOf(fieldsNamed({u"one", u"two"}));
  // Each shorter piece has to fail, from the empty stream up to one byte short of the whole.
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_TRUE(failed(load(fields, std::string_view(bytes).substr(0, length)))) << length;
  for (size_t at = 0; at < bytes.size(); ++at) {
    // Flips the lowest and the highest bit of each byte in turn. In the top byte of the count 2,
    // the first gives 16,777,218 elements and the second a negative count. Neither may make Load
    // reserve memory for elements that are not there.
    for (const char bit : {'\x01', '\x80'}) {
      std::string damaged = bytes;
      damaged[at] ^= bit;
      const FailingMemory memory(10'000);
      // The result is not checked, because a flipped bit, for example in a name, can leave a
      // stream that still loads.
      static_cast<void>(load(fields, damaged));
      EXPECT_LT(memory.largest(), 1000u) << at;
      EXPECT_FALSE(memory.refused()) << at;
    }
  }
  // After all the damaged input the same collection still loads a good stream.
  EXPECT_EQ(load(fields, bytes), S_OK);
  EXPECT_EQ(names(fields), u"onetwo");
}

TEST(CollectionsTest, ReportOutOfMemory) {
  const auto fields = fieldsNamed({u"1", u"2", u"3", u"4", u"5", u"6", u"7", u"8"});
  // Created beforehand, so that only the memory needed by Add can fail.
  const auto ninth = newField(u"9");
  EXPECT_EQ(withFailingMemory([&] { return fields->Add(ninth.get()); }), S_OK);
  // The ninth field appears exactly once, so a failed Add has left nothing behind.
  EXPECT_EQ(names(fields), u"123456789");
  const auto stream = memoryStreamOf(bytesOf(fields));
  const auto loaded = create<IPersistStream>(CLSID_FieldArray);
  EXPECT_EQ(withFailingMemory([&] {
              // A failed Load can stop partway through the stream, so each run has to start from
              // the beginning.
              static_cast<void>(stream->Seek(0, SeekFrom::Start, nullptr));
              return loaded->Load(stream.get());
            }),
            S_OK);
  EXPECT_EQ(names(loaded), u"123456789");
}

}  // namespace
}  // namespace vorn
