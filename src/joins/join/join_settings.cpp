#include "joins/join/join_settings.h"

#include <algorithm>

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "joins/join/field_names.h"
#include "platform/answer.h"

namespace vorn::joins {

std::u16string oidFieldNameOf(const JoinSettings& join) {
  if (!join.hasObjectIds) return {};
  return QualifyFieldName(join.source.get(), ask(*join.source, &ITable::get_OIDFieldName).view());
}

int32_t findJoinedField(const JoinSettings& join, std::u16string_view name) {
  const JoinedFields& joined = *join.fields;
  const std::u16string bare = withoutSqlQuotes(name);
  const int32_t exact = fieldIndexOf(*joined.fields, bare);
  if (exact >= 0 || bare.empty() || bare.find_first_of(u".:") != bare.npos) return exact;
  int32_t inSource = -1, inDestination = -1;
  check(join.source->FindField(BString(bare), &inSource));
  check(join.destination->FindField(BString(bare), &inDestination));
  if ((inSource < 0) == (inDestination < 0)) return -1;
  const auto found = std::ranges::find(joined.map, inSource >= 0 ? inSource : joined.sourceFieldCount + inDestination);
  return found == joined.map.end() ? -1 : static_cast<int32_t>(found - joined.map.begin());
}

std::optional<std::vector<int32_t>> findFetchedFields(const JoinSettings& join, IQueryFilter& filter) {
  return findListedFields(ask(filter, &IQueryFilter::get_SubFields).view(),
                          [&](std::u16string_view name) { return findJoinedField(join, name); });
}

}  // namespace vorn::joins
