// Property sets, arrays, sets and UIDs.
#include <gtest/gtest.h>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/ref.h>

#include "framework/streams/stream_bytes.h"
#include "platform/values/variant.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {
namespace {

class PropertySetTest : public testing::Test {
 protected:
  // Returns the result unchecked, so that a test can expect either outcome.
  static HRESULT set(const Ref<IPropertySet>& target, const char16_t* name, const Variant& value) {
    return target->SetProperty(BString(name), &value);
  }
  static Variant get(const Ref<IPropertySet>& source, const char16_t* name) {
    Variant value;
    EXPECT_EQ(source->GetProperty(BString(name), &value), S_OK);
    return value;
  }
  // Checks that the comparison itself succeeds, so that an error is not mistaken for inequality.
  static bool equal(const Ref<IPropertySet>& a, const Ref<IPropertySet>& b) {
    VARIANT_BOOL result = VARIANT_FALSE;
    EXPECT_EQ(a->IsEqual(b.get(), &result), S_OK);
    return result;
  }
  const Ref<IPropertySet> properties = create<IPropertySet>(CLSID_PropertySet);
};

TEST_F(PropertySetTest, NamesAreCaseInsensitive) {
  EXPECT_EQ(set(properties, u"Server", u"alpha"), S_OK);
  EXPECT_EQ(set(properties, u"INSTANCE", int32_t{5151}), S_OK);
  // Replaces the value of Server instead of adding a third property. The name keeps its first
  // spelling and its place, as the checks of the arrays show.
  EXPECT_EQ(set(properties, u"SERVER", u"beta"), S_OK);
  EXPECT_EQ(view(get(properties, u"server").bstrVal), u"beta");

  Variant names, values;
  ASSERT_EQ(properties->GetAllProperties(&names, &values), S_OK);
  ASSERT_EQ(elementsOf<BSTR>(names).size(), 2u);
  EXPECT_EQ(view(elementsOf<BSTR>(names)[0]), u"Server");
  EXPECT_EQ(elementsOf<VARIANT>(values)[1].lVal, 5151);

  const auto copy = create<IPropertySet>(CLSID_PropertySet);
  // The two arrays from GetAllProperties are a valid input here, names and values matched by
  // position.
  ASSERT_EQ(copy->SetProperties(&names, &values), S_OK);
  EXPECT_TRUE(equal(copy, properties));
  Variant some;
  ASSERT_EQ(copy->GetProperties(&names, some.out()), S_OK);
  EXPECT_EQ(elementsOf<VARIANT>(some)[1].lVal, 5151);

  EXPECT_EQ(copy->RemoveProperty(BString(u"instance")), S_OK);
  EXPECT_EQ(copy->RemoveProperty(BString(u"instance")), error::PropertyNotFound);
  // One missing name is enough to fail the whole request, although Server is still there.
  EXPECT_EQ(copy->GetProperties(&names, some.out()), error::PropertyNotFound);
  EXPECT_EQ(copy->GetProperty(BString(u"instance"), some.out()), error::PropertyNotFound);
  EXPECT_FALSE(equal(copy, properties));
  // The names are an array of strings, but the values have to be an array of variants.
  EXPECT_EQ(copy->SetProperties(&names, &names), E_INVALIDARG);
}

TEST_F(PropertySetTest, CloneMakesADeepCopy) {
  const auto inner = create<IPropertySet>(CLSID_PropertySet);
  ASSERT_EQ(set(inner, u"depth", int32_t{1}), S_OK);
  ASSERT_EQ(set(properties, u"inner", inner), S_OK);
  ASSERT_EQ(set(properties, u"nothing", Variant::null()), S_OK);
  // A stream is a value with a state of its own, so a shared one would let reading the copy
  // disturb the original.
  ASSERT_EQ(set(properties, u"bytes", memoryStreamOf("abc")), S_OK);
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(properties)->Clone(clone.out()), S_OK);
  const auto copy = query<IPropertySet>(clone);
  EXPECT_TRUE(equal(copy, properties));
  EXPECT_NE(get(copy, u"bytes").punkVal, get(properties, u"bytes").punkVal) << "reading a stream moves its position";
  // Changes the nested set after cloning. If the clone held a reference to it, the two would still
  // be equal.
  ASSERT_EQ(set(inner, u"depth", int32_t{2}), S_OK);
  EXPECT_FALSE(equal(copy, properties));
  // Starts as true, so the check below fails if the call does not write its result.
  VARIANT_BOOL identical = VARIANT_TRUE;
  EXPECT_EQ(clone->IsIdentical(query<IClone>(properties).get(), &identical), S_OK);
  EXPECT_FALSE(identical);
}

