/*
 * Loads a picture from a stream and saves it again as the same bytes, without decoding them.
 * OleLoadPicture reads the data, checks only how it begins and wraps it in a Picture, whose bytes
 * never change afterwards.
 */
#include <algorithm>

#include <vorn/picture.h>

#include "framework/streams/stream.h"
#include "framework/streams/stream_bytes.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

bool startsLikeImage(std::string_view bytes) {
  using namespace std::string_view_literals;
  // The last signature needs the sv suffix: it begins with a zero byte, so a plain literal would
  // give an empty view, which matches any input.
  constexpr std::string_view kSignatures[] = {"BM",        "GIF87a", "GIF89a", "\xFF\xD8\xFF", "\x89PNG\r\n\x1A\n",
                                              "\0\0\1\0"sv};
  return std::ranges::any_of(kSignatures, [&](std::string_view signature) { return bytes.starts_with(signature); });
}

class Picture final : public Implements<Picture, IPicture> {
 public:
  static constexpr ClassInfo about{.name = u"Picture"};
  explicit Picture(std::string bytes) : bytes_(std::move(bytes)) {}

  HRESULT SaveAsFile(IStream* stream, int32_t, int32_t* size) noexcept override {
    if (!stream) return E_POINTER;
    return attempt<IPicture>([&] {
      writeAll(*stream, bytes_);
      if (size) *size = static_cast<int32_t>(bytes_.size());
    });
  }

 private:
  const std::string bytes_;
};

}  // namespace

HRESULT OleLoadPicture(IStream* stream, int32_t size, int32_t, const Guid& iid, void** picture) noexcept {
  RETURN_IF_FAILED(clearOut(picture));
  if (!stream) return E_POINTER;
  return attempt<IPicture>([&] {
    if (size < 0) throw Failure(E_INVALIDARG, u"The size is negative.");
    // A size of 0 means that everything up to the end of the stream is read.
    std::string bytes = size ? readBlock<std::string>(stream, size) : readToEnd(*stream);
    if (!startsLikeImage(bytes)) throw Failure(E_FAIL, u"The data is not a BMP, GIF, JPEG, PNG or ICO file.");
    // If the requested interface is not supported, the temporary reference is the last one and the
    // picture is destroyed.
    return make<Picture, IPicture>(std::move(bytes))->QueryInterface(iid, picture);
  });
}

}  // namespace vorn
