#include "catalog/tables/builtin_types.h"

#include <algorithm>

namespace vorn::catalog {
namespace {

enum Use : uint8_t {
  Optional,  // only in a catalog with all types
  Core,
  Newer,  // like Core, but catalogs of earlier releases lack it
};

struct ItemTypeRow {
  const char16_t* name;
  Guid uuid;
  const char16_t* parent;  // a name in this table
  Use use = Optional;
};
constexpr ItemTypeRow kItemTypes[] = {
    {u"Item", Guid{"8405ADD5-8DF8-4227-8FAC-3FCADE073386"}, nullptr, Core},
    {u"Folder", Guid{"F3783E6F-65CA-4514-8315-CE3985DAD3B1"}, u"Item", Core},
    {u"Category", Guid{"566A2AFB-BC91-4F15-BAE9-F4E13C41FB53"}, u"Item"},
    {u"Resource", Guid{"FFD09C28-FE70-4E25-907C-AF8E8A5EC5F3"}, u"Item", Core},
    {u"Set", Guid{"8FFAB18E-7B0B-4E16-9637-CFD9D2FB625C"}, u"Item"},
    {u"TypeCategory", Guid{"819E4D8A-7258-4C7D-96E0-ED2A3CC2F07B"}, u"Item"},
    {u"User", Guid{"C9C3650B-E46E-4581-8FCC-594C661AB367"}, u"Item"},
    {u"Service", Guid{"6EC85FC1-B582-443B-99D5-6DC2AE8B6033"}, u"Resource"},
    {u"Media", Guid{"B95BB7B3-792E-4F1F-A6C9-6A56BEAAD834"}, u"Resource"},
    {u"Document", Guid{"56D12235-D23C-4E34-AD82-439A7EA4D648"}, u"Resource"},
    {u"Mapping Component", Guid{"70044605-43C1-433C-9FC3-D0731FD67F17"}, u"Resource"},
    {u"Dataset", Guid{"28DA9E89-FF80-4D6D-8926-4EE2B161677D"}, u"Resource", Core},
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
    {u"Tin", Guid{"FBDD7DD6-4A25-40B7-9A1A-ECC3D1172447"}, u"Dataset", Core},
    {u"AbstractTable", Guid{"D4912162-3413-476E-9DA4-2AEFBBC16939"}, u"Dataset", Core},
    {u"Relationship Class", Guid{"B606A7E1-FA5B-439C-849C-6E9C2481537B"}, u"Dataset", Core},
    {u"Feature Dataset", Guid{"74737149-DCB5-4257-8904-B9724E32A530"}, u"Dataset", Core},
    {u"Geometric Network", Guid{"73718A66-AFB9-4B88-A551-CFFA0AE12620"}, u"Dataset", Core},
    {u"Topology", Guid{"767152D3-ED66-4325-8774-420D46674E07"}, u"Dataset", Core},
    {u"Survey Dataset", Guid{"E6302665-416B-44FA-BE33-4E15916BA101"}, u"Dataset", Core},
    {u"Diagram Dataset", Guid{"2D0BFE5D-66C0-4536-8534-B9C50771AAE4"}, u"Dataset", Core},
    {u"Network Diagram", Guid{"4945A015-D612-448D-AE82-24CEB89508AE"}, u"Dataset", Core},
    {u"Toolbox", Guid{"DB1B697A-3BB6-426A-98A2-6EE7A4C6AED3"}, u"Dataset", Core},
    {u"Workspace", Guid{"C673FE0F-7280-404F-8532-20755DD8FC06"}, u"Dataset", Core},
    {u"Workspace Extension", Guid{"DC9EF677-1AA3-45A7-8ACD-303A5202D0DC"}, u"Dataset", Core},
    {u"Extension Dataset", Guid{"77292603-930F-475D-AE4F-B8970F42F394"}, u"Dataset", Core},
    {u"Domain", Guid{"8637F1ED-8C04-4866-A44A-1CB8288B3C63"}, u"Dataset", Core},
    {u"Replica", Guid{"4ED4A58E-621F-4043-95ED-850FBA45FCBC"}, u"Dataset", Core},
    {u"Replica Dataset", Guid{"D98421EB-D582-4713-9484-43304D0810F6"}, u"Dataset", Core},
    {u"Historical Marker", Guid{"DC64B6E4-DC0F-43BD-B4F5-F22385DCF055"}, u"Dataset", Core},
    {u"Sync Replica", Guid{"5B966567-FB87-4DDE-938B-B4B37423539D"}, u"Dataset", Newer},
    {u"Sync Dataset", Guid{"D86502F9-9758-45C6-9D23-6DD1A0107B47"}, u"Dataset", Newer},
    {u"Table", Guid{"CD06BC3B-789D-4C51-AAFA-A467912B8965"}, u"AbstractTable", Core},
    {u"Feature Class", Guid{"70737809-852C-4A03-9E22-2CECEA5B9BFA"}, u"AbstractTable", Core},
    {u"Raster Dataset", Guid{"5ED667A3-9CA9-44A2-8029-D95BF23704B9"}, u"AbstractTable", Core},
    {u"Raster Catalog", Guid{"35B601F7-45CE-4AFF-ADB7-7702D3839B12"}, u"AbstractTable", Core},
    {u"Network Dataset", Guid{"7771FC7D-A38B-4FD3-8225-639D17E9A131"}, u"Extension Dataset", Core},
    {u"Terrain", Guid{"76357537-3364-48AF-A4BE-783C7C28B5CB"}, u"Extension Dataset", Core},
    {u"Parcel Fabric", Guid{"A3803369-5FC2-4963-BAE0-13EFFC09DD73"}, u"Extension Dataset", Core},
    {u"Parcel Dataset", Guid{"EBEEE2C9-FA73-4BED-AC7D-AEE7D68AFC80"}, u"Extension Dataset", Newer},
    {u"Representation Class", Guid{"A300008D-0CEA-4F6A-9DFA-46AF829A3DF2"}, u"Extension Dataset", Core},
    {u"Catalog Dataset", Guid{"787BEA35-4A86-494F-BB48-500B96145B58"}, u"Extension Dataset", Core},
    {u"Mosaic Dataset", Guid{"F8413DCB-2248-4935-BFE9-315F397E5110"}, u"Extension Dataset", Core},
    {u"Utility Network", Guid{"37672BD2-B9F3-48C1-89B5-8C43BBBB6D57"}, u"Extension Dataset", Newer},
    {u"Trace Network", Guid{"60EA40CF-2667-45E2-BDFF-7F6892538FE8"}, u"Extension Dataset", Newer},
    {u"Location Referencing Dataset", Guid{"CC53CC54-4CCA-43B7-9A9B-64DC59C999BD"}, u"Extension Dataset", Newer},
    {u"Range Domain", Guid{"C29DA988-8C3E-45F7-8B5C-18E51EE7BEB4"}, u"Domain", Core},
    {u"Coded Value Domain", Guid{"8C368B12-A12E-4C7E-9638-C9C64E69E98F"}, u"Domain", Core},
};

struct RelationshipTypeRow {
  const char16_t* name;
  Guid uuid;
  const char16_t *forwardLabel, *backwardLabel;
  const char16_t *originType, *destinationType;  // names in kItemTypes
  bool isContainment;
  Use use;
};
constexpr RelationshipTypeRow kRelationshipTypes[] = {
    {u"FolderInFolder", Guid{"0D10B3A7-2F64-45E6-B7AC-2FC27BF2133C"}, u"Parent Folder Of", u"Child Folder Of",
     u"Folder", u"Folder", true, Core},
    {u"ItemInFolder", Guid{"5DD0C1AF-CB3D-4FEA-8C51-CB3BA8D77CDB"}, u"Contains Item", u"Contained In Folder", u"Folder",
     u"Item", true, Core},
    {u"CategoryInCategory", Guid{"FC9C49D0-F77D-46B2-A69D-18E013CABFC6"}, u"Super Category Of", u"Sub Category Of",
     u"Category", u"Category", true, Optional},
    {u"DatasetInFeatureDataset", Guid{"A1633A59-46BA-4448-8706-D8ABE2B2B02E"}, u"Contains Dataset",
     u"Contained In FeatureDataset", u"Feature Dataset", u"Dataset", true, Core},
    {u"ItemInCategory", Guid{"6684460F-B190-476E-9652-8BBF64423432"}, u"Categorizes", u"Categorized In", u"Category",
     u"Item", false, Optional},
    {u"ItemInSet", Guid{"6A439042-2A8A-4819-9C5E-560ED437017B"}, u"Includes Item", u"Included In Set", u"Set", u"Item",
     false, Optional},
    {u"DatasetInFolder", Guid{"DC78F1AB-34E4-43AC-BA47-1C4EABD0E7C7"}, u"Contains Dataset", u"Contained in Dataset",
     u"Folder", u"Dataset", true, Core},
    {u"DomainInDataset", Guid{"17E08ADB-2B31-4DCD-8FDD-DF529E88F843"}, u"Contains Domain", u"Contained in Dataset",
     u"Dataset", u"Domain", false, Core},
    {u"DatasetsRelatedThrough", Guid{"725BADAB-3452-491B-A795-55F32D67229C"}, u"Origin Of", u"Destination Of",
     u"Dataset", u"Dataset", false, Core},
    {u"FeatureClassInTopology", Guid{"D088B110-190B-4229-BDF7-89FDDD14D1EA"}, u"Spatially Manages Feature Class",
     u"Participates In Topology", u"Topology", u"Feature Class", false, Core},
    {u"FeatureClassInGeometricNetwork", Guid{"DC739A70-9B71-41E8-868C-008CF46F16D7"},
     u"Spatially Manages Feature Class", u"Participates In Geometric Network", u"Geometric Network", u"Feature Class",
     false, Core},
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
    {u"ReplicaDatasetInReplica", Guid{"8DB31AF1-DF7C-4632-AA10-3CC44B0C6914"}, u"Replicated Dataset",
     u"Participates In Replica", u"Replica", u"Replica Dataset", true, Core},
    {u"DatasetOfReplicaDataset", Guid{"D022DE33-45BD-424C-88BF-5B1B6B957BD3"}, u"Replicated Dataset",
     u"Dataset of Replicated Dataset", u"Replica Dataset", u"Dataset", false, Core},
    {u"SyncDatasetInSyncReplica", Guid{"CC28387C-441F-4D7C-A802-41A160317FE0"}, u"Sync Dataset",
     u"Participates In Sync Replica", u"Sync Replica", u"Sync Dataset", true, Newer},
    {u"DatasetOfSyncDataset", Guid{"79CC71C8-B7D9-4141-9014-B6373E236ABB"}, u"Replicated Dataset",
     u"Dataset Of Sync Dataset", u"Sync Dataset", u"Dataset", false, Newer},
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

Guid itemTypeNamed(std::u16string_view name) {
  return std::ranges::find(kItemTypes, name, [](const ItemTypeRow& row) { return std::u16string_view(row.name); })
      ->uuid;
}

bool isWanted(Use use, BuiltinTypes wanted) {
  return wanted == BuiltinTypes::All || use == Newer || (use == Core && wanted == BuiltinTypes::Core);
}

}  // namespace

std::vector<ItemTypeValues> builtinItemTypes(BuiltinTypes wanted) {
  std::vector<ItemTypeValues> types;
  for (const ItemTypeRow& row : kItemTypes)
    if (isWanted(row.use, wanted))
      types.push_back({.uuid = row.uuid, .parent = row.parent ? itemTypeNamed(row.parent) : Guid(), .name = row.name});
  return types;
}

std::vector<RelationshipTypeValues> builtinRelationshipTypes(BuiltinTypes wanted) {
  std::vector<RelationshipTypeValues> types;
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
