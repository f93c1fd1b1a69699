#include "joins/join/join_settings.h"

#include "joins/join/field_names.h"
#include "platform/answer.h"

namespace vorn::joins {

std::u16string oidFieldNameOf(const JoinSettings& join) {
  if (!join.hasObjectIds) return {};
  return QualifyFieldName(join.source.get(), ask(*join.source, &ITable::get_OIDFieldName).view());
}

}  // namespace vorn::joins
