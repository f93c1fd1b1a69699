// What a TableSort is asked to sort, and lookups that both ways of sorting need. All functions throw on a failure.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include <vorn/ref.h>
#include <vorn/selections.h>
#include <vorn/table_sort.h>
#include <vorn/workspace.h>

#include "framework/text/text.h"

namespace vorn::sorting {

template <class T>
using ByField = std::map<std::u16string, T, FoldCaseLess>;

template <class T>
std::optional<T> settingOf(const ByField<T>& settings, const std::u16string& field) {
  const auto found = settings.find(field);
  return found == settings.end() ? std::nullopt : std::optional(found->second);
}

struct SortRequest {
  Ref<ITable> table;
  // At most one of these two is set.
  Ref<ISelectionSet> selection;
  Ref<ICursor> cursor;
  Ref<IQueryFilter> filter;
  Ref<ITableSortComparer> comparer;
  std::u16string fieldList;
  ByField<bool> ascending, caseSensitive, byDescription;
  ByField<int32_t> sortCharacters;

  Ref<IFields> fields() const;        // of the rows to sort
  Ref<IWorkspace> workspace() const;  // null if the table reports none
  // Searches the selection, or the table if there is none.
  Ref<ICursor> search(IQueryFilter& rows, VARIANT_BOOL recycling) const;
};

// Throws error::ColumnNotFound if there is no field at this index.
Ref<IField> requireSortField(IFields& fields, int32_t index);

// Adds the table's ObjectID field to the filter's subfields.
void addObjectIdField(IQueryFilter& filter, ITable& table);
void setPostfixClause(IQueryFilter& filter, std::u16string_view clause);

struct DescribedCode {
  Variant code;  // of the field's VARTYPE
  std::u16string description;
};
// Returns the codes in the domain's order, or nullopt if the field has no coded value domain.
std::optional<std::vector<DescribedCode>> codesOfField(IField& field);

}  // namespace vorn::sorting
