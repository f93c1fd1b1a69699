#include "core/metadata/document_type.h"

#include <string_view>

namespace vorn {
namespace {

constexpr size_t kNowhere = std::u16string_view::npos;

// Returns the position after a comment, a processing instruction or a quoted string that starts at `at`. Returns `at`
// if none does, and kNowhere if it does not end.
size_t skipOpaque(std::u16string_view text, size_t at) {
  const auto skip = [&](std::u16string_view start, std::u16string_view end) {
    const size_t found = text.find(end, at + start.size());
    return found == kNowhere ? kNowhere : found + end.size();
  };
  const std::u16string_view rest = text.substr(at);
  if (rest.starts_with(u"<!--")) return skip(u"<!--", u"-->");
  if (rest.starts_with(u"<?")) return skip(u"<?", u"?>");
  if (rest.starts_with(u'"')) return skip(u"\"", u"\"");
  if (rest.starts_with(u'\'')) return skip(u"'", u"'");
  return at;
}

// Returns the position after the declaration that starts at `start`. Its internal subset is in brackets.
size_t endOfDeclaration(std::u16string_view text, size_t start) {
  bool isInSubset = false;
  for (size_t at = start + 1; at < text.size();) {
    if (const size_t next = skipOpaque(text, at); next != at) {
      at = next;  // kNowhere ends the loop
      continue;
    }
    if (text[at] == u'[') isInSubset = true;
    if (text[at] == u']') isInSubset = false;
    if (text[at] == u'>' && !isInSubset) return at + 1;
    ++at;
  }
  return kNowhere;
}

}  // namespace

bool MerivalUtil::RemoveDTD(std::u16string& text) {
  constexpr std::u16string_view kStart = u"<!DOCTYPE";
  // Only comments and processing instructions can precede the declaration.
  size_t start = text.find(u'<');
  for (size_t next; start < text.size() && (next = skipOpaque(text, start)) != start;)
    start = next == kNowhere ? kNowhere : text.find(u'<', next);
  if (start == kNowhere || !std::u16string_view(text).substr(start).starts_with(kStart)) return false;
  const size_t end = endOfDeclaration(text, start);
  if (end == kNowhere) return false;
  text.erase(start, end - start);
  return true;
}

}  // namespace vorn
