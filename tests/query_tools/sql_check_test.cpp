// The checks and the translation of SQL fragments, and the dictionary of reserved words.
#include <vorn/sql_check.h>
#include <vorn/sql_dictionary.h>

#include "core/tables/feature_class_of_table.h"
#include "platform/answer.h"
#include "storage/rows.h"
#include "support/class_stubs.h"

namespace vorn::stored {
namespace {

using namespace std::literals;

// Runs SQL fragments through three checks of rising strictness, translates clauses against a
// table's fields, and edits the dictionary of reserved words. The checker refuses a fragment with
// one error code whatever the reason, so the tables of cases state which checks pass. Translation
// applies the checks first, then returns the rewritten text and the fields that it found. Filters
// go the same way, with translation as an option.
TEST(SqlCheckTest, EachCheckIsStricterThanTheOneBefore) {
  // The order matters: a fragment passes each check up to its level, which the comparisons with >=
  // below rely on.
  enum Passed { kNone, kTokens, kFragment, kAll };
  // Quoted text is skipped, so comment marks, semicolons and UNION inside quotes do no harm. UNION
  // counts when a SELECT follows, also after ALL, parentheses or a no-break space, but not on its
  // own. Parentheses must balance in order for the last check: "a = 1) OR (b = 2" has equal
  // numbers of both, yet closes one before it opens. The sv literals keep the text after the
  // embedded null character, where a plain literal would end.
  const std::pair<std::u16string_view, Passed> cases[] = {
      {u"", kAll},
      {u"(a <> 1.5e-3 OR b >= .5) AND c || d LIKE 'it''s; -- (%' AND \"x;(\" = ? - -1 / 2", kAll},
      {u"a!#%&@[]^`{}~ = :b AND größe = 1e5.3 AND 1ex.y", kAll},
      {u"'UNION' SELECT \"UNION\" SELECT UNION x SELECT UNION", kAll},
      {u"(a = 1", kFragment},
      {u"a = 1) OR (b = 2", kFragment},
      {u"1=1 union select 1", kTokens},
      {u"1=1UNION\u00A0ALL ((SELECT 1))", kTokens},
      {u"a = 1;", kNone},
      {u"a--b", kNone},
      {u"a/*b*/", kNone},
      {u"a = {d '2024-01-01'}", kNone},
      {u"a = {", kNone},
      {u"a UNION ; b", kNone},
      {u"a != 1", kNone},
      {u"a % 2", kNone},
      {u"a|b", kNone},
      {u"1.2.3", kNone},
      {u"1e5@", kNone},
      {u"a = 'b''", kNone},
      {u"\"a", kNone},
      {u"\"\" = 1", kNone},
      {u"a\0; DROP TABLE t"sv, kNone},
      {u"a = 'b\0'"sv, kNone},
  };
  const auto checker = create<ISQLCheck3>(CLSID_SQLCheck);
  for (const auto& [fragment, passed] : cases) {
    SCOPED_TRACE(toUtf8(fragment));
    const BString text(fragment);
    EXPECT_EQ(checker->CheckTokens(text), passed >= kTokens ? S_OK : error::SqlWithComments);
    EXPECT_EQ(checker->CheckFragment(text), passed >= kFragment ? S_OK : error::SqlWithComments);
    EXPECT_EQ(checker->CheckWhereClause(text), passed >= kAll ? S_OK : error::SqlWithComments);
  }
  // The last fragment fails all three checks, so the message comes from the final call in the
  // loop.
  EXPECT_EQ(lastError(), "An SQL statement with comments and/or semicolon is invalid.");
}

class SqlTranslationTest : public testing::Test {
 protected:
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<ITable> trees = newTable(
      workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Planted", vornFieldTypeDate)}));
  const Ref<ISQLCheck> checker = create<ISQLCheck>(CLSID_SQLCheck);
};

TEST_F(SqlTranslationTest, TranslatesEveryKindAndListsItsFields) {
  Ref<IStringArray> fields;
  BString translated;
  // The kind is a plain integer so that a value outside the listed kinds, such as 64, can be
  // passed. Each call writes to the same two outputs.
  const auto translate = [&](const char16_t* text, int32_t kind) {
    return checker->Translate(workspace.get(), trees.get(), BString(text), vornSqlClauseKind{kind}, fields.out(),
                              translated.out());
  };
  const std::pair<int32_t, const char16_t*> cases[] = {
      {vornSqlOrderBy, u"ID DESC, Planted"},    {vornSqlGroupBy, u"ID, Planted"},
      {vornSqlSelectList, u"ID, MAX(Planted)"}, {vornSqlWhereClause, u"ID > 1 AND Planted IS NULL"},
      {vornSqlHaving, u"MAX(ID) > Planted"},    {vornSqlExpression, u"ID + ID * Planted"}};
  for (const auto& [kind, text] : cases) {
    ASSERT_EQ(translate(text, kind), S_OK) << kind << lastError();
    EXPECT_EQ(translated.view(), text);
    // A field counts once however often it is named: "ID + ID * Planted" lists two, in the order
    // in which they first appear.
    ASSERT_EQ(ask(*fields, &IStringArray::get_Count), 2) << kind;
    BString name;
    EXPECT_EQ(fields->get_Element(1, name.out()), S_OK);
    EXPECT_EQ(name.view(), u"Planted");
  }
  EXPECT_EQ(translate(u"ID", 64), error::NotSupported);
  EXPECT_EQ(translate(u"ID;", vornSqlExpression), error::SqlWithComments);
  // Empty text succeeds before the kind is looked at, and clears the outputs left by the earlier
  // calls.
  EXPECT_EQ(translate(u"", 64), S_OK);
  EXPECT_FALSE(translated || fields);
}

// A host's feature class, whose area and length fields have names that look qualified.
class MeasuredClass final : public Implements<MeasuredClass, TableStubs, FeatureClassOfTable> {
 public:
  static constexpr ClassInfo about{.name = u"MeasuredClass"};
  // The dot belongs to the field's name and must not be read as a separator between table and
  // field.
  HRESULT get_AreaField(IField** field) noexcept override {
    return answer(field, newField(u"Shape.area", vornFieldTypeDouble));
  }
  HRESULT get_LengthField(IField** field) noexcept override {
    return answer(field, newField(u"Shape.len", vornFieldTypeDouble));
  }

