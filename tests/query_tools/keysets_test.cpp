// The objects that carry a keyset.
#include <gtest/gtest.h>

#include <vorn/keysets.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "support/slots.h"

namespace vorn {
namespace {

// Tests drive the keyset ID and keyset info objects through their COM interfaces. This fake owner
// records the ids passed to ReleaseKeyset, so destroying a keyset shows which owner it told and
// with which id.
class KeysetOwner final : public Implements<KeysetOwner, IKeysetOwner> {
 public:
  static constexpr ClassInfo about{.name = u"KeysetOwner"};
  HRESULT ReleaseKeyset(int32_t id) noexcept override {
    released.push_back(id);
    return S_OK;
  }
  std::vector<int32_t> released;
};

TEST(KeysetTest, OnlyTheLastKeysetIsReleased) {
  // COM callers reach a method by its slot rather than its name, so moving it would break them.
  EXPECT_EQ(slotOf(&IKeysetOwner::ReleaseKeyset), 5);
  const auto first = make<KeysetOwner, KeysetOwner>(), second = make<KeysetOwner, KeysetOwner>();
  auto keyset = create<IKeysetIDImpl>(CLSID_KeysetIDImpl);
  EXPECT_EQ(keyset->Setup(0, first.get()), E_INVALIDARG);
  EXPECT_EQ(ask(*keyset, &IKeysetIDImpl::get_KeysetID), -1);
  EXPECT_EQ(keyset->Setup(7, first.get()), S_OK);
  // Replaces owner and id together; 7 is not released to the first owner, then or later.
  EXPECT_EQ(keyset->Setup(9, second.get()), S_OK);
  EXPECT_EQ(keyset->Setup(11, nullptr), E_INVALIDARG);
  EXPECT_TRUE(second->released.empty());
  // Drops the last reference, which triggers the release of 9.
  keyset = nullptr;
  EXPECT_TRUE(first->released.empty());
  EXPECT_EQ(second->released, std::vector{9});
}

TEST(KeysetTest, InfoKeepsItsArgumentsUnlessTheObjectIsNull) {
  const auto info = create<IKeysetInfoImpl>(CLSID_KeysetInfoImpl);
  const auto object = create<IUnknown>(CLSID_FIDSet);
  const BString a(u"a"), b(u"b"), c(u"c");
  EXPECT_EQ(info->Setup(object.get(), c, b, a), S_OK);
  // Despite E_FAIL the arguments are stored, and the null text reads back as empty.
  EXPECT_EQ(info->Setup(object.get(), a, nullptr, c), E_FAIL);
  // A null object is refused before anything is stored, so b shows up nowhere below.
  EXPECT_EQ(info->Setup(nullptr, b, b, b), E_POINTER);
  EXPECT_EQ(ask(*info, &IKeysetInfoImpl::get_Object), object);
  EXPECT_EQ(ask(*info, &IKeysetInfoImpl::get_Text1).view(), u"a");
  EXPECT_EQ(ask(*info, &IKeysetInfoImpl::get_Text2).view(), u"");
  EXPECT_EQ(ask(*info, &IKeysetInfoImpl::get_Text3).view(), u"c");
}

}  // namespace
}  // namespace vorn
