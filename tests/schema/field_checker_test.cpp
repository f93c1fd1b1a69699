// The field checker by class id: which names it rejects, and how it fixes them.
#include <gtest/gtest.h>

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/field_checker.h>
#include <vorn/schema.h>
#include <vorn/sql_dictionary.h>

#include "schema/foreign_workspace.h"
#include "schema/samples.h"
#include "storage/workspaces.h"
#include "support/enumerated.h"

namespace vorn {
namespace {

using stored::namesOf;
using Names = std::vector<std::u16string>;

// The fields get a name and nothing else, so tests built on this helper say nothing about types.
// EXPECT rather than ASSERT is needed because an ASSERT cannot be used in a function that returns
// a value. A failed call is reported, and the helper goes on.
Ref<IFields> fieldsOf(const Names& names) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& name : names) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    EXPECT_EQ(field->put_Name(BString(name)), S_OK);
    EXPECT_EQ(fields->AddField(field.get()), S_OK);
  }
  return fields;
}

// Field index and finding, in order.
using Findings = std::vector<std::pair<int32_t, int32_t>>;
Findings findingsOf(const Ref<IEnumFieldError>& errors) {
  Findings findings;
  for (const auto& each : itemsOf(errors)) {
    // The index starts at -1, which is no valid field, so a getter that succeeds without writing
    // shows up as a wrong finding instead of passing as field 0.
    int32_t index = -1;
    vornFieldNameErrorType error{};
    EXPECT_EQ(each->get_FieldIndex(&index), S_OK);
    EXPECT_EQ(each->get_FieldError(&error), S_OK);
    findings.emplace_back(index, error);
  }
  return findings;
}

struct Checked {
  Names names;
  Findings findings;
};
// Runs Validate and checks what must hold for any input, so each test that goes through here
// covers it too: the call succeeds, the given fields keep their names because the fixes go into a
// separate collection, and FindField on that collection knows the new names.
Checked validate(const Ref<IFieldChecker>& checker, const Names& names) {
  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  const auto fields = fieldsOf(names);
  EXPECT_EQ(checker->Validate(fields.get(), errors.out(), fixed.out()), S_OK);
  EXPECT_EQ(namesOf(fields), names) << "the caller's fields changed";
  const Names fixedNames = namesOf(fixed);
  // FindField yields one index for a name, so getting i back for each non-empty name also proves
  // that no two fixed names are the same to it. An empty name cannot be found: the call still
  // returns S_OK, but the index is -1.
  for (int32_t i = 0, index = -1; i < std::ssize(fixedNames); ++i) {
    EXPECT_EQ(fixed->FindField(BString(fixedNames[i]), &index), S_OK);
    EXPECT_EQ(index, fixedNames[i].empty() ? -1 : i) << "FindField must find the new name";
  }
  return {fixedNames, findingsOf(errors)};
}

TEST(FieldCheckerTest, FixesInvalidFieldNames) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_TRUE(checker);
  // Each invalid character becomes one underscore, and a name that may not start as it does gets
  // an F in front: a lone low surrogate before z gives _z, then F_z. A surrogate pair counts as
  // one character, so the emoji leaves a single underscore. Quotes are removed and reported as
  // delimited even if the bare name is also reserved, as with "Select", which still gets its
  // underscore. An empty name is reported but stays empty.
  const struct {
    std::u16string name, fixed;
    vornFieldNameErrorType finding;
  } cases[] = {
      {u"Größe_2", u"Größe_2", vornFieldNameOK},
      {u"नमस्ते", u"नमस्ते", vornFieldNameOK},
      {u"Select", u"Select_", vornFieldNameReservedWord},
      {u"1abc", u"F1abc", vornFieldNameInvalidCharacter},
      {u"_a", u"F_a", vornFieldNameInvalidCharacter},
      {u"a b;c", u"a_b_c", vornFieldNameInvalidCharacter},
      {u"   ", u"F", vornFieldNameInvalidCharacter},
      {u"a\U0001F600b", u"a_b", vornFieldNameInvalidCharacter},
      {u"a\xD83D", u"a_", vornFieldNameInvalidCharacter},
      {u"\xDE00z", u"F_z", vornFieldNameInvalidCharacter},
      {u"\"Road\"", u"Road", vornFieldNameDelimited},
      {u"\"Select\"", u"Select_", vornFieldNameDelimited},
      {u"\"\"", u"F", vornFieldNameDelimited},
      {u"", u"", vornFieldNameInvalidLength},
  };
  for (const auto& [name, fixed, finding] : cases) {
    const auto [names, findings] = validate(checker, {name});
    EXPECT_EQ(names, Names{fixed}) << finding;
    // The test of finding as a condition relies on vornFieldNameOK being zero: a valid name must
    // give no finding at all, not one that says OK. The size is printed because some of the names
    // are unpaired surrogates or blanks that would be hard to read in the output.
    EXPECT_EQ(findings, finding ? Findings({{0, finding}}) : Findings()) << BString(name).view().size();
  }
}

