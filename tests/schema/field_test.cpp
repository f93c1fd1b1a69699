// Fields by class id: their rules, their copies and their three persisted forms.
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/geoprocessing.h>

#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "schema/samples.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using stored::newField;

// These tests create field objects by class id and drive them through their COM interfaces. They
// set properties, read them back with ask, and compare clones with their source. They also send
// fields through a stream, XML or JSON and inspect the copy that comes out. Results are checked as
// exact HRESULT values, because S_FALSE is a success code that often carries the real answer here.
// Each test builds its own objects, so none needs another to run first.
TEST(FieldTest, ANewFieldIsAPlainInteger) {
  const auto field = create<IField>(CLSID_Field);
  ASSERT_TRUE(field);
  EXPECT_EQ(ask(*field, &IField::get_Type), vornFieldTypeInteger);
  EXPECT_EQ(ask(*field, &IField::get_Length), 0);
  EXPECT_EQ(ask(*field, &IField::get_IsNullable), VARIANT_TRUE);
  EXPECT_EQ(ask(*field, &IField::get_Editable), VARIANT_TRUE);
  // The variant starts as 1, so VT_NULL proves that the getter replaced the old content even
  // though it answers S_FALSE for a missing default.
  Variant value(1);
  EXPECT_EQ(field->get_DefaultValue(value.out()), S_FALSE);
  EXPECT_EQ(value.vt, VT_NULL);
  // IsDirty answers S_OK for changed and S_FALSE for unchanged, so a field straight from its class
  // counts as unchanged.
  EXPECT_EQ(query<IPersistStream>(field)->IsDirty(), S_FALSE);
  EXPECT_EQ(field->get_Name(nullptr), E_POINTER);
}

TEST(FieldTest, AQuotedNameShowsWithoutQuotesUntilAnAliasIsSet) {
  // The quotes belong to the name itself. Only the alias, which falls back to the name while none
  // is set, drops them.
  const auto field = newField(u"\"OBJECTID\"", vornFieldTypeInteger);
  EXPECT_EQ(ask(*field, &IField::get_AliasName).view(), u"OBJECTID");
  EXPECT_EQ(field->put_AliasName(BString(u"Number")), S_OK);
  EXPECT_EQ(ask(*field, &IField::get_AliasName).view(), u"Number");
  // An empty alias means no alias, so the unquoted name shows again instead of an empty text.
  EXPECT_EQ(field->put_AliasName(BString(u"")), S_OK);
  EXPECT_EQ(ask(*field, &IField::get_AliasName).view(), u"OBJECTID");
  EXPECT_EQ(field->put_Name(nullptr), E_INVALIDARG);
}

TEST(FieldTest, IdentityFieldsAreRequiredReadOnlyAndNotNullable) {
  // Each pair holds an identity type and the length that the type brings along without being told,
  // 4 for an object id and 38 for a global id.
  for (const auto& [type, length] : {std::pair{vornFieldTypeOID, 4}, {vornFieldTypeGlobalID, 38}}) {
    const auto field = newField(u"Id", type);
    EXPECT_EQ(ask(*field, &IField::get_Length), length);
    EXPECT_EQ(ask(*field, &IField::get_IsNullable), VARIANT_FALSE);
    EXPECT_EQ(ask(*field, &IField::get_Required), VARIANT_TRUE);
    // Asking for an editable identity field is ignored with a success code, while asking for a
    // nullable one below is an error. A caller that only tests for failure will not notice the
    // first.
    EXPECT_EQ(field->put_Editable(VARIANT_TRUE), S_FALSE);
    EXPECT_EQ(ask(*field, &IField::get_Editable), VARIANT_FALSE);
    EXPECT_EQ(field->put_IsNullable(VARIANT_TRUE), error::FieldNotNullable);
    EXPECT_EQ(takeErrorText(), u"The field is not nullable.");

    // The same rule from the other side: a field that was made nullable first cannot become an
    // identity field, and the refused put_Type leaves it nullable.
    const auto nullable = newField(u"Id", vornFieldTypeInteger);
    EXPECT_EQ(nullable->put_IsNullable(VARIANT_TRUE), S_OK);
    EXPECT_EQ(nullable->put_Type(type), error::FieldNotNullable);
    EXPECT_EQ(ask(*nullable, &IField::get_IsNullable), VARIANT_TRUE);
  }
}

