// What every host program needs around the library: failures as sentences, values as text.
#pragma once

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include <vorn/ref.h>

namespace host {

inline std::string utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }

// What the library says about the last failure on this thread.
inline std::string lastError() {
  vorn::Ref<vorn::IErrorInfo> info;
  vorn::BString text;
  if (vorn::GetErrorInfo(0, info.out()) == vorn::S_OK) static_cast<void>(info->GetDescription(text.out()));
  return utf8(text.view());
}

inline void check(vorn::HRESULT result) {
  if (vorn::succeeded(result)) return;
  std::printf("Failed with 0x%08X: %s\n", static_cast<unsigned>(result), lastError().c_str());
  std::exit(1);
}

// Creates an object by class id, or says why there is none.
template <class I>
vorn::Ref<I> make(const vorn::Guid& clsid) {
  vorn::Ref<I> object;
  check(vorn::create(clsid, object));
  return object;
}

inline std::string textOf(const vorn::VARIANT& value) {
  if (value.vt == vorn::VT_NULL) return "-";
  if (value.vt == vorn::VT_DATE) {
    using namespace std::chrono;
    const year_month_day day(sys_days(1899y / December / 30) + days(static_cast<int>(value.date)));
    char text[16];
    std::snprintf(text, sizeof text, "%04d-%02u-%02u", int(day.year()), unsigned(day.month()), unsigned(day.day()));
    return text;
  }
  constexpr uint32_t kInvariantLocale = 0x7F;
  vorn::Variant text;
  check(vorn::VariantChangeTypeEx(&text, &value, kInvariantLocale, 0, vorn::VT_BSTR));
  return utf8(vorn::view(text.bstrVal));
}

}  // namespace host
