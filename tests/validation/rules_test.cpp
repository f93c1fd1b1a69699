// Adding, finding, storing and deleting the attribute rules of a class.

#include <vorn/atomic_changes.h>
#include <vorn/table_naming.h>

#include "catalog_files/files.h"
#include "core/workspace/schema_caching.h"
#include "selections/wrapped_table.h"
#include "support/overlay.h"
#include "validation/pipes.h"

namespace vorn::stored {
namespace {

// A validator can load its rules from this workspace only through the schema caches.
struct WorkspaceWithoutQueries final
    : Implements<WorkspaceWithoutQueries, Refuse<IWorkspaceOpen>, Extends<LimitedWorkspace>> {
  static constexpr ClassInfo about{.name = u"WorkspaceWithoutQueries"};
  using Implements::Implements;
};

// Has ITransactions, but no changes that nest in a transaction.
struct WorkspaceWithoutAtomicChanges final
    : Implements<WorkspaceWithoutAtomicChanges, Refuse<IWorkspaceAtomicChanges>, Extends<LimitedWorkspace>> {
  static constexpr ClassInfo about{.name = u"WorkspaceWithoutAtomicChanges"};
  using Implements::Implements;
};

// Has no enumeration of subtypes, which tells a validator to ask the table for its rules.
struct TableWithOwnRules final : Implements<TableWithOwnRules, IClassSubtypes, Extends<WrappedTable>> {
  static constexpr ClassInfo about{.name = u"TableWithOwnRules"};
  using Implements::Implements;
  // A success code with a null result, which differs from an enumeration that is empty.
  HRESULT get_Subtypes(IUnknown** subtypes) noexcept override {
    *subtypes = nullptr;
    return S_FALSE;
  }
  // Refusing the other methods shows that get_Subtypes is enough for the validator to recognize
  // such a table.
  HRESULT get_HasSubtype(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_DefaultSubtypeCode(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT put_DefaultSubtypeCode(int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT get_DefaultValue(int32_t, BSTR, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT put_DefaultValue(int32_t, BSTR, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Domain(int32_t, BSTR, IDomain**) noexcept override { return E_NOTIMPL; }
  HRESULT putref_Domain(int32_t, BSTR, IDomain*) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubtypeFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_SubtypeFieldName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubtypeFieldIndex(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubtypeName(int32_t, BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT AddSubtype(int32_t, BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteSubtype(int32_t) noexcept override { return E_NOTIMPL; }
};

// The kind of file is Older unless a derived fixture chooses another, so tests on this fixture run
// without a catalog.
struct RulesTest : PipesTest {
  explicit RulesTest(Kind kind = Kind::Older) : PipesTest(kind) {}
  // These lines come from the domain of the field Size, once for each subtype. No row is stored
  // for them.
  const Lines kOwnDomains = {"1 Size Small", "2 Size Small"};

  using Counts = std::pair<int64_t, int64_t>;
  // An attribute rule takes one row in each of the two tables, so unequal counts would mean that
  // half of a rule was left behind.
  Counts storedRows() const {
    return {count(openTable(workspace, u"vorn_ValidationRules")), count(openTable(workspace, u"vorn_AttributeRules"))};
  }
  // Makes the second insert of a rule fail if another rule has its domain.
  void allowEachDomainOnce() const {
    // The row in vorn_ValidationRules is written first and meets no obstacle. The one in
    // vorn_AttributeRules then fails, so a test can see whether the first is taken back.
    runAsOtherTool(folder.file(), "CREATE UNIQUE INDEX once ON vorn_AttributeRules (DomainName)");
  }
  Lines rulesOfField(const char16_t* name) const {
    Ref<IEnumRule> rules;
    check(validation()->get_RulesByField(BString(name), rules.out()));
    return linesOf(rules);
  }
  static Ref<IAttributeRule> lookUp(const Ref<IValidationImpl>& validator, int32_t subtype, const char16_t* field) {
    Ref<IAttributeRule> rule;
    const HRESULT result =
        query<IAttributeRuleLookup>(validator)->GetAttributeRule(subtype, BString(field), rule.out());
    // Finding nothing is no error: it gives S_FALSE and a null rule.
    EXPECT_EQ(result, rule ? S_OK : S_FALSE);
    return rule;
  }
};

// In a file with a catalog, the validator reads and writes its rules through the class's description.
struct RulesInFilesTest : RulesTest, testing::WithParamInterface<Kind> {
  RulesInFilesTest() : RulesTest(GetParam()) {}
};
INSTANTIATE_FOR_EACH_KIND(RulesInFilesTest);

// Follows rules through replacement, reopening and deletion, and checks the listed rules and the
// stored rows against each other.
TEST_P(RulesInFilesTest, RulesSurviveAddReplaceDeleteAndReopen) {
  addRule(kService, u"Material", u"Metals");
  addRule(kMain, u"Size", u"Small");
  // Field names are compared without regard to case, so this replaces the rule for Size and the
  // count stays at 2.
  const auto large = addRule(kMain, u"SIZE", u"Large");
  EXPECT_EQ(storedRows(), Counts(2, 2));
  // The first rule listed is the one for subtype 1. It must carry the id that was written back to
  // the object passed to AddRule.
  EXPECT_EQ(ask(*ask(*ask(*validation(), &IValidation::get_Rules), &IEnumRule::Next), &IRule::get_ID),
            ask(*large, &IRule::get_ID));
  // "2 Size Small" is not stored but comes from the field. The name SIZE is kept as it was given
  // until the file is opened again.
  const Lines added = {"1 SIZE Large", "2 Material Metals", "2 Size Small"};
  EXPECT_EQ(rulesOf(pipes), added);
  reopen();
  const bool hasCatalog = GetParam() != Kind::Older;
  const Lines described = {"1 Size Large", "2 Material Metals", "2 Size Small"};  // with the field's own name
  EXPECT_EQ(rulesOf(pipes), hasCatalog ? described : added);

  EXPECT_EQ(validation()->DeleteRule(large.get()), S_OK) << lastError();
  const Lines left = {"1 Size Small", "2 Material Metals", "2 Size Small"};
  EXPECT_EQ(rulesOf(pipes), left) << "the field's own domain applies again";
  // The rule is already gone. With a catalog a second deletion still succeeds, and without one it
  // fails.
  EXPECT_EQ(validation()->DeleteRule(large.get()), hasCatalog ? S_OK : E_FAIL);
  reopen();
  EXPECT_EQ(rulesOf(pipes), left);
  // Removes the rule for Material, the last stored one, so just the field's own domains remain.
  EXPECT_EQ(query<IValidationImpl>(pipes)->DeleteSubtypeRules(kService), S_OK) << lastError();
  EXPECT_EQ(rulesOf(pipes), kOwnDomains);
  EXPECT_EQ(storedRows(), Counts(0, 0));
}

TEST_P(RulesInFilesTest, RulesCanBeCopiedToAnotherWorkspace) {
  addRule(kMain, u"Material", u"Metals");
  addRule(kMain, u"Size", u"Large");
  addRule(kService, u"Material", u"Metals");
  const Lines all = rulesOf(pipes);
  const auto other = newWorkspaceOf(Kind::Older, folder.file("other.db"));
  // The domains must be there first, because AddRule refuses a rule whose domain is missing.
  for (const char16_t* name : {u"Large", u"Metals"}) addDomain(other, domain(name));
  const auto copy = newTable(other, u"Pipes", pipeFields());
  addSubtypes(copy, u"Main", u"Service");
  const auto copied = query<IValidation>(copy);
  // This rule is later replaced by "2 Size Small" from the source, so the lists can still end up
  // equal.
  check(copied->AddRule(newRule(kService, u"Size", u"Large").get()));  // the others get other ids than in the original
  // The source also lists rules that come from a field's domain. They are added like the others.
  for (const auto& rule : itemsOf(ask(*validation(), &IValidation::get_Rules)))
    EXPECT_EQ(copied->AddRule(rule.get()), S_OK) << lastError();
  EXPECT_EQ(rulesOf(copy), all);

  Ref<IEnumRule> ofSize;
  check(validation()->get_RulesByField(BString(u"Size"), ofSize.out()));
  const auto size = ask(*ofSize, &IEnumRule::Next);
  // A rule's id has meaning only within its own workspace. Here the call must fail instead of
  // deleting whichever rule has that number.
  EXPECT_EQ(copied->DeleteRule(size.get()), E_FAIL) << "its id belongs to another rule there";
  EXPECT_EQ(validation()->DeleteRule(size.get()), S_OK) << lastError();
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Material Metals", "1 Size Small", "2 Material Metals", "2 Size Small"}));
  // Neither the refused deletion nor the one in the source may change the copy.
  EXPECT_EQ(rulesOf(copy), all);
}

TEST_P(RulesInFilesTest, OneObjectCanAddSeveralRules) {
  const auto rule = addRule(kMain, u"Size", u"Large");
  // The object is changed after it was added. The validator must not see this in the rule for Size
  // that it already has, as the next list shows.
  check(rule->put_FieldName(BString(u"Material")));
  check(rule->put_DomainName(BString(u"Metals")));
  EXPECT_EQ(validation()->AddRule(rule.get()), S_OK) << lastError();
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Material Metals", "1 Size Large", "2 Size Small"}));
  // The deletion applies to the rule that the object added last, the one for Material. Size Large
  // stays.
  EXPECT_EQ(validation()->DeleteRule(rule.get()), S_OK) << lastError();
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Size Large", "2 Size Small"}));

  // It can also add one to a class in another file, and then delete its rule here.
  const auto newer = newTable(newWorkspaceOf(Kind::Newer, folder.file("newer.db")), u"Pipes", pipeFields());
  check(rule->put_FieldName(BString(u"Size")));
  check(rule->put_DomainName(BString(u"Small")));
  EXPECT_EQ(validation()->AddRule(rule.get()), S_OK) << lastError();
  // The second AddRule gives the object a rule in another file. The deletion on the next line must
  // still find the one here.
  EXPECT_EQ(query<IValidation>(newer)->AddRule(rule.get()), S_OK) << lastError();
  EXPECT_EQ(validation()->DeleteRule(rule.get()), S_OK) << lastError();
  check(rule->put_DomainName(BString(u"Large")));
  EXPECT_EQ(validation()->AddRule(rule.get()), S_OK) << lastError();

  // An object taken from the list must be as reusable as one that the test created: it is deleted,
  // changed, added again and deleted again.
  const auto listed = query<IAttributeRule>(ask(*ask(*validation(), &IValidation::get_Rules), &IEnumRule::Next));
  EXPECT_EQ(validation()->DeleteRule(listed.get()), S_OK) << lastError();
  check(listed->put_DomainName(BString(u"Small")));
  EXPECT_EQ(validation()->AddRule(listed.get()), S_OK) << lastError();
  EXPECT_EQ(validation()->DeleteRule(listed.get()), S_OK) << lastError();
  EXPECT_EQ(storedRows(), Counts(0, 0));
}

TEST_F(RulesTest, QueriesSelectByFieldAndSubtype) {
  addRule(kService, u"Material", u"Metals");
  EXPECT_EQ(rulesOf(pipes, kService), (Lines{"2 Material Metals", "2 Size Small"}));
  // An unknown subtype gives an empty list and not an error.
  EXPECT_EQ(rulesOf(pipes, 7), Lines{});
  EXPECT_EQ(rulesOfField(u"size"), kOwnDomains);
  // A field name may be qualified by its table and may differ in case, as the line above shows. An
  // unknown or empty name matches nothing.
  EXPECT_EQ(rulesOfField(u"Pipes.Material"), Lines{"2 Material Metals"});
  EXPECT_EQ(rulesOfField(u"Colour"), Lines{});
  EXPECT_EQ(rulesOfField(u""), Lines{});
}

TEST_P(RulesInFilesTest, ARuleMayPrecedeItsSubtype) {
  // Subtype 3 does not exist yet. The rule is accepted and must still be there after the file is
  // opened again.
  addRule(3, u"Size", u"Large");
  reopen();
  EXPECT_EQ(rulesOf(pipes, 3), Lines{"3 Size Large"});
  check(query<IClassSubtypes>(pipes)->AddSubtype(3, BString(u"Drain")));
  // Large (10 to 100) rejects 5 and accepts 50. The field's own domain would do the opposite, so
  // the result shows which of them is used.
  const int64_t small = addPipe(3, 5);
  addPipe(3, 50);
  EXPECT_EQ(invalidIds(pipes), Oids{small});
}

TEST_P(RulesInFilesTest, EveryKindOfChangeShowsAtOnce) {
  // With Small (1 to 10) on Size, 5 is valid and 50 is not. The material wood plays no part until
  // a rule for Metals exists.
  const int64_t small = addPipe(kMain, 5), large = addPipe(kMain, 50, u"wood");
  const auto subtypes = query<IClassSubtypes>(pipes);
  EXPECT_EQ(invalidIds(pipes), Oids{large});
  // Assigning Large to the subtype turns the results around: 5 is now too small and 50 fits.
  check(subtypes->putref_Domain(kMain, BString(u"Size"), domain(u"Large").get()));
  EXPECT_EQ(invalidIds(pipes), Oids{small});
  // Widening Large to 1 to 100 makes both sizes valid, without a change to any rule.
  check(query<IWorkspaceDomains>(workspace)->AlterDomain(newRange(u"Large", 1, 100).get()));
  EXPECT_EQ(invalidIds(pipes), Oids{});

  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  // The new rule applies inside the open transaction, where wood is no member of Metals. After the
  // abort it must be gone from the validator as well as from the file.
  addRule(kMain, u"Material", u"Metals");
  EXPECT_EQ(invalidIds(pipes), Oids{large});
  check(transactions->AbortTransaction());
  EXPECT_EQ(invalidIds(pipes), Oids{});

  // Changes the stored rule behind the validator's back. With Small, size 50 fails again.
  check(runSql(workspace, u"UPDATE vorn_AttributeRules SET DomainName = 'Small'"));
  EXPECT_EQ(invalidIds(pipes), Oids{large});
  // Deleting a subtype takes its rules along, and deleting the field Size removes the last one.
  check(subtypes->DeleteSubtype(kMain));
  EXPECT_EQ(rulesOf(pipes), Lines{"2 Size Small"});
  check(pipes->DeleteField(fieldOf(pipes, u"Size").get()));
  EXPECT_EQ(rulesOf(pipes), Lines{});
}

TEST_P(RulesInFilesTest, ARuleOfAnotherConnectionShowsAtOnce) {
  const auto row = getRow(pipes, addPipe(kMain, 50));
  EXPECT_NE(messageOf(row), "");
  // Opened through another factory class, so that the change comes from a separate connection.
  const auto other = openTable(openWorkspace(folder.file(), CLSID_ScratchWorkspaceFactory), u"Pipes");
  check(query<IValidation>(other)->AddRule(newRule(kMain, u"Size", u"Large").get()));
  // The row and its table were opened before the change, yet they must use the new rule.
  EXPECT_EQ(messageOf(row), "");

  // While the other connection holds the exclusive lock, this one may not change any rule.
  check(query<ISchemaLock>(other)->ChangeSchemaLock(vornExclusiveSchemaLock));
  EXPECT_EQ(validation()->AddRule(newRule(kMain, u"Size", u"Small").get()), error::LockRefused);
}

TEST_F(RulesTest, AnUnstoredRuleIsDeletedByItsSubtypeAndField) {
  const auto fixed = sizeField(u"Bore");
  // A fixed domain may not be taken off, so the first deletion below is refused.
  check(fixed->put_DomainFixed(VARIANT_TRUE));
  check(pipes->AddField(fixed.get()));
  EXPECT_EQ(validation()->DeleteRule(newRule(kMain, u"Bore", u"Small").get()), E_FAIL);
  // Material has no rule for Main, so there is nothing to delete.
  EXPECT_EQ(validation()->DeleteRule(newRule(kMain, u"Material", u"Metals").get()), E_FAIL);
  // The rule passed in was never added and has no id, so it is matched by subtype and field.
  // Afterwards Service no longer has the domain Small on Size, while Main keeps it.
  EXPECT_EQ(validation()->DeleteRule(newRule(kService, u"Size", u"Small").get()), S_OK) << lastError();
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Bore Small", "1 Size Small", "2 Bore Small"}));
}

TEST_P(RulesInFilesTest, RefusesRulesThatItCannotKeep) {
  // Relationship rules belong to a relationship class, so a table refuses to add or delete them.
  const auto relationshipRule = create<IRule>(CLSID_RelationshipRule);
  EXPECT_EQ(validation()->AddRule(relationshipRule.get()), E_INVALIDARG);
  EXPECT_EQ(validation()->DeleteRule(relationshipRule.get()), E_INVALIDARG);
  EXPECT_EQ(validation()->AddRule(newRule(kMain, u"Colour", u"Metals").get()), error::FieldNotFound);
  EXPECT_EQ(validation()->AddRule(newRule(kMain, u"Size", u"Huge").get()), error::DatasetNotFound);
  EXPECT_EQ(validation()->AlterRule(newRule(kMain, u"Size", u"Large").get()), error::RuleNotAlterable);
  EXPECT_EQ(lastError(), "Altering this type of validation rule is not supported.");
  // None of the refused calls may leave a row in either table.
  EXPECT_EQ(storedRows(), Counts(0, 0));
}

TEST_P(RulesInFilesTest, AFailedReplacementKeepsTheOldRuleEvenInTheCallersTransaction) {
  addRule(kMain, u"Size", u"Large");
  addRule(kService, u"Material", u"Metals");
  // Loaded before the failure, so it can show that the rules in memory are kept too.
  const auto validator = newValidator(pipes);
  // Large and Metals are stored once each at this point, so the unique index can be created.
  allowEachDomainOnce();

  check(query<ITransactions>(workspace)->StartTransaction());
  // Adding this would replace Size Large. Metals is already in use by the rule for Service, so the
  // insert hits the unique index after the replacement has begun.
  const auto rule = newRule(kMain, u"Size", u"Metals");
  EXPECT_EQ(query<IValidation>(validator)->AddRule(rule.get()), error::DatabaseError);
  // The caller's transaction must still be open and fit to commit. Had the failed call left part
  // of its work, this would make it permanent.
  check(query<ITransactions>(workspace)->CommitTransaction());
  // An id of -1 marks a rule that is not stored, so the failed call must not leave a number
  // behind.
  EXPECT_EQ(ask(*rule, &IRule::get_ID), -1);
  const Lines before = {"1 Size Large", "2 Material Metals"};
  // This is the validator that failed, and the next line loads a new one from the file. Both list
  // stored rules only, so "2 Size Small" is absent.
  EXPECT_EQ(rulesOf(validator), before);
  EXPECT_EQ(rulesOf(newValidator(pipes)), before);
  EXPECT_EQ(storedRows(), Counts(2, 2));
}

TEST_F(RulesTest, WithoutAtomicChangesTheValidatorEndsOnlyItsOwnTransaction) {
  const auto plain = make<WorkspaceWithoutAtomicChanges, IWorkspace>(workspace, 0);
  const auto validator = query<IValidation>(newValidator(pipes, plain));
  const auto transactions = query<ITransactions>(workspace);
  allowEachDomainOnce();
  const auto large = newRule(kMain, u"Size", u"Large");
  EXPECT_EQ(validator->AddRule(large.get()), S_OK) << lastError();
  // Large is already used by the rule for Main, so the insert fails. No transaction is open, so
  // the validator has to roll back one of its own, which leaves one rule.
  EXPECT_EQ(validator->AddRule(newRule(kService, u"Size", u"Large").get()), error::DatabaseError);
  // The error text must outlive the rollback.
  EXPECT_NE(lastError(), "");
  EXPECT_EQ(storedRows(), Counts(1, 1));

  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // The caller's transaction is open now, so the validator must work within it and not commit it.
  EXPECT_EQ(validator->DeleteRule(large.get()), S_OK) << lastError();
  EXPECT_EQ(storedRows(), Counts(0, 0));
  // Succeeds only if the transaction is still open, and brings the deleted rule back.
  EXPECT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(storedRows(), Counts(1, 1));
}

TEST_P(RulesInFilesTest, ADeletedFieldLeavesNoRuleBehind) {
  // Spelled differently from the field, yet it must go with the field all the same.
  addRule(kMain, u"MATERIAL", u"Metals");
  addRule(kService, u"Material", u"Metals");
  addRule(kService, u"Size", u"Large");
  check(pipes->DeleteField(fieldOf(pipes, u"Material").get()));
  EXPECT_EQ(storedRows(), Counts(1, 1));
  // A new field of the same name must not pick up rules that were meant for the old one.
  check(pipes->AddField(newField(u"Material", vornFieldTypeString).get()));
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Size Small", "2 Size Large"}));
}

TEST_F(RulesTest, ATableThatSuppliesItsOwnRulesHasNoStoredOnes) {
  addRule(kMain, u"Material", u"Metals");
  const auto table = make<TableWithOwnRules, ITable>(pipes, Wrapping{});
  // The stored rule for Material is left out, because the table is asked for its rules instead.
  EXPECT_EQ(rulesOf(newValidator(table)), kOwnDomains);
  // Hides the interface for the rest of the test. The plain table then lists its fields' domains
  // as well.
  const Without<IWorkspaceTableNaming> withoutSystemTables(workspace);
  EXPECT_EQ(rulesOf(newValidator(pipes)), kOwnDomains);
}

TEST_F(RulesTest, AFailedLoadMakesNoRowValid) {
  addRule(kMain, u"Size", u"Large");
  // Size 1 satisfies the field's own Small but not the stored rule Large. Falling back to the
  // field's domain after a failed load would pass this row.
  const auto row = getRow(pipes, addPipe(kMain, 1));
  // One validator has loaded its rules once and the other has never been initialized.
  const auto loaded = newValidator(pipes), empty = create<IValidationImpl>(CLSID_ObjectClassValidator);
  const int32_t id = ask(*query<IObjectClass>(pipes), &IObjectClass::get_ObjectClassID);
  const Without<IWorkspaceOpen> unreadable(workspace);
  EXPECT_EQ(loaded->Refresh(), E_NOINTERFACE);
  for (const auto& validator : {loaded, empty})
    EXPECT_EQ(validator->Init(workspace.get(), pipes.get(), id), E_NOINTERFACE);
  VARIANT_BOOL valid = VARIANT_TRUE;
  // The failed calls must leave the loaded rules in place, so the row is still judged by Large and
  // found invalid.
  EXPECT_EQ(loaded->ValidateRow(row.get(), nullptr, &valid), S_OK) << lastError();
  EXPECT_EQ(valid, VARIANT_FALSE);
  // Without any loaded rules the validator must return an error and not a verdict.
  EXPECT_EQ(empty->ValidateRow(row.get(), nullptr, &valid), E_UNEXPECTED);
}

TEST_P(RulesInFilesTest, UndoRevertsAChangeOfRules) {
  const auto large = addRule(kMain, u"Size", u"Large");
  const Lines before = rulesOf(pipes);
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  // Both changes below fall within one operation, so a single undo has to take back the new rule
  // and restore the deleted one.
  check(session->StartEditOperation());
  addRule(kMain, u"Material", u"Metals");
  EXPECT_EQ(validation()->DeleteRule(large.get()), S_OK) << lastError();
  check(session->StopEditOperation());
  EXPECT_EQ(rulesOf(pipes), (Lines{"1 Material Metals", "1 Size Small", "2 Size Small"}));
  check(session->UndoEditOperation());
  EXPECT_EQ(rulesOf(pipes), before);
  // VARIANT_FALSE ends the session without saving its edits.
  check(session->StopEditing(VARIANT_FALSE));
}

TEST_F(RulesTest, SqlAndTheSchemaCachesLoadTheSameRules) {
  const auto added = newRule(kService, u"Material", u"Metals");
  check(added->put_Category(7));
  // The apostrophe would break an SQL statement that quoted the text carelessly.
  check(added->put_HelpString(BString(u"It's metal")));
  check(validation()->AddRule(added.get()));
  // Gives each class a rule of another type that has no row in vorn_AttributeRules. Loading must
  // pass over it, so one line is still expected.
  check(
      runSql(workspace, u"INSERT INTO vorn_ValidationRules (RuleType, ClassID) SELECT 5, ID FROM vorn_ObjectClasses"));
  const auto expectLoaded = [&](const Ref<IValidationImpl>& validator) {
    // A failed ASSERT_EQ leaves just this lambda, but that is enough to keep the null rule below
    // from being used.
    ASSERT_EQ(rulesOf(validator), Lines{"2 Material Metals"});
    const auto rule = lookUp(validator, kService, u"Pipes.material");
    EXPECT_EQ(ask(*rule, &IRule::get_ID), ask(*added, &IRule::get_ID));
    EXPECT_EQ(ask(*rule, &IRule::get_Category), 7);
    EXPECT_EQ(ask(*rule, &IRule::get_HelpString).str(), u"It's metal");
    EXPECT_FALSE(lookUp(validator, kMain, u"Material"));
  };
  expectLoaded(newValidator(pipes));

  const auto withoutQueries = make<WorkspaceWithoutQueries, IWorkspace>(workspace, 0);
  const auto validator = create<IValidationImpl>(CLSID_ObjectClassValidator);
  const int32_t id = ask(*query<IObjectClass>(pipes), &IObjectClass::get_ObjectClassID);
  // Fails as long as the caches are off, which proves that this workspace cannot be queried. The
  // success below must then be due to the caches.
  EXPECT_EQ(validator->Init(withoutQueries.get(), pipes.get(), id), E_NOINTERFACE);
  MerivalUtil::AutoWorkspaceSchemaCache caching;
  check(caching.Activate(u"rules", query<IWorkspaceSchemaCacheImpl>(workspace).get()));
  EXPECT_EQ(validator->Init(withoutQueries.get(), pipes.get(), id), S_OK) << lastError();
  expectLoaded(validator);
  // Added while the caches are active. A validator created now must see it, so the cached copy may
  // not be out of date.
  addRule(kService, u"Size", u"Large");
  EXPECT_EQ(rulesOf(newValidator(pipes)), (Lines{"2 Material Metals", "2 Size Large"}));
}

struct RulesInCatalogTest : RulesTest {
  RulesInCatalogTest() : RulesTest(Kind::Newer) {}
  // Follows the links of type DomainInDataset to the items at their destination and returns the
  // names of those domains.
  Lines relatedDomains() const {
    return rowsIn(folder.file(),
                  "SELECT domain.Name FROM GDB_ItemRelationships AS link "
                  "JOIN GDB_ItemRelationshipTypes AS type ON link.Type = type.UUID AND type.Name = 'DomainInDataset' "
                  "JOIN GDB_Items AS domain ON domain.UUID = DestID");
  }
};

TEST_F(RulesInCatalogTest, TheClassIsRelatedToTheDomainsThatItUses) {
  // The field Size already relates the class to Small before a rule is stored.
  EXPECT_EQ(relatedDomains(), Lines{"Small"});
  const auto metals = addRule(kMain, u"Material", u"Metals");
  addRule(kService, u"Material", u"Metals");
  addRule(kMain, u"Size", u"Large");
  EXPECT_EQ(relatedDomains(), (Lines{"Large", "Metals", "Small"}));
  // Replaces the rule for Large, which nothing else uses, so its relation goes. Small is already
  // related and must not appear twice.
  const auto small = addRule(kMain, u"Size", u"Small");
  EXPECT_EQ(relatedDomains(), (Lines{"Metals", "Small"}));
  EXPECT_EQ(validation()->DeleteRule(small.get()), S_OK) << lastError();
  EXPECT_EQ(validation()->DeleteRule(metals.get()), S_OK) << lastError();
  EXPECT_EQ(relatedDomains(), (Lines{"Metals", "Small"})) << "the field and the other subtype still use them";
  // Removes the last use of Metals, and its relation with it.
  EXPECT_EQ(query<IValidationImpl>(pipes)->DeleteSubtypeRules(kService), S_OK) << lastError();
  EXPECT_EQ(relatedDomains(), Lines{"Small"});

  // A validator loads the rules from the description even while the schema caches are in use.
  addRule(kService, u"Material", u"Metals");
  MerivalUtil::AutoWorkspaceSchemaCache caching;
  check(caching.Activate(u"rules", query<IWorkspaceSchemaCacheImpl>(workspace).get()));
  EXPECT_EQ(rulesOf(newValidator(pipes)), Lines{"2 Material Metals"});
}

TEST_F(RulesTest, ChangesInMemoryLastUntilTheNextLoad) {
  const auto validator = newValidator(pipes);
  // AddAttributeRule, ReplaceFieldRule and RemoveFieldRule change just the list that this
  // validator holds, and nothing is stored.
  check(validator->AddAttributeRule(newRule(0, u"Size", u"Small").get()));
  check(validator->AddAttributeRule(newRule(0, u"Material", u"Metals").get()));
  // Takes the place of the rule for Size although the subtype and the case of the name differ.
  check(validator->ReplaceFieldRule(newRule(3, u"size", u"Large").get()));
  EXPECT_EQ(rulesOf(validator), (Lines{"0 Material Metals", "3 size Large"}));
  check(validator->RemoveFieldRule(BString(u"MATERIAL")));
  // The rule of subtype 3 stays, although its field name matches apart from case.
  check(validator->RemoveFieldRule(BString(u"Size")));
  EXPECT_EQ(rulesOf(validator), Lines{"3 size Large"});
  // The class rules come from the fields' own domains and are unaffected by the changes above.
  EXPECT_EQ(linesOf(ask(*validator, &IValidationImpl::get_ClassRules)), kOwnDomains);
  // Loads the stored rules again. There are none, so the list becomes empty.
  check(validator->Refresh());
  EXPECT_EQ(rulesOf(validator), Lines{});
}

}  // namespace
}  // namespace vorn::stored
