#include "names/enumerators/dataset_listing.h"

#include <optional>
#include <unordered_set>

#include <vorn/catalog_internals.h>
#include <vorn/errors.h>
#include <vorn/system_tables.h>
#include <vorn/workspace_extensions.h>

#include "core/errors.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "framework/text/upper_case.h"

namespace vorn::listing {
namespace {

using namespace schema_readers;

std::vector<Entry> entriesOfRows(const Kind& kind, ISQLSyntax& syntax, const std::vector<SchemaRow>& rows) {
  std::vector<Entry> entries;
  for (const SchemaRow& row : rows) {
    const size_t first = kind.databaseColumn;
    Entry& entry = entries.emplace_back();
    entry.name = qualifiedTableName(syntax, row.text(first), row.text(first + 1), row.text(first + 2));
    if (kind.readRow) kind.readRow(row, entry);
  }
  return entries;
}

BString featureDatasetName(const Scope& scope, bool masksFailure) {
  BString name;
  const HRESULT result = scope.featureDataset->get_Name(name.out());
  check(masksFailure ? withoutReason(result) : result);
  return name;
}

// --- System tables -------------------------------------------------------------------------------

BString qualifiedColumn(ISQLSyntax& syntax, BSTR table, const char16_t* column) {
  BString name;
  check(syntax.QualifyColumnName(table, BString(column), name.out()));
  return name;
}

// Returns the conditions, each beginning with " AND ", that select the feature dataset's row in `table`.
std::u16string featureDatasetConditions(ISQLSyntax& syntax, IWorkspaceTableNaming& naming, BSTR table,
                                        BSTR featureDataset) {
  const TableNameParts parts(syntax, featureDataset);
  const std::u16string upper = ask(naming, &IWorkspaceTableNaming::get_UpperFunctionName).str();
  std::u16string conditions;
  const auto compare = [&](const char16_t* column, const BString& value) {
    conditions += u" AND " + upper + u"(" + qualifiedColumn(syntax, table, column).str() + u") = " +
                  sqlText(MakeUpper(value.view()));
  };
  if (!parts.owner.empty()) {
    if (!parts.database.empty()) compare(c_fnFeatureDatasetsDatabaseName, parts.database);
    compare(c_fnFeatureDatasetsOwner, parts.owner);
  }
  compare(c_fnFeatureDatasetsName, parts.table);
  return conditions;
}

std::vector<Entry> entriesFromSql(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  const auto open = queryOrThrow<IWorkspaceOpen>(workspace, E_FAIL);
  const auto syntax = queryOrThrow<ISQLSyntax>(workspace);
  const auto naming = queryOrThrow<IWorkspaceTableNaming>(workspace);

  const BString table = systemTableName(*naming, kind.table);
  std::vector<BString> columns;
  for (const char16_t* column : kind.columns) columns.push_back(qualifiedColumn(*syntax, table, column));
  const std::u16string datasetId = qualifiedColumn(*syntax, table, kind.datasetIdColumn).str();

  std::u16string tables = table.str(), where;
  if (scope.featureDataset) {
    const BString datasets = systemTableName(*naming, c_tnFeatureDatasets);
    tables = datasets.str() + u", " + tables;
    where =
        qualifiedColumn(*syntax, datasets, c_fnFeatureDatasetsID).str() + u" = " + datasetId +
        featureDatasetConditions(*syntax, *naming, datasets, featureDatasetName(scope, kind.masksNameFailure.inSql));
  } else if (!scope.allLevels) {
    where = datasetId + u" IS NULL";
  }
  return entriesOfRows(kind, *syntax, queryRows(*open, tables, columns, where));
}

// --- Schema caches -------------------------------------------------------------------------------

// Returns null if the workspace offers no such cache at the moment, or if the cache lacks the interface.
Ref<IUnknown> cacheOf(IUnknown* workspace, vornSchemaCacheType type, const Guid& iid) {
  const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
  Ref<ISchemaCacheImpl> cache;
  if (!caches || !hasValue(caches->GetSchemaCache(type, cache.out())) || !cache) return nullptr;
  void* found = nullptr;
  return hasValue(cache->QueryInterface(iid, &found)) ? Ref<IUnknown>::adopt(static_cast<IUnknown*>(found)) : nullptr;
}

// Returns nothing if one of the two caches is not available.
std::optional<std::vector<Entry>> entriesFromCache(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  const auto datasets = query<IFeatureDatasetSchemaCacheImpl>(
      cacheOf(workspace, vornSCFeatureDatasets, IFeatureDatasetSchemaCacheImpl::iid));
  const auto cache = datasets ? cacheOf(workspace, kind.cacheType, kind.cacheInterface) : nullptr;
  if (!cache) return std::nullopt;

  Ref<ISchemaCacheCursorImpl> cursor;
  if (!scope.featureDataset && scope.allLevels) {
    check(queryOrThrow<ISchemaCacheImpl>(cache)->GetCursor(cursor.out()));
  } else {
    int32_t datasetId = -1;  // selects the rows outside any feature dataset
    if (scope.featureDataset)
      check(datasets->GetIDByName(featureDatasetName(scope, kind.masksNameFailure.inCache), &datasetId, nullptr));
    check(kind.cursorByDataset(cache.get(), datasetId, cursor.out()));
  }
  const std::vector<BString> columns(kind.columns.begin(), kind.columns.end());
  return entriesOfRows(kind, *queryOrThrow<ISQLSyntax>(workspace), cachedRows(*cursor, columns));
}

// --- Catalog -------------------------------------------------------------------------------------

// Returns nothing if the catalog has no such item.
std::optional<Guid> featureDatasetItem(ICatalogSearch& catalog, IUnknown* workspace, IDatasetName& featureDataset) {
  BString name = ask(featureDataset, &IDatasetName::get_Name);
  if (const auto naming = query<IWorkspaceTableNaming>(workspace)) {
    const BString unqualified = std::move(name);
    check(naming->QualifyDatasetName(unqualified, name.out()));
  }
  Guid item{};
  checkExcept<error::ItemNotFound>(
      queryOrThrow<ICatalogDatasetImpl>(&catalog)->GetItemKeys(kFeatureDatasetItemType, name, nullptr, &item, nullptr));
  return item == Guid() ? std::nullopt : std::optional(item);
}

CatalogItemList itemsInScope(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  const auto catalog = openCatalog(workspace);
  if (scope.featureDataset) {
    const auto container = featureDatasetItem(*catalog, workspace, *scope.featureDataset);
    return container ? itemsIn(*catalog, *container, kDatasetInFeatureDataset, kind.itemType) : CatalogItemList();
  }
  if (scope.allLevels) return itemsOfType(*catalog, kind.itemType);
  const auto root = queryOrThrow<ICatalogItem>(ask(*catalog, &ICatalogSearch::GetRootFolder), error::ItemNotFound);
  return itemsIn(*catalog, ask(*root, &ICatalogItem::get_UUID), kDatasetInFolder, kind.itemType);
}

std::vector<Entry> entriesFromCatalog(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  std::vector<Entry> entries;
  for (const auto& item : itemsInScope(kind, workspace, scope)) {
    Entry entry;
    entry.name = ask(*item, &ICatalogItem::get_CasedPhysicalName);
    if (ask(*item, &ICatalogItem::get_IsLink) || (kind.readItem && !kind.readItem(*item, entry))) continue;
    entries.push_back(std::move(entry));
  }
  return entries;
}

// --- Choosing the source -------------------------------------------------------------------------

std::vector<Entry> allEntries(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  const bool hasCatalog = usesCatalog(workspace);
  if (hasCatalog && kind.isRelationshipClass) return entriesFromCatalog(kind, workspace, scope);
  if (auto cached = entriesFromCache(kind, workspace, scope)) return *std::move(cached);
  return hasCatalog ? entriesFromCatalog(kind, workspace, scope) : entriesFromSql(kind, workspace, scope);
}

using PrivateNames = std::unordered_set<std::u16string, FoldCaseHash, FoldCaseEqual>;

// An extension that cannot be loaded, or that has no list, hides nothing.
PrivateNames privateRelationshipClasses(IUnknown* workspace) {
  const auto manager = query<IWorkspaceExtensionManager>(workspace);
  int32_t count = 0;
  if (manager) check(manager->get_ExtensionCount(VARIANT_TRUE, VARIANT_FALSE, &count));
  PrivateNames found;
  for (int32_t i = 0; i < count; ++i) {
    Ref<IWorkspaceExtension> extension;
    Ref<IEnumBSTR> names;
    static_cast<void>(manager->get_Extension(i, VARIANT_TRUE, VARIANT_FALSE, extension.out()));
    if (extension) static_cast<void>(extension->GetPrivateDatasetNames(vornDTRelationshipClass, names.out()));
    for (BString name; names && fetched(names->Next(name.out()));) found.insert(name.str());
  }
  return found;
}

}  // namespace

std::vector<Entry> findEntries(const Kind& kind, IUnknown* workspace, const Scope& scope) {
  const PrivateNames hidden = kind.isRelationshipClass ? privateRelationshipClasses(workspace) : PrivateNames();
  std::vector<Entry> entries = allEntries(kind, workspace, scope);
  std::erase_if(entries, [&](const Entry& entry) { return hidden.contains(entry.name.view()); });
  return entries;
}

}  // namespace vorn::listing
