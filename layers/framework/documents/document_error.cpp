#include "framework/documents/document_error.h"

#include <fmt/format.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

HRESULT explain(HRESULT result, const Guid& iid, std::string_view text) noexcept {
  return guard([&] { return refuseVerbatim(result, iid, toUtf16(text)); });
}

HRESULT explainXml(HRESULT result, XmlPosition position, std::string_view reason) noexcept {
  return guard([&] {
    return explain(result, IXMLSerialize::iid,
                   fmt::format("XML error on line {}, position {}: {}", position.line, position.column, reason));
  });
}

}  // namespace vorn