TEST(ArrayTest, StoresObjectsAndNulls) {
  const auto array = create<IArray>(CLSID_Array);
  const auto member = create<IUID>(CLSID_UID);
  ASSERT_EQ(array->Add(member.get()), S_OK);
  // A null object is a valid element. It counts, and reading it succeeds with a null result.
  ASSERT_EQ(array->Add(nullptr), S_OK);
  Ref<IUnknown> found;
  EXPECT_EQ(array->get_Element(0, found.out()), S_OK);
  EXPECT_TRUE(sameObject(found.get(), member.get()));
  EXPECT_EQ(array->get_Element(1, found.out()), S_OK);
  EXPECT_FALSE(found);
  // Index 2 equals the count and is the first one past the end.
  for (const int32_t index : {-1, 2}) {
    EXPECT_EQ(array->get_Element(index, found.out()), E_INVALIDARG);
    EXPECT_EQ(array->Remove(index), E_INVALIDARG);
  }
  // Removing the object leaves the null element, which still counts.
  EXPECT_EQ(array->Remove(0), S_OK);
  int32_t count = 0;
  EXPECT_EQ(array->get_Count(&count), S_OK);
  EXPECT_EQ(count, 1);
}

TEST(VariantArrayTest, KeepsCopiesInOrder) {
  const auto array = create<IVariantArray>(CLSID_VariantArray);
  // The same variable is changed and passed again after each call, so the array has to hold
  // copies. Its contents go from "second" to 1, "second" and then to 1, "second", 1, before the
  // last one becomes null.
  Variant value(u"second");
  ASSERT_EQ(array->Add(&value), S_OK);
  value = Variant(1);
  ASSERT_EQ(array->Insert(0, &value), S_OK);
  ASSERT_EQ(array->Insert(2, &value), S_OK);
  value = Variant::null();
  ASSERT_EQ(array->put_Element(2, &value), S_OK);
  const VARTYPE types[] = {VT_I4, VT_BSTR, VT_NULL};
  for (int32_t i = 0; i < 3; ++i) {
    EXPECT_EQ(array->get_Element(i, value.out()), S_OK);
    EXPECT_EQ(value.vt, types[i]);
  }
  for (const int32_t index : {-1, 3}) {
    EXPECT_EQ(array->get_Element(index, value.out()), E_INVALIDARG);
    EXPECT_EQ(array->put_Element(index, &value), E_INVALIDARG);
    EXPECT_EQ(array->Remove(index), E_INVALIDARG);
  }
  // Insert accepts one index more than the other methods: the count itself, which appends. With
  // three elements, 4 is the first that is refused.
  EXPECT_EQ(array->Insert(4, &value), E_INVALIDARG);
  EXPECT_EQ(array->Remove(0), S_OK);
  EXPECT_EQ(array->get_Element(0, value.out()), S_OK);
  EXPECT_EQ(view(value.bstrVal), u"second");
}

TEST(StringSetTest, ExportsEachStringOnce) {
  const auto set = create<IStringSet>(CLSID_StringSet);
  for (const char16_t* text : {u"b", u"", u"a", u"b", u"A"}) ASSERT_EQ(set->Add(BString(text)), S_OK);
  Variant texts;
  // ToArray fills in just the array pointer. The type is set afterwards, so that the variant
  // describes what it holds and elementsOf can read it.
  ASSERT_EQ(query<IStringSetExport>(set)->ToArray(&texts.parray), S_OK);
  texts.vt = VT_ARRAY | VT_BSTR;
  std::u16string joined;
  for (const BSTR text : elementsOf<BSTR>(texts)) joined += std::u16string(view(text)) + u";";
  // The strings come out sorted by character code, so A precedes a, and the two are different
  // members. The second b has no effect.
  EXPECT_EQ(joined, u";A;a;b;");
}

