// The base of enumerators that join several enumerations of the same kind.
#pragma once

#include <vector>

#include "framework/collections/enumerators.h"
#include "platform/nesting.h"

namespace vorn {

// `Others` are further entries of the class's interface list.
template <class Self, class IEnum, class... Others>
class AggregateEnumerator : public Implements<Self, IEnum, Others...> {
 public:
  // After a failure, the next call continues with the next inner enumeration.
  HRESULT Next(enumerators::Item<IEnum>* item) noexcept override {
    RETURN_IF_FAILED(clearOut(item));
    const Nesting nesting;
    RETURN_IF_FAILED(nesting.check());
    while (current_ < inner_.size()) {
      const HRESULT result = inner_[current_]->Next(item);
      if (result == S_OK) return S_OK;
      ++current_;
      RETURN_IF_FAILED(result);
    }
    return S_FALSE;
  }
  HRESULT Reset() noexcept override {
    const Nesting nesting;
    RETURN_IF_FAILED(nesting.check());
    for (const Ref<IEnum>& inner : inner_) RETURN_IF_FAILED(inner->Reset());
    current_ = 0;
    return S_OK;
  }

 protected:
  // Null is ignored.
  HRESULT append(IEnum* inner) noexcept {
    return inner ? guard([&] { inner_.emplace_back(inner); }) : S_OK;
  }

 private:
  std::vector<Ref<IEnum>> inner_;
  size_t current_ = 0;
};

}  // namespace vorn
