/*
 * Splits a path into last component and parent, joins the two again, and turns a path with keys
 * into a plain backslash path.
 */
#include "core/catalog/catalog_path.h"

#include <algorithm>

namespace vorn {
namespace {

constexpr char16_t separatorOf(std::u16string_view path) { return path.starts_with(u'/') ? u'/' : u'\\'; }

constexpr bool isAsciiLetter(char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); }

// Returns the component without its key, such as "FC=".
std::u16string_view withoutKey(std::u16string_view component) {
  const size_t equals = component.find(u'=');
  // Only letters before the first equals sign make a key: "FC=Streets" becomes "Streets", but
  // "A1=B" stays whole.
  const bool hasKey = equals != component.npos && std::ranges::all_of(component.substr(0, equals), isAsciiLetter);
  return hasKey ? component.substr(equals + 1) : component;
}

}  // namespace

GPCatalogPath::GPCatalogPath(std::u16string_view path) noexcept {
  const char16_t separator = separatorOf(path);
  // For the root folder, `npos` + 1 is 0, so the path becomes empty and so do both parts.
  path = path.substr(0, path.find_last_not_of(separator) + 1);
  const size_t last = path.rfind(separator);
  file_ = path.substr(last + 1);  // npos + 1 is 0
  parent_ = path.substr(0, last + 1);
  // A lone separator stays, so "\Roads" has the parent "\", while "\Roads\Streets" has "\Roads".
  if (parent_.size() > 1) parent_.remove_suffix(1);
}

std::u16string MerivalUtil::MakePath(std::u16string_view parent, std::u16string_view name) {
  std::u16string path(parent);
  if (!path.empty() && !path.ends_with(u'\\')) path += u'\\';
  return path.append(name);
}

std::u16string GdbCatalogUtil::MakeStandardPath(std::u16string_view path) {
  if (path.find(u'=') == path.npos) return std::u16string(path);
  std::u16string standard;
  for (size_t start = 0; start < path.size();) {
    // After the last separator `find` gives `npos`, which `min` cuts to the path's length.
    const size_t end = std::min(path.find(separatorOf(path), start), path.size());
    if (end > start) standard.append(u"\\").append(withoutKey(path.substr(start, end - start)));
    start = end + 1;
  }
  return standard;
}

}  // namespace vorn
