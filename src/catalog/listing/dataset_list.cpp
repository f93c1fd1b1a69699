#include "catalog/listing/dataset_list.h"

#include <algorithm>
#include <map>
#include <set>

#include <vorn/catalog_datasets.h>
#include <vorn/catalog_internals.h>
#include <vorn/dataset_registration.h>
#include <vorn/errors.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/relationships.h>
#include <vorn/workspace_extensions.h>

#include "catalog/tables/catalog_table.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "core/errors.h"
#include "core/names/table_name_set.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/workspace/schema_readers.h"
#include "framework/text/upper_case.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

using schema_readers::itemsOfPortion;
using Items = std::vector<Ref<ICatalogItem>>;

bool isClass(const Guid& type) noexcept {
  return type == kTableItemType || type == kFeatureClassItemType || type == kRasterDatasetItemType ||
         type == kRasterCatalogItemType;
}

// Attributed and many-to-many relationship classes store their relationships in a table of the same name.
bool hasOwnTable(ICatalogItem& relationshipClass) {
  return ask(relationshipClass, &ICatalogItem::get_DatasetSubtype2) != 0 ||
         ask(relationshipClass, &ICatalogItem::get_DatasetSubtype1) == vornRelCardinalityManyToMany;
}

// The workspace does not find every dataset by the physical name, which is in upper case.
BString datasetOf(ICatalogItem& item) { return ask(item, &ICatalogItem::get_CasedPhysicalName); }

// Returns "\Town" for "\Town\Trees", and an empty string at the top level.
std::u16string_view containerIn(std::u16string_view path) noexcept {
  const size_t end = path.rfind(u'\\');
  return end == path.npos ? std::u16string_view() : path.substr(0, end);
}

// Matches the items of a catalog with the tables that exist. A table whose item or owner is found is removed from
// `tables_`, so that it is listed once, or not at all.
class ListBuilder {
 public:
  ListBuilder(IWorkspace& workspace, std::u16string_view container, ListFields fields)
      : workspace_(&workspace),
        catalog_(schema_readers::openCatalog(&workspace)),
        container_(container),
        columns_(columnsFor(fields)),
        listsSystemItems_(readOption()) {}

  std::vector<ListedDataset> build() {
    Items items = isTopLevel() ? readTopLevel() : readContainer();
    for (const auto& item : items)
      check(item->put_Type(GdbCatalogUtil::DatasetItemType(*catalog_, ask(*item, &ICatalogItem::get_Type))));
    removeNamesakes(items);
    readTables();
    if (isTopLevel()) {
      readFolders(items);
      std::erase_if(items, [&](const auto& item) { return isLeftOutAtTop(*item); });
    }
    std::erase_if(items, [&](const auto& item) { return !keepsManagedDataset(*item); });
    if (!listsSystemItems_)
      if (const auto catalogs = extensionFor(vornDTCatalogDataset))
        check(catalogs->RemoveOwnedTableNames(BString(kWorkspaceCatalog), -1, -1, tables_.get()));

    std::vector<ListedDataset> list;
    for (const auto& item : items)
      if (isListed(*item)) list.push_back({.item = item, .table = nullptr});
    if (!isTopLevel()) return list;
    for (Ref<IUnknown> table; fetched(tables_->Next(table.out()));)
      list.push_back({.item = nullptr, .table = queryOrThrow<IDatasetName>(table)});
    return list;
  }

 private:
  static std::u16string columnsFor(ListFields fields) {
    std::u16string columns =
        u"UUID,Name,PhysicalName,Path,Type,Properties,DatasetSubtype1,DatasetSubtype2,DatasetInfo1,DatasetInfo2,"
        u"ObjectID";
    return fields == ListFields::ForItemInfos ? columns + u",ItemInfo" : columns;
  }
  bool readOption() const {
    const auto options = query<IWorkspaceOptions>(workspace_);
    Variant value;
    // A workspace without the option lists no system tables.
    return options && hasValue(options->GetOption(BString(u"EnumSystemTables"), value.out())) &&
           wholeNumberOf(value).value_or(0) != 0;
  }

  bool isTopLevel() const noexcept { return container_.empty() || listsContents(); }
  bool listsContents() const noexcept { return container_ == u"*"; }

  // --- Reading -------------------------------------------------------------------------------------

  Items search(const std::u16string& where) const {
    Ref<ICatalogItemsResultPortion> found;
    check(queryOrThrow<ICatalogDatasetImpl>(catalog_)->SearchItems(newFilter(columns_, where).get(), nullptr,
                                                                   found.out()));
    return itemsOfPortion(found);
  }

  Items readTopLevel() const {
    static const std::vector<Guid> kOtherTypes = {
        kReplicaItemType,     kReplicaDatasetItemType,   kSyncReplicaItemType,
        kSyncDatasetItemType, kHistoricalMarkerItemType, kCodedValueDomainItemType,
        kRangeDomainItemType, kWorkspaceItemType,        kWorkspaceExtensionItemType};
    return search(u"NOT " + isIn(c_fnCatalogItemsType, kOtherTypes));
  }

