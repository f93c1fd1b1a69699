#include "joins/memory/rel_query_row.h"

#include "joins/memory/copied_rows.h"

namespace vorn {

HRESULT RelQueryRow::Init(IRow* source, IRow* destination, VARIANT_BOOL wasDestinationSought, IFields* joinedFields,
                          IFields*, VARIANT_BOOL hasObjectIds, const int32_t* map, int32_t fieldCount,
                          ITable* table) noexcept {
  if (!kind_.fields) {
    if (!source) return refuse<IRelQueryRowImpl>(E_FAIL);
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

HRESULT RelQueryRow::readValue(int32_t index, VARIANT* value) noexcept {
  const joins::JoinedFields* const fields = kind_.fields.get();
  if (!fields || index < 0 || index >= std::ssize(fields->map)) return refuse<IRowBuffer>(E_FAIL);
  if (!value) return E_POINTER;
  const int32_t origin = fields->map[index];
  VariantInit(value);
  if (origin < 0) return S_OK;  // the field was not fetched
  HRESULT result = S_OK;
  if (origin < fields->sourceFieldCount)
    result = innerRow()->get_Value(origin, value);
  else if (destination_)
    result = destination_->get_Value(origin - fields->sourceFieldCount, value);
  else if (kind_.wasDestinationSought)
    value->vt = VT_NULL;
  joins::convertId(*fields, index, *value);
  return result;
}

HRESULT RelQueryRow::get_DestinationRow(IRow** row) noexcept {
  return produce<IRelQueryRow>(row, [&] {
    auto* const copy = implementationOf<joins::CopiedRow>(destination_.get());
    return copy ? copy->readOriginal() : destination_;
  });
}

}  // namespace vorn
