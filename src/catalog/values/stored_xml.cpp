#include "catalog/values/stored_xml.h"

#include <vorn/xml_streams.h>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

Ref<IXMLStream> newXmlStream() { return createOrThrow<IXMLStream>(CLSID_XMLStream); }

Ref<IXMLStream> xmlStreamOf(const VARIANT& bytes) {
  const auto stream = newXmlStream();
  check(stream->LoadFromBytes(&bytes));
  return stream;
}

}  // namespace

Variant storedObject(IUnknown& object, std::initializer_list<const char16_t*> flags) {
  const auto stream = newXmlStream();
  const auto writer = createOrThrow<IXMLWriter>(CLSID_XMLWriter);
  const auto options = createOrThrow<IXMLFlags>(CLSID_XMLFlags);
  for (const char16_t* flag : flags) check(options->SetFlag(BString(flag), VARIANT_TRUE));
  check(writer->SetStream(queryOrThrow<IStream>(stream).get()));
  check(createOrThrow<IXMLSerializer>(CLSID_XMLSerializer)
            ->WriteObject(writer.get(), nullptr, options.get(), nullptr, nullptr, &object));
  return ask(*stream, &IXMLStream::get_Bytes);
}

Ref<IUnknown> readStoredObject(const VARIANT& bytes) {
  const auto reader = createOrThrow<IXMLReader>(CLSID_XMLReader);
  check(reader->SetStream(queryOrThrow<IStream>(xmlStreamOf(bytes)).get()));
  Ref<IUnknown> object;
  check(createOrThrow<IXMLSerializer>(CLSID_XMLSerializer)->ReadObject(reader.get(), nullptr, nullptr, object.out()));
  return object;
}

Variant storedText(BSTR xml) {
  const auto stream = newXmlStream();
  check(stream->LoadFromText(xml));
  return ask(*stream, &IXMLStream::get_Bytes);
}

BString readStoredText(const VARIANT& bytes) { return ask(*xmlStreamOf(bytes), &IXMLStream::get_Text); }

}  // namespace vorn::catalog
