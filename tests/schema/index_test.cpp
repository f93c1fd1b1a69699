// Indexes and their collection by class id.
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/geoprocessing.h>

#include "schema/samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using sample::fieldsNamed;

// Reports a test failure if get_Name fails, so a case that expects an error has to call get_Name
// itself.
std::u16string nameOf(IIndex* index) {
  BString name;
  EXPECT_EQ(index->get_Name(name.out()), S_OK);
  return name.str();
}

TEST(IndexTest, TheNameIsDerivedFromTheFieldsUntilItIsSet) {
  const auto index = create<IIndexEdit>(CLSID_Index);
  // The non-null start value shows that a failed get_Name still clears its output. The literal was
  // not allocated as a BSTR and must never be freed.
  BSTR none = BSTR(u"x");
  EXPECT_EQ(index->get_Name(&none), E_FAIL);
  EXPECT_EQ(none, nullptr);
  // An empty collection is not the same as none: get_Name now succeeds and returns the bare
  // prefix. With fields, their names follow it, joined by underscores.
  EXPECT_EQ(index->putref_Fields(fieldsNamed({}).get()), S_OK);
  EXPECT_EQ(nameOf(index.get()), u"FDO_");
  EXPECT_EQ(index->putref_Fields(fieldsNamed({u"OBJECTID", u"SHAPE"}).get()), S_OK);
  EXPECT_EQ(nameOf(index.get()), u"FDO_OBJECTID_SHAPE");

  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(index)->Clone(clone.out()), S_OK);
  EXPECT_TRUE(equal(index.get(), clone.get()));
  // A derived name would become FDO_ with these fields, as it did for the original above.
  EXPECT_EQ(query<IIndexEdit>(clone)->putref_Fields(fieldsNamed({}).get()), S_OK);
  EXPECT_EQ(nameOf(query<IIndex>(clone).get()), u"FDO_OBJECTID_SHAPE")
      << "the derived name became the copy's explicit name";

  // The empty string counts as a name that has been set, so nothing is derived from the two fields
  // any more.
  EXPECT_EQ(index->put_Name(BString(u"")), S_OK);
  EXPECT_EQ(nameOf(index.get()), u"");
}

TEST(IndexTest, AssignKeepsPropertiesThatTheSourceLacks) {
  // The target starts out unique. The source has no name and no fields, so those two survive, but
  // its flags always have a value and replace the target's.
  const auto target = sample::index(u"Kept", {u"A"}, true);
  const auto source = create<IIndexEdit>(CLSID_Index);
  EXPECT_EQ(source->put_IsAscending(VARIANT_FALSE), S_OK);
  EXPECT_EQ(query<IClone>(target)->Assign(query<IClone>(source).get()), S_OK);
  // The different letter case is deliberate: names of indexes and fields are compared without
  // regard to case. This index is not unique, so the comparison also shows that the target lost
  // its uniqueness.
  const auto expected = sample::index(u"KEPT", {u"a"});
  EXPECT_EQ(expected->put_IsAscending(VARIANT_FALSE), S_OK);
  EXPECT_TRUE(equal(target.get(), expected.get()));
  // A source of another class is refused, and the comparison at the end shows that the target was
  // left as it was.
  EXPECT_EQ(query<IClone>(target)->Assign(query<IClone>(fieldsNamed({})).get()), E_FAIL);
  EXPECT_EQ(expected->put_IsUnique(1), S_OK);  // only VARIANT_TRUE is true
  EXPECT_TRUE(equal(target.get(), expected.get()));
}

TEST(IndexTest, DescribesItselfToGeoprocessing) {
  const auto index = sample::index(nullptr, {u"A", u"B"});
  const auto describe = [&](const char16_t* property) {
    Variant value;
    EXPECT_EQ(query<IGPDescribe>(index)->Describe(BString(property), &value), S_OK);
    return value;
  };
  // get_Name would return FDO_A_B for this index.
  EXPECT_EQ(view(describe(u"Name").bstrVal), u"") << "Describe returns only an explicit name";
  const Variant fields = describe(u"fields");
  ASSERT_EQ(fields.vt, VT_UNKNOWN);
  int32_t count = 0;
  EXPECT_EQ(query<IArray>(fields.punkVal)->get_Count(&count), S_OK);
  EXPECT_EQ(count, 2);

  const auto value = query<IGPValue>(index);
  Ref<IGPMessage> message;
  // The text of an index is its name. Success shows as a message with an empty description.
  EXPECT_EQ(value->SetText(BString(u"Named"), message.out()), S_OK);
  BString description;
  ASSERT_EQ(message->get_Description(description.out()), S_OK);
  EXPECT_TRUE(description.empty());
  EXPECT_EQ(nameOf(index.get()), u"Named");
  // Emptying the value sets an empty name and does not return to deriving one from the fields.
  EXPECT_EQ(value->Empty(), S_OK);
  EXPECT_EQ(nameOf(index.get()), u"");
}

