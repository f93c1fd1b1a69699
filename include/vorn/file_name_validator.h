// Checks names, such as those of attachments, that a client may later use as the name of a file.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// The validator has no state, so threads may share it.
struct IFileNameValidator : IUnknown {
  static constexpr Guid iid{"53B0659E-2A1B-4DF1-877E-DC4E49D41AA7"};
  // A name is refused if it contains "/", "\" or a control character, or if it is "." or "..". A null or empty name
  // is accepted: the caller decides whether a name is required.
  virtual HRESULT IsAcceptable(BSTR name, VARIANT_BOOL* acceptable) noexcept = 0;
};

inline constexpr Guid CLSID_FileNameValidator{"FE4DBA3A-244C-49AF-AAFF-3D85E97BC8EF"};

}  // namespace vorn
