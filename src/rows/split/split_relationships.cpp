/*
 * Takes the relationships off a feature that is to be split and puts them on its pieces.
 * detachRelationships chooses a policy for each relationship class, copies the relationship rows
 * into buffers and then deletes the stored relationships where it can. distributeRelationships
 * later creates them again on the pieces that the policy selects, from nothing but the
 * DetachedRelationship entries. collectRelationships and restoreRelationships offer the two halves
 * as separate calls and carry the entries between them as a set of records.
 */
#include "rows/split/split_relationships.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <unordered_map>

#include <vorn/errors.h>
#include <vorn/feature_relationship_info.h>

#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/tables/held_row.h"
#include "core/tables/row_copy.h"
#include "framework/collections/elements.h"
#include "rows/feature/feature.h"
#include "rows/split/pieces.h"
#include "rows/split/row_change.h"

namespace vorn {
namespace {

// Copies the values between two rows of one table, except the ids and the named fields.
void copyValuesExcept(IRowBuffer& source, IRowBuffer& target, std::initializer_list<BString> skipped = {}) {
  const Ref<IFields> fields = ask(source, &IRowBuffer::get_Fields);
  FieldMap map = mapFieldsByName(*fields, *ask(target, &IRowBuffer::get_Fields));
  // The map holds a target index for each source field, and -1 leaves the field out of the copy.
  for (int32_t index = 0; index < std::ssize(map); ++index)
    if (isIdType(ask(*fieldAt(*fields, index), &IField::get_Type))) map[index] = -1;
  for (const BString& name : skipped)
    if (const int32_t index = fieldIndexOf(*fields, name.view()); index >= 0) map.at(index) = -1;
  check(FdaCoreUtil::CopyRowBuffer(&source, &target, map));
}

// --- Detaching ---------------------------------------------------------------------------------------

// Chooses the policy of each relationship class for one feature.
class SplitPolicies {
 public:
  SplitPolicies(IClass& featureClass, SplitSource source)
      : provider_(query<IRelationshipSplitPolicyProvider>(ask(featureClass, &IClass::get_Extension))), source_(source) {
    // Once an inactive provider is dropped, `of` falls back to the policy of the relationship
    // class.
    if (provider_ && !ask(*provider_, &IRelationshipSplitPolicyProvider::get_IsActive)) provider_ = nullptr;
  }

  // An active provider is asked instead of the class, whose own policy counts only if the feature
  // is the origin. If the answer is still the default, a class that is not composite returns it as
  // it is, and distributeRelationships treats it like vornRSPLargest. A composite class turns it
  // into vornRSPIgnore, except for attachments when the source is deleted.
  int32_t of(IRelationshipClass& relationshipClass, bool isOrigin, IUnknown& firstRelated) const {
    int32_t policy = vornRSPUseDefault;
    if (provider_)
      check(provider_->GetSplitPolicy(queryOrThrow<IRow>(&firstRelated).get(), &relationshipClass, &policy));
    else if (const auto withPolicy = query<IRelationshipClass4>(&relationshipClass); withPolicy && isOrigin)
      check(withPolicy->get_SplitPolicy(&policy));
    if (policy != vornRSPUseDefault || !ask(relationshipClass, &IRelationshipClass::get_IsComposite)) return policy;
    // Attachments would be deleted together with the source.
    const auto attachments = source_ == SplitSource::Deleted ? query<IRelationshipClass3>(&relationshipClass) : nullptr;
    return attachments && ask(*attachments, &IRelationshipClass3::get_RelatesAttachments) ? vornRSPLargest
                                                                                          : vornRSPIgnore;
  }

