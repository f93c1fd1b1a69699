// The elements of an XML document as objects read them: compact, children side by side.
//
// Documents come from outside. One with a document type is refused, since that may hold entities;
// nothing else is ever fetched; memory follows the document's size.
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
  uint32_t first = 0;  // where its children stand, or else its text
  uint32_t size = 0;   // number of children, or else bytes of text
  bool hasChildren = false;
  bool isNull = false;
  bool isEscaped = false;
};

class XmlElements {
 public:
  // The error information tells the place and the reason when the text can't be read.
  HRESULT parse(std::string_view xml) noexcept;

  const XmlElement& root() const noexcept { return root_; }
  std::span<const XmlElement> children(const XmlElement& element) const noexcept {
    return {elements_.data() + element.first, element.hasChildren ? element.size : 0};
  }
  // Empty for an element that has children: what stands between them has no meaning.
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
