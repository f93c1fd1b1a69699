#include "framework/files/content_types.h"

#include <utility>

#include "framework/text/text.h"

namespace vorn {

std::u16string_view ContentTypeHelper::GetExtensionFromContentType(std::u16string_view contentType) noexcept {
  static constexpr std::pair<std::u16string_view, std::u16string_view> kExtensions[] = {
      {u"application/pdf", u"pdf"}, {u"application/zip", u"zip"}, {u"image/bmp", u"bmp"},  {u"image/gif", u"gif"},
      {u"image/jpeg", u"jpg"},      {u"image/png", u"png"},       {u"image/tiff", u"tif"}, {u"text/csv", u"csv"},
      {u"text/plain", u"txt"},      {u"text/xml", u"xml"},
  };
  const std::u16string_view bare = contentType.substr(0, contentType.find_first_of(u"; \t"));
  for (const auto& [type, extension] : kExtensions)
    if (wcsicmp(type, bare) == 0) return extension;
  return {};
}

}  // namespace vorn
