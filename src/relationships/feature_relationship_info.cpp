/*
 * A plain holder that carries a relationship class, a related object, a buffer of attributes, a
 * flag and a code between its callers. Setters store and getters return, without checking the
 * values or comparing them with each other, so the properties can be set in any order.
 */
#include <vorn/class_ids.h>
#include <vorn/feature_relationship_info.h>
#include <vorn/relationships.h>
#include <vorn/rows.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class FeatureRelationshipInfo final : public Implements<FeatureRelationshipInfo, IFeatureRelationshipInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureRelationshipInfo, .name = u"FeatureRelationshipInfo"};

  // The interface names its properties only by kind; the parameter names tell what each one
  // carries.
  HRESULT get_FirstReference(IRelationshipClass** relationshipClass) noexcept override {
    return answer(relationshipClass, relationshipClass_);
  }
  HRESULT putref_FirstReference(IRelationshipClass* relationshipClass) noexcept override {
    return store(relationshipClass_, relationshipClass);
  }
  HRESULT get_SecondReference(IObject** related) noexcept override { return answer(related, related_); }
  HRESULT putref_SecondReference(IObject* related) noexcept override { return store(related_, related); }
  HRESULT get_Flag(VARIANT_BOOL* isOrigin) noexcept override { return answer(isOrigin, isOrigin_); }
  HRESULT put_Flag(VARIANT_BOOL isOrigin) noexcept override { return store(isOrigin_, isOrigin); }
  HRESULT get_Code(int32_t* splitPolicy) noexcept override { return answer(splitPolicy, splitPolicy_); }
  HRESULT put_Code(int32_t splitPolicy) noexcept override { return store(splitPolicy_, splitPolicy); }
  HRESULT get_ThirdReference(IRowBuffer** attributes) noexcept override { return answer(attributes, attributes_); }
  HRESULT putref_ThirdReference(IRowBuffer* attributes) noexcept override { return store(attributes_, attributes); }

 private:
  // These three references are null until they are set.
  Ref<IRelationshipClass> relationshipClass_;
  Ref<IObject> related_;
  Ref<IRowBuffer> attributes_;
  VARIANT_BOOL isOrigin_ = VARIANT_FALSE;
  // A new object reports 1 here until put_Code is called, not 0.
  int32_t splitPolicy_ = 1;
};

}  // namespace vorn
