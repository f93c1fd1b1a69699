// Enumerators over lists that their creator fills: names, dataset types and schema locks.
#include <algorithm>

#include <vorn/class_ids.h>
#include <vorn/enumerators.h>

#include "framework/collections/enumerators.h"

namespace vorn {

// A list of names that can shrink as well as grow. It inherits items_ and position_ from List, and
// RemoveCurrent treats position_ as the index of the item after the current one.
class NamesEnumerator final : public enumerators::List<NamesEnumerator, IEnumName, Ref<IName>, IEnumNameEdit> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NamesEnumerator, .name = u"NamesEnumerator"};

  HRESULT Add(IName* name) noexcept override { return name ? append(name) : E_INVALIDARG; }
  // Erases the first item that sameObject matches, so a name added twice stays in the list once. A
  // name that is not found gives S_FALSE.
  HRESULT Remove(IName* name) noexcept override {
    if (!name) return E_INVALIDARG;
    const auto found = std::ranges::find_if(items_, [&](const auto& item) { return sameObject(item.get(), name); });
    if (found == items_.end()) return S_FALSE;
    items_.erase(found);
    return S_OK;
  }
  HRESULT RemoveCurrent() noexcept override {
    // At position 0 no item precedes the cursor, and past the end there is no item to erase.
    if (position_ == 0 || position_ > items_.size()) return S_FALSE;
    // Steps back before erasing, so that the cursor ends on the item that followed. With items a,
    // b, c and position 2, b is erased and position 1 now refers to c.
    --position_;
    items_.erase(items_.begin() + static_cast<ptrdiff_t>(position_));
    return S_OK;
  }
};

class DatasetTypeEnum final
    : public enumerators::List<DatasetTypeEnum, IEnumDatasetType, vornDatasetType, IEnumDatasetTypeImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumDatasetType, .name = u"DatasetTypeEnum"};

  // The class is created by its id, but its objects do not report one.
  HRESULT GetClassID(Guid* clsid) noexcept override { return clsid ? S_OK : E_POINTER; }

  // At the end of the list this returns S_FALSE without calling List::Next, so *type keeps its
  // value.
  HRESULT Next(vornDatasetType* type) noexcept override {
    return type && position_ >= items_.size() ? S_FALSE : List::Next(type);
  }
  HRESULT Add(vornDatasetType type) noexcept override { return append(type); }
};

class SchemaLockInfoImpl final : public Implements<SchemaLockInfoImpl, ISchemaLockInfo> {
 public:
  static constexpr ClassInfo about{.name = u"SchemaLockInfoImpl"};
  SchemaLockInfoImpl(vornSchemaLock type, std::u16string_view tableName, std::u16string_view userName)
      : type_(type), tableName_(tableName), userName_(userName) {}

  HRESULT get_SchemaLockType(vornSchemaLock* type) noexcept override { return answer(type, type_); }
  HRESULT get_TableName(BSTR* name) noexcept override { return answer(name, tableName_); }
  HRESULT get_UserName(BSTR* name) noexcept override { return answer(name, userName_); }

 private:
  // These are const and set only by the constructor, which copies both strings, so the caller may
  // free its own afterwards.
  const vornSchemaLock type_;
  const std::u16string tableName_, userName_;
};

class SchemaLockEnumImpl final
    : public enumerators::List<SchemaLockEnumImpl, IEnumSchemaLockInfo, Ref<ISchemaLockInfo>, IEnumSchemaLockInfoImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SchemaLockEnumImpl, .name = u"SchemaLockEnumImpl"};

  HRESULT AddLockInfo(vornSchemaLock type, BSTR tableName, BSTR userName) noexcept override {
    return guard(
        [&] { return append(make<SchemaLockInfoImpl, ISchemaLockInfo>(type, view(tableName), view(userName))); });
  }
  // A null lock is skipped and reported as success, whereas NamesEnumerator::Add rejects a null
  // name.
  HRESULT Add(ISchemaLockInfo* lock) noexcept override { return lock ? append(lock) : S_OK; }
  HRESULT AddEnum(IEnumSchemaLockInfo* locks) noexcept override {
    if (!locks) return S_OK;
    return guard([&] {
      // Read everything before adding, because `locks` may be this object.
      std::vector<Ref<ISchemaLockInfo>> added;
      // Starts at the first lock, wherever the caller had left the enumerator.
      check(locks->Reset());
      for (Ref<ISchemaLockInfo> lock; fetched(locks->Next(lock.out()));)
        if (lock) added.push_back(lock);
      // Runs only after the whole source has been read, so a failing Next adds nothing. An object
      // with two locks that is passed to itself ends with four.
      items_.insert(items_.end(), added.begin(), added.end());
    });
  }
};

}  // namespace vorn
