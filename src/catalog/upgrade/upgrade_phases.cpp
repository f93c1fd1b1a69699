/*
 * Fills a workspace's new catalog from its existing datasets, domains, classes, relationships,
 * extensions, replicas and markers, then has the workspace open that catalog and drops the old
 * system tables. A fixed table of member functions drives the run, and its order matters because
 * phases hand their results on through members: the feature dataset list, the domain map and the
 * class map supply the UUIDs that later items and relationships refer to. The highest item id is
 * tracked along the way, so that datasets without an id of their own get a fresh one. Failures are
 * logged and then thrown, except while old tables are dropped, where most become warnings.
 */
#include "catalog/upgrade/upgrade_phases.h"

#include <algorithm>

#include <vorn/class_ids.h>
#include <vorn/dataset_registration.h>
#include <vorn/errors.h>
#include <vorn/relationships.h>
#include <vorn/serialize.h>
#include <vorn/system_tables.h>
#include <vorn/table_naming.h>
#include <vorn/workspace_extensions.h>

#include "catalog/tables/catalog_table.h"
#include "catalog/values/new_values.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "core/catalog/release_info.h"
#include "core/errors.h"
#include "core/names/object_classes.h"
#include "core/replicas/replica_items.h"
#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "core/workspace/workspaces.h"
#include "framework/classes/uid_of.h"
#include "framework/collections/elements.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "resources/texts.h"

