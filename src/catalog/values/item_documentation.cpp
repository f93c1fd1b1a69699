#include "catalog/values/item_documentation.h"

#include <vorn/metadata.h>

#include "catalog/tables/catalog_table.h"
#include "catalog/values/stored_xml.h"
#include "core/schema/field_lookup.h"
#include "core/workspace/catalog_tables.h"
#include "platform/or_throw.h"

namespace vorn::catalog {

Ref<IPropertySet> documentationOf(IName& workspace, std::u16string_view catalog, const Guid& item) {
  const auto opened = queryOrThrow<IWorkspace>(ask(workspace, &IName::Open));
  CatalogTableBase items(itemsForm);
  items.setCatalogName(catalog);
  Ref<IXmlPropertySet2> document;
  items.read(*opened, equals(c_fnCatalogItemsUUID, item), c_fnCatalogItemsDocumentation, [&](IRow& row) {
    Variant xml;
    check(row.get_Value(fieldIndexOf(*ask(row, &IRow::get_Fields), c_fnCatalogItemsDocumentation), xml.out()));
    if (xml.isNull()) return;
    document = createOrThrow<IXmlPropertySet2>(CLSID_XmlPropertySet);
    check(document->LoadFromText(readStoredText(xml)));
  });
  return query<IPropertySet>(document);
}

}  // namespace vorn::catalog
