// Sorts records of any size by a comparison of the caller's.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory_resource>
#include <vector>

namespace vorn {

struct SortElement {
  uint32_t size;
  const void* record;
};
struct SortFunction {
  virtual int32_t Compare(const SortElement& a, const SortElement& b) = 0;  // below 0, 0, above 0

 protected:
  ~SortFunction() = default;
};

// Equal records keep their order. All stay in memory.
class ExternalSort {
 public:
  explicit ExternalSort(SortFunction& function) : function_(function) {}

  void Add(uint32_t size, const void* record) {
    void* copy = memory_.allocate(size);
    std::memcpy(copy, record, size);
    elements_.push_back({size, copy});
  }
  // By merging: a comparison that contradicts itself gives a bad order, but leads nowhere outside.
  void Sort() {
    std::vector<SortElement> merged(elements_.size());
    const auto isLess = [this](const SortElement& a, const SortElement& b) { return function_.Compare(a, b) < 0; };
    for (size_t width = 1; width < elements_.size(); width *= 2) {
      for (size_t first = 0; first < elements_.size(); first += 2 * width) {
        const auto begin = elements_.begin() + first;
        const auto middle = elements_.begin() + std::min(first + width, elements_.size());
        const auto end = elements_.begin() + std::min(first + 2 * width, elements_.size());
        std::merge(begin, middle, middle, end, merged.begin() + first, isLess);
      }
      elements_.swap(merged);
    }
    next_ = 0;
  }
  // Null at the end.
  const SortElement* Next() noexcept { return next_ < elements_.size() ? &elements_[next_++] : nullptr; }

 private:
  SortFunction& function_;
  std::pmr::monotonic_buffer_resource memory_;
  std::vector<SortElement> elements_;
  size_t next_ = 0;
};

}  // namespace vorn
