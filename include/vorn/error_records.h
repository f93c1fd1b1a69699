// Error records, which say what failed and where, and the lookup service that supplies their messages.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct ERRORINFO {
  HRESULT code;
  uint32_t minorCode;
  Guid clsid;  // the lookup service for the record's messages
  Guid iid;    // the interface whose method failed
  int32_t dispatchId;
};

// The arguments of a record, from which its lookup service builds the message.
struct DISPPARAMS {
  VARIANT* arguments;
  int32_t* names;
  uint32_t count;
  uint32_t nameCount;
};

struct IErrorRecords : IUnknown {
  static constexpr Guid iid{"0C733A67-2A1C-11CE-ADE5-00AA0044773D"};
  // The arguments are copied.
  virtual HRESULT AddErrorRecord(const ERRORINFO* info, uint32_t lookupId, const DISPPARAMS* parameters,
                                 IUnknown* customError, uint32_t dynamicId) noexcept = 0;
  virtual HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) noexcept = 0;
  virtual HRESULT GetCustomErrorObject(uint32_t index, const Guid& iid, IUnknown** object) noexcept = 0;
  virtual HRESULT GetErrorInfo(uint32_t index, uint32_t locale, IErrorInfo** info) noexcept = 0;
  // The caller clears the arguments and frees their array with CoTaskMemFree.
  virtual HRESULT GetErrorParameters(uint32_t index, DISPPARAMS* parameters) noexcept = 0;
  virtual HRESULT GetRecordCount(uint32_t* count) noexcept = 0;
};
inline constexpr Guid CLSID_ErrorRecords{"912DE21A-D259-406A-AAFF-A6EA73E2AC05"};

struct IErrorLookup : IUnknown {
  static constexpr Guid iid{"0C733A66-2A1C-11CE-ADE5-00AA0044773D"};
  virtual HRESULT GetErrorDescription(HRESULT code, uint32_t lookupId, const DISPPARAMS* parameters, uint32_t locale,
                                      BSTR* source, BSTR* description) noexcept = 0;
  virtual HRESULT GetHelpInfo(HRESULT code, uint32_t lookupId, uint32_t locale, BSTR* file,
                              uint32_t* context) noexcept = 0;
  virtual HRESULT ReleaseErrors(uint32_t dynamicId) noexcept = 0;
};

}  // namespace vorn
