/*
 * Binds the columns of a where clause to fields of the join once, then loads just those columns
 * from each pair of rows into a reused buffer and evaluates the clause on it.
 */
#include "joins/memory/joined_row_test.h"

#include <vorn/errors.h>

#include "core/schema/values.h"
#include "platform/answer.h"

namespace vorn::joins {

JoinedRowTest::JoinedRowTest(const JoinSettings& join, std::u16string_view whereClause)
    : query_(whereClause, [&](std::u16string_view name) { return findJoinedField(join, name) >= 0; }),
      sourceFieldCount_(join.fields->sourceFieldCount) {
  const auto findField = [&](const std::u16string& column) {
    const int32_t field = findJoinedField(join, column);
    if (field < 0)
      throw Failure(error::FieldNotFound, std::u16string(MerivalUtil::GetUnQualifiedNameForServer(column)));
    return field;
  };
  for (const int32_t field : query_.bindColumns(*join.fields->fields, findField))
    origins_.push_back(join.fields->map[field]);
  values_.resize(origins_.size());
}

bool JoinedRowTest::passes(IRow* source, IRow* destination) {
  for (size_t i = 0; i < origins_.size(); ++i) {
    const int32_t field = origins_[i];
    // Origins below the source field count index the source row, the others the destination row:
    // with 5 source fields, origin 7 is destination field 2.
    const bool isOfSource = field < sourceFieldCount_;
    IRow* const row = isOfSource ? source : destination;
    // Without this reset, a missing row would leave the previous pair's value in place.
    values_[i] = Variant::null();
    if (row) check(row->get_Value(isOfSource ? field : field - sourceFieldCount_, &values_[i]));
  }
  return query_.EvaluateExpression(values_);
}

}  // namespace vorn::joins
