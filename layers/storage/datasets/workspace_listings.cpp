/*
 * Answers listing requests on a workspace: the display name of a dataset type, the names of its
 * classes, and the extension datasets of one type. Each method does its work in a lambda given to
 * produce, and problems inside are raised as Failure, since the methods themselves are noexcept.
 * Only the extension datasets are read by SQL here, from a different table depending on whether
 * the file has a catalog.
 */
#include "storage/datasets/workspace_listings.h"

#include <vorn/catalog_types.h>
#include <vorn/class_ids.h>
#include <vorn/dataset_records.h>

#include "core/catalog/catalog.h"
#include "framework/collections/enumerators.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "storage/datasets/listings.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Catalogs are the only extension datasets that can be created in a file with a catalog.
Statement selectExtensionDatasets(Connection& connection, vornDatasetType type) {
  // Both statements give the id in column 0 and the name in column 1, because the caller reads the
  // columns by position.
  if (!usesCatalog(connection))
    return connection.prepare(
        "SELECT ID, Name FROM GDB_ExtensionDatasets WHERE DatasetType = ? ORDER BY Name COLLATE ICUFOLDCASE",
        int32_t{type});
  return connection.prepare(
      "SELECT ObjectID, Name FROM GDB_Items WHERE Type = ? ORDER BY Name COLLATE ICUFOLDCASE",
      type == vornDTCatalogDataset ? FormatGuidString(kCatalogDatasetItemType) : std::u16string());
}

}  // namespace

HRESULT WorkspaceTableNames::GetCategory(vornDatasetType type, VARIANT_BOOL, VARIANT_BOOL, BSTR* category) noexcept {
  return produce<IWorkspaceTableNames>(category, [&] {
    const std::u16string_view name = GdbCatalogUtil::CatalogTypeName(type);
    // An empty name is how an unknown type shows itself, so it becomes an error instead of an
    // empty category.
    if (name.empty()) throw Failure(error::InvalidDatasetType);
    return name;
  });
}

// The flag is ignored: the list is the same for both of its values.
HRESULT WorkspaceTableNames::GetDatasetNames(VARIANT_BOOL, IEnumDatasetName** names) noexcept {
  return produce<IWorkspaceTableNames>(names, [&] { return allClassNames(workspace()); });
}

HRESULT WorkspaceExtensionDatasets::GetExtensionDatasets(vornDatasetType type,
                                                         IEnumExtensionDatasetRecord** datasets) noexcept {
  return produce<IWorkspaceExtensionDatasets>(datasets, [&] {
    std::vector<Ref<IExtensionDatasetRecord>> records;
    for (Statement rows = selectExtensionDatasets(connection(), type); rows.step();) {
      const auto record = createOrThrow<IExtensionDatasetRecordEdit>(CLSID_ExtensionDatasetRecordImpl);
      check(record->put_Number(static_cast<int32_t>(rows.integer(0))));
      check(record->put_Text1(BString(rows.text(1))));
      records.push_back(query<IExtensionDatasetRecord>(record));
    }
    // Without rows the client still gets an enumerator, over an empty list, and not null.
    return make<SimpleEnumerator2<IEnumExtensionDatasetRecord>, IEnumExtensionDatasetRecord>(std::move(records));
  });
}

}  // namespace vorn::storage
