// When the origin of a composite relationship moves or rotates, the destination features follow it.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

// Receives notice that related objects were changed, moved or rotated, with separate methods for
// one object and for a set. The private helper follow takes the edit as a parameter, so one
// routine can serve moves as well as rotations.
class RelatedObjects : public FeatureEntry<RelatedObjects, IRelatedObjectEvents, IRelatedObjectEventsExImpl> {
 public:
  HRESULT OnRelatedChanged(IRelationshipClass* relationshipClass, IObject* changed) noexcept override;
  HRESULT OnRelatedMoved(IRelationshipClass* relationshipClass, IObject* moved, IUnknown* vector) noexcept override;
  HRESULT OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet* moved,
                            IUnknown* vector) noexcept override;
  HRESULT OnRelatedRotated(IRelationshipClass* relationshipClass, IObject* rotated, IUnknown* origin,
                           double angle) noexcept override;
  HRESULT OnRelatedSetRotated(IRelationshipClass* relationshipClass, ISet* toChange, ISet* rotated, IUnknown* origin,
                              double angle) noexcept override;

 private:
  bool isCompositeDestination(IRelationshipClass* relationshipClass);
  // The template is declared here without a body, so a source file that calls it must also see its
  // definition.
  template <class Edit>
  HRESULT follow(IRelationshipClass* relationshipClass, ISet* rows, Edit&& edit) noexcept;
};

}  // namespace vorn
