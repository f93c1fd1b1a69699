// Times that know how far they are from universal time.
#pragma once

#include "interfaces/unknown.h"
#include "interfaces/unused_slots.h"

namespace vorn {

// Less than a day, either way.
struct ITimeOffset : IUnknown {
  static constexpr Guid iid{"2E42230B-B0D4-4C80-A2BB-DAD7D4B84CAD"};
  virtual HRESULT put_OffsetMinutes(int16_t minutes) noexcept = 0;
  virtual HRESULT get_OffsetMinutes(int16_t* minutes) noexcept = 0;
  virtual HRESULT SetHoursMinutes(int16_t hours, int16_t minutes) noexcept = 0;
  virtual HRESULT GetHoursMinutes(int16_t* hours, int16_t* minutes) noexcept = 0;
};

// The value of a field of type vornFieldTypeTimestampOffset: a moment, and how far the clocks that told
// it were from universal time.
struct ITimestampOffsetValue : IUnknown {
  virtual HRESULT get_DateValue(double* date) noexcept = 0;  // in universal time, for all to compare by
  virtual HRESULT put_DateValue(double date) noexcept = 0;
  virtual HRESULT get_OffsetMinutes(int16_t* minutes) noexcept = 0;
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;  // "2024-05-06T07:08:09+02:00"
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
};
struct ITimestampOffset : Unused<ITimestampOffsetValue, 8, 13> {
  static constexpr Guid iid{"81DD4902-9973-4EEB-B9CB-F0F4D60D1698"};
  virtual HRESULT put_OffsetMinutes(int16_t minutes) noexcept = 0;  // the same moment, told with another offset
};
inline constexpr Guid CLSID_TimestampOffset{"2719C3C0-EB56-4AFE-B747-C064D57FD0C9"};

}  // namespace vorn
