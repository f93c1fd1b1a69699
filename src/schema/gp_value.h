// What fields and indexes share as geoprocessing values: their text is their name.
#pragma once

#include <span>

#include "core/persistence.h"
#include "interfaces/geoprocessing.h"
#include "platform/resources.h"

namespace vorn {

// IGPValue, from the class's get_Name and put_Name, `dataType` (the class id of its data type) and
// `setTextError` (the message for a text that it refuses).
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
    HRESULT TestEmpty(VARIANT_BOOL* empty) noexcept override {
      BString text;
      RETURN_IF_FAILED(self().get_Name(text.out()));
      return answer(empty, text.empty());
    }
    HRESULT Empty() noexcept override { return self().put_Name(BString(u"")); }
    HRESULT GetText(BSTR* text) noexcept override { return self().get_Name(text); }
    HRESULT SetText(BSTR text, IGPMessage** message) noexcept override {
      const HRESULT result = self().put_Name(text);
      if (!message) return result;
      *message = nullptr;
      const auto report = create<IGPMessage>(CLSID_GPMessage);
      if (!report) return E_FAIL;
      if (failed(result)) {
        constexpr int32_t kError = 100;
        static_cast<void>(report->put_Type(kError));
        static_cast<void>(report->put_ErrorCode(result));
        static_cast<void>(report->put_Description(BString(loadString(Self::setTextError))));
      }
      *message = Ref(report).detach();
      return result;
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      return document().SerializeJSONObject(options, json);
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      return document().DeserializeJSONObject(options, json);
    }

   private:
    Self& self() { return static_cast<Self&>(*this); }
    IJSONObjectSerialize& document() { return static_cast<Face<Self, IJSONObjectSerialize>&>(self()); }
  };
};

}  // namespace vorn
