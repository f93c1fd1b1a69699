// A plain record of a field name and the domain that a subtype assigns to the field.
#include <vorn/data_elements.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

class SubtypeFieldInfo final : public Implements<SubtypeFieldInfo, ISubtypeFieldInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SubtypeFieldInfo, .name = u"SubtypeFieldInfo"};

  HRESULT get_FieldName(BSTR* name) noexcept override { return answer(name, fieldName_); }
  HRESULT put_FieldName(BSTR name) noexcept override { return keep(fieldName_, name); }
  HRESULT get_DomainName(BSTR* name) noexcept override { return answer(name, domainName_); }
  HRESULT put_DomainName(BSTR name) noexcept override { return keep(domainName_, name); }
  VORN_PROPERTY(Variant, DefaultValue, defaultValue_, {})

 private:
  std::u16string fieldName_;
  std::u16string domainName_;
};

}  // namespace vorn
