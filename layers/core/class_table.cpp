// The classes of this layer: data elements, object-valued field types, name mappings, replica records, times and type
// names.
#include "platform/class_table.h"

#include <vorn/bulk_load.h>
#include <vorn/catalog.h>
#include <vorn/data_elements.h>
#include <vorn/geoprocessing.h>
#include <vorn/name_mappings.h>
#include <vorn/names.h>
#include <vorn/rasters.h>
#include <vorn/replicas.h>
#include <vorn/schema.h>
#include <vorn/time_values.h>

namespace vorn {

// The rows cannot be in an anonymous namespace: `class X` must declare the class in namespace vorn.
static constexpr ClassRow kRows[] = {
    {u"CatalogDataElement", CLSID_CatalogDataElement, classMaker<class CatalogDataElement>},
    {u"DataConverter", CLSID_DataConverter, classMaker<class DataConverter>},
    {u"DataElementMaker", CLSID_DataElementMaker, classMaker<class DataElementMaker>},
    {u"DataElementOptions", CLSID_DataElementOptions, classMaker<class DataElementOptions>},
    {u"DataTransfer", CLSID_DataTransfer, classMaker<class DataTransfer>},
    {u"DomainDataElement", CLSID_DomainDataElement, classMaker<class DomainDataElement>},
    {u"FeatureClassDataElement", CLSID_FeatureClassDataElement, classMaker<class FeatureClassDataElement>},
    {u"FeatureDatasetDataElement", CLSID_FeatureDatasetDataElement, classMaker<class FeatureDatasetDataElement>},
    {u"FieldInfo", CLSID_FieldInfo, classMaker<class FieldInfo>},
    {u"FieldTypeChoiceList", CLSID_FieldTypeChoiceList, classMaker<class FieldTypeChoiceList>},
    {u"GeometricNetworkDataElement", CLSID_GeometricNetworkDataElement, classMaker<class GeometricNetworkDataElement>},
    {u"HistoricalMarkerDataElement", CLSID_HistoricalMarkerDataElement, classMaker<class HistoricalMarkerDataElement>},
    {u"ItemInfoFactory", CLSID_ItemInfoFactory, classMaker<class ItemInfoFactory>},
    {u"NameMappings", CLSID_NameMappings, classMaker<class NameMappings>},
    {u"NamingRules", CLSID_NamingRules, classMaker<class NamingRules>},
    {u"NetworkMembership", CLSID_NetworkMembership, classMaker<class NetworkMembership>},
    {u"RasterDatasetName", CLSID_RasterDatasetName, classMaker<class RasterDatasetName>},
    {u"RasterDef", CLSID_RasterDef, classMaker<class RasterDef>},
    {u"RasterStorageDef", CLSID_RasterStorageDef, classMaker<class RasterStorageDef>},
    {u"RasterValue", CLSID_RasterValue, classMaker<class RasterValue>},
    {u"RelationshipClassDataElement", CLSID_RelationshipClassDataElement,
     classMaker<class RelationshipClassDataElement>},
    {u"ReplicaDataElement", CLSID_ReplicaDataElement, classMaker<class ReplicaDataElement>},
    {u"ReplicaDatasetDataElement", CLSID_ReplicaDatasetDataElement, classMaker<class ReplicaDatasetDataElement>},
    {u"ReplicaDatasetRecord", CLSID_ReplicaDatasetRecord, classMaker<class ReplicaDatasetRecord>},
    {u"ReplicaRecord", CLSID_ReplicaRecord, classMaker<class ReplicaRecord>},
    {u"ResultPortionInfo", CLSID_ResultPortionInfo, classMaker<class ResultPortionInfo>},
    {u"SubtypeDescription", CLSID_SubtypeDescription, classMaker<class SubtypeDescription>},
    {u"SubtypeFieldInfo", CLSID_SubtypeFieldInfo, classMaker<class SubtypeFieldInfo>},
    {u"TableDataElement", CLSID_TableDataElement, classMaker<class TableDataElement>},
    {u"TimeConverter", CLSID_TimeConverter, classMaker<class TimeConverter>},
    {u"TimeReference", CLSID_TimeReference, classMaker<class TimeReference>},
    {u"TimeValue", CLSID_TimeValue, classMaker<class TimeValue>},
    {u"TimestampOffset", CLSID_TimestampOffset, classMaker<class TimestampOffset>},
    {u"TopologyDataElement", CLSID_TopologyDataElement, classMaker<class TopologyDataElement>},
    {u"TopologyMembership", CLSID_TopologyMembership, classMaker<class TopologyMembership>},
    {u"TypeNameProvider", CLSID_TypeNameProvider, classMaker<class TypeNameProvider>},
    {u"WorkspaceDataElement", CLSID_WorkspaceDataElement, classMaker<class WorkspaceDataElement>},
    {u"WorkspaceExtensionDataElement", CLSID_WorkspaceExtensionDataElement,
     classMaker<class WorkspaceExtensionDataElement>},
};

// The rows are constant-initialized, so they are ready when this constructor runs at start-up,
// whatever the order in which other files initialize their objects. A row joins a class's name,
// its CLSID and its maker; the compiler doesn't check that the three belong together. Since `class
// X` declares a class that isn't known yet, a misspelt one isn't reported as undeclared here. The
// rows are in the order of their names with capitals before small letters, which puts TimeValue
// before TimestampOffset. `static` keeps both names local, so other files can use them too.
static const ObjectMap classes(kRows);

}  // namespace vorn