  Items readContainer() const {
    BString name;
    check(queryOrThrow<IWorkspaceTableNaming>(workspace_)->QualifyDatasetName(BString(container_), name.out()));
    Guid featureDataset;
    const auto internals = queryOrThrow<ICatalogDatasetImpl>(catalog_);
    checkExcept<error::ItemNotFound>(
        internals->GetItemKeys(kFeatureDatasetItemType, name, nullptr, &featureDataset, nullptr));
    if (featureDataset == Guid()) return readFabric(name);
    Ref<ICatalogItemsResultPortion> children;
    check(internals->GetChildItemsWithFields(featureDataset, BString(columns_), flag(!listsSystemItems_), nullptr,
                                             children.out()));
    return itemsOfPortion(children);
  }

  // A parcel fabric knows the names of its classes. They are not its children in the catalog.
  Items readFabric(const BString& name) const {
    Ref<ICatalogItem> item;
    check(catalog_->GetItemByName(kParcelFabricItemType, name, item.out()));
    Ref<IDatasetName> fabric;
    check(queryOrThrow<IWorkspaceDescribedDatasets>(workspace_)->CreateDatasetName(item.get(), fabric.out()));
    const auto classes = ask(*fabric, &IDatasetName::get_SubsetNames);
    std::u16string names;
    for (Ref<IDatasetName> each; classes && fetched(classes->Next(each.out()));)
      addToSqlList(names, sqlText(MakeUpper(ask(*each, &IDatasetName::get_Name).view())));
    return search(isIn(c_fnCatalogItemsType, {kTableItemType, kFeatureClassItemType}) + u" AND PhysicalName IN (" +
                  names + u")");
  }

  // An item of a host, such as a link to a dataset elsewhere, may have the type and name of a dataset's own item.
  void removeNamesakes(Items& items) const {
    const auto registration = query<IWorkspaceItemRegistration>(workspace_);
    if (!registration) return;
    std::map<std::u16string, std::vector<Guid>> named;
    for (const auto& item : items)
      named[ask(*item, &ICatalogItem::get_PhysicalName).str()].push_back(ask(*item, &ICatalogItem::get_UUID));
    std::erase_if(items, [&](const auto& item) {
      const std::vector<Guid>& namesakes = named[ask(*item, &ICatalogItem::get_PhysicalName).str()];
      const auto type = GdbCatalogUtil::DatasetTypeFromCatalogType(ask(*item, &ICatalogItem::get_Type));
      if (!type || namesakes.size() == 1) return false;
      Guid own{};
      check(registration->GetItemUUIDByName(*type, datasetOf(*item), &own));
      return own != ask(*item, &ICatalogItem::get_UUID) && std::ranges::count(namesakes, own) != 0;
    });
  }

  // A feature dataset and a folder may have the same path. Then it is taken for that of the feature dataset.
  void readFolders(const Items& items) {
    const auto forEachPath = [&](const Guid& type, const auto& use) {
      for (const auto& item : items)
        if (ask(*item, &ICatalogItem::get_Type) == type) use(ask(*item, &ICatalogItem::get_Path).str());
    };
    forEachPath(kFolderItemType, [&](const std::u16string& path) { folders_.insert(path); });
    forEachPath(kFeatureDatasetItemType, [&](const std::u16string& path) { folders_.erase(path); });
  }

  void readTables() {
    Ref<IEnumDatasetName> names;
    check(queryOrThrow<IWorkspaceTableNames>(workspace_)->GetDatasetNames(flag(isTopLevel()), names.out()));
    for (Ref<IDatasetName> name; fetched(names->Next(name.out()));)
      check(tables_->Add(ask(*name, &IDatasetName::get_Name), name.get()));
  }

  // --- Matching ------------------------------------------------------------------------------------

  bool hasTable(const BString& name) const {
    VARIANT_BOOL has = VARIANT_FALSE;
    check(tables_->Contains(name, &has));
    return has != VARIANT_FALSE;
  }

  // Null if no extension manages datasets of this type.
  Ref<ICatalogWorkspaceExtension> extensionFor(vornDatasetType type) const {
    const auto manager = query<IWorkspaceExtensionManager>(workspace_);
    Ref<IWorkspaceExtension> extension;
    if (manager) check(manager->GetExtensionForType(type, VARIANT_TRUE, extension.out()));
    return query<ICatalogWorkspaceExtension>(extension);
  }

