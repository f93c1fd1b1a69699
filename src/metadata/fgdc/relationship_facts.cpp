// Describes a relationship class: the classes that it joins, its keys and its rules.
#include <vorn/relationship_rule.h>
#include <vorn/relationships.h>

#include "core/names/object_classes.h"
#include "metadata/fgdc/writers.h"

namespace vorn::fgdc {
namespace {

// These lists turn the numbers that the getters return into the words that the document shows; a
// cardinality of 2, for instance, is written as "One to Many".
constexpr NamedValue kCardinalities[] = {{1, u"One to One"}, {2, u"One to Many"}, {3, u"Many to Many"}};
constexpr NamedValue kNotifications[] = {{1, u"None"}, {2, u"Forward"}, {3, u"Backward"}, {4, u"Both"}};
constexpr NamedValue kRuleTypes[] = {
    {1, u"Attribute"}, {2, u"Edge connectivity"}, {3, u"Junction connectivity"}, {4, u"Spatial"}, {5, u"Relationship"}};

const Property<IRelationshipClass> kRelationshipProperties[] = {
    {"otfcpkey", &IRelationshipClass::get_OriginPrimaryKey},
    {"dtfcpkey", &IRelationshipClass::get_DestinationPrimaryKey},
    {"otfcfkey", &IRelationshipClass::get_OriginForeignKey},
    {"dtfcfkey", &IRelationshipClass::get_DestinationForeignKey},
    {"relflab", &IRelationshipClass::get_ForwardPathLabel},
    {"relblab", &IRelationshipClass::get_BackwardPathLabel},
    {"relcard", &IRelationshipClass::get_Cardinality, kCardinalities},
    {"relnodir", &IRelationshipClass::get_Notification, kNotifications},
    {"relattr", &IRelationshipClass::get_IsAttributed},
    {"relcomp", &IRelationshipClass::get_IsComposite},
};

// These apply to every rule. The cardinalities below are kept in a table of their own because only
// a rule that offers IRelationshipRule has them.
const Property<IRule> kRuleProperties[] = {
    {"rulecat", &IRule::get_Category},
    {"rulehelp", &IRule::get_HelpString},
    {"ruletype", &IRule::get_Type, kRuleTypes},
};

const Property<IRelationshipRule> kRuleCardinalities[] = {
    {"ruledmnc", &IRelationshipRule::get_DestinationMinimumCardinality},
    {"ruleomnc", &IRelationshipRule::get_OriginMinimumCardinality},
    {"ruledmxc", &IRelationshipRule::get_DestinationMaximumCardinality},
    {"ruleomxc", &IRelationshipRule::get_OriginMaximumCardinality},
};

// What the numbers in the rules of a relationship class refer to. Each member may be null.
struct RuleContext {
  Ref<IWorkspace> workspace;
  Ref<IObjectClass> origin, destination;
};

// Returns an empty string if the name cannot be found.
std::u16string classNameOf(IWorkspace* workspace, int32_t id) {
  BString name;
  // The result is ignored on purpose: a class that cannot be found should cost the rule one name
  // and not end the whole description.
  static_cast<void>(FdaCoreUtil::GetObjectClassName(workspace, id, name));
  return name.str();
}

// Falls back to the number as text if the class has no subtype interface, so code 3 is written as
// "3". Unlike a missing class name, a failing lookup of the subtype name throws.
std::u16string subtypeNameOf(const Ref<IObjectClass>& objectClass, int32_t code) {
  const auto subtypes = query<IClassSubtypes>(objectClass);
  if (!subtypes) return textOf(code);
  BString name;
  check(subtypes->get_SubtypeName(code, name.out()));
  return name.str();
}

// A rule identifies its classes and subtypes by number. These are resolved through the context, so
// the elements hold names where they can be found. Destination codes must be looked up in the
// destination class and origin codes in the origin class, since the same number can mean different
// subtypes in each.
void writeRuleEnds(const Section& entry, IRelationshipRule& rule, const RuleContext& context) {
  using Rule = IRelationshipRule;
  entry.write("ruledcid", classNameOf(context.workspace.get(), ask(rule, &Rule::get_DestinationClassID)));
  entry.write("ruleocid", classNameOf(context.workspace.get(), ask(rule, &Rule::get_OriginClassID)));
  entry.write("ruledstp", subtypeNameOf(context.destination, ask(rule, &Rule::get_DestinationSubtypeCode)));
  entry.write("ruleostp", subtypeNameOf(context.origin, ask(rule, &Rule::get_OriginSubtypeCode)));
  entry.write(kRuleCardinalities, rule);
}

// Writes nothing if the class is not a dataset and so has no name to ask for.
void writeClassName(const Section& info, std::string_view path, const Ref<IObjectClass>& objectClass) {
  if (const auto dataset = query<IDataset>(objectClass)) info.write(path, ask(*dataset, &IDataset::get_Name).view());
}

}  // namespace

// Fills the context while it writes the two class names, and needs it complete before the first
// rule is reached. The type goes to the same element that writeEntity() uses, but no row count is
// written.
void writeRelationship(const Fact& fact) {
  const auto relation = fact.object<IRelationshipClass>();
  const Section details = openDetails(fact, *relation);
  RuleContext context;
  // A relationship class that is no dataset leaves the workspace null.
  if (const auto dataset = query<IDataset>(relation)) context.workspace = ask(*dataset, &IDataset::get_Workspace);
  details.write("enttyp/enttypt", u"Relationship");

  const Section info = details.part("relinfo");
  context.origin = ask(*relation, &IRelationshipClass::get_OriginClass);
  writeClassName(info, "otfcname", context.origin);
  context.destination = ask(*relation, &IRelationshipClass::get_DestinationClass);
  writeClassName(info, "dtfcname", context.destination);
  info.write(kRelationshipProperties, *relation);

  Series entries(info, "relrule");
  const Ref<IEnumRule> rules = ask(*relation, &IRelationshipClass::get_RelationshipRules);
  // The list of rules may be null, which counts as having none; the series is finished all the
  // same.
  for (Ref<IRule> rule; rules && fetched(rules->Next(rule.out()));) {
    const Section entry = entries.next();
    entry.write(kRuleProperties, *rule);
    // Other kinds of rule keep just the general properties written above.
    if (const auto relationshipRule = query<IRelationshipRule>(rule)) writeRuleEnds(entry, *relationshipRule, context);
  }
  entries.finish();
}

// Relationship classes share the list of related items with tables and feature classes, so the
// index of the fact must be unique across both kinds.
void writeRelationshipBrief(const Fact& fact) {
  const Section brief = openBrief(fact, *fact.object<IRelationshipClass>());
  brief.write("itemType", u"Relationship");
  brief.withdraw("objCount");  // a table may have had this position before
}

}  // namespace vorn::fgdc
