/*
 * Maps each schema cache type to its system table and columns, and keeps a workspace's caching on
 * for the life of an object. The table is indexed directly by type, so its entries must keep the
 * order of the enumeration, gaps included.
 */
#include "core/workspace/schema_caching.h"

#include "platform/failure.h"

namespace vorn {
namespace {

// In the order of vornSchemaCacheType.
constexpr CachedTable kCachedTables[kSchemaCacheTypeCount] = {
    {c_tnFeatureDatasets, system_columns::kFeatureDatasets},
    {c_tnObjectClasses, system_columns::kObjectClasses},
    {c_tnFeatureClasses, system_columns::kFeatureClasses},
    {c_tnFieldInfo, system_columns::kFieldInfo},
    {c_tnRelationshipClasses, system_columns::kRelationshipClasses},
    {c_tnValidationRules, system_columns::kValidationRules},
    {c_tnRelationshipRules, system_columns::kRelationshipRules},
    {c_tnTopologies, system_columns::kTopologies},
    {c_tnTopoClasses, system_columns::kTopoClasses},
    {c_tnTopoRules, system_columns::kTopoRules},
    {c_tnDefaultValues, system_columns::kDefaultValues},
    {c_tnGeomNetworks, system_columns::kGeomNetworks},
    {c_tnNetWeightAsocs, system_columns::kNetWeightAsocs},
    {c_tnRasterCatalogs, system_columns::kRasterCatalogs},
    {c_tnAttributeRules, system_columns::kAttributeRules},
    {c_tnEdgeConnRules, system_columns::kEdgeConnRules},
    {c_tnJnConnRules, system_columns::kJnConnRules},
    {c_tnSubtypes, system_columns::kSubtypes},
    {c_tnDomains, system_columns::kDomains},
    {c_tnRangeDomains, system_columns::kRangeDomains},
    {c_tnCodedValueDomains, system_columns::kCodedValueDomains},
    {},
    {c_tnReplicas, {}},
    {c_tnReplicaDatasets, system_columns::kReplicaDatasets},
    {c_tnReplicasEx, {}},
    {c_tnExtensionDatasets, system_columns::kNetDatasets},  // other back ends may use c_tnNetDatasets
    {c_tnNetworks, system_columns::kNetworks},
    {c_tnExtensionDatasets, system_columns::kExtensionDatasets},
};

}  // namespace

// Null results from a type out of range and from an empty entry, such as type 21. Type 22 differs:
// it has a table but an empty column list, so its entry is returned.
const CachedTable* cachedTableOf(int32_t type) noexcept {
  return type >= 0 && type < kSchemaCacheTypeCount && kCachedTables[type].constant ? &kCachedTables[type] : nullptr;
}

HRESULT MerivalUtil::AutoWorkspaceSchemaCache::Activate(std::u16string_view,
                                                        IWorkspaceSchemaCacheImpl* workspace) noexcept {
  if (!workspace) return E_POINTER;
  Ref<IWorkspaceSchemaCacheImpl> started(workspace);
  // The new workspace starts before the old one stops. If the start fails, the function returns
  // here and the earlier span goes on unchanged.
  RETURN_IF_FAILED(started->StartCaching());
  deactivate();
  workspace_ = std::move(started);
  return S_OK;
}

void MerivalUtil::AutoWorkspaceSchemaCache::deactivate() noexcept {
  // The result is dropped because the destructor calls this too and has nobody to report to.
  // Without a workspace this does nothing, so repeated calls do no harm.
  if (workspace_) static_cast<void>(workspace_->StopCaching());
  workspace_ = nullptr;
}

}  // namespace vorn
