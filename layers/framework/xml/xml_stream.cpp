// An XML document in memory. An aggregated memory stream holds the bytes and supplies IStream.
#include <vorn/streams.h>
#include <vorn/xml_streams.h>

#include "framework/text/utf8.h"
#include "framework/xml/xml_text.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class XMLStream final : public Implements<XMLStream, IXMLStream> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLStream, .name = u"XMLStream"};

  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    if (iid != IStream::iid && iid != ISequentialStream::iid) return Unknown::InternalQueryInterface(iid, out);
    return guard([&] { return inner().QueryInterface(iid, out); });
  }

  HRESULT LoadFromText(BSTR text) noexcept override {
    return attempt<IXMLStream>([&] {
      std::string bytes = toUtf8(view(text));
      setDeclaredEncoding(bytes, "UTF-8");
      if (bytes.size() > UINT32_MAX) throw std::bad_alloc();
      return memory()->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size()));
    });
  }
  HRESULT LoadFromFile(BSTR path) noexcept override {
    return guard([&] { return memory()->LoadFromFile(path); });
  }
  HRESULT LoadFromBytes(const VARIANT* bytes) noexcept override {
    return guard([&] { return query<IByteArrayStream>(&inner())->ImportFromVariant(bytes); });
  }
  HRESULT get_Text(BSTR* text) noexcept override {
    return produce<IXMLStream>(text, [&] {
      void* data = nullptr;
      uint32_t size = 0;
      check(memory()->GetBuffer(&data, &size));
      const std::string_view bytes(static_cast<const char*>(data), size);
      return bytes.substr(bytes.starts_with(kUtf8ByteOrderMark) ? kUtf8ByteOrderMark.size() : 0);
    });
  }
  HRESULT SaveToFile(BSTR path) noexcept override {
    return guard([&] { return memory()->SaveToFile(path); });
  }
  HRESULT get_Bytes(VARIANT* bytes) noexcept override {
    return guard([&] { return query<IByteArrayStream>(&inner())->ExportToVariant(bytes); });
  }

 private:
  // Created on first use, because the constructor cannot know whether this object is aggregated itself.
  IUnknown& inner() {
    if (!inner_)
      check(QxCreateInstance(CLSID_MemoryStream, controlling(), kAnyContext, IUnknown::iid,
                             reinterpret_cast<void**>(inner_.out())));
    return *inner_;
  }
  Ref<IByteBufferStream> memory() { return query<IByteBufferStream>(&inner()); }

  Ref<IUnknown> inner_;
};

}  // namespace vorn
