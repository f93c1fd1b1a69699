// Fills a replica description with the datasets that a list of names stands for.
#include <vorn/schema_caches.h>
#include <vorn/versions.h>
#include <vorn/workspace_connections.h>
#include <vorn/workspace_extensions.h>

#include "core/transfer/source_names.h"
#include "core/workspace/schema_caching.h"
#include "core/workspace/workspaces.h"
#include "editing/replicas/initialization/extraction_kind.h"
#include "editing/replicas/replica_description.h"
#include "editing/replicas/replicated_data.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Returns the name of the version through which the workspace opens, or the given name if there are no versions.
Ref<IName> nameOfVersion(const Ref<IName>& workspaceName) {
  const auto version = query<IWorkspaceVersion>(query<IWorkspace>(ask(*workspaceName, &IName::Open)));
  return version ? ask(*queryOrThrow<IDataset>(version), &IDataset::get_FullName) : workspaceName;
}

void requireHighPrecision(IEnumNameMapping& mappings) {
  if (GDBReplicationUtil::HasLowPrecisionData(mappings)) throw Failure(error::LowPrecisionReplica);
}

// Returns null unless this is the name of a feature class whose feature dataset is mapped.
Ref<INameMappingEdit> membersOfItsFeatureDataset(IEnumNameMapping& mappings, IName& name) {
  const auto featureClass = query<IFeatureClassName>(&name);
  // Anything but a feature class in a feature dataset leaves the container null, and then no
  // mapping is looked up.
  const auto container = featureClass ? ask(*featureClass, &IFeatureClassName::get_FeatureDatasetName) : nullptr;
  Ref<INameMapping> mapping;
  if (container)
    check(mappings.FindByNameAndType(ask(*container, &IDatasetName::get_Name), vornDTFeatureDataset, mapping.out()));
  return mapping ? query<INameMappingEdit>(ask(*mapping, &INameMapping::get_Members)) : nullptr;
}

// Lets the extensions of the source workspace map what they need.
void addMappingsOfExtensions(IUnknown* workspace, IEnumNameMapping& mappings, VARIANT_BOOL copyOption) {
  // Opened for the first extension that transfers datasets and then shared by the others. Without
  // such an extension no scratch workspace is requested.
  Ref<IWorkspace> scratch;
  for (const auto& extension : GDBReplicationUtil::GetWorkspaceExtensions(workspace)) {
    // The option is set before the same extension adds its mappings, so that it can take effect on
    // them.
    if (const auto options = query<IWorkspaceExtensionTransferOptions>(extension))
      check(options->put_CopyOption1(copyOption));
    const auto transfer = query<IWorkspaceDatasetExtensionTransfer>(extension);
    if (!transfer) continue;
    if (!scratch)
      scratch = ask(*createOrThrow<IScratchWorkspaceSource>(CLSID_ScratchWorkspaceSource),
                    &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
    check(transfer->AddNameMappings(&mappings, scratch.get()));
  }
}

}  // namespace

// Drops the results of an earlier initialization. The callers run this before they check their
// arguments, so a call that is refused also leaves the description without datasets and mappings.
void ReplicaDescription::startInitialization(IEnumName* names, int32_t extractionKind) noexcept {
  clearDatasets();
  nameMappings_ = nullptr;
  excludesNetworkClasses_ = false;
  sourceNames_ = names;
  extractionKind_ = extractionKind;
}

