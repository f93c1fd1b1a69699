// The connectivity rules of a class, with a stand-in for its geometric network.
#include <vorn/connectivity_rules.h>

#include "framework/collections/enumerators.h"
#include "selections/wrapped_table.h"
#include "validation/pipes.h"

namespace vorn::stored {
namespace {

// A list entry for a rule that has only a type and a help string.
template <class I, vornRuleType Type>
struct NamedRule {
  using Interface = I;
  // NamedRule fixes the interface and the type code, while Body takes the final class as Self. The
  // split lets an Implements list name the entry while that class is still incomplete.
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT get_Category(int32_t*) noexcept override { return E_NOTIMPL; }
    HRESULT put_Category(int32_t) noexcept override { return E_NOTIMPL; }
    HRESULT get_HelpString(BSTR* text) noexcept override { return answer(text, helpString); }
    HRESULT put_HelpString(BSTR) noexcept override { return E_NOTIMPL; }
    HRESULT get_ID(int32_t*) noexcept override { return E_NOTIMPL; }
    HRESULT put_ID(int32_t) noexcept override { return E_NOTIMPL; }
    HRESULT get_Type(int32_t* type) noexcept override { return answer(type, Type); }
    // The rules set this in their constructor bodies. It is what linesOf in pipes.h prints for
    // them, so it acts as the name of a rule in the expected lists.
    std::u16string helpString;
  };
};

struct Member {
  int32_t classId, subtype;
  // Writes through id without a null check, so callers must pass two valid pointers.
  HRESULT get(int32_t* id, int32_t* code) const noexcept {
    *id = classId;
    return answer(code, subtype);
  }
};

struct EdgeRule final
    : Implements<EdgeRule, Also<IRule, IEdgeConnectivityRule>, Also<IConnectivityRule, IEdgeConnectivityRule>,
                 NamedRule<IEdgeConnectivityRule, vornRTEdgeConnectivity>> {
  static constexpr ClassInfo about{.name = u"EdgeRule"};
  EdgeRule(const char16_t* name, Member from, Member to, Member junction) : from(from), to(to), junction(junction) {
    helpString = name;
  }
  HRESULT GetFromEdge(int32_t* id, int32_t* code) noexcept override { return from.get(id, code); }
  HRESULT GetToEdge(int32_t* id, int32_t* code) noexcept override { return to.get(id, code); }
  // The count is fixed at 1, which is why get_JunctionClassID can ignore its index and answer with
  // the single junction.
  HRESULT get_JunctionCount(int32_t* count) noexcept override { return answer(count, 1); }
  HRESULT get_JunctionClassID(int32_t, int32_t* id) noexcept override { return answer(id, junction.classId); }
  // Class and subtype must both match. With the junction {99, 2}, the pair (99, 2) is contained
  // and (99, 1) is not.
  HRESULT ContainsJunction(int32_t id, int32_t code, VARIANT_BOOL* contains) noexcept override {
    return answer(contains, id == junction.classId && code == junction.subtype);
  }
  const Member from, to, junction;
};

struct JunctionRule final : Implements<JunctionRule, Also<IRule, IJunctionConnectivityRule>,
                                       Also<IConnectivityRule, IJunctionConnectivityRule>,
                                       NamedRule<IJunctionConnectivityRule, vornRTJunctionConnectivity>> {
  static constexpr ClassInfo about{.name = u"JunctionRule"};
  JunctionRule(const char16_t* name, Member edge, Member junction) : edge(edge), junction(junction) {
    helpString = name;
  }
  HRESULT GetEdge(int32_t* id, int32_t* code) noexcept override { return edge.get(id, code); }
  HRESULT GetJunction(int32_t* id, int32_t* code) noexcept override { return junction.get(id, code); }
  const Member edge, junction;
};

// A class that is its own network, in which every feature is invalid.
struct NetworkClass final : Implements<NetworkClass, INetworkFeatureClass, INetworkRules, INetworkRuleEdit,
                                       INetworkRuleSupport, Extends<WrappedTable>> {
  static constexpr ClassInfo about{.name = u"NetworkClass"};
  using Implements::Implements;
  // The object answers as its own network, so rules that the validator adds end up in this object,
  // where the test can count them.
  HRESULT get_Network(INetworkRules** network) noexcept override { return answer(network, this); }
  HRESULT get_Rules(IEnumRule** out) noexcept override {
    return answer(out, make<SimpleEnumerator2<IEnumRule>, IEnumRule>(rules));
  }
  // Ignores the class and the subtype and hands out the full list. The shorter list that the test
  // expects for subtype 2 therefore has to come from filtering in the validator.
  HRESULT get_RulesByClassAndSubtype(int32_t, int32_t, IEnumRule** out) noexcept override { return get_Rules(out); }
  HRESULT AddRule(IConnectivityRule* rule) noexcept override {
    // emplace_back can throw when memory runs out, and an exception that left this noexcept method
    // would end the program.
    return guard([&] { rules.emplace_back(rule); });
  }
  HRESULT DeleteRule(IConnectivityRule* rule) noexcept override {
    // std::erase returns how many entries it removed, so a rule that was never added gives zero
    // and thus E_INVALIDARG.
    return std::erase(rules, Ref<IRule>(rule)) ? S_OK : E_INVALIDARG;
  }
  // S_FALSE is a success code that differs from S_OK, so the test can tell that the answer came
  // from here.
  HRESULT AlterRule(IConnectivityRule*) noexcept override { return S_FALSE; }
  // Records the subtype and removes nothing from rules.
  HRESULT DeleteSubtypeRules(int32_t, int32_t code) noexcept override { return store(deletedSubtype, code); }
  HRESULT ValidateFeature(IFeature*, BSTR* message, VARIANT_BOOL* valid) noexcept override {
    *valid = VARIANT_FALSE;
    return answer(message, std::u16string_view(u"Not connected."));
  }
  std::vector<Ref<IRule>> rules;
  // Stays at -1 until DeleteSubtypeRules is called.
  int32_t deletedSubtype = -1;
};

using NetworkRulesTest = PipesTest;

// The same five rules are added to a class of each feature type. An edge class lists "from", "to"
// and "edge", but not "through" or "junction", although those name its id as well, because there
// the id stands in the junction's place.
TEST_F(NetworkRulesTest, AClassSeesTheRulesThatNameItInItsOwnRole) {
  constexpr int32_t kJunctionFeatureType = 7;
  const struct {
    const char16_t* name;
    int32_t featureType;
    // The second list keeps the rules that name the class with subtype 2. "from", "edge" and
    // "through" use {id, 1} and drop out, which leaves "to" for edges and "junction" for
    // junctions.
    Lines all, ofSubtype2;
  } cases[] = {{u"Edges", kComplexEdgeFeatureType, {"from", "to", "edge"}, {"to"}},
               {u"Junctions", kJunctionFeatureType, {"through", "junction"}, {"junction"}}};
  for (const auto& each : cases) {
    const auto fields =
        newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)});
    Ref<IFeatureClass> stored;
    check(query<IWorkspaceOpen>(workspace)->CreateFeatureClass(BString(each.name), fields.get(), nullptr, nullptr,
                                                               each.featureType, nullptr, nullptr, stored.out()));
    const auto network = make<NetworkClass, NetworkClass>(query<ITable>(stored), Wrapping{});
    // The validator is built on the wrapper's table and not on the stored one, because the wrapper
    // is what offers the network interfaces.
    const auto internal = newValidator(network->table());
    const auto validator = query<IValidation2>(internal);
    const int32_t id = ask(*stored, &IFeatureClass::get_FeatureClassID);
    // The foreign member shares subtype 2 with the member two on purpose. The rule "from" has {99,
    // 2} at its other end, so a filter that compared subtypes without class ids would wrongly list
    // it for subtype 2.
    const Member one{id, 1}, two{id, 2}, other{99, 2};
    const Ref<IRule> rules[] = {
        make<EdgeRule, IRule>(u"from", one, other, other), make<EdgeRule, IRule>(u"to", other, two, other),
        make<EdgeRule, IRule>(u"through", other, other, one), make<JunctionRule, IRule>(u"edge", one, other),
        make<JunctionRule, IRule>(u"junction", other, two)};
    for (const auto& rule : rules) check(validator->AddRule(rule.get()));
    EXPECT_EQ(rulesOf(validator), each.all);
    EXPECT_EQ(rulesOf(validator, 2), each.ofSubtype2);

    EXPECT_EQ(validator->AlterRule(rules[0].get()), S_FALSE);
    EXPECT_EQ(validator->DeleteRule(rules[0].get()), S_OK);
    // Five rules went in and one was deleted, so the deletion must have reached the network's own
    // list.
    EXPECT_EQ(network->rules.size(), 4u);
    EXPECT_EQ(internal->DeleteSubtypeRules(2), S_OK);
    EXPECT_EQ(network->deletedSubtype, 2);
    BString message;
    // Starts as true, so that the false expected below must have been written by the call.
    VARIANT_BOOL valid = VARIANT_TRUE;
    // S_OK says that the check ran. The verdict on the row is in valid.
    EXPECT_EQ(internal->ValidateRow(createRow(query<ITable>(stored)).get(), message.out(), &valid), S_OK);
    EXPECT_EQ(valid, VARIANT_FALSE);
    EXPECT_EQ(message.str(), u"Not connected.");
  }
}

// Pipes is a plain table, so there is no network to pass the rule on to. AlterRule reports this
// with a code of its own, unlike AddRule and DeleteRule.
TEST_F(NetworkRulesTest, AClassOutsideANetworkRefusesConnectivityRules) {
  const auto rule = make<JunctionRule, IRule>(u"", Member{}, Member{});
  EXPECT_EQ(validation()->AddRule(rule.get()), E_FAIL);
  // The text belongs to the latest failure, so it is read before DeleteRule is called.
  EXPECT_EQ(lastError(), "General function failure [The class belongs to no network with connectivity rules.]");
  EXPECT_EQ(validation()->DeleteRule(rule.get()), E_FAIL);
  EXPECT_EQ(validation()->AlterRule(rule.get()), error::NoConnectivityRules);
}

}  // namespace
}  // namespace vorn::stored
