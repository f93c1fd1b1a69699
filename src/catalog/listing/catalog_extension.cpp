// The workspace extension that manages the catalogs of a workspace.
#include <vorn/catalog_datasets.h>
#include <vorn/catalog_extension.h>
#include <vorn/catalog_internals.h>
#include <vorn/catalog_upgrader.h>
#include <vorn/class_ids.h>
#include <vorn/dataset_records.h>
#include <vorn/errors.h>
#include <vorn/helpers.h>
#include <vorn/table_naming.h>

#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "core/errors.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/schema_access.h"
#include "core/workspace/workspace_extension.h"
#include "framework/collections/enumerators.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The tables of a catalog, without its name. The first has the items.
constexpr std::u16string_view kOwnedTables[] = {u"Items",
                                                u"ItemTypes",
                                                u"ItemRelationships",
                                                u"ItemRelationshipTypes",
                                                u"EditingTemplates",
                                                u"EditingTemplateRelationships"};

// The parts are joined by one underscore: a catalog "Sales" has its items in "Sales_Items".
std::u16string ownedTable(std::u16string_view catalog, std::u16string_view table) {
  return std::u16string(catalog) + u'_' + std::u16string(table);
}

// Accepts the wildcard type too, unlike get_HandlesDatasetType, which is true for the catalog type
// alone.
bool managesType(vornDatasetType type) noexcept { return type == vornDTCatalogDataset || type == vornDTAny; }

// An empty enumerator instead of null lets callers loop without a null test.
Ref<IEnumDatasetName> noNames() { return make<EmptyEnum<IEnumDatasetName>, IEnumDatasetName>(); }

}  // namespace

