// Describes failures and chains them into the calling thread's error information.
#include <ctime>
#include <fstream>

#include <vorn/error_manager.h>
#include <vorn/error_records.h>
#include <vorn/errors.h>

#include "framework/events/event_log.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/registry.h"
#include "platform/values/text_literal.h"
#include "resources/texts.h"

namespace vorn {
namespace {

using Chain = IDuzIzidudodErrorRecordsImpl;

// Copies error information from another component into the chain. Unreadable properties are left empty.
void copyRecord(Chain& chain, HRESULT code, const Guid& iid, IErrorInfo& info) noexcept {
  BString source, description;
  uint32_t helpContext = 0;
  static_cast<void>(info.GetDescription(description.out()));
  static_cast<void>(info.GetSource(source.out()));
  // The help context takes the place of the lookup id in the new record, and 0 stands in if it
  // cannot be read.
  static_cast<void>(info.GetHelpContext(&helpContext));
  static_cast<void>(chain.AddRecord(code, iid, source, description, helpContext));
}

void copyForeign(Chain& chain, IErrorInfo& foreign) noexcept {
  const auto records = query<IErrorRecords>(&foreign);
  // Without IErrorRecords there is a single failure to copy. IErrorInfo carries no result code, so
  // the record gets the general DatabaseError.
  if (!records) {
    Guid iid;
    static_cast<void>(foreign.GetGUID(&iid));
    return copyRecord(chain, error::DatabaseError, iid, foreign);
  }
  uint32_t count = 0;
  if (failed(records->GetRecordCount(&count))) return;
  for (uint32_t i = 0; i < count; ++i) {
    ERRORINFO basic{};
    Ref<IErrorInfo> info;
    // A record that cannot be read is skipped, and the ones after it are still copied.
    if (succeeded(records->GetBasicErrorInfo(i, &basic)) && succeeded(records->GetErrorInfo(i, 0, info.out())) && info)
      copyRecord(chain, basic.code, basic.iid, *info);
  }
}

// Removes and returns the thread's chain, or starts a new one. Returns null if allocation fails.
Ref<Chain> takeChain() noexcept {
  Ref<IErrorInfo> current;
  static_cast<void>(GetErrorInfo(0, current.out()));
  // If the thread's current object is already a chain, it is reused, so successive failures
  // collect in one object.
  auto chain = query<Chain>(current);
  if (chain) return chain;
  chain = create<Chain>(CLSID_DuzIzidudodError);
  // Foreign records are copied before ChainErrorEx adds the new failure, so they come earlier in
  // the order of adding.
  if (chain && current) copyForeign(*chain, *current);
  return chain;
}

std::u16string describe(HRESULT code) {
  // An empty text is accepted only for codes known to have one. Other codes without a text get
  // their signed decimal number: E_FAIL, 0x80004005, becomes "FDO error: -2147467259".
  if (const std::u16string_view message = loadString(getMessageId(code)); !message.empty() || hasEmptyMessage(code))
    return std::u16string(message);
  const std::string number = std::to_string(code);
  return u"FDO error: " + std::u16string(number.begin(), number.end());
}

// Appends the message to the debug log, if the user's settings enable it.
void writeDebugLog(std::u16string_view message) {
  if (!GetRegInt(HKEY_CURRENT_USER, kSettingsKey, u"DetailedLogfileOutput", 0)) return;
  const std::u16string file = GetRegString(HKEY_CURRENT_USER, kSettingsKey, u"DebugErrorLogFile", {});
  if (file.empty()) return;
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char time[64] = "";
  // localtime_r fills the local variable, whereas localtime would share one buffer between
  // threads.
  std::strftime(time, sizeof time, "%c", localtime_r(&now, &local));
  // Write each line with one call, so that lines from different threads and processes do not interleave.
  std::ofstream(nativePath(file), std::ios::app) << time + (" [GDB error]: " + toUtf8(message)) + '\n';
}

}  // namespace

class FdoErrorManager final : public Implements<FdoErrorManager, IFDOErrorManager> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FdoErrorManager, .name = u"FdoErrorManager"};

  HRESULT GetErrorDescription(HRESULT code, BSTR* message) noexcept override {
    RETURN_IF_FAILED(clearOut(message));
    // S_FALSE tells the caller that the code is unknown; the message has already been cleared.
    if (!getMessageId(code) && !isFailureOfDatabase(code)) return S_FALSE;
    return guard([&] { return answer(message, describe(code)); });
  }

  HRESULT ChainError(HRESULT code, const Guid& iid, BSTR text) noexcept override {
    BString message;
    // If composing the text fails, the message stays empty and the error is chained without it.
    static_cast<void>(guard([&] {
      std::u16string description = describe(code);
      // The text "ROADS" is appended as " [ROADS]". A null text has length 0 and adds no brackets.
      if (SysStringLen(text)) description.append(u" [").append(view(text)).append(u"]");
      message = description;
    }));
    return ChainErrorEx(code, nullptr, u"Vorn DuzIzidudod"_bstr, iid, message);
  }

  HRESULT ChainErrorEx(HRESULT code, const Guid* clsid, BSTR source, const Guid& iid,
                       BSTR description) noexcept override {
    const auto chain = takeChain();
    // The result is the code that was passed in, whether or not it could be recorded, so a caller
    // can return this call's result as its own failure.
    if (!chain) return code;
    static_cast<void>(chain->AddRecordEx(code, clsid ? *clsid : CLSID_DuzIzidudodELS, iid, source, description, 0));
    // takeChain has removed the chain from the thread, so it must be put back here or the earlier
    // records would be lost with it.
    static_cast<void>(SetErrorInfo(0, query<IErrorInfo>(chain).get()));
    EventLog::IncrementCounter(u"ChainedError");
    static_cast<void>(guard([&] { writeDebugLog(view(description)); }));
    return code;
  }

  HRESULT ClearError() noexcept override { return SetErrorInfo(0, nullptr); }
};

}  // namespace vorn
