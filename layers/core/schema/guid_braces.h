// Web clients send GUIDs with or without braces. Fields hold them with braces.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>

namespace vorn::GDBReplicationUtil {

// Adds the braces that are missing. It does not check that the string is a GUID.
inline std::u16string EnsureGuidBraces(std::u16string_view text) {
  std::u16string braced = text.starts_with(u'{') ? u"" : u"{";
  braced += text;
  if (!text.ends_with(u'}')) braced += u'}';
  return braced;
}

inline std::u16string_view RemoveGUIDBraces(std::u16string_view text) noexcept {
  if (text.starts_with(u'{')) text.remove_prefix(1);
  if (text.ends_with(u'}')) text.remove_suffix(1);
  return text;
}

// Gives the digits the form in which GUIDs are stored and returned.
inline void makeGuidUpperCase(BSTR guid) noexcept {
  for (uint32_t i = 0, length = SysStringLen(guid); i < length; ++i)
    if (guid[i] >= u'a' && guid[i] <= u'f') guid[i] -= u'a' - u'A';
}

}  // namespace vorn::GDBReplicationUtil
