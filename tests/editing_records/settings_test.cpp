// The objects that only hold values for their callers.
#include <gtest/gtest.h>

#include <vorn/archive_registration.h>
#include <vorn/class_ids.h>
#include <vorn/conflict_inspection.h>

#include "platform/answer.h"

namespace vorn {

TEST(ArchiveRegistrationInfoTest, HoldsFiveTextsAndADate) {
  using Info = IArchiveRegistrationInfo;
  const auto info = create<Info>(CLSID_ArchiveRegistrationInfo);
  // Pairs of member pointers let one loop test all five properties, which differ only in name.
  constexpr struct {
    HRESULT (Info::*put)(BSTR) noexcept;
    HRESULT (Info::*get)(BSTR*) noexcept;
    const char16_t* text;
  } texts[] = {{&Info::put_Text1, &Info::get_Text1, u"one"},
               {&Info::put_Text2, &Info::get_Text2, u"two"},
               {&Info::put_Text3, &Info::get_Text3, u"three"},
               {&Info::put_Text4, &Info::get_Text4, u"four"},
               {&Info::put_Text5, &Info::get_Text5, u"five"}};
  for (const auto& [put, get, text] : texts) {
    // Earlier texts are already set at this point, so a setter that also wrote to a later property
    // would be caught here. The second loop catches one that overwrote an earlier property.
    EXPECT_EQ(ask(*info, get).view(), u"");
    ASSERT_EQ((info.get()->*put)(BString(text)), S_OK);
  }
  for (const auto& [put, get, text] : texts) EXPECT_EQ(ask(*info, get).view(), text);

  EXPECT_EQ(ask(*info, &Info::get_Date).vt, VT_EMPTY);
  // The half in 45000.5 is noon, so the time of day must survive too. Neither a text that looks
  // like a date nor a plain number is converted.
  const Variant date = Variant::ofDate(45000.5), text(u"2024-05-06"), number(45000);
  ASSERT_EQ(info->put_Date(&date), S_OK);
  EXPECT_EQ(info->put_Date(&text), E_INVALIDARG);
  EXPECT_EQ(info->put_Date(&number), E_INVALIDARG);
  // The two refused values have left the stored date alone.
  EXPECT_EQ(ask(*info, &Info::get_Date).date, 45000.5);
  // Null and empty both remove the date but stay distinguishable when read back.
  for (const Variant& none : {Variant::null(), Variant()}) {
    EXPECT_EQ(info->put_Date(&none), S_OK);
    EXPECT_EQ(ask(*info, &Info::get_Date).vt, none.vt);
  }
}

TEST(ConflictInspectionTest, HoldsThreeNumbersAndAText) {
  using Inspection = IConflictInspection;
  const auto inspection = create<Inspection>(CLSID_ConflictInspection);
  const auto expectValues = [&](int32_t first, int32_t second, int64_t third, std::u16string_view text) {
    EXPECT_EQ(ask(*inspection, &Inspection::get_Setting1), first);
    EXPECT_EQ(ask(*inspection, &Inspection::get_Setting2), second);
    EXPECT_EQ(ask(*inspection, &Inspection::get_Setting3), third);
    EXPECT_EQ(ask(*inspection, &Inspection::get_Text).view(), text);
  };
  // Until they are set, the numbers read as -1 and not as 0.
  expectValues(-1, -1, -1, u"");
  ASSERT_EQ(inspection->put_Setting1(1), S_OK);
  ASSERT_EQ(inspection->put_Setting2(2), S_OK);
  // Five thousand million does not fit into 32 bits, so a narrowed value would be noticed.
  ASSERT_EQ(inspection->put_Setting3(5'000'000'000), S_OK);
  ASSERT_EQ(inspection->put_Text(BString(u"text")), S_OK);
  expectValues(1, 2, 5'000'000'000, u"text");
}

}  // namespace vorn
