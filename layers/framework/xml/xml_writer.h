// The streaming XML writer.
#pragma once

#include <span>
#include <string>
#include <vector>

#include <vorn/xml_streams.h>

#include "framework/xml/xml_objects.h"
#include "platform/component.h"

namespace vorn {

struct XmlNamespaceBinding {
  std::string prefix;
  std::u16string uri;
};

class XMLWriter final : public Implements<XMLWriter, IXMLWriter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLWriter, .name = u"XMLWriter"};

  HRESULT SetStream(IStream* stream) noexcept override;
  HRESULT StartElement(BSTR name, BSTR uri, IXMLAttributes* attributes, IXMLNamespaces* namespaces,
                       VARIANT_BOOL isEmpty) noexcept override;
  HRESULT WriteDeclaration() noexcept override;
  HRESULT WriteLineBreak() noexcept override;
  HRESULT EndElement() noexcept override;
  HRESULT WriteText(BSTR text) noexcept override;
  HRESULT WriteBytes(SAFEARRAY* bytes) noexcept override;
  HRESULT WriteValue(const VARIANT* value) noexcept override;
  HRESULT Flush() noexcept override;
  HRESULT LookupPrefix(BSTR uri, BSTR* prefix) noexcept override;

  // Writes the element of an object through its IXMLSerialize. An empty name stands for the object's type.
  HRESULT writeObject(IUnknown* object, XmlContext context, std::u16string_view name, std::u16string_view uri) noexcept;

 private:
  // What a refused call must restore, besides the lengths of the containers.
  struct TagState {
    bool isOpen = false;  // the innermost start tag lacks its closing bracket
    bool hasXsiAttribute = false;
    bool isEscaped = false;  // the innermost element has no children, and is marked with kEscaped
  };
  struct OpenElement {
    size_t nameAt;    // in names_
    size_t bindings;  // the size of bindings_ outside the element
  };

  template <class Action>
  HRESULT write(Action&& action) noexcept;
  void flush();
  void requireElement() const;

  void startTag(std::u16string_view name, std::u16string_view uri, std::span<const XmlNamespaceBinding> declarations);
  void closeTag();
  void endTag();
  void appendString(std::u16string_view text);
  void appendTypeOf(const VARIANT& value);

  enum class Use { Element, Attribute };  // an attribute cannot use the default namespace
  const XmlNamespaceBinding* bindingOfPrefix(std::string_view prefix) const noexcept;
  const XmlNamespaceBinding* bindingOfUri(std::u16string_view uri, Use use) const noexcept;
  std::string prefixFor(std::u16string_view uri, Use use);
  std::string unusedPrefix(const std::string& preferred) const;
  void appendDeclarations(size_t first);

  Ref<IStream> stream_;
  HRESULT streamFailure_ = S_OK;
  std::string xml_;    // output that the stream has not received yet
  std::string names_;  // the qualified names of the open elements, concatenated
  std::vector<OpenElement> open_;
  std::vector<XmlNamespaceBinding> bindings_;  // outermost first
  TagState tag_;
};

}  // namespace vorn
