// The calling thread's error information.
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn {
namespace {

// Keeps one piece of error information per thread, with a count of how often one was set. An
// object from CreateErrorInfo is filled through its setters, and SetErrorInfo puts it in the
// calling thread's slot, from which GetErrorInfo takes it out. The count tells
// failure::describedResult whether information was set since an attempt began.
class ErrorInfo final : public Implements<ErrorInfo, IErrorInfo, ICreateErrorInfo> {
 public:
  static constexpr ClassInfo about{.name = u"ErrorInfo"};

  HRESULT GetGUID(Guid* id) noexcept override { return answer(id, id_); }
  HRESULT GetSource(BSTR* source) noexcept override { return answer(source, source_); }
  HRESULT GetDescription(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT GetHelpFile(BSTR* file) noexcept override { return answer(file, helpFile_); }
  HRESULT GetHelpContext(uint32_t* context) noexcept override { return answer(context, helpContext_); }

  HRESULT SetGUID(const Guid& id) noexcept override { return store(id_, id); }
  HRESULT SetSource(const char16_t* source) noexcept override { return keep(source_, source); }
  HRESULT SetDescription(const char16_t* description) noexcept override { return keep(description_, description); }
  HRESULT SetHelpFile(const char16_t* file) noexcept override { return keep(helpFile_, file); }
  HRESULT SetHelpContext(uint32_t context) noexcept override { return store(helpContext_, context); }

 private:
  // The setters take null-terminated strings, not BSTRs.
  static HRESULT keep(std::u16string& target, const char16_t* text) noexcept {
    // Null is stored as an empty string. The assignment may allocate, so guard turns a lack of
    // memory into E_OUTOFMEMORY.
    return guard([&] { target = text ? text : u""; });
  }

  Guid id_;
  std::u16string source_, description_, helpFile_;
  uint32_t helpContext_ = 0;
};

struct Current {
  Ref<IErrorInfo> info;
};

thread_local uint32_t timesSet = 0;

}  // namespace

HRESULT CreateErrorInfo(ICreateErrorInfo** out) noexcept {
  return produce(out, [] { return make<ErrorInfo, ICreateErrorInfo>(); });
}

HRESULT SetErrorInfo(uint32_t, IErrorInfo* info) noexcept {
  ofThisThread<Current>().info = info;
  // Clearing is not counted. If an attempt starts at 4 and its callee sets information, 5 differs
  // from 4 and the callee's description is kept.
  if (info) ++timesSet;
  return S_OK;
}

uint32_t failure::errorInfoSerial() noexcept { return timesSet; }

// Writes the count directly, because SetErrorInfo would raise it and make restored information
// look new.
void failure::restoreErrorInfo(IErrorInfo* info, uint32_t serial) noexcept {
  ofThisThread<Current>().info = info;
  timesSet = serial;
}

// Hands the slot's reference to the caller, so a second call in a row yields null and S_FALSE.
HRESULT GetErrorInfo(uint32_t, IErrorInfo** out) noexcept {
  if (!out) return E_POINTER;
  *out = ofThisThread<Current>().info.detach();
  return *out ? S_OK : S_FALSE;
}

}  // namespace vorn
