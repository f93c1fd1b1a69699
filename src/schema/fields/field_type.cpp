// The geoprocessing data type of fields.
#include "schema/gp_data_type.h"

namespace vorn {

// Adds no methods to IUnknown. It gives the class an interface ID of its own.
struct IFieldType : IUnknown {
  static constexpr Guid iid{"A60642F3-A6CC-472C-AAED-1BD5C0248E1F"};
};

class FieldType final : public Implements<FieldType, IFieldType, GeoprocessingDataType, ClonedDataType, IGPChoiceList> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldType, .name = u"FieldType"};
  static constexpr uint32_t displayName = text::Field;
  static constexpr const Guid& valueClass = CLSID_Field;
  static constexpr Guid controlClass{"DA8EA070-AD53-11D5-A685-0008C711C8C1"};
  // The class has no data members here, so there is nothing to copy, and two instances are equal.
  HRESULT copyTo(FieldType&) noexcept { return S_OK; }
  bool isEqual(FieldType&) noexcept { return true; }

  HRESULT ListChoices(IUnknown* context, IUnknown* filter, IUnknown** choices) noexcept override {
    // The result is cleared first, so the caller gets null if the list of choices cannot be
    // created.
    RETURN_IF_FAILED(clearOut(choices));
    Ref<IGPChoiceList> list;
    RETURN_IF_FAILED(create(CLSID_FieldTypeChoiceList, list));
    return list->ListChoices(context, filter, choices);
  }
};

}  // namespace vorn
