/*
 * Applies ICU's root-locale upper-case mapping; a bogus result, which ICU leaves when memory runs
 * out, becomes std::bad_alloc.
 */
#include "framework/text/upper_case.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <new>

namespace vorn {

std::u16string MakeUpper(std::u16string_view text) {
  icu::UnicodeString upper(text.data(), static_cast<int32_t>(text.size()));
  if (upper.toUpper(icu::Locale::getRoot()).isBogus()) throw std::bad_alloc();
  return {upper.getBuffer(), static_cast<size_t>(upper.length())};
}

}  // namespace vorn
