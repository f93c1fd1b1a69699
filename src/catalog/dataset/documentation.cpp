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

}  // namespace

HRESULT CatalogDocumentation::GetDocumentation(const Guid& type, BSTR name, IPropertySet** document) noexcept {
  return produce<ICatalogDatasetMetadata>(document, [&]() -> std::optional<Ref<IPropertySet>> {
    const auto item =
        catalog().items.first(*catalog().workspace(), isNamed(view(name)) + u" AND " + isOfType(catalog(), type));
    if (!item) throw Failure(error::ItemNotFound, std::u16string(view(name)));
    Ref<IPropertySet> found = ask(*item, &ICatalogItem::get_Documentation);
    return found ? std::optional(std::move(found)) : std::nullopt;
  });
}

HRESULT CatalogDocumentation::SetDocumentation(const Guid& type, BSTR name, IPropertySet* document) noexcept {
  return attempt<ICatalogDatasetMetadata>([&] {
    CatalogChange change(catalog());
    Ref<ICatalogItem> item;
    check(catalog().GetItemByPhysicalName(type, name, item.out()));
    check(item->putref_Documentation(document));
    // An item whose definition cannot be read keeps its information.
    static_cast<void>(
        guard([&] { return item->putref_ItemInfo(itemInfoFrom(change.workspace(), *item, document).get()); }));
    check(catalog().UpdateItem(item.get()));
    change.commit();
  });
}

}  // namespace vorn::catalog
