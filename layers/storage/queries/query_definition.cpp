/*
 * Keeps the parts of a query as editable properties and runs them on request. The setters only
 * store what they are given, so a broken clause comes to light in Evaluate, which builds a
 * QueryResult from the present text and opens a cursor on it. Every evaluation describes the query
 * afresh, and a later change of the definition does not reach cursors that are already open,
 * because the result keeps its own copy of the text.
 */
#include "storage/queries/query_definition.h"

#include <vorn/query_definitions.h>

#include "core/sql/time_limit.h"
#include "framework/cloning/cloning.h"
#include "storage/queries/query_result.h"

namespace vorn::storage {
namespace {

class QueryDefinition final : public Implements<QueryDefinition, Also<IQueryDefinition, IQueryDefinition2>,
                                                IQueryDefinition2, IQueryDefinitionFlag, IClauseTimeLimit, Cloned> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("7B3E51C4-2A96-4D0F-B8E7-64C1D09A5F32"), .name = u"QueryDefinition", .isCreatable = false};

  QueryDefinition() = default;  // for Clone, which assigns the workspace
  QueryDefinition(Workspace& workspace, const QueryText& text) : workspace_(&workspace), text_(text) {}

  // The texts go first, because copying them can fail; what follows only copies a reference and a
  // bool. Both definitions then share the workspace.
  HRESULT copyTo(QueryDefinition& copy) {
    assignAll(Assignment{copy.text_, text_});
    copy.workspace_ = workspace_;
    copy.flag_ = flag_;
    return S_OK;
  }
  bool isEqual(QueryDefinition& other) {
    return workspace_ == other.workspace_ && text_ == other.text_ && flag_ == other.flag_;
  }

  HRESULT get_Tables(BSTR* tables) noexcept override { return answer(tables, text_.tables); }
  HRESULT put_Tables(BSTR tables) noexcept override { return keep(text_.tables, tables); }
  HRESULT get_SubFields(BSTR* fields) noexcept override { return answer(fields, text_.subFields); }
  HRESULT put_SubFields(BSTR fields) noexcept override { return keep(text_.subFields, fields); }
  HRESULT get_WhereClause(BSTR* clause) noexcept override { return answer(clause, text_.whereClause); }
  HRESULT put_WhereClause(BSTR clause) noexcept override { return keep(text_.whereClause, clause); }
  HRESULT get_PrefixClause(BSTR* clause) noexcept override { return answer(clause, text_.prefix); }
  HRESULT put_PrefixClause(BSTR clause) noexcept override { return keep(text_.prefix, clause); }
  HRESULT get_PostfixClause(BSTR* clause) noexcept override { return answer(clause, text_.postfix); }
  HRESULT put_PostfixClause(BSTR clause) noexcept override { return keep(text_.postfix, clause); }
  HRESULT get_Flag(VARIANT_BOOL* isSet) noexcept override { return answer(isSet, flag_); }
  // The interface has no way to clear the flag. Only copyTo can, when it overwrites the flag of
  // the copy.
  HRESULT SetFlag() noexcept override { return store(flag_, true); }
  HRESULT get_TimeLimit(int32_t* milliseconds) noexcept override { return answer(milliseconds, text_.timeLimit); }
  HRESULT put_TimeLimit(int32_t milliseconds) noexcept override { return store(text_.timeLimit, milliseconds); }

  // The cursor does not recycle, because callers keep its rows.
  HRESULT Evaluate(ICursor** cursor) noexcept override {
    return produce<IQueryDefinition>(cursor, [&] {
      const Statement snapshot = workspace_->connection().readSnapshot();  // the fields must match the rows
      // The tables serve as the name, since a definition has none. The cursor's reference keeps
      // the temporary result alive.
      return make<QueryResult, QueryResult>(*workspace_, text_.tables, text_)->search(nullptr, false);
    });
  }

 private:
  // Null only between default construction and copyTo, so Evaluate dereferences it without a
  // check.
  Ref<Workspace> workspace_;
  QueryText text_;
  bool flag_ = false;
};

}  // namespace

Ref<IQueryDefinition> makeQueryDefinition(Workspace& workspace, const QueryText& text) {
  return make<QueryDefinition, IQueryDefinition>(workspace, text);
}

}  // namespace vorn::storage
