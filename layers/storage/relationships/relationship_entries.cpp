/*
 * Implements the interface methods that simple relationship classes and relationship tables share.
 * A method checks its arguments, hands the work to the Relation or to the functions for edits,
 * pairs and rules, and returns the outcome as an HRESULT. Methods that take objects first pass
 * them through rowsAtEnd, which finds the end they belong to, so most of the later code works with
 * rows and a role. The methods are noexcept, so throwing code has to run inside the callable given
 * to produce or attempt.
 */
#include "storage/relationships/relationship_entries.h"

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "framework/collections/elements.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "storage/relationships/relation_edits.h"
#include "storage/relationships/relation_pairs.h"
#include "storage/relationships/relationship_rules.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// The default is also the lowest policy that put_SplitPolicy accepts.
constexpr int32_t kDefaultSplitPolicy = 1, kLastSplitPolicy = 7;

// For pointers that come straight from the caller. It turns null into E_INVALIDARG before anything
// is read through the pointer.
template <class T>
T& requireArgument(T* argument) {
  if (!argument) throw Failure(E_INVALIDARG, u"An argument is null.");
  return *argument;
}

// One object becomes a list of one, so that classify treats it like the elements of a set or an
// array.
EndRows rowsAtEnd(Relation& relation, IObject* object) { return relation.classify({{Ref<IUnknown>(object)}}); }
EndRows rowsAtEnd(Relation& relation, ISet* set) { return relation.classify(elementsOf(requireArgument(set))); }
EndRows rowsAtEnd(Relation& relation, IArray* array) { return relation.classify(elementsOf(requireArgument(array))); }

Ref<ISet> objectsRelatedTo(Relation& relation, const EndRows& objects) {
  // Held until the rows have been collected, so that reading the keys and searching with them fall
  // under one snapshot.
  const Statement snapshot = relation.connection().readSnapshot();
  return relation.related(objects.role, relation.currentKeysOf(objects)).rows();
}

// `Objects` is IObject or ISet. The methods are the factory's for a simple class and for a class with a table.
template <class Objects, class Method>
Ref<IEnumRelationship> enumerateRelationships(Relation& relation, Objects* objects, Method simple, Method attributed) {
  rowsAtEnd(relation, objects);  // the enumerator of attributed relationships would report any error as E_FAIL
  Ref<IRelationshipEnumFactoryImpl> factory;
  check(create(CLSID_RelationshipEnumFactoryImpl, factory));
  Ref<IEnumRelationship> found;
  // Both method pointers have the same type, so the presence of a table can decide at run time
  // which one is called.
  check((factory.get()->*(relation.table() ? attributed : simple))(&relation.owner(), objects, found.out()));
  return found;
}

// The result of currentRow() is dropped; the call is made for its effect. It comes first, so that
// a failure there ends the method before the end class is asked for.
HRESULT endClass(Relation& relation, vornRelRole role, IObjectClass** objectClass) noexcept {
  return produce<IRelationshipClass>(objectClass, [&] {
    relation.currentRow();
    return &relation.end(role);
  });
}

// Returns the object at one end of the relationship that a row holds, or null if no object has that key.
Ref<IRow> objectOfRelationshipRow(Relation& relation, IRow& row, vornRelRole role, std::u16string_view subFields) {
  // In a simple class the destination row itself holds the relationship. It is returned without a
  // search, and `subFields` has no effect on it.
  if (!relation.table() && role == vornRelRoleDestination) return Ref<IRow>(&row);
  // With a table, the row has a foreign key for each role. Without one, only the origin is left to
  // find, through the destination's foreign key: a row that holds 12 leads to the origin whose
  // primary key is 12.
  const KeyField foreignKey = relation.table() ? relation.linkKey(role) : relation.endKey(vornRelRoleDestination);
  return relation.objectWithKey(role, relation.keyOf(row, foreignKey), subFields);
}

// Writes the object ID in decimal, so 42 becomes "42", whatever field the class uses as its key.
// An object that is missing gives an empty text. endObject reads the same form back, and only the
// ID field is fetched because nothing else is needed.
BString relationshipKey(Relation& relation, IRow& row, vornRelRole role) {
  const Table& end = relation.end(role);
  const auto object = objectOfRelationshipRow(relation, row, role, sqlName(end.fieldName(end.schema()->key)));
  return BString(object ? toUtf16(std::to_string(requireObjectId(*object))) : u"");
}

