// Latitudes and longitudes in the columns of a text file.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

// A string holds one angle, or a latitude and a longitude:
//
//   48.1375N     W 11°34'30"     -48:08:15     48 08.25 N, 11 34.5 E     48.1375, -11.575
//
// Test one value of a column with IsLatLong, then parse its values. They must hold as many angles as the tested one.
// Before the first test, and after a negative one, both kinds are accepted.
struct ITextFileFieldHelper : IUnknown {
  static constexpr Guid iid{"0CB58C1A-5455-41CC-8611-2F0791B1A83F"};
  // True only if the angles have a hemisphere or a degree sign, or are two decimal fractions: a plain number or a
  // time of day can be parsed, but is not recognized.
  virtual HRESULT IsLatLong(BSTR text, VARIANT_BOOL* is) noexcept = 0;
  // Returns degrees, which are negative in the south and west. Of two angles the latitude is `first`, whatever their
  // order; for one angle, `second` is NaN. An empty string gives E_INVALIDARG. One that cannot be parsed gives E_FAIL
  // and leaves the out values unchanged.
  virtual HRESULT ParseLatLong(BSTR text, double* first, double* second) noexcept = 0;
  virtual HRESULT ParseFirstValue(BSTR text, double* first) noexcept = 0;
  virtual HRESULT ParseSecondValue(BSTR text, double* second) noexcept = 0;
};

}  // namespace vorn
