// What a row's subtype brings: default values, and codes that its class knows.
#include "rows/streets.h"

namespace vorn {
namespace {

using namespace stored;

class RowSubtypesTest : public StreetsTest {
 protected:
  enum : int32_t { kStreet = 1, kPath = 2 };

  void addSubtypes() {
    const auto subtypes = query<IClassSubtypes>(table);
    const Variant lanes(int16_t{2}), registered(u"yes"), none(int16_t{0});
    EXPECT_EQ(subtypes->put_SubtypeFieldName(BString(u"Kind")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(kStreet, BString(u"Street")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(kPath, BString(u"Path")), S_OK) << lastError();
    EXPECT_EQ(subtypes->put_DefaultValue(kStreet, BString(u"Lanes"), &lanes), S_OK) << lastError();
    EXPECT_EQ(subtypes->put_DefaultValue(kStreet, BString(u"Registered"), &registered), S_OK) << lastError();
    EXPECT_EQ(subtypes->put_DefaultValue(kPath, BString(u"Lanes"), &none), S_OK) << lastError();
  }
  static int32_t codeOf(const Ref<IRow>& row, HRESULT expected = S_OK) {
    int32_t code = 7;
    EXPECT_EQ(query<IRowSubtypes>(row)->get_SubtypeCode(&code), expected);
    return code;
  }
};

TEST_F(RowSubtypesTest, AnotherSubtypeBringsOtherDefaults) {
  addSubtypes();
  const auto row = newRow();
  const auto subtypes = query<IRowSubtypes>(row);
  put(row, kName, u"Quay");
  for (const auto& [code, lanes] : {std::pair{kStreet, 2}, {kPath, 0}}) {
    EXPECT_EQ(subtypes->put_SubtypeCode(code), S_OK) << lastError();
    EXPECT_EQ(subtypes->InitDefaultValues(), S_OK) << lastError();
    EXPECT_EQ(codeOf(row), code);
    EXPECT_EQ(valueOf(row, kLanes).iVal, lanes);
    EXPECT_EQ(nameOf(row), u"Quay") << "a field without a default keeps its value";
  }
  EXPECT_EQ(text(valueOf(row, kRegistered)), u"yes") << "defaults reach fields that nobody may edit";
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(codeOf(read(1)), kPath);
}

TEST_F(RowSubtypesTest, CodesThatAreNoneAreTold) {
  const auto plain = newRow();
  EXPECT_EQ(codeOf(plain, S_FALSE), 0);
  EXPECT_EQ(query<IRowSubtypes>(plain)->put_SubtypeCode(0), S_OK);
  EXPECT_EQ(query<IRowSubtypes>(plain)->put_SubtypeCode(kStreet), E_FAIL);

  addSubtypes();
  const auto row = newStoredRow();
  const auto subtypes = query<IRowSubtypes>(row);
  put(row, kKind, Variant::null());
  EXPECT_EQ(codeOf(row, error::SubtypeCodeNull), -1);
  EXPECT_EQ(messages(), Messages{"The value of the subtype code is NULL. [ (class name: Streets, oid: " +
                                 std::to_string(oidOf(row)) + ")]"});
  EXPECT_EQ(subtypes->InitDefaultValues(), S_FALSE);
  EXPECT_EQ(messages(), Messages{}) << "that is no failure";
  EXPECT_EQ(valueOf(row, kLanes).vt, VT_EMPTY);
  EXPECT_EQ(subtypes->put_SubtypeCode(9), E_FAIL);
  EXPECT_EQ(messages(), Messages{"General function failure [The class has no such subtype.]"});
}

}  // namespace
}  // namespace vorn
