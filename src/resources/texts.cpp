// The library's texts, there from its loading to its unloading.
#include "resources/texts.h"

#include <algorithm>
#include <array>

namespace vorn {
namespace {

template <class Rows, class Key>
constexpr Rows sorted(Rows rows, Key key) {
  std::ranges::sort(rows, {}, key);
  if (std::ranges::adjacent_find(rows, {}, key) != rows.end()) throw "two rows of one key";
  return rows;
}

constexpr auto kTexts = sorted(std::to_array<StringResource>({
#define GENERAL(name, id, text) {id, u"" text},
#define ERROR(name, code, id, text) {id, u"" text},
#define TEXT(name, id, text) {id, u"" text},
#include "interfaces/errors.inc"
#include "resources/texts.inc"
#undef TEXT
#undef ERROR
#undef GENERAL
                               }),
                               &StringResource::id);

struct Message {
  HRESULT code;
  uint32_t id;
};
constexpr auto kMessages = sorted(std::to_array<Message>({
#define GENERAL(name, id, text) {name, id},
#define ERROR(name, code, id, text) {static_cast<HRESULT>(code), id},
#include "interfaces/errors.inc"
#undef ERROR
#undef GENERAL
                                  }),
                                  &Message::code);

const struct Loaded {
  Loaded() { setStringTable(kTexts); }
  ~Loaded() { setStringTable({}); }
} loaded;

}  // namespace

std::u16string formatText(uint32_t id, std::initializer_list<std::u16string_view> values) {
  constexpr std::u16string_view kAsInteger = u"!d!";
  std::u16string_view rest = loadString(id);
  std::u16string result;
  for (size_t next = 0, place; (place = rest.find(u'%')) != rest.npos && place + 1 < rest.size();) {
    const char16_t kind = rest[place + 1];
    const size_t value = kind == u's' ? next++ : size_t{kind} - u'1';
    result += rest.substr(0, place);
    if (value < values.size()) result += values.begin()[value];
    rest.remove_prefix(place + 2);
    if (rest.starts_with(kAsInteger)) rest.remove_prefix(kAsInteger.size());
  }
  return result += rest;
}

uint32_t getMessageId(HRESULT code) noexcept {
  const auto found = std::ranges::lower_bound(kMessages, code, {}, &Message::code);
  return found != kMessages.end() && found->code == code ? found->id : 0;
}

}  // namespace vorn
