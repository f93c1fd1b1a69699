// A list of pairs of objects that is filled and enumerated through the same object.
#pragma once

#include <utility>
#include <vector>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// An entry for an interface I whose Next returns two objects, each an Object or null. I also has Reset. A pair may be
// added at any time, even after the end was reached. The class supplies the methods that call `append` and `removeAll`.
template <class I, class Object>
struct PairList {
  using Interface = I;
  template <class Self>
  class Body : public Face<Self, I> {
   public:
    HRESULT Next(Object** first, Object** second) noexcept override {
      RETURN_IF_FAILED(clearOut(first, second));
      if (position_ == pairs_.size()) return S_FALSE;
      auto pair = pairs_[position_++];
      *first = pair.first.detach();
      *second = pair.second.detach();
      return S_OK;
    }
    HRESULT Reset() noexcept override {
      position_ = 0;
      return S_OK;
    }

   protected:
    HRESULT append(Object* first, Object* second) noexcept {
      return guard([&] { pairs_.emplace_back(first, second); });
    }
    void removeAll() noexcept {
      position_ = 0;
      const auto removed = std::exchange(pairs_, {});  // releasing an object may call back into this list
    }

   private:
    std::vector<std::pair<Ref<Object>, Ref<Object>>> pairs_;
    size_t position_ = 0;
  };
};

}  // namespace vorn
