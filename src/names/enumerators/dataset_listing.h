// Lists the datasets of one kind: relationship classes, topologies or geometric networks.
#pragma once

#include <span>
#include <vector>

#include <vorn/dataset_names.h>

#include "core/workspace/schema_readers.h"

namespace vorn::listing {

// Where to look.
struct Scope {
  Ref<IWorkspaceName> workspaceName;
  Ref<IDatasetName> featureDataset;  // null: the workspace itself
  bool allLevels = false;            // without a feature dataset: also list what is inside feature datasets
};

// A dataset that was found, with what its name object carries.
struct Entry {
  BString name;  // qualified
  struct {
    int32_t cardinality = 1, notification = 1;
    bool isComposite = false, isAttributed = false;
  } relationship;
  struct {
    int32_t id = 0, datasetId = 0;
  } topology;
};

// A kind's cursor over the cached rows of one feature dataset.
using CursorByDataset = HRESULT (*)(IUnknown* cache, int32_t datasetId, ISchemaCacheCursorImpl** cursor);

// Everything in which the kinds differ.
struct Kind {
  const char16_t* enumeratorName;

  // The system table.
  const char16_t* table;
  std::span<const char16_t* const> columns;
  size_t databaseColumn;  // the index in `columns`; the owner and the name follow it
  const char16_t* datasetIdColumn;
  void (*readRow)(const schema_readers::SchemaRow& row, Entry& entry) = nullptr;  // null: only the name is needed

  // The cache of that table.
  vornSchemaCacheType cacheType;
  Guid cacheInterface;
  CursorByDataset cursorByDataset;

  // The catalog.
  Guid itemType;
  // Returns false for an incomplete item, such as a host's link to a dataset elsewhere. Null: only the name is needed.
  bool (*readItem)(ICatalogItem& item, Entry& entry) = nullptr;

  // The name objects. `completeName` sets everything but the name and the category.
  Guid nameClass;
  void (*completeName)(IDatasetName& name, const Entry& entry, const Scope& scope);

  // The sources that return E_FAIL, not the original code, if the feature dataset's name cannot be read.
  struct {
    bool inSql = false, inCache = false;
  } masksNameFailure;
  bool isRelationshipClass = false;  // the catalog is preferred to a cache, and extensions may hide entries
  bool retriesFailedName = false;    // if a name object cannot be made, the next call tries the same entry again
};
extern const Kind kRelationshipClasses, kTopologies, kGeometricNetworks;

// Reads the entries from the catalog, a schema cache or the system tables, whichever the workspace offers.
std::vector<Entry> findEntries(const Kind& kind, IUnknown* workspace, const Scope& scope);

}  // namespace vorn::listing
