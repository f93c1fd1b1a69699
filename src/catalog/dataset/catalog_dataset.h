// One catalog of a workspace. Each interface is implemented by one entry of the list; see catalog_entry.h.
#pragma once

#include <vorn/class_ids.h>

#include "catalog/dataset/caching.h"
#include "catalog/dataset/catalog_identity.h"
#include "catalog/dataset/catalog_state.h"
#include "catalog/dataset/documentation.h"
#include "catalog/dataset/edits.h"
#include "catalog/dataset/internals.h"
#include "catalog/dataset/item_types_admin.h"
#include "catalog/dataset/relationship_types_admin.h"
#include "catalog/dataset/searches.h"

namespace vorn {

// Joins the entries into one object around a single CatalogState, which holds the tables, the
// cache and the searches that they share. An entry reaches that state by a static_cast to this
// class, so it must be used only as a base of a CatalogDataset. The bare interfaces in the list
// have no entry class of their own here.
class CatalogDataset final
    : public Implements<CatalogDataset, catalog::CatalogIdentity, ICatalogDataset, catalog::CatalogInternals,
                        catalog::CatalogSearches, catalog::CatalogEdits, catalog::CatalogItemTypesAdmin,
                        catalog::CatalogRelationshipTypesAdmin, ICatalogTypeCategoriesAdmin, ICatalogDocPropsAdmin,
                        catalog::CatalogVersioning, catalog::CatalogCaching, catalog::CatalogDocumentation,
                        Extends<catalog::CatalogState>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogDataset, .name = u"CatalogDataset"};
};

}  // namespace vorn
