// The datasets that a catalog lists in a container.
#pragma once

#include <string_view>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/dataset_names.h>
#include <vorn/ref.h>

namespace vorn::catalog {

// Either the item of a dataset, or the name of a table that the catalog does not know.
struct ListedDataset {
  Ref<ICatalogItem> item;
  Ref<IDatasetName> table;
};

enum class ListFields { ForNames, ForItemInfos };

// An empty container means the top level, and "*" the top level with the contents of all containers. Throws on a
// failure.
std::vector<ListedDataset> listDatasets(IWorkspace& workspace, std::u16string_view container, ListFields fields);

}  // namespace vorn::catalog
