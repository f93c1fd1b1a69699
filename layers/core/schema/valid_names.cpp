#include "core/schema/valid_names.h"

#include <vorn/field_checker.h>
#include <vorn/sql_dictionary.h>

#include "core/schema/field_lookup.h"
#include "core/sql/new_names.h"
#include "core/sql/sql.h"
#include "framework/cloning/cloning.h"

namespace vorn {
namespace {

Ref<IFieldChecker> sqlNameChecker() {
  const auto words = createOrThrow<ISqlKeywordDictionary>(CLSID_SQLDictionary);
  check(words->ClearAll());
  for (const std::u16string& word : SqlParse::GetKeywords()) check(words->AddKeyword(BString(word)));
  const auto characters = queryOrThrow<ISqlInvalidCharacterDictionary>(words);
  // A table accepts no quotes either, such as those in the name of the expression max("Height").
  check(characters->put_InvalidCharacters(BString(std::u16string(SqlParse::GetInvalidCharacters()) + u'"')));
  check(characters->put_InvalidStartingCharacters(
      BString(std::u16string(SqlParse::GetInvalidStartingCharacters()) + u'"')));
  auto checker = createOrThrow<IFieldChecker>(CLSID_FieldChecker);
  check(checker->putref_RuleSource(words.get()));
  return checker;
}

}  // namespace

std::vector<std::u16string> namesInNewTable(IFields& fields) {
  std::vector<std::u16string> names;
  std::vector<size_t> kept, replaced;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    names.push_back(ask(*fieldAt(fields, i), &IField::get_Name).str());
    const bool isKept = faultOfNewName(names.back()) == NameFault::None && fieldIndexOf(fields, names.back()) == i;
    (isKept ? kept : replaced).push_back(i);
  }
  if (replaced.empty()) return names;

  // The checker changes a name that an earlier field has, so those that are kept come first. It sees only the names,
  // because it has conventions for the ObjectID and the shape, which do not apply here.
  const auto draft = createOrThrow<IFieldsEdit>(CLSID_Fields);
  for (const auto* const part : {&kept, &replaced})
    for (const size_t field : *part) {
      const auto named = createOrThrow<IFieldEdit>(CLSID_Field);
      check(named->put_Name(BString(names[field])));
      check(draft->AddField(named.get()));
    }
  Ref<IEnumFieldError> errors;
  Ref<IFields> checked;
  check(sqlNameChecker()->Validate(draft.get(), errors.out(), checked.out()));
  for (size_t i = 0; i < replaced.size(); ++i)
    names[replaced[i]] = ask(*fieldAt(*checked, static_cast<int32_t>(kept.size() + i)), &IField::get_Name).str();
  return names;
}

void renameFields(IFields& fields, const std::vector<std::u16string>& names) {
  for (int32_t i = 0; i < std::ssize(names); ++i) {
    const Ref<IField> field = fieldAt(fields, i);
    if (ask(*field, &IField::get_Name).view() == names[i]) continue;
    const auto renamed = queryOrThrow<IFieldEdit>(cloneObject(field.get()));
    check(renamed->put_Name(BString(names[i])));
    check(queryOrThrow<IFieldsEdit>(&fields)->putref_Field(i, renamed.get()));
  }
}

}  // namespace vorn
