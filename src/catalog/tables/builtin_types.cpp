/*
 * Holds the built-in types of catalog items, and of the relationships between them, as two
 * constant tables, and turns the rows a caller wants into plain values. Rows refer to item types
 * by name, and itemTypeNamed replaces each name with its UUID while a list is built. Both builders
 * filter with isWanted and keep the order of their table. The lookup covers the whole item table
 * whatever was asked for, so the UUIDs in a result are complete even if the types they point to
 * are left out of it. Nothing is kept between calls.
 */
#include "catalog/tables/builtin_types.h"

#include <algorithm>

namespace vorn::catalog {
namespace {

// Tells which requests a row answers; isWanted holds the rule. Being unscoped, the enum lets the
// tables write plain Core or Newer, while the same words in BuiltinTypes need their prefix.
// Optional has to stay first: it is then zero, the value that a relationship row would get if it
// named no use.
enum Use : uint8_t {
  Optional,  // only in a catalog with all types
  Core,
  Newer,  // like Core, but catalogs of earlier releases lack it
};

// One item type. The parent is given by name and not by UUID, and builtinItemTypes resolves it.
struct ItemTypeRow {
  // Also the key by which children and relationship types refer to this row, so a new spelling has
  // to be carried over to them. It must be unique: of two equal names, the lookup would find only
  // the first.
  const char16_t* name;
  // Identifies the type in a catalog. The listing of datasets compares the types of items with the
  // same constants, such as kTableItemType, so items stored with an old UUID would no longer match
  // a changed one.
  Guid uuid;
  // Null for the root, Item, alone. Its parent becomes the zero UUID.
  const char16_t* parent;  // a name in this table
  // A row with only three values, such as Category, is Optional. A type that workspaces need must
  // therefore name Core or Newer, or it would be missing from each list but the full one.
  Use use = Optional;
};
// A tree with Item as its root: Feature Class, for instance, leads through AbstractTable, Dataset
// and Resource to Item. Each parent stands above its children, and the lists keep this order, so a
// parent comes before the types derived from it. Core and Newer rows have Core parents, which
// makes the list for BuiltinTypes::Core complete in itself. A new row should keep both rules; one
// below an Optional parent, as Map Document File is below Map Document, has to be Optional too.
constexpr ItemTypeRow kItemTypes[] = {
    {u"Item", kItemItemType, nullptr, Core},
    {u"Folder", kFolderItemType, u"Item", Core},
    {u"Category", kCategoryItemType, u"Item"},
    {u"Resource", Guid{"FFD09C28-FE70-4E25-907C-AF8E8A5EC5F3"}, u"Item", Core},
    {u"Set", Guid{"8FFAB18E-7B0B-4E16-9637-CFD9D2FB625C"}, u"Item"},
    {u"TypeCategory", Guid{"819E4D8A-7258-4C7D-96E0-ED2A3CC2F07B"}, u"Item"},
    {u"User", Guid{"C9C3650B-E46E-4581-8FCC-594C661AB367"}, u"Item"},
    {u"Service", Guid{"6EC85FC1-B582-443B-99D5-6DC2AE8B6033"}, u"Resource"},
    {u"Media", Guid{"B95BB7B3-792E-4F1F-A6C9-6A56BEAAD834"}, u"Resource"},
    {u"Document", Guid{"56D12235-D23C-4E34-AD82-439A7EA4D648"}, u"Resource"},
    {u"Mapping Component", Guid{"70044605-43C1-433C-9FC3-D0731FD67F17"}, u"Resource"},
    {u"Dataset", kDatasetItemType, u"Resource", Core},
    {u"Database", Guid{"CF8BEB5B-0EB5-47C0-B906-C141001B4386"}, u"Resource"},
    {u"Style", Guid{"0422700C-75BB-4AD7-971F-B91BF41BA956"}, u"Resource"},
    {u"Map Document", Guid{"E645D8B0-2B39-47D0-944E-AEED623FE88A"}, u"Document"},
    {u"Globe Document", Guid{"31C614F1-980A-4780-8BA2-952710B25003"}, u"Document"},
    {u"Text Document", Guid{"FA454BE2-432C-43DD-A25A-947D82F16ACF"}, u"Document"},
    {u"XML Document", Guid{"277C1F4D-FCCC-4834-9594-EB57D903AEA0"}, u"Document"},
    {u"Map Document File", Guid{"D53B0C30-1D7A-482F-BA93-3D76F7B6A50E"}, u"Map Document"},
    {u"Map Document Template", Guid{"B98DC323-FDB9-4257-8BAB-7D4DDBA1C87E"}, u"Map Document"},
    {u"Word Document", Guid{"F6B62C98-E519-4C79-B431-82D195B30937"}, u"Text Document"},
    {u"PDF Document", Guid{"862C608B-437C-4F86-B3FF-EF3F8275112F"}, u"Text Document"},
    {u"OpenGIS Service", Guid{"B6FFA6F0-1170-44DA-B2CB-81DE344C7414"}, u"Service"},
    {u"QVR Service", Guid{"C5438F58-7905-488E-ABFE-887F34B46EED"}, u"Service"},
    {u"Tavlin Service", Guid{"460D6E7A-0159-49B6-8758-C8AB12BA73D9"}, u"Service"},
    {u"WMS OpenGIS Service", Guid{"49F2A49D-36DD-48B0-A766-119EDDD819EE"}, u"OpenGIS Service"},
    {u"WFS OpenGIS Service", Guid{"253493AD-3AC6-4833-80A6-15B451569B2A"}, u"OpenGIS Service"},
    {u"WCS OpenGIS Service", Guid{"C5E4DF30-CB50-45B1-98EE-B4E8AC55E30D"}, u"OpenGIS Service"},
    {u"QVR Image Service", Guid{"B2C5F21F-1A10-4187-B3AA-8442DE6DBBFB"}, u"QVR Service"},
    {u"QVR Extract Service", Guid{"8A38F029-A03D-4B03-B88B-CB58D565A9FE"}, u"QVR Service"},
    {u"QVR Geocode Service", Guid{"D284BF1F-87D7-4840-B704-4ABF739743A6"}, u"QVR Service"},
    {u"QVR Route Service", Guid{"477E3422-1B4C-402D-BDD0-A646FDE17479"}, u"QVR Service"},
    {u"QVR Gazeteer Service", Guid{"CD6730E6-B6F5-4C20-AED0-F61E70AED7FB"}, u"QVR Service"},
    {u"Tavlin Map Service", Guid{"4FFA4D88-CF3E-441C-BBFF-D50AD92671DC"}, u"Tavlin Service"},
    {u"Tavlin Geocode Service", Guid{"91A700F6-3817-4967-A004-2F4DC42E3D5A"}, u"Tavlin Service"},
    {u"Tavlin Catalog Service", Guid{"14F8130E-A917-412D-B45B-D655B3CA9094"}, u"Tavlin Service"},
    {u"Tavlin Geo Data Service", Guid{"7AB06664-DE20-4BEC-8F74-A7C6F3020D06"}, u"Tavlin Service"},
    {u"Tavlin Geo Processing Service", Guid{"5DD58175-3149-47E0-9AD2-571C2ABA3FF9"}, u"Tavlin Service"},
    {u"Tavlin Globe Service", Guid{"002CAC48-2266-4467-9101-FDBACE070193"}, u"Tavlin Service"},
    {u"Audio", Guid{"0F2D736C-07D6-4A17-A191-2268E2E9ACEA"}, u"Media"},
    {u"Video", Guid{"47C7DDB4-0FAF-4AB7-B1CC-77C13582750D"}, u"Media"},
    {u"Map Element", Guid{"FF6FE29E-4FFB-4E45-AD08-E41993412C28"}, u"Mapping Component"},
    {u"Page", Guid{"9EA21C50-D4DA-4993-9650-1C32A2DAA7FF"}, u"Mapping Component"},
    {u"Map", Guid{"55592CBE-BA7D-4CE8-97FE-13A0E09F9ABA"}, u"Mapping Component"},
    {u"Globe", Guid{"BBD316FE-307C-44A9-ACAB-564676F15C30"}, u"Mapping Component"},
    {u"Layer", Guid{"67A29BD5-EAC2-48C9-9258-E5CD92A8EE87"}, u"Mapping Component"},
    {u"Personal Duzizidudod", Guid{"4201F1C3-02F2-4234-87FD-5B8A564E9DAA"}, u"Database"},
    {u"Xun Duzizidudod", Guid{"F4BEB8C1-A29D-489A-8124-970755D8C408"}, u"Database"},
    {u"File Duzizidudod", Guid{"76C5388A-5B86-4CB0-8885-10CC44AB052C"}, u"Database"},
    {u"Telquin Coverage Workspace", Guid{"DA23A27B-6E41-4A6F-BC5B-FB20994EA159"}, u"Database"},
    {u"File Workspace", Guid{"3E3A6BB8-1C7D-4AED-B014-8F0C586BDC23"}, u"Database"},
    {u"Shapefile", Guid{"22EF2436-D754-4E2D-8EC0-0D5CBF9FB11E"}, u"Dataset"},
    {u"CAD Drawing", Guid{"C7E7608B-3F38-469D-9F7E-6E7BAF786A45"}, u"Dataset"},
    {u"CAD Feature Class", Guid{"B4F60971-14D2-4B3C-9771-45AE21584E82"}, u"Dataset"},
    {u"DBase Table", Guid{"F7067C51-BA00-472C-8F22-11ECB729C64D"}, u"Dataset"},
    {u"Info Table", Guid{"6944D29B-BA3C-4395-AE2B-81C80B6B23D3"}, u"Dataset"},
    {u"File Based Raster Dataset", Guid{"CA92919A-9E62-4A56-B568-794784D6D530"}, u"Dataset"},
    {u"File Based Raster Dataset Grid", Guid{"552DD981-330E-4C1C-B02A-7FF441A494C8"}, u"Dataset"},
    {u"Tin", kTinItemType, u"Dataset", Core},
    {u"AbstractTable", kAbstractTableItemType, u"Dataset", Core},
    {u"Relationship Class", kRelationshipClassItemType, u"Dataset", Core},
    {u"Feature Dataset", kFeatureDatasetItemType, u"Dataset", Core},
    {u"Geometric Network", kGeometricNetworkItemType, u"Dataset", Core},
    {u"Topology", kTopologyItemType, u"Dataset", Core},
    {u"Survey Dataset", Guid{"E6302665-416B-44FA-BE33-4E15916BA101"}, u"Dataset", Core},
    {u"Diagram Dataset", Guid{"2D0BFE5D-66C0-4536-8534-B9C50771AAE4"}, u"Dataset", Core},
    {u"Network Diagram", Guid{"4945A015-D612-448D-AE82-24CEB89508AE"}, u"Dataset", Core},
    {u"Toolbox", kToolboxItemType, u"Dataset", Core},
    {u"Workspace", kWorkspaceItemType, u"Dataset", Core},
    {u"Workspace Extension", kWorkspaceExtensionItemType, u"Dataset", Core},
    {u"Extension Dataset", kExtensionDatasetItemType, u"Dataset", Core},
    {u"Domain", kDomainItemType, u"Dataset", Core},
    {u"Replica", kReplicaItemType, u"Dataset", Core},
    {u"Replica Dataset", kReplicaDatasetItemType, u"Dataset", Core},
    {u"Historical Marker", kHistoricalMarkerItemType, u"Dataset", Core},
    {u"Sync Replica", kSyncReplicaItemType, u"Dataset", Newer},
    {u"Sync Dataset", kSyncDatasetItemType, u"Dataset", Newer},
    {u"Table", kTableItemType, u"AbstractTable", Core},
    {u"Feature Class", kFeatureClassItemType, u"AbstractTable", Core},
    {u"Raster Dataset", kRasterDatasetItemType, u"AbstractTable", Core},
    {u"Raster Catalog", kRasterCatalogItemType, u"AbstractTable", Core},
    {u"Network Dataset", kNetworkDatasetItemType, u"Extension Dataset", Core},
    {u"Terrain", kTerrainItemType, u"Extension Dataset", Core},
    {u"Parcel Fabric", kParcelFabricItemType, u"Extension Dataset", Core},
    {u"Parcel Dataset", Guid{"EBEEE2C9-FA73-4BED-AC7D-AEE7D68AFC80"}, u"Extension Dataset", Newer},
    {u"Representation Class", kRepresentationClassItemType, u"Extension Dataset", Core},
    {u"Catalog Dataset", kCatalogDatasetItemType, u"Extension Dataset", Core},
    {u"Mosaic Dataset", Guid{"F8413DCB-2248-4935-BFE9-315F397E5110"}, u"Extension Dataset", Core},
    {u"Utility Network", kUtilityNetworkItemType, u"Extension Dataset", Newer},
    {u"Trace Network", kTraceNetworkItemType, u"Extension Dataset", Newer},
    {u"Location Referencing Dataset", Guid{"CC53CC54-4CCA-43B7-9A9B-64DC59C999BD"}, u"Extension Dataset", Newer},
    {u"Range Domain", kRangeDomainItemType, u"Domain", Core},
    {u"Coded Value Domain", kCodedValueDomainItemType, u"Domain", Core},
};

// One relationship type, directed from an origin to a destination. Both ends are item types given
// by name, which builtinRelationshipTypes resolves.
struct RelationshipTypeRow {
  const char16_t* name;
  Guid uuid;
  // Forward reads from the origin to the destination, and backward the other way: a Topology
  // "Spatially Manages Feature Class", and the Feature Class "Participates In Topology".
  const char16_t *forwardLabel, *backwardLabel;
  // The name of a type tends to put the destination first: FeatureClassInTopology has Topology as
  // its origin and Feature Class as its destination. If the ends were swapped, the labels would be
  // wrong too.
  const char16_t *originType, *destinationType;  // names in kItemTypes
  // Set row by row, because neither name nor label decides it. DomainInDataset has the label
  // "Contains Domain" and is no containment, while DatasetInFeatureDataset is one.
  bool isContainment;
  // Each row states its use, as there is no default here. A row that left it out would still
  // compile and be Optional.
  Use use;
};
// Both ends of a row have to be in kItemTypes, spelled alike with the same spaces and case. They
// must also be available wherever the row is: LayerInMap is Optional like Map and Layer, and
// TableInUtilityNetwork is Newer like Utility Network. Its other end, Table, is a Core type, which
// a catalog that lacks just the newer types already has. A dataset that manages both feature
// classes and tables has a row for each, as Network Dataset and Parcel Fabric do.
constexpr RelationshipTypeRow kRelationshipTypes[] = {
    {u"FolderInFolder", kFolderInFolder, u"Parent Folder Of", u"Child Folder Of", u"Folder", u"Folder", true, Core},
    {u"ItemInFolder", kItemInFolder, u"Contains Item", u"Contained In Folder", u"Folder", u"Item", true, Core},
    {u"CategoryInCategory", Guid{"FC9C49D0-F77D-46B2-A69D-18E013CABFC6"}, u"Super Category Of", u"Sub Category Of",
     u"Category", u"Category", true, Optional},
    {u"DatasetInFeatureDataset", kDatasetInFeatureDataset, u"Contains Dataset", u"Contained In FeatureDataset",
     u"Feature Dataset", u"Dataset", true, Core},
    {u"ItemInCategory", Guid{"6684460F-B190-476E-9652-8BBF64423432"}, u"Categorizes", u"Categorized In", u"Category",
     u"Item", false, Optional},
    {u"ItemInSet", Guid{"6A439042-2A8A-4819-9C5E-560ED437017B"}, u"Includes Item", u"Included In Set", u"Set", u"Item",
     false, Optional},
    {u"DatasetInFolder", kDatasetInFolder, u"Contains Dataset", u"Contained in Dataset", u"Folder", u"Dataset", true,
     Core},
    {u"DomainInDataset", kDomainInDataset, u"Contains Domain", u"Contained in Dataset", u"Dataset", u"Domain", false,
     Core},
    {u"DatasetsRelatedThrough", kDatasetsRelatedThrough, u"Origin Of", u"Destination Of", u"Dataset", u"Dataset", false,
     Core},
    {u"FeatureClassInTopology", kFeatureClassInTopology, u"Spatially Manages Feature Class",
     u"Participates In Topology", u"Topology", u"Feature Class", false, Core},
    {u"FeatureClassInGeometricNetwork", kFeatureClassInNetwork, u"Spatially Manages Feature Class",
     u"Participates In Geometric Network", u"Geometric Network", u"Feature Class", false, Core},
    {u"FeatureClassInNetworkDataset", Guid{"B32B8563-0B96-4D32-92C4-086423AE9962"}, u"Spatially Manages Feature Class",
     u"Participates In Network Dataset", u"Network Dataset", u"Feature Class", false, Core},
    {u"TableInNetworkDataset", Guid{"908A4670-1111-48C6-8269-134FDD3FE617"}, u"Manages Table",
     u"Participates In Network Dataset", u"Network Dataset", u"Table", false, Core},
    {u"FeatureClassInTerrain", Guid{"55D2F4DC-CB17-4E32-A8C7-47591E8C71DE"}, u"Spatially Manages Feature Class",
     u"Participates In Terrain", u"Terrain", u"Feature Class", false, Core},
    {u"FeatureClassInParcelFabric", Guid{"583A5BAA-3551-41AE-8AA8-1185719F3889"}, u"Spatially Manages Feature Class",
     u"Participates In Parcel Fabric", u"Parcel Fabric", u"Feature Class", false, Core},
    {u"TableInParcelFabric", Guid{"5F9085E0-788F-4354-AE3C-34C83A7EA784"}, u"Manages Table",
     u"Participates In Parcel Fabric", u"Parcel Fabric", u"Table", false, Core},
    {u"FeatureClassInParcelDataset", Guid{"74DAC6C1-A6F2-4603-88A8-D09BCCFDCF21"}, u"Spatially Manages Feature Class",
     u"Participates In Parcel Dataset", u"Parcel Dataset", u"Feature Class", false, Newer},
    {u"TableInParcelDataset", Guid{"7D2A7A69-ABD8-4AA7-AC08-9E4DDB86289E"}, u"Manages Table",
     u"Participates In Parcel Dataset", u"Parcel Dataset", u"Table", false, Newer},
    {u"RepresentationOfFeatureClass", Guid{"E79B44E3-F833-4B12-90A1-364EC4DDC43E"}, u"Feature Class Representation",
     u"Represented Feature Class", u"Feature Class", u"Representation Class", false, Core},
    {u"ReplicaDatasetInReplica", kReplicaDatasetInReplica, u"Replicated Dataset", u"Participates In Replica",
     u"Replica", u"Replica Dataset", true, Core},
    {u"DatasetOfReplicaDataset", kDatasetOfReplicaDataset, u"Replicated Dataset", u"Dataset of Replicated Dataset",
     u"Replica Dataset", u"Dataset", false, Core},
    {u"SyncDatasetInSyncReplica", kSyncDatasetInSyncReplica, u"Sync Dataset", u"Participates In Sync Replica",
     u"Sync Replica", u"Sync Dataset", true, Newer},
    {u"DatasetOfSyncDataset", kDatasetOfSyncDataset, u"Replicated Dataset", u"Dataset Of Sync Dataset", u"Sync Dataset",
     u"Dataset", false, Newer},
    {u"LayerInMap", Guid{"95D915CC-452C-405F-9708-55A2FD3F7EE9"}, u"Includes Layer", u"In Map", u"Map", u"Layer", false,
     Optional},
    {u"MapElementOnPage", Guid{"C342E448-A5F8-400B-B869-3977AAC6030B"}, u"Includes Map Element", u"On Page", u"Page",
     u"Map Element", false, Optional},
    {u"MapOnPage", Guid{"BDB8F45B-80ED-4FBE-865B-87E84E95DEA0"}, u"Includes Map", u"On Page", u"Page", u"Map", false,
     Optional},
    {u"LayerInGlobe", Guid{"834F7296-FEFF-4C67-8B49-C4B22BFBCE61"}, u"Includes Layer", u"In Globe", u"Globe", u"Layer",
     false, Optional},
    {u"FeatureClassInUtilityNetwork", Guid{"95C22AFD-AA36-431D-B195-1779A256C6B2"}, u"Spatially Manages Feature Class",
     u"Participates In Utility Network", u"Utility Network", u"Feature Class", false, Newer},
    {u"TableInUtilityNetwork", Guid{"CCD6E1C9-9238-40D4-843F-C5DAFD3D2BDE"}, u"Manages Table",
     u"Participates In Utility Network", u"Utility Network", u"Table", false, Newer},
    {u"FeatureClassInTraceNetwork", Guid{"94CD4FC6-307E-430B-A883-5FE68CF19AE8"}, u"Spatially Manages Feature Class",
     u"Participates In Trace Network", u"Trace Network", u"Feature Class", false, Newer},
    {u"TableInTraceNetwork", Guid{"FB166A8C-C09C-4121-9FA7-CB73406E2944"}, u"Manages Table",
     u"Participates In Trace Network", u"Trace Network", u"Table", false, Newer},
    {u"FeatureClassInLocationReferencingDataset", Guid{"20D1F656-14BA-44CB-9A60-58D2D44F7A83"},
     u"Spatially Manages Feature Class", u"Participates In Location Referencing Dataset",
     u"Location Referencing Dataset", u"Feature Class", false, Newer},
    {u"TableInLocationReferencingDataset", Guid{"6EEDDDCE-64F9-4549-BAAD-F05A36C205ED"}, u"Manages Table",
     u"Participates In Location Referencing Dataset", u"Location Referencing Dataset", u"Table", false, Newer},
};

// Returns the UUID of the item type with exactly this name, for example kDatasetItemType for
// "Dataset". The name has to be one in kItemTypes, because the row found is read at once. It
// cannot come from a null pointer either, so builtinItemTypes deals with the root before it calls
// this.
Guid itemTypeNamed(std::u16string_view name) {
  // The projection makes a view of each row's name, so that the characters are compared and not
  // the addresses of two literals.
  return std::ranges::find(kItemTypes, name, [](const ItemTypeRow& row) { return std::u16string_view(row.name); })
      ->uuid;
}

// Decides whether a row belongs in the requested list. All takes each row, Core takes the Core and
// the Newer rows, and Newer takes the Newer rows alone. As Core already includes the newer types,
// joining the lists for Core and Newer would give those twice.
bool isWanted(Use use, BuiltinTypes wanted) {
  // Sync Replica, a Newer row, passes the second test for any request. Tin, a Core row, passes the
  // third if Core is wanted and fails all three if Newer is. Category, an Optional row, can pass
  // only the first.
  return wanted == BuiltinTypes::All || use == Newer || (use == Core && wanted == BuiltinTypes::Core);
}

}  // namespace

// Returns the wanted item types in the order of the table. With BuiltinTypes::Newer, Utility
// Network comes with the UUID of its parent, Extension Dataset, which is a Core type and not in
// the list. The catalog that receives such a list must therefore have the core types already.
std::vector<ItemTypeValues> builtinItemTypes(BuiltinTypes wanted) {
  std::vector<ItemTypeValues> types;
  // The root gets the zero UUID as its parent here, since it has no name to look up.
  for (const ItemTypeRow& row : kItemTypes)
    if (isWanted(row.use, wanted))
      types.push_back({.uuid = row.uuid, .parent = row.parent ? itemTypeNamed(row.parent) : Guid(), .name = row.name});
  return types;
}

// Returns the wanted relationship types in the order of the table, with the names of both ends
// replaced by UUIDs: FeatureClassInTopology gets kTopologyItemType as its origin and
// kFeatureClassItemType as its destination. For All and Core, both ends of each type are in the
// list that builtinItemTypes returns for the same request.
std::vector<RelationshipTypeValues> builtinRelationshipTypes(BuiltinTypes wanted) {
  std::vector<RelationshipTypeValues> types;
  // The fields have to be named in the order in which RelationshipTypeValues declares them, as C++
  // requires. The compiler does not notice if the two UUIDs or the two labels get each other's
  // values.
  for (const RelationshipTypeRow& row : kRelationshipTypes)
    if (isWanted(row.use, wanted))
      types.push_back({.uuid = row.uuid,
                       .originType = itemTypeNamed(row.originType),
                       .destinationType = itemTypeNamed(row.destinationType),
                       .name = row.name,
                       .forwardLabel = row.forwardLabel,
                       .backwardLabel = row.backwardLabel,
                       .isContainment = row.isContainment});
  return types;
}

}  // namespace vorn::catalog
