/*
 * Translates between dataset types and catalog item types, and answers questions about domains in
 * a workspace or a data element. One constant table serves the lookups in both directions, and
 * DatasetItemType combines them with a walk up the catalog's type hierarchy. No state is kept
 * between calls. The noexcept functions report failure through their result, while
 * subtypeDomainsIn, TypeWithAncestors and DatasetItemType throw, so their callers need a guard
 * around them.
 */
#include "core/catalog/catalog.h"

#include <algorithm>

#include <vorn/back_end.h>
#include <vorn/catalog_types.h>
#include <vorn/errors.h>

#include "core/elements/value_object.h"
#include "core/errors.h"
#include "framework/collections/elements.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Searches take the first row that matches, so a dataset or item type must not appear twice. A row
// added here is at once known to all three lookups and is also a type at which DatasetItemType
// stops.
constexpr struct {
  vornDatasetType dataset;
  Guid item;
  std::u16string_view name;
} kItemTypesOfDatasets[] = {
    {vornDTContainer, kWorkspaceItemType, u"Workspace"},
    {vornDTFeatureDataset, kFeatureDatasetItemType, u"Feature Dataset"},
    {vornDTFeatureClass, kFeatureClassItemType, u"Feature Class"},
    {vornDTGeometricNetwork, kGeometricNetworkItemType, u"Geometric Network"},
    {vornDTTopology, kTopologyItemType, u"Topology"},
    {vornDTTable, kTableItemType, u"Table"},
    {vornDTRelationshipClass, kRelationshipClassItemType, u"Relationship Class"},
    {vornDTRasterDataset, kRasterDatasetItemType, u"Raster Dataset"},
    {vornDTTin, kTinItemType, u"Tin"},
    {vornDTRasterCatalog, kRasterCatalogItemType, u"Raster Catalog"},
    {vornDTToolbox, kToolboxItemType, u"Toolbox"},
    {vornDTNetworkDataset, kNetworkDatasetItemType, u"Network Dataset"},
    {vornDTTerrain, kTerrainItemType, u"Terrain"},
    {vornDTRepresentationClass, kRepresentationClassItemType, u"Representation Class"},
    {vornDTParcelFabric, kParcelFabricItemType, u"Parcel Fabric"},
    {vornDTCatalogDataset, kCatalogDatasetItemType, u"Catalog Dataset"},
    {vornDTUtilityNetwork, kUtilityNetworkItemType, u"Utility Network"},
    {vornDTTraceNetwork, kTraceNetworkItemType, u"Trace Network"},
};

}  // namespace

// A workspace without the interface, a failed call and a plain no all give false, so the caller
// can't tell them apart.
bool GdbCatalogUtil::IsCatalogSchema(IWorkspace* workspace) noexcept {
  const auto schema = query<IWorkspaceCatalogSchema>(workspace);
  VARIANT_BOOL uses = VARIANT_FALSE;
  return schema && succeeded(schema->get_UsesCatalog(&uses)) && uses;
}

// If the workspace lacks the interface, id is left as it was and the refusal carries the domain's
// name.
HRESULT GdbCatalogUtil::GetDomainID(IWorkspace* workspace, BSTR domain, Guid& id) noexcept {
  const auto items = query<IWorkspaceDomainItems>(workspace);
  return items ? items->GetItemID(domain, &id) : refuse<IWorkspace>(error::NeedsNewerRelease, view(domain));
}

// Fields without a domain are left out, so an entry's domain is not empty. If subtype 1 gives a
// domain to one of its two fields, the result has one entry for it; the same domain under subtype
// 2 adds another.
std::vector<GdbCatalogUtil::SubtypeDomain> GdbCatalogUtil::subtypeDomainsIn(IDataElementSubtypes& element) {
  std::vector<SubtypeDomain> assigned;
  const auto subtypes = ask(element, &IDataElementSubtypes::get_Subtypes);
  for (const auto& subtype : elementsAs<ISubtypeDescription>(subtypes.get())) {
    const int32_t code = ask(*subtype, &ISubtypeDescription::get_SubtypeCode);
    const auto infos = ask(*queryOrThrow<ISubtypeFieldInfos>(subtype), &ISubtypeFieldInfos::get_FieldInfos);
    for (const auto& info : elementsAs<ISubtypeFieldInfo>(infos.get()))
      if (BString domain = ask(*info, &ISubtypeFieldInfo::get_DomainName); !domain.empty())
        assigned.push_back({code, ask(*info, &ISubtypeFieldInfo::get_FieldName), std::move(domain)});
  }
  return assigned;
}

