#include "records/forms/records.h"

#include <vorn/class_ids.h>

#include "records/memory_table/field_roles.h"

namespace vorn {

Ref<IRecord> recordOf(std::span<const Variant> values) {
  auto record = newObject<IRecord>(CLSID_Record);
  for (const Variant& value : values) check(record->AddValue(&value));
  return record;
}

Ref<IFields> loadedFields(IUnknown* object) {
  auto fields = query<IFields>(object);
  if (!fields) throw Failure(E_FAIL, u"The record set has no fields.");
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i)
    if (!fieldAt(*fields, i)) throw Failure(E_FAIL, u"A field of the record set is missing.");
  return fields;
}

}  // namespace vorn
