// Finds what is wrong with a single name, and repairs it.
#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <charconv>

#include "core/sql/new_names.h"
#include "framework/text/utf8.h"
#include "schema/checker/field_checker.h"

namespace vorn {
namespace {

// A repair fixes one error and may cause another. After this many rounds the last name is kept.
constexpr int32_t kMaxRepairs = 20;

constexpr bool isDigit(char16_t c) { return c >= '0' && c <= '9'; }

// Whether these characters are allowed depends only on the sets of invalid characters.
constexpr bool isAsciiPunctuation(int32_t c) {
  return (c > ' ' && c < '0') || (c > '9' && c < 'A') || (c > 'Z' && c < 'a') || (c > 'z' && c < 0x7F);
}

std::u16string_view trimmed(std::u16string_view text) {
  const auto isBlank = [](char16_t c) { return u_isUWhiteSpace(c) != 0; };
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

// Removes the last code point, never half of a surrogate pair.
void dropLast(std::u16string& text) {
  const bool isPair = text.size() > 1 && U16_IS_TRAIL(text.back()) && U16_IS_LEAD(text[text.size() - 2]);
  text.resize(text.size() - (isPair ? 2 : 1));
}

std::u16string withoutQuotes(const std::u16string& name) {
  return name.size() > 2 ? name.substr(1, name.size() - 2) : std::u16string();
}

}  // namespace

// --- Checking ------------------------------------------------------------------------------------------

vornFieldNameErrorType FieldChecker::evaluate(std::u16string_view name, const Names& taken) const {
  if (name.empty()) return vornFieldNameInvalidLength;
  if (taken.contains(name)) return vornFieldNameDuplicate;
  if (isKeyword(name)) return vornFieldNameReservedWord;
  if (hasBadCharacter(name, vornFieldNameKind)) return vornFieldNameInvalidCharacter;
  return isDelimited(name) ? vornFieldNameDelimited : vornFieldNameOK;
}

bool FieldChecker::isDelimited(std::u16string_view name) const noexcept {
  return !name.empty() && name.front() == openingQuote_ && name.back() == closingQuote_;
}

uint32_t FieldChecker::evaluateTableName(const std::u16string& name) const {
  const uint32_t errors = isKeyword(name) ? uint32_t{vornTableNameReservedWord} : 0;
  if (hasBadCharacter(name, vornTableNameKind)) return errors | vornTableNameInvalidCharacter;
  return storedName(name, vornTableNameKind) == name ? errors : errors | vornTableNameInvalidLength;
}

bool FieldChecker::isKeyword(std::u16string_view name) const {
  VARIANT_BOOL is = VARIANT_FALSE;
  return hasValue(dictionary_->IsKeyword(BString(name), &is)) && is;
}

bool FieldChecker::isBad(int32_t codePoint, bool atStart, bool allowsSigns) const noexcept {
  const bool isMark = !atStart && u_charType(codePoint) == U_NON_SPACING_MARK;
  const bool isSign = allowsSigns && !U_IS_SURROGATE(codePoint);
  if (!u_isalnum(codePoint) && !isAsciiPunctuation(codePoint) && !isMark && !isSign) return true;
  const CharacterSet& set = usesCustomSet_ ? customSet_ : ruleSet_;
  const std::u16string& invalid = atStart ? set.invalidAtStart : set.invalid;
  return codePoint <= 0xFFFF && invalid.find(static_cast<char16_t>(codePoint)) != invalid.npos;
}

bool FieldChecker::hasBadCharacter(std::u16string_view name, vornNameKind kind) const {
  // A workspace with name rules stores a name like Price_€ as it is.
  const bool allowsSigns = nameRules_ && faultOfNewName(name) == NameFault::None;
  for (size_t i = 0; i < name.size();) {
    const bool atStart = i == 0;
    int32_t codePoint = 0;
    U16_NEXT(name.data(), i, name.size(), codePoint);
    if (isBad(codePoint, atStart, allowsSigns)) return true;
  }
  return hasStrayQuote(name, kind);
}

// A quote inside a name would end the identifier in SQL. Quotes around a whole field name are reported
// separately, as vornFieldNameDelimited.
bool FieldChecker::hasStrayQuote(std::u16string_view name, vornNameKind kind) const noexcept {
  const char16_t quotes[] = {openingQuote_, closingQuote_};
  const bool isReportedAsDelimited = kind == vornFieldNameKind && isDelimited(name);
  return rejectsQuotes_ && !isReportedAsDelimited && name.find_first_of(quotes, 0, 2) != name.npos;
}

// Returns the name as the workspace would store it; a change of case alone is ignored. If ValidateName
// fails or suggests nothing, the name is rejected and ever shorter prefixes are tried. Returns nullopt if
// all of them are rejected.
std::optional<std::u16string> FieldChecker::storedName(const std::u16string& name, vornNameKind kind) const {
  if (!nameRules_) return name;
  std::u16string shorter = name;
  do {
    BString stored;
    if (hasValue(nameRules_->ValidateName(kind, BString(shorter), stored.out())) && !stored.empty())
      return MerivalUtil::CompareFoldCase(stored.view(), shorter) == 0 ? shorter : stored.str();
    if (!shorter.empty()) dropLast(shorter);
  } while (!shorter.empty());
  return std::nullopt;
}

// Like storedName, but keeps a name for which the workspace offers no replacement.
std::u16string FieldChecker::asStored(const std::u16string& name, vornNameKind kind) const {
  return storedName(name, kind).value_or(name);
}

// --- Fixing --------------------------------------------------------------------------------------------

void FieldChecker::fix(std::u16string& name, vornFieldNameErrorType error, const Names& taken) const {
  repair(name, error, taken);
  const std::u16string stored = asStored(name, vornFieldNameKind);
  if (stored == name) return;
  name = stored;
  repair(name, evaluate(name, taken), taken);
}

void FieldChecker::repair(std::u16string& name, vornFieldNameErrorType error, const Names& taken) const {
  std::u16string wanted;  // the first name that was a duplicate
  for (int32_t repairs = 0; repairs < kMaxRepairs; ++repairs, error = evaluate(name, taken)) switch (error) {
      case vornFieldNameReservedWord:
        appendCharacter(name, vornFieldNameKind);
        break;
      case vornFieldNameDuplicate:
        if (wanted.empty()) wanted = name;
        makeUnique(name);
        break;
      case vornFieldNameInvalidCharacter:
        replaceBadCharacters(name, vornFieldNameKind);
        break;
      case vornFieldNameDelimited:
        name = withoutQuotes(name);
        if (name.empty()) name = u"F";
        break;
      default:
        return;
    }
  // So many fields share the name that makeUnique would be slow and build very long names: number it instead.
  for (size_t number = taken.size(); error == vornFieldNameDuplicate; ++number, error = evaluate(name, taken)) {
    name = wanted;
    append(name, toUtf16(fmt::format("_{}", number)), vornFieldNameKind);
  }
}

HRESULT FieldChecker::ValidateTableName(BSTR name, BSTR* fixedName, uint32_t* errors) noexcept {
  if (!fixedName || !errors) return E_POINTER;
  return guard([&] {
    std::u16string fixed(view(name));
    uint32_t found = *errors = evaluateTableName(fixed);
    for (int32_t repairs = 0; found && repairs < kMaxRepairs; ++repairs, found = evaluateTableName(fixed)) {
      if (found & vornTableNameReservedWord) appendCharacter(fixed, vornTableNameKind);
      if (found & vornTableNameInvalidCharacter) replaceBadCharacters(fixed, vornTableNameKind);
      if (found & vornTableNameInvalidLength) fixed = asStored(fixed, vornTableNameKind);
    }
    return answer(fixedName, fixed);
  });
}

// If the result is too long for the workspace, the name is shortened, never the suffix.
void FieldChecker::append(std::u16string& name, std::u16string_view suffix, vornNameKind kind) const {
  std::u16string whole = name + std::u16string(suffix);
  while (!name.empty() && asStored(whole, kind) != whole) {
    dropLast(name);
    whole = name + std::u16string(suffix);
  }
  name = std::move(whole);
}

// SELECT becomes SELECT_, DATE1 becomes DATE12.
void FieldChecker::appendCharacter(std::u16string& name, vornNameKind kind) const {
  const char16_t last = name.empty() ? u' ' : name.back();
  const char16_t next = last >= '0' && last <= '8' ? last + 1 : last == '_' ? u'1' : u'_';
  append(name, {&next, 1}, kind);
}

// Name becomes Name_1, Name_1 becomes Name_12, Name_9 becomes Name_9_10.
void FieldChecker::makeUnique(std::u16string& name) const {
  if (name.back() == '_') {
    if (nameRules_) name.pop_back();
    name += u'1';
    return;
  }
  if (u_isdigit(name.back()) && !isDigit(name.back())) return append(name, u"_", vornFieldNameKind);
  const auto number = std::find_if_not(name.rbegin(), name.rend(), isDigit).base();
  const std::string digits(number, name.end());
  uint64_t counted = 0;
  const bool isCounted = number != name.begin() && number[-1] == '_' &&
                         std::from_chars(digits.data(), digits.data() + digits.size(), counted).ec == std::errc();
  if (!isCounted) return append(name, u"_1", vornFieldNameKind);
  append(name, toUtf16(fmt::format("{}{}", counted < 9 ? "" : "_", counted + 1)), vornFieldNameKind);
}

void FieldChecker::replaceBadCharacters(std::u16string& name, vornNameKind kind) const {
  const std::u16string_view prefix = kind == vornTableNameKind ? u"T" : u"F";
  std::u16string text(trimmed(name));
  if (rejectsQuotes_ && isDelimited(text)) text = withoutQuotes(text);
  size_t next = 0;
  int32_t codePoint = 0;
  if (!text.empty()) U16_NEXT(text.data(), next, text.size(), codePoint);
  if (text.empty() || isBad(codePoint, true)) text.insert(0, prefix);
  if (hasStrayQuote(text, kind))
    std::ranges::replace_if(
        text, [this](char16_t c) { return c == openingQuote_ || c == closingQuote_; }, u'_');
  name.clear();
  for (size_t start = next = 0; start < text.size(); start = next) {
    U16_NEXT(text.data(), next, text.size(), codePoint);
    if (isBad(codePoint, false))
      name += u'_';
    else
      name.append(text, start, next - start);
  }
}

}  // namespace vorn
