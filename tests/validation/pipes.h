// The class that the validation tests use, and helpers for rules and the log.
#pragma once

#include <vorn/selections.h>
#include <vorn/validation.h>

#include "relationships/relations.h"
#include "storage/file_kinds.h"
#include "support/environment.h"
#include "support/file_content.h"

namespace vorn::stored {

using Lines = std::vector<std::string>;

// The new rule belongs to no class until it is passed to AddRule. Neither the field nor the domain
// needs to exist here, which lets tests build rules that AddRule must refuse.
inline Ref<IAttributeRule> newRule(int32_t subtype, const char16_t* field, const char16_t* domain) {
  const auto rule = create<IAttributeRule>(CLSID_AttributeRule);
  check(rule->put_SubtypeCode(subtype));
  check(rule->put_FieldName(BString(field)));
  check(rule->put_DomainName(BString(domain)));
  return rule;
}

// Describes an attribute rule as "1 Size Large", and any other by its help string.
inline Lines linesOf(const Ref<IEnumRule>& rules) {
  // An enumerator is expected even where there are no rules. An empty list and a null result are
  // different things here.
  EXPECT_TRUE(rules);
  Lines lines;
  for (const auto& each : itemsOf(rules)) {
    // The query yields null for an object that is not an attribute rule, and that picks the form
    // of the line.
    const auto rule = query<IAttributeRule>(each);
    // The lines keep the order of the enumerator, so comparing them also checks how the rules are
    // sorted.
    lines.push_back(!rule ? toUtf8(ask(*each, &IRule::get_HelpString).view())
                          : std::to_string(ask(*rule, &IAttributeRule::get_SubtypeCode)) + " " +
                                toUtf8(ask(*rule, &IAttributeRule::get_FieldName).view()) + " " +
                                toUtf8(ask(*rule, &IAttributeRule::get_DomainName).view()));
  }
  return lines;
}
// Accepts a reference to any interface of a table or a validator, since it queries for IValidation
// itself.
template <class T>
Lines rulesOf(const Ref<T>& validator) {
  return linesOf(ask(*query<IValidation>(validator), &IValidation::get_Rules));
}
template <class T>
Lines rulesOf(const Ref<T>& validator, int32_t subtype) {
  Ref<IEnumRule> rules;
  check(query<IValidation>(validator)->get_RulesBySubtypeCode(subtype, rules.out()));
  return linesOf(rules);
}

// Sorted, so that expectations do not depend on the order in which the selection yields its ids.
inline Oids selectedIds(const Ref<ISelectionSet>& selection) {
  return sorted(itemsOf(ask(*selection, &ISelectionSet::get_IDs)));
}
// Without a filter a null pointer is passed, which validates the whole class. A run that returns
// no selection gives an empty list after the failed expectation is recorded.
template <class T>
Oids invalidIds(const Ref<T>& validator, const Ref<IQueryFilter>& filter = {}) {
  Ref<ISelectionSet> invalid;
  EXPECT_EQ(query<IValidation>(validator)->Validate(filter.get(), nullptr, invalid.out()), S_OK) << lastError();
  return invalid ? selectedIds(invalid) : Oids{};
}
// Returns an empty string for a valid row.
inline std::string messageOf(const Ref<IRow>& row) {
  BString message;
  VARIANT_BOOL valid = VARIANT_FALSE;
  EXPECT_EQ(query<IValidate>(row)->ValidateWithMessage(message.out(), &valid), S_OK) << lastError();
  // The flag and the text must agree: a valid row has an empty message and an invalid one has some
  // text.
  EXPECT_EQ(valid != VARIANT_FALSE, message.empty());
  return toUtf8(message.view());
}
inline Lines brokenRulesOf(const Ref<IRow>& row) {
  return linesOf(ask(*query<IValidate>(row), &IValidate::GetBrokenRules));
}

// Pipes have the subtypes Main and Service. Size has the domain Small (1 to 10) of its own, and no stored rule exists.
class PipesTest : public testing::Test {
 protected:
  // The codes match those that addSubtypes assigns.
  enum { kMain = 1, kService = 2 };
  enum { kKind = 1, kSize, kMaterial };

