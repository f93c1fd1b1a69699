/*
 * Decides whether two objects stand for the same table, uses that to tell at which end of a
 * relationship class a row stands, and then finds the related rows by searching the table at the
 * other end for the row's key. Callers start from rows or from ObjectIDs. Both routes take their
 * key fields from keyFieldAt and add the key values to a KeySearch before running it. The helpers
 * throw Failure, and the noexcept entry point runs its body inside produce.
 */
#include "core/relationships/relationship_ends.h"

#include <set>

#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/wrappers.h"
#include "core/workspace/database_identity.h"

namespace vorn {
namespace {

Ref<IObjectClass> classAtEnd(IRelationshipClass& relationshipClass, vornRelRole role) {
  return ask(relationshipClass, role == vornRelRoleOrigin ? &IRelationshipClass::get_OriginClass
                                                          : &IRelationshipClass::get_DestinationClass);
}

// Identifies a registered class of a database.
struct RegisteredClass {
  // Held as IUnknown because COM gives an object one IUnknown pointer, so comparing the pointers
  // compares the workspaces.
  Ref<IUnknown> workspace;
  int32_t id;
};

// Gives nothing for a joined table, a table in a file system workspace or a class with id -1.
// isSameClass then has to go by names.
std::optional<RegisteredClass> registrationOf(IDataset& dataset) {
  const auto objectClass = query<IObjectClass>(&dataset);
  if (!objectClass || joinedTable(&dataset)) return std::nullopt;
  const Ref<IWorkspace> workspace = ask(dataset, &IDataset::get_Workspace);
  if (!workspace || ask(*workspace, &IWorkspace::get_Type) == vornFileSystemWorkspace) return std::nullopt;
  const int32_t id = ask(*objectClass, &IObjectClass::get_ObjectClassID);
  if (id == -1) return std::nullopt;
  return RegisteredClass{query<IUnknown>(workspace), id};
}

// The name of a class within its database; empty if it has none, as a table in memory.
std::u16string nameInDatabase(IDataset& dataset) {
  Ref<IName> fullName;
  if (!hasValue(keepingErrorInfo([&] { return dataset.get_FullName(fullName.out()); }))) return {};
  const auto name = query<IDatasetName>(fullName);
  if (!name) return {};
  // A feature class in a feature dataset gets both names: "Roads" in "Net" becomes "Roads|Net".
  std::u16string text = ask(*name, &IDatasetName::get_Name).str();
  if (const auto featureClass = query<IFeatureClassName>(name))
    if (const auto featureDataset = ask(*featureClass, &IFeatureClassName::get_FeatureDatasetName))
      (text += u'|') += ask(*featureDataset, &IDatasetName::get_Name).view();
  return text;
}

// A missing workspace matches nothing, not even another missing one. Database identities are built
// only if the two objects differ.
bool isSameDatabase(IWorkspace* a, IWorkspace* b) {
  return a && b && (sameObject(a, b) || DatabaseIdentity(*a).isSameAs(DatabaseIdentity(*b)));
}

}  // namespace

// Class ids are unique only within one workspace.
bool isSameClass(IUnknown* first, IUnknown* second) {
  // The tests run from the cheapest to the dearest: object identity, then ids, then names and
  // databases.
  if (sameObject(first, second)) return true;
  const auto a = query<IDataset>(first), b = query<IDataset>(second);
  if (!a || !b) return false;
  const auto registeredA = registrationOf(*a), registeredB = registrationOf(*b);
  // Within one workspace object the ids settle the answer either way. Ids from different workspace
  // objects are not compared, even if both lead to the same database.
  if (registeredA && registeredB && registeredA->workspace == registeredB->workspace)
    return registeredA->id == registeredB->id;
  // A joined table never equals a plain one. Two joined tables are compared by name alone.
  const bool isJoined = joinedTable(first) != nullptr;
  if (isJoined != (joinedTable(second) != nullptr)) return false;
  if (isJoined) return ask(*a, &IDataset::get_Name).view() == ask(*b, &IDataset::get_Name).view();
  const std::u16string name = nameInDatabase(*a);
  // Tables without a name, such as two tables in memory, are equal only if they are the same
  // object.
  return !name.empty() && name == nameInDatabase(*b) &&
         isSameDatabase(ask(*a, &IDataset::get_Workspace).get(), ask(*b, &IDataset::get_Workspace).get());
}

Ref<IUnknown> classOfRow(IUnknown* row) {
  if (const auto object = query<IObject>(row)) return ask(*object, &IObject::get_Class);
  if (const auto plain = query<IRow>(row)) return ask(*plain, &IRow::get_Table);
  return nullptr;
}

std::vector<Ref<IRelationshipClass>> relationshipClassesOf(IObjectClass& objectClass, vornRelRole role) {
  Ref<IEnumRelationshipClass> classes;
  if (!isSupported(objectClass.get_RelationshipClasses(role, classes.out()))) return {};
  std::vector<Ref<IRelationshipClass>> list;
  std::set<int32_t> ids;
  // A class listed for both ends is kept once by its id. Negative ids do not identify a class, so
  // they are not compared: ids 7, 7, -1, -1 give three entries.
  for (Ref<IRelationshipClass> each; classes && fetched(classes->Next(each.out())) && each;)
    if (const int32_t id = ask(*each, &IRelationshipClass::get_RelationshipClassID); id < 0 || ids.insert(id).second)
      list.push_back(each);
  return list;
}

vornRelRole roleOfRow(IRelationshipClass& relationshipClass, IUnknown* row) {
  const Ref<IUnknown> rowClass = classOfRow(row);
  if (!rowClass) throw Failure(E_FAIL);
  const Ref<IObjectClass> origin = classAtEnd(relationshipClass, vornRelRoleOrigin);
  // Both ends are tested for identity before either is tested with isSameClass, which may have to
  // compare databases. Within each pair the origin comes first, which gives origin for a class
  // related to itself.
  if (sameObject(rowClass.get(), origin.get())) return vornRelRoleOrigin;
  const Ref<IObjectClass> destination = classAtEnd(relationshipClass, vornRelRoleDestination);
  if (sameObject(rowClass.get(), destination.get())) return vornRelRoleDestination;
  if (isSameClass(rowClass.get(), origin.get())) return vornRelRoleOrigin;
  if (isSameClass(rowClass.get(), destination.get())) return vornRelRoleDestination;
  throw Failure(E_FAIL);
}

vornRelRole roleOfRows(IRelationshipClass& relationshipClass, std::span<const Ref<IUnknown>> rows) {
  std::optional<vornRelRole> role;
  Ref<IUnknown> verified;  // the class of the previous row
  for (const Ref<IUnknown>& row : rows) {
    Ref<IUnknown> rowClass = classOfRow(row.get());
    // Consecutive rows with the same class object are resolved once. A row without a class does
    // not match here and reaches roleOfRow, which throws.
    if (verified && rowClass == verified) continue;
    const vornRelRole own = roleOfRow(relationshipClass, row.get());
    if (role && own != role) throw Failure(E_FAIL, u"The objects are of different classes.");
    role = own;
    verified = std::move(rowClass);
  }
  return role.value_or(vornRelRoleOrigin);
}

// Finds the rows by a search on the ObjectID field and reads the key from each. The keys come in
// the cursor's order, so they can't be paired with the ids by position.
std::vector<Variant> keysOfObjects(const KeyField& key, IFIDSet& ids) {
  if (!ask(key.table(), &ITable::get_HasOID)) throw Failure(error::NoOidField);
  KeySearch objects(KeyField(key.table(), ask(key.table(), &ITable::get_OIDFieldName).view()));
  const Ref<IEnumIDs> each = ask(ids, &IFIDSet::get_IDs);
  for (int64_t id = -1; fetched(each->Next(&id));) objects.add(Variant(id));

  std::vector<Variant> keys;
  // The cursor may reuse its row object, so each value is read before the next fetch.
  const Ref<ICursor> rows = objects.open(newFilter(sqlName(key.name())).get(), VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);) check(row->get_Value(key.index(), keys.emplace_back().out()));
  return keys;
}

