// The values of a record. They can be written to XML only: the record writes its stream itself.
#include <vorn/class_ids.h>

#include "framework/collections/xml_array.h"
#include "platform/values/variant.h"
#include "records/values/value_exchange.h"

namespace vorn {

// Gives XMLArray the element type. It has the id and the methods of IVariantArray.
struct IValueArray : IVariantArray {
  using Element = VARIANT;
};

class ValueArray final : public XMLArray<ValueArray, IValueArray> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ValueArray, .name = u"ARRAY_INTERFACE", .xmlType = u"ArrayOfValue"};
  static constexpr int32_t minimumVersion = 1;
  static constexpr BSTR elementName = u"Value"_bstr, arrayType = u"ArrayOfValue"_bstr;

  HRESULT put_Element(int32_t index, const VARIANT* value) noexcept override {
    return value ? Replace(index, *value) : E_POINTER;
  }
  HRESULT Add(const VARIANT* value) noexcept override { return Insert(-1, value); }
  HRESULT Insert(int32_t index, const VARIANT* value) noexcept override {
    return value ? XMLArray::Insert(index, *value) : E_POINTER;
  }

  static HRESULT CopyElement(const VARIANT& source, VARIANT& copy) noexcept { return copyToNew(&copy, source); }
  static void ReleaseElement(VARIANT& value) noexcept { static_cast<void>(VariantClear(&value)); }

  static HRESULT WriteElementXML(IXMLSerializeData* data, const VARIANT& value) noexcept {
    if (value.vt != VT_UNKNOWN) return data->AddVariant(elementName, &value);
    return guard([&] {
      const auto substitute = xmlSubstitute(value, propertiesOf(*data).get(), WithoutRasterWorkspace::Fail);
      return data->AddVariant(elementName, substitute ? &*substitute : &value);
    });
  }
  static HRESULT ReadElementXML(IXMLSerializeData* data, int32_t index, VARIANT& element) noexcept {
    return guard([&] {
      Variant value;
      check(data->GetVariant(index, value.out()));
      if (!isPlain(value.vt)) resolveXmlSubstitute(value, propertiesOf(*data).get());
      element = value.detach();
    });
  }

  static HRESULT SaveElement(IStream*, int32_t, const VARIANT&) noexcept { return E_NOTIMPL; }
  static HRESULT LoadElement(IStream*, VARIANT&) noexcept { return E_NOTIMPL; }
  static HRESULT WriteElementJSON(IPropertySet*, IJSONArray*, const VARIANT&) noexcept { return E_NOTIMPL; }
  static HRESULT ReadElementJSON(IPropertySet*, IJSONArray*, int32_t, VARIANT&) noexcept { return E_NOTIMPL; }

 private:
  static Ref<IPropertySet> propertiesOf(IXMLSerializeData& data) {
    return ask(data, &IXMLSerializeData::get_Properties);
  }
};

}  // namespace vorn
