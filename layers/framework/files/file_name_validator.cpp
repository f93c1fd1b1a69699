#include <algorithm>

#include <vorn/file_name_validator.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class FileNameValidator final : public Implements<FileNameValidator, IFileNameValidator> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FileNameValidator, .name = u"FileNameValidator"};

  HRESULT IsAcceptable(BSTR name, VARIANT_BOOL* acceptable) noexcept override {
    const std::u16string_view text = view(name);
    return answer(acceptable, text != u"." && text != u".." && std::ranges::none_of(text, isForbidden));
  }

 private:
  static bool isForbidden(char16_t c) noexcept {
    const bool isControl = c < 0x20 || (c >= 0x7F && c <= 0x9F);
    return isControl || c == u'/' || c == u'\\';
  }
};

}  // namespace vorn
