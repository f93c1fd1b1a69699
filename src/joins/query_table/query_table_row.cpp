/*
 * Presents a row of the query's result as a row of the query table, either with the result's own
 * fields or with a generated ObjectID in front of them. Init must come first, because readValue
 * checks positions against the field count it stores. SetInnerRow can then be called again for
 * each further row, followed by put_OID if the ObjectIDs are generated.
 */
#include "joins/query_table/query_table_row.h"

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// An ObjectID that cannot be read counts as -1 instead of failing the comparison in IsEqual, so
// two rows without a readable one do not differ by it.
int64_t idOrNone(IRow& row) {
  int64_t id = -1;
  return succeeded(keepingErrorInfo([&] { return row.get_OID(&id); })) ? id : -1;
}

}  // namespace

HRESULT QueryTableRow::Init(IFields* fields, ITable* table, VARIANT_BOOL hasGeneratedOid) noexcept {
  if (!fields || !table) return E_POINTER;
  RETURN_IF_FAILED(fields->get_FieldCount(&fieldCount_));
  setUp(table, fields);
  hasGeneratedOid_ = hasGeneratedOid == VARIANT_TRUE;
  // Forgets a position found in earlier fields, so that get_OID looks it up in the new ones.
  oidField_ = -1;
  return S_OK;
}

HRESULT QueryTableRow::SetInnerRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  setInnerRow(row);
  return S_OK;
}

HRESULT QueryTableRow::readValue(int32_t index, VARIANT* value) noexcept {
  // fieldCount_ includes the generated field, so the limit is that of the table's fields and not
  // of the inner row's.
  if (index < 0 || index >= fieldCount_ || !innerRow()) return refuse<IRowBuffer>(E_INVALIDARG);
  if (!hasGeneratedOid_) return innerRow()->get_Value(index, value);
  // The generated field takes position 0 and moves the others up by one: field 3 of this row is
  // field 2 of the inner row.
  if (index > 0) return innerRow()->get_Value(index - 1, value);
  if (!value) return E_POINTER;
  *value = variantOfId(generatedOid_).detach();
  return S_OK;
}

HRESULT QueryTableRow::get_OID(int64_t* oid) noexcept {
  if (hasGeneratedOid_) return answer(oid, generatedOid_);
  // Writes -1 first, so the caller is not left with an old value if the lookup or the conversion
  // below fails.
  RETURN_IF_FAILED(answer(oid, -1));
  return attempt<IRow>([&] {
    // The position depends on the fields and not on the inner row, so a recycled row looks it up
    // once and uses it for all rows that follow.
    if (oidField_ < 0) oidField_ = fieldIndexOf(*fields(), ask(*table(), &ITable::get_OIDFieldName).view());
    Variant value;
    check(get_Value(oidField_, &value));
    const auto id = wholeNumberOf(value);
    if (!id) throw Failure(DISP_E_TYPEMISMATCH);
    *oid = *id;
  });
}

HRESULT QueryTableRow::putref_RedrawArea(IRedrawArea* area) noexcept {
  if (!area) return E_POINTER;
  const auto drawn = query<IFeatureDraw>(innerFeature());
  return drawn ? drawn->putref_RedrawArea(area) : refuse<IFeatureDraw>(E_NOTIMPL);
}

HRESULT QueryTableRow::IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept {
  const auto compared = query<IRowCompare>(innerRow());
  if (!compared || !other) return E_POINTER;
  return produce<IRowCompare>(equal, [&] {
    const auto row = query<IQueryTableRowImpl>(other);
    const auto inner = row ? ask(*row, &IQueryTableRowImpl::get_InnerRow) : nullptr;
    // A row that is not from a query table is unequal, not an error.
    if (!inner) return false;
    VARIANT_BOOL equalValues = VARIANT_FALSE;
    check(compared->IsEqual(inner.get(), &equalValues));
    // Equal values are not enough: two result rows with the same contents can still have different
    // generated ObjectIDs.
    return equalValues && idOrNone(*this) == idOrNone(*query<IRow>(other));
  });
}

}  // namespace vorn
