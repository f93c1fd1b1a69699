// Remembers one relationship of a feature while the feature is split, so that its parts can be related again.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IObject;
struct IRelationshipClass;
struct IRowBuffer;

// A plain record. It holds a reference to each object, and all of them are null at first.
struct IFeatureRelationshipInfo : IUnknown {
  static constexpr Guid iid{"844DA08A-011D-11D4-A056-00C04F6BDD84"};
  virtual HRESULT get_FirstReference(IRelationshipClass** relationshipClass) noexcept = 0;
  virtual HRESULT putref_FirstReference(IRelationshipClass* relationshipClass) noexcept = 0;
  virtual HRESULT get_SecondReference(IObject** related) noexcept = 0;
  virtual HRESULT putref_SecondReference(IObject* related) noexcept = 0;
  // Whether the feature's class is the origin of the relationship class. False at first.
  virtual HRESULT get_Flag(VARIANT_BOOL* isOrigin) noexcept = 0;
  virtual HRESULT put_Flag(VARIANT_BOOL isOrigin) noexcept = 0;
  // The relationship's split policy, 1 at first.
  virtual HRESULT get_Code(int32_t* splitPolicy) noexcept = 0;
  virtual HRESULT put_Code(int32_t splitPolicy) noexcept = 0;
  // A copy of the values of an attributed relationship.
  virtual HRESULT get_ThirdReference(IRowBuffer** attributes) noexcept = 0;
  virtual HRESULT putref_ThirdReference(IRowBuffer* attributes) noexcept = 0;
};

}  // namespace vorn
