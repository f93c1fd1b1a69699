// The stream, XML and JSON formats of ownership-based access settings.
#include <gtest/gtest.h>

#include <vorn/access_control.h>
#include <vorn/class_ids.h>

#include "platform/answer.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// The second argument of Init is the right to delete and the third the right to update, as the
// tests read them back. Update stays off, so with others set the two differ and a format that
// swaps them is noticed.
Ref<IOwnershipBasedAccessControlImpl> newControl(VARIANT_BOOL enabled, VARIANT_BOOL others) {
  const auto control = create<IOwnershipBasedAccessControlImpl>(CLSID_OwnershipBasedAccessControl);
  EXPECT_EQ(control->Init(enabled, others, VARIANT_FALSE), S_OK);
  EXPECT_EQ(control->put_AllowOthersToQuery(VARIANT_TRUE), S_OK);
  return control;
}

TEST(OwnershipBasedAccessControlTest, SettingsRoundTripThroughStreamsAndXml) {
  const auto control = newControl(VARIANT_TRUE, VARIANT_TRUE);
  // A change of this length also affects the truncated stream below, which is cut to 5 of the 8
  // bytes.
  EXPECT_EQ(bytesLeft(saved(control.get()).get()), 8u);
  for (const auto& copy : {throughStream(control.get()), throughXml(control.get())}) {
    const auto read = query<IOwnershipBasedAccessControl>(copy);
    ASSERT_TRUE(read);
    EXPECT_EQ(ask(*read, &IOwnershipBasedAccessControl::get_Enabled), VARIANT_TRUE);
    EXPECT_EQ(ask(*read, &IOwnershipBasedAccessControl::get_AllowOthersToDelete), VARIANT_TRUE);
    EXPECT_EQ(ask(*read, &IOwnershipBasedAccessControl::get_AllowOthersToUpdate), VARIANT_FALSE);
  }
  // A disabled control writes none of the rights, even though deleting was allowed here.
  EXPECT_EQ(savedXml(newControl(VARIANT_FALSE, VARIANT_TRUE).get()).find("AllowOthers"), std::string::npos);
  EXPECT_EQ(savedXml(control.get(), 5).find("schemas/current"), std::string::npos)
      << "an older document uses its own namespace for the type";

  // A truncated stream does not leave a mix of old and new settings.
  const auto stream = saved(control.get());
  ASSERT_EQ(stream->SetSize(5), S_OK);
  // A negative HRESULT means failure. The load has still changed the object: Enabled was
  // VARIANT_TRUE before and reads VARIANT_FALSE afterwards, so a caller cannot count on keeping
  // the earlier settings.
  EXPECT_LT(query<IPersistStream>(control)->Load(stream.get()), 0);
  const auto damaged = query<IOwnershipBasedAccessControl>(control);
  EXPECT_EQ(ask(*damaged, &IOwnershipBasedAccessControl::get_AllowOthersToDelete), VARIANT_TRUE);
  EXPECT_EQ(ask(*damaged, &IOwnershipBasedAccessControl::get_Enabled), VARIANT_FALSE);
}

TEST(OwnershipBasedAccessControlTest, JsonHasTheQuerySettingOnlyForFeatures) {
  // The suffix is appended to the member name, and ForFeatures also adds the right to query. A
  // disabled control still writes its member, with null as the value, where the XML above just
  // leaves the rights out.
  const struct {
    VARIANT_BOOL enabled;
    const char16_t *suffix, *json;
  } cases[] = {
      {VARIANT_TRUE, u"",
       u"{\"ownershipBasedAccessControl\":{\"allowOthersToDelete\":true,\"allowOthersToUpdate\":false}}"},
      {VARIANT_TRUE, u"ForFeatures",
       u"{\"ownershipBasedAccessControlForFeatures\":{\"allowOthersToDelete\":true,\"allowOthersToUpdate\":false,"
       u"\"allowOthersToQuery\":true}}"},
      {VARIANT_FALSE, u"ForFeatures", u"{\"ownershipBasedAccessControlForFeatures\":null}"},
  };
  for (const auto& [enabled, suffix, expected] : cases) {
    // ToJSON adds its member to the object it is given, so each case needs a new one for the text
    // to match exactly.
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    EXPECT_EQ(newControl(enabled, VARIANT_TRUE)->ToJSON(BString(suffix), json.get()), S_OK);
    EXPECT_EQ(ask(*json, &IJSONObject::ToText).view(), expected);
  }
}

}  // namespace
}  // namespace vorn
