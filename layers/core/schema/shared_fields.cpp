#include "core/schema/shared_fields.h"

#include "platform/or_throw.h"

namespace vorn {

Ref<IFields> withFixedList(Ref<IFields> fields) {
  check(queryOrThrow<IFieldsImpl>(fields)->FixFields());
  return fields;
}

}  // namespace vorn
