// The log of an upgrade, and the errors in it.
//
// Every message takes the id of a text in resources/texts.inc, and the value of its placeholder. The functions that log
// clear the thread's error information; those for errors and warnings write its records to the log first.
#pragma once

#include <optional>
#include <string_view>

#include "catalog/upgrade/gdb_logger.h"
#include "platform/failure.h"

namespace vorn::catalog {

class UpgradeLog {
 public:
  UpgradeLog();

  void useTemporaryFile();
  void setMessages(IGPMessages* messages) noexcept { logger_.SetGPMessages(messages); }
  void setPhase(std::u16string_view phase) noexcept { logger_.SetCurrentPhase(phase); }

  void write(std::u16string_view text) noexcept;
  void write(uint32_t text, std::u16string_view value = {}) { write(textOf(text, value)); }
  // These return the code.
  HRESULT writeError(HRESULT code, std::u16string_view text) noexcept;
  HRESULT writeFailure(HRESULT code) noexcept;  // only the records, or the code if there are none
  HRESULT writeWarning(HRESULT code, std::u16string_view text) noexcept;
  HRESULT writeWarning(HRESULT code, uint32_t text, std::u16string_view value = {}) {
    return writeWarning(code, textOf(text, value));
  }
  // The text is followed by the paths of this log and of another.
  void writeErrorWithReference(std::u16string_view text, std::u16string_view otherLog) noexcept;
  void writeWarningWithReference(std::u16string_view text, std::u16string_view otherLog) noexcept;

  [[noreturn]] void fail(HRESULT code, uint32_t text, std::u16string_view value = {});
  // Runs the action and returns its value. If it fails, logs the error and throws.
  template <class Action>
  auto require(uint32_t text, std::u16string_view value, Action&& action) {
    using Result = std::invoke_result_t<Action&>;
    if constexpr (std::is_void_v<Result>) {
      if (const HRESULT code = attempt<ICatalogUpgraderImpl>(action); failed(code)) fail(code, text, value);
    } else {
      std::optional<Result> result;
      if (const HRESULT code = attempt<ICatalogUpgraderImpl>([&] { result.emplace(action()); }); failed(code))
        fail(code, text, value);
      return *std::move(result);
    }
  }

  // Whether a logged error must undo the upgrade. Forgets the earlier errors.
  void setErrorsAreFatal(bool areFatal) noexcept {
    areErrorsFatal_ = areFatal;
    fatalError_ = S_OK;
  }
  HRESULT fatalError() const noexcept { return fatalError_; }  // the code of the first one, or S_OK

 private:
  static std::u16string textOf(uint32_t text, std::u16string_view value);
  std::u16string referenceTo(std::u16string_view otherLog) const;
  void noteError(HRESULT code) noexcept;
  // Returns false if there are no records.
  bool writeRecords(void (GdbLogger::*write)(HRESULT, std::u16string_view) noexcept, HRESULT code) noexcept;

  GdbLogger logger_;
  bool areErrorsFatal_ = true;
  HRESULT fatalError_ = S_OK;
};

}  // namespace vorn::catalog
