/*
 * Makes a feature follow the object it is related to: when that object moves or turns, the
 * feature, or a given set of rows, is moved or turned in the same way. The notices lead to follow,
 * which acts only if the row's class is the destination of a composite relationship, drops rows
 * already recorded as edited, and has the feature's own IFeatureEdit do the work. A plain change
 * of the other object comes without a vector, so one is first worked out from its old and new
 * position. A notice that doesn't concern the row ends with S_OK.
 */
#include "rows/feature/related_objects.h"

#include <vorn/collections.h>
#include <vorn/geometry_editing.h>
#include <vorn/relationships.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "platform/or_throw.h"
#include "rows/edit/edited_rows.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// Returns the line from a point feature's old position to its new one, or null if it did not move.
Ref<ILine> displacementOf(IObject* changed) {
  const auto feature = query<IFeature>(changed);
  const auto changes = query<IFeatureChanges>(feature);
  VARIANT_BOOL moved = VARIANT_FALSE;
  // Objects without change tracking and shapes that weren't touched end here, before any geometry
  // is fetched.
  if (!changes || !hasValue(changes->get_HasShapeChanged(&moved)) || !moved) return nullptr;
  Ref<IGeometry> before, after;
  if (!hasValue(changes->get_ShapeBeforeChange(before.out())) || !hasValue(feature->get_ShapeCopy(after.out())))
    return nullptr;
  // Only points have a single displacement. The old or new shape being anything else gives null,
  // and so does an empty point, which has no position.
  const auto from = query<IPoint>(before), to = query<IPoint>(after);
  VARIANT_BOOL isFromEmpty = VARIANT_TRUE, isToEmpty = VARIANT_TRUE;
  if (!from || !to || failed(from->get_IsEmpty(&isFromEmpty)) || failed(to->get_IsEmpty(&isToEmpty))) return nullptr;
  if (isFromEmpty || isToEmpty) return nullptr;
  const auto line = createOrThrow<ILine>(CLSID_Line);
  check(line->putref_SpatialReference(ask(*from, &IGeometry::get_SpatialReference).get()));
  // The line runs from old to new, so its direction is that of the move: from (2, 3) to (5, 7)
  // means 3 in x and 4 in y.
  check(line->PutCoords(from.get(), to.get()));
  return line;
}

}  // namespace

// The row must be a feature with an owner. If its class is at the origin end the answer is false,
// so a part follows the whole but not the other way round. The questions asked here can throw, so
// callers need a guard.
bool RelatedObjects::isCompositeDestination(IRelationshipClass* relationshipClass) {
  if (!entry<Feature>().isFeature() || !record().owner() || !relationshipClass) return false;
  VARIANT_BOOL composite = VARIANT_FALSE;
  return isSupported(relationshipClass->get_IsComposite(&composite)) && composite &&
         isSameClass(ask(*relationshipClass, &IRelationshipClass::get_DestinationClass).get(), record().owner().get());
}

// Applies the edit to `rows`, or to this row alone if `rows` is null. Rows that are recorded in EditedRows are
// left out, so that no row is edited twice.
template <class Edit>
HRESULT RelatedObjects::follow(IRelationshipClass* relationshipClass, ISet* rows, Edit&& edit) noexcept {
  return guard([&] {
    if (!isCompositeDestination(relationshipClass)) return S_OK;
    const auto editor = query<IFeatureEdit>(entry<Feature>().controlling());
    if (!editor) return E_NOINTERFACE;
    // This is the caller's set itself and not a copy, so the rows removed below are missing from
    // it afterwards as well.
    Ref<ISet> set(rows);
    if (!set) {
      RETURN_IF_FAILED(create(CLSID_Set, set));
      RETURN_IF_FAILED(set->Add(row()));
    }
    EditedRows::removeFrom(*set);
    return edit(editor.get(), set.get());
  });
}

HRESULT RelatedObjects::OnRelatedChanged(IRelationshipClass* relationshipClass, IObject* changed) noexcept {
  return guard([&] {
    // The relationship is tested before the displacement is worked out, which spares fetching two
    // geometries for a relationship that doesn't count.
    const auto move = isCompositeDestination(relationshipClass) ? displacementOf(changed) : nullptr;
    return move ? OnRelatedMoved(relationshipClass, changed, move.get()) : S_OK;
  });
}

HRESULT RelatedObjects::OnRelatedMoved(IRelationshipClass* relationshipClass, IObject*, IUnknown* vector) noexcept {
  // Null makes follow build a set with only this row in it.
  return follow(relationshipClass, nullptr,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->MoveRowSet(rows, vector); });
}
HRESULT RelatedObjects::OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet*,
                                          IUnknown* vector) noexcept {
  // follow would take a null set to mean this row alone, so a missing set has to be caught here.
  if (!toChange) return E_POINTER;
  return follow(relationshipClass, toChange,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->MoveRowSet(rows, vector); });
}
HRESULT RelatedObjects::OnRelatedRotated(IRelationshipClass* relationshipClass, IObject*, IUnknown* origin,
                                         double angle) noexcept {
  // Origin and angle are passed on as they came, so the row turns about the same point as the
  // related object and not about its own.
  return follow(relationshipClass, nullptr,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->RotateRowSet(rows, origin, angle); });
}
HRESULT RelatedObjects::OnRelatedSetRotated(IRelationshipClass* relationshipClass, ISet* toChange, ISet*,
                                            IUnknown* origin, double angle) noexcept {
  // As for moving, a null set must not turn into an edit of this row.
  if (!toChange) return E_POINTER;
  return follow(relationshipClass, toChange,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->RotateRowSet(rows, origin, angle); });
}

}  // namespace vorn
