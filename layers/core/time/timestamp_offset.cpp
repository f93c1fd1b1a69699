// A point in time together with its offset from UTC.
#include <fmt/format.h>

#include <chrono>

#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/values/date.h"

namespace vorn {

// Keeps the moment in UTC and the offset beside it. The text form shows local time, while
// DateValue is in UTC. Setters, copying and loading all end in set(), which alone checks the
// ranges and assigns the fields.
class TimestampOffset final : public Implements<TimestampOffset, ITimestampOffset, Cloned, Streamed,
                                                Also<IPersist, IPersistStream>, XmlDocumented, JsonDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_TimestampOffset, .name = u"TimestampOffset", .xmlType = u"TimestampOffset"};
  static const StreamForm<TimestampOffset> streamForm;
  static const DocumentForm<TimestampOffset> documentForm;
  HRESULT copyTo(TimestampOffset& target) noexcept { return target.set(time_, offset_); }
  // The same moment with another offset is not equal: 07:00+00:00 differs from 09:00+02:00.
  bool isEqual(TimestampOffset& other) noexcept { return time_ == other.time_ && offset_ == other.offset_; }

  HRESULT get_DateValue(double* date) noexcept override { return answer(date, fromUnixTime(time_)); }
  HRESULT put_DateValue(double date) noexcept override {
    if (!isDate(date)) return refuse<ITimestampOffset>(E_INVALIDARG, kOutOfRange);
    return set(toUnixTime(date), offset_);
  }
  HRESULT get_OffsetMinutes(int16_t* minutes) noexcept override { return answer(minutes, offset_); }
  // The moment stays and the local time in the text moves: 05:08+00:00 becomes 07:08+02:00 when
  // the offset is set to 120.
  HRESULT put_OffsetMinutes(int16_t minutes) noexcept override { return set(time_, minutes); }
  HRESULT get_Text(BSTR* text) noexcept override {
    return guard([&] { return answer(text, std::string_view(toString())); });
  }
  HRESULT put_Text(BSTR text) noexcept override {
    return attempt<ITimestampOffset>([&] {
      std::string utf8(trimmed(toUtf8(view(text))));
      // Turns "Z" into a numeric offset, so that the code below has one form to parse.
      if (utf8.ends_with('Z')) utf8.replace(utf8.size() - 1, 1, "+00:00");
      const std::string_view all = utf8;
      constexpr size_t kOffsetLength = 6;  // "+02:00"
      // The length check keeps the subtraction below from wrapping around. A "Z" that is still
      // there stood before an explicit offset, as in "07:08:09Z+02:00", or elsewhere inside the
      // text.
      if (all.size() < kOffsetLength || all.find('Z') != all.npos) throw Failure(E_INVALIDARG, kInvalidString);
      const std::string_view offset = all.substr(all.size() - kOffsetLength);
      uint8_t hours = 0, minutes = 0;
      double date = 0;
      // Only the minutes are limited here; set() refuses hours from 24 upwards.
      if ((offset[0] != '+' && offset[0] != '-') || offset[3] != ':' || failed(readValue(offset.substr(1, 2), hours)) ||
          failed(readValue(offset.substr(4), minutes)) || minutes > 59 ||
          failed(readDate(all.substr(0, all.size() - kOffsetLength), date)))
        throw Failure(E_INVALIDARG, kInvalidString);
      if (!isDate(date)) throw Failure(E_INVALIDARG, kOutOfRange);
      // The sign comes from the character, since the hours of "-00:30" are zero and could not
      // carry it. For 07:08:09+02:00 the distance is 120 minutes, and taking off 7,200,000 ms
      // gives 05:08:09 in UTC.
      const int32_t distance = (offset[0] == '-' ? -1 : 1) * (hours * 60 + minutes);
      return set(toUnixTime(date) - distance * kMinute, distance);
    });
  }

 private:
  static constexpr int64_t kMinute = 60'000;
  static constexpr char16_t kOutOfRange[] =
      u"A timestamp must lie in the years 100 to 9999, and its offset below a day.";
  static constexpr char16_t kInvalidString[] = u"A timestamp must have the form 2024-05-06T07:08:09+02:00.";

  // Takes the offset as 32 bits, so that it is checked before it is narrowed. A refusal leaves the
  // object as it was.
  HRESULT set(int64_t time, int32_t offset) noexcept {
    using namespace std::chrono;
    constexpr milliseconds kFirst = sys_days(100y / January / 1).time_since_epoch();
    constexpr milliseconds kEnd = sys_days(10000y / January / 1).time_since_epoch();
    const auto hasDate = [&](int64_t moment) { return moment >= kFirst.count() && moment < kEnd.count(); };
    // Both the UTC and the local time must be in range, because get_DateValue converts the one and
    // toString the other. The order counts: the sum is formed only once both of its parts are
    // known to be small enough not to overflow.
    if (std::abs(offset) >= 24 * 60 || !hasDate(time) || !hasDate(time + offset * kMinute))
      return refuse<ITimestampOffset>(E_INVALIDARG, kOutOfRange);
    time_ = time;
    offset_ = static_cast<int16_t>(offset);
    dirty_ = true;
    return S_OK;
  }
  std::string toString() const {
    std::string text;
    appendDate(text, fromUnixTime(time_ + offset_ * kMinute));
    // Division and remainder of a negative number would both be negative. With the sign written
    // apart, -90 gives "-01:30".
    const int32_t distance = std::abs(offset_);
    return fmt::format("{}{}{:02}:{:02}", text, offset_ < 0 ? '-' : '+', distance / 60, distance % 60);
  }

  HRESULT writeTime(IStream* stream) const noexcept {
    RETURN_IF_FAILED(write(stream, time_));
    return write(stream, offset_);
  }
  // Reads in the order in which writeTime writes, first into locals, so that a stream that breaks
  // off changes nothing and stored values pass the same checks as others.
  HRESULT readTime(IStream* stream) noexcept {
    int64_t time = 0;
    int16_t offset = 0;
    RETURN_IF_FAILED(read(stream, time));
    RETURN_IF_FAILED(read(stream, offset));
    return set(time, offset);
  }
  HRESULT writeText(const DocumentPlace& place, const ElementName& name) const {
    return place.put(name, toUtf16(toString()));
  }
  HRESULT readText(const DocumentPlace& place, const ElementName& name) noexcept {
    BString text;
    bool found = false;
    RETURN_IF_FAILED(place.get(name, text, found));
    return put_Text(text);
  }

  int64_t time_ = 0;  // milliseconds since 1970, in UTC
  int16_t offset_ = 0;
};

const StreamForm<TimestampOffset> TimestampOffset::streamForm({1}, {{std::mem_fn(&TimestampOffset::writeTime),
                                                                     std::mem_fn(&TimestampOffset::readTime)}});

// One text holds both fields, so a document is read through put_Text and its checks.
const DocumentForm<TimestampOffset> TimestampOffset::documentForm = {
    {u"Value", u"value", std::mem_fn(&TimestampOffset::writeText), std::mem_fn(&TimestampOffset::readText)}};

}  // namespace vorn
