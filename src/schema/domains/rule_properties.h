// The part of IRule that every kind of rule has in common.
#pragma once

#include <string>

#include <vorn/validation.h>

#include "core/schema/owned_rule.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// A list entry for I, an interface that extends IRule. The class implements the methods that I adds.
template <class I, int32_t RuleType>
struct RuleProperties {
  using Interface = I;
  template <class Self>
  class Body : public Face<Self, I> {
   public:
    HRESULT get_Category(int32_t* category) noexcept override { return answer(category, category_); }
    HRESULT put_Category(int32_t category) noexcept override { return store(category_, category); }
    HRESULT get_HelpString(BSTR* text) noexcept override { return answer(text, helpString_); }
    HRESULT put_HelpString(BSTR text) noexcept override { return keep(helpString_, text); }
    HRESULT get_ID(int32_t* id) noexcept override { return answer(id, id_); }
    HRESULT put_ID(int32_t id) noexcept override { return store(id_, id); }
    HRESULT get_Type(int32_t* type) noexcept override { return answer(type, RuleType); }

   protected:
    std::u16string helpString_;
    int32_t category_ = -1, id_ = -1;
  };
};

// A list entry for the class that uses the rule.
struct OwnedRule {
  using Interface = IOwnedRule;
  template <class Self>
  class Body : public Face<Self, IOwnedRule> {
   public:
    const RuleOwner& owner() noexcept override { return owner_; }
    void setOwner(const RuleOwner& owner) noexcept override { owner_ = owner; }

   private:
    RuleOwner owner_;
  };
};

}  // namespace vorn
