// The time zone of a table's dates, and conversion between time zones.
#include <cctz/time_zone.h>
#include <unicode/timezone.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>

#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

using UtcTime = cctz::time_point<cctz::seconds>;

// Returns nothing if the system has no zone with this name.
std::optional<cctz::time_zone> findSystemZone(std::u16string_view name) {
  // cctz would also open the files "../x" and "file:/x", and "localtime", which differs between computers. The names of
  // zones begin with a capital letter and have only these characters, as in Etc/GMT+5 and America/Port-au-Prince.
  constexpr char16_t kCharacters[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_+-/";
  const bool isZoneName = !name.empty() && name[0] >= u'A' && name[0] <= u'Z' &&
                          name.find_first_not_of(kCharacters) == std::u16string_view::npos;
  cctz::time_zone zone;
  if (!isZoneName || !cctz::load_time_zone(toUtf8(name), &zone)) return std::nullopt;
  return zone;
}

// Returns the offset without daylight saving: the lower one of two, if the zone has both within a year. The higher one
// need not be marked as daylight saving time; in Ireland, the winter is.
int32_t standardOffset(const cctz::time_zone& zone, UtcTime time) {
  const auto now = zone.lookup(time);
  cctz::time_zone::civil_transition change;
  if (!now.is_dst && !zone.next_transition(time, &change)) return now.offset;  // skips the search below
  const std::chrono::weeks step(now.is_dst ? -4 : 4);
  for (int i = 1; i <= 13; ++i)
    if (const auto other = zone.lookup(time + i * step); other.is_dst != now.is_dst)
      return std::min(now.offset, other.offset);
  return now.offset;
}

// The rules of a time zone, which governments change often. The system's are up to date. Those of ICU are as old as its
// package, and serve only for names that the system does not know, such as PST.
class ZoneRules {
 public:
  // Returns nothing if there is no zone with this name.
  static std::optional<ZoneRules> find(std::u16string_view name) {
    ZoneRules rules;
    rules.system_ = findSystemZone(name);
    if (rules.system_) return rules;
    const icu::UnicodeString id(false, name.data(), static_cast<int32_t>(name.size()));
    rules.icu_.reset(icu::TimeZone::createTimeZone(id));
    if (!rules.icu_) throw std::bad_alloc();
    if (*rules.icu_ == icu::TimeZone::getUnknown()) return std::nullopt;
    return rules;
  }

  // Returns the offset from UTC in milliseconds at `time`, which is local time if `isLocal` and UTC otherwise. If the
  // clocks skip a local time, the offset is that from before the change; if they repeat it, that from after it.
  int64_t utcOffset(int64_t time, bool isLocal, bool respectsDaylightSaving) const {
    if (system_) return 1000 * systemOffset(time, isLocal, respectsDaylightSaving);
    int32_t standard = 0, saving = 0;
    UErrorCode status = U_ZERO_ERROR;
    icu_->getOffset(static_cast<UDate>(time), isLocal, standard, saving, status);
    if (U_FAILURE(status)) throw Failure(E_FAIL);
    return respectsDaylightSaving ? standard + saving : standard;
  }

 private:
  int64_t systemOffset(int64_t time, bool isLocal, bool respectsDaylightSaving) const {
    const auto seconds = std::chrono::floor<cctz::seconds>(std::chrono::milliseconds(time));
    UtcTime utc(seconds);
    if (isLocal) {
      const auto found = system_->lookup(cctz::civil_second() + seconds.count());
      utc = found.kind == found.REPEATED ? found.post : found.pre;
    }
    if (!respectsDaylightSaving) return standardOffset(*system_, utc);
    return isLocal ? (seconds - utc.time_since_epoch()).count() : system_->lookup(utc).offset;
  }

  std::optional<cctz::time_zone> system_;
  std::unique_ptr<icu::TimeZone> icu_;  // null if system_ has a value
};

class TimeZone final : public Implements<TimeZone, ITimeZone> {
 public:
  static constexpr ClassInfo about{.name = u"TimeZone"};
  explicit TimeZone(const std::u16string& name) : name_(name) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }

 private:
  const std::u16string name_;
};

}  // namespace

