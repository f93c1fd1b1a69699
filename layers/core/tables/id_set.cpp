/*
 * Stores a set of 64-bit ids as a sorted map of blocks. The key is the id's upper bits, and the
 * block holds the lower 16 bits, either as a sorted list or, once there are more than kMostListed,
 * as a bitmap. An empty words vector marks the list form, and the form not in use stays empty.
 * Adding and removing also advance a change counter, by which IdWalk notices that the ids it has
 * read ahead are out of date.
 */
#include "core/tables/id_set.h"

#include <algorithm>
#include <bit>

#include "framework/streams/stream.h"

namespace vorn {
namespace {

// The negated result, -bitOf(id), is a mask of this bit and all higher ones in the word. For id 66
// the bit is 4, and the mask clears bits 0 and 1.
constexpr uint64_t bitOf(uint16_t id) { return uint64_t{1} << (id % 64); }

uint64_t combineBits(vornSetOperation operation, uint64_t a, uint64_t b) noexcept {
  switch (operation) {
    case vornSetUnion:
      return a | b;
    case vornSetIntersection:
      return a & b;
    case vornSetDifference:
      return a & ~b;
    case vornSetSymmetricDifference:
      return a ^ b;
  }
  // An unknown operation yields no bits, so combined returns an empty set for it.
  return 0;
}

}  // namespace

// --- One block -----------------------------------------------------------------------------------------

IdSet::Block::Block(const Words& bits) {
  // Counts first, because the count decides between the two forms.
  for (const uint64_t word : bits) count += std::popcount(word);
  if (count > kMostListed) {
    words.assign(bits.begin(), bits.end());
    return;
  }
  listed.reserve(count);
  // Each round takes the lowest set bit and then clears it, so the list comes out sorted. If word
  // 1 has bits 0 and 2 set, it yields 64 and 66.
  for (size_t i = 0; i < kWords; ++i)
    for (uint64_t word = bits[i]; word; word &= word - 1)
      listed.push_back(static_cast<uint16_t>(i * 64 + std::countr_zero(word)));
}

bool IdSet::Block::has(uint16_t id) const noexcept {
  return words.empty() ? std::ranges::binary_search(listed, id) : (words[id / 64] & bitOf(id)) != 0;
}

bool IdSet::Block::add(uint16_t id) {
  if (words.empty()) {
    // Ids added in ascending order go to the end without a search. Otherwise the last listed id is
    // not below this one, so lower_bound finds an element that can be read.
    const bool behind = listed.empty() || listed.back() < id;
    const auto at = behind ? listed.end() : std::ranges::lower_bound(listed, id);
    if (!behind && *at == id) return false;
    if (listed.size() < kMostListed) {
      listed.insert(at, id);
      ++count;
      return true;
    }
    // The list is full, so the block changes to a bitmap. The list must end up empty, because
    // toBitmap, firstGapFrom and copyFrom read both forms.
    words.resize(kWords);
    for (const uint16_t each : listed) words[each / 64] |= bitOf(each);
    listed = {};
  }
  uint64_t& word = words[id / 64];
  if (word & bitOf(id)) return false;
  word |= bitOf(id);
  ++count;
  return true;
}

// A bitmap stays a bitmap however few ids remain, so a small count does not imply the list form.
bool IdSet::Block::remove(uint16_t id) noexcept {
  if (!has(id)) return false;
  if (words.empty())
    listed.erase(std::ranges::lower_bound(listed, id));
  else
    words[id / 64] &= ~bitOf(id);
  --count;
  return true;
}

void IdSet::Block::toBitmap(Words& bits) const noexcept {
  bits.fill(0);
  std::ranges::copy(words, bits.begin());
  for (const uint16_t id : listed) bits[id / 64] |= bitOf(id);
}

// Returns the first number from id on that is not in the block, which is id itself if that is
// absent. With 5, 6 and 7 listed, 5 gives 8. A run up to 65535 gives 65536, which is why the
// result is wider than an id.
uint32_t IdSet::Block::firstGapFrom(uint16_t id) const noexcept {
  uint32_t gap = id;
  for (auto at = std::ranges::lower_bound(listed, id); at != listed.end() && *at == gap; ++at) ++gap;
  if (words.empty()) return gap;
  uint64_t missing = ~words[id / 64] & -bitOf(id);
  size_t i = id / 64;
  while (!missing && ++i < kWords) missing = ~words[i];
  return static_cast<uint32_t>(i * 64 + (missing ? std::countr_zero(missing) : 0));
}

// Writes base plus each id from first on, in ascending order, until the span is full or the block
// ends, and returns how many were written.
template <class T>
size_t IdSet::Block::copyFrom(uint16_t first, int64_t base, std::span<T> ids) const noexcept {
  size_t copied = 0;
  for (auto at = std::ranges::lower_bound(listed, first); at != listed.end() && copied < ids.size(); ++at)
    ids[copied++] = static_cast<T>(base + *at);
  if (words.empty()) return copied;
  uint64_t word = words[first / 64] & -bitOf(first);
  for (size_t i = first / 64;;) {
    for (; word && copied < ids.size(); word &= word - 1)
      ids[copied++] = static_cast<T>(base + i * 64 + std::countr_zero(word));
    if (copied == ids.size() || ++i == kWords) return copied;
    word = words[i];
  }
}

bool IdSet::Block::operator==(const Block& other) const noexcept {
  if (count != other.count) return false;
  // Blocks with the same ids can differ in form after removals, so unlike forms are compared as
  // bitmaps.
  if (words.empty() == other.words.empty()) return listed == other.listed && words == other.words;
  Words bits, otherBits;
  toBitmap(bits);
  other.toBitmap(otherBits);
  return bits == otherBits;
}

// --- The set -------------------------------------------------------------------------------------------

bool IdSet::contains(int64_t id) const noexcept {
  // The shift rounds down, so negative ids work too: -1 belongs to block -1 with the lower bits
  // 65535.
  const auto block = blocks_.find(id >> kBits);
  return block != blocks_.end() && block->second.has(static_cast<uint16_t>(id));
}

bool IdSet::add(int64_t id) {
  const auto block = blocks_.find(id >> kBits);
  if (block == blocks_.end())
    blocks_.emplace(id >> kBits, Block(static_cast<uint16_t>(id)));
  else if (!block->second.add(static_cast<uint16_t>(id)))
    return false;
  ++count_;
  ++changes_.count;
  return true;
}

bool IdSet::remove(int64_t id) noexcept {
  const auto block = blocks_.find(id >> kBits);
  if (block == blocks_.end() || !block->second.remove(static_cast<uint16_t>(id))) return false;
  // No empty block may stay in the map, since read rejects a block with a count below 1.
  if (block->second.count == 0) blocks_.erase(block);
  --count_;
  ++changes_.count;
  return true;
}

size_t IdSet::copyFrom(int64_t first, std::span<int64_t> ids) const noexcept {
  size_t copied = 0;
  for (auto block = blocks_.lower_bound(first >> kBits); block != blocks_.end() && copied < ids.size(); ++block) {
    // Only the block that contains first is entered in the middle; later ones are copied from
    // their start.
    const bool isFirst = block->first == first >> kBits;
    copied += block->second.copyFrom(isFirst ? static_cast<uint16_t>(first) : 0, block->first * (int64_t{1} << kBits),
                                     ids.subspan(copied));
  }
  return copied;
}

// The id must be in the set, because the block found is used without a check. Returns the last id
// of the unbroken run that starts there.
int64_t IdSet::lastOfRun(int64_t id) const noexcept {
  constexpr int64_t kLastInBlock = (int64_t{1} << kBits) - 1;
  for (auto block = blocks_.find(id >> kBits);; ++block) {
    // Turns the gap into the id before it. For id 5 in a run up to 7, the gap is 8, and 5 + 8 - 5
    // - 1 is 7.
    id += block->second.firstGapFrom(static_cast<uint16_t>(id)) - (id & kLastInBlock) - 1;
    const auto next = std::next(block);
    // A run crosses into the next block only if it reaches the last id of this one, the next key
    // follows directly, and that block has its id 0.
    const bool goesOn = (id & kLastInBlock) == kLastInBlock && next != blocks_.end() &&
                        next->first == block->first + 1 && next->second.has(0);
    if (!goesOn) return id;
    ++id;
  }
}

IdSet IdSet::combined(vornSetOperation operation, const IdSet& other) const {
  // Tries the operation on single bits to learn what happens to a block that only one set has.
  // Difference gives 1 and 0, so own blocks are kept and the others dropped.
  const bool keepsOwn = combineBits(operation, 1, 0), keepsOthers = combineBits(operation, 0, 1);
  IdSet result;
  const auto put = [&](int64_t upper, Block block) {
    if (block.count == 0) return;
    result.count_ += block.count;
    result.blocks_.emplace_hint(result.blocks_.end(), upper, std::move(block));
  };
  auto own = blocks_.begin(), others = other.blocks_.begin();
  // Walks both maps in key order, as in a merge, so each result block belongs at the end, where
  // the hint points.
  while (own != blocks_.end() || others != other.blocks_.end()) {
    if (others == other.blocks_.end() || (own != blocks_.end() && own->first < others->first)) {
      if (keepsOwn) put(own->first, own->second);
      ++own;
    } else if (own == blocks_.end() || others->first < own->first) {
      if (keepsOthers) put(others->first, others->second);
      ++others;
    } else {
      Words a, b;
      own->second.toBitmap(a);
      others->second.toBitmap(b);
      for (size_t i = 0; i < kWords; ++i) a[i] = combineBits(operation, a[i], b[i]);
      // Building from the bits chooses the form anew by the resulting count.
      put(own->first, Block(a));
      ++own;
      ++others;
    }
  }
  return result;
}

// --- Streams -------------------------------------------------------------------------------------------

// The format is the number of blocks, then for each block its upper bits, its count and its ids. Up to
// kMostListed ids are written as a list of their lower bits, more as a bitmap.
HRESULT write(IStream* stream, const IdSet& ids) noexcept {
  RETURN_IF_FAILED(write(stream, static_cast<int64_t>(ids.blocks_.size())));
  for (const auto& [upper, block] : ids.blocks_) {
    RETURN_IF_FAILED(write(stream, upper));
    RETURN_IF_FAILED(write(stream, static_cast<int32_t>(block.count)));
    std::array<uint16_t, IdSet::kMostListed> list;
    if (block.count > list.size()) {
      RETURN_IF_FAILED(QxStreamWrite(stream, block.words.data(), sizeof(IdSet::Words)));
    } else {
      // A block may still be a bitmap with this few ids; copyFrom produces the list from either
      // form.
      block.copyFrom(0, 0, std::span<uint16_t>(list));
      RETURN_IF_FAILED(QxStreamWrite(stream, list.data(), static_cast<uint32_t>(block.count * sizeof list[0])));
    }
  }
  return S_OK;
}

HRESULT read(IStream* stream, IdSet& ids) noexcept {
  return guard([&] {
    constexpr char16_t kDamaged[] = u"The stored id set is damaged.";
    constexpr int64_t kLargestUpper = INT64_MAX >> IdSet::kBits;
    IdSet result;
    // The smallest possible key is -kLargestUpper - 1, so this starts one below it and the first
    // block passes the order check.
    int64_t blocks = 0, last = -kLargestUpper - 2;
    for (check(read(stream, blocks)); blocks > 0; --blocks) {
      int64_t upper = 0;
      int32_t count = 0;
      check(read(stream, upper));
      check(read(stream, count));
      // Keys must strictly ascend, which also rules out a repeated block.
      if (upper <= last || upper > kLargestUpper || count < 1) throw Failure(E_FAIL, kDamaged);
      IdSet::Words bits{};
      std::array<uint16_t, IdSet::kMostListed> list;
      if (count > std::ssize(list)) {
        check(QxStreamRead(stream, bits.data(), sizeof bits));
      } else {
        check(QxStreamRead(stream, list.data(), static_cast<uint32_t>(count * sizeof list[0])));
        for (int32_t i = 0; i < count; ++i) bits[list[i] / 64] |= bitOf(list[i]);
      }
      IdSet::Block block(bits);
      // Catches a repeated id in a list, which sets the same bit twice, and a bitmap whose bits do
      // not match its count.
      if (std::cmp_not_equal(block.count, count)) throw Failure(E_FAIL, kDamaged);
      result.blocks_.emplace_hint(result.blocks_.end(), upper, std::move(block));
      result.count_ += count;
      last = upper;
    }
    // Assigned only after everything was read, so a failure leaves the caller's set as it was.
    ids = std::move(result);
  });
}

// --- Walks ---------------------------------------------------------------------------------------------

bool IdWalk::next(const IdSet& ids, int64_t& id) noexcept {
  // Reads ahead again when the buffer is used up or the set has changed. It resumes after the last
  // id returned, so none comes twice, and ids added behind that point are missed.
  if (at_ == size_ || changes_ != ids.changes_.count) {
    // Nothing can follow the largest id, and last_ + 1 would overflow.
    if (started_ && last_ == INT64_MAX) return false;
    changes_ = ids.changes_.count;
    at_ = 0;
    size_ = ids.copyFrom(started_ ? last_ + 1 : INT64_MIN, ahead_);
    if (size_ == 0) return false;
  }
  started_ = true;
  id = last_ = ahead_[at_++];
  return true;
}

}  // namespace vorn