TEST(SetTest, ReusesTheMemoryOfRemovedMembers) {
  const auto set = create<ISet>(CLSID_Set);
  const Ref<IUnknown> kept[] = {create<IUnknown>(CLSID_UID), create<IUnknown>(CLSID_UID)};
  const auto passing = create<IUnknown>(CLSID_UID);
  for (const auto& member : kept) ASSERT_EQ(set->Add(member.get()), S_OK);
  Ref<IUnknown> found;
  // Moves the enumeration past the first member, so that the additions and removals below happen
  // in the middle of it.
  ASSERT_EQ(set->Next(found.out()), S_OK);
  // The limit is too high to make an allocation fail; the object serves to record the largest
  // request.
  const FailingMemory memory(INT32_MAX);
  for (int i = 0; i < 10'000; ++i) {
    ASSERT_EQ(set->Add(passing.get()), S_OK);
    ASSERT_EQ(set->Remove(passing.get()), S_OK);
  }
  // If removed members kept their places, room for 10,000 of them would need a far larger block.
  EXPECT_LT(memory.largest(), 5000u);
  ASSERT_EQ(set->Next(found.out()), S_OK);
  EXPECT_EQ(found, kept[1]) << "the enumeration continues where it was";
  EXPECT_EQ(set->Next(found.out()), S_FALSE);
}

TEST(SetTest, EnumerationContinuesAfterAddAndRemove) {
  const auto set = create<ISet>(CLSID_Set);
  std::vector<Ref<IUID>> members;
  for (int i = 0; i < 5; ++i) {
    members.push_back(create<IUID>(CLSID_UID));
    ASSERT_EQ(set->Add(members.back().get()), S_OK);
  }
  // Members are compared by object identity, so another interface of the same object does not make
  // a sixth member.
  ASSERT_EQ(set->Add(query<IUIDGuid>(members[1]).get()), S_OK);  // the same object
  // Turns the next member into its index in the vector. The end gives -1, and an object that is
  // not among the five gives -2.
  const auto next = [&] {
    Ref<IUnknown> found;
    if (!fetched(set->Next(found.out()))) return -1;
    for (int i = 0; i < 5; ++i)
      if (sameObject(found.get(), members[i].get())) return i;
    return -2;
  };
  EXPECT_EQ(next(), 0);
  // Member 0 was already returned. Removing it must not make the enumeration skip member 1.
  EXPECT_EQ(set->Remove(members[0].get()), S_OK);
  EXPECT_EQ(next(), 1);
  // Member 2 is still ahead, so it must be passed over. Removing it a second time reports S_FALSE
  // and no error.
  EXPECT_EQ(set->Remove(members[2].get()), S_OK);
  EXPECT_EQ(set->Remove(members[2].get()), S_FALSE);
  EXPECT_EQ(next(), 3);
  // A member that is added again goes to the end, so 0 follows 4, and it keeps that place after
  // Reset.
  EXPECT_EQ(set->Add(members[0].get()), S_OK);
  EXPECT_EQ(next(), 4);
  EXPECT_EQ(next(), 0);
  EXPECT_EQ(next(), -1);
  ASSERT_EQ(set->Reset(), S_OK);
  for (const int expected : {1, 3, 4, 0, -1}) EXPECT_EQ(next(), expected);
  VARIANT_BOOL found = VARIANT_FALSE;
  EXPECT_EQ(set->Remove(members[4].get()), S_OK);
  EXPECT_EQ(set->Find(members[0].get(), &found), S_OK);
  EXPECT_TRUE(found);
  EXPECT_EQ(set->Find(members[4].get(), &found), S_OK);
  EXPECT_FALSE(found);
  int32_t count = 0;
  EXPECT_EQ(set->get_Count(&count), S_OK);
  // Members 1, 3 and 0 are left.
  EXPECT_EQ(count, 3);
}

TEST(UIDTest, HoldsAnIdAsStringAndAsGuid) {
  const auto uid = create<IUID>(CLSID_UID);
  // The second text differs from an accepted one by its missing braces.
  const Variant text(u"{fcb01cb3-9f0b-11d0-bec7-00805f7c4268}"), wrong(u"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268");
  ASSERT_EQ(uid->put_Value(&text), S_OK);
  EXPECT_EQ(uid->put_Value(&wrong), CO_E_CLASSSTRING);
  // The refused text must not replace the earlier id, which is returned in upper case.
  Variant value;
  ASSERT_EQ(uid->get_Value(&value), S_OK);
  EXPECT_EQ(view(value.bstrVal), u"{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}");
  Guid id;
  int32_t subtype = -1;
  ASSERT_EQ(query<IUIDGuid>(uid)->GetGuid(&id, &subtype), S_OK);
  EXPECT_EQ(id, Guid{"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268"});

  const auto other = create<IUID>(CLSID_UID);
  VARIANT_BOOL equal = VARIANT_TRUE;
  // A generated id has to differ from the fixed one. Setting the same GUID then makes two separate
  // objects equal.
  ASSERT_EQ(other->Generate(), S_OK);
  EXPECT_EQ(uid->Compare(other.get(), &equal), S_OK);
  EXPECT_FALSE(equal);
  ASSERT_EQ(query<IUIDGuid>(other)->SetGuid(id, 0), S_OK);
  EXPECT_EQ(uid->Compare(other.get(), &equal), S_OK);
  EXPECT_TRUE(equal);
}

