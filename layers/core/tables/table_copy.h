// Copies a table's description into any workspace. Everything that copies tables uses these functions, together with
// a RowPump for the rows. The tables in which record sets keep their own rows get no subtypes and indexes. The
// functions throw on a failure.
#pragma once

#include <functional>
#include <vector>

#include <vorn/query.h>
#include <vorn/workspace.h>

#include "core/tables/row_copy.h"

namespace vorn {

// Returns the indexes of the fields that the filter's sub-fields name, in their order. Without such a list, these are
// the fields that were fetched, according to the field map. Names are found as by findColumn; any other name throws
// error::ColumnNotFound. The filter may be null.
std::vector<int32_t> selectedFields(IFields& fields, IQueryFilter* filter);

// Adds the ObjectID field to the filter's sub-fields, and removes repetitions of it, unless the query is DISTINCT or
// fetches all fields. Returns whether the sub-fields changed.
bool addObjectIdToSubfields(IQueryFilter& filter, IFields& fields);

// Returns the field as it is in the results of the filter, which may be null: a geometry field gets a high-precision
// copy of the output spatial reference. The given field is not changed.
Ref<IField> withOutputReference(const Ref<IField>& field, IQueryFilter* filter);

struct CopyPlan {
  Ref<IFieldsEdit> fields;
  FieldMap map;  // for each field of the source, the index of its copy, or -1
};
// Returns the fields of a copy: those that `selectedFields` returns, each once and as `withOutputReference` returns it.
// `described` holds the descriptions of all fields by position, and may be the same collection.
CopyPlan planCopy(IFields& fields, IFields& described, IQueryFilter* filter);

// Rows without an ObjectID cannot be selected, related or changed in an edit session, and a stored table with a shape
// field needs an ObjectID field. Adds one under a free name, as the last field, if there is none, as in a query.
void ensureObjectId(IFieldsEdit& fields);

// Tables refer to domains by name. If the workspace has another domain of the same name, the field gets a renamed copy
// of its domain, so that its values keep their meaning. Call this before the table is created, in the same
// AtomicChange: another client may add a domain.
void renameTakenDomains(IFields& fields, IWorkspace& workspace);

// Subtypes may give a field domains of its own. Without the subtypes, such as in a join, its usual domain would give
// their codes other names. Returns whether this is so.
bool hasSubtypeDomains(ITable& table, IField& field);
// Removes the domains of such fields from a copy, for each of which `map` has an index. If the subtypes are copied,
// too, it does so only if the copy lacks the subtype field.
enum class Subtypes { Lost, Copied };
void removeSubtypeDomains(ITable& source, IFields& fields, const FieldMap& map, Subtypes subtypes);

// Returns the table that `create` makes with these fields. If the workspace refuses their names, such as the
// Trees.OBJECTID of a join, the fields are replaced by copies with the names that IFieldChecker suggests, and `create`
// is called again.
Ref<ITable> createWithCorrectNames(IFields& fields, IWorkspace& workspace, const std::function<Ref<ITable>()>& create);

// Deletes a new table that lacks the fields it was created with, and throws error::NotSupported.
[[noreturn]] void refuseNewTable(ITable& table, std::u16string_view name);

// Returns the index that each of the fields has in the table that was created with them, and gives them the names that
// they have there. A back end may shorten names, order the fields differently, and add others. Renamed fields are found
// by their types and their order. Throws error::FieldNotFound if a field other than the ObjectID cannot be found.
FieldMap locateInNewTable(IFields& fields, ITable& table);

// Copies the subtypes and indexes of the fields that `map` contains. Call this once the rows are in the table. Does
// nothing if the source is not a stored table.
void copySubtypesAndIndexes(ITable& source, ITable& target, const FieldMap& map);

}  // namespace vorn
