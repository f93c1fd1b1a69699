// A rule that requires a field's values to belong to its domain. Validate checks a row and describes
// the value that violates the rule.
#pragma once

#include <string>

#include <vorn/class_ids.h>
#include <vorn/schema.h>
#include <vorn/validation.h>

#include "schema/domains/rule_properties.h"

namespace vorn {

// Stores the properties of the rule as they are given. The setters do not check that the field or
// the domain exists, and problems with the field surface only in Validate.
class AttributeRule final
    : public Implements<AttributeRule, Also<IRule, IAttributeRuleImpl>, Also<IAttributeRule, IAttributeRuleImpl>,
                        RuleProperties<IAttributeRuleImpl, vornRTAttribute>, OwnedRule> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttributeRule, .name = u"AttributeRule"};

  HRESULT get_DomainName(BSTR* name) noexcept override { return answer(name, domainName_); }
  HRESULT put_DomainName(BSTR name) noexcept override { return keep(domainName_, name); }
  HRESULT get_FieldName(BSTR* name) noexcept override { return answer(name, fieldName_); }
  HRESULT put_FieldName(BSTR name) noexcept override { return keep(fieldName_, name); }
  HRESULT get_SubtypeCode(int32_t* code) noexcept override { return answer(code, subtypeCode_); }
  HRESULT put_SubtypeCode(int32_t code) noexcept override { return store(subtypeCode_, code); }

  // Returns S_OK if the value is accepted and S_FALSE if it is rejected. The message may be null
  // and is written only on rejection.
  HRESULT Validate(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept override;
  HRESULT get_Flag(VARIANT_BOOL* flag) noexcept override { return answer(flag, flag_); }
  HRESULT put_Flag(VARIANT_BOOL flag) noexcept override { return store(flag_, flag); }

 private:
  // Both functions return an empty string when they have no wording for the value.
  std::u16string describeCode(const VARIANT& value, std::u16string_view domain) const;
  std::u16string describeRange(const VARIANT& value, IDomain* domain, std::u16string_view domainName) const;

  // Validate reads only fieldName_. It takes the domain from the row's class, not from
  // domainName_.
  std::u16string domainName_, fieldName_;
  // Stays -1 until a code is set. Validate uses the subtype of the row instead.
  int32_t subtypeCode_ = -1;
  VARIANT_BOOL flag_ = VARIANT_FALSE;
};

}  // namespace vorn
