#include "catalog/values/item_documentation.h"

#include <vorn/metadata.h>

#include "catalog/tables/catalog_table.h"
#include "catalog/values/stored_xml.h"
#include "core/catalog/catalog_tables.h"
#include "core/schema/field_lookup.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::catalog {

LateColumns lateColumnsOf(IName& workspace, std::u16string_view catalog, const Guid& item) {
  const auto opened = queryOrThrow<IWorkspace>(ask(workspace, &IName::Open));
  const CatalogTableBase items(itemsForm, catalog);
  LateColumns late;
  items.read(*opened, equals(c_fnCatalogItemsUUID, item), u"Documentation,ItemInfo,Shape", [&](IRow& row) {
    const Ref<IFields> fields = ask(row, &IRow::get_Fields);
    const auto valueOf = [&](const char16_t* column) {
      Variant value = valueAt(row, fieldIndexOf(*fields, column));
      return value.isNull() ? Variant() : value;
    };
    late.documentation = valueOf(c_fnCatalogItemsDocumentation);
    late.itemInfo = valueOf(c_fnCatalogItemsItemInfo);
    late.shape = objectIn<IGeometry>(valueOf(c_fnCatalogItemsShape));
  });
  return late;
}

Ref<IPropertySet> readDocument(const VARIANT& bytes) {
  const auto document = createOrThrow<IXmlPropertySet2>(CLSID_XmlPropertySet);
  check(document->LoadFromText(readStoredText(bytes)));
  return queryOrThrow<IPropertySet>(document);
}

}  // namespace vorn::catalog