TEST(FieldCheckerTest, MakesNamesUnique) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  // Names are compared without regard to case, and the first one keeps its spelling. A number
  // counts only after an underscore: NAME_1 gets a 2 appended, which gives NAME_12, and Name_9
  // gets _10, while Name9 simply gets _1. The long run of nines does not fit a 64-bit integer, so
  // it must be treated as plain text and gets _1 instead of an overflowed number.
  const struct {
    Names given, fixed;
  } cases[] = {
      {{u"A", u"a"}, {u"A", u"a_1"}},
      {{u"Name_1", u"NAME_1"}, {u"Name_1", u"NAME_12"}},
      {{u"Name_9", u"Name_9"}, {u"Name_9", u"Name_9_10"}},
      {{u"Name9", u"Name9"}, {u"Name9", u"Name9_1"}},
      {{u"Name_", u"Name_"}, {u"Name_", u"Name_1"}},
      {{u"N_99999999999999999999999", u"N_99999999999999999999999"},
       {u"N_99999999999999999999999", u"N_99999999999999999999999_1"}},
  };
  for (const auto& [given, fixed] : cases) {
    const auto [names, findings] = validate(checker, given);
    EXPECT_EQ(names, fixed);
    EXPECT_EQ(findings, Findings({{1, vornFieldNameDuplicate}}));
  }
  // The second A takes A_1, which is the name the third field came with, so the third has to move
  // on to A_12. Fixed names must therefore be compared with the names already handed out, while
  // findings are judged by the names as given.
  const auto moved = validate(checker, {u"A", u"A", u"A_1"});
  EXPECT_EQ(moved.names, Names({u"A", u"A_1", u"A_12"}));
  EXPECT_EQ(moved.findings, Findings({{1, vornFieldNameDuplicate}})) << "the third name was valid as given";

  // With 500 equal names the search for a free one has to go far beyond the first suffix. Sorting
  // puts equal names side by side, so adjacent_find reaches the end only if there are none.
  auto many = validate(checker, Names(500, u"Name")).names;
  std::ranges::sort(many);
  EXPECT_EQ(std::ranges::adjacent_find(many), many.end());
}

// ValidateField compares the chosen field with the others on both sides. Road at index 0 is a
// duplicate because of ROAD at index 2, although Validate would let the first of the two keep its
// name. The other fields come back as given.
TEST(FieldCheckerTest, ChecksOneFieldAmongAllOthers) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  const auto fields = fieldsOf({u"Road", u"Width", u"ROAD", u"to"});
  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  ASSERT_EQ(checker->ValidateField(0, fields.get(), errors.out(), fixed.out()), S_OK);
  EXPECT_EQ(namesOf(fixed), Names({u"Road_1", u"Width", u"ROAD", u"to"}));
  EXPECT_EQ(findingsOf(errors), Findings({{0, vornFieldNameDuplicate}}));
  ASSERT_EQ(checker->ValidateField(1, fields.get(), errors.out(), fixed.out()), S_OK);
  // errors still held the finding of the call before, so this shows that a field with nothing to
  // report yields a null enumerator, not an empty one.
  EXPECT_FALSE(errors);
  // Valid indexes run from 0 to 3 here, so -1 and 4 are the nearest values outside on either side.
  EXPECT_EQ(checker->ValidateField(-1, fields.get(), errors.out(), fixed.out()), E_INVALIDARG);
  EXPECT_EQ(checker->ValidateField(4, fields.get(), errors.out(), fixed.out()), E_INVALIDARG);

  // CheckName gives its verdict as an HRESULT and offers no fixed name. A name in use and a
  // keyword have codes of their own, while an empty name and a forbidden character share
  // InvalidFieldName.
  const auto check = [&](const char16_t* name) {
    return query<IFieldCheckerImpl>(checker)->CheckName(BString(name), 0, fields.get());
  };
  EXPECT_EQ(check(u"Road"), error::FieldExists);
  EXPECT_EQ(check(u"Lane"), S_OK);
  EXPECT_EQ(check(u"from"), error::FieldNameIsKeyword);
  EXPECT_EQ(check(u""), error::InvalidFieldName);
  EXPECT_EQ(check(u"a-b"), error::InvalidFieldName);
}

