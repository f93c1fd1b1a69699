/*
 * Adapts a contingent value set to the transfer interface by forwarding both calls, with their
 * arguments and results unchanged.
 */
#pragma once

#include <vorn/contingent_values.h>

#include "platform/component.h"

namespace vorn {

// Lets a collection of contingent values read and write a set.
class SetTransfer final : public Implements<SetTransfer, IContingentValueSetTransfer> {
 public:
  static constexpr ClassInfo about{.name = u"SetTransfer"};
  explicit SetTransfer(Ref<IContingentValueSet> set) : set_(std::move(set)) {}

  using Collection = ContingentValueBuffer::ContingentValueCollection;
  HRESULT ReadFromCollection(int32_t layerId, const Collection* message) noexcept override {
    return set_->ReadFromCollection(layerId, message);
  }
  HRESULT WriteToCollection(int32_t layerId, Collection* message) noexcept override {
    return set_->WriteToCollection(layerId, message);
  }

 private:
  // Keeps the set alive as long as the transfer object. It must not be null, because both methods
  // use it without a check.
  const Ref<IContingentValueSet> set_;
};

inline Ref<IContingentValueSetTransfer> transferOf(const Ref<IContingentValueSet>& set) {
  return make<SetTransfer, IContingentValueSetTransfer>(set);
}

}  // namespace vorn
