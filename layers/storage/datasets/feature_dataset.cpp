/*
 * Creates feature datasets in the system tables and serves the calls that add, list, open and
 * delete what they contain. The two methods that add something do all their writing inside a
 * Change and commit it last. The others ask the system tables again on each call, by the id of the
 * dataset's row, so no list of contents is kept that could go stale. Helpers report problems by
 * throwing, while the interface methods are noexcept, so work that can throw belongs inside the
 * lambda given to produce.
 */
#include "storage/datasets/feature_dataset.h"

#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"
#include "storage/datasets/listings.h"
#include "storage/schema/object_bytes.h"
#include "storage/table/table.h"

namespace vorn::storage {

// Inserts the row first, because the UPDATE needs its id. A null reference skips the UPDATE and
// leaves the column as the insert made it.
DatasetRow FeatureDataset::store(Connection& connection, std::u16string_view name, ISpatialReference* reference) {
  // Spans the insert and the update, so a reference that cannot be turned into bytes does not
  // leave a dataset stored without it.
  Connection::Change change(connection);
  DatasetRow row = insertDataset(connection, kFeatureDatasets, name, kTopLevel);
  if (reference) {
    const auto bytes = bytesOf(Ref<ISpatialReference>(reference));
    Statement update =
        connection.prepare("UPDATE vorn_FeatureDatasets SET SpatialReference = ?2 WHERE ID = ?1", row.id);
    bindBytes(update, 2, *bytes);
    update.run();
  }
  change.commit();
  return row;
}

// Takes the schema by value, since it overwrites the container and the geometry definition. A
// schema without a geometry definition is stored without a spatial reference being set.
Ref<IFeatureClass> FeatureDataset::addClass(TableSchema schema, IFields& fields) {
  Connection::Change change(connection());
  schema.container = currentRow().id;
  if (schema.geometryDef) {
    // The next steps replace the spatial reference. Without the clone, the object that the
    // caller's schema points to would change too.
    const auto definition = query<IGeometryDefEdit>(cloneOf(schema.geometryDef));
    if (!definition) throw Failure(error::NoGeometryDef, schema.name);
    check(definition->putref_SpatialReference(spatialReference().get()));
    schema.geometryDef = definition;
  }
  workspace().addTable(schema, fields);
  // Opened before the commit, so that a class that cannot be opened is not kept.
  auto added = openClass(schema.name);
  change.commit();
  return added;
}

HRESULT FeatureDataset::CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid,
                                           int32_t featureType, BSTR shapeFieldName, BSTR,
                                           IFeatureClass** featureClass) noexcept {
  // The lambda dereferences fields, so null has to be refused first. On this path featureClass is
  // not written.
  if (!fields) return E_POINTER;
  return produce<IFeatureDataset>(featureClass, [&] {
    return addClass(describeFeatureClass(view(name), *fields, clsid, extensionClsid, featureType, view(shapeFieldName)),
                    *fields);
  });
}

// Deletes the contents before the dataset's own rows, because the loops find the contents through
// this dataset's id.
void FeatureDataset::removeRows() {
  // Some relationship classes have a table of their own under the same name. The names come from
  // the rows that the next loop deletes, so these tables must be dropped first.
  for (const DatasetRow& row : listDatasets(connection(), kRelationshipClasses, id()))
    if (relationshipClassOfTable(connection(), row.name) >= 0) dropClass(requireClass(connection(), row.name));
  for (const DatasetKind* kind : {&kRelationshipClasses, &kNetworks, &kTopologies})
    for (const DatasetRow& row : listDatasets(connection(), *kind, id())) deleteDataset(connection(), *kind, row.id);
  // Private classes are not filtered out here, so they are dropped along with the others.
  for (const ListedClass& contained : listClasses(connection(), id())) dropClass(contained);
  StoredDataset::removeRows();
}

HRESULT FeatureDataset::get_Subsets(IEnumDataset** subsets) noexcept {
  return produce<IDataset>(subsets, [&] { return containedDatasets(workspace(), currentRow()); });
}

