#include "core/schema/shared_fields.h"

#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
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

int32_t indexOfSameField(IFields& fields, IField& field) {
  const int32_t index = fieldIndexOf(fields, ask(field, &IField::get_Name).view());
  return index >= 0 && ask(*fieldAt(fields, index), &IField::get_Type) == ask(field, &IField::get_Type) ? index : -1;
}

void showForeignId(IFieldEdit& field) {
  const vornFieldType type = ask(field, &IField::get_Type);
  if (!isIdType(type)) return;
  if (type == vornFieldTypeGlobalID) {
    check(field.put_Type(vornFieldTypeGUID));
  } else {
    check(field.put_Type(vornFieldTypeBigInteger));  // an ObjectID may exceed 32 bits
    check(field.put_Precision(19));
  }
  check(field.put_Required(VARIANT_FALSE));
  check(field.put_IsNullable(VARIANT_TRUE));
  // put_Editable cannot make a read-only field editable.
  if (const auto own = query<IFieldImpl>(&field)) check(own->put_EditableInternal(VARIANT_TRUE));
}

}  // namespace vorn
