// Parts of a composite object follow it: when the origin of a relationship moves or turns, the
// feature at the other end does the same.
#include <vorn/collections.h>
#include <vorn/geometry_editing.h>
#include <vorn/relationships.h>

#include "rows/feature/feature.h"

namespace vorn {
namespace {

// The line from where a point feature was to where it is; null when it didn't move.
Ref<ILine> moveOf(IObject* changed) noexcept {
  const auto feature = query<IFeature>(changed);
  // The feature needs no check of its own, since changes can be non-null only if the feature was
  // found.
  const auto changes = query<IFeatureChanges>(feature);
  VARIANT_BOOL moved = VARIANT_FALSE;
  if (!changes || failed(changes->get_HasShapeChanged(&moved)) || !moved) return nullptr;
  Ref<IGeometry> before, after;
  // The starting point is the shape before the first recorded change since the last store, so
  // several edits in between add up to one move.
  if (failed(changes->get_ShapeBeforeChange(before.out())) || failed(feature->get_Shape(after.out()))) return nullptr;
  const auto from = query<IPoint>(before), to = query<IPoint>(after);
  // Both flags start as true, so a point counts as having coordinates only after it has said so. A
  // point that was or has become empty gives no line.
  VARIANT_BOOL fromNowhere = VARIANT_TRUE, toNowhere = VARIANT_TRUE;
  // Shapes other than points end here, so a changed line or polygon doesn't move its parts through
  // OnRelatedChanged.
  if (!from || !to || failed(from->get_IsEmpty(&fromNowhere)) || failed(to->get_IsEmpty(&toNowhere))) return nullptr;
  if (fromNowhere || toNowhere) return nullptr;
  const auto line = create<ILine>(CLSID_Line);
  Ref<ISpatialReference> reference;
  if (!line || failed(from->get_SpatialReference(reference.out()))) return nullptr;
  if (failed(line->putref_SpatialReference(reference.get()))) return nullptr;
  return succeeded(line->PutCoords(from.get(), to.get())) ? line : nullptr;
}

}  // namespace

// True if this row's class is the destination of a composite relationship. A row at the origin end
// gets false and so doesn't follow its own parts. Any failure to find out also counts as false.
bool Feature::isPartBy(IRelationshipClass* relationshipClass) noexcept {
  if (kind_ != RowKind::Feature || !owner_ || !relationshipClass) return false;
  VARIANT_BOOL composite = VARIANT_FALSE;
  Ref<IObjectClass> destination;
  return succeeded(relationshipClass->get_IsComposite(&composite)) && composite &&
         succeeded(relationshipClass->get_DestinationClass(destination.out())) && destination &&
         sameObject(destination.get(), query<IObjectClass>(owner_).get());
}

// With a null set the row edits itself alone.
template <class Edit>
HRESULT Feature::follow(IRelationshipClass* relationshipClass, ISet* rows, Edit&& edit) noexcept {
  // Not being a part is a normal case, so the notification succeeds without an edit.
  if (!isPartBy(relationshipClass)) return S_OK;
  // The edit goes through the IFeatureEdit that the controlling object answers with, not through a
  // direct call on this class.
  const auto editor = query<IFeatureEdit>(controlling());
  if (!editor) return E_NOINTERFACE;
  // A caller's set is passed on as it is, and this row is not added to it.
  Ref<ISet> set(rows);
  if (!set) {
    RETURN_IF_FAILED(create(CLSID_Set, set));
    RETURN_IF_FAILED(set->Add(row()));
  }
  return edit(editor.get(), set.get());
}

// Measures the move itself, as the caller gives none. If a point went from (2, 3) to (5, 7), the
// line between them is the vector, and this row shifts by 3 and 4. The early test spares that work
// for rows that aren't parts.
HRESULT Feature::OnRelatedChanged(IRelationshipClass* relationshipClass, IObject* changed) noexcept {
  if (!isPartBy(relationshipClass)) return S_OK;
  const auto move = moveOf(changed);
  return move ? OnRelatedMoved(relationshipClass, changed, move.get()) : S_OK;
}

// The null set makes follow build one that holds just this row.
HRESULT Feature::OnRelatedMoved(IRelationshipClass* relationshipClass, IObject*, IUnknown* vector) noexcept {
  return follow(relationshipClass, nullptr,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->MoveRowSet(rows, vector); });
}
HRESULT Feature::OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet*,
                                   IUnknown* vector) noexcept {
  // Must be refused here, because follow would read a null set as a request to move this row
  // alone.
  if (!toChange) return E_POINTER;
  return follow(relationshipClass, toChange,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->MoveRowSet(rows, vector); });
}
// The turn is taken over with the same origin and angle, so the part keeps its position relative
// to what was rotated.
HRESULT Feature::OnRelatedRotated(IRelationshipClass* relationshipClass, IObject*, IUnknown* origin,
                                  double angle) noexcept {
  return follow(relationshipClass, nullptr,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->RotateRowSet(rows, origin, angle); });
}
HRESULT Feature::OnRelatedSetRotated(IRelationshipClass* relationshipClass, ISet* toChange, ISet*, IUnknown* origin,
                                     double angle) noexcept {
  // As with moves, a null set would otherwise rotate this row alone.
  if (!toChange) return E_POINTER;
  return follow(relationshipClass, toChange,
                [&](IFeatureEdit* editor, ISet* rows) { return editor->RotateRowSet(rows, origin, angle); });
}

}  // namespace vorn
