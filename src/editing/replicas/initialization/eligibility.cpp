/*
 * Judges an opened dataset against the settings of a description. The feature type is tested
 * first, then either the needs of in-place editing or those of the access mode and extraction
 * kind, and last a list of types that can never be eligible. Types to be skipped without opening
 * are answered separately, so a caller asks for that before it opens anything.
 */
#include "editing/replicas/initialization/eligibility.h"

#include <optional>

#include <vorn/attachment_tables.h>
#include <vorn/relationship_internals.h>
#include <vorn/replica_descriptions.h>
#include <vorn/table_capabilities.h>
#include <vorn/versions.h>

namespace vorn {
namespace {

constexpr int32_t kAnnotation = 11, kDimension = 13;  // feature types

// Marks the name of a dataset that takes part without further conditions.
struct IUncheckedDatasetName : IUnknown {
  static constexpr Guid iid{"D1909A6F-8EDA-4F3D-B9D2-310FD621386A"};
};
// Tells whether a dataset can be edited, more precisely than IDatasetEditInfo.
struct IDatasetEditability : IUnknown {
  static constexpr Guid iid{"7D269DC6-2E5A-4F67-86A2-0A3852F0A917"};
  virtual HRESULT get_IsEditable(VARIANT_BOOL* is) noexcept = 0;
};

// Returns nothing if the object does not implement the interface, or cannot tell. It then meets the condition.
template <class I, class Object>
std::optional<bool> flagOf(const Object& object, HRESULT (I::*getter)(VARIANT_BOOL*) noexcept) {
  const auto flags = query<I>(object);
  VARIANT_BOOL value = VARIANT_FALSE;
  // An empty result equals neither true nor false, so callers compare with false to react to a
  // definite no only.
  if (!flags || !hasValue((*flags.*getter)(&value))) return std::nullopt;
  return value != VARIANT_FALSE;
}

// If the dataset has the more precise interface, its answer decides alone, and IDatasetEditInfo is
// not asked even if that answer is missing. Without a definite no, the dataset counts as editable.
bool isEditable(IUnknown* dataset) {
  if (query<IDatasetEditability>(dataset)) return flagOf(dataset, &IDatasetEditability::get_IsEditable) != false;
  return flagOf(dataset, &IDatasetEditInfo::get_CanEdit) != false;
}

bool isOneOf(vornDatasetType type, std::initializer_list<vornDatasetType> types) {
  return std::ranges::find(types, type) != types.end();
}

}  // namespace

bool EligibilityRules::ignores(vornDatasetType type) const noexcept {
  return isEditedInPlace && isOneOf(type, {vornDTUtilityNetwork, vornDTTraceNetwork});
}

Eligibility EligibilityRules::evaluate(const MappedDataset& source, IUnknown* dataset) const {
  if (!admitsFeatureType(dataset)) return Eligibility::Excluded;
  bool isAdmitted = true;
  if (isEditedInPlace) {
    const auto registration = query<IDatasetRegistration>(dataset);
    Ref<IUnknown> description;
    // A dataset without a registration description is ignored, not excluded, so its mapping
    // survives.
    if (!registration || !hasValue(registration->get_Description(description.out()))) return Eligibility::Ignored;
    isAdmitted = isEditable(dataset) || GDBReplicationUtil::CanByPassEditSession(dataset);
  } else if (!kind.isCopy() && !query<IReplicableDatasetName>(source.name) &&
             !query<IUncheckedDatasetName>(source.name)) {
    // Reached only for kinds that are no copies and for names without one of the two marker
    // interfaces. All others stay admitted.
    isAdmitted = admits(dataset);
  }
  // These types are excluded even if admitted: a terrain in a copy of kind 1 skips the checks
  // above and still ends as Excluded.
  return isAdmitted && !isOneOf(source.type, {vornDTNetworkDataset, vornDTTerrain, vornDTUtilityNetwork})
             ? Eligibility::Eligible
             : Eligibility::Excluded;
}

bool EligibilityRules::admitsFeatureType(IUnknown* dataset) const {
  // Outside the restricted model the type stays 0, which passes both tests below. Within it, type
  // 11 needs flag 1 and type 13 needs flag 2.
  const auto features = modelType == vornReplicaModelRestricted ? query<IFeatureClass>(dataset) : nullptr;
  const int32_t type = features ? ask(*features, &IFeatureClass::get_FeatureType) : 0;
  if (type == kAnnotation) return syncDataOptions.IsFlagSet(1);
  return type != kDimension || syncDataOptions.IsFlagSet(2);
}

bool EligibilityRules::admits(IUnknown* dataset) const {
  // Access mode 2 needs no versioned data, nor does a check-out of a dataset that requires a high
  // isolation edit session.
  const bool needsVersions =
      accessMode != 2 && !(kind.isCheckOut() && GDBReplicationUtil::RequiresHighIsolationEditSession(dataset));
  const auto versions = needsVersions ? query<IVersionedObject>(dataset) : nullptr;
  if (flagOf(versions, &IVersionedObject::get_IsRegisteredAsVersioned) == false) return false;
  if (accessMode != 1 && !isEditable(dataset)) return false;
  // Access mode 1 replaces the test for editing with one for archiving, and only if the
  // description asks for it.
  if (accessMode == 1 && needsArchiving && flagOf(dataset, &IArchivableObject::get_IsArchiving) == false) return false;
  if (!kind.needsGlobalIds()) return true;

  VARIANT_BOOL isRegistered = VARIANT_FALSE, movesEditsToBase = VARIANT_FALSE;
  // Tested only for kinds that need global IDs, and only if versions were needed above. In access
  // mode 2 this is skipped and just the global ID counts.
  if (versions && hasValue(versions->GetRegistration(&isRegistered, &movesEditsToBase)) && movesEditsToBase)
    return false;
  return flagOf(dataset, &IGlobalIDClass::get_HasGlobalID) != false;
}

}  // namespace vorn
