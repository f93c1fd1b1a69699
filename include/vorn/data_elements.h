// The catalog's description of a class: the domain that each subtype assigns to each field.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IArray;

struct ISubtypeFieldInfo : IUnknown {
  static constexpr Guid iid{"8D4E27B1-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
};
inline constexpr Guid CLSID_SubtypeFieldInfo{"F5351B60-2A69-4789-B36C-672FF6297718"};

// The field settings of one subtype. The array is read and written as a whole; null means empty.
struct ISubtypeFieldInfos : IUnknown {
  static constexpr Guid iid{"8D4E27B2-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldInfos(IArray** infos) noexcept = 0;
  virtual HRESULT putref_FieldInfos(IArray* infos) noexcept = 0;
};

// The subtypes in a class's description. The array is read and written as a whole; null means empty.
struct IDataElementSubtypes : IUnknown {
  static constexpr Guid iid{"8D4E27B3-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_Subtypes(IArray** subtypes) noexcept = 0;
  virtual HRESULT putref_Subtypes(IArray* subtypes) noexcept = 0;
};

}  // namespace vorn
