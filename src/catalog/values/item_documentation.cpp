#include "catalog/values/item_documentation.h"

#include <optional>
#include <string_view>

#include <vorn/errors.h>
#include <vorn/metadata.h>

#include "catalog/tables/catalog_table.h"
#include "catalog/values/stored_xml.h"
#include "core/catalog/catalog_tables.h"
#include "core/schema/field_lookup.h"
#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

// Returns the document without its XML declaration, if it begins with one.
std::u16string_view withoutDeclaration(std::u16string_view xml) noexcept {
  constexpr std::u16string_view kStart = u"<?xml";  // "<?xml-stylesheet" is another instruction
  const bool isDeclared = xml.starts_with(kStart) && xml.find_first_of(u" \t\r\n") == kStart.size();
  const size_t end = isDeclared ? xml.find(u"?>") : xml.npos;
  return end == xml.npos ? xml : xml.substr(end + 2);
}

}  // namespace

Variant lateValueOf(const ItemValues& item, const char16_t* column, const Variant& last) {
  const auto workspace = queryOrThrow<IWorkspace>(ask(*item.workspace, &IName::Open));
  const bool hasUuid = item.uuid != Guid();  // a search may have read only other fields
  std::optional<Variant> value;
  CatalogTableBase(itemsForm, item.catalog)
      .read(*workspace,
            hasUuid ? equals(c_fnCatalogItemsUUID, item.uuid) : equals(c_fnCatalogItemsObjectID, item.objectId), column,
            [&](IRow& row) { value = valueAt(row, fieldIndexOf(*ask(row, &IRow::get_Fields), column)); });
  if (!value && last.vt != VT_EMPTY) return last;
  if (!value)
    throw Failure(error::ItemNotFound,
                  u"The item was deleted. Get its documentation and its item information before you delete it.");
  return *std::move(value);
}

Variant storedDocument(IPropertySet* given) {
  // Comments are not stored, but the client's document keeps them.
  const auto document = cloneOf(queryOrThrow<IXmlPropertySet2>(given));
  BString xml;
  // An object whose first load has failed holds an empty document, which could not be read again.
  if (document->RemoveComments(BString(u"/"), xml.out()) == S_FALSE)
    throw Failure(E_FAIL, u"The document has no root element.");
  check(document->RemoveComments(nullptr, xml.out()));
  return storedText(BString(withoutDeclaration(xml.view())));
}

Ref<IPropertySet> readDocument(const VARIANT& bytes) {
  const auto document = createOrThrow<IXmlPropertySet2>(CLSID_XmlPropertySet);
  check(document->LoadFromText(readStoredText(bytes)));
  return queryOrThrow<IPropertySet>(document);
}

}  // namespace vorn::catalog
