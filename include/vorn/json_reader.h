// Reading JSON documents from strings and streams.
#pragma once

#include <vorn/serialize.h>

namespace vorn {

// Takes the elements of large arrays while they are read, so that they need not all be held in memory.
struct IJSONElementHandler : IUnknown {
  static constexpr Guid iid{"153ACECA-0C5F-4BE4-8085-E06C90BB2DC3"};
  // Is called for each element of an array that is the member `name` of the root object. `root` holds the members
  // before that array. S_OK leaves the element out of the array, S_FALSE keeps it, and a failure ends the reading.
  virtual HRESULT OnElement(IJSONObject* root, BSTR name, const VARIANT* element) noexcept = 0;
};

// Reads one document whose root is an object.
struct IJSONReader : IUnknown {
  static constexpr Guid iid{"CC1BF936-46D9-4414-8312-1A4FE0A537ED"};
  // Both replace the source, and read nothing yet. The stream holds UTF-8 from its position to its end.
  virtual HRESULT SetText(BSTR text) noexcept = 0;
  virtual HRESULT SetStream(IStream* stream) noexcept = 0;
  // Consumes the source; S_FALSE and null if there is none. `handler` may be null. A syntax error gives E_INVALIDARG,
  // with the line and column in the error information, and a root that is not an object DISP_E_TYPEMISMATCH.
  virtual HRESULT ReadObject(IJSONElementHandler* handler, IJSONObject** root) noexcept = 0;
};
inline constexpr Guid CLSID_JSONReader{"F17DE909-8BFF-4F38-A378-9887D50EE903"};

}  // namespace vorn
