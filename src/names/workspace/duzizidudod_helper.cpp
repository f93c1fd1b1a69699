// The bridge from automation arguments to plain arrays and records.
#include <vector>

#include <vorn/bridge.h>
#include <vorn/class_ids.h>
#include <vorn/tables.h>

#include "platform/component.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// Calls `use` with the array's data. The array is locked meanwhile, so that it cannot be destroyed.
template <class Use>
HRESULT withLockedData(SAFEARRAY* array, Use use) noexcept {
  void* data = nullptr;
  if (failed(SafeArrayAccessData(array, &data))) return E_INVALIDARG;
  const HRESULT result = guard([&] { return use(data); });
  static_cast<void>(SafeArrayUnaccessData(array));
  return result;
}

HRESULT passIdList(ISelectionSet* selection, decltype(&ISelectionSet::AddList) method, SAFEARRAY** oids) noexcept {
  if (!oids) return E_POINTER;
  VARTYPE type = VT_EMPTY;
  RETURN_IF_FAILED(SafeArrayGetVartype(*oids, &type));
  if (!selection) return E_POINTER;
  const auto count = static_cast<int32_t>((*oids)->count);
  if ((type != VT_I4 && type != VT_I8) || count < 0) return E_INVALIDARG;
  return withLockedData(*oids, [&](const void* data) {
    if (type == VT_I8) return (selection->*method)(count, static_cast<const int64_t*>(data));
    const auto* narrow = static_cast<const int32_t*>(data);
    return (selection->*method)(count, std::vector<int64_t>(narrow, narrow + count).data());
  });
}

}  // namespace

class DuzIzidudodHelper final
    : public Implements<DuzIzidudodHelper, IDuzIzidudodBridge2, Also<IDuzIzidudodBridge, IDuzIzidudodBridge2>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DuzIzidudodHelper, .name = u"DuzIzidudodHelper"};

  HRESULT GetFeatures(IFeatureClass* featureClass, SAFEARRAY** oids, VARIANT_BOOL recycling,
                      IFeatureCursor** cursor) noexcept override {
    if (!featureClass || !oids) return E_POINTER;
    VARTYPE type = VT_EMPTY;
    RETURN_IF_FAILED(SafeArrayGetVartype(*oids, &type));
    VARIANT borrowed{};
    borrowed.vt = VT_ARRAY | type;
    borrowed.parray = *oids;
    return featureClass->GetFeatures(borrowed, recycling, cursor);
  }
  HRESULT AddList(ISelectionSet* selection, SAFEARRAY** oids) noexcept override {
    return passIdList(selection, &ISelectionSet::AddList, oids);
  }
  HRESULT RemoveList(ISelectionSet* selection, SAFEARRAY** oids) noexcept override {
    return passIdList(selection, &ISelectionSet::RemoveList, oids);
  }

  HRESULT RelayValues(IRelayTarget* target, double x, double y, int64_t value, SAFEARRAY** values) noexcept override {
    if (!target || !values || !*values) return E_POINTER;
    return withLockedData(*values, [&](void* data) { return target->ReceiveValues(x, y, value, data); });
  }
  HRESULT RelayRecords(IRelayTarget* target, double a, double b, double c, double d, int32_t value,
                       const RelayRecord* first, const RelayRecord* second) noexcept override {
    if (!target || !second) return E_POINTER;
    RelayRecord firstCopy = first ? *first : RelayRecord{}, secondCopy = *second;
    return target->ReceiveRecords(a, b, c, d, value, first ? &firstCopy : nullptr, &secondCopy);
  }
  HRESULT Relay(IRelayTarget* target, int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f, int16_t g,
                int16_t h, int64_t i) noexcept override {
    return target ? target->Receive(a, b, c, d, e, f, g, h, i) : E_POINTER;
  }
};

}  // namespace vorn
