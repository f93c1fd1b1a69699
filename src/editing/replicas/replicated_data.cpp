/*
 * Examines the name mappings of a data transfer: whether coordinates are stored in low precision
 * or would lose precision in an existing target, and which mappings belong to workspace
 * extensions. It also removes feature datasets that would bring no data. The precision checks open
 * the datasets behind the mappings, so they cost more than reading names.
 */
#include "editing/replicas/replicated_data.h"

#include <vorn/collections.h>
#include <vorn/containers.h>
#include <vorn/spatial_reference.h>

#include "core/errors.h"
#include "core/transfer/mapped_datasets.h"
#include "platform/or_throw.h"

namespace vorn::GDBReplicationUtil {
namespace {

// Unknown covers datasets that did not open and those without a spatial reference, such as plain
// tables. It equals neither Low nor High, so such datasets never decide a check.
enum class Precision { Unknown, Low, High };

Precision precisionOf(const Ref<IUnknown>& dataset) {
  const auto shapes = query<IGeoDataset>(dataset);
  const auto reference = shapes ? ask(*shapes, &IGeoDataset::get_SpatialReference) : nullptr;
  const auto precision = query<ISpatialReferencePrecision>(reference);
  if (!precision) return Precision::Unknown;
  return ask(*precision, &ISpatialReferencePrecision::get_IsHighPrecision) ? Precision::High : Precision::Low;
}

// Returns null if the workspace has no feature class or feature dataset with the target name.
Ref<IUnknown> openCounterpart(IWorkspaceOpen& workspace, INameMapping& mapping, vornDatasetType type) {
  const BString name = ask(mapping, &INameMapping::get_TargetName);
  Ref<IFeatureClass> featureClass;
  Ref<IFeatureDataset> featureDataset;
  // Types other than feature dataset are tried as a feature class. A missing target is an ordinary
  // case here, not an error.
  keepingErrorInfo([&] {
    return type == vornDTFeatureDataset ? workspace.OpenFeatureDataset(name, featureDataset.out())
                                        : workspace.OpenFeatureClass(name, featureClass.out());
  });
  return featureClass ? query<IUnknown>(featureClass) : query<IUnknown>(featureDataset);
}

}  // namespace

bool HasLowPrecisionData(IEnumNameMapping& mappings) {
  bool hasLow = false;
  walkMappings(mappings, [&](INameMapping& mapping) {
    // The short circuit avoids opening further datasets once one with low precision is found.
    hasLow = hasLow || precisionOf(MappedDataset(mapping).tryToOpen()) == Precision::Low;
    return !hasLow;
  });
  return hasLow;
}

bool IsHighToLowPrecisionReuse(IEnumNameMapping& mappings, IUnknown* target) {
  const auto workspace = queryOrThrow<IWorkspaceOpen>(target);
  bool loses = false;
  walkMappings(mappings, [&](INameMapping& mapping) {
    const MappedDataset source(mapping);
    // The target is opened just for a source of high precision. High to Low counts as a loss; High
    // to a missing target does not.
    if (!loses && precisionOf(source.tryToOpen()) == Precision::High)
      loses = precisionOf(openCounterpart(*workspace, mapping, source.type)) == Precision::Low;
    return !loses;
  });
  return loses;
}

std::vector<Ref<INameMapping>> GetSignPostStreetAndTurnClasses(
    IEnumNameMapping& mappings, const std::vector<Ref<IWorkspaceExtension>>& extensions) {
  std::vector<Ref<INameMapping>> found;
  for (const auto& extension : extensions)
    for (const vornDatasetType type : {vornDTTable, vornDTFeatureClass}) {
      Ref<IEnumBSTR> names;
      check(extension->GetPrivateDatasetNames(type, names.out()));
      // An extension may give no enumerator at all, hence the test of names before Next.
      for (BString name; names && fetched(names->Next(name.out()));) {
        Ref<INameMapping> mapping;
        check(mappings.FindByNameAndType(name, type, mapping.out()));
        // Private datasets that are not part of this transfer have no mapping and are skipped.
        if (mapping) found.push_back(std::move(mapping));
      }
    }
  return found;
}

void ExcludeEmptyFeatureDatasets(IEnumNameMapping& mappings) {
  const auto edit = queryOrThrow<INameMappingEdit>(&mappings);
  std::vector<Ref<INameMapping>> empty;
  walkMappings(mappings, [&](INameMapping& mapping) {
    const auto members = ask(mapping, &INameMapping::get_Members);
    if (!members) return false;
    bool hasData = false;
    walkMappings(*members, [&](INameMapping& member) {
      const vornDatasetType type = MappedDataset(member).type;
      // Topologies and geometric networks do not count as data. A feature dataset with just a
      // topology is removed; with a feature class as well, it stays.
      hasData |= type != vornDTTopology && type != vornDTGeometricNetwork;
      return false;
    });
    if (!hasData) empty.emplace_back(&mapping);
    return false;
  });
  // Removal waits until the walk is over, so the mappings do not change while they are being
  // enumerated.
  for (const auto& mapping : empty) check(edit->Remove(mapping.get()));
}

bool RequiresHighIsolationEditSession(IUnknown* dataset) { return groupOf(dataset) != nullptr; }
// The exact opposite of the check above, so a dataset for which groupOf finds something cannot
// bypass the session.
bool CanByPassEditSession(IUnknown* dataset) { return !RequiresHighIsolationEditSession(dataset); }

}  // namespace vorn::GDBReplicationUtil
