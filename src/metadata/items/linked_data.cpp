// The thumbnail and the documentation of an item. Each is a link, the bytes of a file, or both.
#include <vorn/class_ids.h>
#include <vorn/item_info.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "platform/values/byte_array.h"

namespace vorn {
namespace {

// `Own` are the class's own interfaces. Loading a form without bytes keeps the previous ones.
template <class Self, int32_t OldestNamespace, class... Own>
class LinkedData : public Implements<Self, Own..., XmlDocumented, SinceXmlNamespace<OldestNamespace>, Streamed,
                                     Also<IPersist, IPersistStream>, SinceDocumentVersion<4>> {
 public:
  static const StreamForm<Self> streamForm;
  static const DocumentForm<Self> documentForm;

  HRESULT get_URL(BSTR* url) noexcept override { return answer(url, url_); }
  // A null URL goes on to `set` here; ThumbnailInfo refuses it before it gets this far.
  HRESULT put_URL(BSTR url) noexcept override { return this->set(url_, url); }
  // The output is cleared first, so an object without bytes answers S_OK with a null array.
  // Otherwise the caller gets a new array and owns it: without `detach` the temporary Variant
  // would destroy it on return.
  HRESULT get_EmbeddedData(SAFEARRAY** bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    return bytes_.empty() ? S_OK : guard([&] { *bytes = byteArrayOf(bytes_).detach().parray; });
  }
  // A null array, or one whose elements are not VT_UI1, succeeds and keeps the present bytes. A
  // byte array with no elements replaces them with nothing.
  HRESULT put_EmbeddedData(SAFEARRAY** bytes) noexcept override {
    if (!bytes) return E_POINTER;
    this->dirty_ = true;
    return holdsBytes(*bytes) ? keepBytes(**bytes) : S_OK;
  }

  // The form begins with a 16-bit version. With fewer than two bytes left there is none to read,
  // so the stream is answered like one with a refused version.
  HRESULT Load(IStream* stream) noexcept override {
    if (stream && bytesLeft(stream) < sizeof(int16_t)) return refuseVersion();
    return Streamed::Body<Self>::Load(stream);
  }
  // An empty URL is never written, so a document without the element means an empty URL. Without
  // this clearing, the URL from before the load would survive.
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (data) url_.clear();
    return XmlDocumented::Body<Self>::Deserialize(data);
  }

 private:
  static bool holdsBytes(const SAFEARRAY* array) noexcept { return array && array->type == VT_UI1; }
  // Requires an array that passed holdsBytes: `count` is used as a number of bytes, which is right
  // only for one-byte elements.
  HRESULT keepBytes(const SAFEARRAY& array) noexcept {
    const auto* first = static_cast<const uint8_t*>(array.data);
    return guard([&] { bytes_.assign(first, first + array.count); });
  }

  // A 32-bit count precedes the bytes. A negative count fails before anything is allocated, and
  // zero leaves `bytes_` untouched.
  static HRESULT loadBytes(Self& self, IStream* stream) noexcept {
    int32_t count = 0;
    RETURN_IF_FAILED(read(stream, count));
    if (count < 0) return E_FAIL;
    return count == 0 ? S_OK : guard([&] { self.bytes_ = readBlock<std::vector<uint8_t>>(stream, count); });
  }
  // The temporary array lives until the end of the return expression, so it outlasts the
  // AddByteArray call.
  static HRESULT serializeBytes(const Self& self, const DocumentPlace& place, const ElementName& name) noexcept {
    if (self.bytes_.empty()) return S_OK;
    return guard([&] { return place.xml()->AddByteArray(name.xml, byteArrayOf(self.bytes_).parray); });
  }
  // A missing element is a success and changes nothing, but an element that holds no byte array is
  // an error. The result is kept in a variable because the array has to be destroyed on both
  // paths.
  static HRESULT deserializeBytes(Self& self, const DocumentPlace& place, const ElementName& name) noexcept {
    int32_t index = 0;
    if (place.xml()->Find(name.xml, &index) != S_OK) return S_OK;
    SAFEARRAY* array = nullptr;
    RETURN_IF_FAILED(place.xml()->GetByteArray(index, &array));
    const HRESULT result = holdsBytes(array) ? self.keepBytes(*array) : E_INVALIDARG;
    if (array) static_cast<void>(SafeArrayDestroy(array));
    return result;
  }

  std::u16string url_;
  std::vector<uint8_t> bytes_;
};

// The order here is the stream layout: the bytes, then the URL. Swapping them would make existing
// streams unreadable.
template <class Self, int32_t OldestNamespace, class... Own>
const StreamForm<Self> LinkedData<Self, OldestNamespace, Own...>::streamForm(
    {1}, {typename StreamForm<Self>::Item(&LinkedData::bytes_).reading(loadBytes), &LinkedData::url_});

template <class Self, int32_t OldestNamespace, class... Own>
const DocumentForm<Self> LinkedData<Self, OldestNamespace, Own...>::documentForm = {
    typename DocumentForm<Self>::Element(u"URL", nullptr, &LinkedData::url_)
        .when([](const Self& self, const DocumentPlace&) { return !self.url_.empty(); }),
    {u"EmbeddedData", nullptr, serializeBytes, deserializeBytes},
};

}  // namespace

class ThumbnailInfo final : public LinkedData<ThumbnailInfo, 3, IThumbnailInfo, IThumbnailInfoImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ThumbnailInfo, .name = u"ThumbnailInfo", .xmlType = u"ThumbnailInfo"};

  HRESULT put_URL(BSTR url) noexcept override { return url ? LinkedData::put_URL(url) : E_INVALIDARG; }
  HRESULT get_ReservedValue(int16_t* value) noexcept override { return answer(value, reservedValue_); }
  HRESULT put_ReservedValue(int16_t value) noexcept override { return store(reservedValue_, value); }

 private:
  // Neither form lists this value, so it is not saved with the thumbnail.
  int16_t reservedValue_ = 0;
};

class DocumentationInfo final : public LinkedData<DocumentationInfo, 4, IDocumentationInfo> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_DocumentationInfo, .name = u"DocumentationInfo", .xmlType = u"DocumentationInfo"};
};

}  // namespace vorn
