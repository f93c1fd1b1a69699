// IClone for classes that can be written to a stream: an object is copied, compared and assigned in
// its written form.
//
//   class Thing final : public Implements<Thing, IThing, IPersistStream, QXClone> {
//     ...                          // writes its stream form and no line of IClone
#pragma once

#include "platform/component.h"

namespace vorn {

HRESULT cloneThroughStream(IClone* object, IClone** clone) noexcept;
// Only from an object of the same class.
HRESULT assignThroughStream(IClone* object, IClone* source) noexcept;
// Objects that can't be written are equal to none.
HRESULT compareThroughStream(IClone* object, IClone* other, VARIANT_BOOL* equal) noexcept;
HRESULT compareIdentity(IClone* object, IClone* other, VARIANT_BOOL* identical) noexcept;

// An entry of an interface list.
struct QXClone {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override { return cloneThroughStream(this, clone); }
    HRESULT Assign(IClone* source) noexcept override { return assignThroughStream(this, source); }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
      return compareThroughStream(this, other, equal);
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      return compareIdentity(this, other, identical);
    }
  };
};

}  // namespace vorn