 private:
  Ref<IRelationshipSplitPolicyProvider> provider_;  // null unless it is active
  const SplitSource source_;
};

// Expects a class without a table of its own, whose foreign key is a field of the destination
// class.
bool hasNullableForeignKey(IRelationshipClass& simpleClass) {
  const KeyField foreignKey = keyFieldAt(simpleClass, vornRelRoleDestination);
  return ask(*fieldAt(*ask(foreignKey.table(), &IClass::get_Fields), foreignKey.index()), &IField::get_IsNullable);
}

// The copy is a buffer that is not stored, so it keeps the attributes after the relationship row
// is deleted.
Ref<IRowBuffer> copyRelationshipRow(ITable& table, IRelationship& relationship) {
  const auto row = queryOrThrow<IRowBuffer>(&relationship);
  Ref<IRowBuffer> copy = ask(table, &ITable::CreateRowBuffer);
  const FieldMap map = mapFieldsByName(*ask(*row, &IRowBuffer::get_Fields), *ask(*copy, &IRowBuffer::get_Fields));
  check(FdaCoreUtil::CopyRowBuffer(row.get(), copy.get(), map));
  return copy;
}

// Copies the feature's rows of a relationship table. They are found by the ObjectID at the other end, because each
// call of a relationship class returns new row objects.
using AttributesByObject = std::unordered_map<int64_t, std::vector<Ref<IRowBuffer>>>;
AttributesByObject copyRelationshipRows(IRelationshipClass& relationshipClass, ITable& table, IFeature& feature,
                                        bool isOrigin) {
  AttributesByObject copies;
  Ref<IEnumRelationship> relationships;
  check(relationshipClass.GetRelationshipsForObject(&feature, relationships.out()));
  for (Ref<IRelationship> each; fetched(relationships->Next(each.out()));) {
    const auto other = ask(*each, isOrigin ? &IRelationship::get_DestinationObject : &IRelationship::get_OriginObject);
    // Several rows may link the feature to the same object, so each ObjectID has a list. A row
    // whose other object is not found is left out.
    if (other) copies[ask(*other, &IRow::get_OID)].push_back(copyRelationshipRow(table, *each));
  }
  return copies;
}

std::vector<DetachedRelationship> detachFrom(IRelationshipClass& relationshipClass, IFeature& feature,
                                             const SplitPolicies& policies) {
  Ref<ISet> relatedSet;
  check(relationshipClass.GetObjectsRelatedToObject(&feature, relatedSet.out()));
  const auto relatedObjects = relatedSet ? elementsOf(*relatedSet) : std::vector<Ref<IUnknown>>();
  // The policy cannot be chosen without a related object, because a provider is asked about the
  // first one.
  if (relatedObjects.empty()) return {};
  const bool isOrigin = roleOfRow(relationshipClass, &feature) == vornRelRoleOrigin;
  const int32_t policy = policies.of(relationshipClass, isOrigin, *relatedObjects.front());
  // Nothing has been copied or deleted yet, so under this policy the relationships stay with the
  // feature.
  if (policy == vornRSPIgnore) return {};

  const auto table = query<ITable>(&relationshipClass);
  AttributesByObject rows;
  // This must come before the deletion at the end, which removes the rows that are copied here.
  if (table) rows = copyRelationshipRows(relationshipClass, *table, feature, isOrigin);
  std::vector<DetachedRelationship> detached;
  for (const Ref<IUnknown>& element : relatedObjects) {
    const auto related = queryOrThrow<IObject>(element);
    if (table) {
      // An object that is linked by three rows gives three entries, each with its own attributes.
      // An object without a copied row gives none.
      for (const Ref<IRowBuffer>& attributes : rows[ask(*related, &IRow::get_OID)])
        detached.push_back({&relationshipClass, related, isOrigin, policy, attributes});
    } else {
      detached.push_back({&relationshipClass, related, isOrigin, policy, nullptr});
    }
  }
  // A foreign key that cannot be null keeps its value until a new relationship overwrites it.
  if (table || policy == vornRSPDelete || hasNullableForeignKey(relationshipClass))
    check(relationshipClass.DeleteRelationshipsForObject(&feature));
  return detached;
}

// A class that is related to itself treats every row as an origin, so the rows of its table in which the feature is the
// destination need a search of their own. A simple class needs none: the pieces receive the feature's foreign key.
void detachAsOwnDestination(IRelationshipClass& relationshipClass, IFeature& feature, const SplitPolicies& policies,
                            std::vector<DetachedRelationship>& detached) {
  const auto table = query<ITable>(&relationshipClass);
  if (!table || !isSameClass(ask(relationshipClass, &IRelationshipClass::get_OriginClass).get(),
                             ask(relationshipClass, &IRelationshipClass::get_DestinationClass).get()))
    return;
  // The links are the table rows whose destination foreign key equals the feature's value in the
  // destination's primary key field.
  const KeyField key(*tableAt(relationshipClass, vornRelRoleDestination),
                     ask(relationshipClass, &IRelationshipClass::get_DestinationPrimaryKey).view());
  KeySearch links(KeyField(*table, ask(relationshipClass, &IRelationshipClass::get_DestinationForeignKey).view()));
  links.add(key.valueIn(feature));
  std::optional<int32_t> policy;
  for (const Ref<IUnknown>& element : elementsOf(*links.rows())) {
    const auto link = queryOrThrow<IRelationship>(element);
    const auto origin = ask(*link, &IRelationship::get_OriginObject);
    // Without an origin there is nothing to relate a piece to, so the link is left in the table.
    if (!origin) continue;
    // The first origin found decides for all links, just as the first related object does in
    // detachFrom.
    if (!policy) policy = policies.of(relationshipClass, false, *origin);
    // The policy is the same for every link, so this can only happen before the first deletion.
    if (policy == vornRSPIgnore) return;
    const auto attributes = copyRelationshipRow(*table, *link);
    check(queryOrThrow<IRow>(link)->Delete());
    // `false` makes the piece the destination when relateWithAttributes creates the relationship
    // again.
    detached.push_back({&relationshipClass, origin, false, *policy, attributes});
  }
}

// --- Relating ----------------------------------------------------------------------------------------

void relateWithAttributes(const DetachedRelationship& model, IObject& piece, IObject& related) {
  IRelationshipClass& relationshipClass = *model.relationshipClass;
  Ref<IRelationship> created;
  // The piece takes the end that the split feature had, so the direction of the relationship is
  // preserved.
  check(model.isOrigin ? relationshipClass.CreateRelationship(&piece, &related, created.out())
                       : relationshipClass.CreateRelationship(&related, &piece, created.out()));
  const auto row = query<IRow>(created);
  if (!row || !model.attributes) return;
  // CreateRelationship has just set the foreign keys for this piece. The copied ones belong to the
  // old relationship and would link the row to the split feature again.
  copyValuesExcept(*model.attributes, *row,
                   {ask(relationshipClass, &IRelationshipClass::get_OriginForeignKey),
                    ask(relationshipClass, &IRelationshipClass::get_DestinationForeignKey)});
  check(row->Store());
}

// Tells whether several pieces may be related to the same object. In a one-to-many class, three
// pieces that are destinations can share one origin, but three pieces that are origins cannot
// share one destination.
bool allowsSeveralPieces(const DetachedRelationship& relationship) {
  const int32_t cardinality = ask(*relationship.relationshipClass, &IRelationshipClass::get_Cardinality);
  return cardinality == vornRelCardinalityManyToMany ||
         (cardinality == vornRelCardinalityOneToMany && !relationship.isOrigin);
}

// Makes one copy of a related object for each piece, however many relationships lead to that object.
class RelatedDuplicates {
 public:
  // The copy is made in the destination class, so the split feature must be the origin of the
  // relationship.
  IObject& of(const DetachedRelationship& relationship, IFeature& piece) {
    const auto destination = ask(*relationship.relationshipClass, &IRelationshipClass::get_DestinationClass);
    const auto table = queryOrThrow<ITable>(destination, E_INVALIDARG);
    const int64_t oid = ask(*relationship.related, &IRow::get_OID);
    // A new key adds a null entry, which is filled through this reference only after the copy is
    // stored. If two relationships lead from one piece to object 7, the second finds the copy made
    // for the first, while another piece gets a copy of its own.
    Ref<IObject>& duplicate = made_[{&piece, ask(*destination, &IObjectClass::get_ObjectClassID), oid}];
    if (duplicate) return *duplicate;

    Ref<IRow> original;  // read again, because other relationship classes may have changed its foreign keys
    check(table->GetRow(oid, original.out()));
    const Ref<IRow> row = ask(*table, &ITable::CreateRow);
    copyValuesExcept(*original, *row);
    check(row->Store());
    duplicate = queryOrThrow<IObject>(row);
    return *duplicate;
  }

