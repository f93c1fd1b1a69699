// Where clauses are passed on in the SQL dialect of each table's workspace.
#include "core/relationships/key_search.h"
#include "core/sql/sql.h"
#include "core/tables/dataset_defaults.h"
#include "core/workspace/workspaces.h"
#include "joined_tables/forest.h"

namespace vorn::stored {
namespace {

// A workspace that writes [Name] LIKE 'o*' and has no UPPER. A backslash escapes one character of a pattern.
class ForeignWorkspace final
    : public Implements<ForeignWorkspace, ISQLSyntax, Refuse<ISqliteWorkspace>, Extends<LimitedWorkspace>> {
 public:
  static constexpr ClassInfo about{.name = u"ForeignWorkspace"};
  explicit ForeignWorkspace(Ref<IWorkspace> real) : Implements(std::move(real), INT32_MAX) {}

  HRESULT GetFunctionName(int32_t, BSTR* name) noexcept override { return none(name); }
  HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept override {
    constexpr std::u16string_view kCharacters = u"*?[]\\";
    if (code < 1 || code > std::ssize(kCharacters)) return none(character);
    return answer(character, kCharacters.substr(code - 1, 1));
  }

  HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept override {
    return real()->QualifyTableName(database, owner, table, name);
  }
  HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept override {
    return real()->QualifyColumnName(table, column, name);
  }
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override {
    return real()->ParseTableName(name, database, owner, table);
  }
  HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept override {
    return real()->ParseColumnName(name, database, owner, table, column);
  }
  HRESULT GetKeywords(IEnumBSTR** keywords) noexcept override { return real()->GetKeywords(keywords); }
  HRESULT GetInvalidCharacters(BSTR* characters) noexcept override { return real()->GetInvalidCharacters(characters); }
  HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept override {
    return real()->GetInvalidStartingCharacters(characters);
  }
  HRESULT GetStringComparisonCase(VARIANT_BOOL* is) noexcept override { return real()->GetStringComparisonCase(is); }

 private:
  static HRESULT none(BSTR* text) noexcept {
    RETURN_IF_FAILED(clearOut(text));
    return S_FALSE;
  }
  Ref<ISQLSyntax> real() const { return query<ISQLSyntax>(inner_); }
};

// A real table, in such a workspace.
class ForeignTable final : public Implements<ForeignTable, DatasetDefaults<>, Extends<Forwarding<Unknown>>> {
 public:
  static constexpr ClassInfo about{.name = u"ForeignTable"};
  explicit ForeignTable(const Ref<ITable>& real) : Implements(wrap(real)), real_(query<IDataset>(real)) {
    inner_->aggregateInto(controlling());
  }
  WrappedTable& table() const { return static_cast<WrappedTable&>(*inner_); }

  HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
    return produce(workspace,
                   [&] { return make<ForeignWorkspace, IWorkspace>(ask(*real_, &IDataset::get_Workspace)); });
  }
  HRESULT get_Name(BSTR* name) noexcept override { return real_->get_Name(name); }
  HRESULT get_FullName(IName** name) noexcept override { return real_->get_FullName(name); }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return real_->get_Type(type); }
  HRESULT get_Category(BSTR* category) noexcept override { return real_->get_Category(category); }

 private:
  const Ref<IDataset> real_;
};

TEST_F(Forest, TranslatesClausesForAForeignTable) {
  const auto foreign = make<ForeignTable, ForeignTable>(trees);
  const Join join{relationship, query<ITable>(Ref<IDataset>(foreign)), species};
  struct {
    const char16_t *clause, *translated;
  } const cases[] = {
      {u"Trees.Note LIKE 'o%_d'", u"[Note] LIKE 'o*?d'"},
      {u"Trees.Note = 'o%' AND \"Trees\".\"Height\" > 1", u"[Note] = 'o%' AND [Height] > 1"},
      {u"UPPER(Trees.Note) LIKE 'O%'", u"([Note]) LIKE 'O*'"},
      {u"upper (Trees.Note) = 'UPPER(x)' OR Height > 1", u" ([Note]) = 'UPPER(x)' OR [Height] > 1"},
  };
  for (const auto& [clause, translated] : cases) {
    foreign->table().searches.clear();
    next(search(join, where(clause)));
    EXPECT_EQ(foreign->table().searches, std::vector<std::u16string>{translated});
  }
}

TEST_F(Forest, SearchesAForeignTableForKeysThatItsDatabaseCanCompare) {
  insert(trees, {{}, Variant(60.0), u"lime", u"5", Variant::null()});
  insert(trees, {{}, Variant(70.0), u"lime", u"5 oaks", Variant::null()});
  const auto foreign = make<ForeignTable, ForeignTable>(trees);
  const auto table = query<ITable>(Ref<IDataset>(foreign));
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
    KeyField target(*table, field);
    target.relateTo(KeyField(*species, other));
    KeySearch keys(target);
    keys.add(key);
    foreign->table().searches.clear();
    EXPECT_EQ(oidsOf(keys.open(where(u"OBJECTID > 0").get())), found);
    EXPECT_EQ(foreign->table().searches.size(), 1);
    EXPECT_EQ(foreign->table().searches.front(), bothClauses(u"OBJECTID > 0", clause));
  }
}

}  // namespace
}  // namespace vorn::stored
