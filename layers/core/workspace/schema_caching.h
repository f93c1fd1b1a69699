// Switches a workspace's schema caches on, and says which table each of them holds.
#pragma once

#include <span>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/schema_caches.h>

#include "core/workspace/system_columns.h"

namespace vorn {

struct CachedTable {
  const char16_t* constant;
  std::span<const system_columns::Column> columns;  // the columns that the cache needs
};
inline constexpr int32_t kSchemaCacheTypeCount = vornSCExtensionDatasets + 1;

// Returns null if there is no cache of this type.
const CachedTable* cachedTableOf(int32_t type) noexcept;

namespace MerivalUtil {

// From Activate until this object is destroyed, the workspace keeps schema caches and returns them on request.
class AutoWorkspaceSchemaCache {
 public:
  AutoWorkspaceSchemaCache() noexcept = default;
  ~AutoWorkspaceSchemaCache() { deactivate(); }
  AutoWorkspaceSchemaCache(const AutoWorkspaceSchemaCache&) = delete;
  AutoWorkspaceSchemaCache& operator=(const AutoWorkspaceSchemaCache&) = delete;

  // The label only documents the call. A second call ends the span of the first.
  HRESULT Activate(std::u16string_view label, IWorkspaceSchemaCacheImpl* workspace) noexcept;

 private:
  void deactivate() noexcept;

  Ref<IWorkspaceSchemaCacheImpl> workspace_;
};

}  // namespace MerivalUtil
}  // namespace vorn
