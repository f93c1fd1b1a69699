// A set of objects, compared by identity and enumerated in insertion order.
#include <algorithm>
#include <unordered_map>
#include <vector>

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Remove leaves an empty slot, because closing the gap each time would be slow. `compact` closes all gaps.
class Set final : public Implements<Set, ISet> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Set, .name = u"Set"};

  HRESULT Add(IUnknown* member) noexcept override {
    auto identity = query<IUnknown>(member);
    if (!identity) return E_INVALIDARG;
    if (members_.size() > 2 * indexes_.size() + kGapsKept) compact();
    return guard([&] {
      members_.emplace_back();
      if (indexes_.try_emplace(identity.get(), members_.size() - 1).second)
        members_.back() = std::move(identity);
      else
        members_.pop_back();
    });
  }
  HRESULT Remove(IUnknown* member) noexcept override {
    const auto entry = indexes_.find(query<IUnknown>(member).get());
    if (entry == indexes_.end()) return S_FALSE;
    const auto removed = std::move(members_[entry->second]);  // released last: it may call back into this set
    indexes_.erase(entry);
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    indexes_.clear();
    next_ = 0;
    std::exchange(members_, {}).clear();
    return S_OK;
  }
  HRESULT Find(IUnknown* member, VARIANT_BOOL* found) noexcept override {
    return answer(found, indexes_.contains(query<IUnknown>(member).get()));
  }
  HRESULT Next(IUnknown** member) noexcept override {
    RETURN_IF_FAILED(clearOut(member));
    while (next_ < members_.size() && !members_[next_]) ++next_;
    return next_ < members_.size() ? answer(member, members_[next_++]) : S_FALSE;
  }
  HRESULT Reset() noexcept override {
    next_ = 0;
    if (indexes_.size() < members_.size()) compact();
    return S_OK;
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, indexes_.size()); }

 private:
  static constexpr size_t kGapsKept = 64;

  // An enumeration in progress continues with the same member.
  void compact() noexcept {
    next_ -= std::count(members_.begin(), members_.begin() + next_, nullptr);
    std::erase(members_, nullptr);
    for (size_t i = 0; i < members_.size(); ++i) indexes_.find(members_[i].get())->second = i;
  }

  std::vector<Ref<IUnknown>> members_;
  std::unordered_map<IUnknown*, size_t> indexes_;
  size_t next_ = 0;
};

}  // namespace vorn
