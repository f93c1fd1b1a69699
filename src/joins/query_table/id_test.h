// Evaluates the part of a filter that refers to ObjectIDs which only the query table knows.
#pragma once

#include <memory>
#include <vector>

#include <vorn/id_sets.h>
#include <vorn/query.h>

#include "core/sql/sql_query.h"
#include "joins/query_table/open_query.h"

namespace vorn {

class IdTest {
 public:
  IdTest(Ref<IFIDSet> ids, std::unique_ptr<SqlQuery> clause, const OpenQuery& open);
  // Throws if the clause cannot be evaluated for the row.
  bool accepts(IRow& row);

 private:
  const Ref<IFIDSet> ids_;                  // may be null
  const std::unique_ptr<SqlQuery> clause_;  // may be null
  std::vector<int32_t> columns_;            // the query table's fields that the clause needs
  std::vector<Variant> values_;
};

// A search of a query table, as a search of the query's result.
struct ResultSearch {
  // Throws if the filter is invalid. It may be null, and is not changed.
  ResultSearch(const OpenQuery& open, IQueryFilter* filter);

  Ref<IQueryFilter> filter;      // may be null
  std::unique_ptr<IdTest> test;  // for each row that the search returns; null if all of them match
};

}  // namespace vorn
