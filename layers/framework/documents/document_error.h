// How the readers and writers of documents say what is wrong.
#pragma once

#include <string_view>

#include <vorn/serialize.h>

namespace vorn {

// Leaves the text as the thread's error information and returns the result.
HRESULT explain(HRESULT result, const Guid& iid, std::string_view text) noexcept;

// Where something stands in an XML document. Documents from machines are often one long line.
struct XmlPosition {
  int line = 1, column = 1;
};
HRESULT explainXml(HRESULT result, XmlPosition position, std::string_view reason) noexcept;

}  // namespace vorn
