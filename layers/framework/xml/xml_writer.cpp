/*
 * Builds XML as UTF-8 text in memory and sends it to a stream in pieces. The writing methods run
 * their bodies through write(), which takes back the additions of a body that throws, and
 * otherwise flushes once no element is open or the buffer is large. A start tag stays without its
 * bracket until content, a child or the end arrives, so that WriteValue can still add a type to
 * it; tag_ records this. names_, open_ and bindings_ are stacks that startTag grows and endTag
 * cuts back together. SetStream must come first, and resets them all.
 */
#include "framework/xml/xml_writer.h"

#include <algorithm>
#include <cstring>

#include "framework/streams/stream.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_names.h"
#include "framework/xml/xml_text.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// A threshold, not a cap: it is checked after a call, so one long text can take the buffer well
// past it.
constexpr size_t kFlushSize = 64 * 1024;

// Returns null for null, and throws for an object of another class.
template <class T>
const T* ownOrNull(IUnknown* object) {
  const T* own = implementationOf<T>(object);
  if (object && !own) throw Failure(E_INVALIDARG, u"The object was not created by this library.");
  return own;
}

// Replaces the item that `matches`, or else appends.
template <class T, class Matches>
void addOrReplace(std::vector<T>& items, T& item, Matches&& matches) {
  // The search must end before the move, because the callers' `matches` compares with the same
  // item that is then moved from.
  const auto found = std::ranges::find_if(items, matches);
  (found == items.end() ? items.emplace_back() : *found) = std::move(item);
}

void appendPrefix(std::string& xml, std::string_view prefix) {
  if (!prefix.empty()) xml.append(prefix) += ':';
}

}  // namespace

class XMLAttributes final : public Implements<XMLAttributes, IXMLAttributes> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLAttributes, .name = u"XMLAttributes"};
  struct Attribute {
    std::string name;
    // Kept as a namespace, not a prefix: the prefix depends on the bindings in scope when
    // StartElement writes the tag.
    std::u16string uri;
    // Must include its quotes, since StartElement copies it straight after the equals sign.
    std::string quotedValue;
  };

  HRESULT AddAttribute(BSTR name, BSTR uri, BSTR value) noexcept override {
    // Adding the same name and namespace again replaces the value but keeps the position. The item
    // is complete before the list is touched, so bad input leaves the list as it was.
    return attempt<IXMLAttributes>([&] {
      Attribute added;
      added.uri = view(uri);
      appendXmlName(added.name, view(name));
      appendXmlAttributeValue(added.quotedValue, view(value));
      addOrReplace(items_, added,
                   [&](const Attribute& each) { return each.name == added.name && each.uri == added.uri; });
    });
  }
  std::span<const Attribute> items() const noexcept { return items_; }

 private:
  std::vector<Attribute> items_;
};

class XMLNamespaces final : public Implements<XMLNamespaces, IXMLNamespaces> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLNamespaces, .name = u"XMLNamespaces"};

  HRESULT AddNamespace(BSTR prefix, BSTR uri) noexcept override {
    return attempt<IXMLNamespaces>([&] {
      XmlNamespaceBinding added{"", std::u16string(view(uri))};
      if (!view(prefix).empty()) {
        // A null or empty prefix means the default namespace, which xmlns="" may cancel. XML 1.0
        // has no such form for a prefix.
        if (added.uri.empty()) throw Failure(E_INVALIDARG, u"A prefix needs a namespace.");
        appendXmlName(added.prefix, view(prefix));
      }
      // The last namespace given for a prefix wins, because a tag cannot declare the same prefix
      // twice.
      addOrReplace(items_, added, [&](const XmlNamespaceBinding& each) { return each.prefix == added.prefix; });
    });
  }
  std::span<const XmlNamespaceBinding> items() const noexcept { return items_; }

 private:
  std::vector<XmlNamespaceBinding> items_;
};

