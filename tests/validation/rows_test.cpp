// Validating rows, and the log.
#include <unistd.h>

#include <random>
#include <regex>

#include <vorn/class_extensions.h>

#include "core/schema/field_lookup.h"
#include "selections/wrapped_table.h"
#include "validation/pipes.h"

namespace vorn {

// Rejects pipes of lead.
class LeadBan final : public Implements<LeadBan, IClassExtensionValidation> {
 public:
  // The test stores this id with the table and later registers a maker for it, so both sides must
  // use the same constant.
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0000-4000-8000-0000000000E1"}, .name = u"LeadBan"};
  HRESULT ValidateRow(IRow* row, BSTR* message) noexcept override {
    // Position 3 is Material in pipeFields, so the extension fits only tables that are built from
    // those fields.
    const Variant material = stored::valueOf(Ref<IRow>(row), 3);
    // An empty message means that the row is accepted. The result code is not used to report a bad
    // row.
    return answer(message, view(material.bstrVal) == u"lead" ? u"No lead." : std::u16string_view());
  }
  HRESULT ValidateField(IRow* row, BSTR field, BSTR* message) noexcept override {
    // For other fields it returns S_OK without touching the message.
    return view(field) == u"Material" ? ValidateRow(row, message) : S_OK;
  }
};

}  // namespace vorn

