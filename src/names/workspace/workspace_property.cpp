// One property of a workspace. The workspace creates it, fills it and returns it to the caller.
#include <vorn/workspace.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Holds one variant value and two flags, which start as VARIANT_TRUE, and hands them back on
// request. The read-only flag is information for the caller: put_PropertyValue does not look at
// it, so a value can be stored while the flag is set.
class WorkspaceProperty final : public Implements<WorkspaceProperty, IWorkspaceProperty> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceProperty, .name = u"WorkspaceProperty"};

  HRESULT get_PropertyValue(VARIANT* value) noexcept override { return answer(value, value_); }
  HRESULT put_PropertyValue(const VARIANT* value) noexcept override {
    // VariantCopy releases the old value and duplicates strings and arrays, so the caller still
    // owns its variant and may clear it.
    return value ? VariantCopy(&value_, value) : E_POINTER;
  }
  HRESULT get_IsReadOnly(VARIANT_BOOL* readOnly) noexcept override { return answer(readOnly, isReadOnly_); }
  HRESULT put_IsReadOnly(VARIANT_BOOL readOnly) noexcept override {
    isReadOnly_ = readOnly;
    return S_OK;
  }
  HRESULT get_IsSupported(VARIANT_BOOL* supported) noexcept override { return answer(supported, isSupported_); }
  HRESULT put_IsSupported(VARIANT_BOOL supported) noexcept override {
    isSupported_ = supported;
    return S_OK;
  }

 private:
  Variant value_;
  VARIANT_BOOL isReadOnly_ = VARIANT_TRUE;
  VARIANT_BOOL isSupported_ = VARIANT_TRUE;
};

}  // namespace vorn
