// A list of objects, which may be null. Its XML type is "ArrayOf" followed by the element type.
#include <string>
#include <vector>

#include <vorn/collections.h>
#include <vorn/serialize.h>

#include "framework/documents/document.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class Array final : public Implements<Array, IArray, IArrayElementType, IXMLSerialize> {
 public:
  // xmlType is only a prefix: this class reads every "ArrayOf..." type that has no class of its own.
  static constexpr ClassInfo about{.clsid = CLSID_Array, .name = u"Array", .xmlType = u"ArrayOf"};

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, elements_.size()); }
  HRESULT get_Element(int32_t index, IUnknown** element) noexcept override {
    RETURN_IF_FAILED(clearOut(element));
    return has(index) ? answer(element, elements_[index]) : E_INVALIDARG;
  }
  HRESULT Add(IUnknown* element) noexcept override {
    return guard([&] { elements_.emplace_back(element); });
  }
  HRESULT Remove(int32_t index) noexcept override {
    if (!has(index)) return E_INVALIDARG;
    elements_.erase(elements_.begin() + index);
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    elements_.clear();
    return S_OK;
  }

  HRESULT put_TypeName(BSTR name) noexcept override { return keep(elementType_, name); }
  HRESULT put_TypeNamespaceURI(BSTR uri) noexcept override { return keep(namespace_, uri); }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return guard([&] {
      check(data->put_TypeName(BString(about.xmlType + elementType_)));
      check(data->put_TypeNamespaceURI(BString(namespace_)));
      const BString name(elementType_.empty() ? u"Element" : elementType_);
      for (const auto& element : elements_) check(data->AddObject(name, element.get()));
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return guard([&] {
      BString arrayType, uri;
      int32_t count = 0;
      check(data->get_TypeName(arrayType.out()));
      check(data->get_TypeNamespaceURI(uri.out()));
      check(data->get_Count(&count));
      std::u16string type = arrayType.str();
      if (type.starts_with(about.xmlType)) type.erase(0, std::u16string_view(about.xmlType).size());
      std::vector<Ref<IUnknown>> loaded;
      for (int32_t i = 0; i < count; ++i) check(data->GetObject(i, uri, BString(type), loaded.emplace_back().out()));
      elements_ = std::move(loaded);
      elementType_ = std::move(type);
      // Every document writes types of the newest namespace in its own. If the array kept the namespace of an older
      // document, a newer document would write that one.
      const bool isOwn = uri.view() == XmlNamespaceUtil::GetDocumentNamespace(data);
      namespace_ = isOwn ? std::u16string_view(c_xml_ns_vorn) : uri.view();
    });
  }

 private:
  bool has(int32_t index) const noexcept { return size_t(index) < elements_.size(); }

  std::vector<Ref<IUnknown>> elements_;
  std::u16string elementType_;
  std::u16string namespace_ = c_xml_ns_vorn;
};

}  // namespace vorn