TEST(FieldCheckerTest, FixesTableNames) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  // Table names get a T where field names get an F. Blanks at the ends are dropped before the
  // keyword check, so " select " becomes select and then select_, but just the invalid character
  // is reported. The flags are compared as a whole, so an additional flag would fail the test.
  const struct {
    const char16_t *name, *fixed;
    uint32_t errors;
  } cases[] = {
      {u"Roads", u"Roads", 0},
      {u"select", u"select_", vornTableNameReservedWord},
      {u" ", u"T", vornTableNameInvalidCharacter},
      {u" select ", u"select_", vornTableNameInvalidCharacter},
      {u"2 roads", u"T2_roads", vornTableNameInvalidCharacter},
  };
  for (const auto& [name, fixed, errors] : cases) {
    BString actual;
    uint32_t found = 0;
    EXPECT_EQ(checker->ValidateTableName(BString(name), actual.out(), &found), S_OK);
    EXPECT_EQ(actual.str(), fixed);
    EXPECT_EQ(found, errors);
  }
}

// --- For a real workspace --------------------------------------------------------------------------------

// The checker reports every name that the workspace rejects, and the workspace accepts the fixed names.
class FieldCheckerKindsTest : public testing::TestWithParam<Guid> {};
INSTANTIATE_TEST_SUITE_P(Kinds, FieldCheckerKindsTest,
                         testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory));

TEST_P(FieldCheckerKindsTest, TheWorkspaceAcceptsFixedFieldNames) {
  const stored::Folder folder;
  const auto workspace = stored::newWorkspace(folder.file("kind"), GetParam());
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_EQ(checker->putref_ValidateWorkspace(workspace.get()), S_OK);
  // Each attempt uses a new table name, TA, TB and so on, so a table left by an earlier attempt
  // cannot make a later one fail. Ten lists with at most two attempts each end at TT, within the
  // alphabet.
  int32_t number = 0;
  const auto stores = [&](const Names& names) {
    Ref<ITable> table;
    const char16_t name[] = {u'T', static_cast<char16_t>(u'A' + number++), 0};
    return succeeded(query<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fieldsOf(names).get(), nullptr,
                                                                   nullptr, nullptr, table.out()));
  };
  // STRASSE and straße are equal under some case rules and different under others. The test does
  // not say which holds: it requires that the checker reports the pair if the workspace would
  // refuse it.
  for (const Names& names :
       {Names{u"Größe", u"b_1"}, Names{u"order", u"where"}, Names{u"Name", u"NAME", u"name"},
        Names{u"STRASSE", u"straße"}, Names{u"a b", u"c.d", u"e\"f", u"g'h", u"1"}, Names{u"\"a b\"", u"\"Group\""},
        Names{u"x\xD83D"}, Names{u"", u"y", u"F"}, Names{u" "}, Names{u"_1", u"1"}}) {
    const auto [fixedNames, findings] = validate(checker, names);
    // This is an implication: if the checker finds nothing, the workspace must accept the names as
    // given. With findings the given names are not tried, so the checker may be stricter than the
    // workspace but not more lenient. The fixed names must be accepted in both cases.
    EXPECT_TRUE(!findings.empty() || stores(names)) << number;
    EXPECT_TRUE(stores(fixedNames)) << number << " " << stored::lastError();
  }
}

