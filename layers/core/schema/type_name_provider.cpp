/*
 * Looks up the name of a field type by its number through MerivalUtil::FieldTypeToString. An empty
 * result means that the number has no name, and becomes E_INVALIDARG.
 */
#include <vorn/geoprocessing.h>

#include "core/schema/field_types.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class TypeNameProvider final : public Implements<TypeNameProvider, ITypeNameProvider> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TypeNameProvider, .name = u"TypeNameProvider"};

  HRESULT GetValueName(int32_t value, BSTR* name) noexcept override {
    const std::u16string_view found = MerivalUtil::FieldTypeToString(vornFieldType{value});
    return found.empty() ? E_INVALIDARG : answer(name, found);
  }
};

}  // namespace vorn
