// A set of record numbers, stored as one bit for each number of a range.
#include <memory>
#include <optional>
#include <utility>

#include <vorn/errors.h>
#include <vorn/record_number_set.h>
#include <vorn/selections.h>

#include "framework/cloning/cloning.h"
#include "framework/collections/bit_set.h"
#include "framework/events/event_log.h"
#include "platform/values/variant.h"
#include "query/id_sets/id_enumerator.h"

namespace vorn {
namespace {

// Logs an id that does not fit.
bool fitsRecordNumber(int64_t id) noexcept {
  // Both ends are tested: 2147483647 fits, while 2147483648 is logged and refused.
  if (std::in_range<int32_t>(id)) return true;
  LogOIDConversionError(id);
  return false;
}

constexpr int32_t kBitsPerExportedWord = 32;

// Rebuilds a bit set from what the interface exports, so the other set need not be a
// RecordNumberSet. It throws on failure and must run where exceptions are caught.
BitSet exportedBitsOf(IRecordNumberSetImpl& set) {
  int32_t wordCount = 0, bitsPerWord = 0, fullWords = 0, extraBits = 0;
  const uint32_t* words = nullptr;
  check(set.ExportBits(&wordCount, &bitsPerWord, &fullWords, &extraBits, &words));
  // The counts come from another object, so they are checked before a span is formed from them.
  // Null words are accepted only for an empty export.
  if (fullWords < 0 || fullWords > wordCount || extraBits < 0 || (wordCount > 0 && !words)) throw Failure(E_POINTER);
  // 70 bits arrive as 2 full words and 6 extra bits: 2 * 32 + 6. The product is 64-bit because a
  // range of all 32-bit numbers has 2^32 bits.
  return {int64_t{fullWords} * bitsPerWord + extraBits, {words, static_cast<size_t>(wordCount)}};
}

}  // namespace

// The low bound stays as Init set it, while adding a higher number raises the high bound. Methods
// that change bits go through withRange, which first separates them from any copies. The 64-bit
// methods narrow the id and forward to the 32-bit ones.
class RecordNumberSet final : public Implements<RecordNumberSet, IFIDSet, IFIDSet64, IRecordNumberSet, IFIDSetOperator,
                                                Cloned, IRecordNumberSetImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RecordNumberSet, .name = u"RecordNumberSet"};
  static constexpr CloneResults cloneResults{.assignNull = E_INVALIDARG};
  // One below the smallest 32-bit number, so it precedes the first number even when the low bound
  // is INT32_MIN.
  static constexpr int64_t kBeforeFirst = int64_t{INT32_MIN} - 1;
  RecordNumberSet() = default;
  RecordNumberSet(int32_t low, BitSet bits) : bits_(std::make_shared<BitSet>(std::move(bits))), low_(low) {}

  // The copy is cheap because the bits are shared until either set changes. The enumeration
  // position is not copied.
  HRESULT copyTo(RecordNumberSet& target) {
    target.bits_ = bits_;
    target.count_ = count_;
    target.low_ = low_;
    return S_OK;
  }
  bool isEqual(const RecordNumberSet& other) const noexcept {
    if (low_ != other.low_) return false;
    // If either set lacks a range, the pointers are compared, which is true only if both are null.
    return bits_ && other.bits_ ? *bits_ == *other.bits_ : bits_ == other.bits_;
  }
  // Returns S_FALSE only if the ranges differ. Sets with the same range and different numbers give false and S_OK.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    const HRESULT result = Cloned::Body<RecordNumberSet>::IsEqual(other, equal);
    const auto* set = result == S_FALSE && other ? implementationOf<RecordNumberSet>(other) : nullptr;
    // The null tests come first because high() reads the bits. Results other than S_FALSE pass
    // through unchanged.
    return set && bits_ && set->bits_ && low_ == set->low_ && high() == set->high() ? S_OK : result;
  }

  // IFIDSet and IFIDSet64
  HRESULT Add(int64_t id) noexcept override {
    // The cast picks the 32-bit overload; without it this method would call itself.
    return fitsRecordNumber(id) ? Add(static_cast<int32_t>(id)) : refuse<ISelectionSet>(error::ValueTooWide);
  }
  HRESULT Delete(int64_t id) noexcept override {
    return fitsRecordNumber(id) ? Remove(static_cast<int32_t>(id)) : refuse<ISelectionSet>(error::ValueTooWide);
  }
  HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept override {
    RETURN_IF_FAILED(clearOut(found));
    // An id this wide cannot be in the set, so it counts as not found instead of as an error, even
    // before Init.
    if (!fitsRecordNumber(id)) return S_FALSE;
    RETURN_IF_FAILED(requireRange());
    return answer(found, contains(id));
  }
  // The position is a number and not an iterator, so the set may change between calls.
  HRESULT Next(int64_t* id) noexcept override { return nextAfter(position_, id); }
  HRESULT Reset() noexcept override {
    position_ = kBeforeFirst;
    return requireRange();
  }
  HRESULT Count(int64_t* count) noexcept override {
    // Without a range the count is 0. Init and ownBits discard the stored count.
    if (!count_) count_ = bits_ ? bits_->Count() : 0;
    return answer(count, *count_);
  }
  HRESULT RemoveAll() noexcept override {
    // The range stays; only the numbers go.
    return withRange([&] { bits_->ClearAll(); });
  }
  HRESULT get_IDs(IEnumIDs** ids) noexcept override { return enumerate(ids); }
  HRESULT get_IDs64(IEnumIDs64** ids) noexcept override { return enumerate(ids); }
  HRESULT AddList(VARIANT ids) noexcept override;

  // IRecordNumberSet
  HRESULT Init(int32_t low, int32_t high) noexcept override {
    return attempt<IRecordNumberSet>([&] {
      // The 64-bit sum cannot overflow. Low 5 and high 4 give size 0, an empty range that is
      // accepted; high 3 gives -1 and is refused.
      const int64_t size = int64_t{high} - low + 1;
      if (size < 0) throw Failure(E_INVALIDARG, u"The high bound is below the low bound.");
      // If this allocation throws, the old range and numbers are still intact. Copies that share
      // the old bits keep them.
      bits_ = std::make_shared<BitSet>(size);
      count_.reset();
      low_ = low;
      position_ = kBeforeFirst;
    });
  }
  HRESULT get_Low(int32_t* low) noexcept override { return answer(low, low_); }
  HRESULT get_High(int32_t* bound) noexcept override { return answer(bound, bits_ ? high() : 0); }
  HRESULT Add(int32_t number) noexcept override {
    // With the range 10 to 20, adding 25 raises the high bound to 25, while adding 9 returns
    // E_FAIL.
    return withRange([&] { return insert(number) ? S_OK : E_FAIL; });
  }
  HRESULT Remove(int32_t number) noexcept override {
    return withRange([&] { return erase(number) ? S_OK : S_FALSE; });
  }
  HRESULT AddRange(int32_t first, int32_t last) noexcept override {
    return withRange([&] {
      // A range that starts too low is refused whole, not clipped.
      if (first < low_) return S_FALSE;
      // The bits up to last must exist before they can be set.
      raiseHigh(last);
      bits_->SetRange(bitOf(first), bitOf(last));
      return S_OK;
    });
  }
  HRESULT SetAll() noexcept override {
    return withRange([&] { bits_->SetAll(); });
  }
  HRESULT Intersect(IRecordNumberSet* other, IRecordNumberSet** result) noexcept override {
    return combine(vornSetIntersection, other, result);
  }
  HRESULT Union(IRecordNumberSet* other, IRecordNumberSet** result) noexcept override {
    return combine(vornSetUnion, other, result);
  }
  HRESULT SymmetricDifference(IRecordNumberSet* other, IRecordNumberSet** result) noexcept override {
    return combine(vornSetSymmetricDifference, other, result);
  }
  HRESULT Difference(IRecordNumberSet* other, IRecordNumberSet** result) noexcept override {
    return combine(vornSetDifference, other, result);
  }
  HRESULT Complement(IRecordNumberSet** result) noexcept override {
    return produce(result, [&] {
      check(requireRange());
      // Works on a copy, so this set keeps its numbers. The result covers the same range: {2, 4}
      // in 1 to 5 becomes {1, 3, 5}.
      BitSet bits = *bits_;
      bits.Not();
      return make<RecordNumberSet, IRecordNumberSet>(low_, std::move(bits));
    });
  }

  // IFIDSetOperator
  HRESULT Union(IFIDSet* other, IFIDSet** result) noexcept override { return combine(vornSetUnion, other, result); }
  HRESULT Intersect(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetIntersection, other, result);
  }
  HRESULT Difference(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetDifference, other, result);
  }
  HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetSymmetricDifference, other, result);
  }

  // IRecordNumberSetImpl
  HRESULT ExtendTo(int32_t bound) noexcept override {
    // S_FALSE means that the range already reached the bound. The range never shrinks.
    return withRange([&] { return raiseHigh(bound) ? S_OK : S_FALSE; });
  }
  HRESULT ExportBits(int32_t* wordCount, int32_t* bitsPerWord, int32_t* fullWords, int32_t* extraBits,
                     const uint32_t** words) noexcept override {
    RETURN_IF_FAILED(clearOut(wordCount, bitsPerWord, fullWords, extraBits, words));
    RETURN_IF_FAILED(requireRange());
    *wordCount = static_cast<int32_t>(bits_->Export().size());
    *bitsPerWord = kBitsPerExportedWord;
    *fullWords = static_cast<int32_t>(bits_->size() / kBitsPerExportedWord);
    *extraBits = static_cast<int32_t>(bits_->size() % kBitsPerExportedWord);
    *words = bits_->Export().data();
    return S_OK;
  }

  // Advances `position` to the next record number. Sets the id to -1 and returns S_FALSE at the end.
  HRESULT nextAfter(int64_t& position, int64_t* id) const noexcept {
    // Writing -1 first covers both the missing range and the end.
    RETURN_IF_FAILED(answer(id, -1));
    RETURN_IF_FAILED(requireRange());
    // The search begins after the given bit. With low bound 10 and numbers 12 and 15, kBeforeFirst
    // is clamped to -1 and finds bit 2, then 12 leads to bit 5.
    const int64_t bit = bits_->Next(std::max<int64_t>(bitOf(position), -1));
    if (bit < 0) {
      // Past the high bound, later calls keep returning S_FALSE as long as the range is not
      // extended.
      position = high() + 1;
      return S_FALSE;
    }
    *id = position = low_ + bit;
    return S_OK;
  }

 private:
  HRESULT requireRange() const noexcept {
    return bits_ ? S_OK : refuse<IRecordNumberSet>(E_UNEXPECTED, u"The record number set has no range. Call Init.");
  }
  // For an action that may change the bits.
  template <class Action>
  HRESULT withRange(Action&& action) noexcept {
    RETURN_IF_FAILED(requireRange());
    return guard([&] {
      // This must precede the action, or the change would show in every copy. It may allocate, so
      // it runs inside guard.
      ownBits();
      return action();
    });
  }
  void ownBits() {
    if (bits_.use_count() > 1) bits_ = std::make_shared<BitSet>(*bits_);
    // The count is dropped even if the action then changes nothing.
    count_.reset();
  }

  // The methods below need a range.
  int64_t high() const noexcept { return low_ + bits_->size() - 1; }
  // The result may be negative or past the end, so callers check or extend the range first.
  int64_t bitOf(int64_t number) const noexcept { return number - low_; }
  bool contains(int64_t number) const noexcept {
    return number >= low_ && number <= high() && bits_->Test(bitOf(number));
  }
  bool raiseHigh(int64_t bound) {
    if (bound <= high()) return false;
    // Extend takes the number of bits to add: from 20 to 25 it is 5. Callers must have called
    // ownBits, because this changes the bits in place.
    bits_->Extend(bound - high());
    return true;
  }
  // Returns false if the set cannot hold the id.
  bool insert(int64_t id) {
    // combineIds passes 64-bit ids here, so the width is tested again.
    if (!fitsRecordNumber(id) || id < low_) return false;
    raiseHigh(id);
    bits_->Set(bitOf(id));
    return true;
  }
  bool erase(int64_t id) noexcept {
    if (!contains(id)) return false;
    bits_->Clear(bitOf(id));
    return true;
  }
  // Not const, because it may extend this set's own range.
  Ref<RecordNumberSet> combineBits(vornSetOperation operation, IRecordNumberSet& other);
  Ref<RecordNumberSet> combineIds(vornSetOperation operation, IFIDSet& other) const;

  template <class I>
  HRESULT enumerate(I** ids) noexcept;
  HRESULT combine(vornSetOperation operation, IRecordNumberSet* other, IRecordNumberSet** result) noexcept;
  HRESULT combine(vornSetOperation operation, IFIDSet* other, IFIDSet** result) noexcept;

  std::shared_ptr<BitSet> bits_;  // bit i stands for low_ + i; null until Init; copies share it until one changes
  std::optional<int64_t> count_;  // null if the bits have changed since they were counted
  int32_t low_ = 0;
  int64_t position_ = kBeforeFirst;  // the number that Next returned last
};

