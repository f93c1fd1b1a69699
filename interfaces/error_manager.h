// Messages of failures, and the chain of them that is a thread's error information.
#pragma once

#include "interfaces/class_ids.h"
#include "interfaces/unknown.h"

namespace vorn {

struct IFDOErrorManager : IUnknown {
  static constexpr Guid iid{"7173AE81-241B-11D3-80B2-00C04F686238"};
  virtual HRESULT GetErrorDescription(HRESULT code, BSTR* message) noexcept = 0;
  // Both return the code that they are given.
  virtual HRESULT ChainError(HRESULT code, const Guid& iid, BSTR text) noexcept = 0;
  virtual HRESULT ChainErrorEx(HRESULT code, const Guid* clsid, BSTR source, const Guid& iid,
                               BSTR description) noexcept = 0;
  virtual HRESULT ClearError() noexcept = 0;
};

}  // namespace vorn
