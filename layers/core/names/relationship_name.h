// What the names of stored and of in-memory relationship classes share.
#pragma once

#include <vorn/relationships.h>

#include "core/names/dataset_name.h"

namespace vorn {

// An entry of an interface list. The class supplies the two methods for the feature dataset name.
struct RelationshipNameProperties {
  using Interface = IRelationshipClassName;
  template <class Self>
  class Body : public Face<Self, IRelationshipClassName> {
   public:
    HRESULT get_Cardinality(int32_t* cardinality) noexcept override { return answer(cardinality, cardinality_); }
    HRESULT put_Cardinality(int32_t cardinality) noexcept override { return store(cardinality_, cardinality); }
    HRESULT get_Notification(int32_t* notification) noexcept override { return answer(notification, notification_); }
    HRESULT put_Notification(int32_t notification) noexcept override { return store(notification_, notification); }
    HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept override { return answer(composite, isComposite_); }
    HRESULT put_IsComposite(VARIANT_BOOL composite) noexcept override { return store(isComposite_, composite); }
    HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept override { return answer(attributed, isAttributed_); }
    HRESULT put_IsAttributed(VARIANT_BOOL attributed) noexcept override { return store(isAttributed_, attributed); }

   protected:
    int32_t cardinality_ = vornRelCardinalityOneToMany, notification_ = vornRelNotificationNone;
    VARIANT_BOOL isComposite_ = VARIANT_FALSE, isAttributed_ = VARIANT_FALSE;
  };
};

}  // namespace vorn
