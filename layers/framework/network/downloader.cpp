// The downloader, on libcurl.
#include <curl/curl.h>

#include <memory>

#include <vorn/downloader.h>

#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Collects the content of a response. It counts the bytes itself, because a server need not announce the size.
struct ResponseContent {
  // Called by libcurl for each piece of the body. The ignored parameter is the item size, which
  // libcurl always sets to 1. guard keeps exceptions from passing through the C library.
  static size_t receive(char* data, size_t, size_t size, void* self) noexcept {
    auto& content = *static_cast<ResponseContent*>(self);
    // The stored size never exceeds maxSize, so the subtraction cannot wrap. With a limit of 100
    // and 90 bytes stored, 10 more are accepted and 11 are refused.
    content.isTooLarge = size > content.maxSize - content.bytes.size();
    if (content.isTooLarge || failed(guard([&] { content.bytes.append(data, size); }))) return 0;  // aborts
    return size;
  }

  const size_t maxSize;
  std::string bytes;
  bool isTooLarge = false;
};

// The message leaves out the link, which may contain a password.
void checkTransfer(CURLcode code) {
  if (code != CURLE_OK) throw Failure(E_FAIL, u"The download failed: " + toUtf16(curl_easy_strerror(code)));
}

}  // namespace

class Downloader final : public Implements<Downloader, IDownloader> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Downloader, .name = u"Downloader"};

  HRESULT Download(BSTR url, BSTR path) noexcept override {
    return attempt<IDownloader>([&] {
      // A NUL inside the link would end the C string early, and another address would be
      // requested.
      if (view(url).empty() || view(path).empty() || view(url).find(u'\0') != std::u16string_view::npos)
        throw Failure(E_INVALIDARG);
      // The whole response is in memory before writeFile is called, so a failed download does not
      // touch the target file.
      writeFile(nativePath(view(path)), fetch(toUtf8(view(url))));
    });
  }
  HRESULT SetLimits(uint32_t bytes, int32_t milliseconds) noexcept override {
    // Both limits are checked before either is stored. Zero milliseconds must be refused because
    // libcurl takes it as no timeout.
    if (bytes == 0 || milliseconds <= 0) return refuse<IDownloader>(E_INVALIDARG);
    maxSize_ = bytes;
    return store(milliseconds_, milliseconds);
  }

 private:
  std::string fetch(const std::string& url) const {
    // Runs once per process, even with concurrent first calls. A failure is remembered and thrown
    // again by each later download.
    static const CURLcode initialized = curl_global_init(CURL_GLOBAL_DEFAULT);
    checkTransfer(initialized);
    ResponseContent content{.maxSize = maxSize_};
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> transfer(curl_easy_init(), curl_easy_cleanup);
    if (!transfer) throw std::bad_alloc();
    // curl_easy_setopt is variadic and converts nothing, so numeric options must be passed as
    // long.
    const auto set = [&](CURLoption option, auto value) {
      checkTransfer(curl_easy_setopt(transfer.get(), option, value));
    };
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");  // also applies to redirects
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 5L);
    set(CURLOPT_TIMEOUT_MS, long{milliseconds_});
    set(CURLOPT_NOSIGNAL, 1L);  // signals belong to the host
    set(CURLOPT_WRITEFUNCTION, &ResponseContent::receive);
    set(CURLOPT_WRITEDATA, &content);
    const CURLcode result = curl_easy_perform(transfer.get());
    // libcurl reports only a write error when `receive` aborts, so the flag supplies the real
    // cause.
    checkTransfer(content.isTooLarge ? CURLE_FILESIZE_EXCEEDED : result);

    long status = 0;
    checkTransfer(curl_easy_getinfo(transfer.get(), CURLINFO_RESPONSE_CODE, &status));
    // libcurl counts any HTTP answer as a success. 204 / 100 is 2 and passes; 404 / 100 is 4 and
    // throws.
    if (status / 100 != 2) throw Failure(E_FAIL, toUtf16("The download failed: HTTP status " + std::to_string(status)));
    return std::move(content.bytes);
  }

  uint32_t maxSize_ = 64 << 20;
  int32_t milliseconds_ = 30'000;
};

}  // namespace vorn
