/*
 * Checks field names against the rules of a target workspace, and returns a renamed copy of the
 * fields with a list of errors. putref_ValidateWorkspace or putref_RuleSource first fills the
 * dictionary and character sets that the checks read. Validate and ValidateField then work on a
 * Draft, which holds new names until finish writes them into the cloned collection. CheckName only
 * evaluates a name and changes nothing.
 */
#include "schema/checker/field_checker.h"

#include <vorn/errors.h>

#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"
#include "schema/checker/field_errors.h"

namespace vorn {
namespace {

// Leaves quote as it was if the workspace names no such character. Only the first UTF-16 unit of
// the answer counts.
void readQuote(ISQLSyntax& syntax, vornSQLSpecialCharacters which, char16_t& quote) {
  BString text;
  if (hasValue(syntax.GetSpecialCharacter(which, text.out())) && !text.empty()) quote = text.view()[0];
}

// Collects field errors. The enumerator is created with the first one, so it is null if there are none.
class Findings {
 public:
  void add(int32_t index, vornFieldNameErrorType error) {
    if (error == vornFieldNameOK) return;
    if (!errors_) errors_ = make<FieldErrorEnum, IEnumFieldError>();
    check(query<IEnumFieldErrorImpl>(errors_)->Add(make<FieldError, IFieldError>(index, error).get()));
  }
  IEnumFieldError* detach() noexcept { return errors_.detach(); }

 private:
  Ref<IEnumFieldError> errors_;
};

}  // namespace

// --- The rules -----------------------------------------------------------------------------------------

FieldChecker::FieldChecker() {
  // A checker without a dictionary is never constructed, because check throws, and
  // putref_RuleSource refuses null. isKeyword relies on this and calls dictionary_ without a test.
  Ref<ISqlKeywordDictionary> dictionary;
  check(create(CLSID_SQLDictionary, dictionary));
  check(putref_RuleSource(dictionary.get()));
}

HRESULT FieldChecker::putref_RuleSource(ISqlKeywordDictionary* dictionary) noexcept {
  if (!dictionary) return E_POINTER;
  return guard([&] {
    BString invalid, invalidAtStart;
    if (const auto characters = query<ISqlInvalidCharacterDictionary>(dictionary)) {
      check(characters->get_InvalidCharacters(invalid.out()));
      check(characters->get_InvalidStartingCharacters(invalidAtStart.out()));
    }
    // Reached only after both reads succeeded, so a failing dictionary leaves the former rules in
    // force. The characters are copied here, while isKeyword asks the dictionary each time.
    ruleSet_ = {invalid.str(), invalidAtStart.str()};
    dictionary_ = dictionary;
  });
}

HRESULT FieldChecker::putref_InputWorkspace(IWorkspace* workspace) noexcept {
  inputWorkspace_ = workspace;
  return S_OK;
}

// Loads the workspace's keywords and invalid characters into the current dictionary, even if the caller
// supplied it, so that get_RuleSource shows the rules in effect.
HRESULT FieldChecker::putref_ValidateWorkspace(IWorkspace* workspace) noexcept {
  workspace_ = workspace;
  // Without name rules, storedName accepts every name as it is.
  nameRules_ = query<IWorkspaceNameRules>(workspace);
  // Quotes are refused only once the keywords and characters of the workspace are loaded. The
  // fallback to a new dictionary leaves this off.
  rejectsQuotes_ = false;
  const auto syntax = query<ISQLSyntax>(workspace);
  Ref<IEnumBSTR> words;
  return guard([&] {
    // Without a keyword list, a new dictionary replaces the current one, so that no keywords of an
    // earlier workspace stay in effect.
    if (!syntax || !hasValue(syntax->GetKeywords(words.out())) || !words)
      return putref_RuleSource(createOrThrow<ISqlKeywordDictionary>(CLSID_SQLDictionary).get());
    check(dictionary_->ClearAll());
    for (BString word; fetched(words->Next(word.out()));) check(dictionary_->AddKeyword(word));
    BString invalid, invalidAtStart;
    tolerate(syntax->GetInvalidCharacters(invalid.out()));
    tolerate(syntax->GetInvalidStartingCharacters(invalidAtStart.out()));
    if (const auto characters = query<ISqlInvalidCharacterDictionary>(dictionary_)) {
      check(characters->put_InvalidCharacters(invalid));
      check(characters->put_InvalidStartingCharacters(invalidAtStart));
      // Read back, so that ruleSet_ holds the characters as the dictionary reports them, not as
      // they were put.
      check(characters->get_InvalidCharacters(invalid.out()));
      check(characters->get_InvalidStartingCharacters(invalidAtStart.out()));
    }
    ruleSet_ = {invalid.str(), invalidAtStart.str()};
    rejectsQuotes_ = true;
    readQuote(*syntax, vornSQLOpeningQuote, openingQuote_);
    readQuote(*syntax, vornSQLClosingQuote, closingQuote_);
    return S_OK;
  });
}

HRESULT FieldChecker::put_UseCustomCharacters(VARIANT_BOOL use) noexcept {
  usesCustomSet_ = use != VARIANT_FALSE;
  return S_OK;
}

// --- The fields of a table -------------------------------------------------------------------------------

FieldChecker::Draft::Draft(IFields* original) : fields(cloneOf(Ref<IFields>(original))) {
  if (!fields) throw Failure(E_FAIL);
  int32_t count = 0;
  check(fields->get_FieldCount(&count));
  // One column for each position, so that the offset of a column is its field index; Validate and
  // finish compute the index that way. An empty position keeps a null field and an empty name.
  columns.resize(count);
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    BString name;
    if (!hasValue(fields->get_Field(i, field.out()))) continue;  // an empty position
    check(field->get_Name(name.out()));
    columns[i].field = query<IFieldEdit>(field);
    columns[i].name = name.view();
  }
}

