// Validating rows against the rules of stored relationship classes.
#include <vorn/relationship_rule.h>

#include "validation/pipes.h"

namespace vorn::stored {
namespace {

// Adds a second table, Checks, whose Parent field points at a pipe. The tests relate the two and
// validate rows from either end.
struct RelationshipValidationTest : PipesTest {
  enum { kVisual = 1, kCamera = 2 };
  struct End {
    int32_t subtype;
    // The value -1 stands for a bound that is not set.
    int32_t min = -1, max = -1;
  };

  // Runs after the member checks has been initialized, which itself needs the workspace from the
  // base class.
  RelationshipValidationTest() { addSubtypes(checks, u"Visual", u"Camera"); }

  static Ref<IRelationshipClass> relate(const Ref<ITable>& origin, const Ref<ITable>& destination,
                                        RelationshipClassArguments arguments = {}) {
    // The arguments are a copy, so these assignments do not reach the caller. Parent in the
    // destination holds the OBJECTID of the origin, which also works when both ends are the same
    // table.
    arguments.name = u"Link";
    arguments.originPrimaryKey = u"OBJECTID";
    arguments.originForeignKey = u"Parent";
    return newRelation(origin, destination, arguments);
  }
  // The name becomes the help string, by which brokenRulesOf and rulesOf identify the rule.
  static void allow(const Ref<IRelationshipClass>& relation, const char16_t* name, End origin, End destination) {
    const auto rule = create<IRelationshipRule>(CLSID_RelationshipRule);
    check(rule->put_HelpString(BString(name)));
    check(rule->put_OriginSubtypeCode(origin.subtype));
    check(rule->put_OriginMinimumCardinality(origin.min));
    check(rule->put_OriginMaximumCardinality(origin.max));
    check(rule->put_DestinationSubtypeCode(destination.subtype));
    check(rule->put_DestinationMinimumCardinality(destination.min));
    check(rule->put_DestinationMaximumCardinality(destination.max));
    check(relation->AddRule(rule.get()));
  }
  Ref<IRow> addCheck(int32_t kind, int64_t parent = 0) const {
    // Zero means that there is no parent and is stored as null. The id is narrowed because Parent
    // is an integer field.
    return getRow(checks, insert(checks, {{}, kind, parent ? Variant(static_cast<int32_t>(parent)) : Variant()}));
  }
  Ref<IRow> pipeWith(int32_t kind, std::initializer_list<int32_t> checkKinds) const {
    // Size 5 lies within Small (1 to 10), so an invalid pipe can only be due to its related
    // checks.
    const int64_t pipe = addPipe(kind, 5);
    for (const int32_t each : checkKinds) addCheck(each, pipe);
    return getRow(pipes, pipe);
  }

  const Ref<ITable> checks =
      newTable(workspace, u"Checks",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                          newField(u"Parent", vornFieldTypeInteger)}));
};

TEST_F(RelationshipValidationTest, RelatedObjectsMustBeAllowedAndWithinBounds) {
  const auto relation = relate(pipes, checks);
  // As long as the relationship class has no rules, a pair of any subtypes is accepted.
  EXPECT_EQ(messageOf(pipeWith(kMain, {kCamera})), "") << "there are no rules yet";
  allow(relation, u"few", {kMain}, {kVisual, 0, 2});
  const std::string stray =
      "The feature Pipes (subtype: Main) may not be related to a Checks (subtype: Camera) because there is no "
      "relationship rule.";
  // The initializers run in order, so the six pipes here get the ids 2 to 7 after pipe 1 from
  // above. A pair that no rule allows breaks no existing rule, so its list is empty. Where a count
  // is wrong as well, the message names the stray pair while the list still has "few".
  const struct {
    Ref<IRow> row;
    std::string message;
    Lines broken;
  } cases[] = {
      {pipeWith(kMain, {}), "", {}},
      {pipeWith(kMain, {kVisual, kVisual}), "", {}},
      {pipeWith(kService, {kCamera}), "", {}},
      {pipeWith(kMain, {kVisual, kVisual, kVisual}),
       "The feature Pipes (subtype: Main) has 3 related Checks (subtype: Visual) features, thus violating the Link "
       "relationship rule that specifies 0-2.",
       {"few"}},
      {pipeWith(kMain, {kVisual, kCamera}), stray, {}},
      {pipeWith(kMain, {kVisual, kVisual, kVisual, kCamera}), stray, {"few"}},
      {addCheck(kVisual),
       "The feature Checks (subtype: Visual) has 0 related Pipes (subtype: Main) features, thus violating the Link "
       "relationship rule that specifies 1-1.",
       {"few"}},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(messageOf(each.row), each.message);
    EXPECT_EQ(brokenRulesOf(each.row), each.broken) << each.message;
  }
  // Pipe 1 became invalid when the rule was added, since its Camera check is now a stray. Pipe 4
  // is of subtype Service, which no rule mentions, and stays valid. Pipes 5, 6 and 7 have three
  // Visual checks, a Camera check, and both.
  EXPECT_EQ(invalidIds(pipes), (Oids{1, 5, 6, 7}));
}

