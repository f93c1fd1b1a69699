#include "rows/feature/row_compare.h"

#include <vorn/collections.h>

#include "core/schema/field_in_row.h"
#include "core/tables/held_row.h"
#include "framework/cloning/cloning.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

bool contains(ILongArray* list, int32_t wanted) noexcept {
  int32_t count = 0;
  if (!list || failed(list->get_Count(&count))) return false;
  for (int32_t position = 0; position < count; ++position) {
    int32_t element = -1;
    if (succeeded(list->get_Element(position, &element)) && element == wanted) return true;
  }
  return false;
}

// A difference in a shape, blob or XML field is never ignored.
bool canBeIgnored(vornFieldType type) noexcept {
  return type != vornFieldTypeGeometry && type != vornFieldTypeBlob && type != vornFieldTypeXML;
}

// Rows of one table are compared by the names of their fields, because one may have been read before the table gained
// or lost a field. Other rows are compared by position.
bool belongsTo(IRowBuffer* row, const Ref<ITable>& table) noexcept {
  Ref<ITable> owner;
  const auto stored = query<IRow>(row);
  return table && stored && succeeded(stored->get_Table(owner.out())) && owner == table;
}

}  // namespace

HRESULT RowCompare::IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept {
  return compareValues(other, nullptr, nullptr, equal);
}

HRESULT RowCompare::compareValues(IRowBuffer* other, ILongArray* ignoredFields, VARIANT_BOOL* same,
                                  VARIANT_BOOL* equal) noexcept {
  if (same) *same = VARIANT_FALSE;
  RETURN_IF_FAILED(answer(equal, false));
  if (!other) return E_POINTER;
  const bool isOfSameTable = belongsTo(other, record().owner());
  const RowPeek given(*other);
  bool allSame = true;
  for (int32_t index = 0; index < record().fieldCount(); ++index) {
    Ref<IField> field;
    vornFieldType type{};
    Variant mine, others;
    RETURN_IF_FAILED(record().findField(index, field));
    RETURN_IF_FAILED(field->get_Type(&type));
    RETURN_IF_FAILED(entry<ValueAccess>().readValue(index, &mine, false));
    int32_t indexInOther = index;
    if (isOfSameTable) RETURN_IF_FAILED(guard([&] { indexInOther = indexInRow(*other, *record().fields(), index); }));
    if (indexInOther < 0) return S_OK;
    RETURN_IF_FAILED(guard([&] { others = given.value(indexInOther); }));
    if (equalValues(mine, others)) continue;
    if (mine.vt != others.vt || !canBeIgnored(type) || !contains(ignoredFields, index)) return S_OK;
    allSame = false;
  }
  *equal = VARIANT_TRUE;
  if (same) *same = flag(allSame);
  return S_OK;
}

}  // namespace vorn
