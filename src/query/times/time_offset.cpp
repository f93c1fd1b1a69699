// A fixed offset from UTC, which a filter can request for the timestamps of a search.
#include <cstdlib>

#include <vorn/class_ids.h>
#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "framework/cloning/cloning.h"
#include "platform/values/text_literal.h"

namespace vorn {

// The whole state is one signed number of minutes. Hours and minutes are derived from it on
// request, and both setters refuse values that would take it outside -1439 to 1439.
class TimeOffset final : public Implements<TimeOffset, ITimeOffset, Cloned, IXMLSerialize, SinceDocumentVersion<310>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TimeOffset, .name = u"TimeOffset", .xmlType = u"TimeOffset"};
  static constexpr CloneResults cloneResults{.assignNull = E_INVALIDARG};

  HRESULT put_OffsetMinutes(int16_t minutes) noexcept override {
    // A full day is refused: 1439 passes, 1440 does not. The old offset stays in place after a
    // refusal.
    if (std::abs(minutes) >= 24 * 60) return E_INVALIDARG;
    minutes_ = minutes;
    return S_OK;
  }
  HRESULT get_OffsetMinutes(int16_t* minutes) noexcept override { return answer(minutes, minutes_); }
  // The hours carry the sign. Only if they are 0 do the minutes carry it.
  HRESULT SetHoursMinutes(int16_t hours, int16_t minutes) noexcept override {
    // The largest pair, 23 and 59, gives 1439, the same bound as in put_OffsetMinutes. Negative
    // minutes pass only with 0 hours.
    if (std::abs(hours) > 23 || minutes > 59 || minutes < (hours == 0 ? -59 : 0)) return E_INVALIDARG;
    // For -3 and 30 this gives -180 - 30 = -210. For 0 and -30 it gives -30.
    minutes_ = static_cast<int16_t>(hours * 60 + (hours < 0 ? -minutes : minutes));
    return S_OK;
  }
  HRESULT GetHoursMinutes(int16_t* hours, int16_t* minutes) noexcept override {
    RETURN_IF_FAILED(answer(hours, minutes_ / 60));
    // Reverses SetHoursMinutes: -210 gives -3 and 30, and -30 gives 0 and -30, since 0 hours
    // cannot show the sign. `*hours` is read only after the line above has written it.
    return answer(minutes, *hours == 0 ? minutes_ : std::abs(minutes_) % 60);
  }

  HRESULT copyTo(TimeOffset& target) const noexcept { return target.put_OffsetMinutes(minutes_); }
  bool isEqual(const TimeOffset& other) const noexcept { return minutes_ == other.minutes_; }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    return equal ? Cloned::Body<TimeOffset>::IsEqual(other, equal) : E_INVALIDARG;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    // Compares the objects themselves: two offsets of 60 minutes are equal but not identical.
    return answer(identical, sameObject(static_cast<IClone*>(this), other));
  }

  // The two elements are valid only as a pair, so they are not described by a DocumentForm.
  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    int16_t hours = 0, minutes = 0;
    RETURN_IF_FAILED(GetHoursMinutes(&hours, &minutes));
    RETURN_IF_FAILED(data->put_TypeName(u"TimeOffset"_bstr));
    RETURN_IF_FAILED(data->put_TypeNamespaceURI(operator""_bstr<c_xml_ns_vorn>()));
    RETURN_IF_FAILED(data->AddShort(kHours, hours));
    return data->AddShort(kMinutes, minutes);
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    const auto read = [&](BSTR name, int16_t& value) {
      int32_t index = -1;
      // A missing element keeps the caller's 0, so a document with neither element gives an offset
      // of 0. An element that is found but cannot be read is an error.
      return data->Find(name, &index) == S_OK ? data->GetShort(index, &value) : S_OK;
    };
    int16_t hours = 0, minutes = 0;
    RETURN_IF_FAILED(read(kHours, hours));
    RETURN_IF_FAILED(read(kMinutes, minutes));
    // The pair goes through the same range check as a caller's input, and a refused document
    // leaves the offset as it was.
    return SetHoursMinutes(hours, minutes);
  }

 private:
  static constexpr BSTR kHours = u"HoursOffset"_bstr, kMinutes = u"MinutesOffset"_bstr;

  int16_t minutes_ = 0;
};

}  // namespace vorn
