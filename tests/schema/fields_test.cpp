// Collections of fields: their order, their names, the positions of their values, their persisted forms.
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/names.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "schema/samples.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using sample::fieldsNamed;
using stored::namesOf;
using stored::newField;

// The tests build small collections of fields, mostly from a list of names, and check how a name
// leads to an index, how the field map gives the position of each value, and what survives
// cloning, streams and JSON. The helper find starts its index at 77 so that a call that writes
// nothing is noticed, and mapOf copies the map into a vector for comparison. Several tests rename
// or change a field after it joined a collection, because the collection holds references and is
// not asked again.
int32_t find(const Ref<IFieldsEdit>& fields, const char16_t* name) {
  int32_t index = 77;
  EXPECT_EQ(fields->FindField(BString(name), &index), S_OK);
  return index;
}

// The pointer leads into the collection's own map and is only borrowed, so the values are copied
// out here. An empty collection gives a null pointer and a count of 0, which makes an empty
// vector.
std::vector<int32_t> mapOf(const Ref<IFieldsEdit>& fields) {
  int32_t* map = nullptr;
  EXPECT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  return {map, map + ask(*fields, &IFields::get_FieldCount)};
}

TEST(FieldsTest, FindsFieldsByNameInAnyCase) {
  // SHAPE and shape are the same name when case is ignored, and the first one wins. STRASSE and
  // straße stay different, because ß is not treated as SS.
  const auto fields = fieldsNamed({u"SHAPE", u"\"Quoted\"", u"shape", u"STRASSE", u"straße"});
  const struct {
    const char16_t* name;
    // Quotes are ignored on both sides, but the space in "SHAPE " is not trimmed, and a single
    // quote mark matches nothing.
    int32_t index;
  } cases[] = {{u"shape", 0},  {u"\"SHAPE\"", 0}, {u"quoted", 1},  {u"\"QUOTED\"", 1}, {u"Strasse", 3},
               {u"Straße", 4}, {u"", -1},         {u"SHAPE ", -1}, {u"\"", -1}};
  for (const auto& [name, index] : cases) EXPECT_EQ(find(fields, name), index) << index;
  // The missing name is reported before the missing index: with both null the answer is
  // E_INVALIDARG, not E_POINTER.
  EXPECT_EQ(fields->FindField(nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(fields->FindField(BString(u"A"), nullptr), E_POINTER);
}

TEST(FieldsTest, AFieldIsFoundByItsNewNameToo) {
  const auto fields = fieldsNamed({u"A", u"B"});
  Ref<IField> field;
  // This search has to come before the renaming. It lets the collection record the name B, which
  // is why B is still found afterwards.
  EXPECT_EQ(find(fields, u"B"), 1);
  EXPECT_EQ(fields->get_Field(1, field.out()), S_OK);
  EXPECT_EQ(query<IFieldEdit>(field)->put_Name(BString(u"C")), S_OK);
  EXPECT_EQ(find(fields, u"c"), 1);
  EXPECT_EQ(find(fields, u"B"), 1) << "until the list changes";
  // Adding a field discards the recorded names, so from here on only the current ones count.
  EXPECT_EQ(fields->AddField(newField(u"D", vornFieldTypeInteger).get()), S_OK);
  EXPECT_EQ(find(fields, u"B"), -1);

  EXPECT_EQ(query<IFieldEdit>(field)->put_AliasName(BString(u"Third letter")), S_OK);
  int32_t index = -1;
  EXPECT_EQ(fields->FindFieldByAliasName(BString(u"third LETTER"), &index), S_OK);
  EXPECT_EQ(index, 1);
}

TEST(FieldsTest, AFieldComesBeforeOneThatHadItsNameEarlier) {
  const auto fields = fieldsNamed({u"A", u"B"});
  EXPECT_EQ(find(fields, u"A"), 0);
  // The two fields trade names after A was recorded at 0 and B at 1. The record is now wrong for
  // both, and a match with a current name must win over it: A is found at 1 and B at 0.
  for (const auto& [index, name] : {std::pair{0, u"B"}, {1, u"A"}}) {
    Ref<IField> field;
    ASSERT_EQ(fields->get_Field(index, field.out()), S_OK);
    ASSERT_EQ(query<IFieldEdit>(field)->put_Name(BString(name)), S_OK);
  }
  EXPECT_EQ(find(fields, u"A"), 1);
  EXPECT_EQ(find(fields, u"b"), 0);
}

TEST(FieldsTest, FindsQualifiedNamesWithTheSqlSyntax) {
  const stored::Folder folder;
  const auto syntax = query<ISQLSyntax>(stored::newWorkspace(folder.file()));
  const auto fields = fieldsNamed({u"main.roads.Name", u"Length"});
  // This local find hides the helper of the same name and passes the parser along.
  const auto find = [&](ISQLSyntax* parser, const char16_t* name) {
    int32_t index = 77;
    EXPECT_EQ(fields->FindFieldWithSyntax(parser, BString(name), &index), S_OK);
    return index;
  };
  // With a parser, any trailing part of the qualified name that includes the column is enough.
  for (const char16_t* name : {u"name", u"roads.NAME", u"main.roads.name"}) EXPECT_EQ(find(syntax.get(), name), 0);
  // The stored field is plain Length, so a qualifier in the search does not prevent a match when
  // the field has none. A table name alone, as below, finds nothing.
  EXPECT_EQ(find(syntax.get(), u"roads.length"), 1);
  EXPECT_EQ(find(syntax.get(), u"roads"), -1);
  // Without a parser the whole text is compared, still ignoring case, so only the full name
  // matches.
  EXPECT_EQ(find(nullptr, u"name"), -1);
  EXPECT_EQ(find(nullptr, u"MAIN.roads.name"), 0);
}

TEST(FieldsTest, AFailedSearchLeavesNoHalfFilledIndex) {
  const stored::Folder folder;
  const auto syntax = query<ISQLSyntax>(stored::newWorkspace(folder.file()));
  // The strings are made before memory starts to fail, so only allocations inside the search are
  // affected.
  const BString names[] = {u"First", u"Second"};
  for (ISQLSyntax* parser : {syntax.get(), static_cast<ISQLSyntax*>(nullptr)}) {
    // The collection lives outside the lambda, so whatever a failed search leaves behind is still
    // there for the next call. If an index lacked the second name, the search would give a wrong
    // position and E_UNEXPECTED.
    const auto fields = fieldsNamed({u"First", u"Second"});
    EXPECT_EQ(withFailingMemory([&] {
                for (int32_t i = 0, index = -1; i < 2; ++i) {
                  RETURN_IF_FAILED(fields->FindFieldWithSyntax(parser, names[i], &index));
                  if (index != i) return E_UNEXPECTED;
                }
                return S_OK;
              }),
              S_OK);
  }
}

TEST(FieldsTest, HoldsOneIdentityFieldAtMost) {
  const auto fields = fieldsNamed({u"A"});
  const auto second = newField(u"ID2", vornFieldTypeOID);
  EXPECT_EQ(fields->AddField(newField(u"ID", vornFieldTypeOID).get()), S_OK);
  EXPECT_EQ(fields->AddField(second.get()), error::SeveralOidFields);
  // Position 0 holds A, so replacing it would leave ID and ID2 side by side. Replacing ID itself
  // at position 1 is fine, because the field being replaced does not count.
  EXPECT_EQ(fields->putref_Field(0, second.get()), error::SeveralOidFields);
  EXPECT_EQ(namesOf(fields), (std::vector<std::u16string>{u"A", u"ID"}));
  EXPECT_EQ(fields->putref_Field(1, second.get()), S_OK) << "in its place";
}

TEST(FieldsTest, ProvidesTheFieldMapAndValueTypes) {
  const auto fields = fieldsNamed({u"A", u"B"});
  EXPECT_EQ(mapOf(fields), (std::vector<int32_t>{0, 1}));
  // Setting the count empties the collection: A and B are gone, all three places are vacant and
  // their positions are -1.
  EXPECT_EQ(fields->put_FieldCount(3), S_OK);
  EXPECT_EQ(mapOf(fields), (std::vector<int32_t>{-1, -1, -1}));
  Ref<IField> field;
  EXPECT_EQ(fields->get_Field(0, field.out()), error::FieldNotFound);
  EXPECT_EQ(fields->putref_Field(1, newField(u"B", vornFieldTypeDouble).get()), S_OK);
  uint32_t* types = nullptr;
  EXPECT_EQ(query<IFieldsInfo>(fields)->get_ValueTypes(&types), S_OK);
  EXPECT_EQ(types[1], uint32_t{VT_R8});
  // The reset numbers every place in order, vacant ones included.
  EXPECT_EQ(query<IFieldsInfo>(fields)->ResetFieldMap(), S_OK);
  EXPECT_EQ(mapOf(fields), (std::vector<int32_t>{0, 1, 2}));
  // Fields are deleted by identity and not by name, so a different object that is also called B is
  // refused.
  EXPECT_EQ(fields->DeleteField(newField(u"B", vornFieldTypeInteger).get()), E_FAIL) << "another field";
  EXPECT_EQ(fields->put_FieldCount(-1), E_INVALIDARG);
  EXPECT_EQ(fields->put_FieldCount(INT32_MAX), E_OUTOFMEMORY);
  EXPECT_EQ(fields->DeleteAllFields(), S_OK);
  int32_t* map = nullptr;
  // An empty collection has no map, and the call still succeeds. Callers must check the count or
  // the pointer before reading.
  EXPECT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  EXPECT_EQ(map, nullptr);
}

TEST(FieldsTest, CloningCopiesTheFields) {
  const auto fields = sample::fields();
  int32_t* map = nullptr;
  EXPECT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  // Writing through the pointer changes the collection itself, and the clone has to carry over the
  // changed order.
  std::swap(map[0], map[3]);
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(fields)->Clone(clone.out()), S_OK);
  EXPECT_TRUE(equal(fields.get(), clone.get()));
  EXPECT_EQ(mapOf(query<IFieldsEdit>(clone)), mapOf(fields));
  Ref<IField> field;
  EXPECT_EQ(query<IFields>(clone)->get_Field(2, field.out()), S_OK);
  EXPECT_EQ(query<IFieldEdit>(field)->put_Required(VARIANT_TRUE), S_OK);
  EXPECT_TRUE(equal(fields.get(), clone.get()));
  // The change reaches only the clone's field. If both collections held the same object, they
  // would still compare as equal.
  EXPECT_EQ(query<IFieldEdit>(field)->put_Length(9), S_OK);
  EXPECT_FALSE(equal(fields.get(), clone.get()));
}

// A version 1 stream ends where later versions have the field map.
TEST(FieldsTest, OlderStreamsKeepValuesInOrder) {
  const auto fields = fieldsNamed({u"A", u"B"});
  int32_t* map = nullptr;
  EXPECT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  std::swap(map[0], map[1]);
  EXPECT_EQ(bytesLeft(saved(fields.get(), 0).get()), 0u) << "document version 0 cannot hold fields";
  EXPECT_EQ(mapOf(query<IFieldsEdit>(throughStream(fields.get()))), (std::vector<int32_t>{1, 0}));

  const auto stream = saved(fields.get());
  const uint64_t size = bytesLeft(stream.get());
  const auto copy = create<IFieldsEdit>(CLSID_Fields);
  // The map is stored last, one 32-bit number for each of the two fields, so this removes exactly
  // 8 bytes.
  ASSERT_EQ(stream->SetSize(size - 2 * sizeof(int32_t)), S_OK);
  EXPECT_LT(query<IPersistStream>(copy)->Load(stream.get()), 0);
  EXPECT_EQ(ask(*copy, &IFields::get_FieldCount), 0) << "the field map is missing";
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  // With version 1 in front, the same shortened stream is complete. The swapped map is lost and
  // the positions fall back to 0 and 1.
  ASSERT_EQ(write(stream.get(), int16_t{1}), S_OK);
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  EXPECT_EQ(query<IPersistStream>(copy)->Load(stream.get()), S_OK);
  EXPECT_EQ(mapOf(copy), (std::vector<int32_t>{0, 1}));
}

TEST(FieldsTest, DocumentsThatFailChangeNothing) {
  const auto fields = fieldsNamed({u"A", u"B"});
  // In the first document C is valid and only the second field fails, in the second the fields are
  // valid one by one but not together. Loading must therefore finish reading and checking before
  // it adds anything.
  const char16_t* documents[] = {
      u"{\"fieldArray\":[{\"name\":\"C\"},{\"type\":\"unknown\"}]}",
      u"{\"fieldArray\":[{\"type\":\"vornFieldTypeOID\"},{\"type\":\"vornFieldTypeOID\"}]}",
  };
  const HRESULT results[] = {error::InvalidRestParameter, error::SeveralOidFields};
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(loadJson(documents[i], nullptr, fields.get()), results[i]);
    EXPECT_TRUE(equal(fields.get(), fieldsNamed({u"A", u"B"}).get()));
  }
  // Two of them become identity fields only after they were added.
  const auto damaged = fieldsNamed({u"C", u"D"});
  for (int32_t i = 0; i < 2; ++i) {
    Ref<IField> field;
    EXPECT_EQ(damaged->get_Field(i, field.out()), S_OK);
    // AddField would refuse the second identity field, but changing the type of a field already in
    // the collection is not checked. Such a collection can be saved, and loading has to catch it.
    EXPECT_EQ(query<IFieldEdit>(field)->put_Type(vornFieldTypeOID), S_OK);
  }
  EXPECT_EQ(query<IPersistStream>(fields)->Load(saved(damaged.get()).get()), error::SeveralOidFields);
  EXPECT_TRUE(equal(fields.get(), fieldsNamed({u"A", u"B"}).get()));
}