// Makes catalogs available as a dataset type of the workspace. One group of methods tells callers
// which tables belong to a catalog, by adding the table suffixes to its name; the other opens and
// creates catalogs. The workspace's own catalog is reached through workspaceCatalog() and is the
// register in which createCatalog looks for duplicates and enters new catalogs. The others are
// held open in the list behind datasets(), which GetDataset searches and createCatalog extends, so
// callers share the same objects.
class CatalogDatasetWorkspaceExtension final
    : public Implements<CatalogDatasetWorkspaceExtension, Also<IWorkspaceExtension, IWorkspaceExtension3>,
                        Also<IWorkspaceExtension2, IWorkspaceExtension3>, WorkspaceExtension,
                        ICatalogWorkspaceExtension, Also<IWorkspaceExtensionControl, IWorkspaceExtensionControl>,
                        Also<IWorkspaceDataElementsExtension, IWorkspaceDataElementsExtension2>,
                        IWorkspaceDataElementsExtension2, Also<IDatasetContainer, IDatasetContainer3>,
                        Also<IDatasetContainer2, IDatasetContainer3>, IDatasetContainer3, IWorkspaceDatasetExtension,
                        IWorkspaceExtensionImpl, IWorkspaceDatasetExtensionTransfer,
                        ICatalogDatasetWorkspaceExtension> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogDatasetWorkspaceExtension,
                                   .name = u"CatalogDatasetWorkspaceExtension"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, about.name); }
  // The tables of the workspace's own catalog. Only that of the items has shapes.
  HRESULT GetPrivateDatasetNames(vornDatasetType type, IEnumBSTR** names) noexcept override {
    // Other types have no private tables here, so the result is cleared and no enumerator is made.
    if (type != vornDTFeatureClass && type != vornDTTable) return clearOut(names);
    return produce<IWorkspaceExtension>(names, [&] {
      const std::span tables(kOwnedTables);
      std::vector<std::u16string> all;
      // This split relies on the items being first in kOwnedTables: a feature class request gets
      // that one name, a table request the other five. Reordering the array would report tables
      // under the wrong type.
      for (const std::u16string_view table : type == vornDTTable ? tables.subspan(1) : tables.first(1))
        all.push_back(ownedTable(kWorkspaceCatalog, table));
      return make<EnumBSTR, IEnumBSTR>(std::move(all));
    });
  }
  HRESULT get_HandlesDatasetType(vornDatasetType type, VARIANT_BOOL* handles) noexcept override {
    return answer(handles, type == vornDTCatalogDataset);
  }
  HRESULT GetPrivateDatasetNamesWithOwners(IEnumDatasetName** tables, IEnumDatasetName** owners) noexcept override {
    RETURN_IF_FAILED(clearOut(tables, owners));
    return guard([&] {
      // Both enumerators are made before `tables` is set, and `none` releases the first if making
      // the second throws. The caller so gets both or neither.
      auto none = noNames();
      *owners = noNames().detach();
      *tables = none.detach();
    });
  }

  HRESULT ContainsItemsTable(BSTR dataset, ITableNameSet* tables, VARIANT_BOOL* contains) noexcept override {
    if (!tables) return E_POINTER;
    // The items table alone stands for the catalog; the other five are not looked for.
    return guard([&] { return tables->Contains(BString(ownedTable(view(dataset), kOwnedTables[0])), contains); });
  }
  HRESULT RemoveOwnedTableNames(BSTR dataset, int32_t, int32_t, ITableNameSet* tables) noexcept override {
    if (!tables) return E_POINTER;
    // The result of each Remove is ignored, so a name that cannot be removed does not keep the
    // later ones in the set.
    return guard([&] {
      for (const std::u16string_view table : kOwnedTables)
        static_cast<void>(tables->Remove(BString(ownedTable(view(dataset), table))));
    });
  }
  HRESULT get_HasDefinitionID(VARIANT_BOOL* has) noexcept override { return answer(has, false); }
  HRESULT GetDefinitionID(IUnknown*, int32_t* id) noexcept override {
    // The ID is set to -1 even though the call then fails, so a caller that ignores the result
    // does not read an uninitialized value.
    RETURN_IF_FAILED(answer(id, -1));
    return E_NOTIMPL;
  }

  HRESULT CreateDataElement(vornDatasetType type, IDataElement** element) noexcept override {
    RETURN_IF_FAILED(clearOut(element));
    if (!managesType(type)) return error::DatasetTypeUnsupported;
    return produce(element, [] { return createOrThrow<IDataElement>(CLSID_CatalogDataElement); });
  }
  HRESULT OwnsDatasetType(vornDatasetType type, VARIANT_BOOL* owns) noexcept override {
    return get_HandlesDatasetType(type, owns);
  }
  HRESULT UpdateDataset(IDataElement*) noexcept override {
    return refuse<IDatasetContainer3>(error::PropertyNotUpdatable);
  }

  HRESULT GetDataset(vornDatasetType type, BSTR name, IDataset** dataset) noexcept override {
    // An empty name is refused before the catalogs are read or the name is qualified.
    if (view(name).empty()) return refuse<IDatasetContainer2>(error::InvalidNetworkDatasetName);
    return produce<IDatasetContainer2>(dataset, [&] {
      if (!managesType(type)) throw Failure(error::DatasetTypeUnsupported);
      // The name is qualified first because it is compared with the full names of the open
      // catalogs. Case does not matter in that comparison.
      const BString wanted = qualifiedName(name);
      for (const auto& each : datasets())
        if (FoldCaseEqual()(ask(*each, &IDataset::get_Name).view(), wanted.view())) return each;
      throw Failure(error::DatasetNotFound, wanted.str());
    });
  }
  HRESULT CreateDataset(IDataElement* element, IDataset** dataset) noexcept override {
    return produce<IDatasetContainer3>(dataset, [&] { return createCatalog(element); });
  }

  HRESULT GetDatasetNames(vornDatasetType type, IDatasetName*, IEnumDatasetName** names) noexcept override {
    RETURN_IF_FAILED(clearOut(names));
    // Catalogs are not listed through this method: a managed type gets an empty enumerator,
    // another type an error.
    return managesType(type) ? produce(names, noNames) : error::DatasetTypeUnsupported;
  }
  HRESULT Reserved7(IDatasetName* name, intptr_t, VARIANT_BOOL* isOther) noexcept override {
    // A null name counts as other, and so does the name of a dataset that is not a catalog.
    return produce(isOther, [&] { return !name || ask(*name, &IDatasetName::get_Type) != vornDTCatalogDataset; });
  }
  HRESULT Reserved8(IDatasetName* name, intptr_t option, VARIANT_BOOL* isOther) noexcept override {
    return Reserved7(name, option, isOther);
  }
  HRESULT Reserved15(vornDatasetType type, VARIANT_BOOL* reply) noexcept override {
    // The reply is true even for a type that is then refused, so only the HRESULT tells the types
    // apart.
    RETURN_IF_FAILED(answer(reply, true));
    return type == vornDTCatalogDataset ? S_OK : E_INVALIDARG;
  }
  HRESULT Reserved21(IEnumDatasetName** first, IEnumDatasetName** second) noexcept override {
    return GetPrivateDatasetNamesWithOwners(first, second);
  }

  // An older workspace has no catalogs to upgrade, and they are not transferred.
  HRESULT UpgradeItems(ICatalogUpgraderImpl*) noexcept override { return S_OK; }
  HRESULT DeleteUpgradedTables(ICatalogUpgraderImpl*, int32_t) noexcept override { return S_OK; }
  HRESULT AddNameMappings(IEnumNameMapping*, IWorkspace*) noexcept override { return S_OK; }

  HRESULT get_CatalogDataset(ICatalogDataset** catalog) noexcept override {
    return produce<ICatalogDatasetWorkspaceExtension>(catalog, [&] { return workspaceCatalog<ICatalogDataset>(); });
  }

 private:
  template <class I>
  Ref<I> workspaceCatalog() const {
    // A workspace without this interface fails with NeedsNewerRelease. The template lets callers
    // ask for the same catalog as a dataset, as a search or as its internal interface.
    const auto source = queryOrThrow<IWorkspaceCatalog>(this->workspace(), error::NeedsNewerRelease);
    return queryOrThrow<I>(ask(*source, &IWorkspaceCatalog::GetCatalogDataset));
  }

  BString qualifiedName(BSTR name) const {
    BString result;
    check(queryOrThrow<IWorkspaceTableNaming>(this->workspace())->QualifyDatasetName(name, result.out()));
    return result;
  }

  // The catalogs other than the workspace's own. They are read on first use, and again after a rollback, which may have
  // removed one.
  std::vector<Ref<IDataset>>& datasets() {
    const auto opened = queryOrThrow<IWorkspace>(this->workspace());
    // The count is taken before the records are read. If a rollback happens during the reading,
    // the stored count is already out of date and the next call reads again.
    const uint64_t rollbacks = rollbacksOf(opened.get());
    if (datasets_ && rollbacks == rollbacks_) return *datasets_;
    Ref<IEnumExtensionDatasetRecord> records;
    check(queryOrThrow<IWorkspaceExtensionDatasets>(opened)->GetExtensionDatasets(vornDTCatalogDataset, records.out()));
    std::vector<Ref<IDataset>> found;
    for (Ref<IExtensionDatasetRecord> record; fetched(records->Next(record.out()));) {
      const auto catalog = createOrThrow<ICatalogDatasetImpl>(CLSID_CatalogDataset);
      check(catalog->Init(opened.get(), ask(*record, &IExtensionDatasetRecord::get_Text1)));
      found.push_back(queryOrThrow<IDataset>(catalog));
    }
    // The count and the list change only after all catalogs were opened. If one fails, the old
    // pair stays, and the next call tries again. Replacing the list ends references that earlier
    // calls returned.
    rollbacks_ = rollbacks;
    return datasets_.emplace(std::move(found));
  }

  // Everything that can be refused is checked before the first change: the element's interfaces,
  // spatial reference, name, ownership and duplicates. Then the catalog is made, entered in the
  // workspace's catalog and added to the open ones.
  Ref<IDataset> createCatalog(IDataElement* element) {
    const auto description = queryOrThrow<ICatalogElement>(element, error::WrongDataElementType);
    const auto location = queryOrThrow<IGeoDatasetElement>(element, error::WrongDataElementType);
    const auto reference = ask(*location, &IGeoDatasetElement::get_SpatialReference);
    if (!reference) throw Failure(error::InvalidSpatialReference);
    const BString name = ask(*element, &IDataElement::get_Name);
    if (name.empty()) throw Failure(error::InvalidName);
    const auto opened = queryOrThrow<IWorkspace>(this->workspace());
    const HRESULT isOwner = FdaCoreUtil::UserIsOwner(opened.get(), name.view());
    check(isOwner);
    // S_FALSE is a success code, so check() lets it pass and it needs a test of its own.
    if (isOwner == S_FALSE) throw Failure(error::NotOwner);

    const BString fullName = qualifiedName(name);
    Ref<ICatalogItem> item;
    // Not finding the item is the wanted outcome and leaves `item` null; other failures still
    // throw.
    checkExcept<error::ItemNotFound>(
        workspaceCatalog<ICatalogSearch>()->GetItemByPhysicalName(kCatalogDatasetItemType, fullName, item.out()));
    if (item) throw Failure(error::DatasetExists, fullName.str());

    // The list is fetched before the catalog is made. If it were first read afterwards, it could
    // already contain the new catalog, which would then be added twice.
    std::vector<Ref<IDataset>>& known = datasets();
    AtomicChange change(opened.get());
    const auto catalog = createOrThrow<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    check(catalog->Create(opened.get(), name, ask(*description, &ICatalogElement::get_HasAllTypes), reference.get()));
    check(catalog->CreateRootFolder(0));
    // The element is completed before AddDataElement, which enters it in the workspace's catalog.
    // It gets the qualified name, while Create above and the path below use the name as given.
    check(element->put_Name(fullName));
    check(element->put_CatalogPath(BString(std::u16string(GdbCatalogUtil::GetRootFolderPath()) + name.str())));
    check(element->put_FullPropsRetrieved(VARIANT_TRUE));
    check(workspaceCatalog<ICatalogDatasetImpl>()->AddDataElement(element, Guid(), item.out()));
    auto created = queryOrThrow<IDataset>(catalog);
    // Steps that can fail, the query above and this allocation, come before the commit. Afterwards
    // emplace_back needs no memory, so a committed catalog also gets into the list.
    known.reserve(known.size() + 1);
    change.commit();
    return known.emplace_back(std::move(created));
  }

  // An empty optional means not read yet, while an empty vector means that there are no catalogs.
  // Without the difference, a workspace that has none would be read on every call.
  std::optional<std::vector<Ref<IDataset>>> datasets_;
  uint64_t rollbacks_ = 0;  // of the workspace, before the datasets were read
};

}  // namespace vorn
