// Lists and nodes of catalog values.
#include <vorn/class_ids.h>
#include <vorn/serialize.h>

#include "catalog/values/new_values.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

template <class IColl, class I>
Ref<IColl> filledCollection(const Guid& clsid, const std::vector<Ref<I>>& elements) {
  const auto collection = createOrThrow<IColl>(clsid);
  for (const Ref<I>& element : elements) check(collection->Add(element.get()));
  return collection;
}

}  // namespace

Ref<ICatalogItems> collectionOf(const std::vector<Ref<ICatalogItem>>& items) {
  return filledCollection<ICatalogItems>(CLSID_CatalogItems, items);
}
Ref<ICatalogItemTypes> collectionOf(const std::vector<Ref<ICatalogItemType>>& types) {
  return filledCollection<ICatalogItemTypes>(CLSID_CatalogItemTypes, types);
}
Ref<ICatalogRelationships> collectionOf(const std::vector<Ref<ICatalogRelationship>>& relationships) {
  return filledCollection<ICatalogRelationships>(CLSID_CatalogRelationships, relationships);
}
Ref<ICatalogRelationshipTypes> collectionOf(const std::vector<Ref<ICatalogRelationshipType>>& types) {
  return filledCollection<ICatalogRelationshipTypes>(CLSID_CatalogRelationshipTypes, types);
}

Ref<INode> newNode(IUnknown* object, const std::vector<Ref<INode>>& children) {
  const auto node = createOrThrow<INode>(CLSID_GdbNode);
  check(node->putref_Object(queryOrThrow<IXMLSerialize>(object).get()));
  check(node->putref_Children(filledCollection<INodes>(CLSID_Nodes, children).get()));
  return node;
}

}  // namespace vorn::catalog
