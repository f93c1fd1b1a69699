// The time zone of a table's dates, and conversion between time zones.
#include <unicode/timezone.h>

#include <memory>

#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

// Returns null if there is no zone with this name.
std::unique_ptr<icu::TimeZone> findZone(std::u16string_view name) {
  const icu::UnicodeString id(false, name.data(), static_cast<int32_t>(name.size()));
  std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(id));
  if (!zone) throw std::bad_alloc();
  return *zone == icu::TimeZone::getUnknown() ? nullptr : std::move(zone);
}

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
      if (!findZone(view(name))) throw Failure(E_INVALIDARG, u"The time zone is unknown.");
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
    // Returns the offset from UTC in milliseconds at `time`, which is local time if `isLocal` and UTC otherwise.
    int32_t utcOffset(ITimeReference& reference, int64_t time, bool isLocal) {
      const BString name = ask(*ask(reference, &ITimeReference::get_TimeZone), &ITimeZone::get_Name);
      if (!zone_ || name_ != name.view()) {
        zone_ = nullptr;  // a failure of the next lines must not leave the zone of another name
        name_ = name.view();
        zone_ = findZone(name_);
      }
      if (!zone_) throw Failure(E_INVALIDARG, u"The time zone is unknown.");
      int32_t standard = 0, saving = 0;
      UErrorCode status = U_ZERO_ERROR;
      zone_->getOffset(static_cast<UDate>(time), isLocal, standard, saving, status);
      if (U_FAILURE(status)) throw Failure(E_FAIL);
      return ask(reference, &ITimeReference::get_RespectsDaylightSaving) ? standard + saving : standard;
    }

   private:
    std::u16string name_;
    std::unique_ptr<icu::TimeZone> zone_;
  };

  ZoneCache from_, to_;
};

}  // namespace vorn
