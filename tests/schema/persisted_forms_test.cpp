// Every schema class by class id: which persisted forms it has, and that they round-trip in every
// document version.
#include <gtest/gtest.h>

#include <vorn/class_ids.h>

#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// The values are separate bits, so a class can combine them and the test can check each with &.
enum Forms { None = 0, Stream = 1, Xml = 2, Json = 4, All = Stream | Xml | Json };

// A row with just a name and an id states that the class has none of the three forms.
struct SchemaClass {
  const char* name;
  Guid clsid;
  int forms = None;
  int32_t since = 1;  // the first document version whose streams hold it
};
// GoogleTest finds this function through the namespace of the type and prints the name in place of
// the raw bytes.
void PrintTo(const SchemaClass& each, std::ostream* out) { *out << each.name; }

const SchemaClass kClasses[] = {
    {"XMLIndex", CLSID_XMLIndex, Stream | Xml, 4},
    {"XMLIndexTags", CLSID_XMLIndexTags, Stream | Xml, 4},
    {"XMLIndexTag", CLSID_XMLIndexTag, Stream | Xml, 4},
    {"XMLIndexTemplate", CLSID_XMLIndexTemplate},
    {"CodedValueDomain", CLSID_CodedValueDomain, All},
    {"RangeDomain", CLSID_RangeDomain, All},
    {"AttributeRule", CLSID_AttributeRule},
    {"SubtypeEnumImpl", CLSID_SubtypeEnumImpl},
    {"XMLCodedValue", CLSID_XMLCodedValue, Xml | Json},
    {"OwnershipBasedAccessControl", CLSID_OwnershipBasedAccessControl, Stream | Xml},
    {"ContingentValue", CLSID_ContingentValue},
    {"ContingentValueSet", CLSID_ContingentValueSet},
    {"ContingentValueCollection", CLSID_ContingentValueCollection},
    {"Field", CLSID_Field, All},
    {"FieldType", CLSID_FieldType},
    {"Fields", CLSID_Fields, All},
    {"Index", CLSID_Index, All},
    {"IndexType", CLSID_IndexType},
    {"Indexes", CLSID_Indexes, All},
    {"GeometryDef", CLSID_GeometryDef, All},
    {"FieldChecker", CLSID_FieldChecker},
    {"ObjectClassDescription", CLSID_ObjectClassDescription},
    {"FeatureClassDescription", CLSID_FeatureClassDescription},
    {"GridSizeCalculator", CLSID_GridSizeCalculator},
    {"GeometryServer", CLSID_GeometryServer},
    {"FieldGroup", CLSID_FieldGroup},
    {"FieldGroupSet", CLSID_FieldGroupSet},
};

class PersistedFormsTest : public testing::TestWithParam<SchemaClass> {};
// GoogleTest needs these names to be unique, non-empty and alphanumeric, so the name in each row
// has to be so too.
INSTANTIATE_TEST_SUITE_P(Schema, PersistedFormsTest, testing::ValuesIn(kClasses),
                         [](const auto& info) { return std::string(info.param.name); });

// Compares with IClone::IsEqual, if the class has it, and by the saved XML.
void expectEqual(const Ref<IUnknown>& object, const Ref<IUnknown>& copy) {
  // A failed ASSERT returns from this helper only, not from the test that called it. It keeps the
  // lines below from using a null copy.
  ASSERT_TRUE(copy);
  // A class without IClone passes here and is compared by its XML alone.
  EXPECT_TRUE(!query<IClone>(object) || equal(object.get(), copy.get()));
  EXPECT_EQ(savedXml(object.get()), savedXml(copy.get()));
}

TEST_P(PersistedFormsTest, ReadBackEqualInEveryVersion) {
  const auto& [name, clsid, forms, since] = GetParam();
  const auto object = sampleOf(clsid);
  ASSERT_TRUE(object);
  // The checks work in both directions: an interface that its row does not list is a failure too.
  // Whoever adds a form to a class has to change the table as well.
  EXPECT_EQ(query<IPersistStream>(object) != nullptr, (forms & Stream) != 0);
  EXPECT_EQ(query<IXMLSerialize>(object) != nullptr, (forms & Xml) != 0);
  EXPECT_EQ(query<IJSONObjectSerialize>(object) != nullptr, (forms & Json) != 0);
  for (const int32_t version : kDocumentVersions) {
    SCOPED_TRACE(version);
    if (forms & Stream) {
      const auto copy = throughStream(object.get(), version);
      // For example, XMLIndex has since = 4, so below version 4 no copy may come back, and from 4
      // on the copy must be equal.
      if (version < since)
        EXPECT_FALSE(copy);
      else
        expectEqual(object, copy);
    }
    // The first version applies to streams only; XML has to work in every version of the loop.
    if (forms & Xml) expectEqual(object, throughXml(object.get(), version));
  }
  // JSON is saved without a version, so one pass after the loop is enough.
  if (forms & Json) expectEqual(object, throughJson(object.get()));
}

}  // namespace
}  // namespace vorn
