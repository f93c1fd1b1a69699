// Copying and comparing: IClone for a class that says how it is copied, and copies of what others made.
#pragma once

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// What IClone answers about no object and about one of another class.
struct CloneResults {
  HRESULT assignNull = E_POINTER, assignForeign = E_FAIL;
  HRESULT compareNull = S_FALSE, compareForeign = S_FALSE;
};

// IClone by the class's `HRESULT copyTo(Self&)` and `bool isEqual(Self&)`, and its `cloneResults` when
// they aren't the usual ones.
struct Cloned {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      if (!clone) return E_POINTER;
      *clone = nullptr;
      return guard([&]() -> HRESULT {
        const auto copy = make<Self, IClone>();
        RETURN_IF_FAILED(self().copyTo(*implementationOf<Self>(copy.get())));
        return answer(clone, copy);
      });
    }
    HRESULT Assign(IClone* source) noexcept override {
      if (!source) return results().assignNull;
      Self* other = implementationOf<Self>(source);
      return other ? guard([&] { return other->copyTo(self()); }) : results().assignForeign;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
      if (!equal) return E_POINTER;
      *equal = VARIANT_FALSE;
      if (!other) return results().compareNull;
      Self* same = implementationOf<Self>(other);
      if (!same) return results().compareForeign;
      RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      if (!identical) return E_POINTER;
      *identical = flag(other == this);
      if (!other) return results().compareNull;
      return *identical ? S_OK : S_FALSE;
    }

   private:
    static constexpr CloneResults results() {
      if constexpr (requires { Self::cloneResults; })
        return Self::cloneResults;
      else
        return {};
    }
    Self& self() { return static_cast<Self&>(*this); }
  };
};

// IClone for classes that take any object with interface I as one of theirs, by their
// `HRESULT assign(I&)` and `bool isEqual(I&)`.
template <class I>
struct ClonedAs {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      if (!clone) return E_POINTER;
      *clone = nullptr;
      return guard([&]() -> HRESULT {
        const auto copy = make<Self, IClone>();
        RETURN_IF_FAILED(copy->Assign(this));
        return answer(clone, copy);
      });
    }
    HRESULT Assign(IClone* source) noexcept override {
      const auto other = query<I>(source);
      return other ? guard([&] { return self().assign(*other); }) : E_POINTER;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
      if (!equal) return E_POINTER;
      *equal = VARIANT_FALSE;
      const auto same = query<I>(other);
      if (same) RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      if (!identical) return E_POINTER;
      *identical = flag(other == this);
      return *identical ? S_OK : S_FALSE;
    }

   private:
    Self& self() { return static_cast<Self&>(*this); }
  };
};

// Whether two held objects are equal by their own judgement, streams of bytes by their content; both
// absent is equal.
[[nodiscard]] HRESULT compareObjects(IUnknown* a, IUnknown* b, bool& equal) noexcept;
[[nodiscard]] bool equalObjects(IUnknown* a, IUnknown* b) noexcept;  // not when they can't tell
// Whether two values have the same type and the same content; objects judge for themselves.
[[nodiscard]] bool equalValues(const VARIANT& a, const VARIANT& b) noexcept;
// A copy that the object makes itself, or another stream with the same bytes; null for null and for
// what is neither. Raises Failure when the copy fails.
[[nodiscard]] Ref<IUnknown> cloneObject(IUnknown* object);
template <class I>
[[nodiscard]] Ref<I> cloneOf(const Ref<I>& object) {
  return query<I>(cloneObject(object.get()));
}
// For those who can't go on without: E_NOINTERFACE where there is no copy.
template <class I>
[[nodiscard]] HRESULT copyObject(I* object, Ref<I>& copy) noexcept {
  copy = nullptr;
  RETURN_IF_FAILED(guard([&] { copy = query<I>(cloneObject(object)); }));
  return copy ? S_OK : E_NOINTERFACE;
}

}  // namespace vorn
