// Collections of objects keyed by a 64-bit id. IndexedObjectCache tracks the live rows of a table without
// owning them; IndexedObjectSet owns its objects, such as the rows of an edit session.
#include <map>
#include <optional>

#include <vorn/id_sets.h>
#include <vorn/rows.h>

#include "core/errors.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Non-owning. A row that is destroyed first removes itself from the caches that it was added to.
struct CachedRow {
  IRow* row;
  IRowObjectPool* pools;  // of the row
};
using RowsById = std::map<int64_t, CachedRow>;
using ObjectsById = std::map<int64_t, Ref<IUnknown>>;

IRow* objectOf(const CachedRow& cached) { return cached.row; }
IUnknown* objectOf(const Ref<IUnknown>& object) { return object.get(); }

// Enumerates in ascending id order. The collection may change meanwhile.
template <class Objects>
class EnumIndexedObjects final : public Implements<EnumIndexedObjects<Objects>, IEnumIndexedObjects> {
 public:
  static constexpr ClassInfo about{.name = std::is_same_v<Objects, RowsById> ? u"IndexedObjectCacheEnum"
                                                                             : u"IndexedObjectsEnum"};
  EnumIndexedObjects(IUnknown* owner, const Objects& objects) : owner_(owner), objects_(objects) {}

  HRESULT Next(int64_t* key, IUnknown** object) noexcept override {
    RETURN_IF_FAILED(clearOut(key, object));
    const auto entry = last_ ? objects_.upper_bound(*last_) : objects_.begin();
    *key = -1;
    if (entry == objects_.end()) return S_FALSE;
    last_ = *key = entry->first;
    return answer(object, objectOf(entry->second));
  }
  HRESULT Reset() noexcept override {
    last_.reset();
    return S_OK;
  }
  HRESULT NextObject(IUnknown** object) noexcept override {
    int64_t key = 0;
    return Next(&key, object);
  }
  HRESULT Next2(int64_t* key, IUnknown** object) noexcept override { return Next(key, object); }

 private:
  Ref<IUnknown> owner_;
  const Objects& objects_;
  std::optional<int64_t> last_;
};

template <class Objects>
HRESULT enumerateObjects(IUnknown* owner, const Objects& objects, IEnumIndexedObjects** out) noexcept {
  return produce(out, [&] { return make<EnumIndexedObjects<Objects>, IEnumIndexedObjects>(owner, objects); });
}

}  // namespace

class IndexedObjectCache final : public Implements<IndexedObjectCache, IObjectCache> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexedObjectCache, .name = u"IndexedObjectCache"};
  void FinalRelease() noexcept override { static_cast<void>(RemoveAll()); }

  HRESULT Add(IRow* row) noexcept override {
    if (!row) return E_INVALIDARG;
    int64_t oid = -1;
    RETURN_IF_FAILED(row->get_OID(&oid));
    if (oid < 0) return E_INVALIDARG;
    if (rows_.contains(oid)) return E_FAIL;
    // A row that cannot notify the cache of its destruction would leave a dangling pointer.
    const auto pool = query<IRowObjectPool>(row);
    if (!pool) return E_NOINTERFACE;
    RETURN_IF_FAILED(guard([&] { rows_.emplace(oid, CachedRow{row, pool.get()}); }));
    const HRESULT registered = pool->AddPool(this);
    if (failed(registered)) rows_.erase(oid);
    return registered;
  }
  HRESULT Remove(IRow* row) noexcept override {
    if (!row) return E_INVALIDARG;
    int64_t oid = -1;
    RETURN_IF_FAILED(row->get_OID(&oid));
    return RemoveByID(oid);
  }
  // A row also calls this from its destructor, so the row must not be queried here.
  HRESULT RemoveByID(int64_t oid) noexcept override {
    const auto entry = rows_.extract(oid);
    if (!entry) return S_FALSE;
    static_cast<void>(entry.mapped().pools->RemovePool(this));
    return S_OK;
  }
  HRESULT Find(int64_t oid, IRow** row) noexcept override {
    const auto entry = rows_.find(oid);
    return entry != rows_.end() ? answer(row, entry->second.row) : S_FALSE;
  }
  HRESULT get_Count(int64_t* count) noexcept override { return answer(count, rows_.size()); }
  HRESULT RemoveAll() noexcept override {
    for (const auto& [oid, cached] : std::exchange(rows_, {})) static_cast<void>(cached.pools->RemovePool(this));
    return S_OK;
  }
  HRESULT AddFromSet(IIndexedObjectSet* set) noexcept override {
    if (!set) return E_POINTER;
    return guard([&] {
      const auto objects = ask(*set, &IIndexedObjectSet::get_Objects);
      for (Ref<IUnknown> object; fetched(objects->NextObject(object.out()));) {
        // Objects that cannot be cached are skipped.
        if (Add(query<IRow>(object).get()) == E_OUTOFMEMORY) throw std::bad_alloc();
      }
      return set->RemoveAll();
    });
  }
  HRESULT get_Objects(IEnumIndexedObjects** objects) noexcept override {
    return enumerateObjects(static_cast<IObjectCache*>(this), rows_, objects);
  }

 private:
  RowsById rows_;
};