// The data types of fields and indexes create and validate their values.
TEST(IndexTest, DataTypesCreateAndValidateValues) {
  const struct {
    Guid valueClass;
    const char16_t* displayName;
  } cases[] = {{CLSID_Field, u"Field"}, {CLSID_Index, u"Index"}};
  for (const auto& [valueClass, displayName] : cases) {
    Ref<IGPDataType> type;
    ASSERT_EQ(create<IGPValue>(valueClass)->get_DataType(type.out()), S_OK);
    BString name;
    EXPECT_EQ(type->get_DisplayName(name.out()), S_OK);
    EXPECT_EQ(name.str(), displayName);

    Ref<IGPValue> value;
    // The text passed here becomes the text of the new value, whichever of the two classes it has.
    ASSERT_EQ(type->CreateValue(BString(u"Made"), value.out()), S_OK);
    EXPECT_EQ(value->GetText(name.out()), S_OK);
    EXPECT_EQ(name.str(), u"Made");
    // Each type is tried with a value of both classes. ValidateValue itself returns S_OK either
    // way, so a caller has to read the verdict from the error code of the message.
    for (const auto& other : cases) {
      Ref<IGPMessage> message;
      int32_t code = 0;
      EXPECT_EQ(type->ValidateValue(create<IGPValue>(other.valueClass).get(), nullptr, message.out()), S_OK);
      EXPECT_EQ(message->get_ErrorCode(&code), S_OK);
      EXPECT_EQ(code, other.valueClass == valueClass ? S_OK : E_INVALIDARG);
    }

    VARIANT_BOOL identical = VARIANT_FALSE;
    // IsIdentical asks whether both are the same object, while equal compares contents. The type
    // is therefore identical to itself, but only equal to its clone.
    const auto cloneable = query<IClone>(type);
    EXPECT_EQ(cloneable->IsIdentical(cloneable.get(), &identical), S_OK);
    EXPECT_EQ(identical, VARIANT_TRUE);
    Ref<IClone> clone;
    ASSERT_EQ(cloneable->Clone(clone.out()), S_OK);
    EXPECT_TRUE(equal(type.get(), clone.get()));
    EXPECT_EQ(cloneable->IsIdentical(clone.get(), &identical), S_OK);
    EXPECT_EQ(identical, VARIANT_FALSE);
  }
}

TEST(IndexesTest, AreFoundByNameAndByField) {
  // The positions matter below: 0 has only a derived name, 1 and 2 both cover a field called first
  // in some letter case, and 3 has neither a name nor fields.
  const auto indexes =
      sample::indexes({sample::index(nullptr, {u"OBJECTID"}), sample::index(u"Names", {u"LAST", u"FIRST"}),
                       sample::index(u"First", {u"first"}), create<IIndexEdit>(CLSID_Index)});
  // Derived names are found like explicit ones, in any letter case. The empty name does not match
  // the nameless index at 3, and a name that is merely similar, such as FIRST_, finds nothing.
  const struct {
    const char16_t* name;
    int32_t position;
  } cases[] = {{u"fdo_objectid", 0}, {u"NAMES", 1}, {u"", -1}, {u"FIRST_", -1}};
  for (const auto& [name, position] : cases) {
    // Finding nothing also returns S_OK, so only the position tells. Starting from 7 proves that
    // the call wrote it.
    int32_t found = 7;
    EXPECT_EQ(indexes->FindIndex(BString(name), &found), S_OK);
    EXPECT_EQ(found, position) << position;
  }

  Ref<IEnumIndex> covering;
  EXPECT_EQ(indexes->FindIndexesByFieldName(BString(u"FIRST"), covering.out()), E_FAIL) << "one index has no fields";
  EXPECT_EQ(indexes->DeleteIndex(create<IIndex>(CLSID_Index).get()), E_FAIL)
      << "indexes without a name are never equal";
  // This replaces the index without fields, which is what lets the next search succeed.
  EXPECT_EQ(indexes->putref_Index(3, sample::index(u"Other", {u"A"}).get()), S_OK);
  // The quotation marks around the field name are ignored. Both First at position 2 and Names at
  // position 1 match and are returned in that order, after which Next gives S_FALSE.
  ASSERT_EQ(indexes->FindIndexesByFieldName(BString(u"\"FIRST\""), covering.out()), S_OK);
  Ref<IIndex> index;
  EXPECT_EQ(covering->Next(index.out()), S_OK);
  EXPECT_EQ(nameOf(index.get()), u"First") << "the last one comes first";
  EXPECT_EQ(covering->Next(index.out()), S_OK);
  EXPECT_EQ(covering->Next(index.out()), S_FALSE);
}