// Runs the body of a method. If it throws, its output is removed, so that the document stays well-formed.
template <class Action>
HRESULT XMLWriter::write(Action&& action) noexcept {
  return attempt<IXMLWriter>([&] {
    if (!stream_) throw Failure(E_UNEXPECTED, u"The writer has no stream.");
    // A stream failure is permanent: later writes report it again until SetStream clears it.
    if (failed(streamFailure_)) throw Failure(streamFailure_);
    // Lengths are enough to undo a body because bodies only append until endTag, which is their
    // last step and shrinks the stacks after its own output. A body that went on after endTag
    // would break this.
    const size_t xml = xml_.size(), names = names_.size(), open = open_.size(), bindings = bindings_.size();
    const TagState tag = tag_;
    try {
      action();
    } catch (...) {
      xml_.resize(xml);
      names_.resize(names);
      open_.resize(open);
      bindings_.resize(bindings);
      tag_ = tag;
      throw;
    }
    // This stands outside the try block, since bytes that have been sent cannot be taken back. As
    // the end of the root leaves no element open, a finished document goes out without a call to
    // Flush.
    if (open_.empty() || xml_.size() >= kFlushSize) flush();
  });
}

// A null stream is refused before anything changes. Output still waiting for the previous stream
// is dropped, so call Flush first if it matters.
HRESULT XMLWriter::SetStream(IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  stream_ = stream;
  streamFailure_ = S_OK;
  xml_.clear();
  names_.clear();
  open_.clear();
  bindings_.clear();
  tag_ = {};
  return S_OK;
}

HRESULT XMLWriter::StartElement(BSTR name, BSTR uri, IXMLAttributes* attributes, IXMLNamespaces* namespaces,
                                VARIANT_BOOL isEmpty) noexcept {
  return write([&] {
    const auto* list = ownOrNull<XMLAttributes>(attributes);
    const auto* declared = ownOrNull<XMLNamespaces>(namespaces);
    startTag(view(name), view(uri), declared ? declared->items() : std::span<const XmlNamespaceBinding>());
    for (const auto& attribute : list ? list->items() : std::span<const XMLAttributes::Attribute>()) {
      // prefixFor may bind a new prefix, whose declaration is then written just before the
      // attribute. For an attribute "id" in an unbound namespace, the tag gains xmlns:n and then
      // n:id.
      const size_t bindings = bindings_.size();
      const std::string prefix = prefixFor(attribute.uri, Use::Attribute);
      appendDeclarations(bindings);
      appendPrefix(xml_ += ' ', prefix);
      (xml_.append(attribute.name) += '=') += attribute.quotedValue;
      // An xsi attribute from the caller, such as xsi:type, keeps WriteValue from adding a second
      // one.
      tag_.hasXsiAttribute |= attribute.uri == c_xml_ns_xsi;
    }
    // The element is already closed when the call returns, so an EndElement after it would close
    // the parent.
    if (isEmpty) endTag();
  });
}

HRESULT XMLWriter::WriteDeclaration() noexcept {
  return write([&] {
    if (!open_.empty()) throw Failure(E_UNEXPECTED, u"The declaration must precede the root element.");
    xml_ += R"(<?xml version="1.0" encoding="UTF-8"?>)";
  });
}

HRESULT XMLWriter::WriteLineBreak() noexcept {
  return write([&] {
    // The line feed is content, so the start tag has to end here. A WriteValue that follows can no
    // longer add a type.
    closeTag();
    xml_ += '\n';
  });
}

HRESULT XMLWriter::EndElement() noexcept {
  return write([&] {
    requireElement();
    endTag();
  });
}

HRESULT XMLWriter::WriteText(BSTR text) noexcept {
  return write([&] {
    requireElement();
    appendString(view(text));
  });
}

HRESULT XMLWriter::WriteBytes(SAFEARRAY* bytes) noexcept {
  return write([&] {
    requireElement();
    closeTag();
    appendBytes(xml_, bytes);
  });
}

HRESULT XMLWriter::WriteValue(const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  return write([&] {
    requireElement();
    // An empty value leaves the start tag open, so the element can still end as "/>". A null does
    // too, after gaining xsi:nil.
    if (value->vt == VT_EMPTY) return;
    // The type is an attribute, so it must be added before anything closes the start tag.
    if (tag_.isOpen && !tag_.hasXsiAttribute) appendTypeOf(*value);
    if (value->vt == VT_NULL) return;
    if (value->vt == VT_BSTR) return appendString(view(value->bstrVal));
    closeTag();
    appendValue(xml_, *value);
  });
}

HRESULT XMLWriter::Flush() noexcept {
  // The empty action checks the stream and any earlier failure. The second step then sends what is
  // left while elements are open. A start tag may go out without its bracket, which follows later
  // because tag_ still records it.
  RETURN_IF_FAILED(write([] {}));
  return attempt<IXMLWriter>([&] { flush(); });
}

