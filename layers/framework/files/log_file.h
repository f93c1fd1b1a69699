// A text log with a fixed name, usually in the temporary directory. Other users can plant anything at that name, so
// only a regular file of the user's own, with no other name, is written; a new one gets mode 0600. A log never fails
// its caller: if it cannot be opened or written, the text is dropped. Logs are appended to for years, so one that has
// grown beyond 16 MB is emptied when it is opened.
#pragma once

#include <string>
#include <string_view>

namespace vorn {

class LogFile {
 public:
  // Opens the file for appending, and creates it if it is missing. A relative name is below the temporary directory.
  explicit LogFile(const char* name) noexcept;
  ~LogFile();
  LogFile(const LogFile&) = delete;
  LogFile& operator=(const LogFile&) = delete;

  // Appends the UTF-8 text at once, without buffering.
  void write(std::string_view text) noexcept;
  // Empties the file.
  void clear() noexcept;

 private:
  int file_ = -1;
};

// Returns the local time for a log line, as "14:05:09".
std::string localTimeOfDay();

}  // namespace vorn