TEST(FieldTest, ValuesMustFitTheType) {
  // The integer cases sit at or beyond the limits of the type: -32769 is one below the smallest
  // 16-bit value, 2^31 one above the largest 32-bit value, and -2^31 is still allowed. Some small
  // numbers are passed as 64-bit integers, so the check must go by the value and not by the width
  // of the variant.
  const struct {
    vornFieldType type;
    Variant value;
    bool valid;
  } cases[] = {
      {vornFieldTypeSmallInteger, 32767, true},
      {vornFieldTypeSmallInteger, 40000, false},
      {vornFieldTypeSmallInteger, int64_t{-32769}, false},
      {vornFieldTypeInteger, 40000, true},
      {vornFieldTypeInteger, int64_t{1} << 31, false},
      {vornFieldTypeInteger, -(int64_t{1} << 31), true},
      {vornFieldTypeDouble, int64_t{1} << 31, true},
      {vornFieldTypeString, u"0123456789", true},
      {vornFieldTypeString, u"0123456789A", false},
      {vornFieldTypeString, Variant::null(), true},
  };
  for (const auto& [type, value, valid] : cases) {
    // The length of 10 decides only the string cases: ten characters fit, eleven do not, and null
    // fits regardless.
    const auto field = newField(u"Value", type, 10);
    VARIANT_BOOL actual = VARIANT_FALSE;
    // A value that does not fit is reported twice, by S_FALSE and by the flag. Neither is a
    // failure code, so callers have to look at one of them.
    EXPECT_EQ(field->CheckValue(&value, &actual), valid ? S_OK : S_FALSE) << type << " " << value.vt;
    EXPECT_EQ(actual, flag(valid));
  }
}

TEST(FieldTest, OnlyAGeometryFieldTakesAGeometryDef) {
  const auto geometry = create<IGeometryDef>(CLSID_GeometryDef);
  const auto field = newField(u"Shape", vornFieldTypeInteger);
  // The same object refuses the definition as an integer field and accepts it after put_Type, so
  // the type has to be set before the definition.
  EXPECT_EQ(field->putref_GeometryDef(geometry.get()), E_FAIL);
  EXPECT_EQ(field->put_Type(vornFieldTypeGeometry), S_OK);
  EXPECT_EQ(field->putref_GeometryDef(geometry.get()), S_OK);
  EXPECT_EQ(field->put_DomainFixed(VARIANT_FALSE), E_FAIL);
  Ref<IGeometryDef> held;
  EXPECT_EQ(field->get_GeometryDef(held.out()), S_OK);
  // The field keeps a reference to the caller's object rather than a copy, so later changes to
  // that definition are seen through the field.
  EXPECT_EQ(held, geometry);

  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(field)->Clone(clone.out()), S_OK);
  // Cloning goes deeper than the setter: the definition is copied too. The pointers differ while
  // the two fields still compare as equal.
  EXPECT_EQ(query<IField>(clone)->get_GeometryDef(held.out()), S_OK);
  EXPECT_NE(held, geometry) << "a clone has a definition of its own";
  EXPECT_TRUE(equal(field.get(), clone.get()));
}

TEST(FieldTest, ACopyIsEqualUntilItIsChanged) {
  const auto field = sample::field();
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(field)->Clone(clone.out()), S_OK);
  const auto copy = query<IFieldEdit>(clone);
  EXPECT_TRUE(equal(field.get(), copy.get()));
  EXPECT_EQ(copy->put_Required(VARIANT_FALSE), S_OK);
  EXPECT_TRUE(equal(field.get(), copy.get())) << "flags are not compared";
  // The length takes part in the comparison, unlike the Required flag changed above.
  EXPECT_EQ(copy->put_Length(9), S_OK);
  EXPECT_FALSE(equal(field.get(), copy.get()));
  // Comparing with an object of another class answers false, whereas assigning from one, as on the
  // next line, is an error.
  EXPECT_FALSE(equal(field.get(), create<IUnknown>(CLSID_GeometryDef).get()));
  EXPECT_EQ(query<IClone>(copy)->Assign(query<IClone>(create<IUnknown>(CLSID_GeometryDef)).get()), E_FAIL);
  EXPECT_EQ(query<IClone>(copy)->Assign(query<IClone>(field).get()), S_OK);
  EXPECT_TRUE(equal(field.get(), copy.get()));
  // After the Assign above, the query name is the only difference from the original. An Assign
  // that cleared its target before reading the source would lose it here, and the two would
  // compare as equal.
  EXPECT_EQ(query<IFieldImpl>(copy)->put_QueryName(BString(u"q")), S_OK);
  EXPECT_EQ(query<IClone>(copy)->Assign(query<IClone>(copy).get()), S_OK);
  EXPECT_FALSE(equal(field.get(), copy.get())) << "self-assignment must keep the query name";
}