// Returns S_FALSE and null if the object does not exist.
HRESULT endObject(Relation& relation, IRelationship* relationship, BSTR key, vornRelRole role,
                  IObject** object) noexcept {
  return produce<IRelationshipClassImpl>(object, [&]() -> std::optional<Ref<IObject>> {
    relation.currentRow();
    Ref<IRow> found;
    // A key that is not null takes precedence, and the relationship is then ignored. An empty key
    // skips both branches and ends as an object that does not exist, which matches what
    // relationshipKey writes for one.
    if (const auto link = key ? nullptr : query<IRow>(relationship)) {
      found = objectOfRelationshipRow(relation, *link, role, u"*");
    } else if (const std::string digits = toUtf8(view(key)); !digits.empty()) {
      int64_t id = 0;
      // "42" is read as 42, while a text such as "abc" is an error of the caller and not a missing
      // object.
      if (failed(readValue(digits, id))) throw Failure(E_INVALIDARG, u"The key of the relationship is invalid.");
      Table& table = relation.end(role);
      // Searches by object ID and not by the key of the relationship class, because the text holds
      // an ID.
      KeySearch search(KeyField(table, table.schema()->key));
      search.add(Variant(id));
      // If no row has this ID, `found` stays null, which is not an error.
      check(search.open()->NextRow(found.out()));
    }
    if (!found) return std::nullopt;
    return queryOrThrow<IObject>(found);
  });
}

// The role is tested before currentRow() is called, so a wrong role is reported as such whatever
// the state of the class.
void requireEndRole(Relation& relation, vornRelRole role) {
  if (role != vornRelRoleOrigin && role != vornRelRoleDestination)
    throw Failure(E_INVALIDARG, u"The role must be origin or destination.");
  relation.currentRow();
}

// `role` is the end at which the given objects are, not the end that is searched for. Their IDs
// are first turned into values of that end's key, because relationships refer to the key, which
// need not be the object ID.
Ref<ICursor> searchRelatedToIds(Relation& relation, IFIDSet* ids, vornRelRole role, IQueryFilter* filter,
                                VARIANT_BOOL recycling) {
  requireEndRole(relation, role);
  return relation.related(role, keysOfObjects(relation.endKey(role), requireArgument(ids))).open(filter, recycling);
}

}  // namespace

// --- Properties --------------------------------------------------------------------------------------

HRESULT RelationshipMethods::get_OriginPrimaryKey(BSTR* name) noexcept {
  // This getter and those down to get_RelationshipClassID answer from what the Relation holds,
  // without calling currentRow().
  return answer(name, relation().properties().originPrimaryKey);
}
// storeRelationshipClass sets this name, and that of the destination foreign key, only for a class
// with a relationship table.
HRESULT RelationshipMethods::get_DestinationPrimaryKey(BSTR* name) noexcept {
  return answer(name, relation().properties().destinationPrimaryKey);
}
// Names a field of the relationship table or, in a class without one, a field of the destination
// class.
HRESULT RelationshipMethods::get_OriginForeignKey(BSTR* name) noexcept {
  return answer(name, relation().properties().originForeignKey);
}
HRESULT RelationshipMethods::get_DestinationForeignKey(BSTR* name) noexcept {
  return answer(name, relation().properties().destinationForeignKey);
}
HRESULT RelationshipMethods::get_ForwardPathLabel(BSTR* label) noexcept {
  return answer(label, relation().properties().forwardLabel);
}
HRESULT RelationshipMethods::get_BackwardPathLabel(BSTR* label) noexcept {
  return answer(label, relation().properties().backwardLabel);
}
HRESULT RelationshipMethods::get_Cardinality(int32_t* cardinality) noexcept {
  return answer(cardinality, relation().properties().cardinality);
}
HRESULT RelationshipMethods::get_Notification(int32_t* notification) noexcept {
  return answer(notification, relation().properties().notification);
}
HRESULT RelationshipMethods::get_IsAttributed(VARIANT_BOOL* attributed) noexcept {
  return answer(attributed, relation().properties().isAttributed);
}
HRESULT RelationshipMethods::get_IsComposite(VARIANT_BOOL* composite) noexcept {
  return answer(composite, relation().properties().isComposite);
}
HRESULT RelationshipMethods::get_RelationshipClassID(int32_t* id) noexcept { return answer(id, relation().id()); }
HRESULT RelationshipMethods::get_OriginClass(IObjectClass** objectClass) noexcept {
  return endClass(relation(), vornRelRoleOrigin, objectClass);
}
HRESULT RelationshipMethods::get_DestinationClass(IObjectClass** objectClass) noexcept {
  return endClass(relation(), vornRelRoleDestination, objectClass);
}

