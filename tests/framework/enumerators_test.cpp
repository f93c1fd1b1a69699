/*
 * Checks the enumerators for objects, strings and variants, and the results of inserting into hash
 * containers. The enumerators share one protocol: Next returns S_OK while items remain and S_FALSE
 * at the end, and Reset starts again. IEnumTexts shows that the object enumerators also fit an
 * interface with another method order.
 */
#include "framework/collections/enumerators.h"

#include <gtest/gtest.h>

#include "framework/collections/hash_containers.h"

namespace vorn {

struct IEnumTexts : IUnknown {  // some enumerators declare Reset before Next
  static constexpr Guid iid{"5A9C1D10-0002-4000-8000-000000000001"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IEnumBSTR** texts) noexcept = 0;
};

namespace {

TEST(EnumeratorsTest, ReturnsObjectsInOrderAndRestartsAfterReset) {
  const auto first = make<EnumBSTR, IEnumBSTR>(std::vector<std::u16string>{u"a"});
  // The second item is null on purpose of the check below: Next still returns S_OK for it, so
  // callers must detect the end by the result and not by the pointer.
  const auto list = make<SimpleEnumerator2<IEnumTexts>, IEnumTexts>(std::vector<Ref<IEnumBSTR>>{first, nullptr});
  for (int round = 0; round < 2; ++round) {
    Ref<IEnumBSTR> item;
    EXPECT_EQ(list->Next(item.out()), S_OK);
    EXPECT_EQ(item, first);
    EXPECT_EQ(list->Next(item.out()), S_OK);
    EXPECT_FALSE(item);
    // A plain pointer, set to something other than null so that the clearing at the end can be
    // seen. It owns nothing, so overwriting it loses no reference.
    IEnumBSTR* none = first.get();
    EXPECT_EQ(list->Next(&none), S_FALSE);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(list->Next(&none), S_FALSE);
    EXPECT_EQ(list->Next(nullptr), E_POINTER);
    EXPECT_EQ(list->Reset(), S_OK);
  }
  const auto empty = make<EmptyEnum<IEnumTexts>, IEnumTexts>();
  IEnumBSTR* none = first.get();
  EXPECT_EQ(empty->Next(&none), S_FALSE);
  EXPECT_EQ(none, nullptr);
}

TEST(EnumeratorsTest, TheCallerOwnsReturnedStrings) {
  // The empty string is an item like any other and must not be mistaken for the end. The BString
  // owns what Next returns, so the enumerator has to hand out separate strings.
  const auto texts = make<EnumBSTR, IEnumBSTR>(std::vector<std::u16string>{u"one", u""});
  BString text;
  EXPECT_EQ(texts->Next(text.out()), S_OK);
  EXPECT_EQ(text.view(), u"one");
  EXPECT_EQ(texts->Next(text.out()), S_OK);
  EXPECT_EQ(text.view(), u"");
  EXPECT_EQ(texts->Next(text.out()), S_FALSE);
}

TEST(EnumeratorsTest, ReturnsVariantsInBatches) {
  const auto all = make<EnumVariant, IEnumVARIANT>(std::vector<Variant>{1, 2, 3, 4, u"five"});
  Variant out[5];
  uint32_t fetched = 9;
  EXPECT_EQ(all->Next(0, out, &fetched), E_INVALIDARG);
  EXPECT_EQ(all->Next(1, nullptr, &fetched), E_POINTER);
  // The count is optional even for two items. The refused calls above must not have moved the
  // position, since the next batch starts at 3.
  EXPECT_EQ(all->Next(2, out, nullptr), S_OK);

  Ref<IEnumVARIANT> clone;
  ASSERT_EQ(all->Clone(clone.out()), S_OK);
  EXPECT_EQ(all->Next(5, out, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 3u);
  EXPECT_EQ(out[0].lVal, 3);
  EXPECT_EQ(view(out[2].bstrVal), u"five");
  EXPECT_EQ(all->Next(1, out + 3, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 0u);

  // The clone was made after two items, so skipping 3 and 4 leads to "five".
  EXPECT_EQ(clone->Skip(2), S_OK) << "a clone has its own position";
  // A plain VARIANT frees nothing when it goes away, which is right here because NextSimple lends
  // the enumerator's own string.
  VARIANT lent{};
  const auto simple = query<IEnumVariantSimple>(clone);
  EXPECT_EQ(simple->NextSimple(&lent), S_OK);
  EXPECT_EQ(view(lent.bstrVal), u"five");
  EXPECT_EQ(simple->NextSimple(&lent), S_FALSE);
  EXPECT_EQ(simple->Reset(), S_OK);
  // The Reset through the other interface also rewinds the clone, as both belong to one object.
  // Skipping 10 of 5 items stops at the end, so nothing is left for the last Next.
  EXPECT_EQ(clone->Skip(10), S_FALSE);
  EXPECT_EQ(clone->Next(1, out + 3, nullptr), S_FALSE);
}

TEST(HashContainersTest, InsertionReportsWhetherTheKeyExisted) {
  PtrHashMap map;
  int row = 0;
  EXPECT_EQ(map.SetAt(0x1000, nullptr), 0);
  EXPECT_EQ(map.SetAt(0x1008, nullptr), 0) << "the same hash";
  // An existing key gives 1 and its value is replaced, so the size stays 2. The set of names below
  // reports the same way and distinguishes case.
  EXPECT_EQ(map.SetAt(0x1000, &row), 1);
  EXPECT_EQ(map.size(), 2u);
  EXPECT_EQ(map.at(0x1000), &row);
  StringHashSet names;
  EXPECT_EQ(InsertStringHashSet(names, u"Name"), 0);
  EXPECT_EQ(InsertStringHashSet(names, u"name"), 0);
  EXPECT_EQ(InsertStringHashSet(names, u"Name"), 1);
}

}  // namespace
}  // namespace vorn
