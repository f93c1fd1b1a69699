// Checks and translates fragments of SQL on behalf of clients.
#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/query.h>
#include <vorn/sql_check.h>

#include "core/sql/sql.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "query/sql_check/fragment_tokenizer.h"

namespace vorn {
namespace {

// The loop stops at the first refused token, which matters because tokens after a Comment or an
// Invalid one have no meaning. An empty fragment yields End at once and passes.
bool hasOnlyAllowedTokens(std::u16string_view fragment) noexcept {
  using enum FragmentToken::Kind;
  FragmentTokenizer tokens(fragment);
  for (FragmentToken token = tokens.next(); token.kind != End; token = tokens.next())
    if (token.kind == Invalid || token.kind == Separator || token.kind == Comment) return false;
  return true;
}

// Looks for UNION and then SELECT, with only parentheses and ALL between them.
bool hasUnionSelect(std::u16string_view fragment) noexcept {
  FragmentTokenizer tokens(fragment);
  // The state survives parentheses and ALL, and another word clears it. So "UNION (ALL SELECT" is
  // found, while in "UNION x SELECT" the x ends the search for that UNION.
  bool isAfterUnion = false;
  for (FragmentToken token = tokens.next(); token.kind != FragmentToken::End; token = tokens.next()) {
    // Case is ignored. A token's text includes its quotes, so the literal 'SELECT' does not match
    // the keyword.
    const auto is = [&](std::u16string_view text) { return wcsicmp(token.text, text) == 0; };
    if (isAfterUnion && is(u"SELECT")) return true;
    isAfterUnion = isAfterUnion ? is(u"(") || is(u")") || is(u"ALL") : is(u"UNION");
  }
  return false;
}

// Callers must have passed the token check first. A parenthesis inside a literal is part of that
// String token and is not counted.
bool hasBalancedParentheses(std::u16string_view fragment) noexcept {
  FragmentTokenizer tokens(fragment);
  int64_t depth = 0;
  // Stopping below zero rejects ")(": its depth goes to -1 and the loop ends, whereas reading on
  // would bring it back to 0.
  for (FragmentToken token = tokens.next(); token.kind != FragmentToken::End && depth >= 0; token = tokens.next())
    depth += (token.text == u"(") - (token.text == u")");
  return depth == 0;
}

bool isKnownKind(vornSqlClauseKind kind) noexcept {
  return kind == vornSqlOrderBy || kind == vornSqlGroupBy || kind == vornSqlSelectList || kind == vornSqlWhereClause ||
         kind == vornSqlHaving || kind == vornSqlExpression;
}

// `fields` may be null.
std::u16string translateFragment(ITable* table, std::u16string_view fragment, IStringArray* fields) {
  using namespace MerivalUtil;
  const SpecialFields special = GetSpecialFields(table);
  std::u16string translated;
  std::vector<std::u16string> columns;
  check(TranslateClause(ReplaceSpecialFields(fragment, special, true), translated, fields ? &columns : nullptr));
  // Without `fields`, no columns were requested above, so this loop has nothing to visit and the
  // null pointer is not used.
  for (const std::u16string& column : columns)
    check(fields->Add(BString(ReplaceSpecialFields(column, special, false))));
  return ReplaceSpecialFields(translated, special, false);
}

}  // namespace

class SQLCheck final
    : public Implements<SQLCheck, Also<ISQLCheck, ISQLCheck3>, Also<ISQLCheck2, ISQLCheck3>, ISQLCheck3> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SQLCheck,
                                   .name = u"SQLCheck",
                                   .errorSource = u"\"vorn.SQLCheck\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};

  HRESULT CheckTokens(BSTR text) noexcept override { return require(hasOnlyAllowedTokens(view(text))); }
  HRESULT CheckFragment(BSTR text) noexcept override {
    // The order matters: the search for UNION and SELECT relies on tokens that keep their meaning,
    // which the token check establishes.
    RETURN_IF_FAILED(CheckTokens(text));
    return require(!hasUnionSelect(view(text)));
  }
  HRESULT CheckWhereClause(BSTR text) noexcept override {
    RETURN_IF_FAILED(CheckFragment(text));
    return require(hasBalancedParentheses(view(text)));
  }

  HRESULT Translate(IWorkspace* workspace, ITable* table, BSTR text, vornSqlClauseKind kind, IStringArray** fields,
                    BSTR* translated) noexcept override {
    // The outputs are cleared before the other checks, so a failure leaves no stale pointer. Empty
    // text then succeeds with a null list, whatever the kind.
    if (fields) *fields = nullptr;
    RETURN_IF_FAILED(clearOut(translated));
    if (!workspace) return E_POINTER;
    if (view(text).empty()) return S_OK;
    return attempt<ISQLCheck>([&] {
      if (!isKnownKind(kind)) throw Failure(error::NotSupported);
      Ref<IStringArray> names;
      if (fields) check(create(CLSID_StringArray, names));
      check(answer(translated, translateFragment(table, view(text), names.get())));
      // The list is handed over last. If translation fails, `names` still owns it and releases it.
      if (fields) *fields = names.detach();
    });
  }

  HRESULT CheckQueryFilter(IWorkspace* workspace, ITable* table, IQueryFilter* filter,
                           VARIANT_BOOL translate) noexcept override {
    if (!filter) return S_OK;
    if (!workspace) return E_POINTER;
    return attempt<ISQLCheck>([&] {
      // The subfields get no parenthesis check, unlike the where clause.
      check(CheckFragment(ask(*filter, &IQueryFilter::get_SubFields)));
      const BString clause = ask(*filter, &IQueryFilter::get_WhereClause);
      check(CheckWhereClause(clause));
      // The translation replaces the clause in the caller's own filter, so a second call with
      // `translate` would translate the translated text. Both checks come first, which leaves a
      // refused filter unchanged.
      if (translate && !clause.empty())
        check(filter->put_WhereClause(BString(translateFragment(table, clause.view(), nullptr))));
    });
  }

 private:
  // The three checks share this error code, so a caller cannot tell from it which rule failed.
  static HRESULT require(bool passes) noexcept { return passes ? S_OK : refuse<ISQLCheck>(error::SqlWithComments); }
};

}  // namespace vorn