Ref<ITable> tableAt(IRelationshipClass& relationshipClass, vornRelRole role) {
  return queryOrThrow<ITable>(classAtEnd(relationshipClass, role), E_FAIL);
}

// Takes the origin's primary key for the origin and the foreign key for the destination. Both
// fields are looked up whichever end is asked for, because the key is related to its counterpart;
// a missing table at either end therefore throws.
KeyField keyFieldAt(IRelationshipClass& relationshipClass, vornRelRole role) {
  const auto fieldAt = [&](vornRelRole end) {
    const BString name = ask(relationshipClass, end == vornRelRoleOrigin ? &IRelationshipClass::get_OriginPrimaryKey
                                                                         : &IRelationshipClass::get_OriginForeignKey);
    return KeyField(*tableAt(relationshipClass, end), name.view());
  };
  KeyField key = fieldAt(role);
  key.relateTo(fieldAt(oppositeOf(role)));
  return key;
}

Ref<ISet> rowsRelatedTo(IRelationshipClass& relationshipClass, std::span<const Ref<IUnknown>> objects) {
  if (objects.empty()) {
    Ref<ISet> none;
    check(create(CLSID_Set, none));
    return none;
  }
  // For origin objects, the primary key is read from them and searched for in the destination's
  // foreign key; for destination objects it is the other way round.
  const vornRelRole role = roleOfRows(relationshipClass, objects);
  const KeyField source = keyFieldAt(relationshipClass, role);
  KeySearch search(keyFieldAt(relationshipClass, oppositeOf(role)));
  for (const Ref<IUnknown>& object : objects) {
    const Variant value = source.valueIn(*queryOrThrow<IRow>(object, E_FAIL));
    if (canBeKey(value)) search.add(value);
  }
  return search.rows();
}

// The role names the end where the ObjectIDs belong, and the returned rows come from the opposite
// end. It must be origin or destination; vornRelRoleAny is refused with E_INVALIDARG.
HRESULT MerivalUtil::QueryRelatedUsingObjectIDs(IRelationshipClass* relationshipClass, IFIDSet* objectIds,
                                                vornRelRole role, BSTR subFields, VARIANT_BOOL recycling,
                                                ICursor** related) noexcept {
  return produce(related, [&] {
    if (!relationshipClass || !objectIds || (role != vornRelRoleOrigin && role != vornRelRoleDestination))
      throw Failure(E_INVALIDARG);
    KeySearch search(keyFieldAt(*relationshipClass, oppositeOf(role)));
    for (const Variant& key : keysOfObjects(keyFieldAt(*relationshipClass, role), *objectIds)) search.add(key);
    return search.open(newFilter(view(subFields)).get(), recycling);
  });
}

}  // namespace vorn
