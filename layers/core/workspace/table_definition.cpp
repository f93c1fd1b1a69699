#include "core/workspace/table_definition.h"

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/spatial_reference.h>

#include "core/schema/field_types.h"
#include "core/schema/required_fields.h"
#include "core/schema/wgs84.h"
#include "core/workspace/atomic_change.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

Ref<IGeometryDef> polygonsInWgs84() {
  Ref<IGeometryDefEdit> definition;
  check(create(CLSID_GeometryDef, definition));
  check(definition->put_GeometryType(vornGeometryPolygon));
  check(definition->putref_SpatialReference(newWgs84().get()));
  return definition;
}

Ref<IFieldsEdit> fieldsOf(const TableDef& table) {
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const ColumnDef& column : table.columns) {
    const auto field = newField(column.name, column.type);
    if (column.type == vornFieldTypeGeometry) check(field->putref_GeometryDef(polygonsInWgs84().get()));
    if (isIdType(column.type)) check(field->put_IsNullable(VARIANT_FALSE));
    check(fields->AddField(field.get()));
  }
  return fields;
}

void addIndex(ITable& table, const IndexDef& definition) {
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const char16_t* column : {definition.column, definition.secondColumn})
    if (column) check(fields->AddField(newField(column, vornFieldTypeInteger).get()));  // only the name matters
  Ref<IIndexEdit> index;
  check(create(CLSID_Index, index));
  check(index->put_Name(BString(definition.column)));
  check(index->putref_Fields(fields.get()));
  check(table.AddIndex(index.get()));
}

// Only the library itself may use the names of a workspace's own catalog.
Ref<ITable> createTable(IWorkspace* workspace, const BString& name, IFields& fields) {
  Ref<ITable> table;
  const auto catalogTables = query<IWorkspaceCatalogTables>(workspace);
  if (catalogTables && FoldCaseEqual()(name.view().substr(0, 4), u"GDB_"))
    check(catalogTables->CreateCatalogTable(name, &fields, table.out()));
  else
    check(queryOrThrow<IWorkspaceOpen>(workspace, E_INVALIDARG)
              ->CreateTable(name, &fields, nullptr, nullptr, nullptr, table.out()));
  return table;
}

}  // namespace

HRESULT MerivalUtil::DefineTable(IWorkspace* workspace, const TableDef& definition, std::u16string_view name) noexcept {
  return attempt<IWorkspaceOpen>([&] {
    AtomicChange change(workspace);
    const auto table = createTable(workspace, BString(name), *fieldsOf(definition));
    for (const IndexDef& index : definition.indexes) addIndex(*table, index);
    change.commit();
  });
}

}  // namespace vorn
