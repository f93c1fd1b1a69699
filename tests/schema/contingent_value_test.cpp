// Contingent values, their sets, and their protocol buffer and JSON formats.
#include <gtest/gtest.h>

#include <limits>

#include <vorn/collections.h>
#include <vorn/contingent_values.h>
#include <vorn/errors.h>
#include <vorn/streams.h>

#include "framework/collections/enumerators.h"
#include "messages/contingent_value_buffer.pb.h"
#include "platform/values/variant.h"
#include "support/enumerated.h"
#include "support/field_groups.h"
#include "support/persisted.h"
#include "support/set_transfer.h"
#include "support/stream_bytes.h"

namespace vorn {
namespace {

using Names = std::vector<std::u16string>;

// A value for the group "Roads" whose first fields have the given values.
Ref<IContingentValueEdit> newValue(const std::vector<Variant>& values, const char16_t* group = u"Roads") {
  // The group comes first because it creates the fields: SetValue refuses an index that the group
  // does not provide.
  auto value = create<IContingentValueEdit>(CLSID_ContingentValue);
  Names names;
  // The fields are named by position, so three values give A, B and C.
  for (size_t i = 0; i < values.size(); ++i) names.push_back(std::u16string(1, u'A' + i));
  EXPECT_EQ(value->SetFieldGroup(newFieldGroup(group, names).get()), S_OK);
  // A null Variant leaves its field in the state the group gave it, which is "anything". Tests
  // pass one for fields that they then fill with SetRange or SetNullValue.
  for (size_t i = 0; i < values.size(); ++i)
    if (!values[i].isNull()) {
      EXPECT_EQ(value->SetValue(i, &values[i]), S_OK);
    }
  return value;
}

// Describes a field's contingency: "*" anything, "null", a value, or "from..to".
std::string describe(IContingentValue* value, int32_t index) {
  vornContingencyType type{};
  EXPECT_EQ(value->get_ValueType(index, &type), S_OK);
  if (type == vornContingencyAny) return "*";
  if (type == vornContingencyNull) return "null";
  if (type == vornContingencyRange) {
    double minimum = 0, maximum = 0;
    EXPECT_EQ(value->GetRange(index, &minimum, &maximum), S_OK);
    // The stream's default format keeps six significant digits, so 3e9 prints as 3e+09 and an
    // infinite bound as inf.
    return (std::ostringstream() << minimum << ".." << maximum).str();
  }
  // The three other kinds have returned by now, so the field must hold a single value.
  Variant held, text;
  EXPECT_EQ(value->GetValue(index, &held), S_OK);
  // The locale is fixed so that the text does not depend on the settings of the machine that runs
  // the tests.
  EXPECT_EQ(VariantChangeTypeEx(&text, &held, 1033, 0, VT_BSTR), S_OK);
  const auto characters = view(text.bstrVal);
  // The prefix is the VARIANT type number, so a 32-bit 5 gives "3:5" and a double gives "5:5", and
  // a change of type shows as well as a change of value. Building from iterators keeps embedded
  // zeros. Each UTF-16 unit is narrowed to a char, so only ASCII text stays readable.
  return std::to_string(held.vt) + ":" + std::string(characters.begin(), characters.end());
}
std::vector<std::string> describe(IContingentValue* value) {
  int32_t count = 0;
  EXPECT_EQ(value->get_ValueCount(&count), S_OK);
  std::vector<std::string> fields;
  for (int32_t i = 0; i < count; ++i) fields.push_back(describe(value, i));
  return fields;
}
using Fields = std::vector<std::string>;

// --- One value ---------------------------------------------------------------------------------------

TEST(ContingentValueTest, StartsEmptyAndGetsItsFieldsFromAGroup) {
  const auto value = create<IContingentValueEdit>(CLSID_ContingentValue);
  // The name starts out filled, so the check after the failing getter shows that no old text is
  // left in it.
  BString name(u"old");
  EXPECT_EQ(value->get_FieldGroupName(name.out()), E_UNEXPECTED);
  EXPECT_FALSE(name);
  EXPECT_EQ(describe(value.get()), Fields{});
  // A missing group and a group without fields are both refused, and the value stays without
  // fields.
  EXPECT_EQ(value->SetFieldGroup(nullptr), E_INVALIDARG);
  EXPECT_EQ(value->SetFieldGroup(newFieldGroup(u"Empty", {}).get()), E_INVALIDARG);
  ASSERT_EQ(value->SetFieldGroup(newFieldGroup(u"Roads", {u"Type", u"Lanes", u"Width"}).get()), S_OK);
  ASSERT_EQ(value->SetNullValue(1), S_OK);
  // The second group lacks Width. Type and Lanes keep their contingencies, null included, and the
  // third one is dropped.
  ASSERT_EQ(value->SetFieldGroup(newFieldGroup(u"Streets", {u"Type", u"Lanes"}).get()), S_OK);
  EXPECT_EQ(describe(value.get()), (Fields{"*", "null"}));
  EXPECT_EQ(value->get_FieldGroupName(name.out()), S_OK);
  EXPECT_EQ(name.str(), u"Streets");
  EXPECT_EQ(value->put_ID(7), S_OK);
  // An id can be given only once. The second attempt fails and 7 stays in place.
  EXPECT_EQ(value->put_ID(8), E_UNEXPECTED);
  int32_t id = 0;
  EXPECT_EQ(value->get_ID(&id), S_OK);
  EXPECT_EQ(id, 7);
}

TEST(ContingentValueTest, AcceptsTheValueTypesOfFields) {
  const auto value = newValue({Variant(), 5});
  // All cases go into field 0 of the same value one after the other, so each starts from what the
  // last accepted case left there. The second field is there only to make the index checks at the
  // end more telling.
  const struct {
    Variant given;
    std::string described;  // empty if the value is rejected
  } cases[] = {
      {int16_t{-5}, "2:-5"},
      {70000, "3:70000"},
      {int64_t{5'000'000'000}, "20:5000000000"},
      {1.5f, "4:1.5"},
      {0.25, "5:0.25"},
      {u"asphalt", "8:asphalt"},
      {Variant::ofDate(2), "7:1900-01-01"},
      {std::u16string_view(u"not\0cut", 7), std::string("8:not\0cut", 9)},
      {true, ""},
      {Variant::null(), ""},
  };
  for (const auto& [given, described] : cases) {
    // A rejected value must leave the field alone. After true and null are refused, the field
    // still holds the text with the embedded zero.
    const std::string before = describe(value.get(), 0);
    EXPECT_EQ(value->SetValue(0, &given), described.empty() ? E_INVALIDARG : S_OK) << given.vt;
    EXPECT_EQ(describe(value.get(), 0), described.empty() ? before : described);
  }
  // The value has two fields, so -1 and 2 are the nearest indexes outside the valid 0 and 1. All
  // setters must refuse them.
  for (const int32_t index : {-1, 2}) {
    const Variant one(1);
    EXPECT_EQ(value->SetValue(index, &one), E_INVALIDARG);
    EXPECT_EQ(value->SetRange(index, 1, 2), E_INVALIDARG);
    EXPECT_EQ(value->SetAnyValue(index), E_INVALIDARG);
  }
}

TEST(ContingentValueTest, GettersFailForAnotherKindOfContingency) {
  const auto value = newValue({5});
  double minimum = 0, maximum = 0;
  Variant held;
  EXPECT_EQ(value->GetRange(0, &minimum, &maximum), E_UNEXPECTED);
  ASSERT_EQ(value->SetAnyValue(0), S_OK);
  EXPECT_EQ(value->GetValue(0, &held), E_UNEXPECTED);
  // Both sides describe as "*", yet they differ: the 5 set before SetAnyValue is still there and
  // counts. The string "kept" in the dictionary test below is such a leftover too.
  EXPECT_FALSE(equal(value.get(), newValue({Variant()}).get())) << "the previous value is kept and compared";
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // The ranges cover whole bounds, a fraction, bounds beyond 32-bit integers (3e9 is more than
  // 2147483647) and an open end. Each one replaces the last, and GetValue must keep failing.
  for (const auto& [from, to, described] : {std::tuple{1.0, 10.0, "1..10"},
                                            {1.0, 10.5, "1..10.5"},
                                            {-3e9, 3e9, "-3e+09..3e+09"},
                                            {0, kInfinity, "0..inf"}}) {
    ASSERT_EQ(value->SetRange(0, from, to), S_OK);
    EXPECT_EQ(describe(value.get(), 0), described);
    EXPECT_EQ(value->GetValue(0, &held), E_UNEXPECTED);
  }
}

TEST(ContingentValueTest, ACopyIsEqualUntilSomethingDiffers) {
  const auto value = newValue({5, u"x"});
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(value)->Clone(clone.out()), S_OK);
  const auto copy = query<IContingentValueEdit>(clone);
  // Group names are compared without regard to case, so this change keeps the two equal. Text
  // values are compared exactly, as the change from x to X shows next.
  ASSERT_EQ(copy->put_FieldGroupName(BString(u"ROADS")), S_OK);
  EXPECT_TRUE(equal(value.get(), copy.get()));
  const Variant otherCase(u"X");
  ASSERT_EQ(copy->SetValue(1, &otherCase), S_OK);
  EXPECT_FALSE(equal(value.get(), copy.get()));
  // Assign undoes the change of the text, so that the next difference can come from the retired
  // flag alone.
  ASSERT_EQ(clone->Assign(query<IClone>(value).get()), S_OK);
  EXPECT_TRUE(equal(value.get(), copy.get()));
  ASSERT_EQ(copy->put_IsRetired(1), S_OK);
  EXPECT_FALSE(equal(value.get(), copy.get()));

  const auto group = create<IClone>(CLSID_FieldGroup);
  VARIANT_BOOL same = VARIANT_TRUE;
  // An object of another class cannot be assigned, but comparing with one is a valid question with
  // the answer "different". Only a null pointer makes the comparison fail.
  EXPECT_EQ(clone->Assign(group.get()), E_INVALIDARG);
  EXPECT_EQ(clone->IsEqual(group.get(), &same), S_FALSE);
  EXPECT_EQ(clone->IsEqual(nullptr, &same), E_INVALIDARG);
}

// --- Sets --------------------------------------------------------------------------------------------

class ContingentValueSetTest : public testing::Test {
 protected:
  // Asks the set again on each call, so the result reflects the latest change. Do not keep it
  // across calls that modify the set.
  std::vector<Ref<IContingentValue>> values(const Ref<IContingentValueSet>& of) {
    return itemsOf(ask(*of, &IContingentValueSet::get_ContingentValues));
  }
  std::vector<int32_t> ids(const Ref<IContingentValueSet>& of) {
    std::vector<int32_t> found;
    // emplace_back appends a zero and returns a reference to it, which get_ID then fills.
    for (const auto& value : values(of)) EXPECT_EQ(value->get_ID(&found.emplace_back()), S_OK);
    return found;
  }
  // A failing ASSERT leaves only this helper, not the test that called it.
  void add(const std::vector<Variant>& fields, const char16_t* group = u"Roads") {
    ASSERT_EQ(set->Add(newValue(fields, group).get()), S_OK);
  }
  // Serializes with the generated class instead of the set's own Export, so tests can feed in
  // messages that Export would not write.
  HRESULT import(const google::protobuf::MessageLite& message) const {
    return set->Import(streamOf(message.SerializeAsString()).get());
  }
  // The stream is returned as Export left it. Tests pass the same one to Import and
  // IsEqualToBuffer several times without rewinding it.
  static Ref<IByteBufferStream> exported(const Ref<IContingentValueSet>& from) {
    auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
    EXPECT_EQ(from->Export(buffer.get()), S_OK);
    return buffer;
  }
  // Parses with the generated class instead of Import, so that a test sees the written message
  // itself and not what the set makes of it. Message cannot be deduced and has to be named by the
  // caller.
  template <class Message>
  static Message messageIn(const Ref<IByteBufferStream>& buffer) {
    Message message;
    EXPECT_TRUE(message.ParseFromString(bytesOf(buffer)));
    return message;
  }

  // The fixture is built anew for each test, so each one starts with an empty set whose first id
  // is 1.
  const Ref<IContingentValueSet> set = create<IContingentValueSet>(CLSID_ContingentValueSet);
};

TEST_F(ContingentValueSetTest, AssignsIdsAndStoresReadOnlyCopies) {
  const auto value = newValue({5});
  EXPECT_EQ(set->Add(nullptr), E_INVALIDARG);
  ASSERT_EQ(set->Add(value.get()), S_OK);
  // The same object can be added twice because the set stores copies. Add does not write the id
  // back either: put_ID still succeeds on this value below, and it works only once.
  ASSERT_EQ(set->Add(value.get()), S_OK);
  EXPECT_EQ(ids(set), (std::vector{1, 2}));
  for (const auto& held : values(set)) EXPECT_FALSE(query<IContingentValueEdit>(held));
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(values(set)[0])->Clone(clone.out()), S_OK);
  EXPECT_FALSE(query<IContingentValueEdit>(clone)) << "the clone of a read-only value is read-only";

  EXPECT_EQ(set->Remove(1), S_OK);
  EXPECT_EQ(set->Remove(1), error::ContingentValueNotFound);
  // Update finds its target by the id of the given value, and this one has none yet.
  EXPECT_EQ(set->Update(value.get()), error::ContingentValueNotFound);
  ASSERT_EQ(value->put_ID(2), S_OK);
  ASSERT_EQ(value->SetNullValue(0), S_OK);
  ASSERT_EQ(set->Update(value.get()), S_OK);
  EXPECT_EQ(describe(values(set)[0].get()), (Fields{"null"}));
  // A value stored by Update offers the editing interface, unlike those stored by Add.
  EXPECT_TRUE(query<IContingentValueEdit>(values(set)[0]));
  // Add ignores the id 2 that the value now carries and assigns 3. The id 1 freed by Remove is not
  // used again.
  ASSERT_EQ(set->Add(value.get()), S_OK);
  EXPECT_EQ(ids(set), (std::vector{2, 3}));

  VARIANT_BOOL empty = VARIANT_TRUE;
  EXPECT_EQ(set->get_IsEmpty(&empty), S_OK);
  EXPECT_EQ(empty, VARIANT_FALSE);
  ASSERT_EQ(set->Clear(), S_OK);
  EXPECT_EQ(set->get_IsEmpty(&empty), S_OK);
  EXPECT_EQ(empty, VARIANT_TRUE);
  // Clear also restarts the numbering, so the next id is 1 and not 4.
  add({5});
  EXPECT_EQ(ids(set), (std::vector{1}));
}

TEST_F(ContingentValueSetTest, FollowsTheFieldsOfAGroup) {
  add({1, 2, 3});
  add({7}, u"Rivers");
  const auto fields = [&](size_t i) { return describe(values(set)[i].get()); };
  // The new field goes between 1 and 2 and accepts anything. The group is found although its case
  // differs, and the value in Rivers keeps its single field.
  EXPECT_EQ(set->InsertField(BString(u"ROADS"), 1), S_OK);
  EXPECT_EQ(fields(0), (Fields{"3:1", "*", "3:2", "3:3"}));
  EXPECT_EQ(fields(1), (Fields{"3:7"}));
  // With four fields, position 5 is already past the end, and the call still succeeds. After the
  // removal at 4 there are four fields again.
  EXPECT_EQ(set->InsertField(BString(u"Roads"), 5), S_OK);
  EXPECT_EQ(set->RemoveField(BString(u"Roads"), 4), S_OK);
  EXPECT_EQ(fields(0).size(), 4u);
  EXPECT_EQ(set->RemoveField(BString(u"Roads"), 1), S_OK);
  EXPECT_EQ(fields(0), (Fields{"3:1", "3:2", "3:3"}));

  const auto names = [](Names list) { return make<EnumBSTR, IEnumBSTR>(std::move(list)); };
  const auto reorder = [&](Names from, Names to) {
    return set->ReorderFields(BString(u"Roads"), names(std::move(from)).get(), names(std::move(to)).get());
  };
  // The old list gives A, B and C the values 1, 2 and 3. The new order takes 3 for c, ignoring
  // case, then 1 for A, and D is new and accepts anything. B is missing from the new list, so its
  // value 2 is dropped.
  EXPECT_EQ(reorder({u"A", u"B", u"C"}, {u"c", u"A", u"D"}), S_OK);
  EXPECT_EQ(fields(0), (Fields{"3:3", "3:1", "*"}));
  // The old list is longer than the value: "not there" stands at index 3, but only 0 to 2 exist,
  // so it becomes a field that accepts anything. A stands at index 1, which holds 1.
  EXPECT_EQ(reorder({u"C", u"A", u"D", u"not there"}, {u"not there", u"A"}), S_OK);
  EXPECT_EQ(fields(0), (Fields{"*", "3:1"}));

  EXPECT_EQ(set->RenameFieldGroup(BString(u"rivers"), BString(u"")), E_INVALIDARG);
  EXPECT_EQ(set->RenameFieldGroup(BString(u"rivers"), BString(u"Streams")), S_OK);
  // The group was just renamed, so nothing matches the old name. That is no error and removes
  // nothing.
  EXPECT_EQ(set->DeleteFieldGroup(BString(u"Rivers")), S_OK);
  EXPECT_EQ(ids(set), (std::vector{1, 2}));
  EXPECT_EQ(set->DeleteFieldGroup(BString(u"STREAMS")), S_OK);
  EXPECT_EQ(ids(set), (std::vector{1}));
}

TEST_F(ContingentValueSetTest, RoundTripsThroughItsBytes) {
  EXPECT_EQ(set->IsEqualToBuffer(exported(set).get()), S_OK);
  // One value for each type that has to survive unchanged, with a time of day in the date and a
  // character that needs two UTF-16 units in the text.
  add({int16_t{-5}, 70000, 1.5f, 0.1, Variant::ofDate(45000.5), u"Straße 😀"});
  const auto ranges = newValue({Variant(), Variant(), Variant()}, u"Flüsse");
  ASSERT_EQ(ranges->SetRange(0, -1, 10), S_OK);
  ASSERT_EQ(ranges->SetRange(1, 0.5, 10), S_OK);
  ASSERT_EQ(ranges->SetNullValue(2), S_OK);
  ASSERT_EQ(ranges->put_SubtypeCode(-3), S_OK);
  ASSERT_EQ(ranges->put_IsRetired(VARIANT_TRUE), S_OK);
  ASSERT_EQ(set->Add(ranges.get()), S_OK);
  const auto bytes = exported(set);
  EXPECT_EQ(set->IsEqualToBuffer(bytes.get()), S_OK);

  const auto copy = create<IContingentValueSet>(CLSID_ContingentValueSet);
  ASSERT_EQ(copy->Import(bytes.get()), S_OK);
  EXPECT_EQ(copy->IsEqualToBuffer(bytes.get()), S_OK);
  EXPECT_TRUE(equal(values(copy)[1].get(), values(set)[1].get()));
  EXPECT_FALSE(query<IContingentValueEdit>(values(copy)[0]));
  ASSERT_EQ(copy->Remove(2), S_OK);
  // The buffer still contains the value with id 2. A difference is reported as E_FAIL, not as
  // S_FALSE.
  EXPECT_EQ(copy->IsEqualToBuffer(bytes.get()), E_FAIL);

  // The message has no 64-bit type.
  add({int64_t{-7}, int64_t{5'000'000'000}});
  ASSERT_EQ(copy->Clear(), S_OK);
  ASSERT_EQ(copy->Import(exported(set).get()), S_OK);
  // -7 fits into 32 bits and comes back as type 3. 5000000000 does not and comes back as a double,
  // type 5.
  EXPECT_EQ(describe(values(copy)[2].get()), (Fields{"3:-7", "5:5000000000"}));
  // 2^53 + 1 is the first whole number that a double cannot hold. Export fails rather than write a
  // neighbouring number.
  add({(int64_t{1} << 53) + 1});
  EXPECT_EQ(set->Export(create<IByteBufferStream>(CLSID_MemoryStream).get()), E_FAIL);
}

TEST_F(ContingentValueSetTest, WritesEachStringOnceInOrderOfFrequency) {
  add({u"b", u"c", u"a"});
  add({u"c"}, u"ROADS");
  const auto cleared = newValue({u"kept"});
  ASSERT_EQ(cleared->SetAnyValue(0), S_OK);
  ASSERT_EQ(set->Add(cleared.get()), S_OK);
  const auto message = messageIn<ContingentValueBuffer::ContingentValueSet>(exported(set));
  // "c" is used twice and leads. The others are used once each and follow in alphabetical order,
  // not in the order of adding. "kept" is written although its field now accepts anything.
  EXPECT_EQ(std::vector(message.string_dictionary().begin(), message.string_dictionary().end()),
            (std::vector<std::string>{"c", "a", "b", "kept"}));
  // "Roads" and "ROADS" stay separate keys in the message, although the set's methods treat them
  // as one name.
  ASSERT_EQ(message.field_groups_size(), 2);
  const auto& roads = message.field_groups().at("Roads").contingencies();
  // Strings are referred to by their zero-based position in the dictionary, and "b" is at 2.
  EXPECT_EQ(roads[0].field_contingencies(0).string_dictionary_value(), 2u);
  EXPECT_EQ(roads[1].field_contingencies(0).domain_case(), ContingentValueBuffer::Value::DOMAIN_NOT_SET);
}

TEST_F(ContingentValueSetTest, ImportsExternallyWrittenMessages) {
  ContingentValueBuffer::ContingentValueSet message;
  message.add_string_dictionary("asphalt");
  auto& group = (*message.mutable_field_groups())["Roads"];
  // The ids are out of order on purpose: the set lists its values by id, so 2 comes before 5.
  for (const int32_t id : {5, 2}) group.add_contingencies()->set_id(id);
  // This refers into the message, so a field added through it further down is part of the next
  // import.
  auto& contingency = *group.mutable_contingencies(1);
  contingency.add_field_contingencies()->set_small_integer_value(70000);
  contingency.add_field_contingencies()->set_string_value("gravel");
  contingency.add_field_contingencies()->set_string_dictionary_value(0);
  ASSERT_EQ(import(message), S_OK);
  EXPECT_EQ(ids(set), (std::vector{2, 5}));
  // The small integer keeps only its low 16 bits: 70000 - 65536 = 4464. A string may stand in the
  // field itself or in the dictionary, and both read the same.
  EXPECT_EQ(describe(values(set)[0].get()), (Fields{"2:4464", "8:gravel", "8:asphalt"}));
  // Numbering continues after the highest imported id, 5.
  add({1});
  EXPECT_EQ(ids(set), (std::vector{2, 5, 6}));

  contingency.add_field_contingencies()->set_string_dictionary_value(1);
  EXPECT_EQ(import(message), E_FAIL) << "the string is not in the dictionary";
  EXPECT_EQ(set->Import(streamOf("not a message").get()), E_FAIL);
  // Both failed imports leave the set as it was, including the value added after the first import.
  EXPECT_EQ(ids(set), (std::vector{2, 5, 6}));

  ASSERT_EQ(set->Clear(), S_OK);
  // Removes the contingency with the bad dictionary index. The reference named contingency must
  // not be used from here on.
  group.mutable_contingencies()->DeleteSubrange(1, 1);
  group.mutable_contingencies(0)->set_id(INT32_MAX);
  ASSERT_EQ(import(message), S_OK);
  EXPECT_EQ(set->Add(newValue({1}).get()), E_FAIL) << "no id is left";
}

// A string or group name that many values share must not be copied for each, or a small input could
// exhaust the memory.
TEST_F(ContingentValueSetTest, SharedStringsAreStoredOnce) {
  // Each string has 1048576 characters, or about 2 MB as UTF-16. The text and the group name
  // together, times 20000 values, give the figure on the right.
  constexpr size_t kLength = 1 << 20, kValues = 20'000;  // 80 GB if each value had its own copy
  ContingentValueBuffer::ContingentValueSet message;
  message.add_string_dictionary(std::string(kLength, 'x'));
  auto& group = (*message.mutable_field_groups())[std::string(kLength, 'g')];
  // The contingencies get no id, yet every one must arrive as a value of its own.
  for (size_t i = 0; i < kValues; ++i)
    group.add_contingencies()->add_field_contingencies()->set_string_dictionary_value(0);
  ASSERT_EQ(import(message), S_OK);
  EXPECT_EQ(ids(set).size(), kValues);
}

// --- Collections -------------------------------------------------------------------------------------

class ContingentValueCollectionTest : public ContingentValueSetTest {
 protected:
  // WriteSet takes a transfer object and rejects the set itself, as the first check of the next
  // test shows.
  HRESULT write(int32_t layer) { return collection->WriteSet(layer, transferOf(set).get()); }
  // The characters are copied into the result, because the array belongs to the local Variant.
  std::string exportAs(const char16_t* format) {
    Variant bytes;
    EXPECT_EQ(collection->Export(BString(format), &bytes), S_OK);
    const auto characters = elementsOf<char>(bytes);
    return {characters.begin(), characters.end()};
  }
  const Ref<IContingentValueCollection> collection =
      create<IContingentValueCollection>(CLSID_ContingentValueCollection);
};

TEST_F(ContingentValueCollectionTest, HoldsTheSetsOfSeveralLayers) {
  EXPECT_EQ(collection->WriteSet(3, set.get()), E_UNEXPECTED);
  add({u"a"});
  ASSERT_EQ(write(3), S_OK);
  // The collection keeps its own data, so the set can be emptied and reused for the next layer
  // without losing what layer 3 holds.
  ASSERT_EQ(set->Clear(), S_OK);
  add({u"b", u"c"});
  ASSERT_EQ(write(7), S_OK);
  ASSERT_EQ(write(3), S_OK);  // appends to the existing set

  const auto other = create<IContingentValueCollection>(CLSID_ContingentValueCollection);
  EXPECT_EQ(other->Import(nullptr), E_INVALIDARG);
  EXPECT_EQ(other->Import(set.get()), E_UNEXPECTED);
  ASSERT_EQ(other->Import(streamOf(exportAs(u"PBF")).get()), S_OK);
  // This failed import comes after a good one, so the reads below also show that it destroyed
  // nothing.
  EXPECT_EQ(other->Import(streamOf("not a message").get()), E_FAIL);

  // The set is emptied first, so that the result holds only what ReadSet delivers. A layer without
  // a set is no error and gives an empty list.
  const auto read = [&](int32_t layer) {
    EXPECT_EQ(set->Clear(), S_OK);
    EXPECT_EQ(other->ReadSet(layer, transferOf(set).get()), S_OK);
    std::vector<Fields> found;
    for (const auto& value : values(set)) found.push_back(describe(value.get()));
    return found;
  };
  EXPECT_EQ(read(7), (std::vector<Fields>{{"8:b", "8:c"}}));
  EXPECT_EQ(read(3), (std::vector<Fields>{{"8:a"}, {"8:b", "8:c"}}));
  EXPECT_EQ(read(4), (std::vector<Fields>{}));
}

TEST_F(ContingentValueCollectionTest, ExportsJson) {
  Variant result;
  for (const char16_t* format : {u"xml", u""}) EXPECT_EQ(collection->Export(BString(format), &result), E_INVALIDARG);
  EXPECT_EQ(collection->Export(BString(u"json"), nullptr), E_INVALIDARG);
  EXPECT_EQ(exportAs(u"json"), R"({"contingentValueSets":[]})");

  // In JSON, a field that accepts anything becomes true and a null field false. The text becomes
  // its dictionary index 0. The date 25569 is 1970-01-01 and becomes 0 as well, so the two zeros
  // in the expected list have different origins.
  const auto value = newValue({Variant(), Variant(), Variant(), Variant(), u"ä", 0.5, Variant::ofDate(25569), 3});
  ASSERT_EQ(value->SetNullValue(1), S_OK);
  ASSERT_EQ(value->SetRange(2, 1, 2), S_OK);
  ASSERT_EQ(value->SetRange(3, 1, 2.5), S_OK);
  ASSERT_EQ(value->put_SubtypeCode(4), S_OK);
  ASSERT_EQ(set->Add(value.get()), S_OK);
  const auto retired = newValue({1.5f}, u"Lakes");
  ASSERT_EQ(retired->put_IsRetired(VARIANT_TRUE), S_OK);
  ASSERT_EQ(set->Add(retired.get()), S_OK);
  ASSERT_EQ(write(9), S_OK);
  const std::string json = exportAs(u"json");
  // The groups are sorted by name, so Lakes comes first although its value was added second.
  // isRetired is written only when it is set, which is why the entry in Roads lacks it.
  EXPECT_EQ(json, R"({"contingentValueSets":[{"layerId":9,"stringDictionary":["ä"],"fieldGroups":[)"
                  R"({"name":"Lakes","contingencies":[{"id":2,"subtypeCode":0,"isRetired":true,"values":[1.5]}]},)"
                  R"({"name":"Roads","contingencies":[{"id":1,"subtypeCode":4,"values":[true,false,)"
                  R"({"minValue":1,"maxValue":2},{"minValue":1,"maxValue":2.5},0,0.5,0,3]}]}]}]})");
  std::string formatted = exportAs(u"pjson");
  EXPECT_GT(formatted.size(), json.size());
  // This would also strip spaces inside strings, so the sample must not contain any.
  std::erase_if(formatted, [](char c) { return c == ' ' || c == '\n'; });
  EXPECT_EQ(formatted, json);
}

}  // namespace
}  // namespace vorn
