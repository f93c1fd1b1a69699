// Writers and readers on XML documents in memory.
#pragma once

#include <string>
#include <string_view>

#include <vorn/streams.h>
#include <vorn/xml_streams.h>

#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

struct XmlOutput {
  const Ref<IXMLStream> document = create<IXMLStream>(CLSID_XMLStream);
  const Ref<IXMLWriter> writer = create<IXMLWriter>(CLSID_XMLWriter);

  XmlOutput() { check(writer->SetStream(query<IStream>(document).get())); }
  HRESULT start(const char16_t* name, const char16_t* uri = nullptr, IXMLAttributes* attributes = nullptr,
                IXMLNamespaces* namespaces = nullptr) const {
    return writer->StartElement(BString(name), BString(uri), attributes, namespaces, VARIANT_FALSE);
  }
  std::string text() const { return toUtf8(ask(*document, &IXMLStream::get_Text).view()); }
};

// Returns a reader on the root element. Throws if the start of the document is refused.
inline Ref<IXMLReader> readerOf(std::string_view xml) {
  const auto reader = create<IXMLReader>(CLSID_XMLReader);
  check(reader->SetStream(memoryStreamOf(xml).get()));
  return reader;
}

}  // namespace vorn
