#include "core/schema/fetched_fields.h"

#include <algorithm>

#include "core/schema/field_lookup.h"
#include "core/schema/shared_fields.h"
#include "platform/or_throw.h"

namespace vorn {

Ref<IFields> withFetchedFields(IFields& all, std::span<const int32_t> fetched) {
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  const int32_t count = ask(all, &IFields::get_FieldCount);
  for (int32_t i = 0; i < count; ++i) check(fields->AddField(fieldAt(all, i).get()));
  const std::span<int32_t> map = fieldMapOf(*fields);
  std::ranges::fill(map, -1);
  for (size_t slot = 0; slot < fetched.size(); ++slot) map[fetched[slot]] = static_cast<int32_t>(slot);
  return withFixedList(fields);
}

}  // namespace vorn
