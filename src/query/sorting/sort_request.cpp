/*
 * Finds the rows, fields and coded values that a sort works on. Fields come from the cursor if one
 * is set and otherwise from the table, while a search prefers the selection and ignores the
 * cursor. The free functions prepare a filter for such a search and read a field's domain.
 */
#include "query/sorting/sort_request.h"

#include <vorn/errors.h>

#include "core/schema/stored_values.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn::sorting {

Ref<IFields> SortRequest::fields() const {
  // Without a cursor the table is dereferenced, so one of the two must be set.
  auto found = cursor ? ask(*cursor, &ICursor::get_Fields) : ask(*table, &ITable::get_Fields);
  if (!found) throw Failure(E_FAIL);
  return found;
}

// A failure to get the workspace counts as having none, unlike the other lookups here, which
// throw.
Ref<IWorkspace> SortRequest::workspace() const {
  const auto dataset = query<IDataset>(table);
  Ref<IWorkspace> found;
  return dataset && hasValue(dataset->get_Workspace(found.out())) ? found : nullptr;
}

Ref<ICursor> SortRequest::search(IQueryFilter& rows, VARIANT_BOOL recycling) const {
  if (!selection && !table) throw Failure(E_FAIL, u"The table is not set.");
  Ref<ICursor> found;
  check(selection ? selection->Search(&rows, recycling, found.out()) : table->Search(&rows, recycling, found.out()));
  if (!found) throw Failure(E_FAIL);
  return found;
}

Ref<IField> requireSortField(IFields& fields, int32_t index) {
  Ref<IField> field;
  // The index is tested first, so a negative result of a failed name lookup ends here as
  // ColumnNotFound.
  if (index < 0 || !hasValue(fields.get_Field(index, field.out())) || !field) throw Failure(error::ColumnNotFound);
  return field;
}

void addObjectIdField(IQueryFilter& filter, ITable& table) {
  // An empty list means all fields, and adding one would narrow it.
  if (!ask(filter, &IQueryFilter::get_SubFields).empty()) check(filter.AddField(ask(table, &ITable::get_OIDFieldName)));
}

void setPostfixClause(IQueryFilter& filter, std::u16string_view clause) {
  // A filter that cannot hold a clause has none to clear, so only a clause with text fails.
  if (const auto definition = query<IQueryFilterDefinition>(&filter))
    check(definition->put_PostfixClause(BString(clause)));
  else if (!clause.empty())
    throw Failure(E_NOINTERFACE);
}

std::optional<std::vector<DescribedCode>> codesOfField(IField& field) {
  const auto domain = query<ICodedValueDomain>(ask(field, &IField::get_Domain));
  if (!domain) return {};
  const auto type = static_cast<VARTYPE>(ask(field, &IField::get_VarType));
  std::vector<DescribedCode> codes;
  for (int32_t i = 0, count = ask(*domain, &ICodedValueDomain::get_CodeCount); i < count; ++i) {
    Variant given, code;
    BString description;
    // A code that cannot be read fails the whole call, whereas one that does not fit the type is
    // skipped: 2.5 has no exact VT_I4 value and is left out.
    check(domain->get_Value(i, given.out()));
    check(domain->get_Name(i, description.out()));
    // A code that the field cannot hold matches no row.
    if (hasValue(convertValue(&code, &given, type)) && isExactConversion(code, given))
      codes.push_back({std::move(code), description.str()});
  }
  return codes;
}

}  // namespace vorn::sorting
