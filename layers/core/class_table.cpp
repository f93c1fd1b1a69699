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
    {u"DataConverter", CLSID_DataConverter, classMaker<class DataConverter>},
    {u"DataTransfer", CLSID_DataTransfer, classMaker<class DataTransfer>},
    {u"FieldTypeChoiceList", CLSID_FieldTypeChoiceList, classMaker<class FieldTypeChoiceList>},
    {u"NameMappings", CLSID_NameMappings, classMaker<class NameMappings>},
    {u"NamingRules", CLSID_NamingRules, classMaker<class NamingRules>},
    {u"RasterDatasetName", CLSID_RasterDatasetName, classMaker<class RasterDatasetName>},
    {u"RasterDef", CLSID_RasterDef, classMaker<class RasterDef>},
    {u"RasterStorageDef", CLSID_RasterStorageDef, classMaker<class RasterStorageDef>},
    {u"RasterValue", CLSID_RasterValue, classMaker<class RasterValue>},
    {u"ReplicaDatasetRecord", CLSID_ReplicaDatasetRecord, classMaker<class ReplicaDatasetRecord>},
    {u"ReplicaRecord", CLSID_ReplicaRecord, classMaker<class ReplicaRecord>},
    {u"ResultPortionInfo", CLSID_ResultPortionInfo, classMaker<class ResultPortionInfo>},
    {u"TimeConverter", CLSID_TimeConverter, classMaker<class TimeConverter>},
    {u"TimeReference", CLSID_TimeReference, classMaker<class TimeReference>},
    {u"TimeValue", CLSID_TimeValue, classMaker<class TimeValue>},
    {u"TimestampOffset", CLSID_TimestampOffset, classMaker<class TimestampOffset>},
    {u"TopologyDataElement", CLSID_TopologyDataElement, classMaker<class DataElement>},
    {u"TypeNameProvider", CLSID_TypeNameProvider, classMaker<class TypeNameProvider>},
};

static const ObjectMap classes(kRows);

}  // namespace vorn
