// The settings with which a dataset is registered for archiving.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// The library stores these values for its callers and does not interpret them.
struct IArchiveRegistrationInfo : IUnknown {
  static constexpr Guid iid{"8E098725-E09B-4580-A4E1-30344372B0B0"};
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text3(BSTR text) noexcept = 0;
  virtual HRESULT get_Text4(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text4(BSTR text) noexcept = 0;
  virtual HRESULT get_Text5(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text5(BSTR text) noexcept = 0;
  virtual HRESULT get_Date(VARIANT* date) noexcept = 0;
  virtual HRESULT put_Date(const VARIANT* date) noexcept = 0;  // VT_DATE, VT_NULL or VT_EMPTY, or E_INVALIDARG
};
struct IArchiveRegistrationInfoImpl : IArchiveRegistrationInfo {
  static constexpr Guid iid{"3112504B-A3C5-4729-AC3A-E2ABCD29E260"};
};

}  // namespace vorn
