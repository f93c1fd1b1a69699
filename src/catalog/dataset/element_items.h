// Makes catalog items from data elements:
//
//   ElementItems(edits).add(featureDataset, folder);  // with its classes, topologies and relationship classes
//
// If a step fails, the caller has to roll back the items that were added before.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/data_elements.h>
#include <vorn/ref.h>

#include "framework/text/text.h"

namespace vorn::catalog {

class ElementItems {
 public:
  explicit ElementItems(ICatalogEdit& edits) noexcept : edits_(edits) {}

  // The element must have been read with all properties and, if it is a feature dataset, with its children. Throws on
  // a failure.
  Ref<ICatalogItem> add(IUnknown* element, const Guid& container);

 private:
  Ref<ICatalogItem> addWithChildren(IUnknown* element, const Guid& container);
  Ref<ICatalogItem> addFeatureDataset(IDataElement& element, const Guid& container);
  Ref<ICatalogItem> addAlone(IDataElement& element, vornDatasetType type, const Guid& container);
  void relate(const Guid& item, IUnknown& element);

  ICatalogEdit& edits_;
  std::map<std::u16string, Guid, FoldCaseLess> classes_;  // the items of the added tables and feature classes
  std::vector<std::pair<Guid, Ref<IUnknown>>> others_;    // the items of other datasets, which may use the classes
};

}  // namespace vorn::catalog
