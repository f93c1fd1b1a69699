// Writing the Action Message Format: one AMF3 value, or an AMF0 packet whose headers and messages hold such values.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Members of an object need a name; the root and the elements of an array have none (otherwise E_INVALIDARG). A call
// out of order gives E_UNEXPECTED. A call that fails writes nothing.
struct IAMFWriter : IUnknown {
  static constexpr Guid iid{"33FF29BA-5B42-4B43-8F33-B4F1D85DDCA4"};
  virtual HRESULT Init() noexcept = 0;                        // starts an empty document
  virtual HRESULT GetOutput(SAFEARRAY** bytes) noexcept = 0;  // E_UNEXPECTED until the document is complete

  virtual HRESULT StartObject(BSTR name) noexcept = 0;
  virtual HRESULT EndObject() noexcept = 0;
  virtual HRESULT StartArray(BSTR name) noexcept = 0;
  virtual HRESULT EndArray() noexcept = 0;
  // Writes null, a boolean, a number, a string, a date, a byte array, an IJSONObject or an IJSONArray. An integer
  // that a double cannot hold exactly is written as a string.
  virtual HRESULT WriteVariant(BSTR name, const VARIANT* value) noexcept = 0;

  // For a packet, call these in this order, with as many headers and messages as the counts say. After each message
  // header, write one value as its body. `length` is the size of that body, or -1 if it is not known.
  virtual HRESULT WriteAMF0MessageVersion(int16_t version) noexcept = 0;
  virtual HRESULT WriteAMF0HeaderCount(int16_t count) noexcept = 0;
  virtual HRESULT WriteAMF0Header(BSTR name, VARIANT_BOOL mustUnderstand, const VARIANT* value) noexcept = 0;
  virtual HRESULT WriteAMF0MessageCount(int16_t count) noexcept = 0;
  virtual HRESULT WriteAMF0MessageHeader(BSTR target, BSTR response, int32_t length) noexcept = 0;
};
inline constexpr Guid CLSID_AMFWriter{"34169E22-F711-4E5A-B45F-4E24C1F1538F"};

}  // namespace vorn
