/*
 * Clones field collections and fits their names to a new table. Renaming changes the given
 * collection itself, so a caller that must keep it passes a copy.
 */
#include "records/set/record_fields.h"

#include <vorn/names.h>

#include "core/schema/field_lookup.h"
#include "core/schema/valid_names.h"
#include "framework/cloning/cloning.h"

namespace vorn {

Ref<IFields> copyOfFields(IFields& fields) { return queryOrThrow<IFields>(cloneObject(&fields)); }

void checkNamingRules(IFields& fields) {
  Ref<INamingRules> rules;
  check(create(CLSID_NamingRules, rules));
  check(rules->CheckFields(&fields));
}

void makeNamesValid(IFields& fields, IPropertySet& originalNames) {
  const std::vector<std::u16string> names = namesInNewTable(fields);
  for (int32_t i = 0; i < std::ssize(names); ++i) {
    // The former name must be read before renameFields replaces it below.
    const Variant original(ask(*fieldAt(fields, i), &IField::get_Name));
    check(originalNames.SetProperty(BString(names[i]), &original));
  }
  renameFields(fields, names);
}

}  // namespace vorn
