/*
 * Finds out which classes a workspace holds. Lookups by name open the table itself and ask its
 * object. The lookup by id and the two MerivalUtil functions read the system table of classes,
 * except that GetObjectClassName asks the catalog if the workspace has a catalog schema. The
 * FdaCoreUtil functions run inside guard and return an HRESULT, while those of MerivalUtil throw.
 */
#include "core/names/object_classes.h"

#include <algorithm>
#include <unordered_map>

#include <vorn/catalog.h>
#include <vorn/catalog_datasets.h>
#include <vorn/errors.h>
#include <vorn/query.h>
#include <vorn/system_tables.h>
#include <vorn/table_naming.h>

#include "core/catalog/catalog.h"
#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "core/workspace/schema_readers.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr std::u16string_view kSystemTablePrefix = u"GDB_";

Ref<ITable> openObjectClasses(IWorkspace* workspace) {
  return openTableIn(
      workspace, schema_readers::systemTableName(*queryOrThrow<IWorkspaceTableNaming>(workspace), c_tnObjectClasses));
}

// The item of a class has the id of the class.
HRESULT nameOfItem(IWorkspace* workspace, int32_t id, BString& name) {
  Ref<ICatalogItem> item;
  // Lets only the "not found" error pass, which leaves the item null and becomes S_FALSE below.
  // Other failures throw.
  checkExcept<error::ItemNotFound>(schema_readers::openCatalog(workspace)->GetItemByObjectID(id, item.out()));
  if (!item) return S_FALSE;
  name = ask(*item, &ICatalogItem::get_Name);
  return S_OK;
}

}  // namespace

HRESULT FdaCoreUtil::GetObjectClassID(IWorkspace* workspace, BSTR name, int32_t& id) noexcept {
  // Set before anything can fail, so the caller gets -1 on an error too.
  id = -1;
  return guard([&] {
    // A table that is no object class leaves the id at -1. A class that itself reports -1 is
    // treated the same way, as not registered.
    if (const auto objectClass = query<IObjectClass>(openTableIn(workspace, name)))
      id = ask(*objectClass, &IObjectClass::get_ObjectClassID);
    return id == -1 ? S_FALSE : S_OK;
  });
}

HRESULT FdaCoreUtil::GetObjectClassModelName(IWorkspace* workspace, BSTR name, BString& modelName) noexcept {
  return guard([&] {
    const auto model = query<IModelInfo>(openTableIn(workspace, name));
    modelName = model ? ask(*model, &IModelInfo::get_ModelName) : BString(u"");
  });
}

HRESULT FdaCoreUtil::GetObjectClassName(IWorkspace* workspace, int32_t id, BString& name) noexcept {
  name = BString();
  return guard([&] {
    if (GdbCatalogUtil::IsCatalogSchema(workspace)) return nameOfItem(workspace, id, name);
    const auto classes = openObjectClasses(workspace);
    // For id 7 the condition is the name of the id field followed by " = 7".
    const auto filter = newFilter({}, c_fnObjectClassesID + toUtf16(" = " + std::to_string(id)));
    Ref<ICursor> cursor;
    check(classes->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    Ref<IRow> row;
    if (!fetchRow(*cursor, row)) return S_FALSE;
    int32_t column = -1;
    check(classes->FindField(BString(c_fnObjectClassesName), &column));
    const Variant value = valueAt(*row, column);
    // A row whose name is not a string, such as a database null, counts as no class, and `name`
    // stays null.
    if (value.vt != VT_BSTR) return S_FALSE;
    name = BString(view(value.bstrVal));
    return S_OK;
  });
}

std::vector<MerivalUtil::ObjectClassInfo> MerivalUtil::GetObjectClassesInfo(IWorkspace& workspace) {
  std::unordered_map<std::u16string, vornDatasetType> listed;  // the classes that are datasets of their own
  Ref<IEnumDatasetName> names;
  check(queryOrThrow<IWorkspaceTableNames>(&workspace)->GetDatasetNames(VARIANT_TRUE, names.out()));
  for (Ref<IDatasetName> name; fetched(names->Next(name.out()));)
    listed.emplace(ask(*name, &IDatasetName::get_Name).view(), ask(*name, &IDatasetName::get_Type));

  std::vector<ObjectClassInfo> classes;
  const auto table = openObjectClasses(&workspace);
  const int32_t idField = fieldIndexOf(*ask(*table, &ITable::get_Fields), c_fnObjectClassesID);
  const int32_t nameField = fieldIndexOf(*ask(*table, &ITable::get_Fields), c_fnObjectClassesName);
  Ref<ICursor> rows;
  check(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    const Variant id = valueAt(*row, idField), value = valueAt(*row, nameField);
    if (value.vt != VT_BSTR || view(value.bstrVal).starts_with(kSystemTablePrefix)) continue;
    const std::u16string name(view(value.bstrVal));
    const auto found = listed.find(name);
    // An unlisted class whose table exists belongs to another dataset and is skipped. One whose
    // table is gone is kept. If hasTable gives no answer, the table counts as gone, so the class
    // is kept as well.
    if (found == listed.end() && hasTable(&workspace, value.bstrVal).value_or(false)) continue;
    // The type comes from the dataset list, so a class without a table is reported as no feature
    // class. An id that is not a whole number becomes -1.
    classes.push_back({name, static_cast<int32_t>(wholeNumberOf(id).value_or(-1)),
                       found != listed.end() && found->second == vornDTFeatureClass});
  }
  // The search asks for no order. Entries with the id -1 come first.
  std::ranges::sort(classes, {}, &ObjectClassInfo::id);
  return classes;
}

int32_t MerivalUtil::GetMaxObjectClassID(IWorkspace& workspace) {
  const auto table = openObjectClasses(&workspace);
  const std::u16string id = c_fnObjectClassesID, name = ask(*queryOrThrow<IDataset>(table), &IDataset::get_Name).str();
  Ref<ICursor> rows;
  // The database finds the maximum in a subquery, so the rows need not be read one by one here.
  check(table->Search(newFilter(id, id + u" = (SELECT MAX(" + id + u") FROM " + name + u")").get(), VARIANT_TRUE,
                      rows.out()));
  Ref<IRow> row;
  // MAX over an empty table is NULL, which equals nothing, so no row comes back.
  if (!fetchRow(*rows, row)) return -1;
  const Variant value = valueAt(*row, fieldIndexOf(*ask(*table, &ITable::get_Fields), id));
  return static_cast<int32_t>(wholeNumberOf(value).value_or(-1));
}

}  // namespace vorn