namespace vorn::stored {
namespace {

struct SelectingTable final : Implements<SelectingTable, Extends<WrappedTable>> {
  static constexpr ClassInfo about{.name = u"SelectingTable"};
  using Implements::Implements;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override {
    // Select goes straight to the inner table. Other calls keep the behaviour of WrappedTable,
    // including failCall, which the cursor test relies on.
    return inner_->Select(filter, type, option, container, selection);
  }
};

struct RowValidationTest : PipesTest {
  // Returns the names of the fields that IValidate::Validate reports, in the order reported.
  static Lines invalidFieldsOf(const Ref<IRow>& row) {
    Lines names;
    for (const auto& name : namesOf(ask(*query<IValidate>(row), &IValidate::Validate))) names.push_back(toUtf8(name));
    return names;
  }
  Ref<ISelectionSet> select(const Ref<IQueryFilter>& filter) const {
    Ref<ISelectionSet> selection;
    check(pipes->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
    return selection;
  }
  // Replaces each time of day with T.
  std::string log() const { return std::regex_replace(fileContent(logPath()), std::regex(R"(\d\d:\d\d:\d\d)"), "T"); }
  // Builds the text that one run leaves in the log, with T for the times, as log() returns it.
  // Each entry in lines must bring its own space and line break, and an empty string stands for a
  // run without invalid rows.
  static std::string block(const std::string& lines, int validated, int invalid) {
    return "Class name - Pipes:\n Validation started: T\n\n ObjectID:Error \n" + lines + "\n " +
           std::to_string(validated) + " Features were validated \n " + std::to_string(invalid) +
           " Features are invalid \n Validation finished: T\n\n";
  }
};

// The loop works out for each row which fields and rules should fail, then compares the single-row
// calls with that. After it, the calls for a table, a selection and a set must find the same rows.
TEST_F(RowValidationTest, EveryWayToValidateAgreesWithAPlainModel) {
  addRule(kMain, u"Size", u"Large");
  addRule(kMain, u"Material", u"Metals");
  // The seed is fixed and the generator's sequence is set by the C++ standard, so each run sees
  // the same rows.
  std::mt19937 random(14);
  Oids invalid, invalidEven;
  check(query<ITransactions>(workspace)->StartTransaction());
  for (int i = 0; i < 300; ++i) {
    // Of the remainders 0 to 10, 0 to 4 give kind 1, 5 to 9 give kind 2, and 10 gives kind 3,
    // which is no subtype. Sizes run from 0 to 19 and so cross the bounds of both domains.
    const int32_t kind = 1 + random() % 11 / 5, size = random() % 20;
    const bool isNull = random() % 8 == 0, isWood = random() % 4 == 0;
    const int64_t oid = addPipe(kind, isNull ? Variant() : Variant(size), isWood ? u"wood" : u"iron");
    Lines fields, rules;
    if (kind == 3) {
      // With an unknown subtype each field but the object id counts as invalid, yet no rule is
      // broken, because none applies to that code.
      fields = {"Kind", "Size", "Material"};
    } else {
      // Null passes. Main uses Large (10 to 100), so sizes below 10 fail. Service keeps Small (1
      // to 10), so 0 and 11 to 19 fail. Size 10 is valid for both.
      if (!isNull && (kind == kMain ? size < 10 : size < 1 || size > 10)) {
        fields.push_back("Size");
        rules.push_back(kind == kMain ? "1 Size Large" : "2 Size Small");
      }
      if (kind == kMain && isWood) {
        fields.push_back("Material");
        // Rules are sorted by field name within a subtype, so Material goes before Size. The
        // fields keep the order of the table, with Size first.
        rules.insert(rules.begin(), "1 Material Metals");
      }
    }
    if (!fields.empty()) invalid.push_back(oid);
    if (!fields.empty() && oid % 2 == 0) invalidEven.push_back(oid);

    const auto row = getRow(pipes, oid);
    Ref<IEnumRule> ofField;
    check(query<IValidate>(row)->GetBrokenRulesForField(BString(u"Kind"), ofField.out()));
    EXPECT_EQ(invalidFieldsOf(row), fields) << oid;
    EXPECT_EQ(brokenRulesOf(row), rules) << oid;
    // Asking for the subtype field returns the broken rules of the whole row.
    EXPECT_EQ(linesOf(ofField), rules) << oid;
    // The message names the field of the first broken rule. When Size and Material both fail, that
    // is Material, the last entry in fields.
    const std::string start = kind == 3 ? "Invalid subtype code." : fields.empty() ? "" : "Field " + fields.back();
    // For a valid row the expected start is empty, and comparing one character with it proves that
    // the whole message is empty.
    EXPECT_EQ(messageOf(row).substr(0, start.empty() ? 1 : start.size()), start) << oid;
  }
  check(query<ITransactions>(workspace)->CommitTransaction());
  ASSERT_GT(invalid.size(), 100u) << "more than a selection holds as rows";

  // The filter fetches just OBJECTID, while the rules need Kind, Size and Material. The validator
  // must read those as well, but must not change the caller's filter, which is checked below.
  const auto even = where(u"OBJECTID % 2 = 0", u"OBJECTID");
  EXPECT_EQ(invalidIds(pipes), invalid);
  EXPECT_EQ(invalidIds(pipes, even), invalidEven);
  EXPECT_EQ(ask(*even, &IQueryFilter::get_SubFields).str(), u"OBJECTID");
  Ref<ISelectionSet> selection;
  ASSERT_EQ(validation()->ValidateSelection(select(even).get(), workspace.get(), selection.out()), S_OK) << lastError();
  EXPECT_EQ(selectedIds(selection), invalidEven);
  Ref<ISet> set;
  ASSERT_EQ(validation()->ValidateSet(setOf(rowsOf(pipes)).get(), set.out()), S_OK) << lastError();
  EXPECT_EQ(sortedIds(set), invalid);
}

TEST_F(RowValidationTest, AClassWithoutSubtypesUsesItsFieldsOwnDomains) {
  const auto valves = newTable(
      workspace, u"Valves",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Deleted", vornFieldTypeInteger), sizeField()}));
  // Size 10 is the upper bound of Small and still valid, while 11 in the next row is not.
  insert(valves, {{}, 99, 10});
  const int64_t wide = insert(valves, {{}, 99, 11});
  // Read while Deleted still stands before Size, so this row keeps the old layout.
  const auto held = getRow(valves, wide);
  // Size moves from position 2 to position 1. If the held row were read by the new position, the
  // message would show 99 instead of 11.
  check(valves->DeleteField(fieldNamed(*ask(*valves, &ITable::get_Fields), u"Deleted").get()));
  EXPECT_EQ(invalidIds(valves), Oids{wide});
  for (const auto& row : {held, getRow(valves, wide)})
    EXPECT_EQ(messageOf(row), "Field Size attribute value 11 is not within range of 1 and 10 of range domain Small.");
}

TEST_F(RowValidationTest, TheObjectIdNeedNotBeTheFirstField) {
  const auto valves = newTable(workspace, u"Valves",
                               newFields({sizeField(), newField(u"OBJECTID", vornFieldTypeOID), sizeField(u"Depth")}));
  // Both sizes are 11 and lie on either side of the object id, so skipping the first field instead
  // of the object id would miss one.
  EXPECT_EQ(invalidFieldsOf(getRow(valves, insert(valves, {11, {}, 11}))), (Lines{"Size", "Depth"}));
}

TEST_F(RowValidationTest, TheClassExtensionIsAskedAfterTheAttributeRules) {
  const auto extensionId = create<IUID>(CLSID_UID);
  check(query<IUIDGuid>(extensionId)->SetGuid(LeadBan::about.clsid, 0));
  // The result replaces pipes, so addPipe and getRow work on Checked from here on. That table has
  // no subtypes, so kind 0 is no error.
  check(query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"Checked"), pipeFields().get(), nullptr,
                                                      extensionId.get(), nullptr, pipes.out()));
  const auto fine = getRow(pipes, addPipe(0, 5)), lead = getRow(pipes, addPipe(0, 5, u"lead")),
             both = getRow(pipes, addPipe(0, 50, u"lead"));
  VARIANT_BOOL valid = VARIANT_TRUE;
  // No maker for LeadBan is registered yet. The call must fail, since S_OK with valid set would
  // hide that the extension was never asked.
  EXPECT_EQ(query<IValidate>(fine)->ValidateWithMessage(nullptr, &valid), error::ClassExtensionNotLoaded)
      << "a missing extension must not pass for a valid row";
  EXPECT_NE(lastError().find("extension of Checked"), std::string::npos);