TEST(FieldTest, DescribesItselfToGeoprocessing) {
  const auto field = sample::field();
  // Type and Domain are answered as text, the name of the enumerator and the name of the domain,
  // while flags and numbers keep their own kind.
  const struct {
    const char16_t* property;
    Variant value;
  } cases[] = {
      {u"name", u"Höhe"},     {u"ModelName", u"HEIGHT"}, {u"Type", u"vornFieldTypeDouble"},
      {u"Scale", 3},          {u"IsNullable", false},    {u"Required", true},
      {u"IsEditable", false}, {u"DefaultValue", -0.1},   {u"Domain", u"Größe"},
  };
  // One variant serves all the calls, so each Describe has to replace the previous answer.
  Variant value;
  for (const auto& [property, expected] : cases) {
    EXPECT_EQ(query<IGPDescribe>(field)->Describe(BString(property), value.out()), S_OK);
    EXPECT_TRUE(equalValues(value, expected)) << toUtf8(property);
  }
  EXPECT_EQ(query<IGPDescribe>(field)->Describe(BString(u"Colour"), value.out()), error::PropertyNotFound);
}

// --- Persisted forms ---------------------------------------------------------------------------------

TEST(FieldTest, TheStreamVersionFollowsTheDocumentVersion) {
  const auto field = sample::field();
  EXPECT_EQ(bytesLeft(saved(field.get(), 0).get()), 0u) << "document version 0 cannot hold fields";
  for (const int32_t version : kDocumentVersions) {
    int16_t written = 0;
    // The stream starts with its own 16-bit version, which is not the document version. Document
    // versions 8 and 310 give 3, for example, while 7 or 300 would give 2.
    ASSERT_EQ(read(saved(field.get(), version).get(), written), S_OK);
    EXPECT_EQ(written, version == 8 || version >= 310 ? 3 : 2) << version;
  }
}

TEST(FieldTest, ASaveThatWritesNothingKeepsTheDirtyFlag) {
  // Version 0 stores nothing although Save succeeds and is asked to clear the flag. The field must
  // stay dirty there, or its changes would be taken for stored. Version 1 does write the field,
  // and the flag is cleared.
  for (const int32_t version : {0, 1}) {
    const auto field = query<IPersistStream>(sample::field());
    Ref<IStream> stream;
    ASSERT_EQ(CreateMemoryStream(stream.out()), S_OK);
    ASSERT_EQ(setStreamDocumentVersion(stream.get(), version), S_OK);
    EXPECT_EQ(field->Save(stream.get(), true), S_OK);
    EXPECT_EQ(field->IsDirty(), version == 0 ? S_OK : S_FALSE);
  }
}

// A version 1 stream ends where later versions have the raster definition.
TEST(FieldTest, OlderStreamsHaveNoRasterDefinition) {
  const auto stream = saved(newField(u"Picture", vornFieldTypeRaster).get(), 7);
  // The raster definition is missing in this field, and its place at the end of the stream takes a
  // Guid and a 32-bit number. Cutting off just those bytes gives the layout of version 1.
  const uint64_t size = bytesLeft(stream.get()), kNoObject = sizeof(Guid) + sizeof(uint32_t);
  // This overwrites the leading version number, since saved returns the stream at its start. Load
  // needs the later Seek for the same reason: it begins reading at the current position.
  ASSERT_EQ(write(stream.get(), int16_t{1}), S_OK);
  ASSERT_EQ(stream->SetSize(size - kNoObject), S_OK);
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  const auto copy = create<IFieldEdit>(CLSID_Field);
  EXPECT_EQ(query<IPersistStream>(copy)->Load(stream.get()), S_OK);
  EXPECT_EQ(ask(*copy, &IField::get_Name).view(), u"Picture");
  EXPECT_EQ(query<IPersistStream>(copy)->IsDirty(), S_FALSE);
}

