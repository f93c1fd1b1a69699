// The common code of the geoprocessing data types of fields and indexes. A data type names, creates and
// validates values of one class.
#pragma once

#include <vorn/class_ids.h>

#include "framework/cloning/cloning.h"
#include "resources/texts.h"
#include "schema/gp_value.h"

namespace vorn {

// Implements IGPDataType from the class's `displayName` (a string resource id), `valueClass` and
// `controlClass`.
struct GeoprocessingDataType {
  using Interface = IGPDataType;
  template <class Self>
  struct Body : Face<Self, IGPDataType> {
    HRESULT get_Name(BSTR* name) noexcept override { return answer(name, std::u16string_view(Self::about.name)); }
    HRESULT get_DisplayName(BSTR* name) noexcept override { return answer(name, loadString(Self::displayName)); }
    HRESULT get_ControlCLSID(Guid* clsid) noexcept override { return answer(clsid, Self::controlClass); }
    HRESULT get_FullName(IUnknown** name) noexcept override { return createInto(kNameClass, name); }
    HRESULT get_HelpFile(BSTR* file) noexcept override { return answer(file, u"vorn_DataTypes.hlp"); }
    HRESULT get_HelpContext(int32_t* context) noexcept override { return answer(context, 0); }
    HRESULT get_MetadataFile(BSTR* file) noexcept override { return answer(file, u""); }
    HRESULT CreateValue(BSTR text, IGPValue** value) noexcept override {
      RETURN_IF_FAILED(clearOut(value));
      Ref<IGPValue> created;
      RETURN_IF_FAILED(create(Self::valueClass, created));
      RETURN_IF_FAILED(created->SetText(text, nullptr));
      return answer(value, created);
    }
    HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) noexcept override {
      if (!type || !message) return E_POINTER;
      const HRESULT result = implementationOf<Self>(type) ? S_OK : E_INVALIDARG;
      return report(result, getMessageId(result), message);
    }
    HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) noexcept override {
      if (!value || !message) return E_POINTER;
      if (domain) return E_NOTIMPL;
      Ref<IGPDataType> type;
      RETURN_IF_FAILED(value->get_DataType(type.out()));
      return ValidateDataType(type.get(), message);
    }

   private:
    static constexpr Guid kNameClass{"64A3EBFB-6DEC-45DF-86A5-5BE541C5DBB6"};
  };
};

// Implements IClone for a data type. Unlike Cloned, IsIdentical returns S_OK, not S_FALSE, when the objects differ.
struct ClonedDataType {
  using Interface = IClone;
  template <class Self>
  struct Body : Cloned::Body<Self> {
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      return other ? answer(identical, sameObject<IClone>(this, other)) : E_POINTER;
    }
  };
};

}  // namespace vorn
