/*
 * Applies ICU's root-locale lower-case mapping and turns a bogus string, ICU's sign of a failed
 * allocation, into std::bad_alloc.
 */
#include "framework/text/lower_case.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <new>

namespace vorn {

std::u16string MakeLower(std::u16string_view text) {
  icu::UnicodeString lower(text.data(), static_cast<int32_t>(text.size()));
  if (lower.toLower(icu::Locale::getRoot()).isBogus()) throw std::bad_alloc();
  return {lower.getBuffer(), static_cast<size_t>(lower.length())};
}

}  // namespace vorn