HRESULT XMLWriter::LookupPrefix(BSTR uri, BSTR* prefix) noexcept {
  RETURN_IF_FAILED(clearOut(prefix));
  // For an element the default namespace counts, so the answer can be an empty prefix. E_FAIL
  // means that no usable binding exists.
  const XmlNamespaceBinding* binding = bindingOfUri(view(uri), Use::Element);
  return binding ? answer(prefix, std::string_view(binding->prefix)) : E_FAIL;
}

HRESULT XMLWriter::writeObject(IUnknown* object, XmlContext context, std::u16string_view name,
                               std::u16string_view uri) noexcept {
  // The object is serialized before its start tag is written, because that tag needs its type name
  // and must declare the prefixes that were missing from the scope.
  SerializedObject serialized;
  std::vector<XmlNamespaceBinding> missing;
  const auto prefixOf = [&](std::u16string_view wanted, const char* preferred) {
    const XmlNamespaceBinding* binding = bindingOfUri(wanted, Use::Attribute);
    if (binding && binding->prefix != kForeignTypePrefix) return binding->prefix;
    // unusedPrefix does not look into `missing`, so the preferred prefixes passed below must
    // differ from one another.
    return missing.emplace_back(XmlNamespaceBinding{unusedPrefix(preferred), std::u16string(wanted)}).prefix;
  };
  RETURN_IF_FAILED(guard([&] {
    XmlScope scope{.documentNamespace = documentNamespaceFor(context.properties.get()), .depth = open_.size()};
    scope.xsi = prefixOf(c_xml_ns_xsi, "xsi");
    scope.xsd = prefixOf(c_xml_ns_xsd, "xs");
    scope.document = prefixOf(scope.documentNamespace, "vorn");
    serialized = serializeObject(object, std::move(context), std::move(scope));
  }));
  return write([&] {
    startTag(name.empty() ? toUtf16(serialized.type) : name, uri, missing);
    // This text must begin with the rest of the start tag, including its bracket, as nothing here
    // writes one. Clearing isOpen then makes endTag write a full end tag.
    xml_ += serialized.xml;
    tag_.isOpen = false;
    endTag();
  });
}

void XMLWriter::flush() {
  // Each write is limited to INT32_MAX bytes: 5,000,000,000 bytes go out as two pieces of
  // 2,147,483,647 and one of 705,032,706.
  for (size_t at = 0; at < xml_.size() && succeeded(streamFailure_); at += INT32_MAX) {
    const size_t size = std::min<size_t>(xml_.size() - at, INT32_MAX);
    streamFailure_ = QxStreamWrite(stream_.get(), xml_.data() + at, static_cast<uint32_t>(size));
  }
  // Cleared even after a failure, since part of the text may have reached the stream and must not
  // be sent twice.
  xml_.clear();
  check(streamFailure_);
}

void XMLWriter::requireElement() const {
  if (open_.empty()) throw Failure(E_UNEXPECTED, u"No element is open.");
}

// --- Tags -----------------------------------------------------------------------------------------

void XMLWriter::startTag(std::u16string_view name, std::u16string_view uri,
                         std::span<const XmlNamespaceBinding> declarations) {
  if (open_.size() > kDeepestNesting) throw Failure(E_FAIL, u"The elements are nested too deeply for a document.");
  closeTag();
  // Both sizes are taken before the element adds anything, so endTag can cut back to them. With
  // "n:a" and "b" open, names_ is "n:ab" and the names start at 0 and 3.
  const OpenElement element = open_.emplace_back(OpenElement{names_.size(), bindings_.size()});
  // The declarations are bound before the prefix is looked up, so that an element can use a
  // namespace it declares itself.
  bindings_.insert(bindings_.end(), declarations.begin(), declarations.end());
  if (!uri.empty()) appendPrefix(names_, prefixFor(uri, Use::Element));
  appendXmlName(names_, name);
  (xml_ += '<').append(names_, element.nameAt);
  appendDeclarations(element.bindings);
  tag_ = {.isOpen = true};
}

void XMLWriter::closeTag() {
  if (tag_.isOpen) xml_ += '>';
  tag_.isOpen = false;
}

void XMLWriter::endTag() {
  const OpenElement element = open_.back();
  if (tag_.isOpen)
    xml_ += "/>";
  else
    (xml_ += "</").append(names_, element.nameAt) += '>';
  names_.resize(element.nameAt);
  bindings_.resize(element.bindings);
  open_.pop_back();
  // The parent now has a child, so its later text must not be taken for a continuation of escaped
  // text.
  tag_ = {};
}