HRESULT GdbCatalogUtil::DataElementUsesDomain(IDataElementSubtypes& element, std::u16string_view domain,
                                              bool& uses) noexcept {
  // Set before anything can fail, so a failure also leaves false; only the HRESULT tells it from a
  // real no.
  uses = false;
  return guard([&] {
    // Case is ignored: "Roads" matches "ROADS". The whole list is built before the comparison
    // begins.
    uses = std::ranges::any_of(subtypeDomainsIn(element), [&](const SubtypeDomain& assigned) {
      return FoldCaseEqual()(assigned.domain.view(), domain);
    });
  });
}

Guid GdbCatalogUtil::CatalogTypeGUID(vornDatasetType type) noexcept {
  for (const auto& each : kItemTypesOfDatasets)
    if (each.dataset == type) return each.item;
  // The null Guid stands for a dataset type without a row, so test for it before using the result
  // as an item type.
  return {};
}

// The view points into a string literal and stays valid for the whole run; it is empty for a type
// without a row.
std::u16string_view GdbCatalogUtil::CatalogTypeName(vornDatasetType type) noexcept {
  for (const auto& each : kItemTypesOfDatasets)
    if (each.dataset == type) return each.name;
  return {};
}

std::optional<vornDatasetType> GdbCatalogUtil::DatasetTypeFromCatalogType(const Guid& itemType) noexcept {
  for (const auto& each : kItemTypesOfDatasets)
    if (each.item == itemType) return each.dataset;
  return std::nullopt;
}

// Lists the type itself first, then its parents upwards: C below B below A gives C, B, A. The
// count in the loop condition ends a circle, so A and B above each other give A, B. A null Guid
// gives an empty list.
std::vector<Guid> GdbCatalogUtil::TypeWithAncestors(ICatalogSearch& catalog, const Guid& itemType) {
  std::vector<Guid> types;
  // Damaged types may be above each other.
  for (Guid type = itemType; type != Guid{} && !std::ranges::count(types, type);) {
    // Added before the lookup, so a type that the catalog doesn't know is still listed, as the
    // last one.
    types.push_back(type);
    Ref<ICatalogItemType> found;
    // Not finding the type is no failure here: found stays null and the next line ends the walk.
    checkExcept<error::ItemNotFound>(catalog.GetItemType(type, found.out()));
    type = found ? ask(*found, &ICatalogItemType::get_ParentTypeID) : Guid{};
  }
  return types;
}

// Finds the nearest type that has a row in the table, since the ancestors come in upward order.
Guid GdbCatalogUtil::DatasetItemType(ICatalogSearch& catalog, const Guid& itemType) {
  // Answers known types without asking the catalog.
  if (DatasetTypeFromCatalogType(itemType)) return itemType;
  for (const Guid& type : TypeWithAncestors(catalog, itemType))
    if (DatasetTypeFromCatalogType(type)) return type;
  // With no known ancestor the type comes back unchanged, so the result need not have a row in the
  // table.
  return itemType;
}

HRESULT GdbCatalogUtil::GetGPDomainFromDomain(IDomain* domain, IDataElement** element) noexcept {
  if (!domain) return E_POINTER;
  return produce<IWorkspaceDomains>(element, [&] {
    const auto described = createOrThrow<IDataElement>(CLSID_DomainDataElement);
    check(described->put_Name(ask(*domain, &IDomain::get_Name)));
    check(described->put_FullPropsRetrieved(VARIANT_TRUE));
    check(queryOrThrow<IElementID>(described)->put_ID(ask(*domain, &IDomain::get_DomainID)));
    // The element gets a deep copy, so later changes to the caller's domain don't reach it.
    check(queryOrThrow<IDomainElement>(described)->putref_Domain(query<IDomain>(deepCopy(domain)).get()));
    return described;
  });
}

}  // namespace vorn
