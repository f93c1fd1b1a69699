// Id sets and ids, looked up by a 32-bit key such as the id of a class, rule or relationship.
#include <map>

#include <vorn/id_sets.h>

#include "core/errors.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Orders keys by their hash bucket, then by value. With one bucket, that is ascending order.
template <uint32_t Buckets>
struct BucketOrder {
  // Each call must rank any two keys the same way, since the map relies on it for lookup as well
  // as for enumeration order.
  bool operator()(int32_t a, int32_t b) const noexcept {
    // The cast to unsigned gives negative keys a bucket too. With 17 buckets, 18 falls in bucket 1
    // and 2 in bucket 2, so 18 comes before 2.
    const uint32_t first = static_cast<uint32_t>(a) % Buckets, second = static_cast<uint32_t>(b) % Buckets;
    return first != second ? first < second : a < b;
  }
};

// A map with a built-in enumeration position.
template <class Value, uint32_t Buckets>
struct KeyedValues {
  using Entries = std::map<int32_t, Value, BucketOrder<Buckets>>;
  Entries entries;
  // This starts at the end, so next returns S_FALSE until reset is called, even after entries are
  // added. It must be declared after entries, which its initializer reads.
  typename Entries::iterator position = entries.end();

  // Always stores the value, but returns E_FAIL if it replaced another.
  HRESULT put(int32_t key, const Value& value) noexcept {
    // Inserting leaves other iterators of a map valid, so position survives. After put(5, a) and
    // put(5, b), the second call returns E_FAIL, yet find(5) gives b.
    return guard([&] { return entries.insert_or_assign(key, value).second ? S_OK : E_FAIL; });
  }
  // The enumeration continues after the removed entry.
  HRESULT remove(int32_t key) noexcept {
    const auto entry = entries.find(key);
    if (entry == entries.end()) return S_FALSE;
    // Erasing invalidates iterators to the erased entry, so position has to step off it first.
    if (position == entry) ++position;
    entries.erase(entry);
    return S_OK;
  }
  template <class Out>
  HRESULT find(int32_t key, Out* value) const noexcept {
    const auto entry = entries.find(key);
    return entry != entries.end() ? answer(value, entry->second) : S_FALSE;
  }
  template <class Out>
  HRESULT next(int32_t* key, Out* value) noexcept {
    RETURN_IF_FAILED(clearOut(key, value));
    if (position == entries.end()) return S_FALSE;
    *key = position->first;
    // The position moves on before the value is handed out, so the entry counts as visited even if
    // answer fails.
    return answer(value, (position++)->second);
  }
  HRESULT reset() noexcept {
    position = entries.begin();
    return S_OK;
  }
};

}  // namespace

// Holds a reference to each set. Enumeration follows the 17 buckets: keys 1, 17 and 20 come out as
// 17, 1, 20.
class IndexedFIDSets final : public Implements<IndexedFIDSets, IEnumFIDSet, IIndexedFIDSets> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexedFIDSets, .name = u"IndexedFIDSets"};

  HRESULT Add(int32_t key, IFIDSet* set) noexcept override { return set ? sets_.put(key, set) : E_INVALIDARG; }
  HRESULT Remove(int32_t key) noexcept override { return sets_.remove(key); }
  HRESULT Find(int32_t key, IFIDSet** set) noexcept override { return sets_.find(key, set); }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, sets_.entries.size()); }
  HRESULT RemoveAll() noexcept override {
    // This invalidates a position that is on an entry, so the reset must follow. Sets added
    // afterwards are enumerated only after another Reset.
    sets_.entries.clear();
    return sets_.reset();
  }
  HRESULT Next(int32_t* key, IFIDSet** set) noexcept override { return sets_.next(key, set); }
  HRESULT Reset() noexcept override { return sets_.reset(); }

 private:
  KeyedValues<Ref<IFIDSet>, 17> sets_;
};

// Maps one id to another, enumerated by 83 buckets: 84 is in bucket 1 and so comes before 2.
class IndexedIDMapping final : public Implements<IndexedIDMapping, IEnumIDMapping, IIndexedIDMapping> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexedIDMapping, .name = u"IndexedIDMapping"};

  // A new target for a known id is stored even though the result is E_FAIL.
  HRESULT Add(int32_t from, int32_t to) noexcept override { return ids_.put(from, to); }
  HRESULT Remove(int32_t from) noexcept override { return ids_.remove(from); }
  HRESULT Find(int32_t from, int32_t* to) noexcept override { return ids_.find(from, to); }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, ids_.entries.size()); }
  HRESULT Next(int32_t* from, int32_t* to) noexcept override { return ids_.next(from, to); }
  HRESULT Reset() noexcept override { return ids_.reset(); }

 private:
  KeyedValues<int32_t, 83> ids_;
};

// Keeps its sets as IUnknown and asks for IGUIDSet when one is handed out. With a single bucket,
// keys are enumerated in ascending order.
class IndexedGUIDSets final : public Implements<IndexedGUIDSets, IEnumGUIDSet, IIndexedGUIDSets> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexedGUIDSets, .name = u"IndexedGUIDSets"};

  HRESULT Add(int32_t key, IUnknown* set) noexcept override {
    if (!set) return E_INVALIDARG;
    // Unlike put, this keeps the set that was stored first under a duplicate key.
    return guard([&] { sets_.entries.try_emplace(key, set); });
  }
  // Removing the enumeration's next entry moves it back by one; removing the first entry resets it.
  HRESULT Remove(int32_t key) noexcept override {
    auto& [entries, position] = sets_;
    const auto entry = entries.find(key);
    if (entry == entries.end()) return S_FALSE;
    // This is worked out before the erase, after which entry can no longer be compared.
    const bool isFirst = entry == entries.begin();
    // With keys 1, 2, 3 and the position at 2, removing 2 moves back to 1, so Next returns 1
    // again.
    if (position == entry && !isFirst) --position;
    entries.erase(entry);
    return isFirst ? sets_.reset() : S_OK;
  }
  HRESULT Find(int32_t key, IGUIDSet** set) noexcept override {
    RETURN_IF_FAILED(clearOut(set));
    const auto entry = sets_.entries.find(key);
    if (entry == sets_.entries.end()) return S_FALSE;
    *set = query<IGUIDSet>(entry->second).detach();
    return S_OK;
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, sets_.entries.size()); }
  HRESULT Next(int32_t* key, IGUIDSet** set) noexcept override {
    RETURN_IF_FAILED(clearOut(key, set));
    Ref<IUnknown> object;
    const HRESULT result = sets_.next(key, object.out());
    if (result == S_OK)
      *set = query<IGUIDSet>(object).detach();
    else
      *key = -1;
    return result;
  }
  HRESULT Reset() noexcept override { return sets_.reset(); }

 private:
  KeyedValues<Ref<IUnknown>, 1> sets_;
};

}  // namespace vorn
