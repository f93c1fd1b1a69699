// Where each kind of dataset is stored, and what its name objects carry.
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>
#include <vorn/system_tables.h>

#include "names/enumerators/dataset_listing.h"

namespace vorn::listing {
namespace {

using namespace schema_readers;

template <class Cache>
HRESULT cursorOf(IUnknown* cache, int32_t datasetId, ISchemaCacheCursorImpl** cursor) {
  return queryOrThrow<Cache>(cache)->GetCursorByDatasetID(datasetId, cursor);
}

// --- Relationship classes ------------------------------------------------------------------------

constexpr const char16_t* kRelationshipColumns[] = {
    c_fnRelationshipClassesID,
    c_fnRelationshipClassesDatabaseName,
    c_fnRelationshipClassesOwner,
    c_fnRelationshipClassesName,
    c_fnRelationshipClassesOriginClassID,
    c_fnRelationshipClassesDestClassID,
    c_fnRelationshipClassesForwardLabel,
    c_fnRelationshipClassesBackwardLabel,
    c_fnRelationshipClassesCardinality,
    c_fnRelationshipClassesNotification,
    c_fnRelationshipClassesIsComposite,
    c_fnRelationshipClassesIsAttributed,
    c_fnRelationshipClassesOriginPrimaryKey,
    c_fnRelationshipClassesDestPrimaryKey,
    c_fnRelationshipClassesOriginForeignKey,
    c_fnRelationshipClassesDestForeignKey,
};

void readRelationshipRow(const SchemaRow& row, Entry& entry) {
  enum { Cardinality = 8, Notification, IsComposite, IsAttributed };  // indexes in kRelationshipColumns
  entry.relationship = {row.number(Cardinality), row.number(Notification), row.number(IsComposite) != 0,
                        row.number(IsAttributed) != 0};
}

bool readRelationshipItem(ICatalogItem& item, Entry& entry) {
  Ref<IUnknown> element;
  static_cast<void>(item.get_DataElement(element.out()));  // a failure leaves it null
  const auto definition = query<IRelationshipDefinition>(element);
  if (!definition) return false;
  entry.relationship = {ask(*definition, &IRelationshipDefinition::get_Cardinality),
                        ask(*definition, &IRelationshipDefinition::get_Notification),
                        ask(*definition, &IRelationshipDefinition::get_IsComposite) != 0,
                        ask(*definition, &IRelationshipDefinition::get_IsAttributed) != 0};
  return true;
}

void completeRelationshipName(IDatasetName& name, const Entry& entry, const Scope& scope) {
  const auto relationship = queryOrThrow<IRelationshipClassName>(&name);
  check(relationship->put_Cardinality(entry.relationship.cardinality));
  check(relationship->put_Notification(entry.relationship.notification));
  check(relationship->put_IsComposite(flag(entry.relationship.isComposite)));
  check(relationship->put_IsAttributed(flag(entry.relationship.isAttributed)));
  check(scope.featureDataset ? relationship->put_FeatureDatasetName(scope.featureDataset.get())
                             : name.putref_WorkspaceName(scope.workspaceName.get()));
}

// --- Topologies ----------------------------------------------------------------------------------

constexpr const char16_t* kTopologyColumns[] = {c_fnTopologiesID, c_fnTopologiesDatabaseName, c_fnTopologiesOwner,
                                                c_fnTopologiesName};

// The dataset id is the number in the names of the topology's tables, not the id of its feature dataset.
void readTopologyRow(const SchemaRow& row, Entry& entry) { entry.topology = {row.number(0), row.number(0)}; }

bool readTopologyItem(ICatalogItem& item, Entry& entry) {
  entry.topology = {ask(item, &ICatalogItem::get_ObjectID), ask(item, &ICatalogItem::get_DatasetSubtype1)};
  return entry.topology.datasetId >= 0;
}

void completeTopologyName(IDatasetName& name, const Entry& entry, const Scope& scope) {
  check(queryOrThrow<ITopologyName>(&name, E_FAIL)->put_FeatureDatasetName(scope.featureDataset.get()));
  const auto ids = queryOrThrow<ITopologyNameImpl>(&name, E_FAIL);
  check(ids->put_TopologyID(entry.topology.id));
  check(ids->put_DatasetID(entry.topology.datasetId));
}

// --- Geometric networks --------------------------------------------------------------------------

constexpr const char16_t* kNetworkColumns[] = {c_fnGeomNetworksDatabaseName, c_fnGeomNetworksOwner,
                                               c_fnGeomNetworksName};

void completeNetworkName(IDatasetName& name, const Entry&, const Scope& scope) {
  check(queryOrThrow<IGeometricNetworkName>(&name, E_FAIL)->put_FeatureDatasetName(scope.featureDataset.get()));
}

}  // namespace

constinit const Kind kRelationshipClasses{
    .enumeratorName = u"RelationshipClassEnumImpl",
    .table = c_tnRelationshipClasses,
    .columns = kRelationshipColumns,
    .databaseColumn = 1,
    .datasetIdColumn = c_fnRelationshipClassesDatasetID,
    .readRow = readRelationshipRow,
    .cacheType = vornSCRelationshipClasses,
    .cacheInterface = IRelationshipSchemaCacheImpl::iid,
    .cursorByDataset = cursorOf<IRelationshipSchemaCacheImpl>,
    .itemType = kRelationshipClassItemType,
    .readItem = readRelationshipItem,
    .nameClass = CLSID_RelationshipClassName,
    .completeName = completeRelationshipName,
    .masksNameFailure = {.inSql = true, .inCache = true},
    .isRelationshipClass = true,
};

constinit const Kind kTopologies{
    .enumeratorName = u"TopologyEnumImpl",
    .table = c_tnTopologies,
    .columns = kTopologyColumns,
    .databaseColumn = 1,
    .datasetIdColumn = c_fnTopologiesDatasetID,
    .readRow = readTopologyRow,
    .cacheType = vornSCTopologies,
    .cacheInterface = ITopologySchemaCacheImpl::iid,
    .cursorByDataset = cursorOf<ITopologySchemaCacheImpl>,
    .itemType = kTopologyItemType,
    .readItem = readTopologyItem,
    .nameClass = CLSID_TopologyName,
    .completeName = completeTopologyName,
    .retriesFailedName = true,
};

constinit const Kind kGeometricNetworks{
    .enumeratorName = u"GeometricNetworkEnumImpl",
    .table = c_tnGeomNetworks,
    .columns = kNetworkColumns,
    .databaseColumn = 0,
    .datasetIdColumn = c_fnGeomNetworksDatasetID,
    .cacheType = vornSCGeometricNetworks,
    .cacheInterface = IGeometricNetworksSchemaCacheImpl::iid,
    .cursorByDataset = cursorOf<IGeometricNetworksSchemaCacheImpl>,
    .itemType = kGeometricNetworkItemType,
    .nameClass = CLSID_GeometricNetworkName,
    .completeName = completeNetworkName,
    .masksNameFailure = {.inCache = true},
};

}  // namespace vorn::listing
