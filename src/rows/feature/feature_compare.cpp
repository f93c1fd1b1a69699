// Rows with equal values, field by field.
#include <vorn/collections.h>

#include "framework/cloning/cloning.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// A missing or unreadable list counts as empty, and an element that can't be read is skipped, so
// errors here make the comparison stricter.
bool contains(ILongArray* list, int32_t wanted) noexcept {
  int32_t count = 0;
  if (!list || failed(list->get_Count(&count))) return false;
  for (int32_t position = 0; position < count; ++position) {
    int32_t element = -1;
    if (succeeded(list->get_Element(position, &element)) && element == wanted) return true;
  }
  return false;
}

// Shapes and bytes always count.
bool canBeIgnored(vornFieldType type) noexcept {
  return type != vornFieldTypeGeometry && type != vornFieldTypeBlob && type != vornFieldTypeXML;
}

}  // namespace

HRESULT Feature::IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept {
  // Without a list of ignored fields, the first difference decides.
  return ValuesEqualExcept(other, nullptr, 0, nullptr, equal);
}

// Equal tolerates differences in the ignored fields, while same reports whether there were none at
// all. If two rows differ just in field 2 and the list holds 2, equal is true and same is false;
// if the list lacks 2, both are false.
HRESULT Feature::ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t, VARIANT_BOOL* same,
                                   VARIANT_BOOL* equal) noexcept {
  if (same) *same = VARIANT_FALSE;
  RETURN_IF_FAILED(answer(equal, false));
  if (!other) return E_POINTER;
  bool allSame = true;
  // Fields are paired by position, so both rows need the same field order.
  for (int32_t index = 0; index < fieldCount(); ++index) {
    Ref<IField> field;
    vornFieldType type{};
    Variant mine, others;
    RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
    RETURN_IF_FAILED(field->get_Type(&type));
    RETURN_IF_FAILED(get_Value(index, &mine));
    RETURN_IF_FAILED(other->get_Value(index, &others));
    if (equalValues(mine, others)) continue;
    // Even a listed field must have the same variant type in both rows: null against a number
    // makes them unequal.
    if (mine.vt != others.vt || !canBeIgnored(type) || !contains(ignoredFields, index)) return S_OK;
    allSame = false;
  }
  *equal = VARIANT_TRUE;
  if (same) *same = flag(allSame);
  return S_OK;
}

}  // namespace vorn