TEST(FieldTest, OnlyTheNewestXmlAndJsonHoldTheDbmsType) {
  const auto field = sample::field();
  EXPECT_EQ(query<IFieldImpl>(field)->put_DBMSType(77), S_OK);
  // With known false the getter must fail and leave the number at 0, so a lost type cannot be
  // mistaken for a stored one.
  const auto expectType = [](const Ref<IUnknown>& copy, bool known) {
    int32_t type = 0;
    EXPECT_EQ(query<IFieldImpl>(copy)->get_DBMSType(&type), known ? S_OK : E_FAIL);
    EXPECT_EQ(type, known ? 77 : 0);
  };
  // Streams drop the type in every listed version, and XML keeps it only in the newest. JSON,
  // checked after the loop, takes no document version and keeps it.
  for (const int32_t version : kDocumentVersions) {
    expectType(throughStream(field.get(), version), false);
    expectType(throughXml(field.get(), version), version == kNewestDocumentVersion);
  }
  expectType(throughJson(field.get()), true);
}

TEST(FieldTest, XmlOmitsOptionalElements) {
  const std::string plain = savedXml(create<IField>(CLSID_Field).get());
  // The opening tag is cut off at the first '>' and the rest is compared as text, so the order of
  // the elements matters as well as their presence. Flags such as Required and Editable do not
  // appear for a new field.
  EXPECT_EQ(plain.substr(plain.find('>') + 1),
            "<Name></Name><Type>vornFieldTypeInteger</Type><IsNullable>true</IsNullable><Length>0</Length>"
            "<Precision>0</Precision><Scale>0</Scale></Object>");
}

TEST(FieldTest, XmlForACloneHoldsTheQueryName) {
  const auto field = sample::field();
  const auto forClone = create<IPropertySet>(CLSID_PropertySet);
  const Variant yes(true);
  EXPECT_EQ(forClone->SetProperty(BString(u"ForClone"), &yes), S_OK);
  EXPECT_EQ(query<IFieldImpl>(field)->put_QueryName(BString(u"roads.HEIGHT")), S_OK);
  // Without the ForClone property the query name is not written, and the loaded copy answers with
  // its plain name instead. The first pair passes a null property set.
  for (const auto& [properties, queryName] : {std::pair{Ref<IPropertySet>(), u"Höhe"}, {forClone, u"roads.HEIGHT"}}) {
    std::string xml;
    Ref<IUnknown> copy;
    ASSERT_EQ(saveXml(field.get(), u"Field", properties.get(), xml), S_OK);
    ASSERT_EQ(loadXml(xml, nullptr, copy), S_OK);
    BString name;
    EXPECT_EQ(query<IFieldImpl>(copy)->get_QueryName(name.out()), S_OK);
    EXPECT_EQ(name.view(), queryName);
  }
}

TEST(FieldTest, DocumentsObeyTheRulesOfTheType) {
  const auto field = newField(u"Id", vornFieldTypeInteger);
  EXPECT_EQ(field->put_IsNullable(VARIANT_TRUE), S_OK);
  // The setters would refuse this change for a nullable field, but a document is taken as a whole:
  // the type wins over isNullable, and the given length 8 replaces the usual 4.
  EXPECT_EQ(loadJson(u"{\"type\":\"vornFieldTypeOID\",\"isNullable\":true,\"length\":8}", nullptr, field.get()), S_OK);
  EXPECT_EQ(ask(*field, &IField::get_Type), vornFieldTypeOID);
  EXPECT_EQ(ask(*field, &IField::get_Length), 8);
  // Type names are matched with their exact case, and the next line shows that text is not
  // converted to a flag.
  EXPECT_EQ(loadJson(u"{\"type\":\"vornfieldtypeoid\"}", nullptr, field.get()), error::InvalidRestParameter);
  EXPECT_EQ(loadJson(u"{\"isNullable\":\"no\"}", nullptr, field.get()), DISP_E_TYPEMISMATCH);
}

TEST(FieldTest, AnUnknownTypeIsWrittenEmptyAndFailsToLoad) {
  const auto field = newField(u"Odd", vornFieldType{99});
  const std::u16string json = savedJson(field.get());
  // Saving a type without a name succeeds and writes an empty text. The problem shows only on
  // loading, in JSON and XML alike.
  EXPECT_NE(json.find(uR"("type":"")"), json.npos);
  EXPECT_EQ(loadJson(json, nullptr, create<IField>(CLSID_Field).get()), error::InvalidRestParameter);
  Ref<IUnknown> loaded;
  EXPECT_EQ(loadXml(savedXml(field.get()), nullptr, loaded), error::InvalidRestParameter);
}