FieldChecker::Names FieldChecker::Draft::namesBesides(const Column& column) const {
  Names names;
  // The column is left out by address, not by name, so an equal name in another column still
  // counts as taken.
  for (const Column& each : columns)
    if (&each != &column) names.insert(each.name);
  return names;
}

// Each changed field is put into the collection again, so that its name index and value types are updated.
Ref<IFields> FieldChecker::Draft::finish() const {
  const auto edit = query<IFieldsEdit>(fields);
  for (const Column& column : columns) {
    if (!column.changed) continue;
    check(column.field->put_Name(BString(column.name)));
    if (!column.queryName.empty()) check(query<IFieldImpl>(column.field)->put_QueryName(BString(column.queryName)));
    check(edit->putref_Field(static_cast<int32_t>(&column - columns.data()), column.field.get()));
  }
  return fields;
}

void FieldChecker::Draft::Column::rename(std::u16string_view newName) {
  // The comparison is exact, so a change of case alone is a rename too.
  if (newName == name) return;
  name = newName;
  // The query name was made for the old name. The fix for a Draft therefore sets it after its own
  // rename.
  queryName.clear();
  changed = true;
}

bool FieldChecker::Draft::Column::isNamed(std::u16string_view other) const noexcept {
  return MerivalUtil::CompareFoldCase(name, other) == 0;
}

bool FieldChecker::Draft::Column::isOfType(vornFieldType type) const noexcept {
  vornFieldType own{};
  return field && succeeded(field->get_Type(&own)) && own == type;
}

