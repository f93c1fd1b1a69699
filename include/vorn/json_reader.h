// Reading JSON documents from strings and streams.
#pragma once

#include <vorn/serialize.h>

namespace vorn {

// Takes the elements of one large array while they are read, so that they need not all be held in memory.
struct IJSONElementHandler : IUnknown {
  static constexpr Guid iid{"153ACECA-0C5F-4BE4-8085-E06C90BB2DC3"};
  // The member of the root object that holds the array.
  virtual HRESULT get_ArrayName(BSTR* name) noexcept = 0;
  // Is called for each element, and the array stays empty. `root` holds the members before the array. A failure ends
  // the reading.
  virtual HRESULT OnElement(IJSONObject* root, const VARIANT* element) noexcept = 0;
};

// Reads one document whose root is an object. Integers that do not fit an int64_t become doubles.
struct IJSONReader : IUnknown {
  static constexpr Guid iid{"CC1BF936-46D9-4414-8312-1A4FE0A537ED"};
  // Both replace the source, and read nothing yet. The stream holds UTF-8 from its position to its end.
  virtual HRESULT SetText(BSTR text) noexcept = 0;
  virtual HRESULT SetStream(IStream* stream) noexcept = 0;
  // Consumes the source; S_FALSE and null if there is none. `handler` may be null. A syntax error gives E_INVALIDARG,
  // with the line and column in the error information, and a root that is not an object DISP_E_TYPEMISMATCH.
  // With a handler, more than 500,000 values outside the handler's array also give E_INVALIDARG.
  virtual HRESULT ReadObject(IJSONElementHandler* handler, IJSONObject** root) noexcept = 0;
};
inline constexpr Guid CLSID_JSONReader{"F17DE909-8BFF-4F38-A378-9887D50EE903"};

}  // namespace vorn
