// Copies and checks the fields that a record set is given. The functions throw on a failure.
#pragma once

#include <vorn/collections.h>

#include "platform/or_throw.h"
#include "records/memory_table/field_roles.h"

namespace vorn {

// Copies the collection and its fields.
Ref<IFields> copyOfFields(IFields& fields);

// Asks the naming rules whether a new table may have these fields.
void checkNamingRules(IFields& fields);

// Replaces each field whose name a new table would refuse by a renamed copy. `originalNames` receives a property for
// every field, which has the valid name and holds the former one.
void makeNamesValid(IFields& fields, IPropertySet& originalNames);

}  // namespace vorn
