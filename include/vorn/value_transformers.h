// Objects that convert the values of rows on their way to a client.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IPropertySet;
struct IRow;
struct IStringArray;
struct ITimeReference;

// Fields that a row lacks, and values that cannot be converted, are left as they are.
struct IValueTransformer : IUnknown {
  static constexpr Guid iid{"7F27DB7C-2113-4D56-BC39-F318C75C8A30"};
  // Returns a converted copy, or null if no fields are set up.
  virtual HRESULT TransformRow(IRow* row, IRow** converted) noexcept = 0;
  // The converted fields count as changed, so storing the row afterwards writes the converted values to its table.
  virtual HRESULT TransformRowInPlace(IRow* row) noexcept = 0;
  // Each property pairs two names of one field: the property's own name and its string value. May be null.
  virtual HRESULT putref_FieldAliases(IPropertySet* aliases) noexcept = 0;
  // Returns S_FALSE and VT_EMPTY for a type that is not converted.
  virtual HRESULT TransformValue(const VARIANT* value, VARIANT* converted) noexcept = 0;
};

// Converts times from one time zone to another (CLSID_TimeValueTransformer). A date stays a date. Fields
// that hold only a day or only a time of day are left as they are. A string or a number is read and written in the
// given format, and keeps its type.
struct ITimeValueTransformer : IValueTransformer {
  static constexpr Guid iid{"42CD17E3-08E1-4F81-AF98-5BEAB4CB2ABC"};
  // Either name may be empty. `format` says how strings and numbers represent a time:
  //   ""                                               2024-05-06T07:08:09
  //   yyyy, yyyyMM, yyyyMMdd, yyyyMMddHHmmss
  //   yyyy-MM, yyyy-MM-dd, yyyy-MM-dd HH:mm:ss
  //   yyyy/MM/dd, dd.MM.yyyy, MM/dd/yyyy               each also followed by " HH:mm:ss"
  // If a reference is null or the format is another one, the arguments are stored but the result is E_INVALIDARG.
  virtual HRESULT SetTimeFields(BSTR timeField, BSTR endTimeField, ITimeReference* source, ITimeReference* target,
                                BSTR format) noexcept = 0;
  // From now on the list takes precedence over the two names. The format is kept. E_INVALIDARG for a null argument.
  virtual HRESULT SetFieldList(IStringArray* fields, ITimeReference* source, ITimeReference* target) noexcept = 0;
  virtual HRESULT get_FieldNames(IStringArray** fields) noexcept = 0;
  virtual HRESULT get_SourceTimeReference(ITimeReference** reference) noexcept = 0;
  virtual HRESULT get_TargetTimeReference(ITimeReference** reference) noexcept = 0;
};

// --- Optional interfaces of a host's rows --------------------------------------------------------

// A transformer writes converted values through this interface, as well as through IRowBufferImpl. TransformRowInPlace
// fails for a row that has a field to convert and neither of the two.
struct IRowValueWriter : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"28371ECC-D7AE-46E4-B40D-F5E8871CAFA1"};
  virtual HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept = 0;
};

// A row that wraps another. TransformRowInPlace converts the inner row, which may be null.
struct IWrappingRow : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"05DD60F4-F6E2-11D3-9F94-00C04F6BDF06"};
  virtual HRESULT get_InnerRow(IUnknown** row) noexcept = 0;
};

}  // namespace vorn
