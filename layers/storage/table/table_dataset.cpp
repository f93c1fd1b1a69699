/*
 * Presents a table as a dataset that has a name, a type and a category and can be deleted or
 * renamed. Type and category follow from the schema, where a relationship class takes precedence
 * over a shape field. Delete and Rename do their work inside changeSchema, so that the table
 * controls the change, and refuse system tables before it starts. CanDelete and CanRename also
 * look at the catalog entry of the class.
 */
#include "storage/table/table_dataset.h"

#include "storage/datasets/name_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

void requireOwnTable(std::u16string_view name) {
  if (isSystemTable(name))
    throw Failure(error::NotSupported, u"The system table " + std::u16string(name) + u" cannot be dropped or renamed.");
}

}  // namespace

HRESULT TableDataset::get_Name(BSTR* name) noexcept { return answerLatest(name, &TableSchema::name); }
HRESULT TableDataset::get_FullName(IName** name) noexcept {
  return produce<IDataset>(name, [&] {
    // Held to the end of the body, so that the refresh and the catalog lookups see the same state
    // of the database.
    const Statement snapshot = connection().readSnapshot();
    table().refresh();
    if (const auto row = findDataset(connection(), kRelationshipClasses, schema()->relationshipClass))
      return query<IName>(NameMaker(table().workspace()).nameOf(kRelationshipClasses, *row));
    // Used if the catalog does not list the class: the name and the shape field are then all that
    // the name object can be made from.
    const ListedClass undescribed{.name = schema()->name,
                                  .shapeField = std::u16string(table().fieldName(schema()->shape))};
    return query<IName>(
        NameMaker(table().workspace()).nameOf(findClass(connection(), schema()->id).value_or(undescribed)));
  });
}
HRESULT TableDataset::get_Type(vornDatasetType* type) noexcept {
  return answerLatest(type, [](const TableSchema& table) {
    // Tested before the shape, because the table of a relationship class would otherwise be
    // reported as a plain table or a feature class.
    if (table.relationshipClass >= 0) return kRelationshipClasses.type;
    return table.shape >= 0 ? vornDTFeatureClass : vornDTTable;
  });
}
HRESULT TableDataset::get_Category(BSTR* category) noexcept {
  return answerLatest(category, [](const TableSchema& table) {
    if (table.relationshipClass >= 0) return kRelationshipClasses.category;
    return table.shape >= 0 ? u"Feature Class" : u"Table";
  });
}
HRESULT TableDataset::get_Workspace(IWorkspace** workspace) noexcept { return answer(workspace, &table().workspace()); }

HRESULT TableDataset::CanDelete(VARIANT_BOOL* can) noexcept {
  return produce<IDataset>(can, [&] {
    const auto listed = findClass(connection(), schema()->id);
    // A table that the catalog does not list passes the last test, since no entry ties it to a
    // topology or network.
    return table().canChangeSchema() && !isSystemTable(schema()->name) && !(listed && listed->isInTopologyOrNetwork());
  });
}
HRESULT TableDataset::Delete() noexcept {
  return attempt<IDataset>([&] {
    requireOwnTable(schema()->name);
    table().changeSchema(ClassChange::Deletion, [&] { dropTable(connection(), *schema()); });
    // Reached only if the drop succeeded, so the workspace updates its relationship classes
    // without the table.
    table().workspace().updateRelationshipClasses();
  });
}

HRESULT TableDataset::CanRename(VARIANT_BOOL* can) noexcept {
  return produce<IDataset>(can, [&] {
    const auto listed = findClass(connection(), schema()->id);
    // The conditions differ from those of CanDelete: views and private classes are excluded here,
    // while membership in a topology or network does not matter.
    return table().canChangeSchema() && !isSystemTable(schema()->name) && !schema()->isView &&
           !(listed && listed->isPrivate());
  });
}
HRESULT TableDataset::Rename(BSTR name) noexcept {
  return attempt<IDataset>([&] {
    requireOwnTable(schema()->name);
    Table::Schema renamed;  // a table without a class id is found only by its name
    table().changeSchema(ClassChange::Settings, [&] {
      renameTable(connection(), *schema(), view(name));
      renamed = table().load(view(name));
    });
    // Adopted only after changeSchema has returned. If the renaming or the loading throws, the
    // table does not take the new schema.
    table().adopt(std::move(renamed));
  });
}

}  // namespace vorn::storage
