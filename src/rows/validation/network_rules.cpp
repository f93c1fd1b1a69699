/*
 * Finds the geometric network of a class and picks out the connectivity rules that name the class,
 * asking each rule through its own interface which classes stand at its ends.
 */
#include "rows/validation/network_rules.h"

namespace vorn::validation {
namespace {

// Selects the rules that name an edge class among their edges, or any other class among their junctions.
struct ConnectivityFilter {
  int32_t classId;
  std::optional<int32_t> subtype;
  bool isEdgeClass;

  // Takes the getter as a parameter, so that one comparison serves both ends of an edge rule and
  // both of a junction rule. With classId 7 and subtype 2, an end of (7, 3) is rejected; without a
  // subtype it is accepted.
  template <class I>
  bool isNamed(I& rule, HRESULT (I::*getEnd)(int32_t*, int32_t*) noexcept) const {
    ClassSubtype end;
    check((rule.*getEnd)(&end.classId, &end.code));
    return end.classId == classId && (!subtype || end.code == *subtype);
  }

  bool isAmongJunctions(IEdgeConnectivityRule& rule) const {
    if (subtype) {
      VARIANT_BOOL contains = VARIANT_FALSE;
      check(rule.ContainsJunction(classId, *subtype, &contains));
      return contains;
    }
    // ContainsJunction needs a subtype, so without one the junctions are searched by class id
    // until the first match.
    for (int32_t i = 0, count = ask(rule, &IEdgeConnectivityRule::get_JunctionCount); i < count; ++i) {
      int32_t junctionClass = -1;
      check(rule.get_JunctionClassID(i, &junctionClass));
      if (junctionClass == classId) return true;
    }
    return false;
  }

  bool accepts(const Ref<IRule>& rule) const {
    if (const auto edges = query<IEdgeConnectivityRule>(rule)) {
      if (!isEdgeClass) return isAmongJunctions(*edges);
      return isNamed(*edges, &IEdgeConnectivityRule::GetFromEdge) || isNamed(*edges, &IEdgeConnectivityRule::GetToEdge);
    }
    // A rule with neither interface gives null here and is rejected.
    const auto junction = query<IJunctionConnectivityRule>(rule);
    return junction && isNamed(*junction, isEdgeClass ? &IJunctionConnectivityRule::GetEdge
                                                      : &IJunctionConnectivityRule::GetJunction);
  }
};

}  // namespace

Ref<INetworkRules> networkOf(const ValidatedClass& owner) {
  const auto member = query<INetworkFeatureClass>(owner.table);
  return member ? ask(*member, &INetworkFeatureClass::get_Network) : nullptr;
}

void appendConnectivityRules(const ValidatedClass& owner, std::optional<int32_t> subtype, RuleList& rules) {
  const auto network = networkOf(owner);
  if (!network) return;
  const int32_t type = ask(*owner.tableAs<IFeatureClass>(), &IFeatureClass::get_FeatureType);
  const ConnectivityFilter filter{owner.id, subtype, type == kSimpleEdgeFeatureType || type == kComplexEdgeFeatureType};
  Ref<IEnumRule> candidates;
  // Both lists still pass through the filter, because it also checks that the class stands at the
  // end that suits its feature type: an edge class among edges, any other among junctions.
  check(subtype ? network->get_RulesByClassAndSubtype(owner.id, *subtype, candidates.out())
                : network->get_Rules(candidates.out()));
  for (const auto& rule : listRules(candidates))
    if (filter.accepts(rule)) rules.push_back(rule);
}

}  // namespace vorn::validation
