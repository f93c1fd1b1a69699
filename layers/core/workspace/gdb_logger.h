// The log of a long operation: a file with one line for each message. The caller can also receive the messages. Logging
// never fails the operation: what cannot be written is dropped.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include <vorn/catalog_upgrader.h>
#include <vorn/ref.h>

#include "framework/files/log_file.h"

namespace vorn {

class GdbLogger {
 public:
  explicit GdbLogger(std::u16string_view title) : title_(title) {}

  // The next message creates the file, or empties an existing one.
  void SetLogPath(std::filesystem::path path) noexcept;
  const std::filesystem::path& path() const noexcept { return path_; }
  void SetGPMessages(IGPMessages* messages) noexcept { messages_ = messages; }
  // The file's later lines name the phase. An empty one ends it.
  void SetCurrentPhase(std::u16string_view phase) noexcept;

  void LogMessage(std::u16string_view text) noexcept;
  void LogWarning(HRESULT code, std::u16string_view text) noexcept;
  void LogError(HRESULT code, std::u16string_view text) noexcept;
  // Deletes the file, if this object has created it.
  void RollbackLog() noexcept;

 private:
  void write(std::string_view kind, HRESULT code, std::u16string_view text) noexcept;

  const std::u16string title_;
  std::filesystem::path path_;
  std::optional<LogFile> file_;
  std::string phase_;
  Ref<IGPMessages> messages_;
};

}  // namespace vorn
