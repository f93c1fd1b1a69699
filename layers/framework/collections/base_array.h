// The growable array that the collection classes use: trivially copyable values in one block of memory.
//
// Elements are moved bytewise and never destroyed. An owner that stores references or strings must acquire them
// before insertion and release them on removal. Except in the constructor, allocation failure is reported by
// the return value, so that noexcept methods need no guard.
#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>

namespace vorn {

template <class T>
class BaseArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  BaseArray() {
    if (!reallocate(kFirstBlock)) throw std::bad_alloc();
  }
  ~BaseArray() { ::operator delete(data_); }
  BaseArray(const BaseArray&) = delete;
  BaseArray& operator=(const BaseArray&) = delete;

  int32_t count() const noexcept { return count_; }
  int32_t capacity() const noexcept { return capacity_; }
  T& operator[](int32_t index) noexcept { return data_[index]; }
  const T& operator[](int32_t index) const noexcept { return data_[index]; }

  // Both return false, and leave the array unchanged, if allocation fails.
  [[nodiscard]] bool Add(T value) { return InsertAt(value, -1); }
  [[nodiscard]] bool InsertAt(T value, int32_t index) {  // a negative index appends
    if (index < 0) index = count_;
    if (index > count_) throw std::out_of_range(kOutside);
    if (count_ == capacity_ && !grow()) return false;
    std::memmove(data_ + index + 1, data_ + index, (count_ - index) * sizeof(T));
    data_[index] = value;
    ++count_;
    return true;
  }

  // Returns false if shrinking the block fails. The element is removed in either case.
  bool RemoveAt(int32_t index) {  // a negative index removes the last element
    if (count_ == 0) throw "Cannot call Remove on empty BaseArray";
    if (index < 0) index = count_ - 1;
    if (index >= count_) throw std::out_of_range(kOutside);
    --count_;
    std::memmove(data_ + index, data_ + index + 1, (count_ - index) * sizeof(T));
    // Shrink late, so that alternating insertions and removals do not reallocate every time.
    if (count_ + kSlack >= capacity_ || int64_t{count_} * 3 / 2 >= capacity_) return true;
    return reallocate(blockFor(count_));
  }

  // Empties the array and reserves space for `count` elements. If allocation fails, returns false and leaves
  // the array without a block until the next insertion.
  bool Reset(int32_t count) noexcept {
    Clear();
    return reallocate(blockFor(count));
  }
  void swap(BaseArray& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(count_, other.count_);
    std::swap(capacity_, other.capacity_);
  }
  void Clear() noexcept {
    ::operator delete(data_);
    data_ = nullptr;
    count_ = capacity_ = 0;
  }

 private:
  static constexpr int64_t kSize = sizeof(T);
  static constexpr int64_t kFirstBlock = 64;
  static constexpr int64_t kLargestBlock = 0x7FFFFFFF;
  static constexpr int32_t kSlack = 1024 / kSize;
  static constexpr char kOutside[] = "value outside of BaseArray bounds";

  static constexpr int64_t roundUp(int64_t size, int64_t step) noexcept { return (size + step - 1) / step * step; }

  // Returns the block size in bytes for `count` elements plus one, or 0 if that is too large.
  static int64_t blockFor(int32_t count) noexcept {
    const int64_t needed = (int64_t{count} + 1) * kSize;
    if (count < 0 || needed > kLargestBlock) return 0;
    const int64_t rounded = roundUp(needed, count <= kSlack ? 64 : 1024);
    return rounded <= kLargestBlock ? rounded : needed;
  }

  // Grows the capacity by half, and by at least two elements.
  bool grow() noexcept {
    const int64_t least = (int64_t{capacity_} + 2) * kSize;
    if (least > kLargestBlock) return false;
    int64_t size = (int64_t{capacity_} + 1) * 3 / 2 * kSize;
    if (size < kFirstBlock) size = roundUp(kFirstBlock, kSize);
    return reallocate(size < least || size > kLargestBlock ? least : size);
  }

  bool reallocate(int64_t size) noexcept {
    T* block = size ? static_cast<T*>(::operator new(size, std::nothrow)) : nullptr;
    if (!block) return false;
    if (count_) std::memcpy(block, data_, count_ * sizeof(T));
    ::operator delete(data_);
    data_ = block;
    capacity_ = static_cast<int32_t>(size / kSize);
    return true;
  }

  T* data_ = nullptr;
  int32_t count_ = 0;
  int32_t capacity_ = 0;
};

}  // namespace vorn
