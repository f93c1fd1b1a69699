#include "catalog/dataset/item_types_admin.h"

#include <algorithm>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "catalog/tables/builtin_types.h"
#include "catalog/values/new_values.h"
#include "core/catalog/catalog_tables.h"
#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"

namespace vorn::catalog {
namespace {

void setTypeOfItems(ITable& items, const std::u16string& where, const Guid& type) {
  Ref<IRowBuffer> values;
  check(items.CreateRowBuffer(values.out()));
  const Variant text(FormatGuidString(type));
  check(values->put_Value(fieldIndexOf(*ask(items, &ITable::get_Fields), c_fnCatalogItemsType), &text));
  check(items.UpdateSearchedRows(newFilterForChange(c_fnCatalogItemsType, where).get(), values.get()));
}

}  // namespace

HRESULT CatalogItemTypesAdmin::AddItemType(BSTR name, const Guid& uuid, const Guid& parent,
                                           ICatalogItemType** type) noexcept {
  if (!name) return E_POINTER;
  return produce<ICatalogSearch>(type, [&] {
    if (uuid == Guid{} || parent == Guid{}) throw Failure(E_INVALIDARG, u"An item type needs a UUID and a parent.");
    const auto added = newItemType({.uuid = uuid, .parent = parent, .name = std::u16string(view(name))});
    CatalogChange change(catalog());
    catalog().itemTypes.insert(change.workspace(), *added, {.uuid = uuid});
    change.commit();
    catalog().cache.typesChanged();
    return added;
  });
}

HRESULT CatalogItemTypesAdmin::DeleteItemType(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    Ref<ICatalogItemType> type;
    check(catalog().GetItemType(uuid, type.out()));
    Guid heir = ask(*type, &ICatalogItemType::get_ParentTypeID);
    const std::vector<Guid> types = withSubtypes(catalog(), uuid);
    for (const ItemTypeValues& needed : builtinItemTypes(BuiltinTypes::Core))
      if (std::ranges::count(types, needed.uuid))
        throw Failure(E_INVALIDARG, u"The catalog needs this type: " + needed.name);
    if (std::ranges::find(types, heir) != types.end()) heir = kItemItemType;  // the types form a cycle

    setTypeOfItems(*catalog().items.open(change.workspace()), isIn(c_fnCatalogItemsType, types), heir);
    catalog().itemTypes.remove(change.workspace(), isIn(c_fnCatalogItemTypesUUID, types));
    change.commit();
    catalog().cache.reset();
  });
}

}  // namespace vorn::catalog