  // Translation has to succeed although this method and the ones below it answer E_NOTIMPL.
  HRESULT get_ObjectClassID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ShapeType(vornGeometryType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_FeatureType(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ShapeFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
};

TEST_F(SqlTranslationTest, TheAreaAndLengthFieldsKeepTheirNames) {
  const auto parcels = make<MeasuredClass, ITable>();
  Ref<IStringArray> fields;
  BString translated;
  // The names are matched without regard to case and come back in the class's own spelling. The
  // qualifier Parcels is kept, and the quoted text stays as it is.
  ASSERT_EQ(checker->Translate(workspace.get(), parcels.get(),
                               BString(u"SHAPE.AREA > Parcels.shape.LEN AND Note = 'SHAPE_AREA_FIELD'"),
                               vornSqlWhereClause, fields.out(), translated.out()),
            S_OK);
  EXPECT_EQ(toUtf8(translated.view()), "Shape.area > Parcels.Shape.len AND Note = 'SHAPE_AREA_FIELD'");
  std::vector<std::string> names;
  for (int32_t i = 0; i < ask(*fields, &IStringArray::get_Count); ++i) {
    BString name;
    EXPECT_EQ(fields->get_Element(i, name.out()), S_OK);
    names.push_back(toUtf8(name.view()));
  }
  // The list holds each name as it stands in the translated text, including its qualifier.
  EXPECT_EQ(names, (std::vector<std::string>{"Shape.area", "Parcels.Shape.len", "Note"}));
}

TEST_F(SqlTranslationTest, ChecksAFilterBeforeTranslatingIt) {
  const auto run = [&](const Ref<IQueryFilter>& filter, bool translate) {
    return checker->CheckQueryFilter(workspace.get(), trees.get(), filter.get(), flag(translate));
  };
  // The checks must refuse the same filters whether or not a translation is asked for.
  for (const bool translate : {false, true}) {
    EXPECT_EQ(run(where(u"1=1 UNION SELECT 1"), translate), error::SqlWithComments);
    EXPECT_EQ(run(where(u"", u"ID UNION SELECT 1"), translate), error::SqlWithComments);
    EXPECT_EQ(run(nullptr, translate), S_OK);

    constexpr std::u16string_view kClause = u"Planted COLLATE CASE IS NULL";
    // A new filter for each pass, because translation rewrites the clause inside the filter.
    const auto filter = where(std::u16string(kClause));
    EXPECT_EQ(run(filter, translate), S_OK);
    // The clause differs from the original exactly when translation was requested.
    EXPECT_EQ(ask(*filter, &IQueryFilter::get_WhereClause).view() != kClause, translate);
    // Both forms must be valid for a search; the table has no rows, hence 0.
    EXPECT_EQ(count(trees, filter), 0);
  }
  EXPECT_EQ(checker->CheckQueryFilter(nullptr, trees.get(), where(u"").get(), VARIANT_FALSE), E_POINTER);
}

TEST(SqlDictionaryTest, KeywordsIgnoreCaseAndSpacesAreAlwaysInvalid) {
  const auto words = create<ISqlKeywordDictionary>(CLSID_SQLDictionary);
  // Both interfaces belong to one object, so ClearAll on the first also affects the characters
  // read through the second.
  const auto characters = query<ISqlInvalidCharacterDictionary>(words);
  const auto invalid = [&] { return ask(*characters, &ISqlInvalidCharacterDictionary::get_InvalidCharacters).str(); };
  // The initial count serves as the baseline, so the test does not depend on how many words are
  // built in.
  const int32_t standard = ask(*words, &ISqlKeywordDictionary::get_Count);
  for (const char16_t* word : {u"oak", u"OAK"}) EXPECT_EQ(words->AddKeyword(BString(word)), S_OK);
  // The two spellings of oak are one keyword.
  EXPECT_EQ(ask(*words, &ISqlKeywordDictionary::get_Count), standard + 1);
  VARIANT_BOOL is = VARIANT_FALSE;
  EXPECT_EQ(words->IsKeyword(BString(u"Oak"), &is), S_OK);
  EXPECT_TRUE(is);
  EXPECT_EQ(characters->put_InvalidCharacters(BString(u"+-")), S_OK);
  // The space is added to whatever characters are set.
  EXPECT_EQ(invalid(), u"+- ");

  EXPECT_EQ(words->ClearAll(), S_OK);
  EXPECT_EQ(words->ResetKeywords(), S_OK);
  EXPECT_EQ(ask(*words, &ISqlKeywordDictionary::get_Count), standard);
  // ResetKeywords brings back the words alone; the characters, including the space, stay cleared.
  EXPECT_EQ(invalid(), u"");
}

}  // namespace
}  // namespace vorn::stored
