// A compact, read-only XML tree in which the children of an element are contiguous.
//
// The input is untrusted. A document type declaration is rejected because it could define entities, no external
// resource is fetched, and memory use is proportional to the size of the document.
#pragma once

#include <libxml/tree.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/results.h>

#include "framework/documents/document_error.h"

namespace vorn {

struct XmlElement {
  const char* name;
  const char* type = nullptr;  // the xsi:type without its prefix
  const char* typeNamespace = nullptr;
  XmlPosition position;
  uint32_t first = 0;  // index of the first child, or offset of the text
  uint32_t size = 0;   // number of children, or length of the text in bytes
  bool hasChildren = false;
  bool isNull = false;
  bool isEscaped = false;
};

class XmlElements {
 public:
  // For malformed XML the error information gives the position and the reason.
  HRESULT parse(std::string_view xml) noexcept;

  const XmlElement& root() const noexcept { return root_; }
  std::span<const XmlElement> children(const XmlElement& element) const noexcept {
    return {elements_.data() + element.first, element.hasChildren ? element.size : 0};
  }
  // Returns an empty string for an element with children: text between child elements is ignored.
  std::string_view text(const XmlElement& element) const noexcept {
    return element.hasChildren ? std::string_view() : std::string_view(text_).substr(element.first, element.size);
  }

 private:
  friend class XmlParser;
  XmlElement root_{};
  std::vector<XmlElement> elements_;
  std::string text_;
  std::unique_ptr<xmlDict, decltype(&xmlDictFree)> names_{nullptr, xmlDictFree};
};

}  // namespace vorn
