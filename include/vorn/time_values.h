// UTC offsets, timestamps that carry one, and time zones.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

// An offset from UTC, of less than a day in either direction.
struct ITimeOffset : IUnknown {
  static constexpr Guid iid{"2E42230B-B0D4-4C80-A2BB-DAD7D4B84CAD"};
  virtual HRESULT put_OffsetMinutes(int16_t minutes) noexcept = 0;
  virtual HRESULT get_OffsetMinutes(int16_t* minutes) noexcept = 0;
  virtual HRESULT SetHoursMinutes(int16_t hours, int16_t minutes) noexcept = 0;
  virtual HRESULT GetHoursMinutes(int16_t* hours, int16_t* minutes) noexcept = 0;
};

// The value of a vornFieldTypeTimestampOffset field: an instant, and the UTC offset of its local time.
struct ITimestampOffsetValue : IUnknown {
  virtual HRESULT get_DateValue(double* date) noexcept = 0;  // in UTC, so that values can be compared
  virtual HRESULT put_DateValue(double date) noexcept = 0;
  virtual HRESULT get_OffsetMinutes(int16_t* minutes) noexcept = 0;
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;  // "2024-05-06T07:08:09+02:00"
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
};
struct ITimestampOffset : Unused<ITimestampOffsetValue, 8, 13> {
  static constexpr Guid iid{"81DD4902-9973-4EEB-B9CB-F0F4D60D1698"};
  virtual HRESULT put_OffsetMinutes(int16_t minutes) noexcept = 0;  // changes the offset but not the instant
};
inline constexpr Guid CLSID_TimestampOffset{"2719C3C0-EB56-4AFE-B747-C064D57FD0C9"};

// --- Time zones ----------------------------------------------------------------------------------

struct ITimeZone : IUnknown {
  static constexpr Guid iid{"5C0B1D7E-3F42-4A86-9E15-7D28C6A0B493"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;  // "Europe/Berlin"
};

// The time zone in which a table's dates are expressed. The default is UTC.
struct ITimeReference : IUnknown {
  static constexpr Guid iid{"F6CBA4A3-BC48-47BC-9F15-2A561B9E6C71"};
  virtual HRESULT get_TimeZone(ITimeZone** zone) noexcept = 0;
  virtual HRESULT put_TimeZoneName(BSTR name) noexcept = 0;  // E_INVALIDARG for an unknown zone
  virtual HRESULT get_RespectsDaylightSaving(VARIANT_BOOL* respects) noexcept = 0;
  virtual HRESULT put_RespectsDaylightSaving(VARIANT_BOOL respects) noexcept = 0;
};
inline constexpr Guid CLSID_TimeReference{"EFB2E7DB-78F4-4E24-B01F-4F9C7AB800C5"};

// The formats in which string and numeric fields represent a time.
enum vornTimeStringFormat : int32_t {
  vornTimeFormatUnknown = -1,
  vornTimeFormatStandard,  // "2024-05-06T07:08:09"
  vornTimeFormatYear,
  vornTimeFormatYearMonth,
  vornTimeFormatDay,
  vornTimeFormatDaySeconds,
  vornTimeFormatDashedMonth,
  vornTimeFormatDashedDay,
  vornTimeFormatDashedSeconds,
  vornTimeFormatSlashedDay,
  vornTimeFormatSlashedSeconds,
  vornTimeFormatDayFirst,
  vornTimeFormatDayFirstSeconds,
  vornTimeFormatMonthFirst,
  vornTimeFormatMonthFirstSeconds,
};

struct ITimeValue : IUnknown {
  static constexpr Guid iid{"66810D21-8DE0-44EE-B26E-465AC09F161F"};
  virtual HRESULT Parse(BSTR text, vornTimeStringFormat format) noexcept = 0;
  virtual HRESULT Format(vornTimeStringFormat format, BSTR* text) noexcept = 0;
  virtual HRESULT get_Date(double* date) noexcept = 0;
  virtual HRESULT put_Date(double date) noexcept = 0;
  // False if the value was parsed from a day, a month or a year. Such a value is the same in every time zone.
  virtual HRESULT get_HasTimeOfDay(VARIANT_BOOL* has) noexcept = 0;
};
inline constexpr Guid CLSID_TimeValue{"E1721810-8210-45B1-8590-FC4C911FBA20"};

struct ITimeConverter : IUnknown {
  static constexpr Guid iid{"81899EE9-2E12-4E6C-94F1-2BA31D3CDBC5"};
  virtual HRESULT Convert(ITimeValue* value, ITimeReference* from, ITimeReference* to,
                          ITimeValue** converted) noexcept = 0;
};
inline constexpr Guid CLSID_TimeConverter{"06BD7287-0785-4294-BD72-F2933B7FD00D"};

}  // namespace vorn