class TimeReference final : public Implements<TimeReference, ITimeReference, Cloned, Streamed,
                                              Also<IPersist, IPersistStream>, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TimeReference, .name = u"TimeReference", .xmlType = u"TimeReference"};
  static const StreamForm<TimeReference> streamForm;
  static const DocumentForm<TimeReference> documentForm;
  HRESULT copyTo(TimeReference& target) {
    target.zone_ = zone_;
    return target.put_RespectsDaylightSaving(respectsDaylightSaving_);
  }
  bool isEqual(const TimeReference& other) const noexcept {
    return zone_ == other.zone_ && respectsDaylightSaving_ == other.respectsDaylightSaving_;
  }

  HRESULT get_TimeZone(ITimeZone** zone) noexcept override {
    return produce(zone, [&] { return make<TimeZone, ITimeZone>(zone_); });
  }
  HRESULT put_TimeZoneName(BSTR name) noexcept override {
    return attempt<ITimeReference>([&] {
      if (!ZoneRules::find(view(name))) throw Failure(E_INVALIDARG, u"The time zone is unknown.");
      return set(zone_, name);
    });
  }
  HRESULT get_RespectsDaylightSaving(VARIANT_BOOL* respects) noexcept override {
    return answer(respects, respectsDaylightSaving_);
  }
  HRESULT put_RespectsDaylightSaving(VARIANT_BOOL respects) noexcept override {
    return set(respectsDaylightSaving_, respects != VARIANT_FALSE);
  }

 private:
  HRESULT readZone(IStream* stream) {
    std::u16string name;
    RETURN_IF_FAILED(read(stream, name));
    return put_TimeZoneName(BString(name));
  }

  std::u16string zone_ = u"UTC";
  bool respectsDaylightSaving_ = true;
};

const StreamForm<TimeReference> TimeReference::streamForm(
    {1}, {StreamForm<TimeReference>::Item(&TimeReference::zone_).reading(std::mem_fn(&TimeReference::readZone)),
          &TimeReference::respectsDaylightSaving_});

const DocumentForm<TimeReference> TimeReference::documentForm = {
    {u"TimeZone", nullptr, &TimeReference::zone_, &TimeReference::put_TimeZoneName},
    {u"RespectsDaylightSaving", nullptr, &TimeReference::respectsDaylightSaving_,
     &TimeReference::put_RespectsDaylightSaving},
};

class TimeConverter final : public Implements<TimeConverter, ITimeConverter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TimeConverter, .name = u"TimeConverter"};

  HRESULT Convert(ITimeValue* value, ITimeReference* from, ITimeReference* to,
                  ITimeValue** converted) noexcept override {
    return produce<ITimeConverter>(converted, [&] {
      if (!value || !from || !to) throw Failure(E_POINTER);
      if (!ask(*value, &ITimeValue::get_HasTimeOfDay)) return Ref<ITimeValue>(value);
      const double date = ask(*value, &ITimeValue::get_Date);
      if (!isDate(date)) throw Failure(E_INVALIDARG, u"The date is out of range.");
      const int64_t source = toUnixTime(date), utc = source - from_.utcOffset(*from, source, true);
      const int64_t target = utc + to_.utcOffset(*to, utc, false);
      Ref<ITimeValue> result;
      check(create(CLSID_TimeValue, result));
      check(result->put_Date(target == source ? date : fromUnixTime(target)));
      return result;
    });
  }

 private:
  // Caches the last zone used: the lookup is slow, and thousands of rows are converted between the same two zones.
  class ZoneCache {
   public:
    // See ZoneRules::utcOffset.
    int64_t utcOffset(ITimeReference& reference, int64_t time, bool isLocal) {
      const BString name = ask(*ask(reference, &ITimeReference::get_TimeZone), &ITimeZone::get_Name);
      if (!rules_ || name_ != name.view()) {
        rules_.reset();  // a failure of the next lines must not leave the rules of another zone
        name_ = name.view();
        rules_ = ZoneRules::find(name_);
      }
      if (!rules_) throw Failure(E_INVALIDARG, u"The time zone is unknown.");
      return rules_->utcOffset(time, isLocal, ask(reference, &ITimeReference::get_RespectsDaylightSaving));
    }

   private:
    std::u16string name_;
    std::optional<ZoneRules> rules_;
  };

  ZoneCache from_, to_;
};

}  // namespace vorn
