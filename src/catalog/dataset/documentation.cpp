#include "catalog/dataset/documentation.h"

#include <optional>

#include <vorn/data_elements.h>
#include <vorn/dataset_services.h>
#include <vorn/errors.h>
#include <vorn/item_info.h>
#include <vorn/workspace_name.h>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "core/catalog/catalog_tables.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

// Derives the item information, such as the title and the tags, from the definition and this document.
Ref<IItemInfo> itemInfoFrom(IWorkspace& workspace, ICatalogItem& item, IPropertySet* document) {
  const auto element = queryOrThrow<IDataElement>(ask(item, &ICatalogItem::get_DataElement));
  const auto metadata = queryOrThrow<IMetadata>(element);
  const auto name = queryOrThrow<IWorkspaceName>(ask(*queryOrThrow<IDataset>(&workspace), &IDataset::get_FullName));
  const Ref<IPropertySet> previous = ask(*metadata, &IMetadata::GetMetadata);
  check(metadata->SetMetadata(document));
  Ref<IItemInfo> info;
  const HRESULT result =
      createOrThrow<IItemInfoFactory>(CLSID_ItemInfoFactory)->CreateFromElement(name.get(), element.get(), info.out());
  check(metadata->SetMetadata(previous.get()));
  check(result);
  return info;
}

Ref<ICatalogItem> requireItem(CatalogState& catalog, const Guid& type, BSTR name) {
  const auto recorded = catalog.itemOfDataset(type, view(name));
  auto item =
      catalog.items.first(*catalog.workspace(), recorded ? equals(c_fnCatalogItemsUUID, *recorded)
                                                         : isNamed(view(name)) + u" AND " + isOfType(catalog, type));
  return item ? item : throw Failure(error::ItemNotFound, std::u16string(view(name)));
}

}  // namespace

void setDocumentation(IWorkspace& workspace, ICatalogItem& item, IPropertySet* document) {
  check(item.putref_Documentation(document));
  // An item whose definition cannot be read keeps its information.
  tolerate(guard([&] { return item.putref_ItemInfo(itemInfoFrom(workspace, item, document).get()); }));
}

HRESULT CatalogDocumentation::GetDocumentation(const Guid& type, BSTR name, IPropertySet** document) noexcept {
  return produce<ICatalogDatasetMetadata>(document, [&]() -> std::optional<Ref<IPropertySet>> {
    Ref<IPropertySet> found = ask(*requireItem(catalog(), type, name), &ICatalogItem::get_Documentation);
    return found ? std::optional(std::move(found)) : std::nullopt;
  });
}

HRESULT CatalogDocumentation::SetDocumentation(const Guid& type, BSTR name, IPropertySet* document) noexcept {
  return attempt<ICatalogDatasetMetadata>([&] {
    if (view(name).empty()) throw Failure(E_INVALIDARG);
    CatalogChange change(catalog());
    const auto item = requireItem(catalog(), type, name);
    setDocumentation(change.workspace(), *item, document);
    check(catalog().UpdateItem(item.get()));
    change.commit();
  });
}

}  // namespace vorn::catalog
