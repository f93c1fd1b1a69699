/*
 * Makes a copy of an object by a round trip through a memory stream or an XML text, and hands back
 * the loaded object; a failed step ends the copy at once.
 */
#include "core/persistence/copies.h"

#include <vorn/collections.h>

#include "framework/streams/stream.h"
#include "platform/answer.h"

namespace vorn {

HRESULT CloneThroughStream(IUnknown* object, IUnknown** copy) noexcept {
  if (!query<IPersistStream>(object)) return E_INVALIDARG;
  return produce(copy, [&] {
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    check(SaveObject(object, stream.get(), true));
    // Writing leaves the position behind the last byte, so without this step the read would start
    // at the end.
    check(stream->Seek(0, SeekFrom::Start, nullptr));
    Ref<IUnknown> loaded;
    check(read(stream.get(), loaded));
    return loaded;
  });
}

HRESULT CopyThroughXml(IUnknown* object, std::initializer_list<std::u16string_view> options, IUnknown** copy) noexcept {
  return produce(copy, [&] {
    Ref<IPropertySet> properties;
    check(create(CLSID_PropertySet, properties));
    const Variant uri(c_xml_ns_vorn_classic), isSet(true);
    check(properties->SetProperty(BString(c_xml_doc_ns_property), &uri));
    for (const std::u16string_view option : options) check(properties->SetProperty(BString(option), &isSet));
    std::string xml;
    // The writer and the reader get the same property set, so both work under the same options.
    check(saveXml(object, u"Copy", properties.get(), xml));
    Ref<IUnknown> loaded;
    check(loadXml(xml, properties.get(), loaded));
    return loaded;
  });
}

}  // namespace vorn
