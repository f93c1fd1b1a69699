// The growable array behind the collections: plain values in one block of memory.
//
// Elements are bytes to it, moved and never copied or destroyed: whoever keeps references or texts
// in it takes them before storing and releases them before removing. Memory that is refused is
// reported, so that operations can use it without an exception's detour.
#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <stdexcept>
#include <type_traits>

namespace vorn {

template <class T>
class BaseArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  BaseArray() {
    if (!move(kFirstBlock)) throw std::bad_alloc();
  }
  ~BaseArray() { ::operator delete(data_); }
  BaseArray(const BaseArray&) = delete;
  BaseArray& operator=(const BaseArray&) = delete;

  int32_t count() const noexcept { return count_; }
  int32_t capacity() const noexcept { return capacity_; }
  T& operator[](int32_t index) noexcept { return data_[index]; }
  const T& operator[](int32_t index) const noexcept { return data_[index]; }

  // False when memory is refused; the array is then as it was.
  [[nodiscard]] bool Add(T value) { return InsertAt(value, -1); }
  [[nodiscard]] bool InsertAt(T value, int32_t index) {  // negative: at the end
    if (index < 0) index = count_;
    if (index > count_) throw std::out_of_range(kOutside);
    if (count_ == capacity_ && !grow()) return false;
    std::memmove(data_ + index + 1, data_ + index, (count_ - index) * sizeof(T));
    data_[index] = value;
    ++count_;
    return true;
  }

  // False when a smaller block was due and refused; the element is gone all the same.
  bool RemoveAt(int32_t index) {  // negative: the last one
    if (count_ == 0) throw "Cannot call Remove on empty BaseArray";
    if (index < 0) index = count_ - 1;
    if (index >= count_) throw std::out_of_range(kOutside);
    --count_;
    std::memmove(data_ + index, data_ + index + 1, (count_ - index) * sizeof(T));
    // Shrinks late: elements that come and go at an edge must not move the block each time.
    if (count_ + kSlack >= capacity_ || int64_t{count_} * 3 / 2 >= capacity_) return true;
    return move(blockFor(count_));
  }

  // Empties the array and makes room for so many elements. False leaves it without a block until
  // something is added.
  bool Reset(int32_t count) noexcept {
    Clear();
    return move(blockFor(count));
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

  // With one element to spare; 0 when it would be too large.
  static int64_t blockFor(int32_t count) noexcept {
    const int64_t needed = (int64_t{count} + 1) * kSize;
    if (count < 0 || needed > kLargestBlock) return 0;
    const int64_t rounded = roundUp(needed, count <= kSlack ? 64 : 1024);
    return rounded <= kLargestBlock ? rounded : needed;
  }

  // By half, and at least by two.
  bool grow() noexcept {
    const int64_t least = (int64_t{capacity_} + 2) * kSize;
    if (least > kLargestBlock) return false;
    int64_t size = (int64_t{capacity_} + 1) * 3 / 2 * kSize;
    if (size < kFirstBlock) size = roundUp(kFirstBlock, kSize);
    return move(size < least || size > kLargestBlock ? least : size);
  }

  bool move(int64_t size) noexcept {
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
