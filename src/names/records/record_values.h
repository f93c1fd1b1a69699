// How the dataset records store, return and copy their values.
#pragma once

#include <string>
#include <vector>

#include <vorn/dataset_records.h>

#include "framework/cloning/cloning.h"

namespace vorn::records {

// IClone for a record with the interface I. The class supplies `void assign(I&)`, which throws on a failure.
template <class I, HRESULT kForeignSource = E_POINTER>
struct ClonedRecord {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      return produce(clone, [&] {
        auto copy = make<Self, IClone>();
        check(copy->Assign(this));
        return copy;
      });
    }
    HRESULT Assign(IClone* source) noexcept override {
      if (!source) return E_POINTER;
      const auto record = query<I>(source);
      return record ? guard([&] { static_cast<Self&>(*this).assign(*record); }) : kForeignSource;
    }
    HRESULT IsEqual(IClone*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      return other ? answer(identical, other == this) : E_POINTER;
    }
  };
};

// Returns the record behind an interface. Throws if it is a host's own implementation, which hides some values.
template <class Record>
Record& recordOf(IUnknown& record) {
  Record* const own = implementationOf<Record>(&record);
  if (!own) throw Failure(E_NOINTERFACE);
  return *own;
}

struct NumberedText {
  HRESULT get(int32_t* outNumber, BSTR* outText) const noexcept;
  HRESULT set(int32_t newNumber, BSTR newText) noexcept;

  int32_t number = -1;
  std::u16string text;
};

// Stores a clone. The member is null afterwards if the object is null or was not cloned.
template <class I>
HRESULT storeClone(Ref<I>& member, I* object) noexcept {
  const Ref<I> given = object;  // it may be the member's own object
  member = nullptr;
  return given ? guard([&] { member = cloneOf(given); }) : S_FALSE;
}
HRESULT storeUid(Ref<IUID>& member, IUID* uid) noexcept;
HRESULT storeAttached(Ref<IDataElement>& member, IDataElement* element) noexcept;

// Both return null for null, and throw on a failure.
Ref<IUID> copyOfUid(const Ref<IUID>& uid);
Ref<IDataElement> copyOfAttached(const Ref<IDataElement>& element);

template <class T>
bool hasIndex(const std::vector<T>& list, int32_t index) noexcept {
  return index >= 0 && index < std::ssize(list);
}
template <class T>
void prepend(const std::vector<T>& first, std::vector<T>& list) {
  list.insert(list.begin(), first.begin(), first.end());
}

}  // namespace vorn::records
