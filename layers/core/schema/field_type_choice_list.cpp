// What a user can choose from where a field type is asked for: a string array of the types' names.
#include <vorn/collections.h>
#include <vorn/geoprocessing.h>

#include "core/schema/field_types.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class FieldTypeChoiceList final : public Implements<FieldTypeChoiceList, IGPChoiceList> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldTypeChoiceList, .name = u"FieldTypeChoiceList"};

  HRESULT ListChoices(IUnknown*, IUnknown*, IUnknown** choices) noexcept override {
    if (!choices) return E_POINTER;
    *choices = nullptr;
    Ref<IStringArray> names;
    RETURN_IF_FAILED(create(CLSID_StringArray, names));
    for (const NamedValue& type : kFieldTypeNames) RETURN_IF_FAILED(names->Add(BString(type.name)));
    return answer(choices, names);
  }
};

}  // namespace vorn
