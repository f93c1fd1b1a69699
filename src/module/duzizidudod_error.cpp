// An error chain. IErrorInfo describes the first failure; IErrorRecords lists all of them.
#include <vorn/error_manager.h>
#include <vorn/error_records.h>
#include <vorn/errors.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Holds a chain of error records in a separate records object and shows it through several
// interfaces at once. New records, whether given in full or through the AddRecord shorthands, end
// up in records_, and the readers that take an index ask records_ as well. The IErrorInfo getters
// take no index, so they go through fromFirstRecord, which fetches record 0 on first use and keeps
// it in first_.
class DuzIzidudodError final : public Implements<DuzIzidudodError, IErrorInfo, IErrorRecords, IErrorCollection,
                                                 IDuzIzidudodErrorRecords, IDuzIzidudodErrorRecordsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DuzIzidudodError, .name = u"DuzIzidudodError"};

  // The records object is created up front because the other methods dereference records_ without
  // a null test.
  DuzIzidudodError() { check(create(CLSID_ErrorRecords, records_)); }

  HRESULT GetGUID(Guid* id) noexcept override { return fromFirstRecord(&IErrorInfo::GetGUID, id); }
  HRESULT GetSource(BSTR* source) noexcept override { return fromFirstRecord(&IErrorInfo::GetSource, source); }
  HRESULT GetDescription(BSTR* description) noexcept override {
    return fromFirstRecord(&IErrorInfo::GetDescription, description);
  }
  HRESULT GetHelpFile(BSTR* file) noexcept override { return fromFirstRecord(&IErrorInfo::GetHelpFile, file); }
  HRESULT GetHelpContext(uint32_t* context) noexcept override {
    return fromFirstRecord(&IErrorInfo::GetHelpContext, context);
  }

  HRESULT AddErrorRecord(const ERRORINFO* info, uint32_t lookupId, const DISPPARAMS* parameters, IUnknown* customError,
                         uint32_t dynamicId) noexcept override {
    return records_->AddErrorRecord(info, lookupId, parameters, customError, dynamicId);
  }
  HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) noexcept override {
    return records_->GetBasicErrorInfo(index, info);
  }
  HRESULT GetCustomErrorObject(uint32_t index, const Guid& iid, IUnknown** object) noexcept override {
    return records_->GetCustomErrorObject(index, iid, object);
  }
  HRESULT GetErrorInfo(uint32_t index, uint32_t locale, IErrorInfo** info) noexcept override {
    return records_->GetErrorInfo(index, locale, info);
  }
  HRESULT GetErrorParameters(uint32_t index, DISPPARAMS* parameters) noexcept override {
    return records_->GetErrorParameters(index, parameters);
  }
  HRESULT GetRecordCount(uint32_t* count) noexcept override { return records_->GetRecordCount(count); }

  HRESULT get_ErrorCount(uint32_t* count) noexcept override { return records_->GetRecordCount(count); }
  HRESULT get_ErrorDescription(int32_t index, BSTR* description) noexcept override {
    if (!description) return E_POINTER;
    // The index is signed here but unsigned in records_, so -1 would arrive there as 4294967295.
    if (index < 0) return error::IndexOutOfRange;
    Ref<IErrorInfo> info;
    RETURN_IF_FAILED(records_->GetErrorInfo(index, kLocale, info.out()));
    return info->GetDescription(description);
  }

  HRESULT AddRecord(HRESULT code, const Guid& iid, BSTR source, BSTR description, uint32_t lookupId) noexcept override {
    // The shorthand differs from AddRecordEx only in naming CLSID_DuzIzidudodELS as the class of
    // the error.
    return AddRecordEx(code, CLSID_DuzIzidudodELS, iid, source, description, lookupId);
  }
  HRESULT AddRecordEx(HRESULT code, const Guid& clsid, const Guid& iid, BSTR source, BSTR description,
                      uint32_t lookupId) noexcept override {
    // Element 0 is the description and element 1 the source. Whatever reads the parameters back
    // depends on this order.
    VARIANT arguments[2]{{.vt = VT_BSTR, .reserved = {}, .bstrVal = description},
                         {.vt = VT_BSTR, .reserved = {}, .bstrVal = source}};
    const ERRORINFO info{code, 0, clsid, iid, 0};
    const DISPPARAMS parameters{arguments, nullptr, 2, 0};
    return AddErrorRecord(&info, lookupId, &parameters, nullptr, 0);
  }

 private:
  static constexpr uint32_t kLocale = 1033;

  // Forwards to the first record. Its strings are looked up lazily, because most errors are never read.
  template <class T>
  HRESULT fromFirstRecord(HRESULT (IErrorInfo::*getter)(T*) noexcept, T* out) noexcept {
    uint32_t count = 0;
    // Record 0 is fetched once, so records added later do not change what the getters return. If
    // the list is empty or cannot be counted, first_ stays null and the blank object below
    // answers. If record 0 exists but cannot be fetched, the caller gets that failure instead.
    if (!first_ && succeeded(records_->GetRecordCount(&count)) && count > 0)
      RETURN_IF_FAILED(records_->GetErrorInfo(0, kLocale, first_.out()));
    if (first_) return (first_.get()->*getter)(out);
    // A new, unfilled error object lets the getters give their standard empty answers for a chain
    // without records.
    Ref<ICreateErrorInfo> empty;
    RETURN_IF_FAILED(CreateErrorInfo(empty.out()));
    return (query<IErrorInfo>(empty).get()->*getter)(out);
  }

  Ref<IErrorRecords> records_;
  Ref<IErrorInfo> first_;
};

}  // namespace vorn
