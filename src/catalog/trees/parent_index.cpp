/*
 * Builds depth-first orders over the stored pairs, and trees of nodes from such an order. walk
 * keeps its own stack, and takes the children of each key from childrenOf. nodes asks walk for
 * ChildrenFirst, so that the nodes of children are ready in a map by the time their parent is
 * made.
 */
#include "catalog/trees/parent_index.h"

#include <unordered_set>

#include "catalog/values/new_values.h"

namespace vorn::catalog {

// The empty list is static, so the returned reference stays valid for a key without children too.
const std::vector<Guid>& ParentIndex::childrenOf(const Guid& key) const {
  static const std::vector<Guid> none;
  const auto found = children_.find(key);
  return found == children_.end() ? none : found->second;
}

std::vector<Guid> ParentIndex::walk(const Guid& root, Order order) const {
  struct Level {
    Guid key;
    const std::vector<Guid>& children;
    size_t next = 0;
  };
  std::vector<Guid> keys;
  std::unordered_set<Guid> seen;
  std::vector<Level> path;
  const auto enter = [&](const Guid& key) {
    if (!seen.insert(key).second) return;
    if (order == ParentsFirst) keys.push_back(key);
    path.push_back({key, childrenOf(key)});
  };

  enter(root);
  while (!path.empty()) {
    // enter may grow path and so invalidate level. Therefore next is advanced before the call, and
    // level is not used after it.
    Level& level = path.back();
    if (level.next < level.children.size()) {
      enter(level.children[level.next++]);
    } else {
      // With A and B each the parent of the other, a walk from A gives B, then A, as the second A
      // is refused by enter.
      if (order == ChildrenFirst) keys.push_back(level.key);
      path.pop_back();
    }
  }
  return keys;
}

Ref<INode> ParentIndex::nodes(const Guid& root, const std::function<Ref<IUnknown>(const Guid& key)>& objectOf) const {
  std::unordered_map<Guid, Ref<INode>> made;
  for (const Guid& key : walk(root, ChildrenFirst)) {
    const Ref<IUnknown> object = objectOf(key);
    if (!object) continue;
    std::vector<Ref<INode>> children;
    // A child without a node is left out, or is an ancestor whose turn is still to come.
    for (const Guid& child : childrenOf(key))
      if (const auto found = made.find(child); found != made.end()) children.push_back(found->second);
    made.emplace(key, newNode(object.get(), children));
  }
  const auto found = made.find(root);
  return found == made.end() ? nullptr : found->second;
}

}  // namespace vorn::catalog
