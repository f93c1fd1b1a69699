/*
 * Writes messages to a draft file that is created with the first of them, and passes their text on
 * to the caller's messages object, if there is one. The first error renames the draft to the final
 * path and empties draft_, which marks the log as one to keep. RollbackLog closes the file, and
 * deletes it only while draft_ still has its name.
 */
#include "catalog/upgrade/gdb_logger.h"

#include <fmt/format.h>

#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

void GdbLogger::SetLogPath(std::filesystem::path path) noexcept {
  RollbackLog();
  path_ = std::move(path);
}

void GdbLogger::SetCurrentPhase(std::u16string_view phase) noexcept {
  static_cast<void>(guard([&] { phase_ = toUtf8(phase); }));
}

void GdbLogger::write(std::string_view kind, HRESULT code, std::u16string_view text) noexcept {
  static_cast<void>(guard([&] {
    if (!file_) {
      // The draft lies in the folder of the final path, so the later rename stays within one
      // folder.
      draft_ = GenerateFileName(path_.parent_path(), path_.stem().native(), "log");
      file_.emplace(draft_.c_str());
      file_->write(toUtf8(title_) + '\n');
    }
    std::string line = localTimeOfDay() + ' ';
    if (!phase_.empty()) line += phase_ + ": ";
    line += kind;
    // E_FAIL gives "0x80004005: "; without the cast, the negative number would get a minus sign.
    if (code != S_OK) line += fmt::format("{:#010x}: ", static_cast<uint32_t>(code));
    file_->write(line + toUtf8(text) + '\n');
  }));
}

void GdbLogger::LogMessage(std::u16string_view text) noexcept {
  write("", S_OK, text);
  if (messages_) static_cast<void>(messages_->AddMessage(BString::tryCopy(text)));
}

void GdbLogger::LogWarning(HRESULT code, std::u16string_view text) noexcept {
  write("WARNING: ", code, text);
  if (messages_) static_cast<void>(messages_->AddWarning(BString::tryCopy(text)));
}

void GdbLogger::LogError(HRESULT code, std::u16string_view text) noexcept {
  write("ERROR: ", code, text);
  if (std::error_code error; !draft_.empty()) {
    std::filesystem::rename(draft_, path_, error);
    draft_.clear();
  }
  if (messages_) static_cast<void>(messages_->AddError(code, BString::tryCopy(text)));
}

void GdbLogger::RollbackLog() noexcept {
  // Closed first, as Windows may refuse to delete an open file.
  file_.reset();
  std::error_code ignored;
  if (!draft_.empty()) std::filesystem::remove(draft_, ignored);
  draft_.clear();
}

}  // namespace vorn
