#include "core/names/object_classes.h"

#include <vorn/catalog.h>
#include <vorn/errors.h>
#include <vorn/query.h>
#include <vorn/table_naming.h>

#include "core/names/dataset_name.h"
#include "core/workspace/catalog.h"
#include "core/workspace/system_tables.h"
#include "framework/text/utf8.h"

namespace vorn {
namespace {

Ref<ITable> openTableOf(IWorkspace* workspace, BSTR name) {
  Ref<ITable> table;
  check(queryOrThrow<IWorkspaceOpen>(Ref(workspace))->OpenTable(name, table.out()));
  return table;
}

// The item of a class has the id of the class.
HRESULT nameOfItem(IWorkspace* workspace, int32_t id, BString& name) {
  const auto catalog = queryOrThrow<ICatalogSearch>(
      ask(*queryOrThrow<IWorkspaceCatalog>(workspace), &IWorkspaceCatalog::GetCatalogDataset));
  Ref<ICatalogItem> item;
  const HRESULT result = catalog->GetItemByObjectID(id, item.out());
  if (result == error::ItemNotFound) {
    check(SetErrorInfo(0, nullptr));
    return S_FALSE;
  }
  check(result);
  name = ask(*item, &ICatalogItem::get_Name);
  return S_OK;
}

}  // namespace

HRESULT FdaCoreUtil::GetObjectClassID(IWorkspace* workspace, BSTR name, int32_t& id) noexcept {
  id = -1;
  return guard([&] {
    if (const auto objectClass = query<IObjectClass>(openTableOf(workspace, name)))
      id = ask(*objectClass, &IObjectClass::get_ObjectClassID);
    return id == -1 ? S_FALSE : S_OK;
  });
}

HRESULT FdaCoreUtil::GetObjectClassModelName(IWorkspace* workspace, BSTR name, BString& modelName) noexcept {
  return guard([&] {
    const auto model = query<IModelInfo>(openTableOf(workspace, name));
    modelName = model ? ask(*model, &IModelInfo::get_ModelName) : BString(u"");
  });
}

HRESULT FdaCoreUtil::GetObjectClassName(IWorkspace* workspace, int32_t id, BString& name) noexcept {
  name = BString();
  return guard([&] {
    if (GdbCatalogUtil::IsCatalogSchema(workspace)) return nameOfItem(workspace, id, name);
    BString tableName;
    check(queryOrThrow<IWorkspaceTableNaming>(workspace)->GetSystemTableName(BString(c_tnObjectClasses),
                                                                             tableName.out()));
    const auto classes = openTableOf(workspace, tableName);
    Ref<IQueryFilter> filter;
    check(create(CLSID_QueryFilter, filter));
    check(filter->put_WhereClause(BString(c_fnObjectClassesID + toUtf16(" = " + std::to_string(id)))));
    Ref<ICursor> cursor;
    check(classes->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    Ref<IRow> row;
    if (!fetched(cursor->NextRow(row.out()))) return S_FALSE;
    int32_t column = -1;
    check(classes->FindField(BString(c_fnObjectClassesName), &column));
    Variant value;
    check(row->get_Value(column, value.out()));
    if (value.vt != VT_BSTR) return S_FALSE;
    name = BString(view(value.bstrVal));
    return S_OK;
  });
}

}  // namespace vorn
