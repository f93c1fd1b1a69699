// Datasets, or their names, gathered from several enumerations.
#include <vorn/class_ids.h>
#include <vorn/enumerators.h>

#include "names/enumerators/aggregate_enumerator.h"

namespace vorn {

class AggregateDatasetEnumImpl final
    : public AggregateEnumerator<AggregateDatasetEnumImpl, IEnumDataset, IAggregateDatasetEnumImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AggregateDatasetEnumImpl, .name = u"AggregateDatasetEnumImpl"};
  HRESULT Add(IEnumDataset* datasets) noexcept override { return append(datasets); }
};

class AggregateDatasetNameEnumImpl final
    : public AggregateEnumerator<AggregateDatasetNameEnumImpl, IEnumDatasetName, IAggregateDatasetNameEnumImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AggregateDatasetNameEnumImpl,
                                   .name = u"AggregateDatasetNameEnumImpl"};
  HRESULT Add(IEnumDatasetName* names) noexcept override { return append(names); }
};

}  // namespace vorn
