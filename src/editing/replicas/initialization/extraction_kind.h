// What the extraction kind of a replica description implies. See IReplicaDescription::Init.
#pragma once

#include <algorithm>
#include <initializer_list>

#include <vorn/errors.h>

namespace vorn {

class ExtractionKind {
 public:
  constexpr explicit ExtractionKind(int32_t kind) noexcept : kind_(kind) {}

  constexpr bool isAnyOf(std::initializer_list<int32_t> kinds) const noexcept {
    return std::ranges::find(kinds, kind_) != kinds.end();
  }
  constexpr bool isCheckOut() const noexcept { return isAnyOf({2, 5, 8, 9}); }
  constexpr bool needsGlobalIds() const noexcept { return isAnyOf({3, 7, 10, 11}); }
  // Whether data takes part that cannot be edited or synchronized.
  constexpr bool isCopy() const noexcept { return isAnyOf({1, 4, 6}); }

  // The error for a description in which no dataset is left.
  constexpr HRESULT emptyError() const noexcept {
    if (isCopy()) return error::EmptyFeatureDataset;
    return isAnyOf({8, 9, 10, 11}) ? error::ReplicaDataMissing : error::EmptyReplica;
  }

 private:
  int32_t kind_;
};

}  // namespace vorn
