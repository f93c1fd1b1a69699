/*
 * Offers Base64 encoding as a component: ToText validates its arguments, encodes into a
 * std::string and lets answer build the BSTR.
 */
#include <vorn/text_converter.h>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class TextConverter final : public Implements<TextConverter, IBytesToText> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TextConverter, .name = u"TextConverter"};

  HRESULT ToText(const VARIANT* bytes, int32_t reserved, BSTR* text) noexcept override {
    RETURN_IF_FAILED(clearOut(text));
    // The type must match exactly. A null array passes and gives an empty text, because
    // appendBytes adds nothing.
    if (!bytes || bytes->vt != (VT_ARRAY | VT_UI1) || reserved != 0) return E_INVALIDARG;
    return guard([&] {
      std::string base64;
      appendBytes(base64, bytes->parray);
      return answer(text, std::string_view(base64));
    });
  }
};

}  // namespace vorn
