#include <array>
#include <sstream>

#include <vorn/json_reader.h>

#include "framework/documents/document_error.h"
#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Throws if the stream fails, so that a failure is not taken for the end of the document.
class StreamCharacters final : public std::streambuf {
 public:
  explicit StreamCharacters(IStream* stream) noexcept : stream_(stream) {}

 private:
  int_type underflow() override {
    uint32_t count = 0;
    check(stream_->Read(block_.data(), block_.size(), &count));
    setg(block_.data(), block_.data(), block_.data() + count);
    return count ? traits_type::to_int_type(block_[0]) : traits_type::eof();
  }

  const Ref<IStream> stream_;
  std::array<char, 16384> block_;
};

}  // namespace

class JSONReader final : public Implements<JSONReader, IJSONReader> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_JSONReader, .name = u"JSONReader"};

  HRESULT SetText(BSTR text) noexcept override {
    return guard([&] { source_ = std::make_unique<std::stringbuf>(toUtf8(view(text)), std::ios::in); });
  }
  HRESULT SetStream(IStream* stream) noexcept override {
    if (!stream) return E_POINTER;
    return guard([&] { source_ = std::make_unique<StreamCharacters>(stream); });
  }
  HRESULT ReadObject(IJSONElementHandler* handler, IJSONObject** root) noexcept override {
    RETURN_IF_FAILED(clearOut(root));
    const std::unique_ptr<std::streambuf> source = std::move(source_);
    if (!source) return S_FALSE;
    JsonValue value;
    RETURN_IF_FAILED(parseJson(*source, handler, value));
    const auto* object = std::get_if<Ref<IJSONTreeObject>>(&value);
    if (!object) return explain(DISP_E_TYPEMISMATCH, IJSONReader::iid, "JSON: the document is not an object.");
    return answer(root, *object);
  }

 private:
  std::unique_ptr<std::streambuf> source_;  // null once it has been read
};

}  // namespace vorn
