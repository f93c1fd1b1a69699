// The common code of fields and indexes as geoprocessing values. A value's text is its name, and
// IGPDescribe returns its properties by name.
#pragma once

#include <span>

#include <vorn/errors.h>
#include <vorn/geoprocessing.h>

#include "framework/text/text.h"
#include "platform/or_throw.h"
#include "platform/system/resources.h"

namespace vorn {

// Creates an object of the class and stores it in an out parameter.
template <class I>
HRESULT createInto(const Guid& clsid, I** out) noexcept {
  RETURN_IF_FAILED(clearOut(out));
  Ref<I> created;
  RETURN_IF_FAILED(create(clsid, created));
  return answer(out, created);
}

// Creates the geoprocessing message for a result. The message for a success is empty.
inline HRESULT report(HRESULT result, uint32_t textId, IGPMessage** message) noexcept {
  *message = nullptr;
  return guard([&] {
    const auto made = createOrThrow<IGPMessage>(CLSID_GPMessage);
    if (failed(result)) {
      constexpr int32_t kError = 100;
      check(made->put_Type(kError));
      check(made->put_ErrorCode(result));
      check(made->put_Description(BString(loadString(textId))));
    }
    return answer(message, made);
  });
}

// Implements IGPValue from the class's get_Name, put_Name, `valueText()` (the name member), `dataType`
// (the class id of its data type) and `setTextError` (the message id for a rejected text).
struct GeoprocessingValue {
  using Interface = IGPValue;
  template <class Self>
  struct Body : Face<Self, IGPValue> {
    HRESULT get_DataType(IGPDataType** type) noexcept override { return createInto(Self::dataType, type); }
    HRESULT TestEmpty(VARIANT_BOOL* empty) noexcept override { return answer(empty, self().valueText().empty()); }
    HRESULT Empty() noexcept override {
      return guard([&] { self().valueText() = u""; });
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

// One property that IGPDescribe::Describe returns.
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

// Implements IGPDescribe for a class without properties.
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