  explicit PipesTest(Kind kind = Kind::Newer) : workspace(newWorkspaceOf(kind, folder.file())) {
    // Large and Metals are added to the workspace up front because AddRule refuses a domain that
    // the workspace does not know.
    for (const auto& domain : {newRange(u"Large", 10, 100), newCodes(u"Metals", {u"iron", u"lead"})})
      addDomain(workspace, domain);
    pipes = newTable(workspace, u"Pipes", pipeFields());
    addSubtypes(pipes, u"Main", u"Service");
  }

  static Ref<IFieldEdit> sizeField(const char16_t* name = u"Size") {
    const auto size = newField(name, vornFieldTypeInteger);
    // The domain hangs on the field itself. That is why rulesOf(pipes) lists "1 Size Small" and "2
    // Size Small" before a test has added a rule.
    check(size->putref_Domain(newRange(u"Small", 1, 10).get()));
    return size;
  }
  static Ref<IFields> pipeFields() {
    return newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger), sizeField(),
                      newField(u"Material", vornFieldTypeString, 40)});
  }
  // The table must have a field named Kind. The codes are fixed at 1 and 2, and only the names
  // differ between tables.
  static void addSubtypes(const Ref<ITable>& table, const char16_t* first, const char16_t* second) {
    const auto subtypes = query<IClassSubtypes>(table);
    check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
    check(subtypes->AddSubtype(1, BString(first)));
    check(subtypes->AddSubtype(2, BString(second)));
  }

  // Queries afresh on each call, so it follows pipes after reopen or after a test puts another
  // table there.
  Ref<IValidation2> validation() const { return query<IValidation2>(pipes); }
  // Returns the object that was added, so that a test can pass it on to DeleteRule or read its id.
  Ref<IAttributeRule> addRule(int32_t subtype, const char16_t* field, const char16_t* domain) const {
    auto rule = newRule(subtype, field, domain);
    EXPECT_EQ(validation()->AddRule(rule.get()), S_OK) << lastError();
    return rule;
  }
  // The empty first value leaves the object id to the table. The default material is a member of
  // Metals, so it breaks no rule unless a test asks for that.
  int64_t addPipe(const Variant& kind, const Variant& size, const char16_t* material = u"iron") const {
    return insert(pipes, {{}, kind, size, material});
  }
  Ref<IDomain> domain(const char16_t* name) const {
    Ref<IDomain> found;
    check(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(name), found.out()));
    return found;
  }
  // Returns a validator that is not the table's own, and so has only the stored rules.
  Ref<IValidationImpl> newValidator(const Ref<ITable>& table, const Ref<IWorkspace>& wrapped = {}) const {
    // A wrapped workspace replaces just the one given to Init, and the table stays as passed. A
    // failing Init fails the check, so tests that expect a failure call Init themselves.
    const auto validator = create<IValidationImpl>(CLSID_ObjectClassValidator);
    check(validator->Init((wrapped ? wrapped : workspace).get(), table.get(),
                          ask(*query<IObjectClass>(table), &IObjectClass::get_ObjectClassID)));
    return validator;
  }
  void reopen() {
    // Both references are dropped before the file is opened again, so that what follows is read
    // from the file and not from the old objects.
    pipes = nullptr;
    workspace = nullptr;
    workspace = openWorkspace(folder.file());
    pipes = openTable(workspace, u"Pipes");
  }

  std::string logPath() const { return folder.file("ValidateFeatures.txt"); }

  // Must be declared before workspace, whose initializer asks it for a path. Members are destroyed
  // in reverse order, so the workspace reference is also released before the folder.
  const Folder folder;
  Ref<IWorkspace> workspace;
  Ref<ITable> pipes;

 private:
  const EnvironmentVariable temporary_{"TMPDIR", folder.file("")};  // gives the test a log of its own
};

}  // namespace vorn::stored
