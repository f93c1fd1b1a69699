/*
 * Checks a row against the rules of the relationship classes that its class takes part in, by
 * counting the objects related to it. The constructor reads those classes and rules once and
 * builds a Role for an end that the validated class occupies, with the rules turned round so that
 * they are seen from that end. findViolation then asks the roles in order and stops at the first
 * message, while appendBrokenRules asks them all and collects rule objects. In findViolation, the
 * destinations of a composite class follow a separate path, which demands exactly one origin.
 */
#include "rows/validation/relationship_check.h"

#include <algorithm>

#include <vorn/collections.h>
#include <vorn/id_sets.h>
#include <vorn/relationship_rule.h>

#include "core/relationships/relationship_ends.h"
#include "framework/collections/elements.h"
#include "framework/text/utf8.h"
#include "resources/texts.h"

namespace vorn::validation {
namespace {

constexpr int32_t kUnsetBound = -1;
constexpr int32_t kManyObjects = 100'000'000;

RuleList rulesOf(IRelationshipClass& relation) {
  return listRules(ask(relation, &IRelationshipClass::get_RelationshipRules));
}

// What a rule says about one end.
struct RuleEnd {
  ClassSubtype subtype;
  int32_t min, max;  // of the objects at this end that are related to one object at the other
};
RuleEnd originOf(IRelationshipRule& rule) {
  using I = IRelationshipRule;
  return {{ask(rule, &I::get_OriginClassID), ask(rule, &I::get_OriginSubtypeCode)},
          ask(rule, &I::get_OriginMinimumCardinality),
          ask(rule, &I::get_OriginMaximumCardinality)};
}
RuleEnd destinationOf(IRelationshipRule& rule) {
  using I = IRelationshipRule;
  return {{ask(rule, &I::get_DestinationClassID), ask(rule, &I::get_DestinationSubtypeCode)},
          ask(rule, &I::get_DestinationMinimumCardinality),
          ask(rule, &I::get_DestinationMaximumCardinality)};
}

int32_t classIdOf(IObjectClass& objectClass) { return ask(objectClass, &IObjectClass::get_ObjectClassID); }

struct RelatedObject {
  explicit RelatedObject(IUnknown* object)
      : objectClass(ask(*queryOrThrow<IObject>(object), &IObject::get_Class)),
        subtype{classIdOf(*objectClass), subtypeCodeOf(*object)} {}

  // Declared before subtype because the initializer of subtype reads it; members are initialized
  // in the order of their declaration.
  Ref<IObjectClass> objectClass;
  ClassSubtype subtype;
  bool isAllowed = false;  // a rule that was evaluated names its subtype
};

// These return the strings that are inserted into messages.
std::u16string datasetName(IUnknown* dataset) {
  return ask(*queryOrThrow<IDataset>(dataset), &IDataset::get_Name).str();
}
std::u16string subtypeName(IUnknown* objectClass, int32_t code) {
  BString name;
  check(queryOrThrow<IClassSubtypes>(objectClass)->get_SubtypeName(code, name.out()));
  return name.str();
}
std::u16string countText(int64_t count) { return toUtf16(std::to_string(count)); }

}  // namespace

void appendRelationshipRules(const ValidatedClass& owner, std::optional<int32_t> subtype, RuleList& rules) {
  const auto isWanted = [&](const Ref<IRule>& rule) {
    if (!subtype) return true;
    const ClassSubtype wanted{owner.id, *subtype};
    const auto ends = query<IRelationshipRule>(rule);
    return ends && (originOf(*ends).subtype == wanted || destinationOf(*ends).subtype == wanted);
  };
  for (const auto& relation : relationshipClassesOf(*owner.tableAs<IObjectClass>()))
    std::ranges::copy_if(rulesOf(*relation), std::back_inserter(rules), isWanted);
}

// The validated class at one end of a relationship class. A class that is related to itself has two roles.
class RelationshipCheck::Role {
 public:
  struct Shape {
    vornRelRole end;
    bool isComposite;
    bool isRelatedToItself;
  };

  Role(const ValidatedClass& owner, const Ref<IRelationshipClass>& relation, const RuleList& rules, Shape shape)
      : owner_(owner), relation_(relation), shape_(shape) {
    const int32_t cardinality = ask(*relation, &IRelationshipClass::get_Cardinality);
    for (const auto& rule : rules) {
      const auto ends = queryOrThrow<IRelationshipRule>(rule);
      // The bounds to check are those of the other end. With 1 to 1 at the origin and 0 to 3 at
      // the destination, an origin row is checked for 0 to 3 destinations, and a destination row,
      // after the swap, for exactly 1 origin.
      RuleEnd own = originOf(*ends), other = destinationOf(*ends);
      if (isDestination()) std::swap(own, other);
      if (other.min == kUnsetBound && other.max == kUnsetBound) setDefaultBounds(other, cardinality);
      rules_.push_back({rule, own.subtype, other});
    }
  }