TEST_F(RelationshipValidationTest, EveryViolatedRuleIsListed) {
  const auto relation = relate(pipes, checks);
  allow(relation, u"visual", {kMain}, {kVisual});
  allow(relation, u"camera", {kMain}, {kCamera});
  allow(relation, u"service", {kService}, {kCamera});
  // Size 50 breaks the field's own domain. With no checks at all, both rules for Main are broken
  // too, so an unset minimum still asks for one. The rule for Service does not apply to this pipe.
  EXPECT_EQ(brokenRulesOf(getRow(pipes, addPipe(kMain, 50))), (Lines{"1 Size Small", "visual", "camera"}));
  EXPECT_EQ(messageOf(pipeWith(kMain, {kVisual, kVisual, kCamera})), "") << "unset bounds allow many destinations";
  // Attribute rules come first, sorted by subtype, and the relationship rules follow in the order
  // in which they were added.
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Size Small", "2 Size Small", "visual", "camera", "service"}));
  EXPECT_EQ(rulesOf(pipes, kService), (Lines{"2 Size Small", "service"}));
  // Seen from the destination, the rules are picked by its own subtype. Both "camera" and
  // "service" end at Camera.
  EXPECT_EQ(rulesOf(checks, kCamera), (Lines{"camera", "service"}));
}

TEST_F(RelationshipValidationTest, APartNeedsOneOriginOfAnAllowedSubtype) {
  // Size serves as the origin's key here because, unlike OBJECTID, it can repeat. That is how one
  // check comes to have two origins.
  const auto relation =
      newRelation(pipes, checks,
                  {.name = u"Link", .isComposite = true, .originPrimaryKey = u"Size", .originForeignKey = u"Parent"});
  // Key 1 leads to a Main pipe, key 2 to a Service pipe, and key 3 to two pipes at once.
  for (const auto& [kind, size] : {std::pair<int32_t, int32_t>{kMain, 1}, {kService, 2}, {kMain, 3}, {kMain, 3}})
    addPipe(kind, size);
  // Valid for now, because the relationship class has no rules yet. The same row is checked again
  // after the rule for Main has been added, and must then fail.
  const auto ofService = addCheck(kVisual, 2);
  EXPECT_EQ(messageOf(ofService), "");
  // In a composite relationship a null parent is an error even without rules.
  EXPECT_EQ(messageOf(addCheck(kVisual)),
            "Checks feature (subtype: Visual) must participate in one composite relationship as a child.");
  EXPECT_EQ(messageOf(addCheck(kCamera, 3)),
            "Checks feature (subtype: Camera) may not participate in 2 composite relationships.");
  allow(relation, u"parts", {kMain}, {kVisual});
  EXPECT_EQ(messageOf(addCheck(kVisual, 1)), "");
  EXPECT_EQ(messageOf(ofService),
            "The feature Checks (subtype: Visual) may not be related to a Pipes (subtype: Service) because there is no "
            "composite relationship rule.");
}

TEST_F(RelationshipValidationTest, AClassRelatedToItselfIsCheckedAtBothEnds) {
  // Each Visual check needs exactly one Camera check as its child, and the unset origin bounds ask
  // for one parent for each Camera check.
  allow(relate(checks, checks), u"follow-up", {kVisual}, {kCamera, 1, 1});
  const int64_t parent = oidOf(addCheck(kVisual));
  addCheck(kCamera, parent);
  // The first is a Visual check with no child and the second a Camera check with no parent.
  // Finding both shows that rows are tested as origins and as destinations. The pair created
  // before satisfies both ends.
  const int64_t childless = oidOf(addCheck(kVisual)), orphan = oidOf(addCheck(kCamera));
  EXPECT_EQ(invalidIds(checks), (Oids{childless, orphan}));
  // The rule is listed once although the class stands at both of its ends.
  EXPECT_EQ(rulesOf(checks), Lines{"follow-up"});
}

}  // namespace
}  // namespace vorn::stored
