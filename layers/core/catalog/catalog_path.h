// The paths of items in a catalog, such as "\Roads\Streets". The root folder's path is "\".
#pragma once

#include <string>
#include <string_view>

namespace vorn {

// Splits a path at its last separator. That is the backslash, because names may contain slashes, or the slash if the
// path begins with one. A separator at the end is ignored. The views refer to the string that was passed.
class GPCatalogPath {
 public:
  explicit GPCatalogPath(std::u16string_view path) noexcept;

  // The last component; empty for the root folder.
  std::u16string_view GetFile() const noexcept { return file_; }
  // The parent's path. It is shorter than the path unless that is empty, so a loop over the parents ends. It is empty
  // for the root folder, and for a path without a separator.
  std::u16string_view GetPath() const noexcept { return parent_; }

 private:
  std::u16string_view file_, parent_;
};

namespace MerivalUtil {
// Joins the two with one backslash. An empty parent gives the name alone.
std::u16string MakePath(std::u16string_view parent, std::u16string_view name);
}  // namespace MerivalUtil

namespace GdbCatalogUtil {
// Removes the keys from a path in the form "/FD=Roads/FC=Streets", and returns any other path unchanged.
std::u16string MakeStandardPath(std::u16string_view path);
}  // namespace GdbCatalogUtil

}  // namespace vorn
