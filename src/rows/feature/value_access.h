// Reads and writes values by field index. The values themselves are in the RowRecord.
#pragma once

#include "core/tables/new_ids.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

// This entry has all interfaces that extend IRowBuffer, so that they share one get_Value and one put_Value.
class ValueAccess : public FeatureEntry<ValueAccess, IRow64, IFeature, IFeatureBuffer, IRowBufferImpl, INewRowIds> {
 public:
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override;
  HRESULT put_Value(int32_t index, const VARIANT* value) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override;
  HRESULT get_OID(int64_t* oid) noexcept override;
  HRESULT get_OID64(int64_t* oid) noexcept override { return get_OID(oid); }
  HRESULT get_Table(ITable** table) noexcept override;
  HRESULT get_Class(IObjectClass** objectClass) noexcept override;
  HRESULT get_FeatureType(int32_t* type) noexcept override;

  // IRowBufferImpl
  HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept override;
  HRESULT PutOID(int64_t oid) noexcept override { return PutOID64(oid); }
  HRESULT PutOID64(int64_t oid) noexcept override;
  HRESULT PutDesignatedGuid(BSTR text) noexcept override;
  HRESULT PutGuidValue(int32_t index, BSTR text) noexcept override;

  HRESULT PutNewIds(int64_t oid, BSTR globalId) noexcept override;

  // These forward to RowStore and FeatureShape.
  HRESULT Store() noexcept override;
  HRESULT Delete() noexcept override;
  HRESULT get_Shape(IGeometry** shape) noexcept override;
  HRESULT get_ShapeCopy(IGeometry** shape) noexcept override;
  HRESULT putref_Shape(IGeometry* shape) noexcept override;
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

  // Moves a value into a field's slot without validating it, and records the change.
  HRESULT replaceValue(int32_t index, RowValueSlot& slot, Variant&& value) noexcept;
  // Like get_Value, which leaves the rarer cases to it. If `isForClient`, a shape becomes the feature's own. Never
  // inlined, so that get_Value need not save registers in the common case.
  [[gnu::noinline]] HRESULT readValue(int32_t index, VARIANT* value, bool isForClient) noexcept;

 private:
  // Validates a value and converts it to the type that the field stores.
  HRESULT fitValue(int32_t index, IField& field, vornFieldType type, const VARIANT& value, Variant& fitted) noexcept;
};

}  // namespace vorn
