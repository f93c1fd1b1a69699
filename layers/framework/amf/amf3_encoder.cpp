/*
 * Builds one AMF3 value in a single growing buffer. Starting a container, writing a value and
 * writing the children of a tree all pass through add, which checks that a value fits at this
 * place, runs the step and undoes it if it throws. The stack of open containers tells add whether
 * a name is needed, and end what may be closed. The count of strings must stay in step with the
 * reader's own numbering, or later name references would pick the wrong string.
 */
#include "framework/amf/amf3_encoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "framework/documents/document.h"
#include "framework/streams/big_endian.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

enum Marker : char {
  kNull = 0x01,
  kFalse = 0x02,
  kTrue = 0x03,
  kInteger = 0x04,
  kDouble = 0x05,
  kString = 0x06,
  kDate = 0x08,
  kArray = 0x09,
  kObject = 0x0A,
  kByteArray = 0x0C,
};
constexpr char kEmptyString = 0x01;    // also ends the named members of an object or an array
constexpr char kDynamicTraits = 0x0B;  // not a reference, with its own traits, dynamic, no sealed members
constexpr int32_t kLimit28 = 1 << 28;

// Returns the variable-length form of 29 bits: up to three bytes of 7 bits, then one of 8.
std::string u29(uint32_t number) {
  // From 2^21 on, the last byte carries 8 bits and exactly three bytes must precede it, even if
  // the first holds only zeros. So 300 becomes 82 2C, while 2^21 becomes 80 C0 80 00. The top bit
  // of a byte says that another one follows.
  const bool isLong = number >= 1 << 21;
  std::string bytes(1, static_cast<char>(number & (isLong ? 0xFF : 0x7F)));
  for (number >>= isLong ? 8 : 7; number || (isLong && bytes.size() < 4); number >>= 7)
    bytes.insert(bytes.begin(), static_cast<char>(0x80 | (number & 0x7F)));
  return bytes;
}

// The lowest bit says that the content follows, and is not a reference.
std::string inlineLength(size_t length) {
  // The shift needs one of the 29 bits, which leaves 28 for the length. A length of 3 is written
  // as 7.
  if (length >= kLimit28) throw Failure(DISP_E_OVERFLOW, u"The value is too large for AMF.");
  return u29(length << 1 | 1);
}

double millisecondsOf(double date) {
  // The last time of the day must not become midnight, because a time alone has no next day.
  const bool isTime = std::abs(date) < 1;
  const int64_t time = toUnixTime(date);
  return static_cast<double>(isTime ? std::min(time, toUnixTime(1) - 1) : time);
}

}  // namespace

std::string amfUtf8(std::u16string_view text) {
  std::string utf8 = toUtf8(text);
  if (!isWellFormed(utf8)) throw Failure(E_INVALIDARG, u"A string contains an unpaired surrogate.");
  return utf8;
}

template <class Write>
void Amf3Encoder::add(std::u16string_view name, Write&& write) {
  if (isComplete()) throw Failure(E_UNEXPECTED);
  const bool isMember = !open_.empty() && open_.back().kind == Container::Object;
  // A member of an object needs a name, while an array element or the outermost value must not
  // have one.
  if (isMember == name.empty()) throw Failure(E_INVALIDARG);
  const size_t size = bytes_.size(), depth = open_.size();
  const uint32_t stringCount = stringCount_;
  try {
    if (isMember) appendName(name);
    write();
  } catch (...) {
    // Cutting off the tail is enough, because a step only changes bytes after the old size: even a
    // count inserted by a nested end belongs to an array that was opened within the step. Names
    // first numbered in the step go too, since the reader will never see them.
    bytes_.resize(size);
    open_.resize(depth);
    stringCount_ = stringCount;
    std::erase_if(nameNumbers_, [&](const auto& entry) { return entry.second >= stringCount; });
    throw;
  }
  // Uses the old depth and not the back of the stack, because start has just pushed the new
  // container there and the value counts for its parent.
  if (depth) ++open_[depth - 1].count;
}

void Amf3Encoder::start(std::u16string_view name, Container kind) {
  add(name, [&] { open(kind); });
}

void Amf3Encoder::write(std::u16string_view name, const VARIANT& value) {
  add(name, [&] { appendVariant(value); });
}

void Amf3Encoder::open(Container kind) {
  if (open_.size() == kDeepestNesting) throw Failure(E_FAIL, u"The AMF values are nested too deeply.");
  bytes_ += kind == Container::Object ? kObject : kArray;
  open_.push_back({kind, bytes_.size()});
  if (kind == Container::Object) bytes_ += kDynamicTraits;
  bytes_ += kEmptyString;  // an object has no class name, and an array no named members
}