  // Leaves out folders, hidden items and, unless they are wanted, the contents of containers other than folders.
  bool isLeftOutAtTop(ICatalogItem& item) {
    const BString path = ask(item, &ICatalogItem::get_Path), name = ask(item, &ICatalogItem::get_Name);
    const Guid type = ask(item, &ICatalogItem::get_Type);
    if (path.empty() || type == kFolderItemType) return true;
    const auto datasetType = GdbCatalogUtil::DatasetTypeFromCatalogType(type);
    if (!datasetType) return false;
    if (!ask(item, &ICatalogItem::get_Visible)) {
      static_cast<void>(tables_->Remove(name));  // otherwise its table would be listed as one without an item
      return true;
    }
    const bool isFeatureClass = datasetType == vornDTFeatureClass;
    const bool isRelationshipClass = datasetType == vornDTRelationshipClass;
    const std::u16string_view container = containerIn(path.view());
    if (datasetType == vornDTFeatureDataset || container.empty() || folders_.contains(container)) return false;

    if ((isFeatureClass || isRelationshipClass) && hasTable(name)) featureDatasets_.emplace(container);
    if (listsContents()) return false;
    if (isFeatureClass || (isRelationshipClass && hasOwnTable(item))) {
      static_cast<void>(tables_->Remove(name));
    } else if (const auto extension = extensionFor(*datasetType)) {
      removePrivateTables(item, *extension);
    }
    return true;
  }

  // Lets the extension that manages the dataset decide, and removes the dataset's private tables.
  bool keepsManagedDataset(ICatalogItem& item) {
    const auto type = GdbCatalogUtil::DatasetTypeFromCatalogType(ask(item, &ICatalogItem::get_Type));
    const auto extension = type ? extensionFor(*type) : nullptr;
    if (!extension) return true;
    VARIANT_BOOL keeps = VARIANT_FALSE;
    check(extension->ContainsItemsTable(datasetOf(item), tables_.get(), &keeps));
    if (!listsSystemItems_ || !keeps) removePrivateTables(item, *extension);
    return keeps != VARIANT_FALSE;
  }

  // If the definition is damaged, the tables stay: one item must not end the whole listing.
  void removePrivateTables(ICatalogItem& item, ICatalogWorkspaceExtension& extension) const {
    static_cast<void>(guard([&] {
      return extension.RemoveOwnedTableNames(datasetOf(item), ask(item, &ICatalogItem::get_ObjectID),
                                             definitionIdOf(item, extension), tables_.get());
    }));
  }

  // Returns -1 if the extension gives its datasets no ids.
  int32_t definitionIdOf(ICatalogItem& item, ICatalogWorkspaceExtension& extension) const {
    if (!ask(extension, &ICatalogWorkspaceExtension::get_HasDefinitionID)) return -1;
    const int32_t stored = ask(item, &ICatalogItem::get_DatasetSubtype1);
    if (stored >= 0) return stored;
    Ref<ICatalogItem> whole;
    check(catalog_->GetItemByPhysicalName(ask(item, &ICatalogItem::get_Type),
                                          ask(item, &ICatalogItem::get_PhysicalName), whole.out()));
    int32_t id = -1;
    check(extension.GetDefinitionID(ask(*whole, &ICatalogItem::get_DataElement).get(), &id));
    return id;
  }

  bool isListed(ICatalogItem& item) {
    const Guid type = ask(item, &ICatalogItem::get_Type);
    const BString name = datasetOf(item);
    if (isClass(type)) return tables_->Remove(name) == S_OK;
    if (type == kRelationshipClassItemType && hasOwnTable(item)) static_cast<void>(tables_->Remove(name));
    if (type == kFeatureDatasetItemType)
      return featureDatasets_.contains(ask(item, &ICatalogItem::get_Path).view()) || isOwn(name);
    return type != kRepresentationClassItemType && type != kReplicaItemType && type != kReplicaDatasetItemType &&
           type != kSyncReplicaItemType && type != kSyncDatasetItemType;
  }

  // A feature dataset of another user is listed only if it has classes that are visible.
  bool isOwn(const BString& name) const {
    const schema_readers::TableNameParts parts(*queryOrThrow<ISQLSyntax>(workspace_), name);
    if (parts.owner.empty()) return true;
    VARIANT_BOOL isOwner = VARIANT_FALSE;
    check(queryOrThrow<IWorkspaceTableNaming>(workspace_)->IsOwner(parts.owner, &isOwner));
    return isOwner != VARIANT_FALSE;
  }

  const Ref<IWorkspace> workspace_;
  const Ref<ICatalogSearch> catalog_;
  const std::u16string container_, columns_;
  const bool listsSystemItems_;
  const Ref<TableNameSet> tables_ = make<TableNameSet, TableNameSet>();
  std::set<std::u16string, FoldCaseLess> folders_;          // their paths
  std::set<std::u16string, FoldCaseLess> featureDatasets_;  // the paths of those in which a class is visible
};

}  // namespace

std::vector<ListedDataset> listDatasets(IWorkspace& workspace, std::u16string_view container, ListFields fields) {
  return ListBuilder(workspace, container, fields).build();
}

}  // namespace vorn::catalog
