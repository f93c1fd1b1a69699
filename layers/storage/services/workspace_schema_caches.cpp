/*
 * Hands out one schema cache per type while a caching span is open, and refreshes a cache when its
 * table's timestamp has moved past its own. The methods that refresh share refreshIfStale, which
 * relies on newerTimestamp, while AnyCacheStale only compares. StartCaching must come before
 * GetSchemaCache can return a cache, but GetTimestamp works without a span.
 */
#include "storage/services/workspace_schema_caches.h"

#include <vorn/class_ids.h>

#include "framework/collections/elements.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

std::vector<Ref<ISchemaCacheTimestampImpl>> cachesIn(IArray& array) {
  return elementsAs<ISchemaCacheTimestampImpl>(&array, E_INVALIDARG);
}

}  // namespace

TableTimestamps& WorkspaceSchemaCaches::timestamps() {
  return timestamps_ ? *timestamps_ : timestamps_.emplace(connection());
}

std::optional<int32_t> WorkspaceSchemaCaches::newerTimestamp(ISchemaCacheTimestampImpl& cache) {
  const BString table = ask(cache, &ISchemaCacheTimestampImpl::get_TableName);
  const int32_t current = timestamps().timestamp(timestamps().entry(table.view()));
  // Equal timestamps count as current: with the table at 8, a cache at 8 yields nothing and one at
  // 7 yields 8.
  if (current <= ask(cache, &ISchemaCacheTimestampImpl::get_Timestamp)) return std::nullopt;
  return current;
}

// The timestamp is read before the rows, so that a commit in between leaves the cache stale.
void WorkspaceSchemaCaches::refreshIfStale(IUnknown* cache) {
  const auto stamped = query<ISchemaCacheTimestampImpl>(cache);
  // Empty slots of caches_ arrive here as null; they and caches without the timestamp interface
  // are left alone.
  if (const auto current = stamped ? newerTimestamp(*stamped) : std::nullopt) {
    check(stamped->Refresh());
    // Stamped only after Refresh has succeeded, so a failed refresh leaves the cache stale and the
    // next call tries again.
    check(stamped->put_Timestamp(*current));
  }
}

HRESULT WorkspaceSchemaCaches::GetSchemaCache(int32_t type, ISchemaCacheImpl** cache) noexcept {
  return produce<IWorkspaceSchemaCacheImpl>(cache, [&]() -> std::optional<Ref<ISchemaCacheImpl>> {
    // The check of the type must precede any use of caches_[type], since it is what keeps the
    // index in range.
    if (!openSpans_ || !cachedTableOf(type) || usesCatalog(connection())) return std::nullopt;
    if (!caches_[type]) {
      Ref<ISchemaCacheFactoryImpl> factory;
      check(create(CLSID_SchemaCacheFactoryImpl, factory));
      check(factory->CreateCache(&workspace(), type, caches_[type].out()));
    }
    refreshIfStale(caches_[type].get());
    return caches_[type];
  });
}

HRESULT WorkspaceSchemaCaches::GetTimestamp(int32_t type, int32_t* timestamp) noexcept {
  return produce<IWorkspaceSchemaCacheImpl>(timestamp, [&] {
    const CachedTable* table = cachedTableOf(type);
    if (!table) throw Failure(E_INVALIDARG, u"There is no schema cache of this type.");
    // The kept pointer needs the entry to stay at the same address for as long as timestamps_
    // exists.
    if (!entries_[type]) entries_[type] = &timestamps().entry(table->constant);
    return timestamps().timestamp(*entries_[type]);
  });
}

HRESULT WorkspaceSchemaCaches::NotifyChanged(int32_t type) noexcept {
  if (!cachedTableOf(type)) return refuse<IWorkspaceSchemaCacheImpl>(E_INVALIDARG);
  return attempt<IWorkspaceSchemaCacheImpl>([&] { refreshIfStale(caches_[type].get()); });
}

HRESULT WorkspaceSchemaCaches::Refresh() noexcept {
  return attempt<IWorkspaceSchemaCacheImpl>([&] {
    for (const auto& cache : caches_) refreshIfStale(cache.get());
  });
}

HRESULT WorkspaceSchemaCaches::StartCaching() noexcept {
  ++openSpans_;
  return S_OK;
}

HRESULT WorkspaceSchemaCaches::StopCaching() noexcept {
  if (!openSpans_) return refuse<IWorkspaceSchemaCacheImpl>(E_UNEXPECTED, u"No caching span is open.");
  // Spans nest: after two starts, the first stop leaves 1 and keeps the caches, and the second
  // reaches 0 and drops them.
  if (--openSpans_ == 0) caches_ = {};
  return S_OK;
}

HRESULT WorkspaceSchemaCaches::AnyCacheStale(IArray* caches, VARIANT_BOOL* isStale) noexcept {
  if (!caches) return E_POINTER;
  return produce<IWorkspaceSchemaCacheImpl>(isStale, [&] {
    return std::ranges::any_of(cachesIn(*caches),
                               [&](const auto& cache) { return newerTimestamp(*cache).has_value(); });
  });
}

HRESULT WorkspaceSchemaCaches::RefreshStaleCaches(IArray* caches) noexcept {
  if (!caches) return E_POINTER;
  return attempt<IWorkspaceSchemaCacheImpl>([&] {
    for (const auto& cache : cachesIn(*caches)) refreshIfStale(cache.get());
  });
}

}  // namespace vorn::storage