TEST_P(FieldCheckerKindsTest, TheWorkspaceAcceptsFixedTableNames) {
  const stored::Folder folder;
  const auto workspace = stored::newWorkspace(folder.file("kind"), GetParam());
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_EQ(checker->putref_ValidateWorkspace(workspace.get()), S_OK);
  // Here the quotes go first and the blank inside becomes an underscore. Each forbidden character
  // is replaced on its own, so the dot and the blank in "2. plan" give two underscores.
  // VORN_Domains has no forbidden character, yet it is not left to the user and gets T_ in front.
  const struct {
    const char16_t *name, *fixed;
  } cases[] = {{u"Straßen", u"Straßen"},
               {u"group", u"group_"},
               {u"\"Main roads\"", u"Main_roads"},
               {u"a\"b", u"a_b"},
               {u"\"\"", u"T"},
               {u"2. plan; DROP", u"T2__plan__DROP"},
               {u"x\xD83D", u"x_"},
               {u"VORN_Domains", u"T_VORN_Domains"}};
  for (const auto& [name, fixed] : cases) {
    BString actual;
    uint32_t found = 0;
    EXPECT_EQ(checker->ValidateTableName(BString(name), actual.out(), &found), S_OK);
    EXPECT_EQ(actual.str(), fixed);
    // The left side of the comparison is a string object, so the contents are compared and not the
    // pointers. A table name is reported exactly if it was changed.
    EXPECT_EQ(found != 0, actual.str() != name);
    // Creating the table is the real proof that the workspace takes the fixed name.
    stored::newTable(workspace, actual.view().data(), fieldsOf({u"a"}));
  }
}

struct Column {
  const char16_t* name;
  vornFieldType type;
};
// Returns the names that fields get on their way from one workspace to another. Either workspace
// may be null, which stands for an unknown kind: one case below has no input workspace. A star
// after a name marks the OID field, so one list shows both the name and the type of the result.
Names moved(const Ref<IWorkspace>& from, const Ref<IWorkspace>& to, std::initializer_list<Column> columns) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  EXPECT_EQ(checker->putref_InputWorkspace(from.get()), S_OK);
  EXPECT_EQ(checker->putref_ValidateWorkspace(to.get()), S_OK);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& [name, type] : columns) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    EXPECT_EQ(field->put_Name(BString(name)), S_OK);
    EXPECT_EQ(field->put_IsNullable(VARIANT_TRUE), S_OK);
    // The call is made for the OID field alone; for other types the expression is S_OK and the
    // check passes by itself. Each field was made nullable just before, and the OID field must not
    // stay so.
    EXPECT_EQ(type == vornFieldTypeOID ? field->put_IsNullable(VARIANT_FALSE) : S_OK, S_OK);
    EXPECT_EQ(field->put_Type(type), S_OK);
    EXPECT_EQ(fields->AddField(field.get()), S_OK);
  }
  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  EXPECT_EQ(checker->Validate(fields.get(), errors.out(), fixed.out()), S_OK);
  Names names = namesOf(fixed);
  for (size_t i = 0; i < names.size(); ++i) {
    Ref<IField> field;
    vornFieldType type{};
    EXPECT_EQ(fixed->get_Field(static_cast<int32_t>(i), field.out()), S_OK);
    EXPECT_EQ(field->get_Type(&type), S_OK);
    if (type == vornFieldTypeOID) names[i] += u"*";
  }
  return names;
}

