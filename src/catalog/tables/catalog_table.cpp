#include "catalog/tables/catalog_table.h"

namespace vorn::catalog {

const TableForm itemsForm{u"Items"};
const TableForm itemTypesForm{u"ItemTypes"};
const TableForm relationshipsForm{u"ItemRelationships"};
const TableForm relationshipTypesForm{u"ItemRelationshipTypes"};

void CatalogTableBase::setCatalogName(std::u16string_view catalog) {
  name_ = std::u16string(catalog) + u'_' + form_.suffix;
}

}  // namespace vorn::catalog