TEST(FieldsTest, SavingClearsTheDirtyFlagsOfItsFields) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  EXPECT_EQ(fields->put_FieldCount(1), S_OK);
  const auto field = newField(u"A", vornFieldTypeInteger);
  EXPECT_EQ(fields->putref_Field(0, field.get()), S_OK);
  EXPECT_EQ(query<IPersistStream>(fields)->IsDirty(), S_OK);
  // Only the saving matters here, not the stream. The collection passes the clearing of the flag
  // on to the field, which is still held outside.
  static_cast<void>(saved(fields.get()));
  EXPECT_EQ(query<IPersistStream>(field)->IsDirty(), S_FALSE);
}

TEST(FieldsTest, LoadingJsonAppendsFields) {
  const auto fields = fieldsNamed({u"A"});
  EXPECT_EQ(loadJson(u"{}", nullptr, fields.get()), S_OK);
  // JSON adds to the fields already there instead of replacing them, and the map continues with
  // the next positions.
  EXPECT_EQ(loadJson(savedJson(fieldsNamed({u"B", u"C"}).get()), nullptr, fields.get()), S_OK);
  EXPECT_EQ(namesOf(fields), (std::vector<std::u16string>{u"A", u"B", u"C"}));
  EXPECT_EQ(mapOf(fields), (std::vector<int32_t>{0, 1, 2}));
}

