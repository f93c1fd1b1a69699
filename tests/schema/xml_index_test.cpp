// Indexes on XML columns, their tags and templates, by class id.
#include <gtest/gtest.h>

#include "interfaces/errors.h"
#include "interfaces/xml_index.h"
#include "support/persisted.h"

namespace vorn {
namespace {

constexpr int32_t kFirstVersion = 4;

Ref<IXMLIndexTag> newTag(const char16_t* name, int32_t alias = 0) {
  const auto tag = create<IXMLIndexTag>(CLSID_XMLIndexTag);
  EXPECT_EQ(tag->put_Name(BString(name)), S_OK);
  EXPECT_EQ(tag->put_LocationAlias(alias), S_OK);
  return tag;
}

Ref<IXMLIndexTags> tagsNamed(std::initializer_list<const char16_t*> names) {
  const auto tags = create<IXMLIndexTags>(CLSID_XMLIndexTags);
  for (const char16_t* name : names) EXPECT_EQ(tags->Add(newTag(name, 3).get()), S_OK);
  return tags;
}

Ref<IFields> oneField(const char16_t* name, vornFieldType type) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  EXPECT_EQ(field->put_Name(BString(name)), S_OK);
  EXPECT_EQ(field->put_Type(type), S_OK);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  EXPECT_EQ(fields->AddField(field.get()), S_OK);
  return fields;
}

Ref<IXMLIndexEdit> fullIndex() {
  const auto index = create<IXMLIndexEdit>(CLSID_XMLIndex);
  EXPECT_EQ(query<IIndexEdit>(index)->put_Name(BString(u"Documents")), S_OK);
  EXPECT_EQ(query<IIndexEdit>(index)->putref_Fields(oneField(u"DOC", vornFieldTypeXML).get()), S_OK);
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeTemplate), S_OK);
  EXPECT_EQ(index->putref_IncludedTags(tagsNamed({u"/a/b", u"/a/c"}).get()), S_OK);
  EXPECT_EQ(index->putref_ExcludedTags(tagsNamed({u"/x"}).get()), S_OK);
  return index;
}

template <class T>
int32_t countOf(const Ref<T>& index, HRESULT (IXMLIndex::*list)(IXMLIndexTags**) noexcept) {
  Ref<IXMLIndexTags> tags;
  int32_t count = -1;
  EXPECT_EQ((index.get()->*list)(tags.out()), S_OK);
  EXPECT_EQ(tags->get_Count(&count), S_OK);
  return count;
}

TEST(XMLIndexTest, TagsAreFoundByTheirExactNameAndRemovedByIdentity) {
  const auto tags = tagsNamed({u"a", u"B"});
  const auto find = [&](BSTR name) {
    int32_t position = 7;
    EXPECT_EQ(tags->FindTag(name, &position), S_OK);
    return position;
  };
  EXPECT_EQ(find(BString(u"B")), 1);
  EXPECT_EQ(find(BString(u"b")), -1);
  EXPECT_EQ(find(nullptr), -1);
  EXPECT_EQ(tags->Add(create<IXMLIndexTag>(CLSID_XMLIndexTag).get()), S_OK);
  EXPECT_EQ(tags->Add(nullptr), S_OK);
  EXPECT_EQ(find(nullptr), 2) << "a tag without a name";

  Ref<IXMLIndexTag> tag;
  EXPECT_EQ(tags->get_Tag(3, tag.out()), error::IndexOutOfRange);
  EXPECT_EQ(tags->Remove(newTag(u"a", 3).get()), S_OK);
  ASSERT_EQ(tags->get_Tag(0, tag.out()), S_OK);
  EXPECT_EQ(tags->Remove(tag.get()), S_OK);
  EXPECT_EQ(find(BString(u"B")), 0);
}

TEST(XMLIndexTest, CoversAnXmlColumn) {
  const auto index = query<IIndexEdit>(fullIndex());
  BString name;
  EXPECT_EQ(create<IIndex>(CLSID_XMLIndex)->get_Name(name.out()), S_OK);
  EXPECT_EQ(name, nullptr);
  const struct {
    Ref<IFields> fields;
    HRESULT result;
  } cases[] = {{oneField(u"A", vornFieldTypeString), error::InvalidFieldType},
               {create<IFields>(CLSID_Fields), error::FieldNotFound},
               {nullptr, S_OK}};
  for (const auto& [fields, result] : cases) {
    EXPECT_EQ(index->putref_Fields(oneField(u"DOC", vornFieldTypeXML).get()), S_OK);
    EXPECT_EQ(index->putref_Fields(fields.get()), result);
    Ref<IFields> held;
    EXPECT_EQ(index->get_Fields(held.out()), S_OK);
    EXPECT_FALSE(held);
  }
}

