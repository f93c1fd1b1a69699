/*
 * Reads and changes attribute rules that are stored as domain names in the field infos of a
 * class's subtype descriptions, and keeps the catalog's links between class and domain in step
 * with them. Each change opens a TransactedChange, edits the description through a callback, and
 * finds out inside that callback which domains come into use or fall out of it. The links are
 * changed after the edit, and the commit comes last, so an exception at any step leaves the
 * function before it. Loading writes nothing: it turns each subtype, field and domain found in the
 * description into a rule.
 */
#include "rows/validation/described_rules.h"

#include <algorithm>
#include <functional>

#include <vorn/class_data_elements.h>
#include <vorn/dataset_registration.h>

#include "core/catalog/catalog.h"
#include "core/errors.h"
#include "core/workspace/schema_readers.h"
#include "core/workspace/transacted_change.h"
#include "framework/collections/elements.h"
#include "platform/component.h"

namespace vorn::validation {
namespace {

// --- The description -------------------------------------------------------------------------------

using DescriptionEdit = std::function<void(IDataElementSubtypes&)>;

// Lets a lambda serve as the editor object that EditDataElement expects. Edit is noexcept, so
// guard has to turn an exception from the lambda into an HRESULT, which editDescription then
// checks.
class DescriptionEditor final : public Implements<DescriptionEditor, IDataElementEditor> {
 public:
  static constexpr ClassInfo about{.name = u"DescriptionEditor"};
  explicit DescriptionEditor(DescriptionEdit edit) : edit_(std::move(edit)) {}
  HRESULT Edit(IDataElement* element) noexcept override {
    return guard([&] { edit_(*queryOrThrow<IDataElementSubtypes>(element)); });
  }

 private:
  const DescriptionEdit edit_;
};

// The callers' lambdas set local variables of the callers by reference, and these are read as soon
// as this returns. The edit must therefore have run by then.
void editDescription(const ValidatedClass& owner, DescriptionEdit edit) {
  const auto editor = make<DescriptionEditor, IDataElementEditor>(std::move(edit));
  check(owner.tableAs<IClassDataElement>()->EditDataElement(editor.get()));
}

// Calls `edit` with the field infos of the place's subtype and the index of the place's field, which is -1 if the
// field has no info. Then writes the arrays back.
void editFieldInfos(IDataElementSubtypes& description, const RulePlace& place,
                    const std::function<void(IArray&, int32_t)>& edit) {
  const auto subtypes = ask(description, &IDataElementSubtypes::get_Subtypes);
  for (const auto& subtype : elementsAs<ISubtypeDescription>(subtypes.get())) {
    // A subtype that the description lacks is passed over without an error, and `edit` is then
    // never called. A caller that needs the subtype calls ensureSubtype first.
    if (ask(*subtype, &ISubtypeDescription::get_SubtypeCode) != place.subtype) continue;
    const auto fields = queryOrThrow<ISubtypeFieldInfos>(subtype);
    auto array = ask(*fields, &ISubtypeFieldInfos::get_FieldInfos);
    // A subtype without field infos may have no array yet. `edit` takes a reference, so it needs a
    // real one to add to.
    if (!array) check(create(CLSID_Array, array));
    const auto infos = elementsAs<ISubtypeFieldInfo>(array.get());
    const auto found = std::ranges::find_if(infos, [&](const auto& info) {
      const BString name = ask(*info, &ISubtypeFieldInfo::get_FieldName);
      // Infos without a name are passed over, and case is ignored. With infos for A, B and C, the
      // place's field b gives the index 1.
      return !name.empty() && FoldCaseEqual()(name.view(), place.field);
    });
    edit(*array, found == infos.end() ? -1 : static_cast<int32_t>(found - infos.begin()));
    // The inner array is set before the outer one, so the subtypes go back into the description
    // with their field infos complete.
    check(fields->putref_FieldInfos(array.get()));
    check(description.putref_Subtypes(subtypes.get()));
  }
}

// A rule may name a subtype that the class does not have yet.
void ensureSubtype(IDataElementSubtypes& description, int32_t code) {
  auto subtypes = ask(description, &IDataElementSubtypes::get_Subtypes);
  if (!subtypes) check(create(CLSID_Array, subtypes));
  for (const auto& subtype : elementsAs<ISubtypeDescription>(subtypes.get()))
    if (ask(*subtype, &ISubtypeDescription::get_SubtypeCode) == code) return;
  // The new subtype gets nothing but its code, which is what editFieldInfos looks for. The array
  // is set again below because it may have been created here.
  Ref<ISubtypeDescription> added;
  check(create(CLSID_SubtypeDescription, added));
  check(added->put_SubtypeCode(code));
  check(subtypes->Add(added.get()));
  check(description.putref_Subtypes(subtypes.get()));
}

// Asks about the whole description, not one field, so the answer depends on whether the caller
// asks before or after its own edit.
bool usesDomain(IDataElementSubtypes& description, const BString& domain) {
  bool uses = false;
  check(GdbCatalogUtil::DataElementUsesDomain(description, domain.view(), uses));
  return uses;
}

// --- The relationship between a class and a domain -------------------------------------------------

// A class or domain that was created in the same atomic change may have no item yet. The workspace adds such an item
// together with its relationships.
class DomainLink {
 public:
  DomainLink(const ValidatedClass& owner, BSTR domain)
      : catalog_(schema_readers::openCatalog(owner.workspace)),
        classItem_(ask(*owner.tableAs<IDatasetRegistration>(), &IDatasetRegistration::get_ItemUUID)) {
    // A domain without an item is no failure here: domainItem_ keeps its initial value, and
    // hasItems then turns add and remove into no-ops.
    checkExcept<error::ItemNotFound>(GdbCatalogUtil::GetDomainID(owner.workspace, domain, domainItem_));
  }

