// A plain record that describes a field group.
#include <vorn/collections.h>
#include <vorn/contingent_values.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// The name is held as the object's own text, but the field names as a reference to an array
// object. Both interfaces read and write the same members.
class FieldGroupDescription final
    : public Implements<FieldGroupDescription, IFieldGroupDescription, IFieldGroupRestriction> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldGroupDescription, .name = u"FieldGroupDescription"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  HRESULT get_FieldNames(IStringArray** names) noexcept override { return answer(names, fieldNames_); }
  HRESULT putref_FieldNames(IStringArray* names) noexcept override { return store(fieldNames_, names); }
  HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept override { return answer(restrictive, isRestrictive_); }
  HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept override {
    // Every value but 0 counts as true, so a caller may pass 1 as well as VARIANT_TRUE, which is
    // -1.
    isRestrictive_ = restrictive != VARIANT_FALSE;
    return S_OK;
  }

 private:
  std::u16string name_;
  Ref<IStringArray> fieldNames_;
  // A new group is restrictive until a caller says otherwise.
  bool isRestrictive_ = true;
};

}  // namespace vorn
