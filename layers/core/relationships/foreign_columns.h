// The columns of tables that other programs have made with plain SQL.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

#include "platform/failure.h"

namespace vorn {

// How SQL compares the values of a column.
enum class ColumnComparison : int32_t {
  ByType,        // like those of any field of its type
  EmptyAsValue,  // the same, but an empty string in the column, which is read as null, equals another one
  IgnoringCase,  // of ASCII letters, while a search that ignores the case ignores that of all letters
  Differently,   // for example because the column holds the same date in several forms
};

// Implemented by tables that may show such columns.
struct IForeignColumns : IUnknown {
  static constexpr Guid iid{"6E0D6C1B-5B0F-4B8E-9C55-1F7A3C0E8D24"};
  virtual HRESULT GetComparison(int32_t field, ColumnComparison* comparison) noexcept = 0;
};

inline ColumnComparison comparisonOf(ITable& table, int32_t field) {
  const auto columns = query<IForeignColumns>(&table);
  ColumnComparison comparison = ColumnComparison::ByType;
  if (columns) check(columns->GetComparison(field, &comparison));
  return comparison;
}

}  // namespace vorn
