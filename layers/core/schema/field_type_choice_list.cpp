// Lists the names of all field types as a string array, for a user to choose from.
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
    RETURN_IF_FAILED(clearOut(choices));
    Ref<IStringArray> names;
    RETURN_IF_FAILED(create(CLSID_StringArray, names));
    for (const NamedValue& type : kFieldTypeNames) RETURN_IF_FAILED(names->Add(BString(type.name)));
    return answer(choices, names);
  }
};

}  // namespace vorn
