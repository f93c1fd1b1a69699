#include "core/schema/shared_fields.h"

#include "core/schema/field_lookup.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"

namespace vorn {

Ref<IFields> withFixedList(Ref<IFields> fields) {
  check(queryOrThrow<IFieldsImpl>(fields)->FixFields());
  return fields;
}

bool areKept(IFields& earlier, IFields& now) {
  if (&earlier == &now) return true;
  const int32_t count = ask(earlier, &IFields::get_FieldCount);
  if (ask(now, &IFields::get_FieldCount) < count) return false;
  for (int32_t i = 0; i < count; ++i) {
    const Ref<IField> before = fieldAt(earlier, i), after = fieldAt(now, i);
    if (ask(*before, &IField::get_Type) != ask(*after, &IField::get_Type) ||
        !FoldCaseEqual()(ask(*before, &IField::get_Name).view(), ask(*after, &IField::get_Name).view()))
      return false;
  }
  return true;
}

}  // namespace vorn
