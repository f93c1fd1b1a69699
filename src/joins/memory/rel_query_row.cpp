#include "joins/memory/rel_query_row.h"

#include "core/errors.h"
#include "framework/cloning/cloning.h"

namespace vorn {
namespace {

// Like IRowBuffer::get_Value, but copies the object in the value.
HRESULT getOwnCopy(IRowBuffer& row, int32_t index, VARIANT* value) noexcept {
  const HRESULT result = row.get_Value(index, value);
  if (failed(result) || value->vt != VT_UNKNOWN) return result;
  Variant shared;
  std::swap(static_cast<VARIANT&>(shared), *value);
  return guard([&] { *value = ownCopy(shared).detach(); });
}

// A read-only view of a row that several joined rows share.
class SharedRow final : public WrappingRow<SharedRow, WrappingRowResults{}> {
 public:
  static constexpr ClassInfo about{.name = u"SharedRow"};

  SharedRow(IRow& row, ITable& table) noexcept {
    setUp(&table, nullptr);
    setInnerRow(&row);
  }
  HRESULT readValue(int32_t index, VARIANT* value) noexcept { return getOwnCopy(*innerRow(), index, value); }
  HRESULT get_Shape(IGeometry** shape) noexcept override { return get_ShapeCopy(shape); }
};

// Reads a shared row from its table again, so that the caller may change and store it. Returns a view of the row if the
// table no longer has it, or cannot read single rows.
Ref<IRow> readAgain(IRow& row) {
  const Ref<ITable> table = ask(row, &IRow::get_Table);
  int64_t id = -1;
  const bool hasId = ask(*table, &ITable::get_HasOID) && hasValue(keepingErrorInfo([&] { return row.get_OID(&id); }));
  if (hasId && id != -1) {
    Ref<IRow> read;
    const auto isIgnored = [](HRESULT result) { return result == error::RowNotFound || isUnsupported(result); };
    const HRESULT result = keepingErrorInfo([&] { return table->GetRow(id, read.out()); }, isIgnored);
    if (!isIgnored(result)) {
      check(result);
      return read;
    }
  }
  return make<SharedRow, IRow>(row, *table);
}

HRESULT returnRow(IRow** out, const Ref<IRow>& row, bool isShared) noexcept {
  if (!isShared || !row) return answer(out, row);
  return produce<IRelQueryRow>(out, [&] { return readAgain(*row); });
}

}  // namespace

HRESULT RelQueryRow::Init(IRow* source, IRow* destination, VARIANT_BOOL wasDestinationSought, IFields* joinedFields,
                          IFields*, VARIANT_BOOL hasObjectIds, const int32_t* map, int32_t fieldCount,
                          ITable* table) noexcept {
  if (!source) return refuse<IRelQueryRowImpl>(E_FAIL);
  if (!kind_.fields) {
    if (!joinedFields || !map || fieldCount < 0) return refuse<IRelQueryRowImpl>(E_INVALIDARG);
    RETURN_IF_FAILED(attempt<IRelQueryRowImpl>([&] {
      const Ref<IFields> ofSource = ask(*source, &IRow::get_Fields);
      kind_ = {.fields = std::make_shared<const joins::JoinedFields>(joins::JoinedFields{
                   joinedFields, {map, map + fieldCount}, ask(*ofSource, &IFields::get_FieldCount)}),
               .hasObjectIds = hasObjectIds != VARIANT_FALSE,
               .wasDestinationSought = wasDestinationSought == VARIANT_TRUE};
    }));
    setUp(table, joinedFields);
  }
  setRows(source, destination);
  return S_OK;
}

// Objects are copied even if no other joined row has them: a client may change one, and then get the row and store it.
HRESULT RelQueryRow::readValue(int32_t index, VARIANT* value) noexcept {
  const joins::JoinedFields* const fields = kind_.fields.get();
  if (!fields || index < 0 || index >= std::ssize(fields->map)) return refuse<IRowBuffer>(E_FAIL);
  if (!value) return E_POINTER;
  const int32_t origin = fields->map[index];
  VariantInit(value);
  if (origin < 0) return S_OK;  // the field was not fetched
  HRESULT result = S_OK;
  if (origin < fields->sourceFieldCount)
    result = getOwnCopy(*innerRow(), origin, value);
  else if (destination_)
    result = getOwnCopy(*destination_, origin - fields->sourceFieldCount, value);
  else if (kind_.wasDestinationSought)
    value->vt = VT_NULL;
  joins::convertId(*fields, index, *value);
  return result;
}

HRESULT RelQueryRow::get_SourceRow(IRow** row) noexcept { return returnRow(row, innerRow(), kind_.sharesSource); }
HRESULT RelQueryRow::get_DestinationRow(IRow** row) noexcept {
  return returnRow(row, destination_, kind_.sharesDestination);
}

}  // namespace vorn
