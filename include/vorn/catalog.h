// The catalog: a workspace of the newer kind describes each of its datasets there as an item, and relates the
// items to each other. See IWorkspaceCatalogSchema.
#pragma once

#include <vorn/collection_classes.h>
#include <vorn/unused_slots.h>

namespace vorn {

// The types of items.
inline constexpr Guid kFeatureDatasetItemType{"74737149-DCB5-4257-8904-B9724E32A530"};
inline constexpr Guid kRelationshipClassItemType{"B606A7E1-FA5B-439C-849C-6E9C2481537B"};
inline constexpr Guid kTopologyItemType{"767152D3-ED66-4325-8774-420D46674E07"};
inline constexpr Guid kGeometricNetworkItemType{"73718A66-AFB9-4B88-A551-CFFA0AE12620"};

// The types of relationships. The container is the origin.
inline constexpr Guid kDatasetInFolder{"DC78F1AB-34E4-43AC-BA47-1C4EABD0E7C7"};
inline constexpr Guid kDatasetInFeatureDataset{"A1633A59-46BA-4448-8706-D8ABE2B2B02E"};
// From a class to a domain that it uses.
inline constexpr Guid kDomainInDataset{"17E08ADB-2B31-4DCD-8FDD-DF529E88F843"};

// Which end of a relationship the given item is.
enum vornRelationshipDirection : int32_t { vornFromOrigin = 0, vornFromDestination = 1, vornFromEitherEnd = 2 };

namespace catalog_slots {
struct ItemIdentity : IUnknown {
  virtual HRESULT get_UUID(Guid* uuid) noexcept = 0;
  virtual HRESULT get_ObjectID(int32_t* id) noexcept = 0;
};
struct ItemDefinition : Unused<ItemIdentity, 5, 10> {
  // The definition of the dataset; query it for IDataElement.
  virtual HRESULT get_DataElement(IUnknown** element) noexcept = 0;
};
struct ItemSubtype : Unused<ItemDefinition, 12, 13> {
  // A number taken from the definition. For a topology it is the topology's id.
  virtual HRESULT get_DatasetSubtype1(int32_t* subtype) noexcept = 0;
};
}  // namespace catalog_slots

// One row of the catalog's table of items.
struct ICatalogItem : Unused<catalog_slots::ItemSubtype, 15, 29> {
  static constexpr Guid iid{"27BF2455-F732-435B-9D90-A536B1BA726B"};
  // The qualified name of the dataset, in its original letter case.
  virtual HRESULT get_CasedPhysicalName(BSTR* name) noexcept = 0;
};

// One row of the catalog's table of relationships between items (CLSID_CatalogRelationship).
struct ICatalogRelationship : catalog_slots::ItemIdentity {
  static constexpr Guid iid{"55FE2D4B-8D18-43C9-B8C1-A6AB41313722"};
  virtual HRESULT get_OriginID(Guid* item) noexcept = 0;
  virtual HRESULT put_OriginID(const Guid& item) noexcept = 0;
  virtual HRESULT get_DestID(Guid* item) noexcept = 0;
  virtual HRESULT put_DestID(const Guid& item) noexcept = 0;
  virtual HRESULT get_Type(Guid* type) noexcept = 0;
  virtual HRESULT put_Type(const Guid& type) noexcept = 0;
};

// One page of the result of a search.
struct ICatalogItemsResultPortion : IUnknown {
  static constexpr Guid iid{"58B113D7-A424-4AC4-B70E-C608F30C4453"};
  virtual HRESULT get_CatalogItems(ICatalogItems** items) noexcept = 0;  // null if there are none
};

// `portion` selects a page of the result; null means the whole result.
namespace catalog_slots {
struct SearchByName : Unused<IUnknown, 3, 5> {
  // Names are case-insensitive. Fails with error::ItemNotFound.
  virtual HRESULT GetItemByName(const Guid& type, BSTR name, ICatalogItem** item) noexcept = 0;
};
struct SearchByType : Unused<SearchByName, 7, 8> {
  virtual HRESULT GetItemsOfType(const Guid& type, IUnknown* portion, ICatalogItemsResultPortion** items) noexcept = 0;
};
struct SearchRelated : Unused<SearchByType, 10, 11> {
  virtual HRESULT GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction,
                                        const Guid& relationshipType, const Guid& itemType, IUnknown* portion,
                                        ICatalogItemsResultPortion** items) noexcept = 0;
};
}  // namespace catalog_slots

// Reads the catalog.
struct ICatalogSearch : Unused<catalog_slots::SearchRelated, 13, 24> {
  static constexpr Guid iid{"8F7733A3-89E6-43B9-BD4A-FB65375E4B85"};
  // The item that contains all datasets outside feature datasets.
  virtual HRESULT GetRootFolder(ICatalogItem** folder) noexcept = 0;
  // Fails with error::ItemNotFound.
  virtual HRESULT GetRelationshipByEnds(const Guid& type, const Guid& origin, const Guid& destination,
                                        ICatalogRelationship** relationship) noexcept = 0;
};

// Changes the catalog.
struct ICatalogEdit : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"08638295-2605-4CD4-8DC7-FF95ABEAD6FA"};
  // Fails with error::ItemRelationshipExists if the items already have a relationship of that type.
  virtual HRESULT AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept = 0;
  virtual HRESULT DeleteRelationship(const Guid& uuid) noexcept = 0;
};

struct IWorkspaceCatalog : IUnknown {
  static constexpr Guid iid{"4EF22531-6417-4E59-9664-BF241B4B3CF2"};
  // Returns the workspace's catalog; query it for ICatalogSearch or ICatalogEdit.
  virtual HRESULT GetCatalogDataset(IUnknown** catalog) noexcept = 0;
};

}  // namespace vorn
