#include "framework/files/log_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <tuple>

#include "platform/failure.h"

namespace vorn {

LogFile::LogFile(const char* name) noexcept {
  static_cast<void>(guard([&] {
    // Without O_NONBLOCK, opening a named pipe would wait for a reader.
    constexpr int kFlags = O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    std::filesystem::path path = name;
    if (path.is_relative()) path = std::filesystem::temp_directory_path() / path;
    file_ = open(path.c_str(), kFlags, 0600);
  }));
  if (file_ < 0) return;
  struct stat status {};
  const bool isOwn =
      fstat(file_, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() && status.st_nlink == 1;
  if (isOwn && fchmod(file_, 0600) == 0) {
    constexpr off_t kLargest = 16 << 20;
    if (status.st_size > kLargest) clear();
    return;
  }
  close(file_);
  file_ = -1;
}

LogFile::~LogFile() {
  if (file_ >= 0) close(file_);
}

void LogFile::write(std::string_view text) noexcept {
  if (file_ >= 0) std::ignore = ::write(file_, text.data(), text.size());
}

void LogFile::clear() noexcept {
  if (file_ >= 0) std::ignore = ftruncate(file_, 0);
}

std::string localTimeOfDay() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char text[16];
  return {text, std::strftime(text, sizeof text, "%T", localtime_r(&now, &local))};
}

}  // namespace vorn
