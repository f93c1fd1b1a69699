// Says which subtypes a relationship class may relate, and how many objects each end may have. It only holds the
// values; it checks no rows.
#include <algorithm>

#include <vorn/class_ids.h>
#include <vorn/relationship_rule.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "schema/domains/rule_properties.h"

namespace vorn {

// The ten numbers are handled through tables of member pointers: kNumbers for copying and
// comparing, streamForm and documentForm for saving. A new property has to be entered in all
// three, or it is lost in one of these operations.
class RelationshipRule final
    : public Implements<RelationshipRule, Also<IRule, IRelationshipRule>, RuleProperties<IRelationshipRule, 5>,
                        OwnedRule, XmlDocumented, ClonedAs<IRelationshipRule>, Also<IPersist, IPersistStream>,
                        Streamed> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_RelationshipRule, .name = u"RelationshipRule", .xmlType = u"RelationshipRule"};
  static const StreamForm<RelationshipRule> streamForm;
  static const DocumentForm<RelationshipRule> documentForm;
  HRESULT assign(IRelationshipRule& source);
  bool isEqual(IRelationshipRule& other);

  HRESULT get_DestinationClassID(int32_t* id) noexcept override { return answer(id, destinationClass_); }
  // Like the other setters here, this passes the number on with no check of its range or against
  // the other values, so a minimum above the maximum is accepted.
  HRESULT put_DestinationClassID(int32_t id) noexcept override { return store(destinationClass_, id); }
  HRESULT get_DestinationSubtypeCode(int32_t* code) noexcept override { return answer(code, destinationSubtype_); }
  HRESULT put_DestinationSubtypeCode(int32_t code) noexcept override { return store(destinationSubtype_, code); }
  HRESULT get_DestinationMinimumCardinality(int32_t* count) noexcept override { return answer(count, destinationMin_); }
  HRESULT put_DestinationMinimumCardinality(int32_t count) noexcept override { return store(destinationMin_, count); }
  HRESULT get_DestinationMaximumCardinality(int32_t* count) noexcept override { return answer(count, destinationMax_); }
  HRESULT put_DestinationMaximumCardinality(int32_t count) noexcept override { return store(destinationMax_, count); }
  HRESULT get_OriginClassID(int32_t* id) noexcept override { return answer(id, originClass_); }
  HRESULT put_OriginClassID(int32_t id) noexcept override { return store(originClass_, id); }
  HRESULT get_OriginSubtypeCode(int32_t* code) noexcept override { return answer(code, originSubtype_); }
  HRESULT put_OriginSubtypeCode(int32_t code) noexcept override { return store(originSubtype_, code); }
  HRESULT get_OriginMinimumCardinality(int32_t* count) noexcept override { return answer(count, originMin_); }
  HRESULT put_OriginMinimumCardinality(int32_t count) noexcept override { return store(originMin_, count); }
  HRESULT get_OriginMaximumCardinality(int32_t* count) noexcept override { return answer(count, originMax_); }
  HRESULT put_OriginMaximumCardinality(int32_t count) noexcept override { return store(originMax_, count); }

  // A rule's results differ from the usual ones: a comparison returns S_OK whatever its outcome.
  HRESULT Assign(IClone* source) noexcept override {
    // An object of another kind is refused before anything is copied. A null source goes on to
    // Cloning::Assign, which decides its result.
    if (source && !query<IRelationshipRule>(source)) return E_INVALIDARG;
    return Cloning::Assign(source);
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    RETURN_IF_FAILED(Cloning::IsEqual(other, equal));
    // The shared comparison runs first, so its own failures come before this one. If it succeeds
    // with a null other, the result is still E_POINTER.
    return other ? S_OK : E_POINTER;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    // Compares the objects and not their values: two rules with the same numbers and text are
    // equal but not identical.
    return answer(identical, sameObject(other, controlling()));
  }

 private:
  using Self = RelationshipRule;
  using Cloning = ClonedAs<IRelationshipRule>::Body<Self>;
  using Element = DocumentForm<Self>::Element;

  // Joins a member of this class with the interface method that reads the same value from another
  // rule, so that assign and isEqual can go through one list.
  struct Number {
    int32_t Self::*member;
    HRESULT (IRelationshipRule::*get)(int32_t*) noexcept;
  };
  // The bound has to grow with the table: the definition takes its size from its entries, and the
  // build fails if the two differ.
  static const Number kNumbers[10];

  static Element required(const char16_t* name, int32_t Self::*member);
  static Element omittedIfUnset(const char16_t* name, int32_t Self::*member);

  // The value -1 stands for unset, which omittedIfUnset relies on. Zero is a real value, for
  // instance a minimum of no objects.
  int32_t destinationClass_ = -1, destinationSubtype_ = -1, destinationMin_ = -1, destinationMax_ = -1;
  int32_t originClass_ = -1, originSubtype_ = -1, originMin_ = -1, originMax_ = -1;
};

