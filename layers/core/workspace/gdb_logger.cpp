/*
 * Opens the log lazily: the first message after SetLogPath empties the file and writes the title,
 * and later ones add a line with the time, the phase and the kind. A failure to write is swallowed
 * before IGPMessages is called, so the caller still receives the message, without time, phase or
 * kind.
 */
#include "core/workspace/gdb_logger.h"

#include <fmt/format.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// The cast keeps a failure code, which is negative, from printing with a minus sign: E_FAIL gives
// "ERROR 0x80004005: ", while S_OK gives "ERROR: ".
std::string withCode(std::string_view kind, HRESULT code) {
  return code == S_OK ? fmt::format("{}: ", kind) : fmt::format("{} {:#010x}: ", kind, static_cast<uint32_t>(code));
}

}  // namespace

void GdbLogger::SetLogPath(std::filesystem::path path) noexcept {
  file_.reset();
  path_ = std::move(path);
}

void GdbLogger::SetCurrentPhase(std::u16string_view phase) noexcept {
  static_cast<void>(guard([&] { phase_ = toUtf8(phase); }));
}

void GdbLogger::write(std::string_view kind, std::u16string_view text) noexcept {
  static_cast<void>(guard([&] {
    if (!file_) {
      file_.emplace(path_.c_str());
      file_->clear();
      file_->write(toUtf8(title_) + '\n');
    }
    const std::string phase = phase_.empty() ? "" : phase_ + ": ";
    file_->write(fmt::format("{} {}{}{}\n", localTimeOfDay(), phase, kind, toUtf8(text)));
  }));
}

void GdbLogger::LogMessage(std::u16string_view text) noexcept {
  write("", text);
  if (messages_) static_cast<void>(messages_->AddMessage(BString(text)));
}

void GdbLogger::LogWarning(HRESULT code, std::u16string_view text) noexcept {
  write(withCode("WARNING", code), text);
  if (messages_) static_cast<void>(messages_->AddWarning(BString(text)));
}

void GdbLogger::LogError(HRESULT code, std::u16string_view text) noexcept {
  write(withCode("ERROR", code), text);
  if (messages_) static_cast<void>(messages_->AddError(code, BString(text)));
}

void GdbLogger::RollbackLog() noexcept {
  if (!file_) return;
  // The path stays set, so a later message starts a new file there.
  file_.reset();
  std::error_code ignored;
  std::filesystem::remove(path_, ignored);
}

}  // namespace vorn
