/*
 * Extends the SELECT of a whole query by one condition for each key field, then runs that text
 * with new values on each call of find.
 */
#include "storage/queries/key_lookup.h"

#include <fmt/format.h>

#include "storage/cursors/table_query.h"

namespace vorn::storage {

KeyLookup::KeyLookup(Connection& connection, ITable& result, const std::shared_ptr<const QuerySchema>& schema,
                     std::span<const int32_t> fields)
    : connection_(connection), schema_(schema), fields_(fields.begin(), fields.end()), rows_(result, schema) {
  const TableQuery whole(*schema, nullptr, connection);
  // The query may bring conditions of its own, which the key then has to join. Two fields add "a
  // IS ?1 AND b IS ?2"; IS, unlike =, lets null match null.
  sql_ = whole.select() + (whole.isWholeTable() ? " WHERE " : " AND ");
  for (size_t i = 0; i < fields_.size(); ++i)
    sql_ += fmt::format("{}{} IS ?{}", i ? " AND " : "", schema->fields.at(fields_[i]).sqlName, i + 1);
  connection_.prepareForeign(sql_);  // later calls take the statement from the connection's cache
}

Ref<IRow> KeyLookup::find(const VARIANT* values) {
  Statement found = connection_.prepare(sql_);
  found.limitTime(schema_->timeLimit);
  // Sized before the loop, so that no string moves while later values are bound.
  std::vector<std::string> memory(fields_.size());
  for (size_t i = 0; i < fields_.size(); ++i)
    bindValue(found, static_cast<int>(i) + 1, schema_->fields[fields_[i]].type, values[i], memory[i]);
  if (!found.step()) return nullptr;
  // The statement selects all fields in order, so the field's index is also its column.
  for (const int field : schema_->inferred) schema_->requireInferredType(field, found.get(), field);
  return rows_.make(found.get());
}

}  // namespace vorn::storage
