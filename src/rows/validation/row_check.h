// The checks of a row, in the order that IValidation documents. All functions throw on a failure.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include <vorn/connectivity_rules.h>

#include "rows/validation/relationship_check.h"

namespace vorn::validation {

struct Verdict {
  bool isValid = true;
  BString message{};  // may be null even for an invalid row
};

// Gathers what the checks need once, for any number of rows. It lives for one call of the validator.
class RowCheck {
 public:
  RowCheck(const ValidatedClass& owner, const RuleSet& rules);

  Verdict evaluate(IRow& row);

 private:
  // A rule with its field and domain looked up, so that a valid value costs one membership test.
  struct PreparedRule {
    Ref<IAttributeRuleImpl> rule;
    int32_t field = -1;
    Ref<IDomain> domain{};  // null if every row has to go through the rule
  };
  PreparedRule prepare(IAttributeRule& rule, int32_t subtype) const;
  const std::vector<PreparedRule>& preparedRules(int32_t subtype);
  Verdict evaluateAttributes(IRow& row, int32_t subtype);

  const ValidatedClass owner_;
  const Ref<IFields> fields_;  // of the class
  const RuleSet& rules_;
  const std::optional<std::vector<int32_t>> subtypeCodes_;
  const Ref<INetworkRuleSupport> network_;
  const Ref<IClassExtensionValidation> extension_;
  std::map<int32_t, std::vector<PreparedRule>> prepared_;
  std::optional<RelationshipCheck> relationships_;  // read when the first row gets that far
  Ref<IRow> last_;                                  // a recycling cursor returns the same object for every row
  Ref<IRowSubtypes> lastSubtypes_;                  // an interface of last_; null if its rows have no subtypes
};

// Checks the subtype code, the field's rule and the class extension. Returns the result of the last check made.
HRESULT evaluateField(const ValidatedClass& owner, const RuleSet& rules, IRow& row, BSTR field, Verdict& verdict);

// Returns the attribute rules of the subtype that the row breaks.
RuleList brokenAttributeRules(const RuleSet& rules, IRow& row, int32_t subtype);

}  // namespace vorn::validation
