// Describes the result of a query as if it were a table.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "storage/queries/query_text.h"
#include "storage/schema/domains.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

// The rows are those of `SELECT <each field's sqlName> FROM <sqlName> WHERE <condition>`.
//
// A query that only selects columns keeps its own FROM clause, so a filter can name any column of its tables and
// use their indexes. Any other query becomes a subquery, so a filter applies to the finished result.
//
// A column of a stored table keeps its field. It is named Column in a query over one table, and Table.Column in a
// query over several. In a query that reads a compound SELECT, fields have only the declared types of their columns.
// `key` is set only for a query over one table that selects its ObjectID.
struct QuerySchema : TableSchema {
  // Returns the position of the field with this name or, failing that, of the only field that the name refers to
  // as Table.Column or as Column. The name may be quoted. Returns -1 if there is no such field.
  int resolve(std::u16string_view field) const;
  // Throws ValueTypeMismatch unless the value in the column fits this field, which is one of `inferred`.
  void requireInferredType(int field, sqlite3_stmt* row, int column) const;
  // Whether this description still holds, if the query is now described by `latest`. Additional fields are ignored.
  bool isCurrent(const QuerySchema& latest) const;

  struct Origin {
    std::u16string qualifier;
    std::u16string column;  // empty for an expression or a renamed column
  };
  std::vector<Origin> origins;  // one for each field
  std::vector<int> inferred;    // the fields whose type was inferred from the values that the query returned
  std::string condition;        // empty if there is none
  bool hasQualifiedNames = false;
  int idField = -1;       // the field that FID sets refer to if there is no key; see IQueryIDField
  int32_t timeLimit = 0;  // of the query; see IClauseTimeLimit

  // Set if searches can use the spatial index of the shape field's table.
  int32_t shapeClassId = -1;
  std::string shapeRowId;
};

// Throws TableNotFound, ColumnNotFound, InvalidSql or SqlWithComments. Inferring the types of expressions takes a pass
// over the result, so those of an `earlier` description, which may be null, are kept.
QuerySchema describeQuery(Connection& connection, Domains& domains, const QueryText& text,
                          const QuerySchema* earlier = nullptr);

}  // namespace vorn::storage
