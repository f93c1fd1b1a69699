// Stands in a listing for a dataset of a kind that this version does not know. It cannot be opened or saved.
#include <vorn/class_ids.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"

namespace vorn {

class FdbUnknownDatasetName final : public Implements<FdbUnknownDatasetName, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_UnknownDatasetName, .name = u"FdbUnknownDatasetName"};
  FdbUnknownDatasetName() noexcept : Implements(NameTraits{.type = vornDatasetType{-1}}) {}

  HRESULT get_Type(vornDatasetType* type) noexcept override {
    RETURN_IF_FAILED(FdbDatasetName::get_Type(type));
    return chainError<IName>(error::DatasetUnknown);
  }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, u"Unknown Dataset"); }
  HRESULT put_Category(BSTR) noexcept override { return S_OK; }

 private:
  Ref<IUnknown> open() override { throwCalleeFailure(chainError<IName>(error::DatasetUnknown)); }
};

}  // namespace vorn
