// Rules that restrict the relationships of a relationship class.
#pragma once

#include <vorn/validation.h>

namespace vorn {

// Says which subtypes may be related, and how many related objects each end may have. Its type is 5. Every value is -1
// until it is set, and the setters check nothing.
//
// Once a rule names a row's subtype, IValidation requires that every related object is allowed by some rule, and that
// their number is within each rule's bounds for the other end. If both bounds are -1, there must be at least one, and
// no more than the class's cardinality allows. A destination of a composite class needs exactly one origin, whatever
// the bounds.
struct IRelationshipRule : IRule {
  static constexpr Guid iid{"EB3B2F82-7E5C-11D2-AAB5-00C04FA37B82"};
  virtual HRESULT get_DestinationClassID(int32_t* id) noexcept = 0;
  virtual HRESULT put_DestinationClassID(int32_t id) noexcept = 0;
  virtual HRESULT get_DestinationSubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_DestinationSubtypeCode(int32_t code) noexcept = 0;
  virtual HRESULT get_DestinationMinimumCardinality(int32_t* count) noexcept = 0;
  virtual HRESULT put_DestinationMinimumCardinality(int32_t count) noexcept = 0;
  virtual HRESULT get_DestinationMaximumCardinality(int32_t* count) noexcept = 0;
  virtual HRESULT put_DestinationMaximumCardinality(int32_t count) noexcept = 0;
  virtual HRESULT get_OriginClassID(int32_t* id) noexcept = 0;
  virtual HRESULT put_OriginClassID(int32_t id) noexcept = 0;
  virtual HRESULT get_OriginSubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_OriginSubtypeCode(int32_t code) noexcept = 0;
  virtual HRESULT get_OriginMinimumCardinality(int32_t* count) noexcept = 0;
  virtual HRESULT put_OriginMinimumCardinality(int32_t count) noexcept = 0;
  virtual HRESULT get_OriginMaximumCardinality(int32_t* count) noexcept = 0;
  virtual HRESULT put_OriginMaximumCardinality(int32_t count) noexcept = 0;
};

}  // namespace vorn
