// A compact, read-only XML tree in which the children of an element are contiguous. It is built from the events of
// an XmlParser, which must outlive it. Memory use is proportional to the size of the document.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "framework/xml/xml_parser.h"

namespace vorn {

class XmlElements final : public XmlEvents {
 public:
  void startElement(const XmlElement& element, XmlAttributeViews) override;
  void characters(std::string_view text) override;
  void endElement() override;
  // Empties the tree and keeps its memory for the next one.
  void clear() noexcept;

  // Valid once the root element has ended.
  const XmlElement& root() const noexcept { return pending_.front(); }
  std::span<const XmlElement> children(const XmlElement& element) const noexcept {
    if (!element.hasChildren) return {};
    return {elements_.data() + element.first, element.size};
  }
  // Returns an empty string for an element with children: text between child elements is ignored.
  std::string_view text(const XmlElement& element) const noexcept {
    return element.hasChildren ? std::string_view() : std::string_view(text_).substr(element.first, element.size);
  }

 private:
  std::vector<XmlElement> elements_;
  std::string text_;
  // Elements stay here until their parent is closed. Its children then move to elements_ as one block.
  std::vector<XmlElement> pending_;
  std::vector<uint32_t> open_;  // indexes of the pending elements that are not closed yet
};

// Convert the text of an element. An element with children, or a malformed text, gives DISP_E_TYPEMISMATCH.
HRESULT readXmlString(const XmlElement& element, std::string_view text, BSTR* value) noexcept;
// Reads any value except a non-null object into an empty VARIANT.
HRESULT readXmlValue(const XmlElement& element, std::string_view text, VARIANT& value) noexcept;

}  // namespace vorn
