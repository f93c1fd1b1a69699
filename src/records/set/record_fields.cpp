#include "records/set/record_fields.h"

#include <vorn/field_checker.h>
#include <vorn/names.h>
#include <vorn/sql_dictionary.h>

#include "core/schema/field_lookup.h"
#include "core/sql/new_names.h"
#include "core/sql/sql.h"
#include "framework/cloning/cloning.h"

namespace vorn {
namespace {

Ref<IFieldChecker> sqlNameChecker() {
  Ref<ISqlKeywordDictionary> words;
  check(create(CLSID_SQLDictionary, words));
  check(words->ClearAll());
  for (const std::u16string& word : SqlParse::GetKeywords()) check(words->AddKeyword(BString(word)));
  const auto characters = queryOrThrow<ISqlInvalidCharacterDictionary>(words);
  // A table of the library accepts no quotes either, such as those in the name of the expression max("Height").
  check(characters->put_InvalidCharacters(BString(std::u16string(SqlParse::GetInvalidCharacters()) + u'"')));
  check(characters->put_InvalidStartingCharacters(BString(SqlParse::GetInvalidStartingCharacters())));
  Ref<IFieldChecker> checker;
  check(create(CLSID_FieldChecker, checker));
  check(checker->putref_RuleSource(words.get()));
  return checker;
}

}  // namespace

Ref<IFields> copyOfFields(IFields& fields) { return queryOrThrow<IFields>(cloneObject(&fields)); }

void checkNamingRules(IFields& fields) {
  Ref<INamingRules> rules;
  check(create(CLSID_NamingRules, rules));
  check(rules->CheckFields(&fields));
}

void makeNamesValid(IFields& fields, IPropertySet& originalNames) {
  // The checker has conventions for the name of an ObjectID field, which do not apply here.
  const Ref<IFields> plain = copyOfFields(fields);
  const int32_t oid = FieldRoles(*plain).oid;
  if (oid != -1) check(queryOrThrow<IFieldEdit>(fieldAt(*plain, oid))->put_Type(vornFieldTypeInteger));
  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  check(sqlNameChecker()->Validate(plain.get(), errors.out(), fixed.out()));

  for (int32_t i = 0, count = ask(*fixed, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> given = fieldAt(fields, i);
    Ref<IField> valid = fieldAt(*fixed, i);
    const BString givenName = ask(*given, &IField::get_Name);
    // The checker also replaces characters that are neither letters nor digits, such as the sign in Price_€.
    const bool isValid =
        faultOfNewName(givenName.view()) == NameFault::None && fieldIndexOf(fields, givenName.view()) == i;
    const BString validName = isValid ? givenName : ask(*valid, &IField::get_Name);
    const Variant original(givenName);
    check(originalNames.SetProperty(validName, &original));
    if (validName.view() == givenName.view()) continue;
    // The checker may also have made a field the ObjectID, but a collection can hold only one.
    if (oid != -1) {
      const auto renamed = queryOrThrow<IFieldEdit>(cloneObject(given.get()));
      check(renamed->put_Name(validName));
      valid = renamed;
    }
    check(queryOrThrow<IFieldsEdit>(&fields)->putref_Field(i, valid.get()));
  }
}

}  // namespace vorn