  // The class is the origin and the domain the destination, the same order in which remove looks
  // the link up. A link that exists already is accepted.
  void add() const {
    if (!hasItems()) return;
    Ref<ICatalogRelationship> link, added;
    check(create(CLSID_CatalogRelationship, link));
    check(link->put_Type(kDomainInDataset));
    check(link->put_OriginID(classItem_));
    check(link->put_DestID(domainItem_));
    checkExcept<error::ItemRelationshipExists>(
        queryOrThrow<ICatalogEdit>(catalog_)->AddRelationship(link.get(), added.out()));
  }

  // A link that is not there leaves `link` null and counts as removed, so removing the same one
  // twice does no harm.
  void remove() const {
    if (!hasItems()) return;
    Ref<ICatalogRelationship> link;
    checkExcept<error::ItemNotFound>(
        catalog_->GetRelationshipByEnds(kDomainInDataset, classItem_, domainItem_, link.out()));
    if (link)
      check(queryOrThrow<ICatalogEdit>(catalog_)->DeleteRelationship(ask(*link, &ICatalogRelationship::get_UUID)));
  }

 private:
  bool hasItems() const noexcept { return classItem_ != Guid{} && domainItem_ != Guid{}; }

  const Ref<ICatalogSearch> catalog_;
  const Guid classItem_;
  Guid domainItem_{};
};

}  // namespace

void loadDescribedRules(const ValidatedClass& owner, RuleSet& rules) {
  const auto description =
      queryOrThrow<IDataElementSubtypes>(ask(*owner.tableAs<IClassDataElement>(), &IClassDataElement::get_DataElement));
  for (const auto& [code, field, domain] : GdbCatalogUtil::subtypeDomainsIn(*description))
    rules.add(*newAttributeRule(code, field, domain));
}

// A field has one domain per subtype, so adding a rule replaces the domain of an existing info. If
// WIDTH in subtype 2 goes from D1 to D2, the link to D1 is removed when no other field uses D1,
// and a link to D2 is added when none used D2 before. If the domain stays the same, neither flag
// is set and the links stay as they are.
void addDescribedRule(const ValidatedClass& owner, IAttributeRule& rule) {
  const RulePlace place = placeOf(rule);
  const BString domain = ask(rule, &IAttributeRule::get_DomainName);
  BString previous;
  bool isDomainNew = false, isPreviousUnused = false;
  TransactedChange change(owner.workspace);
  editDescription(owner, [&](IDataElementSubtypes& description) {
    // This must be asked before the edit, since afterwards the rule itself uses the domain.
    isDomainNew = !usesDomain(description, domain);
    ensureSubtype(description, place.subtype);
    editFieldInfos(description, place, [&](IArray& infos, int32_t index) {
      Ref<ISubtypeFieldInfo> info;
      if (index >= 0) {
        info = elementsAs<ISubtypeFieldInfo>(&infos)[index];
        previous = ask(*info, &ISubtypeFieldInfo::get_DomainName);
      } else {
        check(create(CLSID_SubtypeFieldInfo, info));
        check(info->put_FieldName(BString(place.field)));
        check(infos.Add(info.get()));
      }
      check(info->put_DomainName(domain));
    });
    // This must be asked after the edit, when the field no longer names the previous domain.
    // `previous` is empty if the field had no info or no domain.
    isPreviousUnused = !previous.empty() && !usesDomain(description, previous);
  });
  if (isPreviousUnused) DomainLink(owner, previous).remove();
  if (isDomainNew) DomainLink(owner, domain).add();
  change.commit();
}

// Takes the field's whole info out of the subtype. The link to the domain goes only if no other
// field or subtype still uses it, which is why usesDomain is asked after the removal.
void deleteDescribedRule(const ValidatedClass& owner, IAttributeRule& rule) {
  const BString domain = ask(rule, &IAttributeRule::get_DomainName);
  bool isUnused = false;
  TransactedChange change(owner.workspace);
  editDescription(owner, [&](IDataElementSubtypes& description) {
    editFieldInfos(description, placeOf(rule), [](IArray& infos, int32_t index) {
      if (index >= 0) check(infos.Remove(index));
    });
    isUnused = !domain.empty() && !usesDomain(description, domain);
  });
  if (isUnused) DomainLink(owner, domain).remove();
  change.commit();
}

void deleteDescribedRules(const ValidatedClass& owner, int32_t subtypeCode) {
  // First collects every domain that the subtype's fields name, and is then cut down to those that
  // nothing uses any more. A domain named by two fields stands here twice; its second removal
  // finds no link and passes.
  std::vector<BString> unused;
  TransactedChange change(owner.workspace);
  editDescription(owner, [&](IDataElementSubtypes& description) {
    const auto subtypes = ask(description, &IDataElementSubtypes::get_Subtypes);
    for (const auto& subtype : elementsAs<ISubtypeDescription>(subtypes.get())) {
      if (ask(*subtype, &ISubtypeDescription::get_SubtypeCode) != subtypeCode) continue;
      const auto fields = queryOrThrow<ISubtypeFieldInfos>(subtype);
      for (const auto& info : elementsAs<ISubtypeFieldInfo>(ask(*fields, &ISubtypeFieldInfos::get_FieldInfos).get()))
        if (auto domain = ask(*info, &ISubtypeFieldInfo::get_DomainName); !domain.empty())
          unused.push_back(std::move(domain));
      // The names have to be collected before this line, which drops all field infos of the
      // subtype at once.
      check(fields->putref_FieldInfos(nullptr));
    }
    check(description.putref_Subtypes(subtypes.get()));
    // Runs after the infos are gone, so a domain survives here only through another subtype or
    // field.
    std::erase_if(unused, [&](const BString& domain) { return usesDomain(description, domain); });
  });
  for (const BString& domain : unused) DomainLink(owner, domain).remove();
  change.commit();
}

}  // namespace vorn::validation
