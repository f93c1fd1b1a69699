#include "catalog/values/item_documentation.h"

#include <vorn/metadata.h>
#include <vorn/tables.h>
#include <vorn/workspace.h>

#include "catalog/values/stored_xml.h"
#include "core/relationships/relationship_ends.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"

namespace vorn::catalog {

Ref<IPropertySet> documentationOf(IName& workspace, std::u16string_view catalog, const Guid& item) {
  constexpr const char16_t* kColumn = u"Documentation";
  Ref<ITable> items;
  check(queryOrThrow<IWorkspaceOpen>(ask(workspace, &IName::Open))
            ->OpenTable(BString(std::u16string(catalog) + u"_Items"), items.out()));
  const auto filter = newFilter(kColumn, u"UUID = '" + FormatGuidString(item) + u"'");
  Ref<ICursor> cursor;
  check(items->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  Ref<IRow> row;
  if (!fetched(cursor->NextRow(row.out()))) return nullptr;

  int32_t column = -1;
  check(cursor->FindField(BString(kColumn), &column));
  Variant xml;
  check(row->get_Value(column, xml.out()));
  if (xml.isNull()) return nullptr;
  const auto document = createOrThrow<IXmlPropertySet2>(CLSID_XmlPropertySet);
  check(document->LoadFromText(readStoredText(xml)));
  return queryOrThrow<IPropertySet>(document);
}

}  // namespace vorn::catalog
