// Error messages, and the chain of errors that makes up a thread's error information.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IFDOErrorManager : IUnknown {
  static constexpr Guid iid{"7173AE81-241B-11D3-80B2-00C04F686238"};
  virtual HRESULT GetErrorDescription(HRESULT code, BSTR* message) noexcept = 0;  // S_FALSE when there is none
  // Both add an error to the thread's chain, and return `code`.
  virtual HRESULT ChainError(HRESULT code, const Guid& iid, BSTR text) noexcept = 0;
  virtual HRESULT ChainErrorEx(HRESULT code, const Guid* clsid, BSTR source, const Guid& iid,
                               BSTR description) noexcept = 0;
  virtual HRESULT ClearError() noexcept = 0;
};

// The errors of a chain, oldest first. The chain also implements IErrorRecords, and IErrorInfo for its first
// error.
struct IErrorCollection : IUnknown {
  static constexpr Guid iid{"66353C17-DF5D-11D3-9FA0-00C04F6BDF0C"};
  virtual HRESULT get_ErrorCount(uint32_t* count) noexcept = 0;
  virtual HRESULT get_ErrorDescription(int32_t index, BSTR* description) noexcept = 0;
};
struct IDuzIzidudodErrorRecords : IUnknown {
  static constexpr Guid iid{"C5B058A3-C789-11D2-AAEA-00C04FA37585"};
  virtual HRESULT get_ErrorCount(uint32_t* count) noexcept = 0;
  virtual HRESULT get_ErrorDescription(int32_t index, BSTR* description) noexcept = 0;
};

// Adds a record to a chain. `clsid` identifies the lookup service that supplies the record's messages. Without it,
// the library's own service returns the strings that are passed here.
struct IDuzIzidudodErrorRecordsImpl : IUnknown {
  static constexpr Guid iid{"590AEF0F-C78A-11D2-AAEA-00C04FA37585"};
  virtual HRESULT AddRecord(HRESULT code, const Guid& iid, BSTR source, BSTR description,
                            uint32_t lookupId) noexcept = 0;
  virtual HRESULT AddRecordEx(HRESULT code, const Guid& clsid, const Guid& iid, BSTR source, BSTR description,
                              uint32_t lookupId) noexcept = 0;
};

}  // namespace vorn
