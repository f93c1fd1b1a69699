/*
 * Gives a table its view of relationship classes: those of which it is an end, and the one whose
 * relationships it stores as rows, if there is one. The first kind is looked up in the database by
 * the table's class id. The second depends on a Relation that loadRelation creates, and the key
 * fields and the hidden state are read from it, so loadRelation must come first. Registration then
 * answers with the identity of the relationship class instead of the table's own.
 */
#include "storage/relationships/table_relationships.h"

#include "core/names/dataset_name.h"
#include "storage/relationships/relation.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// `iif` picks the column to compare. For a class from 5 to 8, table 8 in the destination role
// binds 0, so DestClassID is compared with 8. A class with the same table at both ends is found
// under either role. The order by ID gives the indexes of GetRelationshipClass their meaning.
std::vector<int32_t> relationshipClassIds(Connection& connection, int32_t classId, int32_t role) {
  // vornRelRoleAny is refused here, although enumerateRelationshipClasses accepts it.
  if (role != vornRelRoleOrigin && role != vornRelRoleDestination) throw Failure(E_INVALIDARG, u"The role is unknown.");
  Statement rows = connection.prepare(
      "SELECT ID FROM vorn_RelationshipClasses WHERE iif(?, OriginClassID, DestClassID) = ? ORDER BY ID",
      int{role == vornRelRoleOrigin}, classId);
  std::vector<int32_t> ids;
  while (rows.step()) ids.push_back(static_cast<int32_t>(rows.integer(0)));
  return ids;
}

}  // namespace

Ref<IEnumRelationshipClass> TableRelationshipClasses::enumerateRelationshipClasses(int32_t role) {
  // The range test relies on vornRelRoleAny being the lowest role and vornRelRoleDestination the
  // highest.
  if (role < vornRelRoleAny || role > vornRelRoleDestination) throw Failure(E_INVALIDARG, u"The role is unknown.");
  Ref<IObjectClassRelationshipEnumFactoryImpl> factory;
  check(create(CLSID_ObjectClassRelationshipEnumFactoryImpl, factory));
  const Statement snapshot = connection().readSnapshot();
  Ref<IEnumRelationshipClass> classes;
  check(role == vornRelRoleAny ? factory->CreateAll(&table(), classes.out())
                               : factory->CreateByRole(&table(), role, classes.out()));
  return classes;
}

// Counts the same list that GetRelationshipClass indexes: a count of 3 means indexes 0 to 2 for
// that role.
HRESULT TableRelationshipClasses::GetRelationshipClassCount(int32_t role, int32_t* count) noexcept {
  return produce<IObjectClassRelationshipsImpl>(
      count, [&] { return relationshipClassIds(connection(), schema()->id, role).size(); });
}

HRESULT TableRelationshipClasses::GetRelationshipClass(int32_t role, int32_t index,
                                                       IRelationshipClass** relationshipClass) noexcept {
  return produce<IObjectClassRelationshipsImpl>(relationshipClass, [&] {
    // Held until the lambda returns, so that the id list and the dataset row come from one state
    // of the database. Otherwise a class deleted between the two reads would leave `value()`
    // without a row, and it would throw.
    const Statement snapshot = connection().readSnapshot();
    const std::vector<int32_t> ids = relationshipClassIds(connection(), schema()->id, role);
    if (index < 0 || index >= std::ssize(ids))
      throw Failure(E_INVALIDARG, u"The index of the relationship class is out of range.");
    const DatasetRow row = findDataset(connection(), kRelationshipClasses, ids[index]).value();
    return queryOrThrow<IRelationshipClass>(table().workspace().openDataset(kRelationshipClasses, row));
  });
}

// Constructor and destructor are defined here because destroying the unique_ptr needs the complete
// Relation, which the header just declares.
TableAsRelationshipClass::TableAsRelationshipClass() = default;
TableAsRelationshipClass::~TableAsRelationshipClass() = default;

void TableAsRelationshipClass::loadRelation() {
  // A negative id marks a table that stores no relationships; `relation_` then stays null.
  if (schema()->relationshipClass < 0) return;
  // The table has the name of its class, so the row can be built from the schema without a query.
  const DatasetRow row{.id = schema()->relationshipClass, .name = schema()->name};
  relation_ = std::make_unique<Relation>(table().workspace(), row, table(), &table());
}

// Each output may be null and is then skipped. The indexes are written first, so they are set even
// if returning a name fails.
HRESULT TableAsRelationshipClass::GetForeignKeyFields(BSTR* originName, BSTR* destinationName, int32_t* originIndex,
                                                      int32_t* destinationIndex) noexcept {
  const RelationshipProperties& keys = relation_->properties();
  if (originIndex) *originIndex = schema()->find(keys.originForeignKey);
  if (destinationIndex) *destinationIndex = schema()->find(keys.destinationForeignKey);
  if (originName) RETURN_IF_FAILED(answer(originName, keys.originForeignKey));
  return destinationName ? answer(destinationName, keys.destinationForeignKey) : S_OK;
}

HRESULT TableRegistration::get_IsHidden(VARIANT_BOOL* hidden) noexcept {
  // The order of the test matters: loadedRelation dereferences a pointer that is null for other
  // tables, which are reported as not hidden.
  return produce<IDatasetRegistration>(
      hidden, [&] { return table().isRelationshipClass() && table().loadedRelation().isDeleted(); });
}
HRESULT TableRegistration::get_RegistrationID(int32_t* id) noexcept { return answer(id, itemOwner().id); }
// Type and id must come from the same identity. A table with class id 12 that stores relationship
// class 7 gives vornDTRelationshipClass and 7, and get_RegistrationID then returns 7.
ItemOwner TableRegistration::itemOwner() {
  if (table().isRelationshipClass()) return {vornDTRelationshipClass, schema()->relationshipClass};
  return {vornDTTable, schema()->id};
}
HRESULT TableRegistration::get_ItemUUID(Guid* uuid) noexcept {
  return produce<IDatasetRegistration>(uuid, [&] { return itemOf(connection(), itemOwner()); });
}
HRESULT TableRegistration::put_ItemUUID(const Guid& uuid) noexcept {
  return attempt<IDatasetRegistration>([&] {
    // Refreshed before the test, so that the id is judged by the current schema. A negative id
    // means that the table is not registered and has no item to give the UUID to.
    table().refresh();
    if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
    setItem(connection(), itemOwner(), uuid);
  });
}
HRESULT TableRegistration::get_Description(IUnknown** description) noexcept {
  return produce<IDatasetRegistration>(description, [&] { return describe(connection(), table()); });
}

}  // namespace vorn::storage
