// The metadata of an open dataset, and its synchronization with the dataset.
#pragma once

#include <vorn/dataset_services.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::storage {

class Workspace;

// These take a dataset of the workspace, or the workspace itself, and throw on a failure.
Ref<IPropertySet> metadataOf(Workspace& workspace, IDataset& dataset);
void storeMetadata(Workspace& workspace, IDataset& dataset, IPropertySet* metadata);
// The body of IMetadata::SynchronizeMetadata.
HRESULT synchronizeMetadata(Workspace& workspace, IDataset& dataset, int32_t mode, int32_t minimumAge);

// The entry that implements IMetadata for a class that implements IDataset. The class supplies `workspace()`, and
// `refresh()`, which throws if the dataset has been deleted: by then its name may belong to another dataset.
struct DatasetMetadata {
  using Interface = IMetadata;
  template <class Self>
  struct Body : Face<Self, IMetadata> {
    HRESULT GetMetadata(IPropertySet** metadata) noexcept override {
      return produce<IMetadata>(metadata, [&] { return onExistingDataset(metadataOf); });
    }
    HRESULT SetMetadata(IPropertySet* metadata) noexcept override {
      return attempt<IMetadata>([&] { onExistingDataset(storeMetadata, metadata); });
    }
    HRESULT SynchronizeMetadata(int32_t mode, int32_t minimumAge) noexcept override {
      return attempt<IMetadata>([&] { return onExistingDataset(synchronizeMetadata, mode, minimumAge); });
    }

   private:
    auto onExistingDataset(auto function, auto... arguments) {
      Self& self = static_cast<Self&>(*this);
      self.refresh();
      return function(self.workspace(), *query<IDataset>(this), arguments...);
    }
  };
};

}  // namespace vorn::storage
