// Relationship maps, which find the one related row of each source row without a search. In-memory joins use them.
//
//   const Ref<IRelationshipMap> map = newCachedRelationshipMap();
//   check(map->Init(relationshipClass, VARIANT_TRUE, nullptr));
//   check(query<ICachedRelationshipMap>(map)->GetRelatedRow(sourceId, related.out()));
//
// A lookup first brings the map up to date, so it returns what a new map would, even from within an event handler.
// It fails if a table cannot be read; the next lookup tries again. The map notices every write through
// ITableWriteCounts, and the events of both tables and their workspaces tell it which rows to read again.
#pragma once

#include <vorn/ref.h>
#include <vorn/relationships.h>

namespace vorn {

struct IRelationshipMap : IUnknown {
  static constexpr Guid iid{"D129CFE5-B858-412C-B9E4-ED5826FEE3E1"};
  // Reads both classes of a simple relationship class. If `forward`, the origin class is the source. Of several
  // related rows the map takes the one with the lowest ObjectID or, with a filter, the first that the search returns.
  // `relatedFilter` may be null, and is copied. The random map ignores its sub-fields.
  //
  // Returns E_FAIL for a second call, for a missing key field, for a source class without ObjectIDs, and unless both
  // tables count their writes and the origin class is in a file system workspace.
  virtual HRESULT Init(IRelationshipClass* relationshipClass, VARIANT_BOOL forward,
                       IQueryFilter* relatedFilter) noexcept = 0;
};

// Holds the related rows in memory.
struct ICachedRelationshipMap : IUnknown {
  static constexpr Guid iid{"2FA440AC-692E-487E-A875-0449D745EFAF"};
  // Returns the map's own row object, or S_FALSE and null. E_FAIL for a negative id.
  virtual HRESULT GetRelatedRow(int64_t sourceId, IRow** related) noexcept = 0;
};

// Holds only the ObjectIDs of the related rows, so the related class must have them.
struct IRandomRelationshipMap : IUnknown {
  static constexpr Guid iid{"F0C64608-E47A-4185-877D-B9C24744E9A9"};
  // Returns S_OK and -1 if no row is related. E_FAIL for a negative id.
  virtual HRESULT GetRelatedObjectID(int64_t sourceId, int64_t* relatedId) noexcept = 0;
};

// An optional interface of tables. A map calls BeginUse on both tables during Init, and EndUse when it is destroyed.
struct ITableUseHint : IUnknown {
  static constexpr Guid iid{"ADF6D66D-A47A-11D4-9F87-00C04F6BDF0E"};
  static constexpr int32_t kMapped = 3;
  virtual HRESULT BeginUse(int32_t use) noexcept = 0;
  virtual HRESULT EndUse() noexcept = 0;
};

// Both throw if memory runs out.
Ref<IRelationshipMap> newCachedRelationshipMap();
Ref<IRelationshipMap> newRandomRelationshipMap();

}  // namespace vorn
