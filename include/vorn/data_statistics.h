// The statistics and the distinct values of one field of a cursor's rows.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/statistics.h>

namespace vorn {

struct ICursor;
struct IEnumVARIANT;

// CLSID_DataStatistics. Set the field and the cursor, then run a pass. A pass continues from the cursor's position,
// and skips values that are null or were not fetched.
//
// Both passes return S_FALSE and null if the user presses Escape (see SetEscapeKeyHook in progress.h); E_FAIL if the
// field, the cursor or the out pointer is missing; and E_INVALIDARG if the cursor has no such field. They also fail if
// a row cannot be read or a value cannot be converted. The values that a failed or cancelled pass has read still count
// in later passes.
struct IDataStatistics : IUnknown {
  static constexpr Guid iid{"CA691DD5-8A14-11D2-AE6C-080009EC732A"};
  virtual HRESULT put_Field(BSTR name) noexcept = 0;
  virtual HRESULT get_Field(BSTR* name) noexcept = 0;
  // Also forgets the distinct values that have been returned, but not the statistics.
  virtual HRESULT putref_Cursor(ICursor* cursor) noexcept = 0;
  // The most values that ComputeStatistics adds, or rows that CollectUniqueValues reads. Below 1 there is no limit.
  virtual HRESULT put_ReadLimit(int32_t limit) noexcept = 0;
  virtual HRESULT get_ReadLimit(int32_t* limit) noexcept = 0;
  // For the caller's own use.
  virtual HRESULT put_AuxiliaryFlag(VARIANT_BOOL flag) noexcept = 0;
  virtual HRESULT get_AuxiliaryFlag(VARIANT_BOOL* flag) noexcept = 0;
  // The result covers the values of all passes of this object. Use a new object to start afresh. Dates count with the
  // numbers in their VARIANTs. Before 30 December 1899, these do not grow with the time of day.
  virtual HRESULT ComputeStatistics(IComputedStatistics** statistics) noexcept = 0;
  // Returns the values that no pass over this cursor has seen before, in the order of the rows. Values are compared
  // by their string form, which is case-sensitive.
  virtual HRESULT CollectUniqueValues(IEnumVARIANT** values) noexcept = 0;
  // The number of values that the last CollectUniqueValues returned.
  virtual HRESULT get_UniqueTally(int32_t* count) noexcept = 0;
  // 1 (not VARIANT_TRUE) if the count of the last pass equals the read limit, otherwise 0.
  virtual HRESULT get_LimitReached(int16_t* reached) noexcept = 0;
  // Reserved; always 0.
  virtual HRESULT get_PassFlag(int16_t* flag) noexcept = 0;
};

}  // namespace vorn
