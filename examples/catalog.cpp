// Upgrades an older database to one with a catalog, and finds its datasets and a folder of the host's own there.
#include <vorn/catalog_upgrader.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::expect, host::make;

static int list(const Ref<ICatalogSearch>& catalog, const Guid& type) {
  Ref<ICatalogItemsResultPortion> portion;
  Ref<ICatalogItems> items;
  int32_t count = 0;
  check(catalog->GetItemsOfType(type, nullptr, portion.out()));
  check(portion->get_CatalogItems(items.out()));
  check(items->get_Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<ICatalogItem> item;
    Ref<ICatalogItemType> itemType;
    Guid typeId;
    BString path, typeName;
    check(items->get_Element(i, item.out()));
    check(item->get_Path(path.out()));
    check(item->get_Type(&typeId));
    check(catalog->GetItemType(typeId, itemType.out()));
    check(itemType->get_Name(typeName.out()));
    std::printf("  %s (%s)\n", host::utf8(path.view()).c_str(), host::utf8(typeName.view()).c_str());
  }
  return count;
}

int main() {
  // A new database has a catalog, unless it is created like this.
  const auto properties = make<IPropertySet>(CLSID_PropertySet);
  const Variant no(u"false");
  check(properties->SetProperty(BString(u"CATALOG"), &no));
  const auto workspace = town::build("build/catalog.db", CLSID_LocalWorkspaceFactory, properties);

  // The upgrade adds the catalog in place, or changes nothing if it fails.
  const auto upgrader = make<ICatalogUpgraderImpl>(CLSID_CatalogUpgrader);
  check(upgrader->putref_Workspace(workspace.get()));
  check(upgrader->CheckPrerequisites(VARIANT_TRUE));
  check(upgrader->Upgrade());

  Ref<IUnknown> opened;
  check(as<IWorkspaceCatalog>(workspace)->GetCatalogDataset(opened.out()));
  const auto catalog = as<ICatalogSearch>(opened);
  std::printf("Tables and feature classes:\n");
  expect(list(catalog, kAbstractTableItemType) == 2, "The catalog should list both tables.");

  // The workspace describes new datasets by itself. A host can add items of its own, such as folders.
  town::newTable(workspace, u"Benches", {town::newShapeField(vornGeometryPoint)});
  const auto folder = make<ICatalogItem>(CLSID_CatalogItem);
  check(folder->put_Name(BString(u"Plans")));
  check(folder->put_Type(kFolderItemType));
  Ref<ICatalogItem> added;
  check(as<ICatalogEdit>(opened)->AddItem(folder.get(), Guid{}, added.out()));
  std::printf("Feature classes and folders now:\n");
  expect(list(catalog, kFeatureClassItemType) == 2, "The new feature class should be listed.");
  expect(list(catalog, kFolderItemType) == 2, "The new folder should be listed below the root folder.");
}
