// The connectivity rules of a class, which its geometric network keeps.
#pragma once

#include <optional>

#include <vorn/connectivity_rules.h>

#include "rows/validation/rule_set.h"
#include "rows/validation/validated_class.h"

namespace vorn::validation {

// Returns null for a class outside a network.
Ref<INetworkRules> networkOf(const ValidatedClass& owner);

// Appends the network's rules that name the class or, if `subtype` is given, that subtype of it.
void appendConnectivityRules(const ValidatedClass& owner, std::optional<int32_t> subtype, RuleList& rules);

}  // namespace vorn::validation