template <class I>
HRESULT RecordNumberSet::enumerate(I** ids) noexcept {
  return produce(ids, [&] {
    check(requireRange());
    // The owner reference keeps the set alive as long as the enumerator. Each enumerator has its
    // own position, so it does not disturb Next, and it sees later changes to the set.
    const auto step = [this, owner = Ref<IFIDSet>(this)](int64_t& last, int64_t* id) { return nextAfter(last, id); };
    return makeIdEnumerator<I>([] { return kBeforeFirst; }, step);
  });
}

HRESULT RecordNumberSet::AddList(VARIANT ids) noexcept {
  if ((ids.vt != (VT_ARRAY | VT_I4) && ids.vt != (VT_ARRAY | VT_I8)) || !ids.parray) return E_INVALIDARG;
  if (ids.parray->count > 0 && !ids.parray->data) return E_INVALIDARG;
  // Negative ids are skipped, and the first failure ends the list with the earlier ids kept. With
  // low bound 10, the list 12, -1, 5, 14 adds 12 and stops at 5.
  for (const int32_t id : elementsOf<int32_t>(ids))
    if (id >= 0) RETURN_IF_FAILED(Add(id));
  for (const int64_t id : elementsOf<int64_t>(ids))
    if (id >= 0) RETURN_IF_FAILED(Add(id));
  return S_OK;
}

