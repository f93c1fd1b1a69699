// Keeps the workspace's schema caches while a caching span is open, and reports when their tables change.
#pragma once

#include <array>
#include <optional>

#include "core/workspace/schema_caching.h"
#include "storage/schema/table_timestamps.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceSchemaCaches : public WorkspaceEntry<WorkspaceSchemaCaches, IWorkspaceSchemaCacheImpl> {
 public:
  HRESULT GetSchemaCache(int32_t type, ISchemaCacheImpl** cache) noexcept override;
  HRESULT GetTimestamp(int32_t type, int32_t* timestamp) noexcept override;
  HRESULT NotifyChanged(int32_t type) noexcept override;
  HRESULT Refresh() noexcept override;
  HRESULT StartCaching() noexcept override;
  HRESULT StopCaching() noexcept override;
  HRESULT AnyCacheStale(IArray* caches, VARIANT_BOOL* isStale) noexcept override;
  HRESULT RefreshStaleCaches(IArray* caches) noexcept override;

 private:
  TableTimestamps& timestamps();
  // Returns the table's current timestamp if the cache is older than that.
  std::optional<int32_t> newerTimestamp(ISchemaCacheTimestampImpl& cache);
  void refreshIfStale(IUnknown* cache);

  std::optional<TableTimestamps> timestamps_;
  std::array<TableTimestamps::Entry*, kSchemaCacheTypeCount> entries_{};  // saves the lookup by name
  int openSpans_ = 0;
  // Empty outside a span.
  std::array<Ref<ISchemaCacheImpl>, kSchemaCacheTypeCount> caches_;
};

}  // namespace vorn::storage
