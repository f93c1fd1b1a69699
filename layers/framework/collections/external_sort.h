// Sorts variable-length records with a caller-supplied comparison.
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
  virtual int32_t Compare(const SortElement& a, const SortElement& b) = 0;  // negative, zero or positive

 protected:
  ~SortFunction() = default;
};

// The sort is stable. All records are kept in memory.
class ExternalSort {
 public:
  explicit ExternalSort(SortFunction& function) : function_(function) {}

  void Add(uint32_t size, const void* record) {
    void* copy = memory_.allocate(size);
    std::memcpy(copy, record, size);
    elements_.push_back({size, copy});
  }
  // Uses merge sort, which stays within bounds even if the comparison is inconsistent.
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
  // Returns null after the last record.
  const SortElement* Next() noexcept { return next_ < elements_.size() ? &elements_[next_++] : nullptr; }

 private:
  SortFunction& function_;
  std::pmr::monotonic_buffer_resource memory_;
  std::vector<SortElement> elements_;
  size_t next_ = 0;
};

}  // namespace vorn
