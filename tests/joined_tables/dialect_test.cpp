// Where clauses are passed on in the SQL dialect of each table's workspace.
#include "core/tables/dataset_defaults.h"
#include "joined_tables/forest.h"

namespace vorn::stored {
namespace {

// A workspace that writes [Name] LIKE 'o*' and has no UPPER. A backslash escapes one character of a pattern.
class ForeignWorkspace final : public Implements<ForeignWorkspace, ISQLSyntax, Extends<LimitedWorkspace>> {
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
      {u"Trees.Note LIKE 'o%_d'", u"Note LIKE 'o*?d'"},
      {u"Trees.Note = 'o%' AND \"Trees\".\"Height\" > 1", u"Note = 'o%' AND Height > 1"},
      {u"UPPER(Trees.Note) LIKE 'O%'", u"(Note) LIKE 'O*'"},
      {u"upper (Trees.Note) = 'UPPER(x)' OR Height > 1", u" (Note) = 'UPPER(x)' OR Height > 1"},
  };
  for (const auto& [clause, translated] : cases) {
    foreign->table().searches.clear();
    next(search(join, where(clause)));
    EXPECT_EQ(foreign->table().searches, std::vector<std::u16string>{translated});
  }
}

}  // namespace
}  // namespace vorn::stored
