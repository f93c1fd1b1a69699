// Interface list entries that implement IClone, and helpers that copy and compare arbitrary objects.
#pragma once

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Assigns several values, or none of them: all copies are made before the first target changes.
//
//   assignAll(Assignment{target.name_, name_}, Assignment{target.fields_, cloneOf(fields_)});
template <class T>
struct Assignment {
  T& target;
  T value;
};
template <class T, class Value>
Assignment(T&, Value&&) -> Assignment<T>;
template <class... T>
void assignAll(Assignment<T>... assignments) noexcept {
  ((assignments.target = std::move(assignments.value)), ...);
}

// The results of IClone's methods for a null argument and for an object of another class.
struct CloneResults {
  HRESULT assignNull = E_POINTER, assignForeign = E_FAIL;
  HRESULT compareNull = S_FALSE, compareForeign = S_FALSE;
};

// Implements IClone with the class's `HRESULT copyTo(Self&)` and `bool isEqual(Self&)`. The class may define
// `static constexpr CloneResults cloneResults` to change the default results. Assign passes an object that is in use to
// copyTo, so copyTo must change all of it or, if memory runs out, nothing: see assignAll.
struct Cloned {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      RETURN_IF_FAILED(clearOut(clone));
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
      RETURN_IF_FAILED(clearOut(equal));
      if (!other) return results().compareNull;
      Self* same = implementationOf<Self>(other);
      if (!same) return results().compareForeign;
      RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      RETURN_IF_FAILED(answer(identical, other == this));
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

// Implements IClone for a class that can be assigned from, and compared with, any object that implements I. The
// class supplies `HRESULT assign(I&)` and `bool isEqual(I&)`. As with copyTo, a failed `assign` must change nothing.
template <class I>
struct ClonedAs {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      RETURN_IF_FAILED(clearOut(clone));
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
      RETURN_IF_FAILED(clearOut(equal));
      const auto same = query<I>(other);
      if (same) RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      RETURN_IF_FAILED(answer(identical, other == this));
      return *identical ? S_OK : S_FALSE;
    }

   private:
    Self& self() { return static_cast<Self&>(*this); }
  };
};

// Compares two objects with IClone::IsEqual, and byte streams by content. Two nulls are equal.
[[nodiscard]] HRESULT compareObjects(IUnknown* a, IUnknown* b, bool& equal) noexcept;
[[nodiscard]] bool equalObjects(IUnknown* a, IUnknown* b) noexcept;  // false if the comparison fails
// Returns whether two values have the same type and content. Objects are compared with equalObjects.
[[nodiscard]] bool equalValues(const VARIANT& a, const VARIANT& b) noexcept;
// Copies an object that implements IClone, or a byte stream. Returns null for null and for any other object.
// Throws if copying fails.
[[nodiscard]] Ref<IUnknown> cloneObject(IUnknown* object);
template <class I>
[[nodiscard]] Ref<I> cloneOf(const Ref<I>& object) {
  return query<I>(cloneObject(object.get()));
}
// Copies a value and the object in it. Clients change shapes and timestamps in place, and reading a blob moves its
// position. So whatever keeps values must not share these objects with clients. Only an object that cannot be copied is
// shared.
[[nodiscard]] Variant ownCopy(const VARIANT& value);
// Like cloneOf, but returns a result: E_NOINTERFACE if the object is null or cannot be copied.
template <class I>
[[nodiscard]] HRESULT copyObject(I* object, Ref<I>& copy) noexcept {
  copy = nullptr;
  RETURN_IF_FAILED(guard([&] { copy = query<I>(cloneObject(object)); }));
  return copy ? S_OK : E_NOINTERFACE;
}

}  // namespace vorn
