// A list of strings.
#include <string>
#include <vector>

#include <vorn/collections.h>

#include "framework/cloning/stream_clone.h"
#include "framework/documents/document.h"
#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Holds the strings in the order they were added, duplicates included. Load and Deserialize fill a
// separate list and swap it in at the end, so a failure leaves the old strings in place.
class StringArray final : public Implements<StringArray, IStringArray, IPersistStream, Also<IPersist, IPersistStream>,
                                            IXMLSerialize, QXClone> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StringArray, .name = u"StringArray", .xmlType = u"ArrayOfString"};

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, strings_.size()); }
  HRESULT get_Element(int32_t index, BSTR* element) noexcept override {
    if (!element) return E_POINTER;
    // The cast also rejects negative indexes: -1 becomes the largest size_t value, which is never
    // below the size.
    return size_t(index) < strings_.size() ? answer(element, strings_[index]) : E_INVALIDARG;
  }
  HRESULT Add(BSTR element) noexcept override {
    return guard([&] {
      strings_.emplace_back(view(element));
      dirty_ = true;
    });
  }
  // Marks the list dirty even if it was already empty.
  HRESULT RemoveAll() noexcept override {
    strings_.clear();
    dirty_ = true;
    return S_OK;
  }

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, about.clsid); }
  HRESULT IsDirty() noexcept override { return dirty_ ? S_OK : S_FALSE; }
  // The size is not offered in advance, so a caller needs a stream that can grow.
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }
  // Writes the version as 16 bits, the count as 32 bits and then each string. Load depends on
  // exactly this order and these widths.
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
    RETURN_IF_FAILED(write(stream, kStreamVersion));
    RETURN_IF_FAILED(write(stream, static_cast<uint32_t>(strings_.size())));
    for (const std::u16string& text : strings_) RETURN_IF_FAILED(write(stream, text));
    // An early return above skips this line, so a list that was only partly written still counts
    // as dirty.
    if (clearDirty) dirty_ = false;
    return S_OK;
  }
  HRESULT Load(IStream* stream) noexcept override {
    int16_t version = 0;
    uint32_t count = 0;
    RETURN_IF_FAILED(read(stream, version));
    if (version > kStreamVersion) return refuseVersion();
    RETURN_IF_FAILED(read(stream, count));
    return guard([&] {
      std::vector<std::u16string> loaded;  // not reserved: the count is untrusted
      // Each string is read straight into a new last element. A count larger than the stream's
      // content ends at the first failed read instead of causing one huge allocation up front.
      for (; count > 0; --count) check(read(stream, loaded.emplace_back()));
      strings_ = std::move(loaded);
      dirty_ = false;
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return guard([&] {
      check(data->put_TypeName(BString(about.xmlType)));
      check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
      const BString name(u"String");
      for (const std::u16string& text : strings_) check(data->AddString(name, BString(text)));
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    return guard([&] {
      std::vector<std::u16string> loaded;
      // Each item becomes one string, whatever its element name is. The position in the document
      // becomes the index in the list.
      for (int32_t i = 0; i < count; ++i) {
        BString text;
        check(data->GetString(i, text.out()));
        loaded.emplace_back(text.view());
      }
      strings_ = std::move(loaded);
      // The list now differs from any stream it was loaded from, so IsDirty must report a change.
      dirty_ = true;
    });
  }

 private:
  static constexpr int16_t kStreamVersion = 1;

  std::vector<std::u16string> strings_;
  bool dirty_ = false;
};

}  // namespace vorn
