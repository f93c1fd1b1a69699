// An array of run-time size that allocates only if it has more than `kInline` elements.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

namespace vorn {

template <class T, size_t kInline>
requires std::is_trivial_v<T>
class SmallArray {
 public:
  SmallArray() noexcept {}  // not defaulted, so that value initialization does not zero the inline elements
  SmallArray(const SmallArray&) = delete;
  SmallArray& operator=(const SmallArray&) = delete;

  // Discards the elements and makes room for `size` uninitialized ones. If it throws, the array is unchanged.
  void reset(size_t size) {
    allocated_ = size > kInline ? std::make_unique_for_overwrite<T[]>(size) : nullptr;
    data_ = allocated_ ? allocated_.get() : inline_;
    size_ = size;
  }
  void clear() noexcept { size_ = 0; }

  size_t size() const noexcept { return size_; }
  T& operator[](size_t index) noexcept { return data_[index]; }
  const T& operator[](size_t index) const noexcept { return data_[index]; }
  const T* begin() const noexcept { return data_; }
  const T* end() const noexcept { return data_ + size_; }

 private:
  T* data_ = inline_;
  size_t size_ = 0;
  std::unique_ptr<T[]> allocated_;
  T inline_[kInline];
};

}  // namespace vorn
