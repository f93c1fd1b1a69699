// Checks and translates fragments of SQL before they are passed to a search.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IQueryFilter;
struct IStringArray;
struct ITable;
struct IWorkspace;

enum vornSqlClauseKind : int32_t {
  vornSqlOrderBy = 8,
  vornSqlGroupBy = 16,
  vornSqlSelectList = 32,
  vornSqlWhereClause = 128,
  vornSqlHaving = 256,
  vornSqlExpression = 512,
};

// CLSID_SQLCheck. A check that fails returns error::SqlWithComments. The checks catch common mistakes and abuses, but
// they are not a security boundary: a clause that passes may still contain a subquery.
//
// Their syntax is stricter than a workspace's. Outside quotes, no token may begin with one of ! # % & @ [ ] ^ ` } ~
// or be a single |, so write <> for "not equal".
struct ISQLCheck : IUnknown {
  static constexpr Guid iid{"78482309-3ABF-4556-925E-9A5F79CD6ED8"};
  // Like CheckTokens, and also rejects UNION followed by SELECT.
  virtual HRESULT CheckFragment(BSTR text) noexcept = 0;
  // Like CheckFragment, and also rejects unbalanced parentheses.
  virtual HRESULT CheckWhereClause(BSTR text) noexcept = 0;
  // Rejects invalid tokens, NUL characters, semicolons, comments and blocks in braces.
  virtual HRESULT CheckTokens(BSTR text) noexcept = 0;
  // Rewrites a fragment in the workspace's dialect. `table` may be null. `fields` may be null; otherwise it receives
  // the names of the fields that the fragment uses. An empty fragment gives null for both results, and an unknown
  // kind gives error::NotSupported.
  virtual HRESULT Translate(IWorkspace* workspace, ITable* table, BSTR text, vornSqlClauseKind kind,
                            IStringArray** fields, BSTR* translated) noexcept = 0;
  // Checks the filter's subfields and where clause. If `translate` is true, it then replaces the where clause by its
  // translation. A null filter passes, and a failure leaves the filter unchanged.
  virtual HRESULT CheckQueryFilter(IWorkspace* workspace, ITable* table, IQueryFilter* filter,
                                   VARIANT_BOOL translate) noexcept = 0;
};
// Later ids of the same methods.
struct ISQLCheck2 : ISQLCheck {
  static constexpr Guid iid{"C93DCD8A-55D5-4FB3-97FA-E4EF2877E8CA"};
};
struct ISQLCheck3 : ISQLCheck2 {
  static constexpr Guid iid{"635FB839-C678-4385-8324-7DCC971378A4"};
};

}  // namespace vorn