void Amf3Encoder::end(Container kind) {
  if (open_.empty() || open_.back().kind != kind) throw Failure(E_UNEXPECTED);
  // An array's count is known only now, so it is inserted before the content. An array of two
  // nulls grows as 09 01 01 01 and ends as 09 05 01 01 01. Outer arrays keep their offsets,
  // because these lie further to the front.
  if (kind == Container::Object)
    bytes_ += kEmptyString;
  else
    bytes_.insert(open_.back().contentAt, inlineLength(open_.back().count));
  open_.pop_back();
}

void Amf3Encoder::appendName(std::u16string_view name) {
  // A new name gets the current count as its number, so only a number below the count means that
  // the name was written before. For the names a, b, a, the third is the reference 00. If the
  // conversion below throws, the new entry is left for add to erase.
  const uint32_t number = nameNumbers_.try_emplace(std::u16string(name), stringCount_).first->second;
  if (number < stringCount_ && number < kLimit28) {
    bytes_ += u29(number << 1);
    return;
  }
  appendSized(amfUtf8(name));
  ++stringCount_;
}

void Amf3Encoder::appendString(std::string_view utf8) {
  bytes_ += kString;
  appendSized(utf8);
  // Counting an empty string would shift the numbers of all later strings by one.
  if (!utf8.empty()) ++stringCount_;
}

void Amf3Encoder::appendSized(std::string_view content) { bytes_.append(inlineLength(content.size())).append(content); }

template <class T>
void Amf3Encoder::appendNumber(T number) {
  if constexpr (std::is_integral_v<T>) {
    // Beyond 2^53 a double can no longer hold every integer, so such numbers are written as
    // decimal text to keep their digits.
    constexpr int64_t kLargestExact = int64_t{1} << 53;
    if (std::cmp_less(number, -kLargestExact) || std::cmp_greater(number, kLargestExact))
      return appendString(std::to_string(number));
    // The integer form holds 29 bits in two's complement: -1 becomes 04 FF FF FF FF. Integers from
    // 2^28 up, or below -2^28, fall through to the double.
    if (std::cmp_greater_equal(number, -kLimit28) && std::cmp_less(number, kLimit28)) {
      (bytes_ += kInteger) += u29(static_cast<uint32_t>(number) & (2 * kLimit28 - 1));
      return;
    }
  }
  appendBigEndian<8>(bytes_ += kDouble, std::bit_cast<uint64_t>(static_cast<double>(number)));
}

void Amf3Encoder::appendVariant(const VARIANT& value) {
  if (withNumber(value, [&](auto number) { appendNumber(number); })) return;
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return bytes_.push_back(kNull);
    case VT_BOOL:
      return bytes_.push_back(value.boolVal ? kTrue : kFalse);
    case VT_BSTR:
      return appendString(amfUtf8(view(value.bstrVal)));
    case VT_DATE:
      if (!hasDateText(value.date)) throw Failure(DISP_E_OVERFLOW, u"The date is out of range.");
      (bytes_ += kDate) += inlineLength(0);
      return appendBigEndian<8>(bytes_, std::bit_cast<uint64_t>(millisecondsOf(value.date)));
    case VT_ARRAY | VT_UI1: {
      const auto content = elementsOf<char>(value);
      bytes_ += kByteArray;
      return appendSized({content.data(), content.size()});
    }
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return value.punkVal ? appendTree(value.punkVal) : bytes_.push_back(kNull);
    default:
      throw Failure(DISP_E_BADVARTYPE, u"The value has no AMF form.");
  }
}

void Amf3Encoder::appendTree(IUnknown* tree) {
  Variant value;
  // An object with both interfaces is written as an array. The children go through write again and
  // may be trees themselves; a tree that contains itself ends with the nesting failure in open.
  if (const auto array = query<IJSONArray>(tree)) {
    open(Container::Array);
    for (int32_t i = 0, count = ask(*array, &IJSONArray::get_Count); i < count; ++i) {
      check(array->GetValue(i, value.out()));
      write({}, value);
    }
    return end(Container::Array);
  }
  const auto object = query<IJSONObject>(tree);
  if (!object) throw Failure(E_NOINTERFACE, u"The object has no AMF form.");
  open(Container::Object);
  for (int32_t i = 0, count = ask(*object, &IJSONObject::get_Count); i < count; ++i) {
    BString name;
    VARIANT_BOOL found = VARIANT_FALSE;
    check(object->GetName(i, name.out()));
    check(object->TryGetAsVariant(name, value.out(), &found));
    write(name.view(), value);
  }
  end(Container::Object);
}

}  // namespace vorn
