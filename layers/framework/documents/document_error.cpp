#include "framework/documents/document_error.h"

#include <fmt/format.h>

#include <vorn/ref.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

HRESULT explain(HRESULT result, const Guid& iid, std::string_view text) noexcept {
  static_cast<void>(guard([&] {
    Ref<ICreateErrorInfo> error;
    check(CreateErrorInfo(error.out()));
    check(error->SetGUID(iid));
    check(error->SetDescription(toUtf16(text).c_str()));
    check(SetErrorInfo(0, query<IErrorInfo>(error).get()));
  }));
  return result;
}

HRESULT explainXml(HRESULT result, XmlPosition position, std::string_view reason) noexcept {
  static_cast<void>(guard([&] {
    static_cast<void>(
        explain(result, IXMLSerialize::iid,
                fmt::format("XML error on line {}, position {}: {}", position.line, position.column, reason)));
  }));
  return result;
}

}  // namespace vorn