void XMLWriter::appendString(std::u16string_view text) {
  // The first text completes the start tag, the only place where the element can be marked as
  // escaped. Later text has to follow that choice: it is escaped too if the mark is there, and is
  // refused if it would need a mark that is missing.
  if (tag_.isOpen)
    tag_ = {.isEscaped = appendXmlContent(xml_, text)};
  else if (!appendXmlText(xml_, tag_.isEscaped ? escapedForXml(text) : text))
    throw Failure(E_INVALIDARG, u"The text contains a character that XML cannot represent.");
}

void XMLWriter::appendTypeOf(const VARIANT& value) {
  const char* type = xsdTypeOf(value.vt);
  if (!type && value.vt != VT_NULL) throw Failure(DISP_E_BADVARTYPE);
  // Both prefixes are found first, because finding them may add bindings that must be declared
  // ahead of the attribute. With neither bound, a type "int" gives xmlns:xsi, xmlns:xs and then
  // xsi:type="xs:int".
  const size_t bindings = bindings_.size();
  const std::string xsi = prefixFor(c_xml_ns_xsi, Use::Attribute);
  // The type name stands in an attribute's value, where the default namespace does apply, so an
  // empty prefix will do.
  const std::string xsd = type ? prefixFor(c_xml_ns_xsd, Use::Element) : "";
  appendDeclarations(bindings);
  (xml_ += ' ') += xsi;
  if (type) {
    appendPrefix(xml_ += ":type=\"", xsd);
    xml_.append(type) += '"';
  } else {
    xml_ += ":nil=\"true\"";
  }
  tag_.hasXsiAttribute = true;
}

// --- Namespaces -----------------------------------------------------------------------------------

const XmlNamespaceBinding* XMLWriter::bindingOfPrefix(std::string_view prefix) const noexcept {
  // Searches from the innermost binding outwards, so that a redeclared prefix hides the outer one.
  for (size_t i = bindings_.size(); i-- > 0;)
    if (bindings_[i].prefix == prefix) return &bindings_[i];
  return nullptr;
}

// The pointer leads into bindings_ and is valid only until that changes, which is why prefixFor
// returns a copy of the prefix.
const XmlNamespaceBinding* XMLWriter::bindingOfUri(std::u16string_view uri, Use use) const noexcept {
  for (size_t i = bindings_.size(); i-- > 0;) {
    const XmlNamespaceBinding& each = bindings_[i];
    // memcmp is much faster than comparing UTF-16 strings, and this runs for every typed value.
    if (each.uri.size() != uri.size() || std::memcmp(each.uri.data(), uri.data(), 2 * uri.size()) != 0) continue;
    // An outer binding is unusable if its prefix has been bound again further in. If p means A
    // outside and B inside, a search for A rejects p, because the prefix now leads to the inner
    // binding.
    if ((use == Use::Element || !each.prefix.empty()) && bindingOfPrefix(each.prefix) == &each) return &each;
  }
  return nullptr;
}

// Binds an unused prefix if the namespace has none. The caller must then write the declaration.
std::string XMLWriter::prefixFor(std::u16string_view uri, Use use) {
  if (uri.empty()) return {};
  if (const XmlNamespaceBinding* binding = bindingOfUri(uri, use)) return binding->prefix;
  const char* preferred = uri == c_xml_ns_xsi ? "xsi" : uri == c_xml_ns_xsd ? "xs" : "n";
  return bindings_.emplace_back(XmlNamespaceBinding{unusedPrefix(preferred), std::u16string(uri)}).prefix;
}

std::string XMLWriter::unusedPrefix(const std::string& preferred) const {
  std::string prefix = preferred;
  // If "n" and "n1" are taken, this gives "n2". Hidden bindings count too, so a generated prefix
  // never redeclares one from an outer element.
  for (int number = 1; bindingOfPrefix(prefix); ++number) prefix = preferred + std::to_string(number);
  return prefix;
}

void XMLWriter::appendDeclarations(size_t first) {
  // Writes the bindings from `first` to the end of the stack, and nothing if none were added since
  // the caller noted the size.
  for (const auto& [prefix, uri] : std::span(bindings_).subspan(first)) {
    xml_.append(prefix.empty() ? " xmlns" : " xmlns:").append(prefix) += '=';
    appendXmlAttributeValue(xml_, uri);
  }
}

}  // namespace vorn
