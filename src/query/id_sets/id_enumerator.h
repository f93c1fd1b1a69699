// The enumerator behind IEnumIDs and IEnumIDs64, for any source of ids.
#pragma once

#include <type_traits>
#include <utility>

#include <vorn/id_sets.h>

#include "platform/component.h"
#include "platform/failure.h"

namespace vorn {

template <class Start, class Step>
class IdEnumerator final : public Implements<IdEnumerator<Start, Step>, IEnumIDs, IEnumIDs64> {
 public:
  static constexpr ClassInfo about{.name = u"IdEnumerator"};
  IdEnumerator(Start start, Step step) : start_(std::move(start)), step_(std::move(step)), position_(start_()) {}

  HRESULT Next(int64_t* id) noexcept override {
    if (!id) return E_POINTER;
    *id = -1;
    return step_(position_, id);
  }
  HRESULT Reset() noexcept override {
    return guard([&] { position_ = start_(); });
  }

 private:
  Start start_;
  Step step_;
  std::invoke_result_t<Start&> position_;
};

// `start()` returns the position before the first id, and may throw; it runs now and at every Reset.
// `step(position, id)` advances the position and returns the result of Next. The two must own what they read.
template <class I, class Start, class Step>
Ref<I> makeIdEnumerator(Start start, Step step) {
  return make<IdEnumerator<Start, Step>, I>(std::move(start), std::move(step));
}

}  // namespace vorn