TEST(FieldCheckerTest, AppliesTheNamingConventionsOfTheWorkspaceKind) {
  const stored::Folder folder;
  const auto database = stored::newWorkspace(folder.file("database"));
  const auto files = stored::newWorkspace(folder.file("files"), CLSID_FolderWorkspaceFactory);
  constexpr auto id = vornFieldTypeOID;
  constexpr auto text = vornFieldTypeString;
  constexpr auto shape = vornFieldTypeGeometry;
  // A FID that comes from files is renamed to OBJECTID in a database, but an OID field that stays
  // within one kind keeps its name. If a text field already holds ObjectId, the OID field gives
  // way and becomes OBJECTID_1, even though it comes first.
  EXPECT_EQ(moved(files, database, {{u"FID", id}, {u"a", text}}), Names({u"OBJECTID*", u"a"}));
  EXPECT_EQ(moved({}, database, {{u"FID", id}, {u"ObjectId", text}}), Names({u"OBJECTID_1*", u"ObjectId"}));
  EXPECT_EQ(moved(database, database, {{u"Nr", id}}), Names({u"Nr*"}));
  EXPECT_EQ(moved(files, files, {{u"OID", id}}), Names({u"OID*"}));
  // Both fields were given as text, yet the first comes back with a star: a field named xn_row_id
  // is turned into the OID field, so its type changes along with its name.
  EXPECT_EQ(moved(database, database, {{u"xn_row_id", text}, {u"a", text}}), Names({u"OBJECTID*", u"a"}));
  // In files the geometry field must be called Shape, but case does not matter, so SHAPE is kept
  // below. Rowid and fid are taken there and get an underscore.
  EXPECT_EQ(moved(database, files, {{u"geom", shape}, {u"Rowid", text}, {u"fid", text}}),
            Names({u"Shape", u"Rowid_", u"fid_"}));
  EXPECT_EQ(moved(database, files, {{u"SHAPE", shape}, {u"_1", text}}), Names({u"SHAPE", u"F_1"}));
}

TEST(FieldCheckerTest, ShortensQualifiedNamesFromMapServers) {
  const auto server = make<ForeignWorkspace, IWorkspace>();
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_EQ(checker->putref_InputWorkspace(server.get()), S_OK);
  const auto customizer = query<IFieldCheckerCustomizer>(checker);
  ASSERT_EQ(customizer->put_UseCustomCharacters(VARIANT_TRUE), S_OK);  // otherwise the dots are replaced
  // In these rows the leading parts are cut through the first one that differs from field to
  // field. With x.own.t1.a and y.own.t1.b that is the first part, so own.t1 stays; with
  // db.own.t1.a and db.own.t2.b it is the table, so a and b are left. If that part repeats, as t1
  // does in the third row, or if the names differ in their number of parts, nothing is cut. A
  // single name has nothing to clash with and is shortened fully.
  const struct {
    Names given, shortened;
  } cases[] = {
      {{u"db.own.t1.a", u"db.own.t2.b"}, {u"a", u"b"}},
      {{u"own.t1.a", u"own.t1.b"}, {u"own.t1.a", u"own.t1.b"}},
      {{u"t1.a", u"t2.b", u"t1.b"}, {u"t1.a", u"t2.b", u"t1.b"}},
      {{u"t1.a", u"t2.b"}, {u"a", u"b"}},
      {{u"db.own.t1.a", u"db.own.t1.b"}, {u"db.own.t1.a", u"db.own.t1.b"}},
      {{u"x.own.t1.a", u"y.own.t1.b"}, {u"own.t1.a", u"own.t1.b"}},
      {{u"t1.a", u"b"}, {u"t1.a", u"b"}},
      {{u"t1.a", u"a.b.c.d.e"}, {u"t1.a", u"a.b.c.d.e"}},
      {{u"t1.a"}, {u"a"}},
      {{}, {}},
  };
  for (const auto& [given, shortened] : cases) EXPECT_EQ(validate(checker, given).names, shortened);
}

