// The id set of tables whose rows are addressed by record number.
#pragma once

#include <vorn/id_sets.h>

namespace vorn {

// A set of 32-bit record numbers in a range [low, high], stored as one bit each (CLSID_RecordNumberSet). The low
// bound is fixed; the high bound rises when a larger number is added. The object also implements IFIDSet, IFIDSet64
// and IFIDSetOperator, whose Add and Delete return error::ValueTooWide for an id beyond 32 bits.
//
// Call Init first. Until then the count and the bounds are 0, and the other methods return E_UNEXPECTED.
struct IRecordNumberSet : IUnknown {
  static constexpr Guid iid{"33572F5A-46C7-11D4-A124-00C04F6BDF0E"};
  // Sets the range and empties the set. `high` may be low - 1 for an empty range; anything less is E_INVALIDARG.
  virtual HRESULT Init(int32_t low, int32_t high) noexcept = 0;
  virtual HRESULT get_Low(int32_t* low) noexcept = 0;
  virtual HRESULT get_High(int32_t* high) noexcept = 0;
  virtual HRESULT Add(int32_t number) noexcept = 0;     // E_FAIL below the low bound
  virtual HRESULT Remove(int32_t number) noexcept = 0;  // S_FALSE if the number is absent
  // Adds first to last, inclusive. Returns S_FALSE and adds nothing if `first` is below the low bound.
  virtual HRESULT AddRange(int32_t first, int32_t last) noexcept = 0;
  virtual HRESULT SetAll() noexcept = 0;     // adds the whole range
  virtual HRESULT RemoveAll() noexcept = 0;  // keeps the range
  // These four return a new set, or E_FAIL if the low bounds differ. They raise the high bound of both operands to
  // the larger of the two.
  virtual HRESULT Intersect(IRecordNumberSet* other, IRecordNumberSet** result) noexcept = 0;
  virtual HRESULT Union(IRecordNumberSet* other, IRecordNumberSet** result) noexcept = 0;
  virtual HRESULT SymmetricDifference(IRecordNumberSet* other, IRecordNumberSet** result) noexcept = 0;
  virtual HRESULT Difference(IRecordNumberSet* other, IRecordNumberSet** result) noexcept = 0;
  // Returns a new set with the numbers of the range that this set lacks.
  virtual HRESULT Complement(IRecordNumberSet** result) noexcept = 0;
  virtual HRESULT get_IDs(IEnumIDs** ids) noexcept = 0;  // as IFIDSet::get_IDs
};

// Used between record number sets.
struct IRecordNumberSetImpl : IUnknown {
  static constexpr Guid iid{"03D546EA-5D95-11D4-9F53-00C04F79927C"};
  virtual HRESULT ExtendTo(int32_t high) noexcept = 0;  // S_FALSE if the high bound is that large already
  // Exposes the bits, lowest first, as `wordCount` words. The range has fullWords * bitsPerWord + extraBits numbers.
  // The words belong to the set and are valid until it changes.
  virtual HRESULT ExportBits(int32_t* wordCount, int32_t* bitsPerWord, int32_t* fullWords, int32_t* extraBits,
                             const uint32_t** words) noexcept = 0;
};

}  // namespace vorn
