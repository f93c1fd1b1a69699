// Lists the names of all field types as a string array, for a user to choose from.
#include <vorn/collections.h>
#include <vorn/geoprocessing.h>

#include "core/schema/field_types.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {

class FieldTypeChoiceList final : public Implements<FieldTypeChoiceList, IGPChoiceList> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldTypeChoiceList, .name = u"FieldTypeChoiceList"};

  HRESULT ListChoices(IUnknown*, IUnknown*, IUnknown** choices) noexcept override {
    return produce(choices, [] {
      const auto names = createOrThrow<IStringArray>(CLSID_StringArray);
      for (const NamedValue& type : kFieldTypeNames) check(names->Add(BString(type.name)));
      return names;
    });
  }
};

}  // namespace vorn