// --- In streams and documents ------------------------------------------------------------------------

TEST_F(PropertySetTest, EveryValueTypeRoundTrips) {
  const auto inner = create<IPropertySet>(CLSID_PropertySet);
  ASSERT_EQ(set(inner, u"depth", int32_t{1}), S_OK);
  Variant bytes = makeArray(VT_UI1, 3);
  elementsOf<uint8_t>(bytes)[1] = 0xFF;
  // The values sit at the limits of their types or are hard to write as text. The long string has
  // markup characters, a line break, a control character and half of a surrogate pair, which XML
  // 1.0 cannot hold as they are. A negative date counts its fraction forward from midnight, so
  // -1.25 is 6:00 on 29 December 1899.
  const Variant values[] = {Variant(),
                            Variant::null(),
                            int16_t{-1},
                            INT32_MIN,
                            INT64_MAX,
                            0.1f,
                            -0.1,
                            true,
                            u"",
                            u"a < b & \"c\"\r\n \u0001\xD800",
                            Variant::ofDate(-1.25),
                            bytes,
                            inner};
  // The position in the array gives the name, from Value A to Value M, so no value overwrites
  // another.
  for (const Variant& value : values)
    ASSERT_EQ(set(properties, (u"Value " + std::u16string(1, u'A' + (&value - values))).c_str(), value), S_OK);
  for (const auto& copy : {throughStream(properties.get()), throughXml(properties.get())}) {
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(properties, query<IPropertySet>(copy)));
  }
  expectDamageIsSurvived(properties.get());
}

TEST(StringArrayTest, RoundTripsItsStrings) {
  const auto texts = create<IStringArray>(CLSID_StringArray);
  // The last string checks that outer spaces and angle brackets survive, in XML as well as in the
  // stream.
  for (const char16_t* text : {u"first", u"", u" <second> "}) ASSERT_EQ(texts->Add(BString(text)), S_OK);
  for (const auto& copy : {throughStream(texts.get()), throughXml(texts.get())}) {
    const auto read = query<IStringArray>(copy);
    int32_t count = 0;
    ASSERT_EQ(read->get_Count(&count), S_OK);
    ASSERT_EQ(count, 3);
    BString text;
    EXPECT_EQ(read->get_Element(2, text.out()), S_OK);
    EXPECT_EQ(text.str(), u" <second> ");
  }
  expectDamageIsSurvived(texts.get());
}

// An array's XML type is named after its elements; most such types have no class of their own.
TEST(ArrayTest, RoundTripsItsObjects) {
  const auto id = create<IUID>(CLSID_UID);
  ASSERT_EQ(id->Generate(), S_OK);
  // A subtype other than zero makes its loss visible when the saved documents are compared.
  ASSERT_EQ(id->put_SubType(3), S_OK);
  for (const char16_t* elementType : {u"UID", u""}) {
    const auto array = create<IArray>(CLSID_Array);
    ASSERT_EQ(query<IArrayElementType>(array)->put_TypeName(BString(elementType)), S_OK);
    ASSERT_EQ(array->Add(id.get()), S_OK);
    ASSERT_EQ(array->Add(nullptr), S_OK);
    const auto copy = query<IArray>(throughXml(array.get()));
    ASSERT_TRUE(copy);
    // Comparing the saved text covers the type name and the subtype along with the elements.
    EXPECT_EQ(savedXml(copy.get()), savedXml(array.get()));
    Ref<IUnknown> element;
    ASSERT_EQ(copy->get_Element(0, element.out()), S_OK);
    VARIANT_BOOL same = VARIANT_FALSE;
    // The element read back is a new object, so it is compared by its id and not by identity.
    EXPECT_EQ(id->Compare(query<IUID>(element).get(), &same), S_OK);
    EXPECT_TRUE(same);
    EXPECT_EQ(copy->get_Element(1, element.out()), S_OK);
    EXPECT_FALSE(element);
  }
}

}  // namespace
}  // namespace vorn
