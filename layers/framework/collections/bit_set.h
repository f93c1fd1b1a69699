// A resizable bit array, for dense sets of small integers. Indexes are not range-checked.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace vorn {

class BitSet {
 public:
  BitSet() = default;
  explicit BitSet(int64_t size) : size_(size), words_(wordsFor(size)) {}  // all clear
  // Restores a set from the result of Export.
  BitSet(int64_t size, std::span<const uint32_t> words) : size_(size), words_(words.begin(), words.end()) {
    words_.resize(wordsFor(size));
    clearUnusedBits();
  }
  std::span<const uint32_t> Export() const noexcept { return words_; }
  bool operator==(const BitSet&) const = default;

  int64_t size() const noexcept { return size_; }
  bool Test(int64_t index) const noexcept { return words_[index / kBits] >> index % kBits & 1; }
  void Set(int64_t index) noexcept { words_[index / kBits] |= 1u << index % kBits; }
  void Clear(int64_t index) noexcept { words_[index / kBits] &= ~(1u << index % kBits); }
  void SetRange(int64_t first, int64_t last) noexcept {
    for (; first <= last && first % kBits; ++first) Set(first);
    for (; last - first >= kBits - 1; first += kBits) words_[first / kBits] = ~0u;
    for (; first <= last; ++first) Set(first);
  }
  void SetAll() noexcept {
    std::ranges::fill(words_, ~0u);
    clearUnusedBits();
  }
  void ClearAll() noexcept { std::ranges::fill(words_, 0); }
  void Extend(int64_t count) {
    words_.resize(wordsFor(size_ + count));
    size_ += count;
  }

  void Not() noexcept {
    for (uint32_t& word : words_) word = ~word;
    clearUnusedBits();
  }
  // The other set must have the same size.
  void And(const BitSet& other) noexcept {
    std::ranges::transform(words_, other.words_, words_.begin(), std::bit_and());
  }
  void Or(const BitSet& other) noexcept { std::ranges::transform(words_, other.words_, words_.begin(), std::bit_or()); }
  void XOr(const BitSet& other) noexcept {
    std::ranges::transform(words_, other.words_, words_.begin(), std::bit_xor());
  }

  int64_t Count() const noexcept {
    int64_t count = 0;
    for (const uint32_t word : words_) count += std::popcount(word);
    return count;
  }
  // Returns the first set bit after `index`, or -1 if there is none. Pass -1 to start.
  int64_t Next(int64_t index) const noexcept {
    if (++index >= size_) return -1;
    size_t at = index / kBits;
    uint32_t word = words_[at] & ~0u << index % kBits;
    while (!word && ++at < words_.size()) word = words_[at];
    return word ? static_cast<int64_t>(at) * kBits + std::countr_zero(word) : -1;
  }

 private:
  static constexpr int64_t kBits = 32;
  static size_t wordsFor(int64_t size) noexcept { return (size + kBits - 1) / kBits; }
  // The unused bits of the last word must stay clear, or Count and Next would see them.
  void clearUnusedBits() noexcept {
    if (size_ % kBits) words_.back() &= ~(~0u << size_ % kBits);
  }

  int64_t size_ = 0;
  std::vector<uint32_t> words_;
};

}  // namespace vorn