  static constexpr ClassRow kRows[] = {{u"LeadBan", LeadBan::about.clsid, classMaker<LeadBan>}};
  // While this object lives, the extension can be created by its id.
  const ObjectMap map(kRows);
  EXPECT_EQ(messageOf(fine), "");
  EXPECT_EQ(messageOf(lead), "No lead.");
  // The broken domain of Size is reported before the extension's "No lead."
  EXPECT_TRUE(messageOf(both).starts_with("Field Size"));
  // Size comes from the attribute rules and Material from the extension's ValidateField.
  EXPECT_EQ(invalidFieldsOf(both), (Lines{"Size", "Material"}));
  // The verdict is still given when the caller wants no message.
  EXPECT_EQ(query<IValidate>(lead)->ValidateWithMessage(nullptr, &valid), S_OK);
  EXPECT_EQ(valid, VARIANT_FALSE);
}

TEST_F(RowValidationTest, ANullSubtypeEndsTheRunAndIsNamed) {
  const int64_t first = addPipe(9, 5);
  // The second row has a null kind and ends the run. The third has an unknown code and would count
  // as invalid if the run went on.
  addPipe({}, 5);
  addPipe(9, 5);
  Ref<ISelectionSet> invalid;
  EXPECT_EQ(validation()->Validate(nullptr, nullptr, invalid.out()), error::SubtypeCodeNull);
  const std::string error = lastError();
  EXPECT_TRUE(error.find("Pipes") != error.npos && error.find('2') != error.npos) << error;
  // Rows found before the failure are still returned.
  EXPECT_EQ(selectedIds(invalid), Oids{first});
  // The row with the null code counts as validated but not as invalid, hence 2 and 1.
  EXPECT_EQ(log(), block("1 : Invalid subtype code. \n", 2, 1));
}

TEST_F(RowValidationTest, AValueThatWasNeverSetCountsAsNull) {
  addRule(kMain, u"Material", u"Metals");
  const auto older = getRow(pipes, addPipe(kMain, 5));
  // Size and Material are given no value at all. That must count as null, both before the row is
  // stored and after.
  const auto row = createRow(pipes, {{}, kMain});
  EXPECT_EQ(messageOf(row), "");
  check(row->Store());
  EXPECT_EQ(messageOf(row), "");
  EXPECT_EQ(brokenRulesOf(row), Lines{});

  const auto resultOf = [](const Ref<IRow>& checked) {
    VARIANT_BOOL valid = VARIANT_FALSE;
    return query<IValidate>(checked)->ValidateWithMessage(nullptr, &valid);
  };
  // Fetches only the object id and Kind, so the material is unknown, which is not the same as
  // null.
  const auto partial = next(search(pipes, where(u"", u"OBJECTID, Kind"), false));
  EXPECT_EQ(resultOf(partial), E_FAIL) << "an unknown value must not pass for a valid one";
  EXPECT_NE(lastError().find("Material"), std::string::npos);

  // The older row has no place for Depth, and its lack must not be treated as an unknown value.
  check(pipes->AddField(sizeField(u"Depth").get()));
  EXPECT_EQ(messageOf(older), "") << "the row was read before the field was added";
}

TEST_F(RowValidationTest, AFailingCursorOrAStrangeMemberIsNotTakenForTheEnd) {
  addPipe(kMain, 5);
  addPipe(kMain, 5);
  const auto table = make<SelectingTable, SelectingTable>(pipes, Wrapping{});
  const auto validator = query<IValidation>(newValidator(table->table()));
  // The failure strikes after one row has been validated, as the counts 1 and 0 in the log show.
  table->failCall(3);
  Ref<ISelectionSet> invalid;
  // The code of the failing call is passed on unchanged, and the log block is still completed.
  EXPECT_EQ(validator->Validate(nullptr, nullptr, invalid.out()), WrappedTable::kFailure);
  EXPECT_EQ(log(), block("", 1, 0));

  Ref<ISet> set;
  // The set holds a table where a row is expected.
  EXPECT_EQ(validation()->ValidateSet(setOf(std::vector{pipes}).get(), set.out()), E_NOINTERFACE);
  const auto valves = newTable(workspace, u"Valves", newFields({newField(u"OBJECTID", vornFieldTypeOID), sizeField()}));
  insert(valves, {{}, 10});
  // These are real rows, but of another class, so they get a different error from an object that
  // is no row.
  EXPECT_EQ(validation()->ValidateSet(setOf(rowsOf(valves)).get(), set.out()), E_INVALIDARG);
  Ref<ISelectionSet> ofValves;
  check(valves->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, ofValves.out()));
  EXPECT_EQ(validation()->ValidateSelection(ofValves.get(), nullptr, invalid.out()), E_INVALIDARG);
  // Neither failed call may leave a result behind.
  EXPECT_FALSE(set);
}

TEST_F(RowValidationTest, TheLogGetsOneBlockForEachRunAndOneLineForEachRow) {
  addRule(kMain, u"Material", u"Metals");
  addPipe(kMain, 5);
  // The value contains a line break followed by text in the form of a log entry. Unchanged, it
  // would look like an entry for a row 7.
  const auto forged = getRow(pipes, addPipe(kMain, 5, u"\u00E4\r\n7 : forged"));
  EXPECT_NE(messageOf(forged), "");
  // Validating a single row writes nothing to the log. Only the runs below do.
  EXPECT_FALSE(std::filesystem::exists(logPath()));

  invalidIds(pipes);
  Ref<ISet> none;
  // An empty set still gets a block of its own, with both counts at zero.
  check(validation()->ValidateSet(setOf(Rows{}).get(), none.out()));
  // The carriage return and the line feed each become one space, and the letter before them is
  // kept.
  EXPECT_EQ(log(), block("2 : Field Material attribute value \u00E4  7 : forged is not member of coded value domain "
                         "Metals. \n",
                         2, 1) +
                       block("", 0, 0));
  // Only the owner may read and write the log.
  EXPECT_EQ(std::filesystem::status(logPath()).permissions(), std::filesystem::perms{0600});
  EXPECT_EQ(query<IValidationImpl>(pipes)->ResetLog(), S_OK);
  // ResetLog empties the file but does not remove it.
  EXPECT_EQ(std::filesystem::file_size(logPath()), 0u);
}

TEST_F(RowValidationTest, ALinkAtTheLogsNameIsNotFollowedAndChangesNoResult) {
  const int64_t wide = addPipe(kMain, 50);
  const std::string target = folder.file("precious");
  // The temporary stream is closed at the end of this statement, so the text is on disk before the
  // links are made.
  std::ofstream(target) << "precious";
  // symlink and link take the same arguments, so one loop covers a symbolic link and a hard link.
  for (const auto plant : {::symlink, ::link}) {
    ASSERT_EQ(plant(target.c_str(), logPath().c_str()), 0);
    // The run must succeed with the same result even though it cannot use the log's name.
    EXPECT_EQ(invalidIds(pipes), Oids{wide});
    EXPECT_EQ(query<IValidationImpl>(pipes)->ResetLog(), S_OK);
    EXPECT_EQ(fileContent(target), "precious");
    // Removes the link and not its target, which frees the name for the next kind of link.
    std::filesystem::remove(logPath());
  }
}

}  // namespace
}  // namespace vorn::stored
