// The built-in types of catalog items and relationships that the library itself uses. Every catalog holds them;
// ICatalogSearch::GetItemTypeTree and GetAllRelationshipTypes list the rest.
#pragma once

#include <vorn/guid.h>

namespace vorn {

// --- Item types ------------------------------------------------------------------------------------
// The second column is the type's parent. An item of a type is also one of the parent's type.

inline constexpr Guid kItemItemType{"8405ADD5-8DF8-4227-8FAC-3FCADE073386"};                 // the root
inline constexpr Guid kFolderItemType{"F3783E6F-65CA-4514-8315-CE3985DAD3B1"};               // Item
inline constexpr Guid kCategoryItemType{"566A2AFB-BC91-4F15-BAE9-F4E13C41FB53"};             // Item
inline constexpr Guid kDatasetItemType{"28DA9E89-FF80-4D6D-8926-4EE2B161677D"};              // Resource
inline constexpr Guid kTinItemType{"FBDD7DD6-4A25-40B7-9A1A-ECC3D1172447"};                  // Dataset
inline constexpr Guid kAbstractTableItemType{"D4912162-3413-476E-9DA4-2AEFBBC16939"};        // Dataset
inline constexpr Guid kRelationshipClassItemType{"B606A7E1-FA5B-439C-849C-6E9C2481537B"};    // Dataset
inline constexpr Guid kFeatureDatasetItemType{"74737149-DCB5-4257-8904-B9724E32A530"};       // Dataset
inline constexpr Guid kGeometricNetworkItemType{"73718A66-AFB9-4B88-A551-CFFA0AE12620"};     // Dataset
inline constexpr Guid kTopologyItemType{"767152D3-ED66-4325-8774-420D46674E07"};             // Dataset
inline constexpr Guid kToolboxItemType{"DB1B697A-3BB6-426A-98A2-6EE7A4C6AED3"};              // Dataset
inline constexpr Guid kWorkspaceItemType{"C673FE0F-7280-404F-8532-20755DD8FC06"};            // Dataset
inline constexpr Guid kWorkspaceExtensionItemType{"DC9EF677-1AA3-45A7-8ACD-303A5202D0DC"};   // Dataset
inline constexpr Guid kExtensionDatasetItemType{"77292603-930F-475D-AE4F-B8970F42F394"};     // Dataset
inline constexpr Guid kDomainItemType{"8637F1ED-8C04-4866-A44A-1CB8288B3C63"};               // Dataset
inline constexpr Guid kReplicaItemType{"4ED4A58E-621F-4043-95ED-850FBA45FCBC"};              // Dataset
inline constexpr Guid kReplicaDatasetItemType{"D98421EB-D582-4713-9484-43304D0810F6"};       // Dataset
inline constexpr Guid kHistoricalMarkerItemType{"DC64B6E4-DC0F-43BD-B4F5-F22385DCF055"};     // Dataset
inline constexpr Guid kSyncReplicaItemType{"5B966567-FB87-4DDE-938B-B4B37423539D"};          // Dataset
inline constexpr Guid kSyncDatasetItemType{"D86502F9-9758-45C6-9D23-6DD1A0107B47"};          // Dataset
inline constexpr Guid kTableItemType{"CD06BC3B-789D-4C51-AAFA-A467912B8965"};                // AbstractTable
inline constexpr Guid kFeatureClassItemType{"70737809-852C-4A03-9E22-2CECEA5B9BFA"};         // AbstractTable
inline constexpr Guid kRasterDatasetItemType{"5ED667A3-9CA9-44A2-8029-D95BF23704B9"};        // AbstractTable
inline constexpr Guid kRasterCatalogItemType{"35B601F7-45CE-4AFF-ADB7-7702D3839B12"};        // AbstractTable
inline constexpr Guid kNetworkDatasetItemType{"7771FC7D-A38B-4FD3-8225-639D17E9A131"};       // Extension Dataset
inline constexpr Guid kTerrainItemType{"76357537-3364-48AF-A4BE-783C7C28B5CB"};              // Extension Dataset
inline constexpr Guid kParcelFabricItemType{"A3803369-5FC2-4963-BAE0-13EFFC09DD73"};         // Extension Dataset
inline constexpr Guid kRepresentationClassItemType{"A300008D-0CEA-4F6A-9DFA-46AF829A3DF2"};  // Extension Dataset
inline constexpr Guid kCatalogDatasetItemType{"787BEA35-4A86-494F-BB48-500B96145B58"};       // Extension Dataset
inline constexpr Guid kUtilityNetworkItemType{"37672BD2-B9F3-48C1-89B5-8C43BBBB6D57"};       // Extension Dataset
inline constexpr Guid kTraceNetworkItemType{"60EA40CF-2667-45E2-BDFF-7F6892538FE8"};         // Extension Dataset
inline constexpr Guid kRangeDomainItemType{"C29DA988-8C3E-45F7-8B5C-18E51EE7BEB4"};          // Domain
inline constexpr Guid kCodedValueDomainItemType{"8C368B12-A12E-4C7E-9638-C9C64E69E98F"};     // Domain

// --- Relationship types ----------------------------------------------------------------------------
// The first type in a comment is the origin, the second one the destination.

// Containment: the origin is the container, and deleting it also deletes the destination.
inline constexpr Guid kFolderInFolder{"0D10B3A7-2F64-45E6-B7AC-2FC27BF2133C"};            // Folder, Folder
inline constexpr Guid kItemInFolder{"5DD0C1AF-CB3D-4FEA-8C51-CB3BA8D77CDB"};              // Folder, Item
inline constexpr Guid kDatasetInFeatureDataset{"A1633A59-46BA-4448-8706-D8ABE2B2B02E"};   // Feature Dataset, Dataset
inline constexpr Guid kDatasetInFolder{"DC78F1AB-34E4-43AC-BA47-1C4EABD0E7C7"};           // Folder, Dataset
inline constexpr Guid kReplicaDatasetInReplica{"8DB31AF1-DF7C-4632-AA10-3CC44B0C6914"};   // Replica, Replica Dataset
inline constexpr Guid kSyncDatasetInSyncReplica{"CC28387C-441F-4D7C-A802-41A160317FE0"};  // Sync Replica, Sync Dataset
// Others.
inline constexpr Guid kDomainInDataset{"17E08ADB-2B31-4DCD-8FDD-DF529E88F843"};         // Dataset, Domain
inline constexpr Guid kDatasetsRelatedThrough{"725BADAB-3452-491B-A795-55F32D67229C"};  // a class, Relationship Class
inline constexpr Guid kFeatureClassInTopology{"D088B110-190B-4229-BDF7-89FDDD14D1EA"};  // Topology, Feature Class
inline constexpr Guid kFeatureClassInNetwork{
    "DC739A70-9B71-41E8-868C-008CF46F16D7"};  // Geometric Network, Feature Class
inline constexpr Guid kDatasetOfReplicaDataset{"D022DE33-45BD-424C-88BF-5B1B6B957BD3"};  // Replica Dataset, Dataset
inline constexpr Guid kDatasetOfSyncDataset{"79CC71C8-B7D9-4141-9014-B6373E236ABB"};     // Sync Dataset, Dataset

}  // namespace vorn