TEST(XMLIndexTest, TheTypeDecidesWhichTagsCount) {
  const auto index = fullIndex();
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeDefined), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_IncludedTags), 2);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_ExcludedTags), 0);
  EXPECT_EQ(index->putref_ExcludedTags(tagsNamed({u"/x"}).get()), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_ExcludedTags), 0);
  EXPECT_EQ(index->put_XmlIndexType(vornXMLIndexTypeAuto), S_OK);
  EXPECT_EQ(countOf(index, &IXMLIndex::get_IncludedTags), 0);
}

TEST(XMLIndexTest, CopiesAreEqualAndOfTheirOwn) {
  const auto stencil = create<IXMLIndexTemplate>(CLSID_XMLIndexTemplate);
  EXPECT_EQ(stencil->putref_IncludedTags(tagsNamed({u"a", u"b"}).get()), S_OK);
  for (const Ref<IUnknown>& object :
       {Ref<IUnknown>(stencil), Ref<IUnknown>(fullIndex()), Ref<IUnknown>(tagsNamed({u"a", u"b"}))}) {
    Ref<IClone> clone;
    ASSERT_EQ(query<IClone>(object)->Clone(clone.out()), S_OK);
    EXPECT_TRUE(equal(object.get(), clone.get()));
    EXPECT_EQ(clone->Assign(query<IClone>(oneField(u"A", vornFieldTypeXML)).get()), E_POINTER);
  }
  EXPECT_FALSE(equal(tagsNamed({u"a", u"b"}).get(), tagsNamed({u"b", u"a"}).get()));
  EXPECT_EQ(stencil->putref_IncludedTags(nullptr), S_OK);
  Ref<IXMLIndexTags> tags;
  EXPECT_EQ(stencil->get_IncludedTags(tags.out()), S_OK);
  EXPECT_TRUE(equal(tags.get(), tagsNamed({}).get()));
}

TEST(XMLIndexTest, EveryFormReadsBackEqual) {
  for (const Ref<IUnknown>& object : {Ref<IUnknown>(fullIndex()), create<IUnknown>(CLSID_XMLIndex),
                                      create<IUnknown>(CLSID_XMLIndexTag), Ref<IUnknown>(newTag(u"a<&>", 2))}) {
    for (const int32_t version : kDocumentVersions) {
      VARIANT_BOOL supported = VARIANT_FALSE;
      EXPECT_EQ(query<IDocumentVersionSupport>(object)->IsSupportedAtVersion(version, &supported), S_OK);
      EXPECT_EQ(supported, flag(version >= kFirstVersion));
      const auto copy = throughStream(object.get(), version);
      EXPECT_EQ(copy != nullptr, version >= kFirstVersion) << version;
      if (copy) {
        EXPECT_TRUE(equal(object.get(), copy.get())) << version;
      }
    }
    const auto copy = throughXml(object.get());
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(object.get(), copy.get()));
    expectDamageIsSurvived(object.get());
  }
}

TEST(XMLIndexTest, OlderDocumentsLeaveItOut) {
  const auto indexes = create<IIndexesEdit>(CLSID_Indexes);
  EXPECT_EQ(indexes->AddIndex(query<IIndex>(fullIndex()).get()), S_OK);
  for (const int32_t version : {kFirstVersion - 1, kFirstVersion}) {
    const auto copy = query<IIndexes>(throughStream(indexes.get(), version));
    ASSERT_TRUE(copy) << version;
    Ref<IIndex> index;
    EXPECT_EQ(copy->get_Index(0, index.out()), version < kFirstVersion ? E_FAIL : S_OK);
  }
}

TEST(XMLIndexTest, NamesInXmlAreReadInAnyCase) {
  const auto read = [](const std::string& type, const std::string& elements) {
    Ref<IUnknown> object;
    EXPECT_EQ(loadXml("<T xmlns:v='http://www.vorn.example/schemas/current' "
                      "xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:type='v:" +
                          type + "'>" + elements + "</T>",
                      nullptr, object),
              S_OK);
    return object;
  };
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
