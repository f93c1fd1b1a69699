/*
 * Translates between field names of the two tables and names or positions in the joined table,
 * using the field lists that JoinSettings holds. Each function only reads the settings.
 */
#include "joins/join/join_settings.h"

#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "joins/join/field_names.h"
#include "platform/answer.h"

namespace vorn::joins {

std::u16string joinedNameOf(const JoinSettings& join, ITable& table, std::u16string_view field) {
  const bool isSource = &table == join.source.get();
  // The current fields go first, so an earlier name is used only for a field that is no longer
  // there.
  for (const auto& fields : {join.fields, join.earlierFields}) {
    const int32_t index = fields ? fieldIndexOf(isSource ? *fields->ofSource : *fields->ofDestination, field) : -1;
    // Map entries of destination fields start after the source's: with 5 source fields,
    // destination field 2 has entry 7.
    const int32_t position = index < 0 ? -1 : positionOf(*fields, isSource ? index : fields->sourceFieldCount + index);
    if (position >= 0) return ask(*fieldAt(*fields->fields, position), &IField::get_Name).str();
  }
  // The number avoids names that are in use now.
  return numberedName(QualifyFieldName(&table, field),
                      [&](const std::u16string& name) { return fieldIndexOf(*join.fields->fields, name) >= 0; });
}

std::u16string oidFieldNameOf(const JoinSettings& join) {
  if (!join.hasObjectIds) return {};
  return joinedNameOf(join, *join.source, ask(*join.source, &ITable::get_OIDFieldName).view());
}

int32_t findJoinedField(const JoinSettings& join, std::u16string_view name) {
  return findColumn(*join.fields->fields, name);
}

std::optional<std::vector<int32_t>> findFetchedFields(const JoinSettings& join, IQueryFilter& filter) {
  return findListedFields(ask(filter, &IQueryFilter::get_SubFields).view(),
                          [&](std::u16string_view name) { return findJoinedField(join, name); });
}

}  // namespace vorn::joins