TEST(FieldsTest, ServicesChooseTheFieldsAndGetTheShapeLast) {
  const auto options = create<IPropertySet>(CLSID_PropertySet), chosen = create<IPropertySet>(CLSID_PropertySet);
  const auto set = [](const Ref<IPropertySet>& target, const char16_t* name, const Variant& value) {
    EXPECT_EQ(target->SetProperty(BString(name), &value), S_OK);
  };
  const auto fields = sample::fields();
  std::u16string json;
  set(options, u"serializationObjective", u"fsrestapi");
  // With this objective the list of chosen fields is required, and saving without it fails.
  EXPECT_EQ(saveJson(fields.get(), options.get(), json), error::PropertyNotFound);
  // The property names are the field names. SHAPE is chosen first, yet it is written last.
  for (const char16_t* name : {u"SHAPE", u"Day"}) set(chosen, name, 1);
  set(options, u"fieldNames", chosen);
  ASSERT_EQ(saveJson(fields.get(), options.get(), json), S_OK);

  const auto served = create<IFields>(CLSID_Fields);
  ASSERT_EQ(loadJson(json, options.get(), served.get()), S_OK);
  EXPECT_EQ(namesOf(served), (std::vector<std::u16string>{u"Day", u"SHAPE"}));
}

// Stands in for the naming rules and puts f_ before each name, so that a mapped name is easy to
// tell from an original one.
class PrefixRules final : public Implements<PrefixRules, INamingRules> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NamingRules, .name = u"PrefixRules"};
  HRESULT MapName(BSTR name, BSTR* mapped) noexcept override { return answer(mapped, u"f_" + std::u16string(name)); }
  HRESULT CheckFields(IFields*) noexcept override { return S_OK; }
  HRESULT ParseTableName(BSTR, BSTR*, BSTR*, BSTR*) noexcept override { return E_NOTIMPL; }
};

