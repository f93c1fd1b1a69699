// The library's string table, which is installed while the library is loaded.
#include "resources/texts.h"

#include <algorithm>
#include <array>

namespace vorn {
namespace {

// Evaluated at compile time, because both tables below are constexpr. The order by key is what
// allows a binary search such as the one in getMessageId.
template <class Rows, class Key>
constexpr Rows sorted(Rows rows, Key key) {
  std::ranges::sort(rows, {}, key);
  // Equal keys are neighbours after the sort. A throw reached during constant evaluation does not
  // compile, so a duplicate id or code stops the build.
  if (std::ranges::adjacent_find(rows, {}, key) != rows.end()) throw "duplicate key";
  return rows;
}

// Both lists go into one table, so an id must be unique across errors.inc and texts.inc together.
// The empty u"" literal joins with the text after it and makes the whole a UTF-16 literal.
constexpr auto kTexts = sorted(std::to_array<StringResource>({
#define GENERAL(name, id, text) {id, u"" text},
#define ERROR(name, code, id, text) {id, u"" text},
#define TEXT(name, id, text) {id, u"" text},
#include <vorn/errors.inc>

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
// Expands the error list a second time, now to pairs of code and id. The cast is needed because a
// value such as 0x80043201 exceeds the signed range of HRESULT, and braces reject narrowing.
constexpr auto kMessages = sorted(std::to_array<Message>({
#define GENERAL(name, id, text) {name, id},
#define ERROR(name, code, id, text) {static_cast<HRESULT>(code), id},
#include <vorn/errors.inc>
#undef ERROR
#undef GENERAL
                                  }),
                                  &Message::code);

// All of the database's error codes, with or without a message, as inclusive ranges of their low 16 bits.
constexpr uint16_t kFailures[][2] = {
    {0x0154, 0x0154}, {0x0201, 0x0211}, {0x0213, 0x021E}, {0x0222, 0x0227}, {0x0229, 0x0233}, {0x0251, 0x0272},
    {0x0301, 0x0319}, {0x0351, 0x0365}, {0x0367, 0x036B}, {0x036D, 0x0370}, {0x0401, 0x0419}, {0x041B, 0x041F},
    {0x0451, 0x0451}, {0x0501, 0x0506}, {0x0551, 0x055E}, {0x0560, 0x0569}, {0x056C, 0x0575}, {0x0577, 0x0577},
    {0x0601, 0x0602}, {0x0651, 0x066E}, {0x0670, 0x0671}, {0x0701, 0x070A}, {0x0751, 0x0755}, {0x0801, 0x0805},
    {0x0851, 0x085A}, {0x0901, 0x0907}, {0x0909, 0x090A}, {0x0951, 0x0959}, {0x1001, 0x100D}, {0x100F, 0x1016},
    {0x1018, 0x1019}, {0x1051, 0x1053}, {0x1055, 0x1056}, {0x1101, 0x1115}, {0x1118, 0x1128}, {0x1130, 0x1130},
    {0x1151, 0x1153}, {0x1201, 0x1211}, {0x1251, 0x1253}, {0x1301, 0x1303}, {0x1351, 0x1359}, {0x152D, 0x152D},
    {0x1618, 0x1618}, {0x161A, 0x161A}, {0x1801, 0x1802}, {0x1851, 0x1852}, {0x1901, 0x1901}, {0x1951, 0x1968},
    {0x196A, 0x1973}, {0x1975, 0x197B}, {0x197D, 0x1980}, {0x1982, 0x1994}, {0x2102, 0x2103}, {0x2151, 0x215D},
    {0x215F, 0x216A}, {0x216C, 0x2185}, {0x2187, 0x2188}, {0x2251, 0x2279}, {0x227B, 0x22A0}, {0x22A2, 0x22A5},
    {0x22A7, 0x230C}, {0x230E, 0x2310}, {0x2501, 0x2502}, {0x2601, 0x2613}, {0x2616, 0x2616}, {0x2701, 0x2701},
    {0x2801, 0x2812}, {0x2851, 0x285E}, {0x2865, 0x2866}, {0x2901, 0x290C}, {0x2951, 0x2959}, {0x295C, 0x2962},
    {0x3001, 0x3007}, {0x3009, 0x301B}, {0x3051, 0x3051}, {0x305F, 0x3064}, {0x3066, 0x3066}, {0x3101, 0x3116},
    {0x3119, 0x3119}, {0x311D, 0x311F}, {0x3122, 0x3123}, {0x3125, 0x3127}, {0x3129, 0x312A}, {0x312C, 0x312D},
    {0x3130, 0x3132}, {0x3201, 0x3206}, {0x3251, 0x3261}, {0x3263, 0x3268}, {0x326A, 0x326E}, {0x3270, 0x3272},
    {0x3274, 0x327B}, {0x3281, 0x3281}, {0x3284, 0x3285}, {0x3287, 0x3288}, {0x328A, 0x328A}, {0x328E, 0x329F},
    {0x32A1, 0x32AA}, {0x32AC, 0x32AD}, {0x32AF, 0x32AF}, {0x32B3, 0x32BB}, {0x32BD, 0x32D1}, {0x32D4, 0x32D6},
    {0x32D9, 0x32DE}, {0x32E0, 0x32E5}, {0x32E7, 0x32EE}, {0x32F0, 0x32F8}, {0x3302, 0x3302}, {0x350C, 0x350D},
    {0x350F, 0x350F}, {0x3512, 0x352C}, {0x3701, 0x3711}, {0x3714, 0x372E}, {0x3730, 0x3732}, {0x3735, 0x3735},
    {0x3738, 0x3743}, {0x3801, 0x3810}, {0x3901, 0x390E}, {0x3951, 0x3951}, {0x4001, 0x4001}, {0x4018, 0x4018},
    {0x4101, 0x4101}, {0x4151, 0x4166}};

// kTexts is a compile-time constant, so it is complete when this constructor runs, whatever the
// order of static initialization.
const struct Loaded {
  Loaded() { setStringTable(kTexts); }
  ~Loaded() { setStringTable({}); }
} loaded;

}  // namespace

std::u16string formatText(uint32_t id, std::initializer_list<std::u16string_view> values) {
  return formatText(loadString(id), values);
}

// Inserted values are not scanned again, so a percent sign in a value stays as it is. For example,
// "%2 of %1!d!" with the values "7" and "a" gives "a of 7".
std::u16string formatText(std::u16string_view format, std::initializer_list<std::u16string_view> values) {
  constexpr std::u16string_view kAsInteger = u"!d!";
  std::u16string_view rest = format;
  std::u16string result;
  // A percent sign at the very end has no kind after it. It ends the loop and is copied with the
  // remaining text.
  for (size_t next = 0, place; (place = rest.find(u'%')) != rest.npos && place + 1 < rest.size();) {
    const char16_t kind = rest[place + 1];
    // Only "%s" advances the counter; "%1" gives index 0. A character below '1' wraps around to a
    // huge index, which the size check rejects.
    const size_t value = kind == u's' ? next++ : size_t{kind} - u'1';
    result += rest.substr(0, place);
    // A placeholder without a value is dropped from the result.
    if (value < values.size()) result += values.begin()[value];
    rest.remove_prefix(place + 2);
    if (rest.starts_with(kAsInteger)) rest.remove_prefix(kAsInteger.size());
  }
  return result += rest;
}

uint32_t getMessageId(HRESULT code) noexcept {
  // lower_bound finds the first code that is not less than the wanted one, so equality must still
  // be tested.
  const auto found = std::ranges::lower_bound(kMessages, code, {}, &Message::code);
  return found != kMessages.end() && found->code == code ? found->id : 0;
}

bool hasEmptyMessage(HRESULT code) noexcept {
  // Both limits are negative as HRESULT, and negative values keep their unsigned order. Zero and
  // positive codes lie above the upper limit.
  return code >= static_cast<HRESULT>(0x80043201) && code <= static_cast<HRESULT>(0x80043206);
}

bool isFailureOfDatabase(HRESULT code) noexcept {
  // Codes outside 0x80040000 to 0x8004FFFF give more than 0xFFFF, by wrapping around if they are
  // lower, and match no range. 0x80040207 gives 0x0207, which lies in the second range, while
  // 0x80040212 falls into the gap after it.
  const uint32_t digits = static_cast<uint32_t>(code) - 0x80040000;
  return std::ranges::any_of(kFailures, [&](const auto& run) { return digits >= run[0] && digits <= run[1]; });
}

}  // namespace vorn
