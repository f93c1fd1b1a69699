// Streams in memory, which hold blob values and pass values between rows.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IFileByteStream : IStream {
  static constexpr Guid iid{"BC92995E-E736-11D0-9A93-080009EC734B"};
  virtual HRESULT get_Size(uint32_t* size) noexcept = 0;
  virtual HRESULT Reserved15() noexcept = 0;
  // Replaces the file completely or not at all. A link at the path is replaced, not followed.
  virtual HRESULT SaveToFile(BSTR path) noexcept = 0;
  virtual HRESULT LoadFromFile(BSTR path) noexcept = 0;
};
// Replacing the whole content resets the position to the start.
struct IByteBufferStream : IFileByteStream {
  static constexpr Guid iid{"BC92995F-E736-11D0-9A93-080009EC734B"};
  // Uses the caller's memory without copying it. With a nonzero `takeOver`, the stream owns the memory, which must
  // come from CoTaskMemAlloc.
  virtual HRESULT PutBuffer(void* data, uint32_t size, int32_t takeOver) noexcept = 0;
  virtual HRESULT ImportFromMemory(const void* data, uint32_t size) noexcept = 0;  // copies
  // Returns the stream's own memory, which is valid until its size changes.
  virtual HRESULT GetBuffer(void** data, uint32_t* size) noexcept = 0;
};

// The bytes as an array, VT_ARRAY | VT_UI1.
struct IByteArrayStream : IUnknown {
  static constexpr Guid iid{"68F0AB65-E2B7-40D8-AA3B-3B7764607DD3"};
  virtual HRESULT ExportToVariant(VARIANT* bytes) noexcept = 0;
  virtual HRESULT ImportFromVariant(const VARIANT* bytes) noexcept = 0;
};

inline constexpr Guid CLSID_MemoryStream{"BC929960-E736-11D0-9A93-080009EC734B"};

}  // namespace vorn