HRESULT FieldChecker::Validate(IFields* fields, IEnumFieldError** errors, IFields** fixedFields) noexcept {
  if (!fields) return E_POINTER;
  RETURN_IF_FAILED(clearOut(errors, fixedFields));
  return guard([&] {
    Draft draft(fields);
    Findings findings;
    if (comesFromMapServer()) shortenQualifiedNames(draft.columns);
    // A name is compared with the names before it. A field that only collides with a fixed name is
    // renamed, but no error is reported for it.
    Names given, fixed;
    for (Draft::Column& column : draft.columns) {
      // An empty position fails the whole call, whereas CheckName skips it.
      if (!column.field) throw Failure(error::FieldNotFound);
      const auto stored = storedName(column.name, vornFieldNameKind);
      // Also true if storedName returns nullopt, in which case the given name is kept for the
      // checks below.
      const bool isRejected = stored != column.name;
      const std::u16string name = stored.value_or(column.name);
      column.rename(name);
      // For the fields A, A, A_1, without name rules, the second A becomes A_1 and is reported as
      // a duplicate. The third collides with that A_1 and becomes A_12, but evaluate against the
      // given names finds nothing to report.
      vornFieldNameErrorType found = evaluate(name, fixed);
      if (found != vornFieldNameOK) {
        std::u16string repaired = name;
        fix(repaired, found, fixed);
        column.rename(repaired);
        found = evaluate(name, given);
      } else if (isRejected) {
        // A name that the workspace would store differently, or not at all, counts as a length
        // error if nothing else is wrong with it.
        found = vornFieldNameInvalidLength;
      }
      findings.add(static_cast<int32_t>(&column - draft.columns.data()), found);
      given.insert(name);
      fixed.insert(column.name);
    }
    // Runs after the findings are collected, so renames made for a convention are not reported.
    applyConventions(draft);
    *fixedFields = draft.finish().detach();
    *errors = findings.detach();
  });
}

HRESULT FieldChecker::ValidateField(int32_t index, IFields* fields, IEnumFieldError** errors,
                                    IFields** fixedFields) noexcept {
  if (!fields || !errors || !fixedFields) return E_POINTER;
  if (index < 0) return E_INVALIDARG;
  *errors = nullptr;
  *fixedFields = nullptr;
  return guard([&] {
    Draft draft(fields);
    Ref<IField> field;
    // Must come before the access to columns, which has no bounds check. A failing get_Field ends
    // the call here.
    check(draft.fields->get_Field(index, field.out()));
    Draft::Column& column = draft.columns[index];
    // A single field shares no qualifier with another, so db.owner.table.NAME is cut down to NAME.
    if (comesFromMapServer()) shortenQualifiedNames({&column, 1});
    Findings findings;
    findings.add(0, fix(draft, column));
    avoidRowIdName(draft, column);
    *fixedFields = draft.finish().detach();
    *errors = findings.detach();
  });
}

// Fixes one field's name, checking it against all other fields. Returns the error that it had.
vornFieldNameErrorType FieldChecker::fix(Draft& draft, Draft::Column& column) const {
  // Holds the current names of the other columns, so a call made for a convention respects the
  // names that were fixed before it.
  const Names taken = draft.namesBesides(column);
  const auto stored = storedName(column.name, vornFieldNameKind);
  const bool isRejected = stored != column.name;
  std::u16string name = stored.value_or(column.name);
  const vornFieldNameErrorType found = evaluate(name, taken);
  if (found != vornFieldNameOK) fix(name, found, taken);
  column.rename(name);
  // Only a name in which evaluate found a fault gets a query name. One that was merely shortened
  // returns here.
  if (found == vornFieldNameOK) return isRejected ? vornFieldNameInvalidLength : found;
  if (const auto queries = query<IQueryNameSupport>(workspace_)) {
    BString queryName;
    if (hasValue(queries->GetQueryName(BString(name), queryName.out()))) column.queryName = queryName.view();
  }
  return found;
}

HRESULT FieldChecker::CheckName(BSTR name, int32_t index, IFields* fields) noexcept {
  return guard([&]() -> HRESULT {
    Names taken;
    int32_t count = 0;
    if (fields) check(fields->get_FieldCount(&count));
    for (int32_t i = 0; i < count; ++i) {
      Ref<IField> field;
      BString other;
      // The field at index does not collide with itself. Without fields, no name is taken and a
      // duplicate cannot be found.
      if (i != index && hasValue(fields->get_Field(i, field.out())) && hasValue(field->get_Name(other.out())))
        taken.emplace(other.view());
    }
    switch (evaluate(view(name), taken)) {
      case vornFieldNameOK:
        return S_OK;
      case vornFieldNameDuplicate:
        return error::FieldExists;
      case vornFieldNameReservedWord:
        return error::FieldNameIsKeyword;
      // Empty, delimited and badly spelled names share this answer.
      default:
        return error::InvalidFieldName;
    }
  });
}

}  // namespace vorn
