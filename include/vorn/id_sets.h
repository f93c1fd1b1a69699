// Sets of ids, and collections with integer keys.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IRow;

// Next returns S_FALSE and -1 at the end.
struct IEnumIDs : IUnknown {
  static constexpr Guid iid{"7D84B001-1521-11D2-89ED-006097AFF44E"};
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumIDs64 : IUnknown {
  static constexpr Guid iid{"878EB7D4-A421-41BB-A693-F2CC93BC3B77"};
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// A set of ObjectIDs in memory (CLSID_FIDSet), independent of any table. To search for its rows, see
// IQueryFilterFIDSet.
struct IFIDSet : IUnknown {
  static constexpr Guid iid{"D79BDAF1-CAA8-11D2-B2BE-0000F878229E"};
  virtual HRESULT Add(int64_t id) noexcept = 0;                        // S_OK even if the id is already present
  virtual HRESULT Delete(int64_t id) noexcept = 0;                     // S_FALSE if the id is absent
  virtual HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept = 0;  // S_OK whether found or not
  // Returns the ids in ascending order, then S_FALSE and -1. All users of the set share this one position.
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  // Returns an ascending enumerator with its own position. It reads the set itself, not a snapshot.
  virtual HRESULT get_IDs(IEnumIDs** ids) noexcept = 0;
};
struct IFIDSet64 : IUnknown {
  static constexpr Guid iid{"6BC5A056-95EA-4F9C-A4CC-BDB486EF91A1"};
  virtual HRESULT Add(int64_t id) noexcept = 0;
  virtual HRESULT Delete(int64_t id) noexcept = 0;
  virtual HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT get_IDs64(IEnumIDs64** ids) noexcept = 0;
  virtual HRESULT AddList(VARIANT ids) noexcept = 0;  // an array of VT_I4 or VT_I8; negative ids are skipped
};
enum vornSetOperation : int32_t {
  vornSetUnion = 1,
  vornSetIntersection = 2,
  vornSetDifference = 3,  // the ids that are only in the first set
  vornSetSymmetricDifference = 4,
};

// Each method returns a new set and leaves both operands unchanged. `other` must not be null.
struct IFIDSetOperator : IUnknown {
  static constexpr Guid iid{"ED3C0C61-0C11-49E1-9D71-F3D2CAFF085F"};
  virtual HRESULT Union(IFIDSet* other, IFIDSet** result) noexcept = 0;
  virtual HRESULT Intersect(IFIDSet* other, IFIDSet** result) noexcept = 0;
  virtual HRESULT Difference(IFIDSet* other, IFIDSet** result) noexcept = 0;
  virtual HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) noexcept = 0;
};

struct IGUIDSet : IUnknown {
  static constexpr Guid iid{"747BDAF1-CAA8-11D2-B2BE-0000F878229E"};
  virtual HRESULT Add(const Guid& id) noexcept = 0;
  virtual HRESULT Delete(const Guid& id) noexcept = 0;
  virtual HRESULT Find(const Guid& id, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Next(Guid* id) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
};

// --- Keyed by 32-bit numbers -----------------------------------------------------------------------
// Each collection is also its own enumerator. Call Reset before the first Next.

struct IIndexedGUIDSets : IUnknown {
  static constexpr Guid iid{"8892B17E-52DB-4481-999B-E6769777B2A1"};
  virtual HRESULT Add(int32_t key, IUnknown* set) noexcept = 0;  // an existing key keeps its old set
  virtual HRESULT Remove(int32_t key) noexcept = 0;
  virtual HRESULT Find(int32_t key, IGUIDSet** set) noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
};
struct IEnumGUIDSet : IUnknown {
  static constexpr Guid iid{"707AB076-42FC-48A5-8778-7A43CFEDD3D8"};
  virtual HRESULT Next(int32_t* key, IGUIDSet** set) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

struct IIndexedFIDSets : IUnknown {
  static constexpr Guid iid{"C6A2B17E-52DB-4481-999B-E6769777B2A1"};
  virtual HRESULT Add(int32_t key, IFIDSet* set) noexcept = 0;  // replaces an existing entry, but then returns E_FAIL
  virtual HRESULT Remove(int32_t key) noexcept = 0;
  virtual HRESULT Find(int32_t key, IFIDSet** set) noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
};
struct IEnumFIDSet : IUnknown {
  static constexpr Guid iid{"5BFAB076-42FC-48A5-8778-7A43CFEDD3D8"};
  virtual HRESULT Next(int32_t* key, IFIDSet** set) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

struct IIndexedIDMapping : IUnknown {
  static constexpr Guid iid{"292BF754-4883-4746-8D22-05C1658CA5EA"};
  virtual HRESULT Add(int32_t from, int32_t to) noexcept = 0;  // replaces an existing entry, but then returns E_FAIL
  virtual HRESULT Remove(int32_t from) noexcept = 0;
  virtual HRESULT Find(int32_t from, int32_t* to) noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
};
struct IEnumIDMapping : IUnknown {
  static constexpr Guid iid{"D4E6ECCC-7CB0-425C-82B4-907120A5A5CD"};
  virtual HRESULT Next(int32_t* from, int32_t* to) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// --- Objects by 64-bit id ----------------------------------------------------------------------------

struct IEnumIndexedObjects : IUnknown {
  static constexpr Guid iid{"EF3FF8B1-A648-4523-9C9B-E988DADB5EA3"};
  virtual HRESULT Next(int64_t* key, IUnknown** object) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT NextObject(IUnknown** object) noexcept = 0;
  virtual HRESULT Next2(int64_t* key, IUnknown** object) noexcept = 0;
};

struct IIndexedObjectSet : IUnknown {
  static constexpr Guid iid{"A88F2DD2-A371-11D1-885C-0000F877762D"};
  virtual HRESULT Add(int64_t key, IUnknown* object) noexcept = 0;
  virtual HRESULT Remove(int64_t key) noexcept = 0;
  virtual HRESULT Find(int64_t key, IUnknown** object) noexcept = 0;
  virtual HRESULT get_Count(int64_t* count) noexcept = 0;
  virtual HRESULT PurgeUnused(int32_t* count) noexcept = 0;  // removes objects that only the set references
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT AddFromSet(IIndexedObjectSet* other) noexcept = 0;  // empties the source set
  virtual HRESULT get_Objects(IEnumIndexedObjects** objects) noexcept = 0;
  virtual HRESULT get_Count2(int64_t* count) noexcept = 0;
  virtual HRESULT PurgeUnused64(int64_t* count) noexcept = 0;
};

// A non-owning cache of rows by ObjectID. A row calls RemoveByID when it is destroyed.
struct IObjectCache : IUnknown {
  static constexpr Guid iid{"5778323C-4225-43D2-A985-37B796A253C2"};
  virtual HRESULT Add(IRow* row) noexcept = 0;
  virtual HRESULT Remove(IRow* row) noexcept = 0;
  virtual HRESULT RemoveByID(int64_t oid) noexcept = 0;
  virtual HRESULT Find(int64_t oid, IRow** row) noexcept = 0;
  virtual HRESULT get_Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT AddFromSet(IIndexedObjectSet* set) noexcept = 0;  // empties the source set
  virtual HRESULT get_Objects(IEnumIndexedObjects** objects) noexcept = 0;
};

}  // namespace vorn