TEST(IndexesTest, PositionsMayBeEmpty) {
  const auto indexes = create<IIndexesEdit>(CLSID_Indexes);
  const auto index = sample::index(u"A", {u"A"});
  EXPECT_EQ(indexes->put_IndexCount(-1), E_INVALIDARG);
  EXPECT_EQ(indexes->put_IndexCount(INT32_MAX), E_OUTOFMEMORY);
  EXPECT_EQ(indexes->put_IndexCount(3), S_OK);
  EXPECT_EQ(indexes->putref_Index(3, index.get()), E_INVALIDARG);
  // Positions 0 and 2 stay empty. Reading one of them gives E_FAIL, while a position beyond the
  // count gives E_INVALIDARG.
  EXPECT_EQ(indexes->putref_Index(1, index.get()), S_OK);
  Ref<IIndex> held;
  EXPECT_EQ(indexes->get_Index(0, held.out()), E_FAIL);
  EXPECT_EQ(indexes->get_Index(3, held.out()), E_INVALIDARG);
  EXPECT_EQ(query<IPersistStream>(indexes)->IsDirty(), S_FALSE);
  // Each format has to cope with the gaps on both sides of the only index.
  for (const auto& copy : {throughStream(indexes.get()), throughXml(indexes.get()), throughJson(indexes.get())}) {
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(indexes.get(), copy.get()));
  }
}

TEST(IndexesTest, AnEqualIndexIsDeletedOnce) {
  const auto indexes =
      sample::indexes({sample::index(u"A", {u"A"}), sample::index(u"B", {u"B"}), sample::index(u"a", {u"A"})});
  // The first and third index both equal the argument, since case is ignored. Only the first goes,
  // which leaves B and a in that order; the comparisons below show that order counts.
  EXPECT_EQ(indexes->DeleteIndex(sample::index(u"A", {u"A"}).get()), S_OK);
  EXPECT_TRUE(equal(indexes.get(), sample::indexes({sample::index(u"B", {u"B"}), sample::index(u"A", {u"A"})}).get()));
  EXPECT_FALSE(equal(indexes.get(), sample::indexes({sample::index(u"A", {u"A"}), sample::index(u"B", {u"B"})}).get()));
  // The remaining index a differs from this one only in uniqueness, which is enough for it not to
  // match.
  EXPECT_EQ(indexes->DeleteIndex(sample::index(u"A", {u"A"}, true).get()), E_FAIL);
  EXPECT_EQ(indexes->DeleteIndex(nullptr), E_FAIL);
}

TEST(IndexesTest, JsonChangesOnlyTheMembersItContains) {
  // An absent indexArray leaves the collection alone. In the second document the member B is
  // valid, but the number given as the next name fails the whole load, and B must not have been
  // added.
  const auto indexes = sample::indexes({sample::index(u"A", {u"A"})});
  for (const auto& [json, result] :
       {std::pair{u"{}", S_OK}, {u"{\"indexArray\":[{\"name\":\"B\"},{\"name\":7}]}", DISP_E_TYPEMISMATCH}}) {
    EXPECT_EQ(loadJson(json, nullptr, indexes.get()), result);
    EXPECT_TRUE(equal(indexes.get(), sample::indexes({sample::index(u"A", {u"A"})}).get()));
  }
  EXPECT_EQ(indexes->AddIndex(query<IIndex>(sample::xmlIndex()).get()), S_OK);
  std::u16string json;
  EXPECT_EQ(saveJson(indexes.get(), nullptr, json), E_NOINTERFACE) << "indexes on XML columns have no JSON format";
}

}  // namespace
}  // namespace vorn
