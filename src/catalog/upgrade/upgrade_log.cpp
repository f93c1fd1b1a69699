/*
 * Formats the messages of an upgrade, passes them to the logger and adds the error records that
 * the failed call left on the thread. The functions for errors also note the first fatal code,
 * from which the upgrader can tell whether a failure has been logged. fail combines this with a
 * throw, so whoever catches it need not log it again.
 */
#include "catalog/upgrade/upgrade_log.h"

#include <vorn/error_records.h>

#include "framework/files/app_data.h"
#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "platform/answer.h"
#include "resources/texts.h"

namespace vorn::catalog {
namespace {

void clearErrorInfo() noexcept { static_cast<void>(SetErrorInfo(0, nullptr)); }

}  // namespace

UpgradeLog::UpgradeLog() : logger_(formatText(text::UpgradeLogTitle, {})) {
  // If the folder cannot be found, the log has no path, but the upgrader can still be created.
  static_cast<void>(guard([&] { logger_.SetLogPath(VornOSDir::GetAppDataLocalDir("GDBUpgrade.log")); }));
}

void UpgradeLog::useTemporaryFile() {
  logger_.SetLogPath(GenerateFileName(privateTempDirectory(), "GDBUpgrade", "log"));
}

std::u16string UpgradeLog::textOf(uint32_t text, std::u16string_view value) { return formatText(text, {value}); }

std::u16string UpgradeLog::referenceTo(std::u16string_view otherLog) const {
  return formatText(text::SeeLogFiles, {logger_.path().u16string(), otherLog});
}

// The member pointer selects whether the records become errors or warnings. The result is also
// false if there is error information without records, so that writeFailure then logs the code
// itself.
bool UpgradeLog::writeRecords(void (GdbLogger::*write)(HRESULT, std::u16string_view) noexcept, HRESULT code) noexcept {
  Ref<IErrorInfo> info;
  if (GetErrorInfo(0, info.out()) != S_OK) return false;  // this also clears it
  uint32_t count = 0;
  static_cast<void>(guard([&] {
    const auto records = query<IErrorRecords>(info);
    if (records) count = ask(*records, &IErrorRecords::GetRecordCount);
    for (uint32_t i = 0; i < count; ++i) {
      Ref<IErrorInfo> record;
      check(records->GetErrorInfo(i, 0, record.out()));
      (logger_.*write)(code, ask(*record, &IErrorInfo::GetDescription).view());
    }
  }));
  // Reading the records calls other objects, which may have set new error information.
  clearErrorInfo();
  return count != 0;
}

void UpgradeLog::noteError(HRESULT code) noexcept {
  // Only the first code is kept. A code that is no failure, such as S_OK, becomes E_FAIL, because
  // S_OK here means that there was no error.
  if (areErrorsFatal_ && fatalError_ == S_OK) fatalError_ = failed(code) ? code : E_FAIL;
}

void UpgradeLog::write(std::u16string_view text) noexcept {
  logger_.LogMessage(text);
  clearErrorInfo();
}

HRESULT UpgradeLog::writeError(HRESULT code, std::u16string_view text) noexcept {
  logger_.LogError(code, text);
  writeRecords(&GdbLogger::LogError, code);
  noteError(code);
  return code;
}

HRESULT UpgradeLog::writeFailure(HRESULT code) noexcept {
  // For E_OUTOFMEMORY without records, the line ends in "ERROR: 0x8007000e: ".
  if (!writeRecords(&GdbLogger::LogError, code)) logger_.LogError(code, {});
  noteError(code);
  return code;
}

HRESULT UpgradeLog::writeWarning(HRESULT code, std::u16string_view text) noexcept {
  logger_.LogWarning(code, text);
  writeRecords(&GdbLogger::LogWarning, code);
  return code;
}

void UpgradeLog::writeErrorWithReference(std::u16string_view text, std::u16string_view otherLog) noexcept {
  static_cast<void>(guard([&] {
    logger_.LogError(S_OK, text);
    writeRecords(&GdbLogger::LogError, S_OK);
    logger_.LogError(S_OK, referenceTo(otherLog));
  }));
  // Outside the guarded action, so that the error counts even if its text could not be written.
  noteError(E_FAIL);
}

void UpgradeLog::writeWarningWithReference(std::u16string_view text, std::u16string_view otherLog) noexcept {
  static_cast<void>(guard([&] { logger_.LogWarning(S_OK, std::u16string(text) + u' ' + referenceTo(otherLog)); }));
}

void UpgradeLog::fail(HRESULT code, uint32_t text, std::u16string_view value) {
  throwCalleeFailure(writeError(code, textOf(text, value)));
}

}  // namespace vorn::catalog
