// What a filter asks of a table, as SQL.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/query.h>

#include "storage/schema/schema.h"
#include "storage/sqlite/id_list.h"

namespace vorn::storage {

class TableQuery {
 public:
  // Without a filter: every row, every field. Raises Failure for what can't be asked.
  TableQuery(const TableSchema& table, IQueryFilter* filter);

  // The fields to fetch, in the order in which they were asked for.
  const std::vector<int>& fields() const noexcept { return fields_; }
  // Rows that are to be stored again need their ObjectID.
  void addKey(const TableSchema& table);
  // Every row of the table, so that one can go on behind any of them.
  bool isWholeTable() const noexcept { return rest_.empty(); }
  // Whether the results can be found again. Not those of a view, nor equal ones that were put together.
  bool findsRows() const noexcept { return idColumn_ >= 0; }
  // The system in which shapes are wanted; null: as they are.
  const Ref<ISpatialReference>& output() const noexcept { return output_; }

  // Statements have to be bound before they run, and the query to live until they ended.
  std::string columns() const;                         // the fields and, unless it is one of them, the row's number
  int idColumn() const noexcept { return idColumn_; }  // where that is; -1: the results are no rows
  std::string select() const;
  std::string selectIds() const;
  std::string count() const;
  void bind(Statement& statement) const;
  static constexpr int kParameters = 8;  // the first ones of a statement may be the query's

 private:
  void readFilter(const TableSchema& table, IQueryFilter* filter);
  void readFields(const TableSchema& table, IQueryFilter* filter);
  void readIds(IQueryFilter* filter);
  void readShape(const TableSchema& table, ISpatialFilter* filter, bool hasClause);
  void readDefinition(const TableSchema& table, IQueryFilterDefinition* definition);
  void readConditions(const TableSchema& table, IFilterDefs& definitions);
  void addField(const TableSchema& table, int field);
  void locateId(const TableSchema& table);
  void require(std::string_view condition);
  std::string from(std::string_view columns) const;

  std::vector<int> fields_;
  bool distinct_ = false;
  int idColumn_ = -1;
  std::string table_;
  std::string fieldColumns_;
  std::string rest_;  // what follows the table
  std::vector<int64_t> ids_;
  mutable IdList idList_;  // refers to ids_ for a statement that runs
  Ref<ISpatialTest> spatialTest_;
  WKSEnvelope bounds_;  // no shape that passes lies outside
  Ref<ISpatialReference> output_;
  int32_t limit_ = -1;
  int32_t offset_ = 0;
};

// Gives a database what searches call.
void registerSearchFunctions(sqlite3* database);

}  // namespace vorn::storage