TEST(FieldsTest, NamingRulesChangeTheNamesInJson) {
  static constexpr ClassRow kRows[] = {{u"PrefixRules", CLSID_NamingRules, classMaker<PrefixRules>}};
  // The map makes the class id of the naming rules lead to PrefixRules, so it has to exist before
  // saveJson runs.
  const ObjectMap map(kRows);
  const auto options = create<IPropertySet>(CLSID_PropertySet), chosen = create<IPropertySet>(CLSID_PropertySet);
  const Variant services(u"fsRestAPI"), names(chosen), any(1);
  // A is chosen by its mapped name and B by its original one, and both are accepted. C is not
  // chosen and does not appear.
  for (const char16_t* name : {u"f_A", u"B"}) check(chosen->SetProperty(BString(name), &any));
  check(options->SetProperty(BString(u"serializationObjective"), &services));
  check(options->SetProperty(BString(u"fieldNames"), &names));
  std::u16string json;
  ASSERT_EQ(saveJson(fieldsNamed({u"A", u"B", u"C"}).get(), options.get(), json), S_OK);
  const auto served = create<IFields>(CLSID_Fields);
  ASSERT_EQ(loadJson(json, nullptr, served.get()), S_OK);
  EXPECT_EQ(namesOf(served), (std::vector<std::u16string>{u"f_A", u"f_B"}));
}

}  // namespace
}  // namespace vorn
