// Indexes on XML columns, their tags and templates, by class id.
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/geoprocessing.h>

#include "schema/samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using stored::newField;
using stored::newFields;

// The first document version in which the XML index classes are supported; the version test below
// runs at 3 and at 4.
constexpr int32_t kFirstVersion = 4;

// Takes the getter as a member pointer, so the included and the excluded lists share one check.
// Since C++17 noexcept is part of the pointer's type, so a getter without it would not convert.
template <class T>
int32_t countOf(const Ref<T>& index, HRESULT (IXMLIndex::*list)(IXMLIndexTags**) noexcept) {
  Ref<IXMLIndexTags> tags;
  // Starts at -1, so a count that was not written cannot pass for an empty list.
  int32_t count = -1;
  EXPECT_EQ((index.get()->*list)(tags.out()), S_OK);
  EXPECT_EQ(tags->get_Count(&count), S_OK);
  return count;
}

TEST(XMLIndexTest, TagsAreFoundByTheirExactNameAndRemovedByIdentity) {
  const auto tags = sample::xmlTags({u"a", u"B"});
  const auto find = [&](BSTR name) {
    // 7 is neither -1 nor a position in this short list, so the expected results must come from
    // FindTag itself.
    int32_t position = 7;
    EXPECT_EQ(tags->FindTag(name, &position), S_OK);
    return position;
  };
  EXPECT_EQ(find(BString(u"B")), 1);
  EXPECT_EQ(find(BString(u"b")), -1);
  EXPECT_EQ(find(nullptr), -1);
  EXPECT_EQ(tags->Add(create<IXMLIndexTag>(CLSID_XMLIndexTag).get()), S_OK);
  // Adding null succeeds but stores nothing: the list is then a, B and the unnamed tag at
  // positions 0 to 2, and position 3 is out of range below.
  EXPECT_EQ(tags->Add(nullptr), S_OK);
  EXPECT_EQ(find(nullptr), 2) << "a tag without a name";

  Ref<IXMLIndexTag> tag;
  EXPECT_EQ(tags->get_Tag(3, tag.out()), error::IndexOutOfRange);
  // This is another tag object with the same name, so Remove returns S_OK and takes nothing out.
  // Had it removed the held "a", the tag at 0 would be B, and the last search would give -1
  // instead of 0.
  EXPECT_EQ(tags->Remove(sample::xmlTag(u"a", 3).get()), S_OK);
  ASSERT_EQ(tags->get_Tag(0, tag.out()), S_OK);
  EXPECT_EQ(tags->Remove(tag.get()), S_OK);
  EXPECT_EQ(find(BString(u"B")), 0);
}

TEST(XMLIndexTest, CoversAnXmlColumn) {
  const auto index = query<IIndexEdit>(sample::xmlIndex());
  BString name;
  EXPECT_EQ(create<IIndex>(CLSID_XMLIndex)->get_Name(name.out()), S_OK);
  EXPECT_EQ(name, nullptr);
  const struct {
    Ref<IFields> fields;
    HRESULT result;
  } cases[] = {{newFields({newField(u"A", vornFieldTypeString)}), error::InvalidFieldType},
               {create<IFields>(CLSID_Fields), error::FieldNotFound},
               {nullptr, S_OK}};
  for (const auto& [fields, result] : cases) {
    // Puts a valid XML field in first, so the empty result below shows that the next call cleared
    // it. That holds for the two refused collections as well: they return an error and still leave
    // the index without fields.
    EXPECT_EQ(index->putref_Fields(newFields({newField(u"DOC", vornFieldTypeXML)}).get()), S_OK);
    EXPECT_EQ(index->putref_Fields(fields.get()), result);
    Ref<IFields> held;
    EXPECT_EQ(index->get_Fields(held.out()), S_OK);
    EXPECT_FALSE(held);
  }
}

TEST(XMLIndexTest, TheTypeDecidesWhichTagsAreKept) {
  const auto index = sample::xmlIndex();
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeDefined), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_IncludedTags), 2);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_ExcludedTags), 0);
  // While the type is Defined, setting excluded tags returns S_OK, but the list still reads back
  // as empty.
  EXPECT_EQ(index->putref_ExcludedTags(sample::xmlTags({u"/x"}).get()), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_ExcludedTags), 0);
  // Switching the type drops the tags that no longer apply: the two included ones are gone under
  // Auto.
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeAuto), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_IncludedTags), 0);
}

