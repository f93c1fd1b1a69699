#include "storage/services/dataset_metadata.h"

#include <optional>

#include <vorn/class_ids.h>
#include <vorn/containers.h>
#include <vorn/geometry.h>
#include <vorn/metadata_sync.h>

#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Returns the kind of the dataset as synchronizers name it, such as "File Duzizidudod Table".
std::u16string nativeFormOf(Workspace& workspace, IDataset& dataset) {
  const std::u16string format = workspace.kind().type == vornRemoteDatabaseWorkspace ? u"XUN" : u"File Duzizidudod";
  if (ask(dataset, &IDataset::get_Type) == vornDTContainer) return format;
  return format + u' ' + ask(dataset, &IDataset::get_Category).str();
}

Ref<IMetadataSynchronizer> synchronizerManager() {
  Ref<IMetadataSynchronizer> manager;
  check(create(CLSID_MetadataSynchronizer, manager));
  return manager;
}

void deliverFact(IXmlPropertySet& document, const char16_t* name, const Variant& value) {
  check(synchronizerManager()->Update(&document, BString(name), &value));
}

void describeIdentity(Workspace& workspace, IDataset& dataset, int32_t mode, IXmlPropertySet& document) {
  // The helper passes the mode on only with a table. The title of any dataset depends on it, and the manager may still
  // have the mode of an earlier synchronization.
  check(query<IMetadataSynchronizerImpl>(synchronizerManager())->put_SyncMode(mode));
  deliverFact(document, u"DatasetName", ask(dataset, &IDataset::get_Name));
  deliverFact(document, u"NativeForm", nativeFormOf(workspace, dataset));
  // Every kind of workspace is a file. The helper's GetConnectionLocation gives its path only for a local database: for
  // a remote one it gives "Database=path", which does not become a link to the file.
  deliverFact(document, u"DatasetLocation", ask(workspace, &IWorkspace::get_PathName));
}

// The helper fails if the extent cannot be projected to degrees, which one stray vertex can cause. The dataset is then
// described without a new geographic extent. A failure to read the dataset is still reported.
void describeSpace(ISynchronizationHelper& helper, IGeoDataset& dataset, IXmlPropertySet& document) {
  if (hasValue(helper.GetSpatialFacts(&dataset, &document))) return;
  check(dataset.get_Extent(Ref<IEnvelope>().out()));
  deliverFact(document, u"SpatialReference", ask(dataset, &IGeoDataset::get_SpatialReference));
}

// Briefs are addressed by position, so the old ones are deleted first: they may describe members that are gone. Those
// that a person edited stay, and the new ones follow them.
void describeMembers(ISynchronizationHelper& helper, IDataset& dataset, IFeatureClassContainer& members,
                     IXmlPropertySet& document) {
  const std::u16string briefs = u"Vorn/DataProperties/itemProps/relatedItems/item";
  const std::u16string handWritten =
      u".//*[not(@Sync = 'TRUE')] | .//@*[name() != 'Sync'] | .//comment() | text()[normalize-space()]";
  check(document.DeletePropertyX(BString(briefs + u"[not(" + handWritten + u")]")));
  int32_t position = 0;
  check(query<IXmlPropertySetImpl>(&document)->CountNodes(nullptr, BString(briefs), &position));

  for (int32_t i = 0, count = ask(members, &IFeatureClassContainer::get_ClassCount); i < count; ++i) {
    Ref<IFeatureClass> member;
    check(members.get_Class(i, member.out()));
    check(helper.GetEntityBriefs(member.get(), position++, &document));
  }
  if (ask(dataset, &IDataset::get_Type) != vornDTFeatureDataset) return;
  const auto subsets = ask(dataset, &IDataset::get_Subsets);
  for (Ref<IDataset> subset; fetched(subsets->Next(subset.out()));)
    if (query<IRelationshipClass>(subset)) check(helper.GetRelationshipBriefs(subset.get(), position++, &document));
}

// A relationship class with attributes is also a table. Both sets of facts then describe one entity.
void describeContent(ISynchronizationHelper& helper, IDataset& dataset, IXmlPropertySet& document) {
  if (const auto spatial = query<IGeoDataset>(&dataset)) describeSpace(helper, *spatial, document);
  if (query<IFeatureClass>(&dataset)) check(helper.GetFeatureClassFacts(&dataset, 0, &document));
  if (query<ITable>(&dataset)) check(helper.GetEntityFacts(&dataset, 0, &document));
  if (query<IRelationshipClass>(&dataset)) check(helper.GetRelationshipFacts(&dataset, 0, &document));
  if (const auto members = query<IFeatureClassContainer>(&dataset))
    describeMembers(helper, dataset, *members, document);
}

}  // namespace

Ref<IPropertySet> metadataOf(Workspace& workspace, IDataset& dataset) {
  Ref<IPropertySet> metadata;
  check(workspace.WorkspaceMetadata::GetMetadata(ask(dataset, &IDataset::get_Type), ask(dataset, &IDataset::get_Name),
                                                 metadata.out()));
  return metadata;
}

void storeMetadata(Workspace& workspace, IDataset& dataset, IPropertySet* metadata) {
  check(workspace.PutMetadata(ask(dataset, &IDataset::get_Type), ask(dataset, &IDataset::get_Name), metadata));
}

HRESULT synchronizeMetadata(Workspace& workspace, IDataset& dataset, int32_t mode, int32_t minimumAge) {
  // Reading and storing are one change, so that an edit by another process in between cannot be lost. A read-only
  // workspace refuses only to store.
  std::optional<Connection::Change> change;
  if (!workspace.connection().isReadOnly()) change.emplace(workspace.connection());
  const auto metadata = metadataOf(workspace, dataset);
  const auto document = query<IXmlPropertySet>(metadata);
  if (!document) throw Failure(E_NOINTERFACE, u"The stored metadata is not an XML document.");
  Ref<ISynchronizationHelper> helper;
  check(create(CLSID_FGDCSynchronizationHelper, helper));
  VARIANT_BOOL isDue = VARIANT_FALSE;
  check(helper->CanSynchronize(document.get(), mode, minimumAge, &isDue));
  if (isDue) {
    describeIdentity(workspace, dataset, mode, *document);
    // This fails in a locale without ISO codes, which is no reason to leave the dataset undescribed.
    tolerate(helper->GetEnvironment(document.get()));
    describeContent(*helper, dataset, *document);
    check(helper->SetSyncDate(metadata.get()));
    storeMetadata(workspace, dataset, metadata.get());
  }
  if (change) change->commit();
  return isDue ? S_OK : S_FALSE;
}

}  // namespace vorn::storage
