/*
 * Packs the values of a row into a Record for writing and checks the field collection that reading
 * yields. An oversized or incomplete collection throws in loadedFields, before a loader is created
 * from it.
 */
#include "records/forms/records.h"

#include <vorn/class_ids.h>

#include "records/memory_table/field_roles.h"

namespace vorn {

Ref<IRecord> recordOf(std::span<const Variant> values) {
  auto record = createOrThrow<IRecord>(CLSID_Record);
  for (const Variant& value : values) check(record->AddValue(&value));
  return record;
}

void limitFieldCount(int32_t count) {
  constexpr int32_t kMostFields = 4096;
  if (count > kMostFields) throw Failure(E_FAIL, u"The record set has too many fields.");
}

Ref<IFields> loadedFields(IUnknown* object) {
  auto fields = query<IFields>(object);
  if (!fields) throw Failure(E_FAIL, u"The record set has no fields.");
  const int32_t count = ask(*fields, &IFields::get_FieldCount);
  // Comes before the loop, so an excessive count is refused without visiting the fields: 4096
  // passes, 4097 throws.
  limitFieldCount(count);
  for (int32_t i = 0; i < count; ++i)
    if (!fieldAt(*fields, i)) throw Failure(E_FAIL, u"A field of the record set is missing.");
  return fields;
}

}  // namespace vorn
