// Rows and features: values by field index, a shape, and the way back into their table.
#pragma once

#include "interfaces/class_ids.h"
#include "interfaces/schema.h"
#include "interfaces/unknown.h"

namespace vorn {

struct IByteBufferStream;
struct IEnumRule;
struct IEnvelope;
struct IGeometry;
struct IObjectClass;
struct ISet;
struct ITable;

// One chain: a feature is an object, an object a row, a row a buffer of values.
struct IRowBuffer : IUnknown {
  static constexpr Guid iid{"93684651-1A83-11D1-8802-0000F877762D"};
  virtual HRESULT get_Value(int32_t index, VARIANT* value) noexcept = 0;
  virtual HRESULT put_Value(int32_t index, const VARIANT* value) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
};
struct IRow : IRowBuffer {
  static constexpr Guid iid{"FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"};
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_OID(int64_t* oid) noexcept = 0;
  virtual HRESULT get_Table(ITable** table) noexcept = 0;
  virtual HRESULT Store() noexcept = 0;
  virtual HRESULT Delete() noexcept = 0;
};
struct IObject : IRow {
  static constexpr Guid iid{"1AFCDB34-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT get_Class(IObjectClass** objectClass) noexcept = 0;
};
struct IFeature : IObject {
  static constexpr Guid iid{"D4803EE9-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT get_ShapeCopy(IGeometry** shape) noexcept = 0;
  virtual HRESULT get_Shape(IGeometry** shape) noexcept = 0;
  virtual HRESULT putref_Shape(IGeometry* shape) noexcept = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) noexcept = 0;
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;
};

struct IRow64 : IRowBuffer {
  static constexpr Guid iid{"48007814-923C-4BD3-ABAD-4C2D38A6D562"};
  virtual HRESULT get_OID64(int64_t* oid) noexcept = 0;
};
struct IFeatureBuffer : IRowBuffer {
  static constexpr Guid iid{"956A4E53-2482-11D1-89D8-006097AFF44E"};
  virtual HRESULT get_Shape(IGeometry** shape) noexcept = 0;
  virtual HRESULT putref_Shape(IGeometry* shape) noexcept = 0;
};

// --- How tables hand rows out ------------------------------------------------------------------

// One value of a row. A table allocates an array of them with CoTaskMemAlloc, one for each fetched
// field, and gives it to the row inside a byte buffer; the row frees it.
struct RowValueSlot {
  VARIANT value;
  uint32_t reserved;
  uint32_t changed;  // 1 once the row wrote it
};
static_assert(sizeof(RowValueSlot) == 32);

struct IRowSetup : IUnknown {
  static constexpr Guid iid{"49643E31-2423-11D1-8805-0000F877762D"};
  virtual HRESULT Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept = 0;
  virtual HRESULT ClearValues() noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT CopyValuesTo(IByteBufferStream* values) noexcept = 0;
  virtual HRESULT get_IsDeleted(VARIANT_BOOL* deleted) noexcept = 0;
  virtual HRESULT put_IsNew(VARIANT_BOOL isNew) noexcept = 0;
  virtual HRESULT put_Recycled(VARIANT_BOOL recycled) noexcept = 0;
  virtual HRESULT get_Recycled(VARIANT_BOOL* recycled) noexcept = 0;
  virtual HRESULT ClearDeleted() noexcept = 0;
};
struct IFeatureSetup : IUnknown {
  static constexpr Guid iid{"956A4E52-2482-11D1-89D8-006097AFF44E"};
  virtual HRESULT SetShapeFieldIndex(int32_t index) noexcept = 0;
};

// Writes values past the editable test; object ids and GUIDs are written only here.
struct IRowBufferImpl : IUnknown {
  static constexpr Guid iid{"A1EC2E2B-33D9-11D3-9F6A-00C04F6BDF0C"};
  virtual HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept = 0;
  virtual HRESULT PutOID(int64_t oid) noexcept = 0;
  virtual HRESULT PutDesignatedGuid(BSTR text) noexcept = 0;
  virtual HRESULT PutGuidValue(int32_t index, BSTR text) noexcept = 0;
  virtual HRESULT PutOID64(int64_t oid) noexcept = 0;
};

struct IRowStatusImpl : IUnknown {
  static constexpr Guid iid{"E5EEBC87-C462-11D3-9F6B-00C04F6BDDD9"};
  virtual HRESULT put_FieldChangeState(int32_t index, uint32_t state) noexcept = 0;
  virtual HRESULT get_FieldChangeState(int32_t index, uint32_t* state) noexcept = 0;
  virtual HRESULT ResetFieldChangeStates() noexcept = 0;
  virtual HRESULT get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept = 0;
};

}  // namespace vorn
