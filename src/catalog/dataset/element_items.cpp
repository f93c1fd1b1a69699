#include "catalog/dataset/element_items.h"

#include <set>

#include <vorn/class_ids.h>
#include <vorn/dataset_services.h>

#include "catalog/values/new_values.h"
#include "core/catalog/catalog.h"
#include "core/text/string_arrays.h"
#include "framework/collections/elements.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

// Removes the children of a feature dataset's element for a while, because its definition must not hold them.
class WithoutChildren {
 public:
  explicit WithoutChildren(IDataElement& element)
      : element_(element), children_(ask(element, &IDataElement::get_Children)) {
    check(set(nullptr, VARIANT_FALSE));
  }
  ~WithoutChildren() { static_cast<void>(set(children_.get(), VARIANT_TRUE)); }
  WithoutChildren(const WithoutChildren&) = delete;
  WithoutChildren& operator=(const WithoutChildren&) = delete;

  IArray* children() const noexcept { return children_.get(); }

 private:
  HRESULT set(IArray* children, VARIANT_BOOL expanded) noexcept {
    RETURN_IF_FAILED(element_.putref_Children(children));
    return element_.put_ChildrenExpanded(expanded);
  }

  IDataElement& element_;
  const Ref<IArray> children_;
};

}  // namespace

Ref<ICatalogItem> ElementItems::add(IUnknown* element, const Guid& container) {
  const Ref<ICatalogItem> item = addWithChildren(element, container);
  for (const auto& [uuid, other] : others_) relate(uuid, *other);
  return item;
}

Ref<ICatalogItem> ElementItems::addWithChildren(IUnknown* element, const Guid& container) {
  const auto described = query<IDataElement>(element);
  const auto dataset = query<IDatasetElement>(element);
  if (!described || !dataset) throw Failure(E_INVALIDARG, u"The element describes no dataset.");
  if (!ask(*described, &IDataElement::get_FullPropsRetrieved) ||
      ask(*described, &IDataElement::get_CatalogPath).empty())
    throw Failure(E_INVALIDARG, u"The data element is incomplete.");

  const vornDatasetType type = ask(*dataset, &IDatasetElement::get_DatasetType);
  if (type == vornDTFeatureDataset) return addFeatureDataset(*described, container);
  const Ref<ICatalogItem> item = addAlone(*described, type, container);
  if (type == vornDTFeatureClass || type == vornDTTable)
    classes_.insert_or_assign(ask(*described, &IDataElement::get_Name).str(), ask(*item, &ICatalogItem::get_UUID));
  return item;
}

Ref<ICatalogItem> ElementItems::addFeatureDataset(IDataElement& element, const Guid& container) {
  if (!query<IFeatureDatasetElement>(&element) || !ask(element, &IDataElement::get_ChildrenExpanded))
    throw Failure(E_INVALIDARG, u"The children of the feature dataset are missing.");
  const WithoutChildren alone(element);
  const Ref<ICatalogItem> item = addAlone(element, vornDTFeatureDataset, container);
  for (const auto& child : elementsAs<IUnknown>(alone.children())) {
    const auto added = addWithChildren(child.get(), ask(*item, &ICatalogItem::get_UUID));
    others_.emplace_back(ask(*added, &ICatalogItem::get_UUID), child);
  }
  return item;
}

Ref<ICatalogItem> ElementItems::addAlone(IDataElement& element, vornDatasetType type, const Guid& container) {
  const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
  check(item->put_Name(ask(element, &IDataElement::get_Name)));
  check(item->put_Type(GdbCatalogUtil::CatalogTypeGUID(type)));
  check(item->putref_DataElement(&element));
  if (ask(element, &IDataElement::get_MetadataRetrieved))
    check(item->putref_Documentation(ask(*queryOrThrow<IMetadata>(Ref(&element)), &IMetadata::GetMetadata).get()));
  Ref<ICatalogItem> added;
  check(edits_.AddItem(item.get(), container, added.out()));
  return added;
}

// Relates a topology, geometric network or relationship class to its classes. Those that were not added with it are
// left out.
void ElementItems::relate(const Guid& item, IUnknown& element) {
  std::vector<std::u16string> names;
  const auto addNames = [&](const Ref<IStringArray>& classes) {
    if (!classes) throw Failure(E_INVALIDARG, u"The data element does not name its classes.");
    for (std::u16string& name : stringsOf(classes.get())) names.push_back(std::move(name));
  };
  Guid type = kDatasetsRelatedThrough;
  if (const auto network = query<IGeometricNetworkElement>(&element)) {
    addNames(ask(*network, &IGeometricNetworkElement::get_FeatureClassNames));
    type = kFeatureClassInNetwork;
  } else if (const auto topology = query<ITopologyElement>(&element)) {
    addNames(ask(*topology, &ITopologyElement::get_FeatureClassNames));
    type = kFeatureClassInTopology;
  } else if (const auto relation = query<IRelationshipDefinition>(&element)) {
    addNames(ask(*relation, &IRelationshipDefinition::get_OriginClassNames));
    addNames(ask(*relation, &IRelationshipDefinition::get_DestinationClassNames));
  }

  std::set<Guid> related;  // a class may be related to itself
  for (const std::u16string& name : names) {
    const auto found = classes_.find(name);
    if (found == classes_.end() || !related.insert(found->second).second) continue;
    const bool isOrigin = type == kDatasetsRelatedThrough;
    const auto relationship = newRelationship(
        {.type = type, .origin = isOrigin ? found->second : item, .destination = isOrigin ? item : found->second});
    Ref<ICatalogRelationship> added;
    check(edits_.AddRelationship(relationship.get(), added.out()));
  }
}

}  // namespace vorn::catalog
