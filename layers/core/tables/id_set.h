// Sets of object ids, for millions of them.
//
// Ids that lie together share a block: a list while they are few, a bit for each when they are many.
// A table's ids so take a bit to eight bytes each, and whatever comes or goes moves no more than a
// block.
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
  bool add(int64_t id);              // whether it is new
  bool remove(int64_t id) noexcept;  // whether it was there
  void clear() noexcept { *this = {}; }

  // The smallest ids from `first` on, as many as there is room for, in order. Answers how many.
  size_t copyFrom(int64_t first, std::span<int64_t> ids) const noexcept;
  IdSet combined(vornSetOperation operation, const IdSet& other) const;
  friend bool operator==(const IdSet& a, const IdSet& b) noexcept { return a.blocks_ == b.blocks_; }

  friend HRESULT write(IStream* stream, const IdSet& ids) noexcept;
  friend HRESULT read(IStream* stream, IdSet& ids) noexcept;  // damage leaves the set as it is

 private:
  friend class IdWalk;
  static constexpr int kBits = 16;  // of an id within its block
  static constexpr size_t kMostListed = 1024, kWords = (size_t{1} << kBits) / 64;
  using Words = std::array<uint64_t, kWords>;

  struct Block {
    std::vector<uint16_t> listed;  // in order
    std::vector<uint64_t> words;   // instead, once the list was too long
    size_t count = 0;

    explicit Block(uint16_t id) : listed{id}, count(1) {}
    explicit Block(const Words& bits);
    bool has(uint16_t id) const noexcept;
    bool add(uint16_t id);
    bool remove(uint16_t id) noexcept;
    void spread(Words& bits) const noexcept;
    template <class T>
    size_t copyFrom(uint16_t first, int64_t base, std::span<T> ids) const noexcept;
    bool operator==(const Block& other) const noexcept;
  };
  // Tells a walk that the set isn't the one it knew.
  struct Changes {
    uint32_t count = 0;
    Changes() = default;
    Changes(const Changes&) noexcept {}
    Changes& operator=(const Changes&) noexcept { return ++count, *this; }
  };

  std::map<int64_t, Block> blocks_;  // by the upper bits; none is empty
  int64_t count_ = 0;
  Changes changes_;
};

// Goes through a set upwards; what is added behind the last id while it does comes too.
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
