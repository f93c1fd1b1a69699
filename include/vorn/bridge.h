// Lets hosts that can pass only automation types call methods that take plain arrays and records. Each method returns
// the result of the method that it calls.
#pragma once

#include <vorn/selections.h>

namespace vorn {

struct RelayRecord {
  int64_t values[3];
};

// What the relay methods of the bridge call. The host supplies the object and defines what the arguments mean.
struct IRelayTarget : IUnknown {
  static constexpr Guid iid{"91A4E7D2-6C38-4B05-8F1E-D3570B2C9A64"};
  virtual HRESULT ReceiveValues(double x, double y, int64_t value, void* values) noexcept = 0;
  // `first` is null if the bridge was given none.
  virtual HRESULT ReceiveRecords(double a, double b, double c, double d, int32_t value, RelayRecord* first,
                                 RelayRecord* second) noexcept = 0;
  virtual HRESULT Receive(int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f, int16_t g, int16_t h,
                          int64_t i) noexcept = 0;
};

// CLSID_DuzIzidudodHelper implements this.
struct IDuzIzidudodBridge : IUnknown {
  static constexpr Guid iid{"84A92BC8-EE99-4D54-8547-8F6F7181F777"};
  virtual HRESULT GetFeatures(IFeatureClass* featureClass, SAFEARRAY** oids, VARIANT_BOOL recycling,
                              IFeatureCursor** cursor) noexcept = 0;
  // The elements must be VT_I4 or VT_I8; any other type fails with E_INVALIDARG.
  virtual HRESULT AddList(ISelectionSet* selection, SAFEARRAY** oids) noexcept = 0;
  virtual HRESULT RemoveList(ISelectionSet* selection, SAFEARRAY** oids) noexcept = 0;
};
struct IDuzIzidudodBridge2 : IDuzIzidudodBridge {
  static constexpr Guid iid{"9999E240-ECD1-4979-83E6-B557748C18B7"};
  // Passes the array's own data, and keeps the array locked during the call.
  virtual HRESULT RelayValues(IRelayTarget* target, double x, double y, int64_t value, SAFEARRAY** values) noexcept = 0;
  // Passes copies of the records. `first` may be null.
  virtual HRESULT RelayRecords(IRelayTarget* target, double a, double b, double c, double d, int32_t value,
                               const RelayRecord* first, const RelayRecord* second) noexcept = 0;
  virtual HRESULT Relay(IRelayTarget* target, int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f,
                        int16_t g, int16_t h, int64_t i) noexcept = 0;
};

}  // namespace vorn