TEST(XMLIndexTest, ClonesAreEqualAndIndependent) {
  const auto stencil = create<IXMLIndexTemplate>(CLSID_XMLIndexTemplate);
  EXPECT_EQ(stencil->putref_IncludedTags(sample::xmlTags({u"a", u"b"}).get()), S_OK);
  for (const Ref<IUnknown>& object :
       {Ref<IUnknown>(stencil), Ref<IUnknown>(sample::xmlIndex()), Ref<IUnknown>(sample::xmlTags({u"a", u"b"}))}) {
    Ref<IClone> clone;
    ASSERT_EQ(query<IClone>(object)->Clone(clone.out()), S_OK);
    EXPECT_TRUE(equal(object.get(), clone.get()));
    // A Fields collection also has IClone, but it is of another class, so Assign refuses it with
    // E_POINTER on all three objects.
    EXPECT_EQ(clone->Assign(query<IClone>(newFields({newField(u"A", vornFieldTypeXML)})).get()), E_POINTER);
  }
  // The order of the tags counts in a comparison, not just their names.
  EXPECT_FALSE(equal(sample::xmlTags({u"a", u"b"}).get(), sample::xmlTags({u"b", u"a"}).get()));
  // Setting null empties the list: the getter then hands out a collection equal to one without
  // tags.
  EXPECT_EQ(stencil->putref_IncludedTags(nullptr), S_OK);
  Ref<IXMLIndexTags> tags;
  EXPECT_EQ(stencil->get_IncludedTags(tags.out()), S_OK);
  EXPECT_TRUE(equal(tags.get(), sample::xmlTags({}).get()));
}

TEST(XMLIndexTest, ANullNameDiffersFromAnEmptyOne) {
  for (const Guid& clsid : {CLSID_XMLIndex, CLSID_XMLIndexTag}) {
    const auto object = create<IUnknown>(clsid), named = create<IUnknown>(clsid);
    // Gives this object an empty name, while the other one keeps the null name that it was created
    // with.
    EXPECT_EQ(query<IGPValue>(named)->SetText(BString(u""), nullptr), S_OK);
    // Both formats must keep the difference. If either one read a null name back as an empty
    // string, the copy would equal the named object.
    for (const auto& copy : {throughStream(object.get()), throughXml(object.get())}) {
      EXPECT_TRUE(equal(object.get(), copy.get()));
      EXPECT_FALSE(equal(named.get(), copy.get()));
    }
  }
}

TEST(XMLIndexTest, OlderDocumentsLeaveItOut) {
  const auto indexes = create<IIndexesEdit>(CLSID_Indexes);
  EXPECT_EQ(indexes->AddIndex(query<IIndex>(sample::xmlIndex()).get()), S_OK);
  for (const int32_t version : {kFirstVersion - 1, kFirstVersion}) {
    for (const Guid& clsid : {CLSID_XMLIndex, CLSID_XMLIndexTags, CLSID_XMLIndexTag}) {
      VARIANT_BOOL supported = VARIANT_FALSE;
      EXPECT_EQ(create<IDocumentVersionSupport>(clsid)->IsSupportedAtVersion(version, &supported), S_OK);
      EXPECT_EQ(supported, flag(version >= kFirstVersion));
    }
    // The collection itself can be written at version 3, but its XML index is left out, so reading
    // item 0 gives E_FAIL. At version 4 the index comes back.
    const auto copy = query<IIndexes>(throughStream(indexes.get(), version));
    ASSERT_TRUE(copy) << version;
    Ref<IIndex> index;
    EXPECT_EQ(copy->get_Index(0, index.out()), version < kFirstVersion ? E_FAIL : S_OK);
  }
}

TEST(XMLIndexTest, NamesInXmlAreReadInAnyCase) {
  // Builds a document whose root takes its class from the i:type attribute, so one helper loads
  // tags and indexes alike.
  const auto read = [](const std::string& type, const std::string& elements) {
    Ref<IUnknown> object;
    EXPECT_EQ(loadXml("<T xmlns:v='http://www.vorn.example/schemas/current' "
                      "xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:type='v:" +
                          type + "'>" + elements + "</T>",
                      nullptr, object),
              S_OK);
    return object;
  };
  // The first name differs from the enumerator only in case. The second matches no data type: the
  // load still succeeds, and the tag gets the String type.
  const struct {
    const char* name;
    vornXMLIndexTagDataType type;
  } cases[] = {{"VORNXMLINDEXTAGDATATYPEVARCHAR", vornXMLIndexTagDataTypeVarChar},
               {"unknown", vornXMLIndexTagDataTypeString}};
  for (const auto& [name, expected] : cases) {
    const auto tag =
        query<IXMLIndexTag>(read("XmlIndexTag", "<DataType>" + std::string(name) + "</DataType><Name>a</Name>"));
    vornXMLIndexTagDataType type{};
    EXPECT_EQ(tag->get_DataType(&type), S_OK);
    EXPECT_EQ(type, expected);
  }
  const auto index = query<IXMLIndex>(read("XmlIndex", "<XmlIndexType>vornxmlindextypetemplate</XmlIndexType>"));
  vornXMLIndexType type{};
  EXPECT_EQ(index->get_XmlIndexType(&type), S_OK);
  EXPECT_EQ(type, vornXMLIndexTypeTemplate);
}

}  // namespace
}  // namespace vorn
