// Where clauses are passed on in the SQL dialect of each table's workspace.
#include "core/relationships/key_search.h"
#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/workspace/workspaces.h"
#include "joined_tables/joins.h"
#include "schema/samples.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

// Makes a workspace one of another database, which ignores case, writes [Name] LIKE 'o*' and has no UPPER. A backslash
// escapes one character of a pattern.
class ForeignSyntax final : public Overlay<ISQLSyntax> {
 public:
  // The real syntax is queried while the arguments of the delegated constructor are evaluated,
  // before the Overlay base exists. real_ therefore holds the workspace's own syntax, and the
  // methods below that forward to it do not end up calling this object.
  explicit ForeignSyntax(const Ref<IWorkspace>& workspace) : ForeignSyntax(workspace, query<ISQLSyntax>(workspace)) {}

  // Clears the name and returns S_FALSE whatever the code, which is how UPPER comes to be missing.
  HRESULT GetFunctionName(int32_t, BSTR* name) noexcept override { return none(name); }
  HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept override {
    // The code minus one is the position in this string, so code 1 gives * and code 5 the
    // backslash. Codes 0 and 6 are out of range and get no character.
    constexpr std::u16string_view kCharacters = u"*?[]\\";
    if (code < 1 || code > std::ssize(kCharacters)) return none(character);
    return answer(character, kCharacters.substr(code - 1, 1));
  }

  HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept override {
    return real_->QualifyTableName(database, owner, table, name);
  }
  HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept override {
    return real_->QualifyColumnName(table, column, name);
  }
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override {
    return real_->ParseTableName(name, database, owner, table);
  }
  HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept override {
    return real_->ParseColumnName(name, database, owner, table, column);
  }
  HRESULT GetKeywords(IEnumBSTR** keywords) noexcept override { return real_->GetKeywords(keywords); }
  HRESULT GetInvalidCharacters(BSTR* characters) noexcept override { return real_->GetInvalidCharacters(characters); }
  HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept override {
    return real_->GetInvalidStartingCharacters(characters);
  }
  HRESULT GetStringComparisonCase(VARIANT_BOOL* is) noexcept override { return answer(is, false); }

 private:
  ForeignSyntax(const Ref<IWorkspace>& workspace, Ref<ISQLSyntax> real)
      : Overlay(workspace), real_(std::move(real)), isForeign_(workspace) {}
  // S_FALSE is a success code, so a caller that tests only for failure goes on with a cleared text
  // and has to compare the result to notice.
  static HRESULT none(BSTR* text) noexcept {
    RETURN_IF_FAILED(clearOut(text));
    return S_FALSE;
  }
  const Ref<ISQLSyntax> real_;
  const Without<ISqliteWorkspace> isForeign_;
};

// The wrapped source records the clauses that reach it, and each is compared with the expected
// translation. Wildcards change only in a LIKE pattern: 'o%_d' becomes 'o*?d', but the 'o%' after
// an equals sign stays, as does UPPER(x) inside quotes.
TEST_F(Forest, TranslatesClausesForAForeignTable) {
  const ForeignSyntax syntax(treeFile);
  const auto foreign = wrap(trees);
  const Join join{relationship, foreign->table(), species};
  struct {
    const char16_t *clause, *translated;
  } const cases[] = {
      {u"Trees.Note LIKE 'o%_d'", u"[Note] LIKE 'o*?d'"},
      {u"Trees.Note = 'o%' AND \"Trees\".\"Height\" > 1", u"[Note] = 'o%' AND [Height] > 1"},
      {u"UPPER(Trees.Note) LIKE 'O%'", u"([Note]) LIKE 'O*'"},
      {u"upper (Trees.Note) = 'UPPER(x)' OR Height > 1", u" ([Note]) = 'UPPER(x)' OR [Height] > 1"},
  };
  for (const auto& [clause, translated] : cases) {
    // The list has to hold this case's clause alone, because the comparison below also fails if
    // the source is searched twice.
    foreign->searches.clear();
    next(search(join, where(clause)));
    EXPECT_EQ(foreign->searches, std::vector<std::u16string>{translated});
  }
}

// The species is stored as 't' and the tree's key as 'T', so a lookup of exactly 't' among the
// trees would miss it. Five trees of the fixture and 1000 oaks come first, which makes the added
// tree number 1006.
TEST_F(Forest, ADestinationThatIgnoresCaseKeepsAllOfItsSources) {
  addTrees(1000);
  insert(trees, {{}, Variant(60.0), Variant(u"T")});
  check(trees->AddIndex(sample::index(u"BySpecies", {u"Species"}, false).get()));
  const ForeignSyntax syntax(speciesFile);
  EXPECT_EQ(oidsOf(search(speciesOfTrees(), where(u"Species.Code = 't'"))), Oids{1006});
}

