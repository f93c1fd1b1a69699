/*
 * Builds the tree from parser events and converts element text to values. Elements wait in
 * pending_, with the open ones indexed by open_, until their parent ends and its children move to
 * elements_ as one block. An element's first and size refer to elements_ if it has children and to
 * text_ otherwise. Events must be properly nested, and characters needs an open element.
 */
#include "framework/xml/xml_elements.h"

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_names.h"
#include "framework/xml/xml_text.h"
#include "platform/answer.h"

namespace vorn {

void XmlElements::startElement(const XmlElement& element, XmlAttributeViews) {
  if (!open_.empty()) {
    XmlElement& parent = pending_[open_.back()];
    // The first child discards the text its parent has gathered so far. In <a>x<b>y</b></a>, y
    // takes the place of x.
    if (!parent.hasChildren) text_.resize(parent.first);
    parent.hasChildren = true;
  }
  open_.push_back(static_cast<uint32_t>(pending_.size()));
  pending_.emplace_back(element).first = static_cast<uint32_t>(text_.size());
}

void XmlElements::characters(std::string_view text) {
  if (pending_[open_.back()].hasChildren) return;
  if (text_.size() + text.size() > INT32_MAX) throw std::bad_alloc();  // offsets have 32 bits
  text_ += text;
}

void XmlElements::endElement() {
  // Deeper descendants have already moved out, so only direct children follow the element.
  const auto children = pending_.begin() + open_.back() + 1;
  XmlElement& element = children[-1];
  if (element.hasChildren) {
    // Taken before the insertion, this is the index the first child will get. It stays valid
    // because elements_ only grows until clear.
    element.first = static_cast<uint32_t>(elements_.size());
    element.size = static_cast<uint32_t>(pending_.end() - children);
    elements_.insert(elements_.end(), children, pending_.end());
    pending_.erase(children, pending_.end());
  } else {
    element.size = static_cast<uint32_t>(text_.size() - element.first);
  }
  open_.pop_back();
}

void XmlElements::clear() noexcept {
  elements_.clear();
  text_.clear();
  pending_.clear();
  open_.clear();
}

HRESULT readXmlString(const XmlElement& element, std::string_view text, BSTR* value) noexcept {
  if (element.hasChildren) return DISP_E_TYPEMISMATCH;
  if (element.isNull) return answer(value, BString());
  if (!element.isEscaped) return answer(value, text);
  return guard([&] {
    std::u16string wide = toUtf16(text);
    return unescapeFromXml(wide) ? answer(value, std::u16string_view(wide)) : DISP_E_TYPEMISMATCH;
  });
}

HRESULT readXmlValue(const XmlElement& element, std::string_view text, VARIANT& value) noexcept {
  const VARTYPE type = element.type ? vartypeOf(element.type) : VARTYPE{VT_BSTR};
  if (type == VT_UNKNOWN || element.isNull) {
    value.vt = type == VT_UNKNOWN ? VT_UNKNOWN : VT_NULL;
    return element.isNull ? S_OK : DISP_E_TYPEMISMATCH;
  }
  if (element.hasChildren) return DISP_E_TYPEMISMATCH;
  if (type != VT_BSTR) return readValue(text, type, value);
  // Without a type, empty text leaves the VARIANT empty; an element typed as a string gives an
  // empty string.
  if (!element.type && text.empty()) return S_OK;
  RETURN_IF_FAILED(readXmlString(element, text, &value.bstrVal));
  // Set only after success, so a failure never leaves a VARIANT that claims to hold a string.
  value.vt = VT_BSTR;
  return S_OK;
}

}  // namespace vorn