// The container is taken from currentRow() at each call and is not kept in this class.
HRESULT RelationshipMethods::get_FeatureDataset(IFeatureDataset** dataset) noexcept {
  return produce<IRelationshipClass>(
      dataset, [&] { return relation().workspace().openFeatureDataset(relation().currentRow().container); });
}

HRESULT RelationshipMethods::get_RelatesAttachments(VARIANT_BOOL* relatesAttachments) noexcept {
  return produce<IRelationshipClass3>(relatesAttachments, [&] {
    relation().currentRow();
    return relation().properties().relatesAttachments;
  });
}

HRESULT RelationshipMethods::get_SplitPolicy(int32_t* policy) noexcept {
  return produce<IRelationshipClass4>(policy, [&] {
    // A class whose policy was never set has NULL in the column and reports the default, 1. A
    // stored 3 is returned as 3. The first placeholder is the default, the second the ID.
    constexpr char kStored[] = "SELECT coalesce(SplitPolicy, ?) FROM vorn_RelationshipClasses WHERE ID = ?";
    const int32_t id = relation().currentRow().id;
    return static_cast<int32_t>(relation().connection().prepare(kStored, kDefaultSplitPolicy, id).number());
  });
}

HRESULT RelationshipMethods::put_SplitPolicy(int32_t policy) noexcept {
  return attempt<IRelationshipClass4>([&] {
    // Tested before the Change begins, so an unknown policy never touches the database.
    if (policy < kDefaultSplitPolicy || policy > kLastSplitPolicy)
      throw Failure(E_INVALIDARG, u"The split policy is unknown.");
    Connection::Change change(relation().connection());
    // Asked inside the Change, so that the answer and the update belong to the same transaction.
    // If it throws, the Change ends without a commit.
    relation().requireUnlocked();
    relation().connection().run("UPDATE vorn_RelationshipClasses SET SplitPolicy = ? WHERE ID = ?", policy,
                                relation().id());
    change.commit();
  });
}

// --- Relationships -----------------------------------------------------------------------------------

HRESULT RelationshipMethods::CreateRelationship(IObject* origin, IObject* destination,
                                                IRelationship** relationship) noexcept {
  // The caller may pass null if it does not want the relationship. This reference then receives it
  // and releases it when the method returns.
  Ref<IRelationship> unwanted;
  return produce<IRelationshipClass>(relationship ? relationship : unwanted.out(), [&] {
    // Must come before the pointers are dereferenced in the next statement. The same holds for
    // GetRelationship and DeleteRelationship.
    relation().requireEnds(origin, destination);
    return createRelationship(relation(), *origin, *destination);
  });
}

HRESULT RelationshipMethods::GetRelationship(IObject* origin, IObject* destination,
                                             IRelationship** relationship) noexcept {
  return produce<IRelationshipClass>(relationship, [&] {
    relation().requireEnds(origin, destination);
    Ref<IRelationship> found = findRelationship(relation(), *origin, *destination);
    // An empty reference becomes nullopt, so that objects without a relationship are reported as
    // S_FALSE with null, and not as an error.
    return found ? std::optional(std::move(found)) : std::nullopt;
  });
}

HRESULT RelationshipMethods::DeleteRelationship(IObject* origin, IObject* destination) noexcept {
  return attempt<IRelationshipClass>([&] {
    relation().requireEnds(origin, destination);
    // S_FALSE is a success code, so a caller that tests only for failure does not learn that there
    // was nothing to delete.
    return deleteRelationship(relation(), *origin, *destination) ? S_OK : S_FALSE;
  });
}

