// Lists the datasets of a workspace or of a feature dataset, as open datasets or as names.
//
// Only allClassNames includes private classes, and no list includes system tables. The functions throw on a failure.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/ref.h>

#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

class Workspace;

// The top level: feature datasets, then tables and feature classes, then relationship classes.
Ref<IEnumDataset> topLevelDatasets(Workspace& workspace, vornDatasetType type);
Ref<IEnumDatasetName> topLevelNames(Workspace& workspace, vornDatasetType type);

// All tables and feature classes, also private ones and those inside feature datasets.
Ref<IEnumDatasetName> allClassNames(Workspace& workspace);

// The contents of a feature dataset: feature classes, relationship classes, networks, then topologies.
Ref<IEnumDataset> containedDatasets(Workspace& workspace, const DatasetRow& container);
// The contents of one type. Throws DatasetNotFound if the workspace has no such feature dataset.
Ref<IEnumDatasetName> containedNames(Workspace& workspace, IDatasetName& container, vornDatasetType type);

}  // namespace vorn::storage
