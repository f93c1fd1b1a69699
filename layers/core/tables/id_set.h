// A set of ObjectIDs that scales to millions.
//
// Ids with the same upper 48 bits share a block, which is a sorted list while it is small and a bitmap
// after that. The ids of a typical table take between one bit and eight bytes each, and adding or removing
// one moves data only within its block.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include <vorn/id_sets.h>

namespace vorn {

class IdSet {
 public:
  int64_t count() const noexcept { return count_; }
  bool contains(int64_t id) const noexcept;
  bool add(int64_t id);              // returns false if the id was present
  bool remove(int64_t id) noexcept;  // returns false if the id was absent
  void clear() noexcept { *this = {}; }

  // Fills `ids` in ascending order with the ids not less than `first`. Returns how many it copied.
  size_t copyFrom(int64_t first, std::span<int64_t> ids) const noexcept;
  // Returns the last of the consecutive ids that begin with `id`, which must be in the set.
  int64_t lastOfRun(int64_t id) const noexcept;
  IdSet combined(vornSetOperation operation, const IdSet& other) const;
  friend bool operator==(const IdSet& a, const IdSet& b) noexcept { return a.blocks_ == b.blocks_; }

  friend HRESULT write(IStream* stream, const IdSet& ids) noexcept;
  friend HRESULT read(IStream* stream, IdSet& ids) noexcept;  // a failure leaves the set unchanged

 private:
  friend class IdWalk;
  static constexpr int kBits = 16;  // the lower bits of an id, which its block stores
  static constexpr size_t kMostListed = 1024, kWords = (size_t{1} << kBits) / 64;
  using Words = std::array<uint64_t, kWords>;

  struct Block {
    std::vector<uint16_t> listed;  // sorted
    std::vector<uint64_t> words;   // the bitmap; replaces the list once that exceeds kMostListed
    size_t count = 0;

    explicit Block(uint16_t id) : listed{id}, count(1) {}
    explicit Block(const Words& bits);
    bool has(uint16_t id) const noexcept;
    bool add(uint16_t id);
    bool remove(uint16_t id) noexcept;
    void toBitmap(Words& bits) const noexcept;
    uint32_t firstGapFrom(uint16_t id) const noexcept;  // 1 << kBits if there is none
    template <class T>
    size_t copyFrom(uint16_t first, int64_t base, std::span<T> ids) const noexcept;
    bool operator==(const Block& other) const noexcept;
  };
  // Counts modifications, including assignment, so that an IdWalk can detect that its buffered ids are stale.
  struct Changes {
    uint32_t count = 0;
    Changes() = default;
    Changes(const Changes&) noexcept {}
    Changes& operator=(const Changes&) noexcept { return ++count, *this; }
  };

  std::map<int64_t, Block> blocks_;  // keyed by the upper bits; no block is empty
  int64_t count_ = 0;
  Changes changes_;
};

// Iterates over a set in ascending order. The set may change meanwhile: each call returns the smallest id
// that is greater than the previous one.
class IdWalk {
 public:
  bool next(const IdSet& ids, int64_t& id) noexcept;

 private:
  std::array<int64_t, 32> ahead_;
  size_t at_ = 0, size_ = 0;
  uint32_t changes_ = 0;
  bool started_ = false;
  int64_t last_ = 0;
};

}  // namespace vorn
