// A geometric network: a named group of point and line classes. It keeps no connectivity.
#pragma once

#include <span>

#include "storage/datasets/feature_dataset.h"

namespace vorn::storage {

class GeometricNetwork final : public Implements<GeometricNetwork, DatasetOfRow<>, Extends<ClassGroup>> {
 public:
  static constexpr ClassInfo about{.name = u"GeometricNetwork"};
  GeometricNetwork(Workspace& workspace, DatasetRow row) : Implements(workspace, kNetworks, std::move(row)) {}

  // Stores a new network. It must run inside a Change.
  static DatasetRow store(FeatureDataset& container, std::u16string_view name, std::span<const ListedClass> members);

 private:
  bool isMember(const ListedClass& listed) const noexcept override { return listed.network == id(); }
};

}  // namespace vorn::storage
