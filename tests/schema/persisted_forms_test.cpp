// Every schema class by class id: the persisted forms that it has read back equal in documents of
// every version, and damage does no harm.
#include <gtest/gtest.h>

#include "interfaces/access_control.h"
#include "schema/samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

enum Forms { None = 0, Stream = 1, Xml = 2, Json = 4, All = Stream | Xml | Json };

struct SchemaClass {
  const char* name;
  Guid clsid;
  int forms = None;
  Ref<IUnknown> (*sample)() = nullptr;
  int32_t since = 1;  // the first document version whose streams hold it
};
void PrintTo(const SchemaClass& each, std::ostream* out) { *out << each.name; }

template <auto make>
Ref<IUnknown> object() {
  return make();
}
Ref<IUnknown> xmlTag() { return sample::xmlTag(u"a<&>", 2); }
Ref<IUnknown> xmlTags() { return sample::xmlTags({u"a", u"b"}); }
Ref<IUnknown> geometryDef() { return sample::geometryDef(3, 32632); }
Ref<IUnknown> index() { return sample::index(u"Names", {u"LAST", u"FIRST"}, true); }
Ref<IUnknown> indexes() {
  return sample::indexes({sample::index(nullptr, {u"OBJECTID"}, true), sample::index(u"", {u"Straße", u"<&>"})});
}
Ref<IUnknown> codedValue() {
  const auto pair = create<ICodedValue>(CLSID_XMLCodedValue);
  const Variant code(7);
  EXPECT_EQ(pair->put_Name(BString(u"Größe")), S_OK);
  EXPECT_EQ(pair->put_Code(&code), S_OK);
  return pair;
}
Ref<IUnknown> accessControl() {
  const auto control = create<IOwnershipBasedAccessControlImpl>(CLSID_OwnershipBasedAccessControl);
  EXPECT_EQ(control->Init(VARIANT_TRUE, VARIANT_TRUE, VARIANT_FALSE), S_OK);
  return control;
}

const SchemaClass kClasses[] = {
    {"XMLIndex", CLSID_XMLIndex, Stream | Xml, object<sample::xmlIndex>, 4},
    {"XMLIndexTags", CLSID_XMLIndexTags, Stream | Xml, xmlTags, 4},
    {"XMLIndexTag", CLSID_XMLIndexTag, Stream | Xml, xmlTag, 4},
    {"XMLIndexTemplate", CLSID_XMLIndexTemplate},
    {"CodedValueDomain", CLSID_CodedValueDomain, All, object<sample::codes>},
    {"RangeDomain", CLSID_RangeDomain, All, object<sample::range>},
    {"AttributeRule", CLSID_AttributeRule},
    {"SubtypeEnumImpl", CLSID_SubtypeEnumImpl},
    {"XMLCodedValue", CLSID_XMLCodedValue, Xml | Json, codedValue},
    {"OwnershipBasedAccessControl", CLSID_OwnershipBasedAccessControl, Stream | Xml, accessControl},
    {"ContingentValue", CLSID_ContingentValue},
    {"ContingentValueSet", CLSID_ContingentValueSet},
    {"ContingentValueCollection", CLSID_ContingentValueCollection},
    {"Field", CLSID_Field, All, object<sample::field>},
    {"FieldType", CLSID_FieldType},
    {"Fields", CLSID_Fields, All, object<sample::fields>},
    {"Index", CLSID_Index, All, index},
    {"IndexType", CLSID_IndexType},
    {"Indexes", CLSID_Indexes, All, indexes},
    {"GeometryDef", CLSID_GeometryDef, All, geometryDef},
    {"FieldChecker", CLSID_FieldChecker},
    {"ObjectClassDescription", CLSID_ObjectClassDescription},
    {"FeatureClassDescription", CLSID_FeatureClassDescription},
    {"GridSizeCalculator", CLSID_GridSizeCalculator},
    {"GeometryServer", CLSID_GeometryServer},
    {"FieldGroup", CLSID_FieldGroup},
    {"FieldGroupSet", CLSID_FieldGroupSet},
};

class PersistedFormsTest : public testing::TestWithParam<SchemaClass> {};
INSTANTIATE_TEST_SUITE_P(Schema, PersistedFormsTest, testing::ValuesIn(kClasses),
                         [](const auto& info) { return std::string(info.param.name); });

// By its own judgement, and in what others read.
void expectEqual(const Ref<IUnknown>& object, const Ref<IUnknown>& copy) {
  ASSERT_TRUE(copy);
  if (query<IClone>(object)) EXPECT_TRUE(equal(object.get(), copy.get()));
  EXPECT_EQ(savedXml(object.get()), savedXml(copy.get()));
}

TEST_P(PersistedFormsTest, ReadBackEqualInEveryVersion) {
  const auto& [name, clsid, forms, sample, since] = GetParam();
  const auto empty = create<IUnknown>(clsid);
  ASSERT_TRUE(empty);
  EXPECT_EQ(query<IPersistStream>(empty) != nullptr, (forms & Stream) != 0);
  EXPECT_EQ(query<IXMLSerialize>(empty) != nullptr, (forms & Xml) != 0);
  EXPECT_EQ(query<IJSONObjectSerialize>(empty) != nullptr, (forms & Json) != 0);
  if (!forms) return;

  const Ref<IUnknown> object = sample();
  for (const int32_t version : kDocumentVersions) {
    SCOPED_TRACE(version);
    if (forms & Stream) {
      const auto copy = throughStream(object.get(), version);
      if (version < since)
        EXPECT_FALSE(copy);
      else
        expectEqual(object, copy);
    }
    expectEqual(object, throughXml(object.get(), version));
  }
  if (forms & Json) expectEqual(object, throughJson(object.get()));
}

TEST_P(PersistedFormsTest, SurviveDamage) {
  if (GetParam().forms) expectDamageIsSurvived(GetParam().sample().get());
}

}  // namespace
}  // namespace vorn