// The members after the omitted default value are still written.
TEST(FieldTest, ADefaultThatIsNoDateIsLeftOut) {
  const auto field = newField(u"Day", vornFieldTypeDate);
  const auto domain = create<IDomain>(CLSID_CodedValueDomain);
  const Variant value(u"no date");
  // put_DefaultValue accepts the text without checking it against the date type, so it is the
  // writer that has to cope with it.
  EXPECT_EQ(field->put_DefaultValue(&value), S_OK);
  EXPECT_EQ(domain->put_Name(BString(u"Days")), S_OK);
  EXPECT_EQ(domain->put_FieldType(vornFieldTypeDate), S_OK);
  EXPECT_EQ(field->putref_Domain(domain.get()), S_OK);
  EXPECT_EQ(
      query<IJSONObjectSerialize>(field)->SerializeJSONObject(nullptr, create<IJSONObject>(CLSID_JSONObject).get()),
      S_FALSE);
  for (const auto& copy : {throughXml(field.get()), throughJson(field.get())}) {
    Variant none;
    Ref<IDomain> held;
    EXPECT_EQ(query<IField>(copy)->get_DefaultValue(none.out()), S_FALSE);
    EXPECT_EQ(query<IField>(copy)->get_Domain(held.out()), S_OK);
    EXPECT_TRUE(equal(domain.get(), held.get()));
  }
}

TEST(FieldTest, CloningWithoutMemoryLeavesNoPartialCopy) {
  const auto field = query<IClone>(stored::newShapeField(u"Shape", vornGeometryPolygon));
  EXPECT_EQ(withFailingMemory([&] {
              Ref<IClone> copy;
              Ref<IGeometryDef> definition;
              // A failed allocation is passed on as it is, but a clone that reports success
              // without its geometry definition becomes E_UNEXPECTED, so a partial copy cannot
              // pass as a good one.
              RETURN_IF_FAILED(field->Clone(copy.out()));
              RETURN_IF_FAILED(query<IField>(copy)->get_GeometryDef(definition.out()));
              return definition ? S_OK : E_UNEXPECTED;
            }),
            S_OK);
}

TEST(FieldTest, ItsDataTypeListsTheFieldTypes) {
  Ref<IUnknown> choices;
  ASSERT_EQ(create<IGPChoiceList>(CLSID_FieldType)->ListChoices(nullptr, nullptr, choices.out()), S_OK);
  BString name;
  // The value of the enumerator is used as the index, so the list must keep the order of the
  // enumeration and may not skip an entry before this one.
  EXPECT_EQ(query<IStringArray>(choices)->get_Element(vornFieldTypeTimestampOffset, name.out()), S_OK);
  EXPECT_EQ(name.view(), u"vornFieldTypeTimestampOffset");
}

TEST(FieldTest, AJsonDomainWithNullCodesIsARange) {
  const auto field = create<IField>(CLSID_Field);
  ASSERT_EQ(loadJson(uR"({"domain":{"fieldType":"vornFieldTypeInteger","codedValues":null,"minValue":1,"maxValue":9}})",
                     nullptr, field.get()),
            S_OK);
  Ref<IDomain> domain;
  ASSERT_EQ(field->get_Domain(domain.out()), S_OK);
  Variant max;
  EXPECT_EQ(query<IRangeDomain>(domain)->get_MaxValue(max.out()), S_OK);
  // The limit was written as the integer 9 for an integer field, yet it is held as a double.
  EXPECT_EQ(max.dblVal, 9);
}

// A damaged list of codes must not be loaded as an empty range.
TEST(FieldTest, ADamagedDomainInJsonIsIgnored) {
  // The first domain has a number for its name, and the second has a code entry with a name but no
  // code.
  for (const char16_t* domain : {u"{\"domainName\":7}", u"{\"codedValues\":[{\"name\":\"A\"}]}"}) {
    const auto field = sample::field();
    const std::u16string json = u"{\"length\":9,\"domain\":" + std::u16string(domain) + u"}";
    EXPECT_EQ(loadJson(json, nullptr, field.get()), S_OK);
    // Only the damaged domain is skipped. The length from the same document is applied, and the
    // field keeps the domain it had before.
    EXPECT_EQ(ask(*field, &IField::get_Length), 9);
    Ref<IDomain> held;
    EXPECT_EQ(field->get_Domain(held.out()), S_OK);
    EXPECT_TRUE(equal(held.get(), sample::range().get()));
  }
}

}  // namespace
}  // namespace vorn
