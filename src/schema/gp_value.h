// What fields and indexes share as geoprocessing values: their text is their name, and they tell of
// themselves by property name.
#pragma once

#include <span>

#include <vorn/errors.h>
#include <vorn/geoprocessing.h>

#include "framework/text/text.h"
#include "platform/system/resources.h"

namespace vorn {

// How an operation went, in the framework's words: a message without a text says that all is well.
inline HRESULT report(HRESULT result, uint32_t textId, IGPMessage** message) noexcept {
  *message = nullptr;
  const auto made = create<IGPMessage>(CLSID_GPMessage);
  if (!made) return E_FAIL;
  if (failed(result)) {
    constexpr int32_t kError = 100;
    static_cast<void>(made->put_Type(kError));
    static_cast<void>(made->put_ErrorCode(result));
    static_cast<void>(made->put_Description(BString(loadString(textId))));
  }
  return answer(message, made);
}

// IGPValue, from the class's get_Name, put_Name and `valueText` (the member behind them), `dataType`
// (the class id of its data type) and `setTextError` (the message for a text that it refuses).
struct GeoprocessingValue {
  using Interface = IGPValue;
  template <class Self>
  struct Body : Face<Self, IGPValue> {
    HRESULT get_DataType(IGPDataType** type) noexcept override {
      if (!type) return E_POINTER;
      Ref<IGPDataType> created;
      const HRESULT result = create(Self::dataType, created);
      *type = created.detach();
      return result;
    }
    HRESULT TestEmpty(VARIANT_BOOL* empty) noexcept override { return answer(empty, self().valueText().empty()); }
    HRESULT Empty() noexcept override {
      self().valueText() = u"";
      return S_OK;
    }
    HRESULT GetText(BSTR* text) noexcept override { return self().get_Name(text); }
    HRESULT SetText(BSTR text, IGPMessage** message) noexcept override {
      const HRESULT result = self().put_Name(text);
      if (message) RETURN_IF_FAILED(report(result, Self::setTextError, message));
      return result;
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      if constexpr (kHasJson<Self>) return document(self()).SerializeJSONObject(options, json);
      return E_NOTIMPL;
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      if constexpr (kHasJson<Self>) return document(self()).DeserializeJSONObject(options, json);
      return E_NOTIMPL;
    }

   private:
    Self& self() { return static_cast<Self&>(*this); }
    template <class T>
    static constexpr bool kHasJson = std::is_base_of_v<IJSONObjectSerialize, T>;
    template <class T>
    static IJSONObjectSerialize& document(T& self) {
      return static_cast<Face<T, IJSONObjectSerialize>&>(self);
    }
  };
};

// What IGPDescribe answers for one name.
template <class Self>
struct Property {
  std::u16string_view name;
  Variant (*value)(Self&);
};
template <class Self>
HRESULT describe(Self& self, std::span<const Property<Self>> properties, BSTR name, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  VariantInit(value);
  for (const Property<Self>& each : properties)
    if (MerivalUtil::CompareFoldCase(each.name, view(name)) == 0)
      return guard([&] { *value = each.value(self).detach(); });
  return error::PropertyNotFound;
}

// IGPDescribe for those who have nothing to tell.
struct Undescribed {
  using Interface = IGPDescribe;
  template <class Self>
  struct Body : Face<Self, IGPDescribe> {
    HRESULT Describe(BSTR name, VARIANT* value) noexcept override {
      return describe<Self>(static_cast<Self&>(*this), {}, name, value);
    }
  };
};

}  // namespace vorn