namespace vorn::catalog {

// A phase without texts logs its own messages.
struct UpgradePhases::Phase {
  // A phase takes no arguments and returns nothing, so whatever a later phase needs has to be left
  // in a member.
  void (UpgradePhases::*run)();
  // Zero makes runAll skip that text. A phase can leave out just its end text, as createCatalog
  // and addMarkers do: they log their own closing message, and for addMarkers it depends on
  // whether the workspace supports markers.
  uint32_t title = 0, start = 0, end = 0;
};

// The order is a chain of dependencies. Feature datasets and domains come before classes, which
// look both up by name, and classes come before relationship classes, networks and topologies,
// which look up their members with findClass. The release is recorded before the catalog is
// reopened, and the old tables go last because the workspace reads its schema from them until
// then.
const UpgradePhases::Phase UpgradePhases::kPhases[] = {
    {&UpgradePhases::createCatalog, text::CatalogTablesPhase, text::CreatingCatalogTables},
    {&UpgradePhases::addFeatureDatasets, text::FeatureDatasetsPhase, text::AddingFeatureDatasets,
     text::AddedFeatureDatasets},
    {&UpgradePhases::addDomains, text::DomainsPhase, text::AddingDomains, text::AddedDomains},
    {&UpgradePhases::addClasses, text::ClassesPhase, text::AddingClasses, text::AddedClasses},
    {&UpgradePhases::storeLastItemAgain},
    {&UpgradePhases::addRelationshipClasses, text::RelationshipClassesPhase, text::AddingTopRelationshipClasses,
     text::AddedRelationshipClasses},
    {&UpgradePhases::addNetworks, text::NetworksPhase, text::AddingNetworks, text::AddedNetworks},
    {&UpgradePhases::addTopologies, text::TopologiesPhase, text::AddingTopologies, text::AddedTopologies},
    {&UpgradePhases::addExtensionDatasets},
    {&UpgradePhases::addExtensions, text::ExtensionsPhase, text::AddingExtensions, text::AddedExtensions},
    {&UpgradePhases::addReplicas, text::ReplicasPhase, text::AddingReplicas, text::AddedReplicas},
    {&UpgradePhases::addMarkers, text::MarkersPhase, text::AddingMarkers},
    {&UpgradePhases::recordRelease},
    {&UpgradePhases::reopenCatalog},
    {&UpgradePhases::dropOldTables, text::OldTablesPhase, text::DeletingOldTables, text::OldTablesDeleted},
};

// The log is the context's own, bound here as a shortcut. The context and the upgrader are held by
// reference, so both must outlive this object.
UpgradePhases::UpgradePhases(UpgradeContext& context, ICatalogUpgraderImpl& upgrader)
    : context_(context), log_(context.log), upgrader_(upgrader) {}

void UpgradePhases::runAll() {
  for (const Phase& phase : kPhases) {
    // A phase without a title does not call setPhase, so what it logs follows under the title that
    // was set last. The messages of storeLastItemAgain, for instance, come under the classes
    // phase.
    if (phase.title) log_.setPhase(loadString(phase.title));
    if (phase.start) log_.write(phase.start);
    (this->*phase.run)();
    // An extension may have logged an error without failing. The old tables are not needed any more.
    if (phase.run != &UpgradePhases::dropOldTables && log_.fatalError() != S_OK) throwCalleeFailure(log_.fatalError());
    // Reached only when the phase did not throw and, for phases other than dropOldTables, left no
    // fatal error in the log. The end text therefore does not appear after a failed phase.
    if (phase.end) log_.write(phase.end);
  }
}

const UpgradePhases::ClassItem* UpgradePhases::findClass(std::u16string_view name) const noexcept {
  // The map's transparent comparator lets a string view be looked up without building a string.
  // The returned pointer survives later insertions, because std::map does not move its nodes.
  const auto found = classes_.find(name);
  return found == classes_.end() ? nullptr : &found->second;
}

// --- The catalog -----------------------------------------------------------------------------------

void UpgradePhases::createCatalog() {
  // The three members are interfaces of one object. What is opened through catalog_ is what
  // search_ and edit_ work on, and reopenCatalog has to release all three to let go of it.
  catalog_ = createOrThrow<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  search_ = queryOrThrow<ICatalogSearch>(catalog_);
  edit_ = queryOrThrow<ICatalogEdit>(catalog_);
  const bool isServer = MerivalUtil::factoryClassOf(context_.workspace.get()) == CLSID_ServerWorkspaceFactory;
  // The short circuit means that existing tables are reused only on a server. Elsewhere, or when
  // the server has none, they are created. Both routes end with a successful Init, which
  // createRootFolder relies on.
  if (!isServer || !emptyExistingCatalog()) createCatalogTables();
  createRootFolder();
}

// On a server, the tables may have been prepared for the upgrade. Returns false if there are none.
bool UpgradePhases::emptyExistingCatalog() {
  // Opening doubles as the test for existence. Only TableNotFound leads on to creation; another
  // failure ends the upgrade, so that tables which exist but cannot be read are not mistaken for
  // missing ones.
  const HRESULT opened = catalog_->Init(context_.workspace.get(), BString(kWorkspaceCatalog));
  if (opened == error::TableNotFound) return false;
  if (failed(opened)) log_.fail(opened, text::CatalogTablesNotOpened);
  const auto items = log_.require(text::CatalogTablesNotOpened, {}, [&] {
    Ref<ICatalogItemsResultPortion> all;
    check(catalog_->SearchItems(nullptr, nullptr, all.out()));
    return ask(*all, &ICatalogItemsResultPortion::get_CatalogItems);
  });
  // Leftover items would mix with those of this run, so they are removed. The warning carries S_OK
  // because no failed call lies behind it.
  if (ask(*items, &ICatalogItems::get_Count) > 0) {
    log_.writeWarning(S_OK, text::CatalogTablesNotEmpty);
    log_.require(text::CatalogTablesNotTruncated, {}, [&] { check(catalog_->TruncateTables()); });
  }
  log_.write(text::CatalogTablesCreated);
  // One built-in type serves as a probe for the whole set: if it is found, the types count as
  // populated, and if it is missing, they are added. The probe comes after the truncation, so it
  // judges the tables in the state in which they will be used. The item type itself is released at
  // once.
  const HRESULT typed = search_->GetItemType(kItemItemType, Ref<ICatalogItemType>().out());
  if (failed(typed) && typed != error::ItemNotFound) log_.fail(typed, text::CatalogTypesNotPopulated);
  if (typed == error::ItemNotFound) {
    log_.require(text::CatalogTypesNotPopulated, {}, [&] { check(catalog_->PopulateBuiltinTypes(VARIANT_FALSE)); });
    log_.write(text::CatalogTypesPopulated);
  }
  return true;
}

void UpgradePhases::createCatalogTables() {
  IWorkspace* const workspace = context_.workspace.get();
  const BString name(kWorkspaceCatalog);
  // TableExists is the one failure that gets a second try, after the four tables have been
  // deleted. If the second Create fails too, even with TableExists, the check below ends the
  // upgrade instead of looping.
  HRESULT created = catalog_->Create(workspace, name, 0, nullptr);
  if (created == error::TableExists) {
    log_.writeWarning(created, text::CatalogTablesExist);
    for (const char16_t* table :
         {c_tnCatalogItems, c_tnCatalogItemTypes, c_tnCatalogRelationships, c_tnCatalogRelationshipTypes})
      log_.require(text::CatalogTableNotDeleted, table, [&] {
        // Perhaps only some of the four tables exist, so a missing one does not count as a failure
        // here.
        checkExcept<error::TableNotFound>(
            queryOrThrow<IWorkspaceContainedNames>(workspace)->DeleteSystemTable(BString(table)));
      });
    log_.write(text::OldCatalogTablesDeleted);
    created = catalog_->Create(workspace, name, 0, nullptr);
  }
  if (failed(created)) log_.fail(created, text::CatalogTablesNotCreated);
  log_.write(text::CatalogTablesCreated);
  log_.write(text::CatalogTypesPopulated);
  log_.require(text::CatalogTablesNotOpened, {}, [&] { check(catalog_->Init(workspace, name)); });
}

// Its id follows those of the classes, which keep their ids.
void UpgradePhases::createRootFolder() {
  log_.write(text::PopulatingDefaultItems);
  // If the highest class id is 40, the root folder gets 41 and the next dataset without an id of
  // its own gets 42. The classes can then be added later under their old ids, up to 40, without a
  // clash.
  lastItemId_ = 1 + log_.require(text::MaxClassIdNotFound, {},
                                 [&] { return MerivalUtil::GetMaxObjectClassID(*context_.workspace); });
  log_.write(text::MaxClassIdFound);
  log_.require(text::DefaultItemsNotPopulated, {}, [&] { check(catalog_->CreateRootFolder(lastItemId_)); });
  log_.write(text::DefaultItemsPopulated);
  const auto root =
      log_.require(text::RootFolderNotFound, {}, [&] { return ask(*search_, &ICatalogSearch::GetRootFolder); });
  // Kept for addDataset, which puts datasets without a container under this folder.
  rootFolder_ = ask(*root, &ICatalogItem::get_UUID);
  log_.write(text::RootFolderFound);
}

// --- Items and relationships -----------------------------------------------------------------------

Guid UpgradePhases::add(ICatalogItem& item, const Guid& container) {
  // Unlike addDataset, this does not choose the id. Id and UUID are read from the item once it has
  // been added, and lastItemId_ moves up if the id is higher, so that a later addDataset does not
  // pick one that is in use.
  log_.require(text::ItemNotAdded, ask(item, &ICatalogItem::get_Name).view(),
               [&] { check(edit_->AddItem(&item, container, Ref<ICatalogItem>().out())); });
  lastItemId_ = std::max(lastItemId_, ask(item, &ICatalogItem::get_ObjectID));
  return ask(item, &ICatalogItem::get_UUID);
}

Ref<ICatalogItem> UpgradePhases::addDataset(IDataset& dataset, const Container* container,
                                            const DatasetOptions& options) {
  // The definition contains both ids, so they are assigned first.
  Guid uuid{};
  check(CoCreateGuid(&uuid));
  // A dataset that does not offer this interface is passed over, and its UUID is then set on the
  // item alone.
  if (const auto registration = query<IDatasetRegistration>(&dataset)) check(registration->put_ItemUUID(uuid));
  // With lastItemId_ at 42, a dataset without a class id gets 43, and lastItemId_ becomes 43. A
  // class with id 7 keeps 7, and the std::max at the end leaves lastItemId_ at 43. Zero counts as
  // a given id; only a negative value asks for a new one.
  const int32_t id = options.classId >= 0 ? options.classId : lastItemId_ + 1;
  const auto item = context_.itemOf(dataset, container ? container->name : std::u16string(), id);
  const auto details = queryOrThrow<ICatalogItemImpl>(item);
  // The item gets the same UUID as the registration and the same id that was passed to itemOf, so
  // that dataset, definition and item agree.
  check(details->put_UUID(uuid));
  check(details->put_ObjectID(id));
  check(details->put_VisibleValue(flag(options.isVisible)));
  // The call that keeps ids is needed here: an id assigned by the store would differ from the one
  // in the definition.
  log_.require(text::ItemNotAdded, nameOf(dataset), [&] {
    check(
        catalog_->AddItemKeepingIds(item.get(), container ? container->uuid : rootFolder_, Ref<ICatalogItem>().out()));
  });
  lastItemId_ = std::max(lastItemId_, id);
  return item;
}

void UpgradePhases::relate(const Link& link, uint32_t notRelated, std::u16string_view value) {
  // Building the relationship and storing it share one guarded block, so a failure in either is
  // logged with the caller's text and value.
  log_.require(notRelated, value, [&] {
    const auto relationship = newRelationship(
        {.type = link.type, .origin = link.origin, .destination = link.destination, .isVisible = link.isVisible});
    // Attributes are optional. A group member without a matching membership arrives here with null
    // and gets a relationship without them.
    if (link.attributes) check(relationship->putref_Attributes(queryOrThrow<IXMLSerialize>(link.attributes).get()));
    check(edit_->AddRelationship(relationship.get(), Ref<ICatalogRelationship>().out()));
  });
}

// --- Feature datasets, domains and classes ---------------------------------------------------------

void UpgradePhases::addFeatureDatasets() {
  const auto datasets = log_.require(text::FeatureDatasetsNotRead, {}, [&] {
    Ref<IEnumDataset> all;
    check(context_.workspace->get_Datasets(vornDTFeatureDataset, all.out()));
    return all;
  });
  for (Ref<IDataset> dataset; fetched(datasets->Next(dataset.out()));) {
    const std::u16string name = nameOf(*dataset);
    log_.write(text::AddingFeatureDataset, name);
    const auto item = addDataset(*dataset, nullptr);
    // The dataset is kept open along with its UUID, because the later phases reach its
    // relationship classes, networks and topologies through it. This is the only place that
    // extends the list, so pointers to its elements stay valid until reopenCatalog clears it.
    featureDatasets_.push_back({name, ask(*item, &ICatalogItem::get_UUID), dataset});
    log_.write(text::AddedFeatureDataset, name);
  }
}

void UpgradePhases::addDomains() {
  const auto domains = log_.require(text::DomainsNotRead, {}, [&] {
    return ask(*queryOrThrow<IWorkspaceDomains>(context_.workspace), &IWorkspaceDomains::get_Domains);
  });
  const auto registration = queryOrThrow<IWorkspaceItemRegistration>(context_.workspace);
  for (Ref<IDomain> domain; fetched(domains->Next(domain.out()));) {
    const std::u16string name = ask(*domain, &IDomain::get_Name).str();
    log_.write(text::AddingDomain, name);
    const Guid uuid = add(*context_.itemOf(*domain, text::DomainNotStored), kNoContainer);
    // Ties the domain's existing id to the UUID of its new item. It has to follow add, which is
    // where the UUID comes from.
    check(registration->SetItemUUID(vornDTAny, ask(*domain, &IDomain::get_DomainID), uuid));
    // Classes refer to their domains by name, and addClasses turns those names into UUIDs with
    // this map.
    domains_[name] = uuid;
    log_.write(text::AddedDomain, name);
  }
}

namespace {

// One set of messages for tables and one for feature classes lets addClasses handle both in a
// single loop. The constants below are filled by position, so the order of these members must
// match theirs.
struct ClassTexts {
  uint32_t adding, notOpened, added, addingDomains, addingDomain, addedDomain, addedDomains;
};
constexpr ClassTexts kTableTexts{text::AddingClass,        text::ClassNotOpened,    text::AddedClass,
                                 text::AddingClassDomains, text::AddingClassDomain, text::AddedClassDomain,
                                 text::AddedClassDomains};
constexpr ClassTexts kFeatureClassTexts{text::AddingFeatureClass,       text::FeatureClassNotOpened,
                                        text::AddedFeatureClass,        text::AddingFeatureClassDomains,
                                        text::AddingFeatureClassDomain, text::AddedFeatureClassDomain,
                                        text::AddedFeatureClassDomains};

// Returns the names of the domains that the fields or subtypes of a class use, each once.
std::vector<std::u16string> domainNamesOf(IUnknown& definition) {
  std::vector<std::u16string> names;
  const auto add = [&](const BString& name) {
    // An empty name means that no domain is assigned. Duplicates are dropped in order of first
    // use, so A, B, A gives A, B, and the class gets one relationship per domain.
    if (!name.empty() && std::ranges::find(names, name.view()) == names.end()) names.push_back(name.str());
  };
  if (const auto info = query<IDETableInfo>(&definition)) {
    // Full definitions carry field objects, and their domains are read from those. The field infos
    // are read in either case, and names found both ways are merged by add.
    if (!ask(*info, &IDETableInfo::get_IsInfo)) {
      const auto fields = ask(*queryOrThrow<IDETable>(&definition), &IDETable::get_Fields);
      // Null fields give a count of 0, so the loop is not entered.
      for (int32_t i = 0, count = fields ? ask(*fields, &IFields::get_FieldCount) : 0; i < count; ++i)
        if (const auto domain = ask(*fieldAt(*fields, i), &IField::get_Domain)) add(ask(*domain, &IDomain::get_Name));
    }
    for (const auto& field : elementsAs<IFieldInfo>(ask(*info, &IDETableInfo::get_FieldInfos).get()))
      add(ask(*field, &IFieldInfo::get_DomainName));
  }
  // A subtype can assign a domain that differs from the one on the field itself, so the fields
  // alone would miss some.
  if (const auto subtypes = query<IDataElementSubtypes>(&definition))
    for (const auto& assigned : GdbCatalogUtil::subtypeDomainsIn(*subtypes)) add(assigned.domain);
  return names;
}

}  // namespace

void UpgradePhases::addClasses() {
  const auto classes =
      log_.require(text::ClassesNotRead, {}, [&] { return MerivalUtil::GetObjectClassesInfo(*context_.workspace); });
  for (const auto& [name, id, isFeatureClass] : classes) {
    const ClassTexts& texts = isFeatureClass ? kFeatureClassTexts : kTableTexts;
    log_.write(texts.adding, name);
    Ref<ITable> table;
    const HRESULT opened = queryOrThrow<IWorkspaceOpen>(context_.workspace)->OpenTable(BString(name), table.out());
    // A class that is listed but has no table is skipped and gets no entry in classes_. Later,
    // addRelationshipClass passes over such a class, while addGroup fails if it is a member of a
    // network or topology.
    if (opened == error::TableNotFound) {
      log_.writeWarning(opened, text::ListedTableNotFound, name);
      continue;
    }
    if (failed(opened)) log_.fail(opened, texts.notOpened, name);

    DatasetOptions options{.classId = id};
    // Must come before addDataset, because it may switch off options.isVisible.
    const Container* const container = containerOf(*table, name, options);
    const auto item = addDataset(*queryOrThrow<IDataset>(table), container, options);
    const Guid uuid = ask(*item, &ICatalogItem::get_UUID);
    const auto definition = ask(*item, &ICatalogItem::get_DataElement);
    const auto element = query<IClassElement>(definition);
    // A definition that is not a class element is stored with null memberships, which addGroup
    // rejects for members. Otherwise the map holds a reference to the array itself, so a
    // membership added by addMembership is seen by later lookups.
    classes_[name] = {uuid, element ? ask(*element, &IClassElement::get_ControllerMemberships) : nullptr};
    log_.write(texts.added, name);

    log_.write(texts.addingDomains, name);
    for (const std::u16string& domain : domainNamesOf(*definition)) {
      log_.write(texts.addingDomain, domain);
      const auto found = domains_.find(domain);
      // The domains phase has already run, so a missing name means that the class uses a domain
      // which the workspace did not list. The call does not return, which makes the use of found
      // below valid.
      if (found == domains_.end()) log_.fail(E_FAIL, text::ClassDomainNotFound, domain);
      relate({.type = kDomainInDataset, .origin = uuid, .destination = found->second}, text::ClassDomainNotRelated);
      log_.write(texts.addedDomain, domain);
    }
    log_.write(texts.addedDomains, name);
  }
}

// Returns null at the top level. Private classes get hidden items.
const UpgradePhases::Container* UpgradePhases::containerOf(ITable& table, const std::u16string& name,
                                                           DatasetOptions& options) {
  const auto featureClass = query<IFeatureClass>(&table);
  const auto dataset = featureClass ? ask(*featureClass, &IFeatureClass::get_FeatureDataset) : nullptr;
  // Tables and feature classes outside a feature dataset leave here, and keep the default of being
  // visible.
  if (!dataset) return nullptr;
  const auto found = std::ranges::find(featureDatasets_, nameOf(*dataset), &Container::name);
  if (found == featureDatasets_.end()) log_.fail(E_FAIL, text::ContainerNotFound, name);
  // The feature dataset is the one that knows which of its classes are private, so the question is
  // only put for contained classes.
  options.isVisible = !log_.require(text::PrivacyNotRead, name, [&] {
    VARIANT_BOOL isPrivate = VARIANT_FALSE;
    check(queryOrThrow<IPrivateClassContainer>(dataset)->IsPrivateClass(BString(name), &isPrivate));
    return isPrivate != VARIANT_FALSE;
  });
  return &*found;
}

// A personal database assigns new ids from the row that was inserted last, so that must be the one with the highest id.
void UpgradePhases::storeLastItemAgain() {
  // Suppose the root folder has id 41, a feature dataset 42, and the classes added after them end
  // with id 40. The next assigned id would then follow 40 and collide with 41. Inserting the row
  // with id 42 once more makes it the last one, so numbering goes on from there.
  if (MerivalUtil::factoryClassOf(context_.workspace.get()) != CLSID_PersonalWorkspaceFactory) return;
  log_.write(text::FixingMaxItemId);
  const auto items = log_.require(text::ItemsTableNotOpened, {},
                                  [&] { return openTableIn(context_.workspace.get(), BString(c_tnCatalogItems)); });
  // The row is read before it is deleted, because this copy is what gets inserted again.
  const auto row = log_.require(text::MaxItemNotRead, {}, [&] {
    Ref<IRow> last;
    check(items->GetRow(lastItemId_, last.out()));
    return last;
  });
  log_.require(text::MaxItemNotDeleted, {}, [&] {
    check(items->DeleteSearchedRows(newFilterForChange({}, equals(c_fnCatalogItemsObjectID, lastItemId_)).get()));
  });
  const auto cursor = log_.require(text::ItemsCursorNotOpened, {}, [&] {
    Ref<ICursor> inserting;
    check(items->Insert(VARIANT_FALSE, inserting.out()));
    return queryOrThrow<ICursorImpl>(inserting);
  });
  // The row has to keep its id. A newly assigned one would defeat the purpose, and would no longer
  // match the id inside a dataset's definition.
  log_.require(text::MaxItemNotInserted, {},
               [&] { check(cursor->InsertRowWithIDs(queryOrThrow<IRowBuffer>(row).get())); });
  log_.write(text::FixedMaxItemId);
}

// --- Relationship classes, networks and topologies -------------------------------------------------

void UpgradePhases::addRelationshipClass(IDataset& dataset, const Container* container) {
  const std::u16string name = nameOf(dataset);
  log_.write(text::AddingRelationshipClass, name);
  // The item comes first, since its UUID is the destination of both relationships below.
  const Guid item = ask(*addDataset(dataset, container), &ICatalogItem::get_UUID);
  const auto related = queryOrThrow<IRelationshipClass>(&dataset);
  Guid previous{};  // a class that is related to itself gets one relationship
  // Both ends go through the same steps; each pair couples the getter of one end with the text for
  // its failure.
  for (const auto& [end, notRelated] :
       {std::pair(&IRelationshipClass::get_OriginClass, uint32_t{text::OriginClassNotRelated}),
        std::pair(&IRelationshipClass::get_DestinationClass, uint32_t{text::DestinationClassNotRelated})}) {
    const std::u16string className = nameOf(*queryOrThrow<IDataset>(ask(*related, end)));
    const ClassItem* const found = findClass(className);
    // A class without an item is passed over rather than treated as an error. In the first round,
    // previous is the null UUID, which no item has. A class related to itself is stored on the
    // first round and skipped on the second, while two different classes give two relationships.
    if (!found || found->uuid == previous) continue;
    relate({.type = kDatasetsRelatedThrough, .origin = found->uuid, .destination = item}, notRelated, className);
    previous = found->uuid;
  }
  log_.write(text::AddedRelationshipClass, name);
}

void UpgradePhases::addRelationshipClasses() {
  const auto atTop = log_.require(text::TopRelationshipClassesNotRead, {}, [&] {
    Ref<IEnumDataset> all;
    check(context_.workspace->get_Datasets(vornDTRelationshipClass, all.out()));
    return all;
  });
  for (Ref<IDataset> each; fetched(atTop->Next(each.out()));) addRelationshipClass(*each, nullptr);
  log_.write(text::AddedTopRelationshipClasses);

  // Contained relationship classes are read from their feature dataset, and the container is
  // passed on so that their items end up beneath its item.
  for (const Container& container : featureDatasets_) {
    log_.write(text::AddingContainedRelationshipClasses, container.name);
    const auto contained = log_.require(text::ContainedRelationshipClassesNotRead, container.name, [&] {
      return ask(*queryOrThrow<IRelationshipClassContainer>(container.dataset),
                 &IRelationshipClassContainer::get_RelationshipClasses);
    });
    // A null enumeration counts as an empty one.
    for (Ref<IRelationshipClass> each; contained && fetched(contained->Next(each.out()));)
      addRelationshipClass(*queryOrThrow<IDataset>(each), &container);
    log_.write(text::AddedContainedRelationshipClasses, container.name);
  }
}

namespace {

// The memberships of a class can mix topologies and networks, so the interface selects the kind.
// The first match is returned, or null if there is none.
template <class I>
Ref<IUnknown> firstMembership(IArray& memberships) {
  for (const auto& each : elementsAs<IUnknown>(&memberships))
    if (query<I>(each)) return each;
  return nullptr;
}

}  // namespace

// A network or a topology, with its member classes.
struct UpgradePhases::GroupKind {
  Guid relationship;
  // A plain function pointer lets each kind name its own instance of firstMembership and still be
  // a constant.
  Ref<IUnknown> (*findMembership)(IArray& memberships);
  uint32_t notRelated, added;
};

void UpgradePhases::addNetworks() {
  // Members of a network are not hidden, because addGroup applies that test to the topology
  // relationship alone.
  constexpr GroupKind kKind{kFeatureClassInNetwork, firstMembership<INetworkMembership>, text::NetworkMemberNotRelated,
                            text::AddedNetwork};
  for (const Container& container : featureDatasets_) {
    const auto networks = queryOrThrow<INetworkContainer>(container.dataset);
    for (int32_t i = 0, count = ask(*networks, &INetworkContainer::get_NetworkCount); i < count; ++i) {
      Ref<IDataset> network;
      log_.require(text::NetworkNotOpened, {}, [&] { check(networks->get_Network(i, network.out())); });
      addGroup(kKind, *network, container);
    }
  }
}

void UpgradePhases::addTopologies() {
  constexpr GroupKind kKind{kFeatureClassInTopology, firstMembership<ITopologyMembership>,
                            text::TopologyMemberNotRelated, text::AddedTopology};
  for (const Container& container : featureDatasets_) {
    const auto topologies = queryOrThrow<ITopologyContainer>(container.dataset);
    for (int32_t i = 0, count = ask(*topologies, &ITopologyContainer::get_TopologyCount); i < count; ++i) {
      Ref<IDataset> topology;
      log_.require(text::TopologyNotOpened, {}, [&] { check(topologies->get_Topology(i, topology.out())); });
      addGroup(kKind, *topology, container);
    }
  }
}

void UpgradePhases::addGroup(const GroupKind& kind, IDataset& group, const Container& container) {
  const std::u16string name = nameOf(group);
  const Guid item = ask(*addDataset(group, &container), &ICatalogItem::get_UUID);
  const auto members = queryOrThrow<IFeatureClassContainer>(&group);
  for (int32_t i = 0, count = ask(*members, &IFeatureClassContainer::get_ClassCount); i < count; ++i) {
    Ref<IFeatureClass> member;
    check(members->get_Class(i, member.out()));
    const std::u16string memberName = nameOf(*queryOrThrow<IDataset>(member));
    const ClassItem* const found = findClass(memberName);
    // Stricter than addRelationshipClass: a network or topology whose member has no item ends the
    // upgrade.
    if (!found) log_.fail(E_FAIL, text::MemberHasNoItem, memberName);
    if (!found->memberships) log_.fail(E_FAIL, text::MemberHasNoMemberships, memberName);
    const auto participation = query<ITopologyParticipation>(member);
    // Classes that the topology manages itself or that are implicit in it still get a
    // relationship, but a hidden one. Classes without the participation interface count as
    // ordinary members.
    const bool isHidden = kind.relationship == kFeatureClassInTopology && participation &&
                          (ask(*participation, &ITopologyParticipation::get_IsManaged) ||
                           ask(*participation, &ITopologyParticipation::get_IsImplicit));
    // Has to run before relate, because findMembership reads the same array to supply the
    // attributes. After the addition the count is no longer 0, so it is not repeated for this
    // class.
    if (isHidden && ask(*found->memberships, &IArray::get_Count) == 0) addMembership(*found, memberName, name);
    relate({.type = kind.relationship,
            .origin = item,
            .destination = found->uuid,
            .attributes = kind.findMembership(*found->memberships),
            .isVisible = !isHidden},
           kind.notRelated, memberName);
  }
  log_.write(kind.added, name);
}

// The definition of a class that another dataset has added to a topology may lack its membership.
void UpgradePhases::addMembership(const ClassItem& member, const std::u16string& name, const std::u16string& topology) {
  const auto membership = createOrThrow<ITopologyMembership>(CLSID_TopologyMembership);
  check(membership->put_TopologyName(BString(topology)));
  // This is the array held in classes_, so addGroup sees the new entry without another lookup.
  check(member.memberships->Add(membership.get()));
  Ref<ICatalogItem> item;
  // classes_ keeps only the UUID and the memberships, so the item has to be fetched again to
  // change its definition.
  log_.require(text::MemberHasNoItem, name, [&] { check(search_->GetItem(member.uuid, item.out())); });
  log_.require(text::TopologyMemberNotRelated, name, [&] {
    const auto definition = ask(*item, &ICatalogItem::get_DataElement);
    // The change travels from the inside out: the memberships go into the definition, the
    // definition into the item, and UpdateItem, which stores the result, comes last.
    check(queryOrThrow<IClassElement>(definition)->putref_ControllerMemberships(member.memberships.get()));
    check(item->putref_DataElement(definition.get()));
    check(edit_->UpdateItem(item.get()));
  });
}

// --- Extensions, replicas and markers --------------------------------------------------------------

void UpgradePhases::addExtensionDatasets() {
  // Extensions that do not implement the interface have no items to upgrade and are passed over.
  // An error that an extension merely logs is caught by runAll after the phase.
  for (const auto& extension : GDBReplicationUtil::GetWorkspaceExtensions(context_.workspace.get()))
    if (const auto datasets = query<IWorkspaceExtensionImpl>(extension)) check(datasets->UpgradeItems(&upgrader_));
}

void UpgradePhases::addExtensions() {
  const auto manager = queryOrThrow<IWorkspaceExtensionManager>(context_.workspace);
  int32_t count = 0;
  check(manager->get_ExtensionCount(VARIANT_TRUE, VARIANT_FALSE, &count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IWorkspaceExtension> extension;
    check(manager->get_Extension(i, VARIANT_FALSE, VARIANT_FALSE, extension.out()));
    // Dataset extensions get no item here, and this loop does not call their UpgradeItems either.
    if (query<IWorkspaceDatasetExtension>(extension)) continue;
    VARIANT_BOOL isRegistered = VARIANT_FALSE;
    check(manager->get_IsRegistered(i, &isRegistered));
    if (isRegistered) {
      const BString name = ask(*extension, &IWorkspaceExtension::get_Name);
      const auto element = createOrThrow<IWorkspaceExtensionElement>(CLSID_WorkspaceExtensionDataElement);
      check(element->put_ExtensionCLSID(guidOf(ask(*extension, &IWorkspaceExtension::get_GUID).get())));
      check(queryOrThrow<IDataElement>(element)->put_Name(name));
      const auto item = newItemOf(kWorkspaceExtensionItemType, name);
      check(item->putref_DataElement(element.get()));
      add(*item, kNoContainer);
    }
    // Stands outside the registration test, so an extension that is not registered gets no item
    // but can still upgrade its own.
    if (const auto datasets = query<IWorkspaceExtensionImpl>(extension)) check(datasets->UpgradeItems(&upgrader_));
  }
}

void UpgradePhases::addReplicas() {
  const auto replicas = log_.require(text::ReplicasNotRead, {}, [&] {
    return ask(*queryOrThrow<IWorkspaceReplicas>(context_.workspace), &IWorkspaceReplicas::get_ReplicaRecords);
  });
  const auto registration = queryOrThrow<IWorkspaceItemRegistration>(context_.workspace);
  for (Ref<IReplicaRecord> replica; fetched(replicas->Next(replica.out()));) {
    const std::u16string name = ask(*replica, &IReplicaRecord::get_Name).str();
    // The replica's own item comes first, because both the registration and the items of its
    // datasets need its UUID.
    const Guid uuid = add(*context_.itemOf(*replica, text::ItemNotAdded), kNoContainer);
    check(registration->SetItemUUID(vornDTContainer, ask(*replica, &IReplicaRecord::get_ReplicaID), uuid));
    log_.require(text::ItemNotAdded, name,
                 [&] { GDBReplicationUtil::AddReplicaDatasetItems(*context_.workspace, *edit_, uuid, *replica); });
    log_.write(text::AddedReplica, name);
  }
}

void UpgradePhases::addMarkers() {
  const auto history = query<IHistoricalMarkers>(context_.workspace);
  // A workspace without historical markers is a normal case, so this is logged and the phase ends
  // without an error.
  if (!history) return log_.write(text::MarkersNotSupported);
  const auto markers =
      log_.require(text::MarkersNotRead, {}, [&] { return ask(*history, &IHistoricalMarkers::get_HistoricalMarkers); });
  for (Ref<IHistoricalMarker> marker; fetched(markers->Next(marker.out()));)
    add(*context_.itemOf(*marker, text::DefinitionNotStored), kNoContainer);
  log_.write(text::AddedMarkers);
}

// --- The end ---------------------------------------------------------------------------------------

void UpgradePhases::recordRelease() {
  log_.require(text::ReleaseNotRecorded, {}, [&] {
    IWorkspace* const workspace = context_.workspace.get();
    // Until this is stored, the workspace goes by the old system tables, so it comes after the
    // catalog has been filled and before it is reopened.
    check(GdbCatalogUtil::CreateReleaseInfo(workspace, storedMetadataOf(*workspace).get()));
  });
}

void UpgradePhases::reopenCatalog() {
  // Lets go of the datasets that were opened under the old schema, and then of the three
  // interfaces of the catalog object, before the workspace opens the catalog itself. From here on
  // catalog() returns null, and a phase that adds items can no longer run.
  featureDatasets_.clear();
  edit_ = nullptr;
  search_ = nullptr;
  catalog_ = nullptr;
  const auto schema = queryOrThrow<IWorkspaceCatalogSchema>(context_.workspace);
  // The result is ignored on purpose; whether the switch worked is decided by ReinitializeCatalog.
  static_cast<void>(schema->ResetCatalog());
  log_.require(text::CatalogNotReopened, {}, [&] { check(schema->ReinitializeCatalog()); });
}

// A table that cannot be dropped does no harm. Only a lack of memory undoes the upgrade.
void UpgradePhases::dropOldTables() {
  constexpr const char16_t* kTables[] = {
      c_tnRelease,      c_tnFeatureDatasets, c_tnObjectClasses,  c_tnFeatureClasses,    c_tnRelationshipClasses,
      c_tnSubtypes,     c_tnValidationRules, c_tnAttributeRules, c_tnRelationshipRules, c_tnEdgeConnRules,
      c_tnJnConnRules,  c_tnDomains,         c_tnRangeDomains,   c_tnCodedValueDomains, c_tnDefaultValues,
      c_tnGeomNetworks, c_tnNetworks,        c_tnNetWeightAsocs, c_tnUserMetadata,      c_tnFieldInfo,
      c_tnTopologies,   c_tnTopoClasses,     c_tnTopoRules,      c_tnRasterCatalogs,    c_tnReplicas,
      c_tnReplicasEx,   c_tnReplicaDatasets, c_tnNetDatasets,    c_tnExtensionDatasets};
  const auto tables = queryOrThrow<IWorkspaceContainedNames>(context_.workspace);
  const auto naming = queryOrThrow<IWorkspaceTableNaming>(context_.workspace);
  for (const char16_t* table : kTables) {
    BString name;
    // The constants are first turned into the workspace's own table names. If that fails, the
    // deletion is skipped, and the failure is handled like one from the deletion itself.
    HRESULT result = naming->GetSystemTableName(BString(table), name.out());
    if (succeeded(result)) result = tables->DeleteSystemTable(name);
    // A table that is not there needs no warning. The thread's COM error object is cleared, so
    // that a later failure does not pick up its stale description.
    if (result == error::TableNotFound)
      check(SetErrorInfo(0, nullptr));
    else if (!hasValue(result))
      log_.writeWarning(result, text::OldTableNotDeleted, table);
  }
  // The inner tolerate lets the loop go on after an extension has returned a failure. The outer
  // one, with guard, covers exceptions thrown while the extensions are listed or queried.
  tolerate(guard([&] {
    for (const auto& extension : GDBReplicationUtil::GetWorkspaceExtensions(context_.workspace.get()))
      if (const auto datasets = query<IWorkspaceExtensionImpl>(extension))
        tolerate(datasets->DeleteUpgradedTables(&upgrader_, -1));
  }));
}

}  // namespace vorn::catalog
