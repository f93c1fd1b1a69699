// Subtype codes of rows, and the default values and domains that depend on them.
#include "rows/recording_table.h"

namespace vorn {
namespace {

using namespace stored;

// Tests how the subtype code of a row decides which defaults it gets and which domain its values
// are checked against. The table starts without subtypes; addSubtypes() makes Kind the subtype
// field and gives the codes 1 and 2 different defaults. Tests then change the code, either through
// IRowSubtypes or by writing Kind directly, and compare values, results and messages. Since
// messages() clears what it returns, its place between the calls matters.
class RowSubtypesTest : public RecordedStreetsTest {
 protected:
  enum : int32_t { kStreet = 1, kPath = 2 };

  void addSubtypes() {
    const auto subtypes = query<IClassSubtypes>(table);
    // The lane counts are int16_t because Lanes is a small integer field.
    const Variant lanes(int16_t{2}), registered(u"yes"), none(int16_t{0});
    EXPECT_EQ(subtypes->put_SubtypeFieldName(BString(u"Kind")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(kStreet, BString(u"Street")), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(kPath, BString(u"Path")), S_OK) << lastError();
    EXPECT_EQ(subtypes->put_DefaultValue(kStreet, BString(u"Lanes"), &lanes), S_OK) << lastError();
    // Registered is not editable and has a default for streets alone, which lets a test tell
    // writing by default from writing by subtype.
    EXPECT_EQ(subtypes->put_DefaultValue(kStreet, BString(u"Registered"), &registered), S_OK) << lastError();
    EXPECT_EQ(subtypes->put_DefaultValue(kPath, BString(u"Lanes"), &none), S_OK) << lastError();
  }
  static int32_t codeOf(const Ref<IRow>& row, HRESULT expected = S_OK) {
    // 7 is none of the codes that the tests expect (1, 2, 0 and -1), so a getter that leaves its
    // output alone is noticed.
    int32_t code = 7;
    EXPECT_EQ(query<IRowSubtypes>(row)->get_SubtypeCode(&code), expected);
    return code;
  }
};

TEST_F(RowSubtypesTest, DefaultsDependOnTheSubtype) {
  addSubtypes();
  const auto row = newRow();
  const auto subtypes = query<IRowSubtypes>(row);
  put(row, kName, u"Quay");
  // Both passes use the same row, so the second must replace the 2 lanes of a street with the 0 of
  // a path. Name has no default in either subtype.
  for (const auto& [code, lanes] : {std::pair{kStreet, 2}, {kPath, 0}}) {
    EXPECT_EQ(subtypes->put_SubtypeCode(code), S_OK) << lastError();
    EXPECT_EQ(subtypes->InitDefaultValues(), S_OK) << lastError();
    EXPECT_EQ(codeOf(row), code);
    EXPECT_EQ(valueOf(row, kLanes).iVal, lanes);
    EXPECT_EQ(nameOf(row), u"Quay") << "a field without a default keeps its value";
  }
  // The value dates from the first pass: a path has no default for this field, so the second pass
  // leaves it.
  EXPECT_EQ(text(valueOf(row, kRegistered)), u"yes") << "defaults are also written to read-only fields";
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  // The row is the first one stored in this table, hence object id 1. Reading it again shows that
  // the code reached the table.
  EXPECT_EQ(codeOf(read(1)), kPath);
}

TEST_F(RowSubtypesTest, ReportsNullAndUnknownCodes) {
  const auto plain = newRow();
  // Without a subtype field the code reads as 0 with S_FALSE. Writing 0 back is accepted, while
  // another code is refused.
  EXPECT_EQ(codeOf(plain, S_FALSE), 0);
  EXPECT_EQ(query<IRowSubtypes>(plain)->put_SubtypeCode(0), S_OK);
  EXPECT_EQ(query<IRowSubtypes>(plain)->put_SubtypeCode(kStreet), E_FAIL);

  addSubtypes();
  const auto row = newStoredRow();
  const auto subtypes = query<IRowSubtypes>(row);
  put(row, kKind, Variant::null());
  // Once the class has subtypes, a null code is an error, and the output becomes -1 instead of 0.
  EXPECT_EQ(codeOf(row, error::SubtypeCodeNull), -1);
  EXPECT_EQ(messages(), Messages{"The value of the subtype code is NULL. [ (class name: Streets, oid: " +
                                 std::to_string(oidOf(row)) + ")]"});
  EXPECT_EQ(subtypes->InitDefaultValues(), S_FALSE);
  EXPECT_EQ(messages(), Messages{}) << "S_FALSE leaves no error information";
  // The 2 lanes were put there by newStoredRow(); no defaults are applied while the code is null.
  EXPECT_EQ(valueOf(row, kLanes).iVal, 2);
  EXPECT_EQ(subtypes->put_SubtypeCode(9), E_FAIL);
  EXPECT_EQ(messages(), Messages{"General function failure [The class has no such subtype.]"});
}

TEST_F(RowSubtypesTest, UtilityNetworkRowsGetFieldDefaultsWithoutASubtype) {
  addSubtypes();
  const auto row = recordedRow(newStoredRow());
  const Variant unnamed(u"Unnamed");
  // This default belongs to the field itself, not to a subtype, so it can be applied when the row
  // has no code.
  ASSERT_EQ(query<IFieldEdit>(fieldOf(table, u"Name"))->put_DefaultValue(&unnamed), S_OK);
  put(row, kKind, Variant::null());
  EXPECT_EQ(query<IRowSubtypes>(row)->InitDefaultValues(), S_FALSE);
  EXPECT_EQ(nameOf(row), u"Harbour Road");
  // The same row, still with a null code, is asked again with the flag set. Now the field's
  // default applies and replaces the stored name.
  recorder->isOfUtilityNetwork = true;
  EXPECT_EQ(query<IRowSubtypes>(row)->InitDefaultValues(), S_OK);
  EXPECT_EQ(nameOf(row), u"Unnamed");
  EXPECT_EQ(messages(), Messages{});
}

TEST_F(RowSubtypesTest, ValidatesAgainstTheDomainsOfTheSubtype) {
  addSubtypes();
  const auto domain = newRange(u"LaneCounts", int16_t{1}, int16_t{4}, vornFieldTypeSmallInteger);
  addDomain(workspace, domain);
  // The range from 1 to 4 is tied to streets; paths get no domain for Lanes.
  ASSERT_EQ(query<IClassSubtypes>(table)->putref_Domain(kStreet, BString(u"Lanes"), domain.get()), S_OK);

  // 9 lanes exceed the maximum of 4 for a street, but the same 9 passes for a path. An empty
  // message marks a valid case and also decides the expected flag, count and index below.
  const struct {
    int32_t kind;
    int16_t lanes;
    std::u16string message;
  } cases[] = {
      {kStreet, 2, u""},
      {kStreet, 9, u"Field Lanes attribute value 9 is not within range of 1 and 4 of range domain LaneCounts."},
      {kPath, 9, u""}};
  // One row serves all cases, so each validation has to go by the row's current values and code.
  const auto row = newStoredRow();
  const auto validation = query<IValidate>(row);
  for (const auto& each : cases) {
    put(row, kKind, each.kind);
    put(row, kLanes, each.lanes);
    BString message;
    VARIANT_BOOL valid = VARIANT_FALSE;
    EXPECT_EQ(validation->ValidateWithMessage(message.out(), &valid), S_OK) << lastError();
    EXPECT_EQ(valid != VARIANT_FALSE, each.message.empty());
    EXPECT_EQ(message.str(), each.message);
    Ref<IFields> invalid;
    // Both start at -1, which is no valid count, so an untouched count is noticed.
    int32_t count = -1, index = -1;
    EXPECT_EQ(validation->Validate(invalid.out()), S_OK) << lastError();
    EXPECT_EQ(invalid->get_FieldCount(&count), S_OK);
    EXPECT_EQ(count, each.message.empty() ? 0 : 1);
    EXPECT_EQ(invalid->FindField(BString(u"Lanes"), &index), S_OK);
    // The index is a position in the list of invalid fields, not in the table: Lanes is its single
    // entry and therefore at 0, or absent and reported as -1 with S_OK.
    EXPECT_EQ(index, each.message.empty() ? -1 : 0);
  }
}

TEST_F(RowSubtypesTest, ValidationFailsWithoutAValidator) {
  Ref<IFields> invalid;
  // The row is created from its class id alone and never set up with a table, so there is nothing
  // that could validate it.
  EXPECT_EQ(create<IValidate>(CLSID_Row)->Validate(invalid.out()), error::ValidationNeedsSql);
  EXPECT_EQ(messages(), Messages{"Validation not supported on non-SQL datasets. [The table lacks IValidationImpl.]"});
}

}  // namespace
}  // namespace vorn