HRESULT RelationshipMethods::GetRelationshipsForObject(IObject* object, IEnumRelationship** relationships) noexcept {
  return produce<IRelationshipClass>(relationships, [&] {
    // The two factory methods for a single object. The version for sets passes their Ex
    // counterparts, and enumerateRelationships picks one of each two.
    return enumerateRelationships(relation(), object, &IRelationshipEnumFactoryImpl::CreateSimpleEnum,
                                  &IRelationshipEnumFactoryImpl::CreateAttributedEnum);
  });
}
HRESULT RelationshipMethods::GetRelationshipsForObjectSet(ISet* objects, IEnumRelationship** relationships) noexcept {
  return produce<IRelationshipClass>(relationships, [&] {
    return enumerateRelationships(relation(), objects, &IRelationshipEnumFactoryImpl::CreateSimpleEnumEx,
                                  &IRelationshipEnumFactoryImpl::CreateAttributedEnumEx);
  });
}

// Accepts an object of either end. Unlike DeleteRelationship, it does not tell whether there was
// anything to delete.
HRESULT RelationshipMethods::DeleteRelationshipsForObject(IObject* object) noexcept {
  return attempt<IRelationshipClass>([&] { deleteRelationships(relation(), rowsAtEnd(relation(), object)); });
}
HRESULT RelationshipMethods::DeleteRelationshipsForObjectSet(ISet* objects) noexcept {
  return attempt<IRelationshipClass>([&] { deleteRelationships(relation(), rowsAtEnd(relation(), objects)); });
}

// --- Related objects ---------------------------------------------------------------------------------

HRESULT RelationshipMethods::GetObjectsRelatedToObject(IObject* object, ISet** related) noexcept {
  return produce<IRelationshipClass>(related,
                                     [&] { return objectsRelatedTo(relation(), rowsAtEnd(relation(), object)); });
}
HRESULT RelationshipMethods::GetObjectsRelatedToObjectSet(ISet* objects, ISet** related) noexcept {
  return produce<IRelationshipClass>(related,
                                     [&] { return objectsRelatedTo(relation(), rowsAtEnd(relation(), objects)); });
}

HRESULT RelationshipMethods::EnumRelatedPairs(ISet* sources, IRelClassEnumRowPairs** pairs) noexcept {
  // The same search without a filter, giving every related row and not just one for each source.
  return EnumRelatedPairsEx(sources, nullptr, VARIANT_TRUE, pairs);
}
HRESULT RelationshipMethods::EnumRelatedPairsEx(ISet* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                                                IRelClassEnumRowPairs** pairs) noexcept {
  return produce<IRelationshipClass>(
      pairs, [&] { return relatedPairs(relation(), rowsAtEnd(relation(), sources), filter, allRelated); });
}
HRESULT RelationshipMethods::EnumRelatedPairsEx2(IArray* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                                                 IRelClassEnumRowPairs** pairs) noexcept {
  return produce<IRelationshipClass2>(
      pairs, [&] { return relatedPairs(relation(), rowsAtEnd(relation(), sources), filter, allRelated); });
}

HRESULT RelatedRowSearchMethods::SearchRelated(IFIDSet* objectIds, vornRelRole role, VARIANT_BOOL recycling,
                                               ICursor** related) noexcept {
  // The null filter means that the related rows are not narrowed any further.
  return produce<IRelatedRowSearch>(
      related, [&] { return searchRelatedToIds(relation(), objectIds, role, nullptr, recycling); });
}

HRESULT RelatedRowSearchMethods::SearchRelatedToIdSet(IUnknown* idSet, vornRelRole role, VARIANT_BOOL recycling,
                                                      ICursor** related) noexcept {
  // An object that is not an IFIDSet becomes null here, and SearchRelated then fails with
  // E_INVALIDARG. The temporary reference lives until the call returns, so the bare pointer stays
  // valid throughout.
  return SearchRelated(query<IFIDSet>(idSet).get(), role, recycling, related);
}

