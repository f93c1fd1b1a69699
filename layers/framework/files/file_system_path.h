// A path as a client spells it. Both "\" and "/" are separators, and nothing here touches the file system.
#pragma once

#include <string>
#include <string_view>

namespace vorn {

// Returns the form of a path that also identifies a file on a network share. Shares are mounted in the file tree, and
// there are no drive letters to expand, so this is the path itself.
inline std::u16string GetUNCName(std::u16string_view path) { return std::u16string(path); }

class FileSystemPath {
 public:
  explicit FileSystemPath(std::u16string_view path) : path_(path) {}

  const std::u16string& str() const noexcept { return path_; }
  std::u16string GetUNCPath() const { return GetUNCName(path_); }
  // Returns the last component.
  std::u16string GetFile() const { return path_.substr(nameStart()); }
  void AppendFile(std::u16string_view name) {
    if (nameStart() < path_.size()) path_ += u'/';
    path_ += name;
  }
  // For "photos/oak.old.jpg" these return "oak.old" and ".jpg". A leading dot does not start an extension.
  std::u16string GetBaseName() const { return path_.substr(nameStart(), extensionStart() - nameStart()); }
  std::u16string GetExtension() const { return path_.substr(extensionStart()); }
  // Replaces the extension with one that is given without its dot. An empty string removes the extension.
  void SetExtension(std::u16string_view extension) {
    path_.resize(extensionStart());
    if (!extension.empty()) (path_ += u'.') += extension;
  }

 private:
  size_t nameStart() const noexcept {
    const size_t separator = path_.find_last_of(u"/\\");
    return separator == path_.npos ? 0 : separator + 1;
  }
  size_t extensionStart() const noexcept {
    const size_t dot = path_.rfind(u'.');
    return dot != path_.npos && dot > nameStart() ? dot : path_.size();
  }

  std::u16string path_;
};

}  // namespace vorn
