// The XML pull reader.
#pragma once

#include <memory>

#include <vorn/xml_streams.h>

#include "framework/xml/xml_objects.h"
#include "platform/component.h"

namespace vorn {

class XmlCursor;

class XMLReader final : public Implements<XMLReader, IXMLReader> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLReader, .name = u"XMLReader"};

  XMLReader();
  ~XMLReader() override;

  HRESULT SetStream(IStream* stream) noexcept override;
  HRESULT get_LocalName(BSTR* name) noexcept override;
  HRESULT get_Text(BSTR* text) noexcept override;
  HRESULT get_Value(VARIANT* value) noexcept override;
  HRESULT get_AttributeCount(int32_t* count) noexcept override;
  HRESULT GetAttribute(int32_t index, BSTR* localName, BSTR* value) noexcept override;
  HRESULT get_HasElement(VARIANT_BOOL* hasElement) noexcept override;
  HRESULT NextElement() noexcept override;
  HRESULT EnterElement() noexcept override;
  HRESULT LeaveElement() noexcept override;

  // Both throw if there is no current element. The results are valid until the reader moves.
  const XmlElement& currentElement() const;
  const XmlElements& readTree();

 private:
  XmlCursor& cursor() const;

  std::unique_ptr<XmlCursor> cursor_;
};

}  // namespace vorn
