// The values and data types of geoprocessing. Fields and indexes are such values.
#pragma once

#include <vorn/serialize.h>
#include <vorn/unknown.h>

namespace vorn {

// Defines the COM interfaces through which geoprocessing values are created, checked, converted
// and described. A data type makes values from text and validates them, and a value leads back to
// its type through get_DataType. Validation and SetText can hand back a message object, separate
// from their HRESULT. The order of the methods is the binary layout that callers compile against,
// so adding or moving one calls for a new interface with its own iid.
struct IGPDomain;
struct IGPValue;

struct IGPMessage : IUnknown {
  static constexpr Guid iid{"93D8ACCB-3A6E-4FA2-B283-197EE5D0E334"};
  virtual HRESULT get_Type(int32_t* type) noexcept = 0;  // 100 means an error
  virtual HRESULT put_Type(int32_t type) noexcept = 0;
  virtual HRESULT get_ErrorCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_ErrorCode(int32_t code) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
};
inline constexpr Guid CLSID_GPMessage{"FD0BB2D3-6C4E-43AF-B084-A806A6C8E66E"};

struct IGPDataType : IUnknown {
  static constexpr Guid iid{"172A93A9-AFC1-432D-8F04-54B7309BA432"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_DisplayName(BSTR* name) noexcept = 0;
  virtual HRESULT get_ControlCLSID(Guid* clsid) noexcept = 0;
  virtual HRESULT get_FullName(IUnknown** name) noexcept = 0;
  virtual HRESULT get_HelpFile(BSTR* file) noexcept = 0;
  virtual HRESULT get_HelpContext(int32_t* context) noexcept = 0;
  virtual HRESULT get_MetadataFile(BSTR* file) noexcept = 0;
  virtual HRESULT CreateValue(BSTR text, IGPValue** value) noexcept = 0;
  virtual HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) noexcept = 0;
  // `domain` must be null (E_NOTIMPL).
  virtual HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) noexcept = 0;
};

struct IGPValue : IUnknown {
  static constexpr Guid iid{"92EE08B6-C757-4178-803C-67CD665AC801"};
  virtual HRESULT get_DataType(IGPDataType** type) noexcept = 0;
  // The answer is in `empty`, not in the HRESULT. VARIANT_TRUE is -1, so compare with
  // VARIANT_FALSE and not with 1.
  virtual HRESULT TestEmpty(VARIANT_BOOL* empty) noexcept = 0;
  virtual HRESULT Empty() noexcept = 0;
  virtual HRESULT GetText(BSTR* text) noexcept = 0;
  virtual HRESULT SetText(BSTR text, IGPMessage** message) noexcept = 0;
  // Takes an object that the caller supplies and does not return a new one, so create `json`
  // first.
  virtual HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept = 0;
  virtual HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept = 0;
};

struct IGPDescribe : IUnknown {
  static constexpr Guid iid{"63C74CF4-C042-433E-840D-C66B6C813031"};
  // One method serves properties of different types, so check the type of the VARIANT before
  // reading it, and release it with VariantClear.
  virtual HRESULT Describe(BSTR property, VARIANT* value) noexcept = 0;
};

// Supplies the names of an enumeration's values, such as the field types.
struct ITypeNameProvider : IUnknown {
  static constexpr Guid iid{"BD65B611-AA51-462F-A11A-B0BA223D9E9C"};
  virtual HRESULT GetValueName(int32_t value, BSTR* name) noexcept = 0;
};
inline constexpr Guid CLSID_TypeNameProvider{"48F71B4D-72CE-42AA-A45C-5C180F6E78E8"};

struct IGPChoiceList : IUnknown {
  static constexpr Guid iid{"1A4B7A52-E1D9-4AB8-A741-70467CBF9F5F"};
  // The choices come back as a plain IUnknown, so the caller must query for the interface it
  // needs.
  virtual HRESULT ListChoices(IUnknown* context, IUnknown* filter, IUnknown** choices) noexcept = 0;
};
inline constexpr Guid CLSID_FieldTypeChoiceList{"3E103003-9A7A-4CEF-9E86-2F76FC3E58FA"};

}  // namespace vorn
