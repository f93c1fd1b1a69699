// Implements IClone through IPersistStream: objects are copied, assigned and compared in serialized form.
//
//   class Thing final : public Implements<Thing, IThing, IPersistStream, QXClone> {
//     ...                          // implements IPersistStream; needs no code for IClone
#pragma once

#include "platform/component.h"

namespace vorn {

HRESULT cloneThroughStream(IClone* object, IClone** clone) noexcept;
// Returns E_FAIL if `source` is of another class.
HRESULT assignThroughStream(IClone* object, IClone* source) noexcept;
// An object that cannot be saved compares unequal to everything.
HRESULT compareThroughStream(IClone* object, IClone* other, VARIANT_BOOL* equal) noexcept;
HRESULT compareIdentity(IClone* object, IClone* other, VARIANT_BOOL* identical) noexcept;

// The interface list entry.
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
