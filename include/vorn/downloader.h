// Fetches files from the web.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IDownloader : IUnknown {
  static constexpr Guid iid{"30539C53-4C94-4498-A804-A46C2927D580"};
  // Blocks until the file is complete. Only http and https are used, also for redirects, of which five are followed.
  // A failed transfer or an exceeded limit gives E_FAIL with the reason, and leaves an existing file as it was.
  // The usual environment variables, such as https_proxy, select a proxy. No stored passwords or cookies are sent.
  virtual HRESULT Download(BSTR url, BSTR path) noexcept = 0;
  // Limits the size and the total time of each download. Both must be positive; the defaults are 64 MB and 30 seconds.
  virtual HRESULT SetLimits(uint32_t bytes, int32_t milliseconds) noexcept = 0;
};

inline constexpr Guid CLSID_Downloader{"97439730-B15C-4E9A-A514-DE7DC3CF9251"};

}  // namespace vorn
