/*
 * Decides when the copies of the catalog's tables are loaded, patched and dropped. To load, it
 * hands the workspace a timestamp object for every table wanted, and the workspace calls back into
 * reload for those that are out of date. Committed edits patch the item and relationship copies in
 * place, and an edit that fails drops both. A version number and the workspace's count of
 * rollbacks show whether the copies may contain rows that were taken back.
 */
#include "catalog/cache/catalog_cache.h"

#include <vorn/collections.h>

#include "catalog/cache/uncached_types.h"
#include "catalog/dataset/catalog_state.h"
#include "core/errors.h"
#include "core/workspace/atomic_change.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

// `condition` is empty or starts with AND.
template <class I>
std::vector<Ref<I>> selectCached(IWorkspace& workspace, const CatalogTable<I>& table, const std::vector<Guid>& uncached,
                                 std::u16string_view condition = {}) {
  // NOT binds tighter than AND in SQL, so it negates the type test and leaves the added condition
  // as it is.
  return table.select(workspace, u"NOT " + isIn(u"Type", uncached) + std::u16string(condition));
}

}  // namespace

CatalogCache::CatalogCache(CatalogState& catalog) : catalog_(catalog) {}

// The timestamp objects may outlive the cache and their callbacks capture `this`, so they have to
// be detached here.
CatalogCache::~CatalogCache() { release(); }

// --- Loading -----------------------------------------------------------------------------------------

// The workspace refreshes the copies that are older than their tables. A new copy is older than any table.
void CatalogCache::load(IWorkspace& workspace, size_t tableCount) {
  const auto workspaceCaches = query<IWorkspaceSchemaCacheImpl>(&workspace);
  if (!workspaceCaches) return;
  // Must follow the order of the Table enum, because the index becomes a Table below. The types
  // come first, so a tableCount of 2 loads just those.
  const std::array<const CatalogTableBase*, kAllTables> tables{&catalog_.itemTypes, &catalog_.relationshipTypes,
                                                               &catalog_.items, &catalog_.relationships};
  const auto stale = createOrThrow<IArray>(CLSID_Array);
  for (size_t i = 0; i < tableCount; ++i) {
    // An existing object is used again, since it holds the timestamp by which the workspace judges
    // the copy's age.
    if (!timestamps_[i]) {
      const auto timestamp = make<CacheTimestamp, CacheTimestamp>();
      timestamp->init(tables[i]->name(), [this, i] { reload(Table(i)); });
      timestamps_[i] = timestamp;
    }
    check(stale->Add(timestamps_[i]->controlling()));
  }
  check(workspaceCaches->RefreshStaleCaches(stale.get()));
  // Not reached if the refresh fails, so the types still count as changed then.
  haveTypesChanged_ = false;
}

// Reads the rows before it replaces the copy, which therefore survives a failure.
void CatalogCache::reload(Table table) {
  const auto workspace = catalog_.workspace();
  // Counts for ItemRows and RelationshipRows, which are 2 and 3. It comes before the read, so a
  // CatalogChange that is open meanwhile sees that the cache may have read its uncommitted rows.
  if (table >= kTypeTables) ++version_;
  switch (table) {
    case ItemTypes:
      itemTypes_ = CachedItemTypes(catalog_.itemTypes.select(*workspace, {}));
      return;
    case RelationshipTypes:
      relationshipTypes_ = CachedRelationshipTypes(catalog_.relationshipTypes.select(*workspace, {}));
      return;
    case ItemRows:
      items_ = CachedItems(selectCached(*workspace, catalog_.items, uncachedItemTypes));
      return;
    case RelationshipRows:
      relationships_ = CachedRelationships(selectCached(*workspace, catalog_.relationships, uncachedRelationshipTypes));
  }
}

void CatalogCache::drop(Table table) noexcept {
  // Without this, a workspace that still holds the object could load the dropped table again. The
  // next load creates a new object, which starts out older than any table.
  if (timestamps_[table]) timestamps_[table]->detach();
  timestamps_[table] = nullptr;
  switch (table) {
    case ItemTypes:
      itemTypes_.reset();
      return;
    case RelationshipTypes:
      relationshipTypes_.reset();
      return;
    case ItemRows:
      items_.reset();
      return;
    case RelationshipRows:
      relationships_.reset();
  }
}

void CatalogCache::checkForRollbacks(IWorkspace& workspace) {
  const uint64_t rollbacks = rollbacksOf(&workspace);
  if (rollbacks == rollbacks_) return;
  rollbacks_ = rollbacks;
  reset();
}

// CatalogChange asks this before its own rollback. If it began at version 7 and rows were read
// since, the version is 8 and the answer is false, so the next check for rollbacks resets the
// cache.
bool CatalogCache::isAt(uint64_t version, IWorkspace& workspace) const noexcept {
  return version == version_ && rollbacks_ == rollbacksOf(&workspace);
}