  std::optional<std::u16string> findViolation(IRow& row, int32_t subtype) const {
    if (isPart()) return checkPart(row, subtype);
    if (!hasRuleFor(subtype)) return std::nullopt;
    auto related = readRelated(row);
    std::optional<std::u16string> message;
    for (const Rule& rule : rules_) {
      if (!applies(rule, subtype)) continue;
      // allow has to run for a rule before its bounds are tested, because it also sets the marks
      // that the search for a stray object reads below.
      if (const int64_t count = allow(rule, related); !rule.isWithinBounds(count)) {
        message = describeCount(rule, count);
        break;
      }
    }
    // If none of the evaluated rules allows a related object, that is reported instead of a wrong count.
    const auto stray = std::ranges::find(related, false, &RelatedObject::isAllowed);
    // With a single rule that asks for 1 to 2 objects of subtype 5, a row related to one object of
    // subtype 6 has the count 0, yet the message names the pair with subtype 6.
    return stray == related.end() ? message : describePair(text::NoRelationshipRule, subtype, *stray);
  }

  // Evaluates every rule of the subtype instead of stopping at the first broken one. A related
  // object that no rule names adds nothing here, because there is no rule to report for it, and
  // neither does a part without its single origin.
  void appendBrokenRules(IRow& row, int32_t subtype, RuleList& broken) const {
    if (isPart() || !hasRuleFor(subtype)) return;
    auto related = readRelated(row);
    // The search in broken matters for a class related to itself: both of its roles are built from
    // the same rule list, and each may find the same rule broken.
    for (const Rule& rule : rules_)
      if (applies(rule, subtype) && !rule.isWithinBounds(allow(rule, related)) &&
          std::ranges::find(broken, rule.object) == broken.end())
        broken.push_back(rule.object);
  }

 private:
  struct Rule {
    Ref<IRule> object;
    ClassSubtype own;
    RuleEnd other;
    bool isWithinBounds(int64_t count) const noexcept { return other.min <= count && count <= other.max; }
  };

  bool isDestination() const noexcept { return shape_.end == vornRelRoleDestination; }
  bool isPart() const noexcept { return shape_.isComposite && isDestination(); }
  bool applies(const Rule& rule, int32_t subtype) const noexcept {
    return rule.own == ClassSubtype{owner_.id, subtype};
  }
  bool hasRuleFor(int32_t subtype) const {
    return std::ranges::any_of(rules_, [&](const Rule& rule) { return applies(rule, subtype); });
  }

  // Fills in bounds for the other end from the cardinality. In a one-to-many class an origin row
  // gets 1 to 100000000 destinations, while a destination row gets 1 to 1 origins. The minimum is
  // 1 here, so a row with no related object violates a rule that got these defaults.
  void setDefaultBounds(RuleEnd& other, int32_t cardinality) const noexcept {
    if (cardinality < vornRelCardinalityOneToOne || cardinality > vornRelCardinalityManyToMany) return;
    const bool isSingle =
        cardinality == vornRelCardinalityOneToOne || (cardinality == vornRelCardinalityOneToMany && isDestination());
    other.min = 1;
    other.max = isSingle ? 1 : kManyObjects;
  }

  std::vector<RelatedObject> readRelated(IRow& row) const {
    std::vector<RelatedObject> related;
    // In a class that is related to itself, GetObjectsRelatedToObject always leads to the destinations.
    const auto byIds =
        shape_.isRelatedToItself && isDestination() ? query<IRelationshipClassObjectIds>(relation_) : nullptr;
    // This branch is taken only by the destination role of a class related to itself. The ID set
    // holds just this row, and the rows that come back are taken as its origins.
    if (byIds) {
      Ref<IFIDSet> ids;
      Ref<ICursor> origins;
      check(create(CLSID_FIDSet, ids));
      check(ids->Add(ask(row, &IRow::get_OID)));
      check(byIds->QueryRelatedUsingObjectIDs(ids.get(), shape_.end, nullptr, VARIANT_TRUE, origins.out()));
      for (Ref<IRow> origin; fetchRow(*origins, origin);) related.emplace_back(origin.get());
    } else {
      Ref<ISet> objects;
      check(relation_->GetObjectsRelatedToObject(queryOrThrow<IObject>(&row).get(), objects.out()));
      for (const Ref<IUnknown>& object : elementsOf(*objects)) related.emplace_back(object.get());
    }
    return related;
  }

