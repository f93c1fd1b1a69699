/*
 * Keeps objects in a map sorted by name and walks it without holding an iterator. Next stores the
 * last name it returned and searches for the first one after it, so entries may change between
 * calls. Empty names are refused, because an empty string marks the start of the walk.
 */
#include "core/names/table_name_set.h"

#include <optional>

#include "platform/answer.h"

namespace vorn {

HRESULT TableNameSet::Add(BSTR name, IUnknown* object) noexcept {
  if (view(name).empty()) return E_INVALIDARG;
  if (!object) return E_POINTER;
  return guard([&] { objects_[std::u16string(view(name))] = object; });
}

HRESULT TableNameSet::Remove(BSTR name) noexcept {
  if (view(name).empty()) return E_INVALIDARG;
  const auto entry = objects_.find(view(name));
  if (entry == objects_.end()) return S_FALSE;
  objects_.erase(entry);
  return S_OK;
}

HRESULT TableNameSet::Find(BSTR name, IUnknown** object) noexcept {
  if (view(name).empty()) return E_INVALIDARG;
  RETURN_IF_FAILED(clearOut(object));
  const auto entry = objects_.find(view(name));
  return entry == objects_.end() ? E_FAIL : answer(object, entry->second);
}

HRESULT TableNameSet::Contains(BSTR name, VARIANT_BOOL* contains) noexcept {
  return view(name).empty() ? E_INVALIDARG : answer(contains, objects_.contains(view(name)));
}

HRESULT TableNameSet::Next(IUnknown** object) noexcept {
  return produce(object, [&]() -> std::optional<Ref<IUnknown>> {
    // If B was returned last and then removed, the walk goes on with C. An A added now waits for
    // the next round.
    const auto entry = objects_.upper_bound(lastReturned_);
    if (entry == objects_.end()) {
      lastReturned_.clear();
      return std::nullopt;
    }
    lastReturned_ = entry->first;
    return entry->second;
  });
}

}  // namespace vorn
