#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/values/new_values.h"
#include "platform/answer.h"

namespace vorn::catalog {
namespace {

struct CategoryGroup {
  const char16_t* parent;  // in an earlier group; null for the top
  std::vector<const char16_t*> names;
};

const CategoryGroup kCategories[] = {
    {nullptr, {u"Categories"}},
    {u"Categories", {u"Vorn Default Categories"}},
    {u"Vorn Default Categories",
     {u"Administrative and Political Boundaries", u"Agriculture and Farming", u"Atmosphere and Climatic",
      u"Biology and Ecology", u"Cadastral", u"Cultural, Society, and Demographic", u"Elevation and Derived Products",
      u"Environment and Conservation", u"Geological and Geophysical", u"Human Health and Disease",
      u"Imagery and Base Maps", u"Inland Water Resources", u"Locations and Geodetic Networks", u"Oceans and Estuaries",
      u"Transportation Networks", u"Utilities and Communication"}},
    {u"Cultural, Society, and Demographic",
     {u"Demographic", u"Built Environment", u"Archeology and Anthropology", u"American Indian/Alaskan Native",
      u"Historical Features", u"Family and Social Services", u"Law Enforcement", u"Education"}},
    {u"Environment and Conservation", {u"Land Cover", u"Meteorology", u"Natural Resources", u"Environmental Risk"}},
    {u"Inland Water Resources", {u"The Drainage Network", u"Major Water Databases"}},
};

}  // namespace

HRESULT CatalogInternals::CreateDefaultCategories() noexcept {
  return attempt<ICatalogDatasetImpl>([&] {
    CatalogChange change(catalog());
    const auto inCategory = catalog().relationshipTypes.first(change.workspace(), u"Name = 'CategoryInCategory'");
    if (!inCategory) throw Failure(error::ItemNotFound, u"CategoryInCategory");
    const Guid type = ask(*inCategory, &ICatalogRelationshipType::get_UUID);

    std::vector<Ref<ICatalogItem>> items;
    for (const CategoryGroup& group : kCategories)
      for (const char16_t* name : group.names) items.push_back(newItem({.type = kCategoryItemType, .name = name}));
    catalog().items.insertAll(change.workspace(), items);

    std::map<std::u16string_view, Guid> uuids;
    std::vector<Ref<ICatalogRelationship>> relationships;
    for (auto item = items.begin(); const CategoryGroup& group : kCategories)
      for (const char16_t* name : group.names) {
        const Guid uuid = uuids[name] = ask(**item++, &ICatalogItem::get_UUID);
        if (group.parent)
          relationships.push_back(
              newRelationship({.type = type, .origin = uuids.at(group.parent), .destination = uuid}));
      }
    catalog().relationships.insertAll(change.workspace(), relationships);
    change.commit();
    catalog().cache.reset();
  });
}

}  // namespace vorn::catalog
