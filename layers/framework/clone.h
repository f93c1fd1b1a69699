// IClone for classes that can be written to a stream: an object is copied, compared and assigned in
// its written form.
//
//   class Thing final : public QXClone<Implements<Thing, IThing, IPersistStream, IClone>> {
//     ...                                 // writes IPersistStream and no line of IClone
#pragma once

#include "interfaces/unknown.h"

namespace vorn {

HRESULT cloneThroughStream(IClone* object, IClone** clone) noexcept;
// Only from an object of the same class.
HRESULT assignThroughStream(IClone* object, IClone* source) noexcept;
// Objects that can't be written are equal to none.
HRESULT compareThroughStream(IClone* object, IClone* other, VARIANT_BOOL* equal) noexcept;
HRESULT compareIdentity(IClone* object, IClone* other, VARIANT_BOOL* identical) noexcept;

template <class Base>
class QXClone : public Base {
 public:
  using Base::Base;
  HRESULT Clone(IClone** clone) noexcept override { return cloneThroughStream(this, clone); }
  HRESULT Assign(IClone* source) noexcept override { return assignThroughStream(this, source); }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    return compareThroughStream(this, other, equal);
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    return compareIdentity(this, other, identical);
  }
};

}  // namespace vorn
