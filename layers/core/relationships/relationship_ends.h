// Finds the end of a relationship class at which a row stands, and follows a simple class to its other end.
//
// A role is origin or destination. Functions that are not noexcept throw Failure.
#pragma once

#include <span>
#include <vector>

#include <vorn/collections.h>
#include <vorn/relationships.h>

#include "core/relationships/relation_key.h"

namespace vorn {

// Whether two objects represent the same table or class. Each workspace object has its own, and a back end may make a
// new one whenever a table is opened. Use this, not sameObject, to decide what belongs to a table.
bool isSameClass(IUnknown* first, IUnknown* second);
// Returns the class of an object, or the table of a row that is no object. Returns null for anything else. Throws
// RowNotFound if a rollback has removed the row.
Ref<IUnknown> classOfRow(IUnknown* row);

// Returns the relationship classes in which a class takes part, or only those in which it has the given role.
// IObjectClass::get_RelationshipClasses lists one that is related to itself for each end; here it is listed once. A
// back end's table that does not support them has none.
std::vector<Ref<IRelationshipClass>> relationshipClassesOf(IObjectClass& objectClass,
                                                           vornRelRole role = vornRelRoleAny);

// Returns the end at which a row stands; origin if the class is related to itself. The row's class may be another
// object for the same table. Throws E_FAIL if the row belongs to neither end.
vornRelRole roleOfRow(IRelationshipClass& relationshipClass, IUnknown* row);

// Like roleOfRow, but also throws E_FAIL unless all rows stand at the same end. Returns origin if there are none.
vornRelRole roleOfRows(IRelationshipClass& relationshipClass, std::span<const Ref<IUnknown>> rows);

// Reads a key field in the rows with these ObjectIDs. Ids without a row are skipped.
std::vector<Variant> keysOfObjects(const KeyField& key, IFIDSet& ids);

constexpr vornRelRole oppositeOf(vornRelRole role) noexcept {
  return role == vornRelRoleOrigin ? vornRelRoleDestination : vornRelRoleOrigin;
}

// Throws E_FAIL if the relationship class has no table at that end.
Ref<ITable> tableAt(IRelationshipClass& relationshipClass, vornRelRole role);

// --- Simple relationship classes -------------------------------------------------------------------

// Looks up the key field of one end by its name.
KeyField keyFieldAt(IRelationshipClass& relationshipClass, vornRelRole role);

// Returns the rows that are related to any of the objects, each once. Objects without a key are skipped. Throws E_FAIL
// unless all objects stand at the same end.
Ref<ISet> rowsRelatedTo(IRelationshipClass& relationshipClass, std::span<const Ref<IUnknown>> objects);

namespace MerivalUtil {
// The whole body of IRelationshipClassObjectIds::QueryRelatedUsingObjectIDs. Ids without a row are skipped.
HRESULT QueryRelatedUsingObjectIDs(IRelationshipClass* relationshipClass, IFIDSet* objectIds, vornRelRole role,
                                   BSTR subFields, VARIANT_BOOL recycling, ICursor** related) noexcept;
}  // namespace MerivalUtil

}  // namespace vorn
