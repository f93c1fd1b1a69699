/*
 * Tells a client which rows the pending edits insert, delete or update, and lets it read the
 * stored rows past these edits. For the whole session, the flags of the records decide. For the
 * open operation, the rows that it has images of are looked up, and a record counts as an update
 * only if its values differ from the stored row. GetChanges collects the ids in a ChangedIds and
 * puts them into a property set; HasChanges stops at the first row that counts.
 */
#include <algorithm>

#include <vorn/collections.h>
#include <vorn/errors.h>

#include "core/tables/filters.h"
#include "editing/session/edit_session.h"
#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The ids of the rows that were changed in each way.
struct ChangedIds {
  // The name is the key in the property set that GetChanges fills. The set may hold ids even if
  // the kind is not wanted, because findChangesOf sorts inserts and deletes in any case.
  struct Kind {
    const char16_t* name;
    bool isWanted;
    IdSet ids;
  };
  Kind inserts{u"INSERT"}, deletes{u"DELETE"}, updates{u"UPDATE"};
  bool isComplete = false;  // false if there is nothing to report on

  bool any() const noexcept { return inserts.ids.count() || deletes.ids.count() || updates.ids.count(); }
};

// The records that are no new rows deleted again.
constexpr char16_t kIsChangeRecord[] = u"DELTA_ISNEW = 0 OR DELTA_ISDELETED = 0";

// Reads the flags of all records.
void findSessionChanges(DeltaTable& delta, ChangedIds& found) {
  // No record matches two of these conditions, and a new row that was deleted again matches none.
  // Values are not compared, so a record that equals its stored row still counts as an update.
  const std::pair<ChangedIds::Kind*, const char16_t*> conditions[] = {
      {&found.inserts, u"DELTA_ISNEW = 1 AND DELTA_ISDELETED = 0"},
      {&found.deletes, u"DELTA_ISNEW = 0 AND DELTA_ISDELETED = 1"},
      {&found.updates, u"DELTA_ISNEW = 0 AND DELTA_ISDELETED = 0"}};
  for (const auto& [kind, condition] : conditions)
    if (kind->isWanted) kind->ids = delta.findIds(condition);
  found.isComplete = true;
}

// Examines only these rows.
void findChangesOf(PendingEdits& edits, const IdSet& edited, ChangedIds& found) {
  IdSet candidates;
  const auto records = edits.delta().search(newFilter(u"*", {}, fidSetOf(edited).get()).get());
  for (Ref<IRow> row; fetchRow(*records, row);) {
    const DeltaRecord record = edits.delta().recordOf(*row);
    // A new record picks the inserts even if it is deleted too, but the next line then adds it
    // nowhere.
    IdSet& kind = record.isNew ? found.inserts.ids : record.isDeleted ? found.deletes.ids : candidates;
    if (!record.isNew || !record.isDeleted) kind.add(ask(*row, &IRow::get_OID));
  }
  if (!found.updates.isWanted) return;
  // The visitor only compares: it returns false, so visitPairs writes nothing to the stored rows.
  edits.visitPairs(candidates, [&](const PendingEdits::Pair& pair) {
    const auto isSame = [](const RowValueSlot& a, const RowValueSlot& b) { return equalValues(a.value, b.value); };
    if (!std::ranges::equal(pair.record, pair.stored, isSame)) found.updates.ids.add(pair.id);
    return false;
  });
}

void findOperationChanges(PendingEdits& edits, ChangedIds& found) {
  const EditHistory::Operation* const operation = edits.history().openOperation();
  // isComplete stays false here, which GetChanges passes on as S_FALSE without setting a property.
  if (!operation || operation->empty()) return;
  found.isComplete = true;
  IdSet edited;
  for (const auto& image : *operation) edited.add(image.first);
  findChangesOf(edits, edited, found);
}

void findChanges(PendingEdits& edits, int32_t source, ChangedIds& found) {
  if (!edits.delta().open()) return;
  if (source == vornEditDataChangesSession) findSessionChanges(edits.delta(), found);
  if (source == vornEditDataChangesOperation) findOperationChanges(edits, found);
}

}  // namespace

HRESULT SessionChanges::GetChanges(int32_t source, VARIANT_BOOL inserts, VARIANT_BOOL deletes, VARIANT_BOOL updates,
                                   IPropertySet** changes) noexcept {
  RETURN_IF_FAILED(clearOut(changes));
  return attempt<IEditSessionChanges>([&] {
    ChangedIds found;
    found.inserts.isWanted = inserts;
    found.deletes.isWanted = deletes;
    found.updates.isWanted = updates;
    const auto properties = createOrThrow<IPropertySet>(CLSID_PropertySet);
    findChanges(*edits(), source, found);
    for (const ChangedIds::Kind* kind : {&found.inserts, &found.deletes, &found.updates}) {
      // A wanted kind without rows still gets its property, so a client can tell it from one that
      // it did not ask for.
      if (!kind->isWanted || !found.isComplete) continue;
      const Variant ids(fidSetOf(kind->ids));
      check(properties->SetProperty(BString(kind->name), &ids));
    }
    check(answer(changes, properties));
    return found.isComplete ? S_OK : S_FALSE;
  });
}

HRESULT SessionChanges::HasChanges(int32_t source, VARIANT_BOOL* has) noexcept {
  return produce<IEditSessionChanges>(has, [&] {
    PendingEdits& pending = *edits();
    if (!pending.delta().open()) return false;
    if (source == vornEditDataChangesSession) {
      Ref<IRow> first;
      return fetchRow(*pending.delta().search(pending.delta().filterFor(nullptr, kIsChangeRecord).get()), first);
    }
    const EditHistory::Operation* const operation = pending.history().openOperation();
    if (source != vornEditDataChangesOperation || !operation) return false;
    // The first row is usually enough. Only one that was changed back does not count.
    return std::ranges::any_of(*operation, [&](const auto& image) {
      ChangedIds found;
      // any() counts inserts and deletes whether they are wanted or not, but updates are only
      // compared on request.
      found.updates.isWanted = true;
      IdSet edited;
      edited.add(image.first);
      findChangesOf(pending, edited, found);
      return found.any();
    });
  });
}

HRESULT SessionChanges::GetBaseRow(int64_t oid, ICursor** cursor, IRow** row) noexcept {
  RETURN_IF_FAILED(clearOut(cursor, row));
  return attempt<IEditSessionChanges>([&] {
    const auto found = edits()->table().search(filterForRow(oid).get());
    const HRESULT fetched = found->NextRow(row);
    // The caller gets the cursor only with a successful fetch, and the result of NextRow as it is.
    if (succeeded(fetched)) *cursor = Ref(found).detach();
    return fetched;
  });
}

HRESULT SessionChanges::SearchBaseTable(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  RETURN_IF_FAILED(clearOut(cursor));
  if (!filter) return E_POINTER;
  return attempt<IEditSessionChanges>([&] {
    const auto found = edits()->table().search(filter, recycling != VARIANT_FALSE);
    check(queryOrThrow<IStoredCursorImpl>(found, E_FAIL)->PrepareToHandOn());
    return answer(cursor, found);
  });
}

}  // namespace vorn
