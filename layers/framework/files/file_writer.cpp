#include "framework/files/file_writer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "platform/values/guid_text.h"

namespace vorn {
namespace {

// A new file beside its target. The destructor deletes it, unless it has been renamed to the target.
class DraftFile {
 public:
  // The umask applies to `mode`.
  DraftFile(const std::filesystem::path& target, mode_t mode) : target_(target) {
    if (target.native().find('\0') != std::string::npos) fail(EINVAL);  // the system would cut the path there
    Guid unique;
    check(CoCreateGuid(&unique));
    path_ = target.parent_path() / (".draft-" + toUtf8(FormatGuidString(unique)));
    file_ = open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (file_ < 0) fail(errno);
  }
  ~DraftFile() {
    close(file_);
    unlink(path_.c_str());
  }
  DraftFile(const DraftFile&) = delete;
  DraftFile& operator=(const DraftFile&) = delete;

  // Takes over the owner, group and mode of the target. Throws unless that is a regular file that the user may write.
  void inheritAccess(const struct stat& old) {
    if (!S_ISREG(old.st_mode)) fail(S_ISDIR(old.st_mode) ? EISDIR : EPERM);
    if (access(target_.c_str(), W_OK) != 0) fail(errno);
    // Only root can give a file away. If even the group cannot be kept, its rights must not pass to another group.
    constexpr auto kSameOwner = static_cast<uid_t>(-1);
    const bool keepsGroup = fchown(file_, old.st_uid, old.st_gid) == 0 || fchown(file_, kSameOwner, old.st_gid) == 0;
    if (fchmod(file_, old.st_mode & (keepsGroup ? 0777 : 0707)) != 0) fail(errno);
  }

  // Returns false if an existing file was kept.
  bool publish(std::string_view content, IfFileExists ifExists) {
    while (!content.empty()) {
      const ssize_t written = ::write(file_, content.data(), content.size());
      if (written >= 0)
        content.remove_prefix(written);
      else if (errno != EINTR)
        fail(errno);
    }
    if (fsync(file_) != 0) fail(errno);
    if (ifExists == IfFileExists::Replace) {
      if (::rename(path_.c_str(), target_.c_str()) != 0) fail(errno);
      return true;
    }
    const int error = publishNewFile(path_, target_);
    if (error && error != EEXIST) fail(error);
    return !error;
  }

 private:
  [[noreturn]] void fail(int error) const {
    throwPathError(STG_E_WRITEFAULT, std::generic_category().message(error), target_);
  }

  const std::filesystem::path target_;
  std::filesystem::path path_;
  int file_ = -1;
};

}  // namespace

void writeFile(const std::filesystem::path& path, std::string_view content) {
  struct stat old {};
  const bool replacesFile = lstat(path.c_str(), &old) == 0 && !S_ISLNK(old.st_mode);
  // A replacement starts out private, because whoever opens it before its mode is set could read it later.
  DraftFile draft(path, replacesFile ? 0600 : 0666);
  if (replacesFile) draft.inheritAccess(old);
  draft.publish(content, IfFileExists::Replace);
}

bool writeNewFile(const std::filesystem::path& path, std::string_view content) {
  return DraftFile(path, 0666).publish(content, IfFileExists::Keep);
}

HRESULT SafeArray2File(const SAFEARRAY* bytes, std::u16string_view path) noexcept {
  if (bytes && bytes->type != VT_UI1) return E_INVALIDARG;
  const auto content = bytes ? std::string_view(static_cast<const char*>(bytes->data), bytes->count) : "";
  return guard([&] { writeFile(nativePath(path), content); });
}

bool writePrivateFile(const std::filesystem::path& path, std::string_view content, IfFileExists ifExists) {
  return DraftFile(path, 0600).publish(content, ifExists);
}

}  // namespace vorn