// A number missing from this table would be neither copied by assign nor compared by isEqual, with
// no error to show it. The order here has no effect on saved data.
const RelationshipRule::Number RelationshipRule::kNumbers[] = {
    {&Self::id_, &IRelationshipRule::get_ID},
    {&Self::category_, &IRelationshipRule::get_Category},
    {&Self::destinationClass_, &IRelationshipRule::get_DestinationClassID},
    {&Self::destinationSubtype_, &IRelationshipRule::get_DestinationSubtypeCode},
    {&Self::destinationMin_, &IRelationshipRule::get_DestinationMinimumCardinality},
    {&Self::destinationMax_, &IRelationshipRule::get_DestinationMaximumCardinality},
    {&Self::originClass_, &IRelationshipRule::get_OriginClassID},
    {&Self::originSubtype_, &IRelationshipRule::get_OriginSubtypeCode},
    {&Self::originMin_, &IRelationshipRule::get_OriginMinimumCardinality},
    {&Self::originMax_, &IRelationshipRule::get_OriginMaximumCardinality},
};

// Reads through the interface, so the source may be another implementation of IRelationshipRule. A
// getter that fails throws, and the members copied before it keep their new values.
HRESULT RelationshipRule::assign(IRelationshipRule& source) {
  helpString_ = ask(source, &IRule::get_HelpString).view();
  for (const Number& number : kNumbers) this->*number.member = ask(source, number.get);
  return S_OK;
}

bool RelationshipRule::isEqual(IRelationshipRule& other) {
  const BString help = ask(other, &IRule::get_HelpString);
  // The lengths are compared first, then the text without regard to case: "Road" equals "ROAD",
  // while "Roads" fails on its length. The numbers are asked for only if the text matches, and the
  // first difference ends the search.
  return help.view().size() == helpString_.size() && FoldCaseEqual()(help.view(), helpString_) &&
         std::ranges::all_of(kNumbers,
                             [&](const Number& number) { return this->*number.member == ask(other, number.get); });
}

// The order of the members is their order in the stream, so it must stay as it is for saved rules
// to be readable. Both ends' classes and subtypes come before the four cardinalities, unlike in
// kNumbers.
const StreamForm<RelationshipRule> RelationshipRule::streamForm(
    1, {&Self::helpString_, &Self::id_, &Self::category_, &Self::destinationClass_, &Self::destinationSubtype_,
        &Self::originClass_, &Self::originSubtype_, &Self::destinationMin_, &Self::destinationMax_, &Self::originMin_,
        &Self::originMax_});

// For elements that a document must contain. They have no condition for writing, so even -1 is
// written.
RelationshipRule::Element RelationshipRule::required(const char16_t* name, int32_t Self::*member) {
  return Element(name, nullptr, member)
      .reading([member](Self& self, const DocumentPlace& place, const ElementName& child) {
        int32_t value = 0;
        bool found = false;
        // An element that is missing, has no value or cannot be read gives E_FAIL, and the member
        // keeps what it had.
        return hasValue(place.get(child, value, found)) && found ? store(self.*member, value) : E_FAIL;
      });
}

// Writes the element only for a value other than -1. A rule with a minimum of 0 and a maximum of
// -1 gets an element for the minimum and none for the maximum.
RelationshipRule::Element RelationshipRule::omittedIfUnset(const char16_t* name, int32_t Self::*member) {
  return Element(name, nullptr, member).when([member](const Self& self, const DocumentPlace&) {
    return self.*member != -1;
  });
}

// Lists the elements in the same order as the stream. The identifiers and subtypes are required,
// while the category and the cardinalities appear only when they are set.
const DocumentForm<RelationshipRule> RelationshipRule::documentForm = {
    {u"HelpString", nullptr, &Self::helpString_},
    required(u"RuleID", &Self::id_),
    omittedIfUnset(u"Category", &Self::category_),
    required(u"DestinationClassID", &Self::destinationClass_),
    required(u"DestinationSubtypeCode", &Self::destinationSubtype_),
    required(u"OriginClassID", &Self::originClass_),
    required(u"OriginSubtypeCode", &Self::originSubtype_),
    omittedIfUnset(u"DestinationMinimumCardinality", &Self::destinationMin_),
    omittedIfUnset(u"DestinationMaximumCardinality", &Self::destinationMax_),
    omittedIfUnset(u"OriginMinimumCardinality", &Self::originMin_),
    omittedIfUnset(u"OriginMaximumCardinality", &Self::originMax_),
};

}  // namespace vorn