// Lets the data transfer object generate the mappings between source and target, checks their
// precision for some kinds, and leaves it to applyNameMappings to fill the description.
HRESULT ReplicaDescription::InitEx(IEnumName* names, IName* targetWorkspaceName, VARIANT_BOOL reuseSchema,
                                   int32_t extractionKind, VARIANT_BOOL transferFlag) noexcept {
  startInitialization(names, extractionKind);
  targetWorkspaceName_ = targetWorkspaceName;
  reuseSchema_ = reuseSchema;
  if (!names) return E_POINTER;
  if (!targetWorkspaceName) return E_FAIL;
  return attempt<IReplicaDescription>([&] {
    // For kind 3 the name is replaced before the target is opened and the mappings are generated,
    // so both use the version.
    if (extractionKind_ == 3) targetWorkspaceName_ = nameOfVersion(targetWorkspaceName_);
    const auto source = openSourceWorkspace(*sourceNames_);
    if (!source) throw Failure(error::EmptyReplica);
    const auto target = ask(*targetWorkspaceName_, &IName::Open);
    // Declared at this level so that both stay in scope until applyNameMappings has returned, not
    // just while the mappings are generated.
    MerivalUtil::AutoWorkspaceSchemaCache fromCache, toCache;
    const auto activate = [&](auto& cache, const Ref<IUnknown>& workspace, std::u16string_view label) {
      const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
      // A workspace without this interface is used without a cache, as are both workspaces if
      // caching is turned off.
      if (caches && useSchemaCache_) check(cache.Activate(label, caches.get()));
    };
    activate(fromCache, source, u"ReplicaBaseDescription::Init3 from");

    const auto transfer = createOrThrow<IDataTransferOptions>(CLSID_DataTransfer);
    // Reused tables must keep their names, so no free names are searched for. Otherwise the
    // setting stays as the new object has it.
    if (reuseSchema_) check(transfer->put_FindsFreeNames(VARIANT_FALSE));
    check(transfer->put_CopyOption2(VARIANT_FALSE));
    check(transfer->put_ModelType(modelType_));
    check(transfer->put_CopyOption3(VARIANT_FALSE));
    activate(toCache, target, u"ReplicaBaseDescription::Init3 to");
    check(transfer->put_AddsRelated(transferFlag));
    check(transfer->put_CopyOption4(booleanOption7_));
    check(transfer->put_CopyOption5(booleanOption8_));
    check(queryOrThrow<ISyncDataOptionsImpl>(transfer)->put_SyncDataOptions(syncDataOptions_));
    check(transfer->put_CopyOption1(booleanOption3_));
    VARIANT_BOOL conflicts;
    // All options must be set by now, since this call produces the mappings from them.
    check(queryOrThrow<IDataTransfer>(transfer)->GenerateNameMappings(sourceNames_.get(), targetWorkspaceName_.get(),
                                                                      nameMappings_.out(), &conflicts));

    const ExtractionKind kind(extractionKind_);
    // Kinds 2 and 9 are checked against the target, and only if its schema is reused: kind 2
    // without reuse gets no precision check. Kinds 3 and 11 refuse low precision data in either
    // case.
    if (reuseSchema_ && kind.isAnyOf({2, 9})) {
      if (GDBReplicationUtil::IsHighToLowPrecisionReuse(*nameMappings_, target.get()))
        throw Failure(error::LowPrecisionDataset);
    } else if (kind.isAnyOf({3, 11})) {
      requireHighPrecision(*nameMappings_);
    }
    booleanOption5_ = VARIANT_TRUE;
    return applyNameMappings();
  });
}

// Works without a target workspace: the names are mapped directly, and related data is added only
// on request. The XML arguments are just stored here.
HRESULT ReplicaDescription::InitFromNames(IEnumName* names, BSTR xmlSource, VARIANT_BOOL option1, VARIANT_BOOL option2,
                                          int32_t extractionKind, VARIANT_BOOL useExtensions) noexcept {
  startInitialization(names, extractionKind);
  xmlOption1_ = option1;
  xmlOption2_ = option2;
  RETURN_IF_FAILED(keep(xmlSource_, xmlSource));
  if (!names) return E_POINTER;
  return attempt<IReplicaDescription>([&] {
    const auto edit = createOrThrow<INameMappingEdit>(CLSID_NameMappings);
    // Another interface of the same object, so what is added through the edit interface below also
    // appears in these mappings.
    auto mappings = queryOrThrow<IEnumNameMapping>(edit);
    check(edit->put_ModelType(modelType_));
    const auto source = openSourceWorkspace(*sourceNames_);
    mapSourceNames(*sourceNames_, *edit);
    // Without a source workspace, nothing related is added even if requested.
    if (useExtensions && source) {
      // The cache is refreshed before related data is looked up in the workspace.
      if (const auto caches = query<IWorkspaceSchemaCacheImpl>(source)) check(caches->Refresh());
      check(edit->AddRelated(source.get()));
      addMappingsOfExtensions(source.get(), *mappings, booleanOption3_);
    }
    // Assigned only after the mappings are built. If a step above fails, the member stays null,
    // and later calls see that there is nothing to apply.
    nameMappings_ = std::move(mappings);
    if (ExtractionKind(extractionKind_).isAnyOf({7, 10})) requireHighPrecision(*nameMappings_);
    return applyNameMappings();
  });
}

// Extends an earlier initialization, so it needs both the source names and the mappings from
// there.
HRESULT ReplicaDescription::AddSourceNames(IEnumName* names) noexcept {
  // Adding the list to itself would append to the enumerator while it is being read.
  if (sameObject(names, sourceNames_.get())) return S_FALSE;
  if (!sourceNames_) return E_FAIL;
  if (!names) return E_POINTER;
  return attempt<IReplicaDescription>([&] {
    const auto mappings = queryOrThrow<INameMappingEdit>(nameMappings_, E_FAIL);
    check(names->Reset());
    for (Ref<IName> name; fetched(names->Next(name.out()));) {
      // A class whose feature dataset is already mapped goes under that dataset, not to the top
      // level.
      const auto members = membersOfItsFeatureDataset(*nameMappings_, *name);
      const HRESULT result = (members ? members : mappings)->Add(name.get(), -1);
      check(result);
      // A class under a mapped feature dataset is not added to the source names, because the
      // dataset stands for it there. Any result of Add but S_OK also leaves the list as it is.
      if (result == S_OK && !members) check(queryOrThrow<IEnumNameEdit>(sourceNames_)->Add(name.get()));
    }
    // Goes through all mappings again, including those from before.
    return applyNameMappings();
  });
}

}  // namespace vorn