class IndexedObjectSet final : public Implements<IndexedObjectSet, IIndexedObjectSet> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexedObjectSet, .name = u"IndexedObjectSet"};

  HRESULT Add(int64_t key, IUnknown* object) noexcept override {
    if (!object) return E_INVALIDARG;
    return guard([&] { return objects_.try_emplace(key, object).second ? S_OK : E_FAIL; });
  }
  // The entry is removed before its object is released, because the object's destructor may call this set.
  HRESULT Remove(int64_t key) noexcept override { return objects_.extract(key) ? S_OK : S_FALSE; }
  HRESULT Find(int64_t key, IUnknown** object) noexcept override {
    const auto entry = objects_.find(key);
    return entry != objects_.end() ? answer(object, entry->second) : S_FALSE;
  }
  HRESULT get_Count(int64_t* count) noexcept override { return answer(count, objects_.size()); }
  HRESULT get_Count2(int64_t* count) noexcept override { return get_Count(count); }
  HRESULT RemoveAll() noexcept override {
    const ObjectsById objects = std::exchange(objects_, {});
    return S_OK;
  }
  HRESULT AddFromSet(IIndexedObjectSet* other) noexcept override;
  HRESULT PurgeUnused(int32_t* count) noexcept override {
    int64_t removed = 0;
    RETURN_IF_FAILED(PurgeUnused64(&removed));
    if (count) *count = static_cast<int32_t>(removed);
    return S_OK;
  }
  HRESULT PurgeUnused64(int64_t* count) noexcept override;
  HRESULT get_Objects(IEnumIndexedObjects** objects) noexcept override {
    return enumerateObjects(static_cast<IIndexedObjectSet*>(this), objects_, objects);
  }

 private:
  ObjectsById objects_;
};

HRESULT IndexedObjectSet::AddFromSet(IIndexedObjectSet* other) noexcept {
  if (!other) return E_POINTER;
  if (other == this) return S_OK;
  return guard([&] {
    check(other->PurgeUnused64(nullptr));
    const auto objects = ask(*other, &IIndexedObjectSet::get_Objects);
    int64_t key = 0;
    for (Ref<IUnknown> object; fetched(objects->Next2(&key, object.out()));) objects_.try_emplace(key, object);
    return other->RemoveAll();
  });
}

// Removes the objects that only this set references. The result of Release shows which those are.
HRESULT IndexedObjectSet::PurgeUnused64(int64_t* count) noexcept {
  int64_t removed = 0;
  for (auto entry = objects_.begin(); entry != objects_.end();) {
    IUnknown* object = entry->second.detach();
    const int64_t key = entry->first;
    if (object->Release() > 0) {
      entry->second = Ref<IUnknown>(object);
      ++entry;
    } else {
      objects_.erase(key);
      entry = objects_.upper_bound(key);
      ++removed;
    }
  }
  if (count) *count = removed;
  return S_OK;
}

}  // namespace vorn
