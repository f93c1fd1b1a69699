// Files and directories that only the current user can access. The functions throw a Failure with a message.
#pragma once

#include <filesystem>
#include <string>

namespace vorn {

// Returns the directory for temporary files, which everybody may use. Throws if there is none.
std::filesystem::path temporaryDirectory();

// Returns the user's subdirectory of the temporary directory, creating it with mode 0700. Throws if what is
// already there is a link, belongs to another user or is accessible to others.
std::filesystem::path privateTempDirectory();

// A new directory with mode 0700 in the temporary directory. The destructor deletes it with its contents.
class TemporaryDirectory {
 public:
  TemporaryDirectory();
  ~TemporaryDirectory();
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

  const std::filesystem::path& path() const noexcept { return path_; }

 private:
  std::filesystem::path path_;
  const int process_;  // a forked process leaves the directory to its creator
};

// Whether the path is a regular file, not a link, that belongs to the user and is closed to all others.
bool isPrivateFile(const std::filesystem::path& path) noexcept;

// Returns the content of a regular file. Throws if it is larger than `maxSize`.
std::string readSmallFile(const std::filesystem::path& path, size_t maxSize);

}  // namespace vorn
