/*
 * Reads, adds and deletes the rules of a relationship class, moving their values between rule
 * objects and two tables whose rows share an id. The subtype and cardinality values go through one
 * list of getters and setters, kRuleValues. A rule object also carries an owner, which decides
 * whether adding may renumber it and whether deleting needs a comparison of values first. Both
 * writes run inside a Connection::Change, and the object's id and owner are touched after the
 * commit.
 */
#include "storage/relationships/relationship_rules.h"

#include <algorithm>
#include <vector>

#include <vorn/class_ids.h>

#include "core/schema/owned_rule.h"
#include "framework/collections/enumerators.h"

namespace vorn::storage {
namespace {

// In the order of the columns of vorn_RelationshipRules that follow RuleID.
constexpr struct {
  // The types come from the first getter and setter, so the other entries must have the same
  // signatures. Reordering the entries means reordering the column lists in rulesOf and
  // addRelationshipRule too.
  decltype(&IRelationshipRule::get_OriginSubtypeCode) get;
  decltype(&IRelationshipRule::put_OriginSubtypeCode) put;
} kRuleValues[] = {
    {&IRelationshipRule::get_OriginSubtypeCode, &IRelationshipRule::put_OriginSubtypeCode},
    {&IRelationshipRule::get_OriginMinimumCardinality, &IRelationshipRule::put_OriginMinimumCardinality},
    {&IRelationshipRule::get_OriginMaximumCardinality, &IRelationshipRule::put_OriginMaximumCardinality},
    {&IRelationshipRule::get_DestinationSubtypeCode, &IRelationshipRule::put_DestinationSubtypeCode},
    {&IRelationshipRule::get_DestinationMinimumCardinality, &IRelationshipRule::put_DestinationMinimumCardinality},
    {&IRelationshipRule::get_DestinationMaximumCardinality, &IRelationshipRule::put_DestinationMaximumCardinality},
};

// The connection's address stands for the workspace, so the same file opened through another
// connection counts as another owner.
RuleOwner ownerOfRules(Relation& relation, bool isFromClient = false) {
  return {.workspace = &relation.connection(), .classId = relation.id(), .isFromClient = isFromClient};
}

// The class ids may be missing in a client's own rule.
bool haveSameValues(IRelationshipRule& rule, IRelationshipRule& other) {
  // Compares the six subtype and cardinality values. Category and help text are left out, so rules
  // that differ just in those count as equal.
  return std::ranges::all_of(kRuleValues,
                             [&](const auto& value) { return ask(rule, value.get) == ask(other, value.get); });
}

std::vector<Ref<IRule>> rulesOf(Relation& relation) {
  relation.currentRow();
  // Only ID is indexed, so the other order of the tables would read vorn_RelationshipRules once for each rule.
  Statement rows = relation.connection().prepare(
      "SELECT ID, RuleCategory, HelpString, OriginSubtype, OriginMinCard, OriginMaxCard, DestSubtype, DestMinCard, "
      "DestMaxCard FROM vorn_RelationshipRules CROSS JOIN vorn_ValidationRules ON ID = RuleID "
      "WHERE RuleType = ? AND ClassID = ? ORDER BY ID",
      kRelationshipRule, relation.id());
  // NULL becomes -1, which keeps a missing maximum cardinality apart from a stored 0.
  const auto number = [&](int column) { return rows.isNull(column) ? -1 : static_cast<int32_t>(rows.integer(column)); };
  std::vector<Ref<IRule>> rules;
  while (rows.step()) {
    Ref<IRelationshipRule> rule;
    check(create(CLSID_RelationshipRule, rule));
    check(rule->put_ID(number(0)));
    check(rule->put_Category(number(1)));
    check(rule->put_HelpString(BString(rows.text(2))));
    // The class ids are not among the selected columns; they come from the relation itself.
    check(rule->put_OriginClassID(relation.properties().origin));
    check(rule->put_DestinationClassID(relation.properties().destination));
    // Column 3, OriginSubtype, goes to the first setter, and column 8, DestMaxCard, to the sixth.
    for (int column = 3; const auto& value : kRuleValues) check((rule.get()->*value.put)(number(column++)));
    setRuleOwner(*rule, ownerOfRules(relation));
    rules.push_back(rule);
  }
  return rules;
}

}  // namespace

// The rules are read completely before the enumerator is made, so later additions or deletions do
// not disturb an enumeration in progress.
Ref<IEnumRule> loadRelationshipRules(Relation& relation) {
  return make<SimpleEnumerator2<IEnumRule>, IEnumRule>(rulesOf(relation));
}

void addRelationshipRule(Relation& relation, IRelationshipRule& rule) {
  // -1 means that the rule leaves the class open. For a relation from class 5 to class 8, a rule
  // with -1 and 8 is accepted, and one with 5 and 7 is refused before anything is written.
  const auto isUnsetOr = [](int32_t classId, int32_t end) { return classId == -1 || classId == end; };
  if (!isUnsetOr(ask(rule, &IRelationshipRule::get_OriginClassID), relation.properties().origin) ||
      !isUnsetOr(ask(rule, &IRelationshipRule::get_DestinationClassID), relation.properties().destination))
    throw Failure(E_INVALIDARG, u"The rule is for other classes than those of the relationship class.");

  Connection& connection = relation.connection();
  Connection::Change change(connection);
  relation.requireUnlocked();
  connection.run("INSERT INTO vorn_ValidationRules (RuleType, ClassID, RuleCategory, HelpString) VALUES (?, ?, ?, ?)",
                 kRelationshipRule, relation.id(), ask(rule, &IRule::get_Category),
                 ask(rule, &IRule::get_HelpString).view());
  // Must be read before the second INSERT, which would replace the connection's last row id.
  const auto id = static_cast<int32_t>(sqlite3_last_insert_rowid(connection.get()));
  Statement insert = connection.prepare(
      "INSERT INTO vorn_RelationshipRules (RuleID, OriginSubtype, OriginMinCard, OriginMaxCard, DestSubtype, "
      "DestMinCard, DestMaxCard) VALUES (?, ?, ?, ?, ?, ?, ?)",
      id);
  // Parameter 1 is the rule id, so the six values take parameters 2 to 7.
  for (int parameter = 2; const auto& value : kRuleValues) insert.bind(parameter++, ask(rule, value.get));
  insert.run();
  change.commit();
  // Read before setRuleOwner replaces the owner, so that the mark of a client's own rule survives.
  const bool isOwn = isFromClient(rule);
  // An object that another relationship class handed out keeps its id and owner, since it still
  // describes that class's rule. The new rule is stored all the same.
  if (!isOwn && hasOtherOwner(rule, ownerOfRules(relation))) return;
  static_cast<void>(rule.put_ID(id));  // the rule is stored, even if this fails
  setRuleOwner(rule, ownerOfRules(relation, isOwn));
}

void deleteRelationshipRule(Relation& relation, IRule& rule) {
  const int32_t ruleId = ask(rule, &IRule::get_ID);
  // A rule of another workspace may have the id of any rule here. But one that was read through an earlier connection
  // to this file still has the right id, so the values decide.
  const auto given = query<IRelationshipRule>(&rule);
  // Dereferences `given`, so it may run only after the null test in the condition below.
  const auto isIt = [&](const Ref<IRule>& each) {
    return ask(*each, &IRule::get_ID) == ruleId && haveSameValues(*query<IRelationshipRule>(each), *given);
  };
  const bool isOther = hasOtherOwner(rule, ownerOfRules(relation));
  // Stored rules are read just for an object with another owner; a rule of this relation skips the
  // comparison.
  if (isOther && (!given || std::ranges::none_of(rulesOf(relation), isIt)))
    throw Failure(E_INVALIDARG, u"The rule belongs to another relationship class.");
  Connection& connection = relation.connection();
  Connection::Change change(connection);
  relation.requireUnlocked();
  // The type and class conditions keep an id that belongs to something else from matching. The
  // second DELETE has no such conditions, so it must come after the check that this one removed a
  // row.
  connection.run("DELETE FROM vorn_ValidationRules WHERE ID = ? AND RuleType = ? AND ClassID = ?", ruleId,
                 kRelationshipRule, relation.id());
  if (!connection.changedRows()) throw Failure(E_INVALIDARG, u"The relationship class has no such rule.");
  connection.run("DELETE FROM vorn_RelationshipRules WHERE RuleID = ?", ruleId);
  change.commit();
  // The stored rule is gone, so the object stops belonging to this class. One with another owner
  // is left as it was.
  if (!isOther) setRuleOwner(rule, {});
}

}  // namespace vorn::storage