 private:
  std::map<std::tuple<IFeature*, int32_t, int64_t>, Ref<IObject>> made_;  // by piece, class id and ObjectID
};

// --- Records -----------------------------------------------------------------------------------------

Ref<IFeatureRelationshipInfo> recordOf(const DetachedRelationship& relationship) {
  // relationshipOf reads the same properties back, so the two functions must change together. The
  // attributes are null for a relationship that has no row of its own.
  Ref<IFeatureRelationshipInfo> record;
  check(create(CLSID_FeatureRelationshipInfo, record));
  check(record->putref_FirstReference(relationship.relationshipClass.get()));
  check(record->putref_SecondReference(relationship.related.get()));
  check(record->put_Flag(flag(relationship.isOrigin)));
  check(record->put_Code(relationship.policy));
  check(record->putref_ThirdReference(relationship.attributes.get()));
  return record;
}

DetachedRelationship relationshipOf(IFeatureRelationshipInfo& record) {
  DetachedRelationship relationship{.relationshipClass = ask(record, &IFeatureRelationshipInfo::get_FirstReference),
                                    .related = ask(record, &IFeatureRelationshipInfo::get_SecondReference),
                                    .isOrigin = ask(record, &IFeatureRelationshipInfo::get_Flag) != VARIANT_FALSE,
                                    .policy = ask(record, &IFeatureRelationshipInfo::get_Code),
                                    .attributes = ask(record, &IFeatureRelationshipInfo::get_ThirdReference)};
  // The attributes may be null, but no relationship can be created without these two.
  if (!relationship.relationshipClass || !relationship.related)
    throw Failure(E_INVALIDARG, u"A record lacks its relationship class or its related object.");
  return relationship;
}

}  // namespace

// After a failure, some relationships may already be deleted from the tables. The caller should
// therefore open a change that it can roll back first, as collectRelationships does.
void detachRelationships(IFeature& feature, SplitSource source, std::vector<DetachedRelationship>& detached) {
  // The coordinate system is read before the loop, because the shape may be in another one
  // afterwards.
  const auto shape = RowPeek(feature).shape();
  const auto reference = shape ? ask(*shape, &IGeometry::get_SpatialReference) : nullptr;
  const auto featureClass = ask(feature, &IObject::get_Class);
  const SplitPolicies policies(*featureClass, source);
  for (const Ref<IRelationshipClass>& each : relationshipClassesOf(*featureClass)) {
    std::ranges::move(detachFrom(*each, feature, policies), std::back_inserter(detached));
    detachAsOwnDestination(*each, feature, policies, detached);
  }
  // A relationship class may have stored the feature, which projects its shape to the class's coordinate system.
  if (reference) static_cast<void>(queryOrThrow<IFeatureProject>(&feature)->Project(reference.get()));
}

void dropDeletedRelationships(std::vector<DetachedRelationship>& detached) {
  // These are already deleted from the tables. If they stayed in the list, distributeRelationships
  // would not know their policy and would give them to the piece chosen last, or throw if there is
  // none.
  std::erase_if(detached, [](const DetachedRelationship& each) { return each.policy == vornRSPDelete; });
}

void reattachRelationship(const DetachedRelationship& relationship, IObject& feature) {
  relateWithAttributes(relationship, feature, *relationship.related);
}

void distributeRelationships(std::span<const DetachedRelationship> relationships, std::span<const Ref<IFeature>> pieces,
                             vornGeometryType shapeType) {
  if (relationships.empty()) return;
  if (pieces.empty()) throw Failure(E_INVALIDARG, u"There is no feature to relate.");
  std::vector<double> sizes;
  // A piece without a shape measures 0, so it can become the smallest.
  for (const Ref<IFeature>& piece : pieces) sizes.push_back(SplitMeasure(RowPeek(*piece).shape().get(), shapeType));
  // Both searches return the first of equal sizes. For sizes 3, 7, 7 and 3, the largest is the
  // second piece and the smallest is the first. If all sizes are equal, the first piece is both.
  IFeature* const largest = pieces[std::ranges::max_element(sizes) - sizes.begin()].get();
  IFeature* const smallest = pieces[std::ranges::min_element(sizes) - sizes.begin()].get();

  RelatedDuplicates duplicates;
  IFeature* chosen = nullptr;  // an unknown policy reuses the piece chosen for the previous relationship
  for (const DetachedRelationship& relationship : relationships) {
    const int32_t policy = relationship.policy;
    if (policy == vornRSPSmallest)
      chosen = smallest;
    else if (policy == vornRSPUseDefault || policy == vornRSPLargest || policy == vornRSPAll ||
             policy == vornRSPDuplicateRelated)
      chosen = largest;
    if (!chosen) throw Failure(E_INVALIDARG, u"The split policy of a relationship is unknown.");
    // Whatever the policy, the chosen piece is related to the original object. The rest of the
    // loop serves the other pieces.
    reattachRelationship(relationship, *chosen);

    // With three pieces, vornRSPDuplicateRelated leaves the original to the largest and gives the
    // other two a copy each. If the feature is the destination, only the largest is related.
    // vornRSPAll relates the other pieces to the original object too, where the cardinality allows
    // it.
    const bool duplicatesRelated = policy == vornRSPDuplicateRelated && relationship.isOrigin;
    if (!duplicatesRelated && !(policy == vornRSPAll && allowsSeveralPieces(relationship))) continue;
    for (const Ref<IFeature>& piece : pieces)
      if (piece.get() != chosen)
        relateWithAttributes(relationship, *piece,
                             duplicatesRelated ? duplicates.of(relationship, *piece) : *relationship.related);
  }
}

// The type is that of the class. The feature's own shape is not looked at, so a feature without
// one passes too.
vornGeometryType splittableShapeType(Feature& feature) {
  const auto featureClass = queryOrThrow<IFeatureClass>(feature.owner(), E_FAIL);
  const vornGeometryType type = ask(*featureClass, &IFeatureClass::get_ShapeType);
  if (type != vornGeometryPolyline && type != vornGeometryPolygon) throw Failure(error::SplitNotSupported);
  return type;
}

HRESULT collectRelationships(Feature& feature, ISet** records) noexcept {
  return produce<IFeatureEdit>(records, [&] {
    Ref<ISet> found;
    check(create(CLSID_Set, found));
    // This must be opened before anything is detached. If a later step throws, its destructor
    // brings back the deleted relationships and the row object, provided that the workspace can
    // roll back.
    AtomicRowChange change(feature);
    std::vector<DetachedRelationship> detached;
    detachRelationships(feature, SplitSource::Kept, detached);
    dropDeletedRelationships(detached);
    for (const DetachedRelationship& relationship : detached) check(found->Add(recordOf(relationship).get()));
    // The commit waits until all records are made. After an earlier commit, a record that failed
    // would leave its relationship deleted with nothing to restore it from.
    change.commit();
    return found;
  });
}

HRESULT restoreRelationships(Feature& feature, ISet* features, ISet* records) noexcept {
  if (!features || !records) return E_INVALIDARG;
  return attempt<IFeatureEdit>([&] {
    const vornGeometryType shapeType = splittableShapeType(feature);
    std::vector<Ref<IFeature>> pieces;
    // Both sets are read and checked in full before the first relationship is created, so a wrong
    // member changes nothing.
    for (const Ref<IUnknown>& element : elementsOf(*features))
      if (!pieces.emplace_back(query<IFeature>(element))) throw Failure(E_FAIL, u"A member of the set is no feature.");
    std::vector<DetachedRelationship> relationships;
    for (const Ref<IUnknown>& element : elementsOf(*records))
      relationships.push_back(relationshipOf(*queryOrThrow<IFeatureRelationshipInfo>(element, E_INVALIDARG)));
    distributeRelationships(relationships, pieces, shapeType);
  });
}

}  // namespace vorn
