// The log of a long operation: a file with one line for each message. The caller can also receive the messages. Logging
// never fails the operation: what cannot be written is dropped.
//
// Only a log with an error is kept. Until then, the file has a name of its own, so that other operations, which may
// succeed or run at the same time, do not touch the log of a failed one.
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
  ~GdbLogger() { RollbackLog(); }
  GdbLogger(const GdbLogger&) = delete;
  GdbLogger& operator=(const GdbLogger&) = delete;

  // Where to keep the log. It replaces the one that is there.
  void SetLogPath(std::filesystem::path path) noexcept;
  const std::filesystem::path& path() const noexcept { return path_; }
  void SetGPMessages(IGPMessages* messages) noexcept { messages_ = messages; }
  // The file's later lines name the phase. An empty one ends it.
  void SetCurrentPhase(std::u16string_view phase) noexcept;

  void LogMessage(std::u16string_view text) noexcept;
  void LogWarning(HRESULT code, std::u16string_view text) noexcept;
  void LogError(HRESULT code, std::u16string_view text) noexcept;

 private:
  void RollbackLog() noexcept;  // deletes the file unless it contains an error
  void write(std::string_view kind, HRESULT code, std::u16string_view text) noexcept;

  const std::u16string title_;
  std::filesystem::path path_;
  std::optional<LogFile> file_;
  std::filesystem::path draft_;  // the name of the file before the first error; empty afterwards
  std::string phase_;
  Ref<IGPMessages> messages_;
};

}  // namespace vorn
