/*
 * Describes stored replicas for the catalog. Each dataset record of a replica becomes an item
 * under the replica's item, and a relationship then leads from that item to the item of the
 * dataset it was copied from. The new item must be added first, because the relationship needs its
 * UUID.
 */
#include "core/replicas/replica_items.h"

#include <vorn/data_elements.h>
#include <vorn/dataset_registration.h>
#include <vorn/workspace.h>

#include "core/replicas/stored_datasets.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The item of a dataset, in the workspace itself, of which a replica has a copy.
Guid sourceItemOf(IWorkspace& workspace, IReplicaDatasetRecord2& dataset) {
  // Feature classes are looked up as tables; other types keep their own type.
  const vornDatasetType type = ask(dataset, &IReplicaDatasetRecord::get_DatasetType);
  Guid item{};
  check(queryOrThrow<IWorkspaceItemRegistration>(&workspace)
            ->GetItemUUID(type == vornDTFeatureClass ? vornDTTable : type,
                          ask(dataset, &IReplicaDatasetRecord2::get_DatasetID), &item));
  return item;
}

}  // namespace

Ref<IDataElement> GDBReplicationUtil::DescribeReplica(IReplicaRecord& record) {
  const auto element = createOrThrow<IReplicaElement>(CLSID_ReplicaDataElement);
  // The element refers to the record itself, and only the name is set separately.
  check(element->putref_Record(&record));
  const auto described = queryOrThrow<IDataElement>(element);
  check(described->put_Name(ask(record, &IReplicaRecord::get_Name)));
  return described;
}

void GDBReplicationUtil::AddReplicaDatasetItems(IWorkspace& workspace, ICatalogEdit& catalog, const Guid& replica,
                                                IReplicaRecord& record) {
  for (const auto& dataset : storedDatasetsOf(record)) {
    const BString name = ask(*dataset, &IReplicaDatasetRecord::get_Name);
    const auto element = createOrThrow<IReplicaDatasetElement>(CLSID_ReplicaDatasetDataElement);
    check(element->putref_Record(dataset.get()));
    check(queryOrThrow<IDataElement>(element)->put_Name(name));
    const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(kReplicaDatasetItemType));
    check(item->put_Name(name));
    check(item->put_PhysicalName(name));
    check(item->putref_DataElement(element.get()));
    Ref<ICatalogItem> added;
    // AddItem returns the item as the catalog holds it. The relationship below takes its UUID from
    // there, not from the item that was passed in.
    check(catalog.AddItem(item.get(), replica, added.out()));

    const Guid source = sourceItemOf(workspace, *dataset);
    // A dataset without a catalog item of its own keeps its replica dataset item but gets no
    // relationship.
    if (source == Guid{}) continue;
    const auto relationship = createOrThrow<ICatalogRelationship>(CLSID_CatalogRelationship);
    check(relationship->put_Type(kDatasetOfReplicaDataset));
    check(relationship->put_OriginID(ask(*added, &ICatalogItem::get_UUID)));
    check(relationship->put_DestID(source));
    // The returned relationship is not needed; the temporary Ref releases it at the end of the
    // statement.
    check(catalog.AddRelationship(relationship.get(), Ref<ICatalogRelationship>().out()));
  }
}

}  // namespace vorn
