// Time zones: what the clocks show that tell the dates of a table, and what others show then.
#include <unicode/timezone.h>

#include <memory>

#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

// Null: there is none of that name.
std::unique_ptr<icu::TimeZone> findZone(std::u16string_view name) {
  const icu::UnicodeString id(false, name.data(), static_cast<int32_t>(name.size()));
  std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(id));
  if (!zone) throw std::bad_alloc();
  return *zone == icu::TimeZone::getUnknown() ? nullptr : std::move(zone);
}

}  // namespace

class TimeZone final : public Implements<TimeZone, ITimeZone> {
 public:
  static constexpr ClassInfo about{.name = u"TimeZone"};
  explicit TimeZone(const std::u16string& name) : name_(name) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }

 private:
  const std::u16string name_;
};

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
    if (!zone) return E_POINTER;
    return guard([&] { *zone = make<TimeZone, ITimeZone>(zone_).detach(); });
  }
  HRESULT put_TimeZoneName(BSTR name) noexcept override {
    return guard([&] { return findZone(view(name)) ? set(zone_, name) : E_INVALIDARG; });
  }
  HRESULT get_RespectsDaylightSaving(VARIANT_BOOL* respects) noexcept override {
    return answer(respects, respectsDaylightSaving_);
  }
  HRESULT put_RespectsDaylightSaving(VARIANT_BOOL respects) noexcept override {
    return set(respectsDaylightSaving_, respects != VARIANT_FALSE);
  }

 private:
  HRESULT readZone(IStream* stream) noexcept {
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
    if (!value || !from || !to || !converted) return E_POINTER;
    *converted = nullptr;
    return guard([&] {
      if (!ask(*value, &ITimeValue::get_HasTimeOfDay)) return answer(converted, value);
      const double date = ask(*value, &ITimeValue::get_Date);
      if (!isDate(date)) return E_INVALIDARG;
      const int64_t told = toUnixTime(date), moment = told - from_.ahead(*from, told, true);
      const int64_t other = moment + to_.ahead(*to, moment, false);
      Ref<ITimeValue> result;
      RETURN_IF_FAILED(create(CLSID_TimeValue, result));
      RETURN_IF_FAILED(result->put_Date(other == told ? date : fromUnixTime(other)));
      return answer(converted, result);
    });
  }

 private:
  // A zone takes longer to find than to use, and rows come by the thousand with the same two.
  class Clock {
   public:
    // Milliseconds in front of universal time, at a time that it shows itself or at a universal one.
    int32_t ahead(ITimeReference& reference, int64_t time, bool isLocal) {
      const BString name = ask(*ask(reference, &ITimeReference::get_TimeZone), &ITimeZone::get_Name);
      if (!zone_ || name_ != name.view()) {
        zone_ = findZone(name.view());
        name_ = name.view();
      }
      if (!zone_) throw Failure(E_INVALIDARG);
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

  Clock from_, to_;
};

}  // namespace vorn
