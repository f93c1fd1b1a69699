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

uint32_t getMessageId(HRESULT code) noexcept {
  const auto found = std::ranges::lower_bound(kMessages, code, {}, &Message::code);
  return found != kMessages.end() && found->code == code ? found->id : 0;
}

}  // namespace vorn
