/*
 * Walks an enumeration of names, either to open the workspace of the first dataset in it or to add
 * the names to the mappings in two passes.
 */
#include "core/transfer/source_names.h"

#include "core/names/dataset_name.h"

namespace vorn {

Ref<IUnknown> openSourceWorkspace(IEnumName& names) {
  check(names.Reset());
  for (Ref<IName> name; fetched(names.Next(name.out()));)
    if (const auto dataset = query<IDatasetName>(name))
      return openNamed(ask(*dataset, &IDatasetName::get_WorkspaceName), E_FAIL);
  return nullptr;
}

void mapSourceNames(IEnumName& names, INameMappingEdit& mappings) {
  for (const bool areFeatureDatasets : {true, false}) {
    check(names.Reset());
    for (Ref<IName> name; fetched(names.Next(name.out()));) {
      const auto dataset = query<IDatasetName>(name);
      // A name that is not a dataset gives false, so the second pass adds it.
      const bool isFeatureDataset = dataset && ask(*dataset, &IDatasetName::get_Type) == vornDTFeatureDataset;
      if (isFeatureDataset == areFeatureDatasets) check(mappings.Add(name.get(), -1));
    }
  }
}

}  // namespace vorn
