// One update of the catalog; see catalog_publisher.h.
#pragma once

#include <string>
#include <vector>

#include <vorn/catalog_internals.h>

#include "storage/catalog/dataset_items.h"
#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

class Workspace;

class Publication {
 public:
  explicit Publication(Workspace& workspace);

  // Publishes the datasets, domains and replicas that kUnpublishedTable lists. It must run inside a transaction.
  void run();

 private:
  struct Subject {
    ItemOwner owner;
    Guid uuid{};                 // of its item; zero until it has one
    Ref<ICatalogItem> stored{};  // null until the catalog has the item
    Guid type{};
    std::u16string name{};
    std::u16string path{};  // empty for domains and replicas, which are in no container
    Guid container = kNoContainer;
    bool isHidden = false;
    Ref<IUnknown> definition{};
  };

  void restoreItems();
  void addDependents();
  std::vector<ItemOwner> takeUnpublished();
  Ref<ICatalogItem> findItem(const Guid& uuid);

  // These read the system tables. They return false if the subject does not exist, or is not to have an item.
  bool describe(Subject& subject);
  bool describeClass(Subject& subject);
  bool describeDomain(Subject& subject);
  bool describeReplica(Subject& subject);
  void describeDataset(Subject& subject, IDataset& dataset, int32_t container);
  void ensureUuid(Subject& subject);

  Guid typeOfStored(const Subject& subject);
  void update(const Subject& subject);
  void add(Subject& subject);
  void relate(const Subject& subject);
  void link(const Guid& type, const Guid& origin, const Guid& destination, const Ref<IXMLSerialize>& attributes = {});

  Workspace& workspace_;
  Connection& connection_;
  const Ref<ICatalogDatasetImpl> catalog_;
  const Ref<ICatalogSearch> search_;
  const Ref<ICatalogEdit> edit_;
};

}  // namespace vorn::storage
