// A stream on a file.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

enum class FileStreamMode : int32_t {
  Read = 1,    // an existing regular file
  Create = 2,  // a new file with mode 0600, for writing and reading; nothing may be at its path yet, not even a link
};

// Opens the file behind the object's IStream, whose methods return E_UNEXPECTED until then. Writes are buffered:
// call IStream::Commit to learn whether they reached the file, because the last Release cannot report a failure.
struct IFileStream : IUnknown {
  static constexpr Guid iid{"381D1AA2-C06F-11D2-9F82-00C04F8ED211"};
  // Fails with STG_E_FILENOTFOUND if the file cannot be read, with STG_E_WRITEFAULT if it cannot be created, and with
  // E_UNEXPECTED if the stream is open already.
  virtual HRESULT Open(BSTR path, FileStreamMode mode) noexcept = 0;
};

inline constexpr Guid CLSID_FileStream{"381D1AA1-C06F-11D2-9F82-00C04F8ED211"};

}  // namespace vorn
