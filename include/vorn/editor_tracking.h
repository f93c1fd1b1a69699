// Describes the fields in which a table records who created and who last edited each row, and when.
#pragma once

#include <vorn/serialize.h>
#include <vorn/time_values.h>

namespace vorn {

// A field that the table does not have is an empty string. A null out pointer gives E_INVALIDARG, except in
// get_IsTimeInUTC, which returns E_POINTER.
struct IEditorTrackingInfo : IUnknown {
  static constexpr Guid iid{"35BCA9A4-D278-4D33-9486-C64DF1B8E480"};
  virtual HRESULT get_CreationDateFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_CreatorFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_EditDateFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_EditorFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_TimeReference(ITimeReference** reference) noexcept = 0;  // of the dates; may be null
  virtual HRESULT get_IsTimeInUTC(VARIANT_BOOL* isTimeInUtc) noexcept = 0;     // true for a new object
  virtual HRESULT get_Realm(BSTR* realm) noexcept = 0;                         // appended to user names
};

struct IEditorTrackingInfoImpl : IUnknown {
  static constexpr Guid iid{"46F008B1-7E87-49B9-A049-64B8916E2E42"};
  // The strings and `timeReference` may be null. The time reference is shared, not copied.
  virtual HRESULT Init(BSTR creationDateFieldName, BSTR creatorFieldName, BSTR editDateFieldName, BSTR editorFieldName,
                       BSTR realm, ITimeReference* timeReference, VARIANT_BOOL isTimeInUtc) noexcept = 0;
  virtual HRESULT get_HasFieldNames(VARIANT_BOOL* hasFieldNames) noexcept = 0;  // whether any field is named
  virtual HRESULT ToJSON(IJSONObject* parent) noexcept = 0;                     // ToJSONWithOptions without options
  // Adds the member "editFieldsInfo", which is null if no field is named. The time reference is included only if it
  // differs from the option "timeReference", or from UTC if there is no such option. `options` may be null; the time
  // reference is then omitted.
  virtual HRESULT ToJSONWithOptions(IJSONObject* parent, IPropertySet* options) noexcept = 0;
};

}  // namespace vorn