  // Marks the objects that the rule allows, and returns their number.
  static int64_t allow(const Rule& rule, std::vector<RelatedObject>& related) noexcept {
    int64_t count = 0;
    for (RelatedObject& object : related) {
      if (object.subtype != rule.other.subtype) continue;
      object.isAllowed = true;
      ++count;
    }
    return count;
  }

  // A part needs exactly one origin. If there are rules, one of them must allow the two subtypes.
  std::optional<std::u16string> checkPart(IRow& row, int32_t subtype) const {
    const auto origins = readRelated(row);
    if (origins.size() != 1)
      return formatText(
          origins.empty() ? text::NoComposite : text::SeveralComposites,
          {datasetName(owner_.table), subtypeName(owner_.table, subtype), countText(std::ssize(origins))});
    const auto allows = [&](const Rule& rule) {
      // Compares just the subtype codes, unlike applies, which takes the class ID into account as
      // well. Bounds play no role for a part, since the count is already known to be one.
      return rule.own.code == subtype && rule.other.subtype.code == origins[0].subtype.code;
    };
    // With rules for the pairs 1-2 and 1-3 (part, origin), a part of subtype 1 passes under an
    // origin of subtype 3 and is refused under one of subtype 4. A composite class without rules
    // accepts any pair.
    if (rules_.empty() || std::ranges::any_of(rules_, allows)) return std::nullopt;
    return describePair(text::NoCompositeRule, subtype, origins[0]);
  }

  std::u16string describePair(uint32_t message, int32_t subtype, const RelatedObject& other) const {
    return formatText(
        message, {datasetName(owner_.table), subtypeName(owner_.table, subtype), datasetName(other.objectClass.get()),
                  subtypeName(other.objectClass.get(), other.subtype.code)});
  }

  std::u16string describeCount(const Rule& rule, int64_t count) const {
    // The class is taken from the relationship class, not from a related object, because the count
    // may be 0 and then there is no object to ask.
    const auto other = ask(
        *relation_, isDestination() ? &IRelationshipClass::get_OriginClass : &IRelationshipClass::get_DestinationClass);
    return formatText(text::RelatedCountViolated,
                      {datasetName(owner_.table), subtypeName(owner_.table, rule.own.code), countText(count),
                       datasetName(other.get()), subtypeName(other.get(), rule.other.subtype.code),
                       datasetName(relation_.get()), countText(rule.other.min), countText(rule.other.max)});
  }

  ValidatedClass owner_;
  Ref<IRelationshipClass> relation_;
  Shape shape_;
  std::vector<Rule> rules_;
};

RelationshipCheck::RelationshipCheck(const ValidatedClass& owner) {
  for (const auto& relation : relationshipClassesOf(*owner.tableAs<IObjectClass>())) {
    const RuleList rules = rulesOf(*relation);
    const bool isComposite = ask(*relation, &IRelationshipClass::get_IsComposite);
    // A composite class is kept even without rules, because a part must still have exactly one
    // origin. Other classes without rules have nothing to check.
    if (rules.empty() && !isComposite) continue;
    Ref<IObjectClass> destination;
    if (!hasValue(relation->get_DestinationClass(destination.out()))) {
      check(SetErrorInfo(0, nullptr));  // a relationship class without its destination constrains nothing
      continue;
    }
    const bool isDestination = classIdOf(*destination) == owner.id;
    // The origin class is read only if the owner is the destination. Otherwise the owner is taken
    // to be the origin, since relationshipClassesOf returned this class for it.
    const bool isOrigin =
        !isDestination || classIdOf(*ask(*relation, &IRelationshipClass::get_OriginClass)) == owner.id;
    const auto addRole = [&](vornRelRole end) {
      roles_.emplace_back(owner, relation, rules, Role::Shape{end, isComposite, isOrigin && isDestination});
    };
    if (isDestination) addRole(vornRelRoleDestination);
    if (isOrigin) addRole(vornRelRoleOrigin);
  }
}

RelationshipCheck::~RelationshipCheck() = default;

std::optional<std::u16string> RelationshipCheck::findViolation(IRow& row, int32_t subtype) const {
  for (const Role& role : roles_)
    if (auto message = role.findViolation(row, subtype)) return message;
  return std::nullopt;
}

void RelationshipCheck::appendBrokenRules(IRow& row, int32_t subtype, RuleList& broken) const {
  for (const Role& role : roles_) role.appendBrokenRules(row, subtype, broken);
}

}  // namespace vorn::validation
