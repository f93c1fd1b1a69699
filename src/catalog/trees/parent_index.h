// Trees that are stored as pairs of a key and its parent: item types below their parent types, and items in their
// containers.
//
// A key may have several parents, and the pairs may form cycles. Walks are not recursive, and visit each key once.
#pragma once

#include <functional>
#include <unordered_map>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/ref.h>

namespace vorn::catalog {

class ParentIndex {
 public:
  enum Order { ParentsFirst, ChildrenFirst };

  // The children of a parent keep the order in which they were added.
  void add(const Guid& key, const Guid& parent) { children_[parent].push_back(key); }

  // Returns the root and everything below it, depth first.
  std::vector<Guid> walk(const Guid& root, Order order = ParentsFirst) const;

  // Creates a node for the root and for everything below it. `objectOf` returns the object of a key, or null to leave
  // it out with its children. The parents of a key share its node. A child that contains its parent is left out there.
  Ref<INode> nodes(const Guid& root, const std::function<Ref<IUnknown>(const Guid& key)>& objectOf) const;

 private:
  const std::vector<Guid>& childrenOf(const Guid& key) const;

  std::unordered_map<Guid, std::vector<Guid>> children_;
};

}  // namespace vorn::catalog
