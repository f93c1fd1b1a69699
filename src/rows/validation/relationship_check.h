// Checks rows against the rules of their class's relationship classes. All functions throw on a failure.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <vorn/relationships.h>

#include "rows/validation/rule_set.h"
#include "rows/validation/validated_class.h"

namespace vorn::validation {

// Appends the rules of the class's relationship classes or, if `subtype` is given, those that name that subtype.
void appendRelationshipRules(const ValidatedClass& owner, std::optional<int32_t> subtype, RuleList& rules);

// Reads the relationship classes and their rules once, for any number of rows.
class RelationshipCheck {
 public:
  explicit RelationshipCheck(const ValidatedClass& owner);
  ~RelationshipCheck();

  // Returns the reason why the row is invalid, or nothing if it is valid.
  std::optional<std::u16string> findViolation(IRow& row, int32_t subtype) const;
  // Appends the rules whose bounds the row violates.
  void appendBrokenRules(IRow& row, int32_t subtype, RuleList& broken) const;

 private:
  class Role;
  std::vector<Role> roles_;
};

}  // namespace vorn::validation
