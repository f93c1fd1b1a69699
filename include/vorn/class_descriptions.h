// Class descriptions supply the defaults for a new table or feature class. They are the classes of the component
// category CATID_ObjectClassDescriptions: QxGetClassOfCategory (unknown.h) lists them, and QxRegisterClassInCategory
// adds a host's own.
#pragma once

#include <vorn/schema.h>

namespace vorn {

struct IUID;

struct IObjectClassDescription : IUnknown {
  static constexpr Guid iid{"6A68BEBC-8B1B-11D2-A06C-0000F877EBD6"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;
  virtual HRESULT get_ModelName(BSTR* name) noexcept = 0;
  virtual HRESULT get_DefaultFlag(VARIANT_BOOL* flag) noexcept = 0;
  virtual HRESULT get_InstanceCLSID(IUID** clsid) noexcept = 0;        // the class of the row objects
  virtual HRESULT get_ClassExtensionCLSID(IUID** clsid) noexcept = 0;  // null if none
  virtual HRESULT get_RequiredFields(IFields** fields) noexcept = 0;
};
struct IFeatureClassDescription : IUnknown {
  static constexpr Guid iid{"6A68BEBE-8B1B-11D2-A06C-0000F877EBD6"};
  virtual HRESULT get_FeatureType(uint32_t* type) noexcept = 0;  // kSimpleFeatureType
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
};
// Marks the descriptions that this library provides.
struct IVORNDefaultObjectClassDescription : IUnknown {
  static constexpr Guid iid{"7AA14D68-6C44-11D3-9FFF-00C04F6BC626"};
};

}  // namespace vorn
