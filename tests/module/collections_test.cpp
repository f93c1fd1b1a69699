// The collection classes, which all share the same methods and persisted forms.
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
#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/text_literal.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {

struct IPiece : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0003-4000-8000-000000000001"};
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
};

struct BlankField : IField {
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornFieldType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Domain(IDomain**) noexcept override { return E_NOTIMPL; }
  HRESULT get_DefaultValue(VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Length(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Precision(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Scale(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsNullable(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_GeometryDef(IGeometryDef**) noexcept override { return E_NOTIMPL; }
  HRESULT get_VarType(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_DomainFixed(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Required(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Editable(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT CheckValue(const VARIANT*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_RasterDef(IRasterDef**) noexcept override { return E_NOTIMPL; }
};

struct BlankCodedValue : ICodedValue {
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Name(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Code(VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Code(const VARIANT*) noexcept override { return E_NOTIMPL; }
};

struct BlankFieldInfo : IWorkspaceFieldInfo {
  HRESULT Init(BSTR, BSTR, int16_t) noexcept override { return E_NOTIMPL; }
  HRESULT get_Text1(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Text1(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Text2(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Text2(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Value16(int16_t*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Value16(int16_t) noexcept override { return E_NOTIMPL; }
};

struct BlankAttachmentInfo : IAttachmentInfo {
  HRESULT get_AttachmentID(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Name(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_ParentID(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT put_ParentID(int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT get_ContentType(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_ContentType(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Size(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_HasParentGlobalID(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_GlobalID(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_GlobalID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_ParentGlobalID(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_ParentGlobalID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT SetValue(AttachmentFieldRole, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT GetValue(AttachmentFieldRole, VARIANT*) noexcept override { return E_NOTIMPL; }
};

struct BlankAttachmentData : IAttachmentData {
  HRESULT get_Data(SAFEARRAY**) noexcept override { return E_NOTIMPL; }
  HRESULT put_Data(SAFEARRAY*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AttachmentInfo(IAttachmentInfo**) noexcept override { return E_NOTIMPL; }
  HRESULT putref_AttachmentInfo(IAttachmentInfo*) noexcept override { return E_NOTIMPL; }
  HRESULT get_URL(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_URL(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_TransportType(vornTransportType*) noexcept override { return E_NOTIMPL; }
  HRESULT put_TransportType(vornTransportType) noexcept override { return E_NOTIMPL; }
};

// A collection calls no method of its elements, so the id is enough.
template <class I>
struct OnlyId : IUnknown {
  static constexpr Guid iid = I::iid;
};

struct BlankRecord : IRecord {
  HRESULT get_Count(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Value(int32_t, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT AddValue(const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }
};

// An element that fits every collection. It holds a string and supports every persisted form.
class Piece final : public Implements<Piece, IPiece, BlankField, BlankCodedValue, BlankRecord, IFilterDef,
                                      BlankFieldInfo, BlankAttachmentInfo, BlankAttachmentData, OnlyId<IItemInfo>,
                                      OnlyId<ICatalogItem>, OnlyId<ICatalogItemType>, OnlyId<ICatalogRelationshipType>,
                                      OnlyId<ICatalogRelationship>, OnlyId<IDocMap>, OnlyId<IDocType>, OnlyId<IDocProp>,
                                      OnlyId<INode>, IPersistStream, IXMLSerialize, IJSONObjectSerialize> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid{"5A9C1D10-0000-4000-8000-000000000010"}, .name = u"Piece", .xmlType = u"Piece"};

  HRESULT get_Text(BSTR* text) noexcept override { return answer(text, text_); }
  HRESULT put_Text(BSTR text) noexcept override { return keep(text_, text); }

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, about.clsid); }
  HRESULT IsDirty() noexcept override { return S_FALSE; }
  HRESULT Load(IStream* stream) noexcept override { return read(stream, text_); }
  HRESULT Save(IStream* stream, int32_t) noexcept override { return write(stream, text_); }
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    RETURN_IF_FAILED(data->put_TypeName(BString(about.xmlType)));
    return data->AddString(BString(u"Text"), BString(text_));
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    int32_t index = 0;
    BString text;
    RETURN_IF_FAILED(data->Find(BString(u"Text"), &index));
    RETURN_IF_FAILED(data->GetString(index, text.out()));
    return put_Text(text);
  }
  HRESULT SerializeJSONObject(IPropertySet*, IJSONObject* json) noexcept override {
    return json->PutString(BString(u"text"), BString(text_));
  }
  HRESULT DeserializeJSONObject(IPropertySet*, IJSONObject* json) noexcept override {
    VARIANT_BOOL found = VARIANT_FALSE;
    BString text;
    RETURN_IF_FAILED(json->TryGetAsString(BString(u"text"), text.out(), &found));
    return found ? put_Text(text) : E_FAIL;
  }

 private:
  std::u16string text_;
};

// JSON has no element types: each collection creates the class that it expects.
template <TextLiteral xmlType>
const ClassMaker* pieceAs() noexcept {
  static constexpr ClassInfo info{.clsid = Piece::about.clsid, .name = u"Piece", .xmlType = xmlType.text};
  static constexpr ClassMaker maker{info, []() -> Unknown* { return new Piece; }};
  return &maker;
}
static constexpr ClassRow kRows[] = {
    {u"Piece", Piece::about.clsid, classMaker<Piece>},
    {u"Piece", Piece::about.clsid, pieceAs<u"Field">},
    {u"Piece", Piece::about.clsid, pieceAs<u"CodedValue">},
    {u"Piece", Piece::about.clsid, pieceAs<u"Record">},
    {u"Piece", Piece::about.clsid, pieceAs<u"FilterDef">},
    {u"Piece", Piece::about.clsid, pieceAs<u"WorkspaceFieldInfo">},
    {u"Piece", Piece::about.clsid, pieceAs<u"AttachmentInfo">},
    {u"Piece", Piece::about.clsid, pieceAs<u"AttachmentData">},
    {u"Piece", Piece::about.clsid, pieceAs<u"ItemInfo">},
    {u"Piece", Piece::about.clsid, pieceAs<u"CatalogItem">},
    {u"Piece", Piece::about.clsid, pieceAs<u"CatalogItemType">},
    {u"Piece", Piece::about.clsid, pieceAs<u"CatalogRelationshipType">},
    {u"Piece", Piece::about.clsid, pieceAs<u"CatalogRelationship">},
    {u"Piece", Piece::about.clsid, pieceAs<u"DocMap">},
    {u"Piece", Piece::about.clsid, pieceAs<u"DocType">},
    {u"Piece", Piece::about.clsid, pieceAs<u"DocProp">},
    {u"Piece", Piece::about.clsid, pieceAs<u"Node">},
};

namespace {

enum class Kind { Stream, Catalog };

template <class IColl>
struct Row {
  const char* name;
  const Guid& clsid;
  int32_t since;
  Kind kind = Kind::Stream;
  using I = IColl;
};

// Runs the test for each collection of objects.
template <class Test>
void forEachCollection(Test&& test) {
  const auto run = [&](const auto&... rows) {
    (
        [&] {
          SCOPED_TRACE(rows.name);
          test(rows);
        }(),
        ...);
  };
  run(Row<IFieldArray>{"FieldArray", CLSID_FieldArray, 1}, Row<ICodedValues>{"XMLCodedValues", CLSID_XMLCodedValues, 1},
      Row<IRecordArray>{"RecordArray", CLSID_RecordArray, 1}, Row<IFilterDefs>{"FilterDefs", CLSID_FilterDefs, 2},
      Row<IWorkspaceFieldInfos>{"WorkspaceFieldInfos", CLSID_WorkspaceFieldInfos, 4},
      Row<IAttachmentInfoArray>{"AttachmentInfoArray", CLSID_AttachmentInfoArray, 4},
      Row<IAttachmentDataArray>{"AttachmentDataArray", CLSID_AttachmentDataArray, 4},
      Row<IItemInfos>{"ItemInfos", CLSID_ItemInfos, 4},
      Row<ICatalogItems>{"CatalogItems", CLSID_CatalogItems, 4, Kind::Catalog},
      Row<ICatalogItemTypes>{"CatalogItemTypes", CLSID_CatalogItemTypes, 4, Kind::Catalog},
      Row<ICatalogRelationshipTypes>{"CatalogRelationshipTypes", CLSID_CatalogRelationshipTypes, 4, Kind::Catalog},
      Row<ICatalogRelationships>{"CatalogRelationships", CLSID_CatalogRelationships, 4, Kind::Catalog},
      Row<IDocMaps>{"DocMaps", CLSID_DocMaps, 4, Kind::Catalog},
      Row<IDocTypes>{"DocTypes", CLSID_DocTypes, 4, Kind::Catalog},
      Row<IDocProps>{"DocProps", CLSID_DocProps, 4, Kind::Catalog},
      Row<INodes>{"Nodes", CLSID_Nodes, 4, Kind::Catalog});
}

template <class I = IField>
Ref<I> piece(std::u16string_view text) {
  const auto made = create<IPiece>(Piece::about.clsid);
  EXPECT_EQ(made->put_Text(BString(text)), S_OK);
  return query<I>(made);
}

template <class IColl>
Ref<IColl> filled(const Guid& clsid, std::initializer_list<std::u16string_view> texts) {
  using I = std::remove_pointer_t<typename IColl::Element>;
  const auto collection = create<IColl>(clsid);
  for (const auto text : texts) EXPECT_EQ(collection->Add(piece<I>(text).get()), S_OK);
  return collection;
}

// Returns the elements' strings concatenated, with "-" for null.
template <class C>
std::u16string texts(const C& collection) {
  const auto objects = query<IXMLObjectArrayImpl>(collection);
  if (!objects) return u"none";
  std::u16string result;
  int32_t count = 0;
  EXPECT_EQ(objects->get_Count(&count), S_OK);
  for (int32_t i = 0; i < count; ++i) {
    Ref<IUnknown> object;
    EXPECT_EQ(objects->get_Object(i, object.out()), S_OK);
    BString text;
    if (object) static_cast<void>(query<IPiece>(object)->get_Text(text.out()));
    result += object ? text.view() : u"-";
  }
  return result;
}

Ref<IStream> streamOf(std::string_view bytes) {
  Ref<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(QxStreamWrite(stream.get(), bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  return stream;
}

template <class C>
std::string bytesOf(const C& object, int32_t clearDirty = false) {
  const auto stream = streamOf({});
  EXPECT_EQ(query<IPersistStream>(object)->Save(stream.get(), clearDirty), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  std::string bytes(bytesLeft(stream.get()), '\0');
  EXPECT_EQ(QxStreamRead(stream.get(), bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  return bytes;
}

template <class C>
HRESULT load(const C& object, std::string_view bytes) {
  return query<IPersistStream>(object)->Load(streamOf(bytes).get());
}

class CollectionsTest : public testing::Test {
 protected:
  const ObjectMap map{kRows};
};

TEST_F(CollectionsTest, EachReportsItsInterfacesClassIdAndFirstVersion) {
  forEachCollection([](const auto& row) {
    const auto collection = create<typename std::decay_t<decltype(row)>::I>(row.clsid);
    ASSERT_TRUE(collection);
    EXPECT_TRUE(query<IXMLObjectArrayImpl>(collection));
    const auto persisted = query<IPersistStream>(collection);
    EXPECT_EQ(static_cast<bool>(persisted), row.kind == Kind::Stream);
    EXPECT_EQ(static_cast<bool>(query<IPersist>(collection)), row.kind == Kind::Stream);
    Guid clsid;
    EXPECT_EQ(query<IClassID>(collection)->GetCLSID(&clsid), S_OK);
    EXPECT_EQ(clsid, row.clsid);

    const auto versions = query<IDocumentVersionSupport>(collection);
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

TEST_F(CollectionsTest, RoundTripAndSurviveDamage) {
  forEachCollection([](const auto& row) {
    const auto collection = filled<typename std::decay_t<decltype(row)>::I>(row.clsid, {u"a", u"\u00fc<&", u"c"});
    const auto expected = texts(collection);
    if (row.kind == Kind::Stream) {
      EXPECT_EQ(texts(throughStream(collection.get())), expected);
    }
    EXPECT_EQ(texts(throughXml(collection.get())), expected);
    EXPECT_EQ(texts(throughJson(collection.get())), expected);
    expectDamageIsSurvived(collection.get());
  });
}

TEST_F(CollectionsTest, FieldTypesAreNumbersInStreamsAndNamesInDocuments) {
  const auto create = [] { return vorn::create<IArrayOfFieldType>(CLSID_ArrayOfFieldType); };
  const auto types = create();
  ASSERT_TRUE(types);
  EXPECT_FALSE(query<IXMLObjectArrayImpl>(types));
  EXPECT_EQ(types->Add(vornFieldTypeString), S_OK);
  EXPECT_EQ(types->Insert(0, vornFieldTypeInteger), S_OK);
  const std::string bytes = bytesOf(types);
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
  EXPECT_TRUE(failed(load(fromStream, std::string_view("\1\0\0\0\0\x70\1\0\0\0", 10))))
      << "fewer elements than the count says";
}

TEST_F(CollectionsTest, KeepTheirElementsInOrder) {
  const auto fields = filled<IFieldArray>(CLSID_FieldArray, {u"b", u"d"});
  EXPECT_EQ(fields->Insert(0, piece(u"a").get()), S_OK);
  EXPECT_EQ(fields->Insert(2, piece(u"c").get()), S_OK);
  EXPECT_EQ(fields->Insert(4, nullptr), S_OK);
  EXPECT_EQ(fields->Insert(-1, piece(u"e").get()), S_OK);
  EXPECT_EQ(texts(fields), u"abcd-e");

  Ref<IField> field;
  EXPECT_EQ(fields->get_Element(4, field.out()), S_OK);
  EXPECT_FALSE(field);
  EXPECT_EQ(fields->get_Element(0, nullptr), E_POINTER);
  EXPECT_EQ(fields->get_Count(nullptr), E_POINTER);
  for (const int32_t outside : {-2, 7}) {
    EXPECT_EQ(fields->Insert(outside, nullptr), E_INVALIDARG);
    EXPECT_EQ(fields->get_Element(outside, field.out()), E_INVALIDARG);
    EXPECT_EQ(fields->Remove(outside), E_INVALIDARG);
  }
  EXPECT_EQ(fields->Remove(-1), E_INVALIDARG);
  EXPECT_EQ(fields->Remove(6), E_INVALIDARG);
  EXPECT_EQ(fields->Remove(4), S_OK);
  EXPECT_EQ(fields->Remove(0), S_OK);
  EXPECT_EQ(texts(fields), u"bcde");

  // An object is found by any of its interfaces.
  const auto objects = query<IXMLObjectArrayImpl>(fields);
  ASSERT_EQ(fields->get_Element(1, field.out()), S_OK);
  EXPECT_EQ(objects->RemoveObject(query<IPiece>(field).get()), S_OK);
  EXPECT_EQ(objects->RemoveObject(field.get()), S_FALSE);
  EXPECT_EQ(objects->RemoveObject(nullptr), E_POINTER);
  EXPECT_EQ(texts(fields), u"bde");
  EXPECT_EQ(fields->RemoveAll(), S_OK);
  EXPECT_EQ(texts(fields), u"");
}

TEST_F(CollectionsTest, TrackTheDirtyFlag) {
  const auto fields = create<IFieldArray>(CLSID_FieldArray);
  const auto persisted = query<IPersistStream>(fields);
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
  EXPECT_EQ(bytesOf(fields), std::string("\1\0\0\0\0\0", 6));
  EXPECT_EQ(fields->Add(piece(u"a").get()), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  const std::string bytes = bytesOf(fields);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  static_cast<void>(bytesOf(fields, true));
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
  EXPECT_EQ(fields->Remove(0), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  EXPECT_EQ(load(fields, bytes), S_OK);
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
}

TEST_F(CollectionsTest, AreClonedAndComparedByContent) {
  const auto fields = filled<IFieldArray>(CLSID_FieldArray, {u"a", u"b"});
  const auto original = query<IClone>(fields);
  Ref<IClone> copy;
  ASSERT_EQ(original->Clone(copy.out()), S_OK);
  EXPECT_EQ(texts(copy), u"ab");
  EXPECT_EQ(query<IPersistStream>(fields)->IsDirty(), S_OK);

  const auto equals = [&](const auto& other) {
    VARIANT_BOOL equal = 7;
    EXPECT_EQ(original->IsEqual(query<IClone>(other).get(), &equal), S_OK);
    return equal == VARIANT_TRUE;
  };
  EXPECT_TRUE(equals(copy));
  EXPECT_TRUE(equals(original));
  EXPECT_FALSE(equals(Ref<IClone>()));
  EXPECT_FALSE(equals(filled<IFieldArray>(CLSID_FieldArray, {u"b", u"a"})));
  EXPECT_FALSE(equals(filled<IRecordArray>(CLSID_RecordArray, {u"a", u"b"})));
  EXPECT_EQ(original->IsEqual(copy.get(), nullptr), E_POINTER);

  VARIANT_BOOL identical = 7;
  EXPECT_EQ(original->IsIdentical(copy.get(), &identical), S_FALSE);
  EXPECT_EQ(identical, VARIANT_FALSE);
  EXPECT_EQ(original->IsIdentical(query<IClone>(fields).get(), &identical), S_OK);
  EXPECT_EQ(identical, VARIANT_TRUE);
  EXPECT_EQ(original->IsIdentical(nullptr, &identical), S_FALSE);

  EXPECT_EQ(copy->Assign(query<IClone>(filled<IFieldArray>(CLSID_FieldArray, {u"c"})).get()), S_OK);
  EXPECT_EQ(texts(copy), u"c");
  EXPECT_EQ(copy->Assign(query<IClone>(filled<IRecordArray>(CLSID_RecordArray, {u"x"})).get()), E_FAIL);
  EXPECT_EQ(texts(copy), u"c");
  EXPECT_EQ(copy->Assign(nullptr), E_INVALIDARG);
  EXPECT_EQ(copy->Clone(nullptr), E_INVALIDARG);

  const auto items = query<IClone>(filled<ICatalogItems>(CLSID_CatalogItems, {u"a"}));
  EXPECT_EQ(items->Clone(copy.out()), E_FAIL) << "catalog collections have no stream form";
  EXPECT_FALSE(equals(items));
}

TEST_F(CollectionsTest, DamagedStreamsFailInLittleMemory) {
  const auto fields = filled<IFieldArray>(CLSID_FieldArray, {u"old"});
  EXPECT_EQ(load(fields, std::string_view("\2\0\0\0\0\0", 6)), E_FAIL) << "a newer version";
  EXPECT_EQ(texts(fields), u"old");
  EXPECT_EQ(load(fields, std::string_view("\1\0\xff\xff\xff\xff", 6)), S_OK) << "a negative count loads as empty";
  EXPECT_EQ(texts(fields), u"");

  const std::string bytes = bytesOf(filled<IFieldArray>(CLSID_FieldArray, {u"one", u"two"}));
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_TRUE(failed(load(fields, std::string_view(bytes).substr(0, length)))) << length;
  for (size_t at = 0; at < bytes.size(); ++at) {
    for (const char bit : {'\x01', '\x80'}) {
      std::string damaged = bytes;
      damaged[at] ^= bit;
      const FailingMemory memory(10'000);
      static_cast<void>(load(fields, damaged));
      EXPECT_LT(memory.largest(), 1000u) << at;
      EXPECT_FALSE(memory.refused()) << at;
    }
  }
  EXPECT_EQ(load(fields, bytes), S_OK);
  EXPECT_EQ(texts(fields), u"onetwo");
}

TEST_F(CollectionsTest, ReportOutOfMemory) {
  const auto fields = filled<IFieldArray>(CLSID_FieldArray, {u"1", u"2", u"3", u"4", u"5", u"6", u"7", u"8"});
  const auto ninth = piece(u"9");
  EXPECT_EQ(withFailingMemory([&] { return fields->Add(ninth.get()); }), S_OK);
  EXPECT_EQ(texts(fields), u"123456789");
  const auto stream = streamOf(bytesOf(fields));
  const auto loaded = create<IPersistStream>(CLSID_FieldArray);
  EXPECT_EQ(withFailingMemory([&] {
              static_cast<void>(stream->Seek(0, SeekFrom::Start, nullptr));
              return loaded->Load(stream.get());
            }),
            S_OK);
  EXPECT_EQ(texts(loaded), u"123456789");
}

}  // namespace
}  // namespace vorn
