// Error reporting for the readers and writers of documents.
#pragma once

#include <string_view>

#include <vorn/serialize.h>

namespace vorn {

// Starts a new error chain whose description is the UTF-8 `text`, and returns `result`.
HRESULT explain(HRESULT result, const Guid& iid, std::string_view text) noexcept;

// A position in an XML document. The column matters because generated documents are often a single line.
struct XmlPosition {
  int line = 1, column = 1;
};
// Like explain, with the position in front of the reason.
HRESULT explainXml(HRESULT result, XmlPosition position, std::string_view reason) noexcept;

}  // namespace vorn
