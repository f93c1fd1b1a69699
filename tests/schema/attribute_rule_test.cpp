// Attribute rules by class id: their properties, and how they validate rows.
#include <gtest/gtest.h>

#include <vorn/selections.h>
#include <vorn/validation.h>

#include "framework/text/utf8.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Tests attribute rules that are created by class id, first on their own and then against rows of
// a table Roads. The constructor of RowRulesTest builds that table with one domain for each column
// besides ID and Kind. validate() puts a value into a new row, which it does not store, and hands
// the row to a rule that knows just the field's name. The outcome is S_OK, S_FALSE for an invalid
// value, or an error. The last test instead validates a stored row through the table.
TEST(AttributeRuleTest, ANewRuleHasDefaultProperties) {
  const auto rule = create<IAttributeRuleImpl>(CLSID_AttributeRule);
  ASSERT_TRUE(rule);
  for (const auto getter : {&IRule::get_Category, &IRule::get_ID}) {
    int32_t value = 0;
    EXPECT_EQ((rule.get()->*getter)(&value), S_OK);
    EXPECT_EQ(value, -1);
  }
  int32_t type = 0;
  EXPECT_EQ(rule->get_Type(&type), S_OK);
  EXPECT_EQ(type, 1);
  // Starts as false so that the true below proves that Validate() sets the flag even when it
  // refuses the missing row.
  VARIANT_BOOL valid = VARIANT_FALSE;
  EXPECT_EQ(rule->Validate(nullptr, nullptr, &valid), E_INVALIDARG);
  EXPECT_EQ(valid, VARIANT_TRUE);
  // The row is missing here too, but the missing output pointer takes precedence: E_POINTER, not
  // E_INVALIDARG.
  EXPECT_EQ(rule->Validate(nullptr, nullptr, nullptr), E_POINTER);
  EXPECT_EQ(query<IRule>(rule), query<IAttributeRule>(rule));
}

// A table of roads. Its domains are ranges, or hold a single code.
class RowRulesTest : public testing::Test {
 protected:
  RowRulesTest() {
    const struct {
      const char16_t* name;
      vornFieldType type;
      const char16_t* domain;
      Variant code, max;
    } columns[] = {
        {u"Lane", vornFieldTypeSmallInteger, u"Lanes", 1, 10},
        {u"Speed", vornFieldTypeInteger, u"Speeds", 5, 130},
        {u"Width", vornFieldTypeDouble, u"Widths", 0, 10},
        {u"Slope", vornFieldTypeSingle, u"Slopes", -0.5, 0.5},
        {u"Built", vornFieldTypeDate, u"Years", Variant::ofDate(40000), Variant::ofDate(50000)},
        {u"Class", vornFieldTypeInteger, u"Classes", 5},
        {u"Number", vornFieldTypeBigInteger, u"Numbers", int64_t{1} << 40},
        {u"Load", vornFieldTypeDouble, u"Loads", 7.5},
        {u"Factor", vornFieldTypeSingle, u"Factors", 1.5f},
        {u"Surface", vornFieldTypeString, u"Surfaces", u"asphalt"},
        {u"Opening", vornFieldTypeDate, u"Openings", Variant::ofDate(40000)},
    };
    // Neither of these two fields gets a domain; a later test relies on that for Kind.
    const auto fields =
        query<IFieldsEdit>(newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger)}));
    for (const auto& [name, type, domain, code, max] : columns) {
      const auto field = newField(name, type);
      // A column without a maximum gets a domain with a single code: Class allows just 5, while
      // Speed allows 5 to 130.
      const auto values = max.isNull() ? newCodes(domain, {code}, type) : newRange(domain, code, max, type);
      EXPECT_EQ(field->putref_Domain(values.get()), S_OK);
      EXPECT_EQ(fields->AddField(field.get()), S_OK);
    }
    // The fields have to be complete with their domains by now, because the table is created from
    // them.
    table = newTable(workspace, u"Roads", fields);
  }

  // Validates a row with this value in the field. Returns the rule's message, which is empty for a valid row.
  using Outcome = std::pair<HRESULT, std::string>;
  Outcome validate(const char16_t* field, const Variant& value, int32_t kind = 0) {
    const auto row = createRow(table);
    setValue(row, indexOf(table, u"Kind"), kind);
    const int32_t index = indexOf(table, field);
    // A name that the table lacks gives a negative index. The value is then skipped, but the rule
    // still gets the name, so its answer to an unknown field can be tested.
    if (index >= 0) setValue(row, index, value);
    const auto rule = create<IAttributeRuleImpl>(CLSID_AttributeRule);
    EXPECT_EQ(rule->put_FieldName(BString(field)), S_OK);
    BString message;
    VARIANT_BOOL valid = VARIANT_FALSE;
    const HRESULT result = rule->Validate(row.get(), message.out(), &valid);
    // The flag is false exactly when the result is S_FALSE. So it has to be true after an error as
    // well, and as it starts as false, Validate() must write it.
    EXPECT_EQ(valid == VARIANT_FALSE, result == S_FALSE);
    return {result, toUtf8(message.view())};
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  // Not const like the members above: the constructor assigns it after the columns are ready, and
  // a test replaces it with the table of another workspace.
  Ref<ITable> table;
};

