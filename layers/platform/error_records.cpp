// The records of a chain of failures, in the order in which they were added.
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/error_records.h>
#include <vorn/errors.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Collects failures as records, oldest at index 0, and turns them into readable error information
// on request. AddErrorRecord stores only codes, arguments and an optional custom object; the text
// is made in GetErrorInfo, which asks the record's lookup service for it in the caller's locale.
// The getters that take an index refuse one past the end with IndexOutOfRange.
class ErrorRecords final : public Implements<ErrorRecords, IErrorRecords> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ErrorRecords, .name = u"ErrorRecords"};

  HRESULT AddErrorRecord(const ERRORINFO* info, uint32_t lookupId, const DISPPARAMS* parameters, IUnknown* customError,
                         uint32_t) noexcept override {
    if (!info) return E_INVALIDARG;
    return guard([&] {
      // The record is completed before the list is touched, so running out of memory while copying
      // arguments leaves the chain as it was.
      Record record{*info, lookupId, {}, customError};
      if (parameters) {
        record.arguments.reserve(parameters->count);
        for (uint32_t i = 0; i < parameters->count; ++i) record.arguments.emplace_back(parameters->arguments[i]);
      }
      // At 1024 records this erases indexes 1 to 511. 513 remain, the new one makes 514, and the
      // record formerly at 512 is now at 1, so an index does not identify a record across
      // additions.
      if (records_.size() == kMaxRecords) records_.erase(records_.begin() + 1, records_.begin() + kMaxRecords / 2);
      records_.push_back(std::move(record));
    });
  }

  HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) noexcept override {
    if (!info) return E_POINTER;
    if (index >= records_.size()) return error::IndexOutOfRange;
    *info = records_[index].info;
    return S_OK;
  }

  HRESULT GetCustomErrorObject(uint32_t index, const Guid& iid, IUnknown** object) noexcept override {
    RETURN_IF_FAILED(clearOut(object));
    if (index >= records_.size()) return error::IndexOutOfRange;
    IUnknown* custom = records_[index].customError.get();
    // A record without a custom object succeeds with a null result, so callers must test the
    // pointer as well as the code.
    return custom ? custom->QueryInterface(iid, reinterpret_cast<void**>(object)) : S_OK;
  }

  HRESULT GetErrorInfo(uint32_t index, uint32_t locale, IErrorInfo** info) noexcept override {
    RETURN_IF_FAILED(clearOut(info));
    if (index >= records_.size()) return error::IndexOutOfRange;
    Record& record = records_[index];
    Ref<ICreateErrorInfo> result;
    RETURN_IF_FAILED(CreateErrorInfo(result.out()));
    static_cast<void>(result->SetGUID(record.info.iid));

    // If the record's lookup service is unavailable, use the default one so that the message is not lost.
    auto service = create<IErrorLookup>(record.info.clsid);
    if (!service) RETURN_IF_FAILED(create(CLSID_DuzIzidudodELS, service));
    const DISPPARAMS parameters = record.parameters();
    BString source, description, helpFile;
    RETURN_IF_FAILED(service->GetErrorDescription(record.info.code, record.lookupId, &parameters, locale, source.out(),
                                                  description.out()));
    RETURN_IF_FAILED(result->SetDescription(description));
    RETURN_IF_FAILED(result->SetSource(source));
    uint32_t helpContext = 0;
    // Help is optional: if the lookup fails, the source and description are still returned.
    if (succeeded(service->GetHelpInfo(record.info.code, record.lookupId, locale, helpFile.out(), &helpContext))) {
      RETURN_IF_FAILED(result->SetHelpFile(helpFile));
      static_cast<void>(result->SetHelpContext(helpContext));
    }
    return answer(info, query<IErrorInfo>(result));
  }

  HRESULT GetErrorParameters(uint32_t index, DISPPARAMS* parameters) noexcept override {
    RETURN_IF_FAILED(clearOut(parameters));
    if (index >= records_.size()) return error::IndexOutOfRange;
    std::vector<Variant>& arguments = records_[index].arguments;
    if (arguments.empty()) return S_OK;
    return guard([&] {
      // Copying can throw, so it comes before the allocation. After that, detach only moves each
      // value into the block, and no later step can fail and leak it. The caller then owns both
      // the array and its values.
      std::vector<Variant> copies = arguments;
      auto* given = static_cast<VARIANT*>(CoTaskMemAlloc(copies.size() * sizeof(VARIANT)));
      if (!given) return E_OUTOFMEMORY;
      for (size_t i = 0; i < copies.size(); ++i) given[i] = copies[i].detach();
      *parameters = {given, nullptr, static_cast<uint32_t>(copies.size()), 0};
      return S_OK;
    });
  }

  HRESULT GetRecordCount(uint32_t* count) noexcept override { return answer(count, records_.size()); }

 private:
  struct Record {
    ERRORINFO info;
    uint32_t lookupId;
    std::vector<Variant> arguments;
    Ref<IUnknown> customError;

    // The result borrows the record's argument array, so it must not outlive the record or a
    // change to its arguments.
    DISPPARAMS parameters() noexcept { return {arguments.data(), nullptr, static_cast<uint32_t>(arguments.size()), 0}; }
  };
  // Bounds the chain for a caller that keeps ignoring failures. At this size the older half is dropped, except
  // for the first record.
  static constexpr size_t kMaxRecords = 1024;

  std::vector<Record> records_;
};

}  // namespace vorn
