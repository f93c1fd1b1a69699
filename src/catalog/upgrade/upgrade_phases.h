// The phases of an upgrade. They run inside one change of the workspace: until the release is recorded, the workspace
// reads its schema from the system tables, and publishes nothing itself.
//
// The functions throw on a failure, after logging it.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <vorn/class_membership.h>
#include <vorn/containers.h>

#include "catalog/upgrade/upgrade_context.h"

namespace vorn::catalog {

class UpgradePhases {
 public:
  // `upgrader` is passed to the workspace's extensions.
  UpgradePhases(UpgradeContext& context, ICatalogUpgraderImpl& upgrader);

  void runAll();

  // The catalog that is being created. Null before it exists, and once the workspace has taken it over.
  const Ref<ICatalogDatasetImpl>& catalog() const noexcept { return catalog_; }

  struct ClassItem {
    Guid uuid{};
    Ref<IArray> memberships{};  // in topologies and networks
  };
  const ClassItem* findClass(std::u16string_view name) const noexcept;  // null if it has no item yet

 private:
  struct Phase;
  static const Phase kPhases[];
  struct GroupKind;
  // A feature dataset and its item.
  struct Container {
    std::u16string name;
    Guid uuid;
    Ref<IDataset> dataset;
  };
  struct DatasetOptions {
    int32_t classId = -1;  // classes keep their ids, and other datasets get new ones
    bool isVisible = true;
  };
  struct Link {
    Guid type, origin, destination;
    Ref<IUnknown> attributes{};
    bool isVisible = true;
  };

  void createCatalog();
  bool emptyExistingCatalog();
  void createCatalogTables();
  void createRootFolder();
  void addFeatureDatasets();
  void addDomains();
  void addClasses();
  const Container* containerOf(ITable& table, const std::u16string& name, DatasetOptions& options);
  void storeLastItemAgain();
  void addRelationshipClasses();
  void addRelationshipClass(IDataset& dataset, const Container* container);
  void addNetworks();
  void addTopologies();
  void addGroup(const GroupKind& kind, IDataset& group, const Container& container);
  void addMembership(const ClassItem& member, const std::u16string& name, const std::u16string& topology);
  void addExtensionDatasets();
  void addExtensions();
  void addReplicas();
  void addMarkers();
  void recordRelease();
  void reopenCatalog();
  void dropOldTables();

  // Adds an item, and returns its UUID.
  Guid add(ICatalogItem& item, const Guid& container);
  // Adds the item of a dataset, and registers it. A null container means the top level.
  Ref<ICatalogItem> addDataset(IDataset& dataset, const Container* container, const DatasetOptions& options);
  Ref<ICatalogItem> addDataset(IDataset& dataset, const Container* container) {
    return addDataset(dataset, container, DatasetOptions());
  }
  // `notRelated` is the text that is logged on a failure, with this value.
  void relate(const Link& link, uint32_t notRelated, std::u16string_view value = {});

  UpgradeContext& context_;
  UpgradeLog& log_;
  ICatalogUpgraderImpl& upgrader_;
  Ref<ICatalogDatasetImpl> catalog_;
  Ref<ICatalogSearch> search_;
  Ref<ICatalogEdit> edit_;
  Guid rootFolder_{};
  int32_t lastItemId_ = -1;  // the highest ObjectID of an item
  std::vector<Container> featureDatasets_;
  std::unordered_map<std::u16string, Guid> domains_;  // by name
  std::map<std::u16string, ClassItem, std::less<>> classes_;
};

}  // namespace vorn::catalog