class TableWithoutLimits final : public Implements<TableWithoutLimits, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"TableWithoutLimits"};
  explicit TableWithoutLimits(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    // Both start at -1, and a negative limit counts as none. An offset without a limit is passed
    // on to the real table.
    int32_t offset = -1, limit = -1;
    check(query<IQueryFilterDefinition3>(filter)->GetOffsetAndLimit(&offset, &limit));
    return limit < 0 ? WrappedTable::Search(filter, recycling, cursor) : refuse<ITable>(cursor, error::NotSupported);
  }
};

// The table refuses the limit, so the join has to skip and count rows itself. An offset of 1 and a
// limit of 2 leave trees 2 and 3; tree 3 has no species and counts because the join is left outer.
TEST_F(Forest, CutsPagesFromAForeignTableThatRefusesLimits) {
  const ForeignSyntax syntax(treeFile);
  const auto foreign = make<TableWithoutLimits, ITable>(trees);
  const auto filter = where(u"");
  check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(1, 2));
  EXPECT_EQ(oidsOf(search({relationship, foreign, species, true}, filter)), (std::vector<int64_t>{2, 3}));
}

// Trees 6 and 7 have the notes "5" and "5 oaks". The key 5 must find tree 6 alone, although a
// database that converts text loosely could take both.
TEST_F(Forest, SearchesAForeignTableForKeysThatItsDatabaseCanCompare) {
  insert(trees, {{}, Variant(60.0), u"lime", u"5", Variant::null()});
  insert(trees, {{}, Variant(70.0), u"lime", u"5 oaks", Variant::null()});
  const ForeignSyntax syntax(treeFile);
  const auto foreign = wrap(trees);
  struct {
    const char16_t *field, *other;
    Variant key;
    const char16_t* clause;
    std::vector<int64_t> found;
  } const cases[] = {
      {u"Species", u"Code", u"q", u"[Species] = 'q'", {1, 4}},
      {u"Height", u"Code", u"20", u"[Height] = 20", {2}},
      {u"Note", u"OBJECTID", 5, u"", {6}},  // strings and numbers are compared in memory
  };
  for (const auto& [field, other, key, clause, found] : cases) {
    KeyField target(*foreign, field);
    // The related field has a say in how keys are compared. The text key "20" is written as the
    // number in [Height] = 20, while a text field related to OBJECTID gets no key clause at all.
    target.relateTo(KeyField(*species, other));
    KeySearch keys(target);
    keys.add(key);
    foreign->searches.clear();
    EXPECT_EQ(oidsOf(keys.open(where(u"OBJECTID > 0").get())), found);
    EXPECT_EQ(foreign->searches.size(), 1);
    // With an empty key clause the table sees just the caller's condition, and the key is compared
    // with the rows it returns.
    EXPECT_EQ(foreign->searches.front(), bothClauses(u"OBJECTID > 0", clause));
  }
}

TEST_F(OneFile, QuotesTheNamesInStatementsForAForeignDatabase) {
  const ForeignSyntax syntax(treeFile);
  const auto joined = openJoin(relationship, {.mustUseDatabase = true, .sourceFilter = where(u"Height < 50")});
  const auto definition = ask(*query<IRelQueryTableInfo>(joined), &IRelQueryTableInfo::get_JoinQueryDef);
  // Table and column names each get the brackets that ForeignSyntax gives for codes 3 and 4.
  EXPECT_EQ(ask(*definition, &IQueryDefinition::get_Tables).view(),
            u"[Trees] INNER JOIN [Species] ON [Trees].[Species] = [Species].[Code]");
  EXPECT_EQ(oidsOf(search(joined, where(u"Trees.Height > 10"))), (Oids{2, 4}));

  const auto selectStored = [&](const char16_t* clause) {
    const auto selection = create<ISelectionSetImpl>(CLSID_Selection);
    EXPECT_EQ(selection->Init(trees.get(), where(clause).get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr),
              S_OK)
        << lastError();
    return query<ISelectionSet>(selection);
  };
  // Trees 1 to 4 are lower than 50, and removing tree 1 leaves 2, 3 and 4. The intersection with
  // those above 20 is 3 and 4, of which only tree 4 is above 30.
  const auto low = selectStored(u"Height < 50");
  const int64_t removed = 1;
  EXPECT_EQ(low->RemoveList(1, &removed), S_OK) << lastError();
  Ref<ISelectionSet> both;
  EXPECT_EQ(low->Combine(selectStored(u"Height > 20").get(), vornSetIntersection, both.out()), S_OK) << lastError();
  EXPECT_EQ(oidsOf(searchWithin(both, where(u"Height > 30"))), Oids{4});

  std::u16string clause;
  // The names are passed in another case on purpose: the clause must spell them as the fields do,
  // in brackets.
  EXPECT_EQ(CursorUtil::CreateIDWhereClause(trees.get(), species.get(), u"objectid", u"CODE", 1, clause), S_OK);
  EXPECT_EQ(clause, u"[OBJECTID] IN (SELECT [OBJECTID] FROM [Species] WHERE [Code] = 1)");
}

}  // namespace
}  // namespace vorn::stored
