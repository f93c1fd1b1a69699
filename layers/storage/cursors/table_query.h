// Translates a query filter into SQL for one table, or for the result of a query definition.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/query.h>

#include "core/sql/sql.h"
#include "core/tables/skipped_ids.h"
#include "storage/schema/schema.h"
#include "storage/sqlite/id_list.h"

namespace vorn::storage {

struct QuerySchema;

class TableQuery {
 public:
  // A null filter selects every row and field. Throws if the filter is invalid for the table.
  TableQuery(const TableSchema& table, IQueryFilter* filter, Connection& connection);
  // The same for the result of a query, whose rows have no rowids. The schema must outlive this object.
  TableQuery(const QuerySchema& result, IQueryFilter* filter, Connection& connection);
  // The rows of the result that have these ObjectIDs, in this order.
  TableQuery(const QuerySchema& result, std::vector<int64_t> ids, Connection& connection);

  // The fields to fetch, in the order that the filter lists them.
  const std::vector<int>& fields() const noexcept { return fields_; }
  // Adds the fields that rows need in order to be stored: the ObjectID and, with the shape, its length and area. Does
  // nothing for a DISTINCT query.
  void addFieldsForEditing(const TableSchema& table);
  // Drops the fields that are not among `names`, unless that list is empty. Throws ColumnNotFound if none is left.
  void narrow(const TableSchema& table, const std::vector<std::u16string>& names);
  // Whether the query has no condition, order or limit.
  bool isWholeTable() const noexcept { return rest_.empty(); }
  // Whether it is the whole table except for ids to skip. RowWalk then passes long runs of them at once.
  bool onlySkips() const noexcept { return onlySkips_; }
  // Whether each result has a rowid. Those of a view, or of DISTINCT without the ObjectID, have none.
  bool findsRows() const noexcept { return idColumn_ >= 0; }
  // Whether a row is found by its own values alone. Then writing one row does not change which others are found. False
  // for a search that reads the spatial index, which cannot be written meanwhile.
  bool testsEachRowAlone() const;
  // See ISkippedIds. Null if there are none.
  const IdSet* skippedIds() const noexcept { return skippedIds_.get(); }
  // The spatial reference to project shapes to; null leaves them as stored.
  const Ref<ISpatialReference>& output() const noexcept { return output_; }
  // The UTC offset, in minutes, in which to express timestamps; empty leaves them as stored.
  std::optional<int16_t> outputTimeOffset() const noexcept { return outputTimeOffset_; }

  // The select list: the fields, followed by the rowid unless it is one of them.
  std::string columns() const;
  // The position of the rowid in the select list; -1 if the results have none.
  int idColumn() const noexcept { return idColumn_; }

  // A statement prepared from this SQL must be passed to bind, and the query must outlive its execution.
  std::string select() const;
  std::string selectIds() const;
  std::string selectWholeTable() const;              // including the ids to skip
  std::string from(std::string_view columns) const;  // selects other columns from the same rows
  void bind(Statement& statement) const { bind(statement, isOrderedById_); }
  int64_t count() const;
  static constexpr int kParameters = 7;  // parameters 1 to kParameters are reserved for the query

 private:
  void readFilter(const TableSchema& table, IQueryFilter* filter);
  void readFields(const TableSchema& table, IQueryFilter* filter);
  bool readComparison(const TableSchema& table, std::u16string_view clause);
  void readIds(const TableSchema& table, IQueryFilter* filter);
  void addCandidates(const TableSchema& table, bool hasConditions, std::u16string_view postfix);
  void readShape(const TableSchema& table, ISpatialFilter* filter, bool hasClause);
  void readDefinition(const TableSchema& table, IQueryFilterDefinition* definition, std::u16string_view postfix);
  void readConditions(const TableSchema& table, IFilterDefs& definitions);
  void addField(const TableSchema& table, int field);
  void locateId(const TableSchema& table);
  void addCondition(std::string_view condition);
  void bind(Statement& statement, bool needsOrder) const;
  CandidateSources candidateSources(bool needsOrder, bool isForWriting) const;
  bool isPaged() const noexcept { return offset_ > 0 || limit_ >= 0; }
  bool isPageWithoutOrder(std::u16string_view postfix) const;
  int requireField(const TableSchema& table, const std::u16string& name) const;
  std::string column(const TableSchema& table, int field) const;
  std::string objectId() const;
  SqlClause clauseOf(std::u16string_view text) const;
  std::string print(const TableSchema& table, const SqlClause& clause) const;

  Connection& connection_;
  const QuerySchema* result_ = nullptr;  // null for a stored table
  std::vector<int> fields_;
  bool distinct_ = false;
  int idColumn_ = -1;
  std::string table_;
  std::string fieldColumns_;
  std::string before_, rest_;  // the SQL before and after the table name
  std::string spatialIndex_;   // its name, if the search reads the features in `bounds_` from it
  std::vector<int64_t> ids_;
  Ref<IFIDSet> idSet_;     // the filter's ids, unless there is only one
  int64_t idCount_ = 0;    // of idSet_
  bool hasOneId_ = false;  // the filter has a set of one id, which is bound as a number
  SharedIds skippedIds_;   // may be null
  bool onlySkips_ = false;
  // What a running statement reads: a view of ids_, or the ids of idSet_ and spatialIndex_.
  mutable IdList idList_;
  mutable CandidateIds candidates_;
  Ref<ISpatialTest> spatialTest_;
  WKSEnvelope bounds_;  // every shape that passes the test intersects this box
  Ref<ISpatialReference> output_;
  std::optional<int16_t> outputTimeOffset_;
  std::optional<std::string> comparedText_;  // see readComparison
  std::vector<int64_t> comparedNumbers_;
  mutable IdList comparedNumberList_;
  int32_t limit_ = -1;
  int32_t offset_ = 0;
  bool isOrderedById_ = false;  // see addCandidates
  int32_t timeLimit_ = 0;       // see IClauseTimeLimit
};

// Accepts only DISTINCT, ALL and a blank clause. Throws InvalidSql.
bool isDistinctPrefix(std::u16string_view text);
// Accepts only ORDER BY, GROUP BY and LIMIT, so that a postfix clause can neither extend the where clause
// nor add rows through a compound select. Throws InvalidSql or SqlWithComments.
SqlClause postfixClause(std::u16string_view text);

// Registers the SQL functions that these queries call.
void registerSearchFunctions(sqlite3* database);

}  // namespace vorn::storage