TEST(FieldCheckerTest, ShortensNamesAsTheWorkspaceRequires) {
  const auto database = make<ForeignWorkspace, IWorkspace>();
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_EQ(checker->putref_ValidateWorkspace(database.get()), S_OK);
  // This workspace cuts names to ten characters. Population fits exactly, and Population2020 is
  // cut to the same ten, so it needs a suffix. The suffix must fit as well: eight characters and
  // _1 give Populati_1.
  const Names given = {u"Population", u"Population2020", u"Population2021", u"Width"};
  const auto [names, findings] = validate(checker, given);
  EXPECT_EQ(names, Names({u"Population", u"Populati_1", u"Populati_2", u"Width"}));
  EXPECT_EQ(findings, Findings({{1, vornFieldNameDuplicate}, {2, vornFieldNameDuplicate}}));
  // A field gets one finding. Above, the clash after cutting hid the excess length, and the same
  // name on its own is reported for its length.
  EXPECT_EQ(validate(checker, {u"Population2020"}).findings, Findings({{0, vornFieldNameInvalidLength}}));

  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  Ref<IField> field;
  BString name;
  ASSERT_EQ(checker->ValidateField(1, fieldsOf(given).get(), errors.out(), fixed.out()), S_OK);
  ASSERT_EQ(fixed->get_Field(1, field.out()), S_OK);
  EXPECT_EQ(query<IFieldImpl>(field)->get_QueryName(name.out()), S_OK);
  // A new name must reach the query name too, with its qualifier kept, or queries would still ask
  // for the old column.
  EXPECT_EQ(name.str(), u"t.Populati_1");

  uint32_t found = 0;
  EXPECT_EQ(checker->ValidateTableName(BString(u"Municipalities"), name.out(), &found), S_OK);
  EXPECT_EQ(name.str(), u"Municipali");
  EXPECT_EQ(found, vornTableNameInvalidLength);
}

TEST(FieldCheckerTest, AFailingValidateNameRejectsTheName) {
  const auto database = make<ForeignWorkspace, IWorkspace>();
  // make returns the interface, so the cast back to the concrete class is needed to reach the
  // switch. It has to be set before the checker validates anything.
  static_cast<ForeignWorkspace&>(*database).failsValidation = true;
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_EQ(checker->putref_ValidateWorkspace(database.get()), S_OK);
  const auto [names, findings] = validate(checker, {u"Width", u"Width"});
  EXPECT_EQ(names, Names({u"Width", u"Width_1"})) << "a name is kept if there is no better one";
  // Both names were refused, but the second is reported as a duplicate, because that finding takes
  // the place of the first one.
  EXPECT_EQ(findings, Findings({{0, vornFieldNameInvalidLength}, {1, vornFieldNameDuplicate}}));

  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  ASSERT_EQ(checker->ValidateField(0, fieldsOf({u"Width"}).get(), errors.out(), fixed.out()), S_OK);
  EXPECT_EQ(findingsOf(errors), Findings({{0, vornFieldNameInvalidLength}}));

  BString name;
  uint32_t found = 0;
  EXPECT_EQ(checker->ValidateTableName(BString(u"Roads"), name.out(), &found), S_OK);
  EXPECT_EQ(name.str(), u"Roads");
  EXPECT_EQ(found, vornTableNameInvalidLength);
}

// --- Custom rules ------------------------------------------------------------------------------------------

TEST(FieldCheckerTest, UsesACustomDictionaryAndCustomCharacters) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  const auto dictionary = create<ISqlKeywordDictionary>(CLSID_SQLDictionary);
  // ClearAll removes the character rules along with the keywords: afterwards Select is free and
  // 1+1 passes, though the default rules refuse a digit at the start. The one keyword added
  // matches in any case, so ROAD gets an underscore.
  ASSERT_EQ(dictionary->ClearAll(), S_OK);
  ASSERT_EQ(dictionary->AddKeyword(BString(u"road")), S_OK);
  ASSERT_EQ(checker->putref_RuleSource(dictionary.get()), S_OK);
  EXPECT_EQ(validate(checker, {u"Select", u"ROAD", u"1+1"}).names, Names({u"Select", u"ROAD_", u"1+1"}));
  const auto characters = query<IFieldCheckerCustomizer>(checker);
  EXPECT_EQ(characters->put_CustomInvalidCharacters(u"+"), S_OK);
  EXPECT_EQ(characters->put_CustomInvalidStartingCharacters(u"x"), S_OK);
  EXPECT_EQ(characters->put_UseCustomCharacters(1), S_OK);
  // Once switched on, the custom sets replace the other character rules instead of adding to them.
  // x may not start a name and gets an F, while the digit in 1+1 may, so just the plus sign is
  // replaced.
  EXPECT_EQ(validate(checker, {u"x", u"1+1"}).names, Names({u"Fx", u"1_1"}));
}

}  // namespace
}  // namespace vorn
