// Creates the name objects of a workspace's datasets.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/ref.h>

#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

class Workspace;

// The names that one NameMaker creates share their workspace name, and those of one feature dataset share its name.
// The methods throw on a failure.
class NameMaker {
 public:
  explicit NameMaker(Workspace& workspace) noexcept : workspace_(workspace) {}
  // Uses the caller's name for the feature dataset with this id.
  NameMaker(Workspace& workspace, int32_t containerId, IDatasetName& container) noexcept
      : workspace_(workspace), containerId_(containerId), container_(&container) {}

  Ref<IDatasetName> nameOf(const DatasetKind& kind, const DatasetRow& row);
  Ref<IDatasetName> nameOf(const ListedClass& listed);

 private:
  // Creates a name with its category and workspace name.
  Ref<IDatasetName> newName(const Guid& clsid, const char16_t* category);
  Ref<IDatasetName> nameOfUndescribed(const ListedClass& listed);
  Ref<IDatasetName> nameOf(const DatasetKind& kind, int32_t id);
  // Gives the name its feature dataset name, unless it is at the top level.
  template <class I>
  void placeIn(int32_t containerId, I& name);

  Workspace& workspace_;
  Ref<IWorkspaceName> workspaceName_;  // created on first use
  int32_t containerId_ = kTopLevel;
  Ref<IDatasetName> container_;  // the name of the feature dataset with containerId_
};

}  // namespace vorn::storage