HRESULT RecordNumberSet::combine(vornSetOperation operation, IRecordNumberSet* other,
                                 IRecordNumberSet** result) noexcept {
  return produce(result, [&] {
    if (!other) throw Failure(E_POINTER);
    check(requireRange());
    // Bits of two sets line up only if bit 0 stands for the same number in both.
    if (ask(*other, &IRecordNumberSet::get_Low) != low_) throw Failure(E_FAIL);
    return combineBits(operation, *other);
  });
}

HRESULT RecordNumberSet::combine(vornSetOperation operation, IFIDSet* other, IFIDSet** result) noexcept {
  return produce(result, [&] {
    if (!other) throw Failure(E_POINTER);
    check(requireRange());
    const auto numbers = query<IRecordNumberSet>(other);
    const bool isAligned = numbers && ask(*numbers, &IRecordNumberSet::get_Low) == low_;
    // Sets that line up are combined word by word through their bits; any other source of ids is
    // read one id at a time.
    return isAligned ? combineBits(operation, *numbers) : combineIds(operation, *other);
  });
}

// The other set must have the same low bound.
Ref<RecordNumberSet> RecordNumberSet::combineBits(vornSetOperation operation, IRecordNumberSet& other) {
  const auto otherBits = query<IRecordNumberSetImpl>(&other);
  if (!otherBits) throw Failure(E_NOINTERFACE);
  // The operands need equal lengths, so each is extended to the longer range and keeps it. For 1
  // to 10 and 1 to 20, this set grows to 20 below.
  check(otherBits->ExtendTo(static_cast<int32_t>(high())));
  BitSet bits = exportedBitsOf(*otherBits);
  // Copies that share the bits must not be extended along with this set.
  ownBits();
  raiseHigh(low_ + bits.size() - 1);
  if (operation == vornSetUnion) bits.Or(*bits_);
  if (operation == vornSetIntersection || operation == vornSetDifference) bits.And(*bits_);
  // For a difference, bits already holds the shared numbers, and XOR with this set leaves the
  // rest: 1100 and 1010 give 1000, then 0100. The And must therefore come first.
  if (operation == vornSetSymmetricDifference || operation == vornSetDifference) bits.XOr(*bits_);
  return make<RecordNumberSet, RecordNumberSet>(low_, std::move(bits));
}

// The result has this set's low bound, so it omits the other set's ids that are below it or beyond 32 bits.
Ref<RecordNumberSet> RecordNumberSet::combineIds(vornSetOperation operation, IFIDSet& other) const {
  // An intersection starts empty and gains the shared ids; the other operations start from this
  // set's numbers.
  auto result =
      make<RecordNumberSet, RecordNumberSet>(low_, operation == vornSetIntersection ? BitSet(bits_->size()) : *bits_);
  const bool keepsShared = operation == vornSetUnion || operation == vornSetIntersection;
  const bool takesOthers = operation == vornSetUnion || operation == vornSetSymmetricDifference;
  const auto ids = ask(other, &IFIDSet::get_IDs);
  for (int64_t id = 0; fetched(ids->Next(&id));) {
    // Tests this set and not the result, so an id that is listed twice is treated the same both
    // times. For {1, 2} and {2, 3}, a difference erases 2 and ignores 3, while a symmetric
    // difference erases 2 and inserts 3.
    if (contains(id) ? keepsShared : takesOthers)
      result->insert(id);
    else
      result->erase(id);
  }
  return result;
}

}  // namespace vorn