HRESULT FeatureDataset::get_PrivateClassNames(IEnumBSTR** names) noexcept {
  return produce<IPrivateClassContainer>(names, [&] {
    std::vector<std::u16string> found;
    for (ListedClass& listed : listClasses(connection(), currentRow().id))
      if (listed.isPrivate()) found.push_back(std::move(listed.name));
    return make<EnumBSTR, IEnumBSTR>(std::move(found));
  });
}
// True only for a private class of this very dataset. A private class of another dataset, or a
// class that findClass does not find, gives false.
HRESULT FeatureDataset::IsPrivateClass(BSTR name, VARIANT_BOOL* isPrivate) noexcept {
  return produce<IPrivateClassContainer>(isPrivate, [&] {
    const int32_t container = currentRow().id;
    const auto found = findClass(connection(), idOfClass(connection(), view(name)));
    return found && found->container == container && found->isPrivate();
  });
}

// Ignores the options. A class that exists outside this dataset is reported as not found, while a
// private class inside it can be opened.
HRESULT FeatureDataset::OpenClass(BSTR name, int32_t, IFeatureClass** featureClass) noexcept {
  return produce<IPrivateClassContainer>(featureClass, [&] {
    if (workspace().openTable(view(name))->schema()->container != currentRow().id)
      throw Failure(error::TableNotFound, std::u16string(view(name)));
    return openClass(view(name));
  });
}

// The index is a zero-based position in the current list, not an id. With two topologies, 0 and 1
// are valid, and -1 and 2 throw. Positions can shift when a dataset is deleted between two calls.
Ref<IDataset> FeatureDataset::openContained(const DatasetKind& kind, int32_t index) {
  const auto contained = listDatasets(connection(), kind, currentRow().id);
  if (index < 0 || index >= std::ssize(contained)) throw Failure(E_INVALIDARG, u"The dataset index is out of range.");
  return workspace().openDataset(kind, contained[index]);
}
Ref<IDataset> FeatureDataset::openContained(const DatasetKind& kind, BSTR name) {
  return workspace().openDataset(kind, requireDataset(connection(), kind, view(name), id()));
}

// Counts the same list that openContained indexes, so valid indexes run from 0 to the count minus
// one.
HRESULT FeatureDataset::get_NetworkCount(int32_t* count) noexcept {
  return produce<INetworkContainer>(count,
                                    [&] { return listDatasets(connection(), kNetworks, currentRow().id).size(); });
}

HRESULT FeatureDataset::get_Network(int32_t index, IDataset** network) noexcept {
  return produce<INetworkContainer>(network, [&] { return openContained(kNetworks, index); });
}

HRESULT FeatureDataset::get_NetworkByName(BSTR name, IDataset** network) noexcept {
  return produce<INetworkContainer>(network, [&] { return openContained(kNetworks, name); });
}

HRESULT FeatureDataset::get_TopologyCount(int32_t* count) noexcept {
  return produce<ITopologyContainer>(count,
                                     [&] { return listDatasets(connection(), kTopologies, currentRow().id).size(); });
}
HRESULT FeatureDataset::get_Topology(int32_t index, IDataset** topology) noexcept {
  return produce<ITopologyContainer>(topology, [&] { return openContained(kTopologies, index); });
}

// Opens all relationship classes at once, unlike get_Subsets, so a single one that fails to open
// fails the whole call.
HRESULT FeatureDataset::get_RelationshipClasses(IEnumRelationshipClass** classes) noexcept {
  return produce<IRelationshipClassContainer>(classes, [&] {
    std::vector<Ref<IRelationshipClass>> opened;
    for (const DatasetRow& row : listDatasets(connection(), kRelationshipClasses, currentRow().id))
      opened.push_back(queryOrThrow<IRelationshipClass>(workspace().openDataset(kRelationshipClasses, row)));
    return make<SimpleEnumerator2<IEnumRelationshipClass>, IEnumRelationshipClass>(std::move(opened));
  });
}

HRESULT FeatureDataset::OpenTopology(BSTR name, IDataset** topology) noexcept {
  return produce<IFeatureDatasetTopologies>(topology, [&] { return openContained(kTopologies, name); });
}

}  // namespace vorn::storage