// The caller supplies key values of the end `role`, not object IDs, so the step through
// keysOfObjects is left out.
HRESULT RelatedRowSearchMethods::SearchRelatedToKeys(IVariantArray* keys, vornRelRole role, IQueryFilter* filter,
                                                     VARIANT_BOOL recycling, ICursor** related) noexcept {
  return produce<IRelatedRowSearch>(related, [&] {
    requireEndRole(relation(), role);
    std::vector<Variant> values(ask(requireArgument(keys), &IVariantArray::get_Count));
    // The vector already has its full size, and each element is written into its own place: three
    // keys are read at the indexes 0, 1 and 2.
    for (int32_t index = 0; Variant & value : values) check(keys->get_Element(index++, value.out()));
    return relation().related(role, values).open(filter, recycling);
  });
}

HRESULT RelatedObjectIdMethods::QueryRelatedUsingObjectIDs(IFIDSet* objectIds, vornRelRole role, BSTR subFields,
                                                           VARIANT_BOOL recycling, ICursor** related) noexcept {
  return produce<IRelationshipClassObjectIds>(related, [&] {
    // The temporary filter lives until the end of this statement, by which time the cursor has
    // been opened.
    return searchRelatedToIds(relation(), objectIds, role, newFilter(view(subFields)).get(), recycling);
  });
}

// --- Rules -------------------------------------------------------------------------------------------

HRESULT RelationshipMethods::get_RelationshipRules(IEnumRule** rules) noexcept {
  return produce<IRelationshipClass>(rules, [&] { return loadRelationshipRules(relation()); });
}

HRESULT RelationshipMethods::AddRule(IRule* rule) noexcept {
  return attempt<IRelationshipClass>(
      [&] { addRelationshipRule(relation(), *queryOrThrow<IRelationshipRule>(rule, E_INVALIDARG)); });
}

HRESULT RelationshipMethods::DeleteRule(IRule* rule) noexcept {
  // Takes the rule as a plain IRule; any closer look at its kind is left to
  // deleteRelationshipRule.
  return attempt<IRelationshipClass>([&] { deleteRelationshipRule(relation(), requireArgument(rule)); });
}

// --- Relationship rows -------------------------------------------------------------------------------

HRESULT RelationshipRowMethods::GetRelationshipKeys(IRow* row, BSTR* originKey, BSTR* destinationKey) noexcept {
  // Clears both results first, so that a failure further down does not leave the caller with an
  // old pointer.
  RETURN_IF_FAILED(clearOut(originKey, destinationKey));
  return attempt<IRelationshipClassImpl>([&] {
    // The origin's key stays in a local owner until the destination's key has been made too. If
    // the second lookup throws, the first text is freed and neither result is set, so the caller
    // gets both keys or none.
    BString origin = relationshipKey(relation(), requireArgument(row), vornRelRoleOrigin);
    *destinationKey = relationshipKey(relation(), *row, vornRelRoleDestination).detach();
    *originKey = origin.detach();
  });
}

// `key` takes the text that GetRelationshipKeys returns for the origin. If it is null, the object
// is found through the relationship's own row.
HRESULT RelationshipRowMethods::GetOriginObject(IRelationship* relationship, BSTR key, IObject** origin) noexcept {
  return endObject(relation(), relationship, key, vornRelRoleOrigin, origin);
}
HRESULT RelationshipRowMethods::GetDestinationObject(IRelationship* relationship, BSTR key,
                                                     IObject** destination) noexcept {
  return endObject(relation(), relationship, key, vornRelRoleDestination, destination);
}

// The cursor runs over the rows that hold the relationships: those of the relationship table or,
// without one, the destination rows.
HRESULT RelationshipRowMethods::OpenRelationshipCursor(IObject* object, ICursor** rows) noexcept {
  return produce<IRelationshipClassImpl>(rows,
                                         [&] { return relation().relationshipRows(rowsAtEnd(relation(), object)); });
}
HRESULT RelationshipRowMethods::OpenRelationshipCursorEx(ISet* objects, ICursor** rows) noexcept {
  return produce<IRelationshipClassImpl>(rows,
                                         [&] { return relation().relationshipRows(rowsAtEnd(relation(), objects)); });
}

}  // namespace vorn::storage