// Takes over the new count, so that checkForRollbacks sees no difference and keeps the copies. The
// table names are cleared regardless, because version_ does not cover them.
void CatalogCache::ignoreRollbacks(IWorkspace& workspace) noexcept {
  rollbacks_ = rollbacksOf(&workspace);
  catalog_.tableNames = {};
}

// --- Switches ----------------------------------------------------------------------------------------

void CatalogCache::enable() {
  if (isSuppressed_) return;
  load(*catalog_.workspace(), kAllTables);
  // Set after the load, so that a failure does not switch the cache on.
  isEnabled_ = true;
}

// The types stay in memory, as they are kept whether or not the cache is enabled.
void CatalogCache::disable() noexcept {
  isEnabled_ = false;
  drop(ItemRows);
  drop(RelationshipRows);
}

void CatalogCache::refresh() {
  load(*catalog_.workspace(), isEnabled_ ? kAllTables : kTypeTables);
  catalog_.tableNames = {};
}

void CatalogCache::release() noexcept {
  for (const Table table : {ItemTypes, RelationshipTypes, ItemRows, RelationshipRows}) drop(table);
}

// A table that is not in memory cannot be out of date.
bool CatalogCache::isStale() {
  const auto workspace = catalog_.workspace();
  // typesChanged has dropped the timestamps of the types, so the workspace could not report them
  // as stale.
  if (haveTypesChanged_) return true;
  const auto workspaceCaches = query<IWorkspaceSchemaCacheImpl>(workspace);
  if (isSuppressed_ || !workspaceCaches) return false;
  const auto loaded = createOrThrow<IArray>(CLSID_Array);
  for (const auto& timestamp : timestamps_)
    if (timestamp) check(loaded->Add(timestamp->controlling()));
  VARIANT_BOOL isStale = VARIANT_FALSE;
  check(workspaceCaches->AnyCacheStale(loaded.get(), &isStale));
  return isStale != VARIANT_FALSE;
}

// --- Edits -------------------------------------------------------------------------------------------

// The rows are committed already, so a failure only means that they have to be read again. The caller's error
// information stays as it is.
template <class Edit>
void CatalogCache::edit(Edit&& edit) noexcept {
  const HRESULT result = keepingErrorInfo([&] {
    return guard([&] {
      const auto workspace = catalog_.workspace();  // may drop the copies
      // Asked after workspace(), which may have dropped the copies. Then there is nothing to
      // patch, and a later load reads the tables anyway.
      if (!hasItems()) return;
      ++version_;
      edit(*workspace);
    });
  });
  if (succeeded(result)) return;
  // The edit may have stopped halfway, so neither copy can be kept.
  drop(ItemRows);
  drop(RelationshipRows);
}

// Reads the row, because the object that was written may lack some of its columns.
void CatalogCache::ReplaceItem(const Guid& uuid) noexcept {
  edit([&](IWorkspace& workspace) {
    const auto rows = selectCached(workspace, catalog_.items, uncachedItemTypes, u" AND " + equals(u"UUID", uuid));
    // The query finds no row if the item has an uncached type, and then the removal alone stands.
    // This also covers an item whose type has become an uncached one.
    items_->remove(uuid);
    for (const auto& item : rows) items_->put(item);
  });
}

void CatalogCache::ReplaceRelationship(const Guid& uuid) noexcept {
  edit([&](IWorkspace& workspace) {
    const auto rows =
        selectCached(workspace, catalog_.relationships, uncachedRelationshipTypes, u" AND " + equals(u"UUID", uuid));
    relationships_->remove(uuid);
    for (const auto& relationship : rows) relationships_->put(relationship);
  });
}

void CatalogCache::RemoveItemsByUUID(const std::vector<Guid>& uuids) noexcept {
  edit([&](IWorkspace&) {
    for (const Guid& uuid : uuids) {
      items_->remove(uuid);
      // `of` returns a separate list, so removing entries does not disturb the loop. A
      // relationship from an item to itself goes in the first pass and is no longer listed in the
      // second. The UUID is copied because the removal destroys the entry that holds it.
      for (const auto direction : {vornFromOrigin, vornFromDestination})
        for (const CachedRelationship* relationship : relationships_->of(uuid, direction))
          relationships_->remove(Guid(relationship->uuid));
    }
  });
}

void CatalogCache::RemoveRelationshipByUUID(const Guid& uuid) noexcept {
  edit([&](IWorkspace&) { relationships_->remove(uuid); });
}

void CatalogCache::typesChanged() noexcept {
  ++version_;
  drop(ItemTypes);
  drop(RelationshipTypes);
  // Outlasts the dropped copies, so that isStale reports the change until a load succeeds.
  haveTypesChanged_ = true;
}

void CatalogCache::reset() noexcept {
  // Leaves isEnabled_ alone, so an enabled cache fills again later.
  release();
  catalog_.tableNames = {};
}

}  // namespace vorn::catalog
