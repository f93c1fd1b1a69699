/*
 * Turns domains, replicas, historical markers and datasets into catalog items. Each itemOf starts
 * with newItemOf, gets a data element that defines the object and puts it into the item; a dataset
 * also gets a path and its metadata. These steps go through log.require, which logs a failure with
 * the name of the object before it throws. No item is added to a catalog, which is why the checks
 * can use the same functions as a trial.
 */
#include "catalog/upgrade/upgrade_context.h"

#include <vorn/class_ids.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_services.h>
#include <vorn/errors.h>
#include <vorn/metadata.h>

#include "catalog/dataset/documentation.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_path.h"
#include "core/metadata/document_type.h"
#include "core/metadata/plain_metadata.h"
#include "core/replicas/replica_items.h"
#include "core/workspace/cancellation.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "resources/texts.h"

namespace vorn::catalog {

std::u16string nameOf(IDataset& dataset) { return ask(dataset, &IDataset::get_Name).str(); }

// Sets only what every item has. The caller must still add the data element.
Ref<ICatalogItem> newItemOf(const Guid& type, const BString& name) {
  const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
  check(item->put_Type(type));
  check(item->put_Name(name));
  check(item->put_PhysicalName(name));
  return item;
}

Ref<IPropertySet> storedMetadataOf(IUnknown& object) {
  const auto owner = query<IMetadata>(&object);
  // Both an object without IMetadata and one whose metadata is null end as null, which callers
  // take as nothing to store.
  const Ref<IPropertySet> metadata = owner ? ask(*owner, &IMetadata::GetMetadata) : nullptr;
  if (!metadata) return nullptr;
  const auto original = query<IXmlPropertySet2>(metadata);
  // Metadata of another implementation is converted, and skips the cleaning below.
  if (!original) return documentOfMetadata(*metadata);
  if (ask(*original, &IXmlPropertySet::get_IsDirty)) return nullptr;  // it was created only now

  // The comments and the DTD are removed from a copy, so that the dataset's own metadata stays as
  // it is.
  const auto document = cloneOf(original);
  BString xml;
  check(document->RemoveComments(nullptr, xml.out()));
  std::u16string text = xml.str();
  // Parsed again only if RemoveDTD reports that it has changed the text; otherwise the copy is
  // already right.
  if (MerivalUtil::RemoveDTD(text)) check(document->LoadFromText(BString(text)));
  return queryOrThrow<IPropertySet>(document);
}

// --- The context -----------------------------------------------------------------------------------

std::u16string UpgradeContext::workspaceName() const {
  // Thrown without being logged, unlike the failures below. The guarded callers log it.
  if (!workspace) throw Failure(E_UNEXPECTED, u"The upgrader has no workspace.");
  const BString path = ask(*workspace, &IWorkspace::get_PathName);
  return path.empty() ? nameOf(*queryOrThrow<IDataset>(workspace)) : path.str();
}

void UpgradeContext::requireNoEditSession() {
  if (ask(*queryOrThrow<IWorkspaceEditState>(workspace), &IWorkspaceEditState::get_IsBeingEdited))
    log.fail(error::NotSupported, text::UpgradedWhileEditing);
}

void UpgradeContext::stopIfCancelled() {
  // The code must be E_ABORT, as that is what tells Checks::run to end everything instead of going
  // on to the next check.
  if (isCancelled(tracker.get())) log.fail(E_ABORT, text::UpgradeCancelled);
}

// --- Items -----------------------------------------------------------------------------------------

Ref<ICatalogItem> UpgradeContext::itemOf(IDomain& domain, uint32_t notStored) {
  const BString name = ask(domain, &IDomain::get_Name);
  // Whatever is not a range domain is stored as a coded value domain.
  const bool isRange = ask(domain, &IDomain::get_Type) == vornDTRange;
  const auto item = newItemOf(isRange ? kRangeDomainItemType : kCodedValueDomainItemType, name);
  // A domain that cannot be described is logged as corrupt. The caller's text is only for one that
  // cannot be stored afterwards.
  const auto element = log.require(text::DomainCorrupt, name.view(), [&] {
    Ref<IDataElement> described;
    check(GdbCatalogUtil::GetGPDomainFromDomain(&domain, described.out()));
    return described;
  });
  log.require(notStored, name.view(), [&] { check(item->putref_DataElement(element.get())); });
  return item;
}

Ref<ICatalogItem> UpgradeContext::itemOf(IReplicaRecord& replica, uint32_t notStored) {
  const BString name = ask(replica, &IReplicaRecord::get_Name);
  const auto item = newItemOf(kReplicaItemType, name);
  // Describing and storing are one step here, so both failures are logged with the caller's text.
  log.require(notStored, name.view(),
              [&] { check(item->putref_DataElement(GDBReplicationUtil::DescribeReplica(replica).get())); });
  return item;
}

Ref<ICatalogItem> UpgradeContext::itemOf(IHistoricalMarker& marker, uint32_t notStored) {
  const BString name = ask(marker, &IHistoricalMarker::get_Name);
  const auto item = newItemOf(kHistoricalMarkerItemType, name);
  // The data element is built by hand from the time and the name. The name is set twice, as the
  // item and its element each have their own.
  log.require(notStored, name.view(), [&] {
    const auto element = createOrThrow<IHistoricalMarkerElement>(CLSID_HistoricalMarkerDataElement);
    const Variant time = ask(marker, &IHistoricalMarker::get_TimeStamp);
    check(element->put_TimeStamp(&time));
    check(queryOrThrow<IDataElement>(element)->put_Name(name));
    check(item->putref_DataElement(element.get()));
  });
  return item;
}

Ref<ICatalogItem> UpgradeContext::itemOf(IDataset& dataset, std::u16string_view parentPath, int32_t objectId) {
  // Asked for each dataset, so that a long run over many of them can be cancelled between two.
  stopIfCancelled();
  const BString name = ask(dataset, &IDataset::get_Name);
  const auto item = newItemOf(GdbCatalogUtil::CatalogTypeGUID(ask(dataset, &IDataset::get_Type)), name);
  std::u16string path(GdbCatalogUtil::GetRootFolderPath());
  // The path is the root folder, the parent path and the name. With an empty parent path, the name
  // comes directly below the root.
  if (!parentPath.empty()) path = MerivalUtil::MakePath(path, parentPath);
  path = MerivalUtil::MakePath(path, name.view());
  check(item->put_Path(BString(path)));

  const auto element = log.require(text::DefinitionInvalid, name.view(), [&] {
    Ref<IDataElement> described;
    check(createOrThrow<IDataElementMaker>(CLSID_DataElementMaker)
              ->CreateDataElement(&dataset, nullptr, described.out()));
    return described;
  });
  // A model name that only repeats the name is left out.
  if (const auto table = query<IClassElement>(element);
      table && FoldCaseEqual()(ask(*table, &IClassElement::get_ModelName).view(), name.view()))
    check(table->put_ModelName(nullptr));
  // An id of 0 is set like any other; only a negative one, such as the default -1, leaves the id
  // from the description. Elements that are not dataset elements have none to set.
  if (const auto identified = query<IDatasetElement>(element); identified && objectId >= 0)
    check(identified->put_DatasetID(objectId));
  // The element gets its last values before it is put into the item, so it does not matter whether
  // the item reads it at once or later.
  check(element->put_CatalogPath(BString(path)));
  log.require(text::DefinitionNotStored, name.view(), [&] { check(item->putref_DataElement(element.get())); });

  // Reading and storing have texts of their own, so the log tells which of them failed. Without
  // metadata, the item is complete at this point.
  const auto metadata = log.require(text::MetadataNotRead, name.view(), [&] { return storedMetadataOf(dataset); });
  if (metadata)
    log.require(text::MetadataNotStored, name.view(), [&] { setDocumentation(*workspace, *item, metadata.get()); });
  return item;
}

}  // namespace vorn::catalog
