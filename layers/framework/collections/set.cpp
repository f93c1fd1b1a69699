// Objects, each once by identity, in the order in which they were added.
#include <unordered_map>
#include <vector>

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// A removed member leaves its place empty, so that a walk keeps its position. The places close up
// when the next walk starts.
class Set final : public Implements<Set, ISet> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Set, .name = u"Set"};

  HRESULT Add(IUnknown* member) noexcept override {
    auto identity = query<IUnknown>(member);
    if (!identity) return E_INVALIDARG;
    return guard([&] {
      members_.emplace_back();
      if (places_.try_emplace(identity.get(), members_.size() - 1).second)
        members_.back() = std::move(identity);
      else
        members_.pop_back();
    });
  }
  HRESULT Remove(IUnknown* member) noexcept override {
    const auto place = places_.find(query<IUnknown>(member).get());
    if (place == places_.end()) return S_FALSE;
    const auto removed = std::move(members_[place->second]);  // its end may come back to this set
    places_.erase(place);
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    places_.clear();
    next_ = 0;
    std::exchange(members_, {}).clear();
    return S_OK;
  }
  HRESULT Find(IUnknown* member, VARIANT_BOOL* found) noexcept override {
    return answer(found, places_.contains(query<IUnknown>(member).get()));
  }
  HRESULT Next(IUnknown** member) noexcept override {
    if (!member) return E_POINTER;
    *member = nullptr;
    while (next_ < members_.size() && !members_[next_]) ++next_;
    return next_ < members_.size() ? answer(member, members_[next_++]) : S_FALSE;
  }
  HRESULT Reset() noexcept override {
    next_ = 0;
    if (places_.size() == members_.size()) return S_OK;
    std::erase(members_, nullptr);
    for (size_t i = 0; i < members_.size(); ++i) places_.find(members_[i].get())->second = i;
    return S_OK;
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, places_.size()); }

 private:
  std::vector<Ref<IUnknown>> members_;
  std::unordered_map<IUnknown*, size_t> places_;
  size_t next_ = 0;
};

}  // namespace vorn