TEST_F(RowRulesTest, MessagesNameTheValueAndTheDomain) {
  // The good values of the ranges lie on a limit, such as 10 for 1 to 10, so limits count as
  // valid. Floating-point numbers are padded until the part before the point has four characters:
  // 10.25 gets two spaces and 0.75 three, while integers get none. 2199023255552 is 2 to the power
  // of 41 and needs more than 32 bits. The %1 has to appear in the message unchanged. A date that
  // misses its coded domain is invalid, yet its message is empty.
  const struct {
    const char16_t* field;
    Variant good, bad;
    const char* message;
  } cases[] = {
      {u"Lane", int16_t{10}, int16_t{15},
       "Field Lane attribute value 15 is not within range of 1 and 10 of range domain Lanes."},
      {u"Speed", 5, -4, "Field Speed attribute value -4 is not within range of 5 and 130 of range domain Speeds."},
      {u"Width", 0.0, 10.25,
       "Field Width attribute value   10.25 is not within range of    0 and   10 of range domain Widths."},
      {u"Slope", 0.5f, 0.75f,
       "Field Slope attribute value    0.75 is not within range of   -0.5 and    0.5 of range domain Slopes."},
      {u"Built", Variant::ofDate(50000), Variant::ofDate(50001), "Field Built date value not within range."},
      {u"Class", 5, 7, "Field Class attribute value 7 is not member of coded value domain Classes."},
      {u"Number", int64_t{1} << 40, int64_t{1} << 41,
       "Field Number attribute value 2199023255552 is not member of coded value domain Numbers."},
      {u"Load", 7.5, 2.5, "Field Load attribute value    2.5 is not member of coded value domain Loads."},
      {u"Factor", 1.5f, 100.0f, "Field Factor attribute value  100 is not member of coded value domain Factors."},
      {u"Surface", u"asphalt", u"100 %1 mud",
       "Field Surface attribute value 100 %1 mud is not member of coded value domain Surfaces."},
      {u"Opening", Variant::ofDate(40000), Variant::ofDate(40001), ""},
  };
  for (const auto& [field, good, bad, message] : cases) {
    EXPECT_EQ(validate(field, good), Outcome(S_OK, "")) << message;
    // Null is valid for each of these domains, whether a range or a code.
    EXPECT_EQ(validate(field, Variant::null()), Outcome(S_OK, "")) << message;
    EXPECT_EQ(validate(field, bad), Outcome(S_FALSE, message)) << message;
  }
}

TEST_F(RowRulesTest, FollowTheSubtypeOfTheRow) {
  const auto subtypes = query<IClassSubtypes>(table);
  ASSERT_EQ(subtypes->put_SubtypeFieldName(BString(u"Kind")), S_OK);
  ASSERT_EQ(subtypes->AddSubtype(1, BString(u"Street")), S_OK);
  ASSERT_EQ(subtypes->AddSubtype(2, BString(u"Motorway")), S_OK);
  Ref<IDomain> lanes;
  ASSERT_EQ(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Lanes"), lanes.out()), S_OK);
  // Streets now check Speed against Lanes, 1 to 10, while motorways keep the field's own domain, 5
  // to 130. Hence 50 is valid for code 2 and invalid for code 1.
  ASSERT_EQ(subtypes->putref_Domain(1, BString(u"Speed"), lanes.get()), S_OK) << lastError();
  EXPECT_EQ(validate(u"Speed", 50, 2).first, S_OK);
  EXPECT_EQ(validate(u"Speed", 50, 1).second,
            "Field Speed attribute value 50 is not within range of 1 and 10 of range domain Lanes.");
  // A field without a domain is an error for the rule and not a valid value.
  EXPECT_EQ(validate(u"Kind", 1, 1).first, error::DefaultDomainNotFound) << "the field has no domain";
  EXPECT_EQ(validate(u"Length", 1, 1).first, E_FAIL) << "there is no such field";
}

TEST_F(RowRulesTest, AFailureNamesTheDomainThatDoesNotSuitItsField) {
  Ref<IDomain> lanes, surfaces;
  const auto domains = query<IWorkspaceDomains>(workspace);
  ASSERT_EQ(domains->get_DomainByName(BString(u"Lanes"), lanes.out()), S_OK);
  ASSERT_EQ(domains->get_DomainByName(BString(u"Surfaces"), surfaces.out()), S_OK);
  const auto subtypes = query<IClassSubtypes>(table);
  // The interface refuses a domain of small integers for a text field, so the mismatch has to be
  // written into the database by SQL further down.
  EXPECT_EQ(subtypes->putref_Domain(0, BString(u"Surface"), lanes.get()), error::InvalidFieldType);
  // Assigning a fitting domain leaves an entry for Surface in vorn_AttributeRules, which the
  // UPDATE then changes.
  ASSERT_EQ(subtypes->putref_Domain(0, BString(u"Surface"), surfaces.get()), S_OK) << lastError();
  runAsOtherTool(folder.file(), "UPDATE vorn_AttributeRules SET DomainName = 'Lanes' WHERE FieldName = 'Surface'");
  // Opened after the UPDATE, and used from here on in place of the fixture's workspace, which was
  // opened before it.
  const auto another = openWorkspace(folder.file());
  table = openTable(another, u"Roads");
  const auto row = createRow(table);
  // The text is the one code that Surfaces allows, so the failure below comes from the domain and
  // not from the value.
  setValue(row, indexOf(table, u"Surface"), u"asphalt");
  ASSERT_EQ(row->Store(), S_OK);
  Ref<ISelectionSet> invalid;
  // A domain that does not suit its field makes the whole validation fail; the row is not simply
  // reported as invalid.
  EXPECT_EQ(query<IValidation>(table)->Validate(nullptr, nullptr, invalid.out()), E_FAIL);
  EXPECT_NE(lastError().find("The domain Lanes cannot check the values of the field Surface."), std::string::npos);
}

}  // namespace
}  // namespace vorn
