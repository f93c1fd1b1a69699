/*
 * Keeps the ids of a selection in memory, in an id set or in a list that remembers the order of
 * addition, and refuses ids that do not fit into 32 bits where callers need that. Normally an id
 * is either visible or in hidden_: hide() moves it there when its row is deleted, and show()
 * brings it back through add(), which clears the mark. Combining reads the visible ids of the
 * operand and builds a new store instead of changing this one.
 */
#include "query/selections/id_store.h"

#include <algorithm>
#include <utility>

#include <vorn/virtual_tables.h>

#include "core/tables/cursor_util.h"
#include "core/tables/filters.h"
#include "core/tables/rows_in_order.h"
#include "framework/cloning/cloning.h"
#include "framework/events/event_log.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "query/id_sets/id_enumerator.h"

namespace vorn::selections {

HRESULT requireNarrowCount(int64_t count) noexcept {
  // 2147483647 passes; 2147483648 is logged and refused.
  if (std::in_range<int32_t>(count)) return S_OK;
  LogCountConversionError(count);
  return refuse<ISelectionSet>(error::ValueTooWide);
}

HRESULT requireNarrowIds(IdSpan ids) noexcept {
  const auto wide = std::ranges::find_if(ids, [](int64_t id) { return !std::in_range<int32_t>(id); });
  if (wide == ids.end()) return S_OK;
  LogOIDConversionError(*wide);
  return refuse<ISelectionSet>(error::ValueTooWide);
}

void throwHoldsGlobalIds() {
  throw Failure(error::NotSupported, u"The selection holds GlobalIDs instead of ObjectIDs.");
}

Ref<IEnumIDs> enumerateList(std::function<Ids()> load) {
  struct Position {
    Ids ids;
    size_t next = 0;
  };
  // Walks the list that was loaded into the position, so later changes to the source do not
  // disturb it. At the end it returns S_FALSE and stays there.
  const auto step = [](Position& position, int64_t* id) {
    return position.next < position.ids.size() ? answer(id, position.ids[position.next++]) : S_FALSE;
  };
  return makeIdEnumerator<IEnumIDs>([load = std::move(load)] { return Position{load()}; }, step);
}

Ids IdStore::hidden() const {
  // copyFrom fills the list it is given, so the list needs its full length first. INT64_MIN as the
  // start leaves out no id.
  Ids ids(hidden_.count());
  hidden_.copyFrom(INT64_MIN, ids);
  return ids;
}

void MemoryStore::remove(IdSpan ids) {
  take(ids);
  for (const int64_t id : ids) hidden_.remove(id);
}

// After a failure, an id may be both shown and hidden. Either method then repeats what is missing.
void MemoryStore::hide(IdSpan ids) {
  // Ids that are not held must not be marked, or show() would later add rows that were never
  // selected. Marking comes before take(), so that a failure in between leaves an id in both
  // places and not in neither.
  Ids held;
  std::ranges::copy_if(ids, std::back_inserter(held), [&](int64_t id) { return holds(id); });
  for (const int64_t id : held) hidden_.add(id);
  take(held);
}

void MemoryStore::show(IdSpan ids) {
  // Collected in a list of its own, because add() removes the marks that are tested here.
  Ids restored;
  std::ranges::copy_if(ids, std::back_inserter(restored), [&](int64_t id) { return hidden_.contains(id); });
  add(restored);
}

int64_t IdSetStore::count() { return ask(*set_, &IFIDSet::Count); }

void IdSetStore::add(IdSpan ids) {
  for (const int64_t id : ids) {
    check(set_->Add(id));
    // Cleared after the set has accepted the id, so a failed Add leaves it hidden and show() can
    // try again.
    hidden_.remove(id);
  }
}

void IdSetStore::take(IdSpan ids) {
  for (const int64_t id : ids) check(set_->Delete(id));
}

bool IdSetStore::holds(int64_t id) {
  VARIANT_BOOL isFound = VARIANT_FALSE;
  check(set_->Find(id, &isFound));
  return isFound != VARIANT_FALSE;
}

Ref<IEnumIDs> IdSetStore::enumerate() { return ask(*set_, &IFIDSet::get_IDs); }

std::shared_ptr<IdStore> FidSetStore::copy() { return std::make_shared<FidSetStore>(cloneOf(set())); }

std::shared_ptr<IdStore> FidSetStore::combined(vornSetOperation operation, ISelectionSetImpl& other, bool) {
  const auto holder = query<IFIDSetSelectionImpl>(&other);
  // An operand of another class has its ids read one by one into a new set.
  const Ref<IFIDSet> others = holder ? ask(*holder, &IFIDSetSelectionImpl::get_IDSet) : idSetOf(idsOf(other));
  if (!others) throwHoldsGlobalIds();
  return std::make_shared<FidSetStore>(applySetOperation(operation, *query<IFIDSetOperator>(set()), others.get()));
}

void RowList::add(IdSpan ids) {
  ids_.reserve(ids_.size() + ids.size());
  for (const int64_t id : ids) {
    // A repeated id keeps its first position: adding 7, 3, 7 gives 7, 3.
    if (index_.add(id)) ids_.push_back(id);
    hidden_.remove(id);
  }
}

void RowList::take(IdSpan ids) {
  const int64_t before = index_.count();
  for (const int64_t id : ids) index_.remove(id);
  // Filters the list in one pass, and just if the index has shrunk, so ids that are not present
  // cost no pass.
  if (index_.count() != before) std::erase_if(ids_, [&](int64_t id) { return !index_.contains(id); });
}

Ref<IEnumIDs> RowList::enumerate() {
  return enumerateList([ids = ids_] { return ids; });
}

Ref<ICursor> RowList::search(const RowRequest& request) {
  const FilterUse use(*request.filter);
  const bool isReading = request.access == Access::Read;
  // Pages have the order of the ids, and so have searches without conditions. An update cursor may not be a page.
  if (use.spansResult || ((isReading || !use.hasConditions()) && std::ranges::is_sorted(ids_))) {
    const auto paged = query<IQueryFilterDefinition3>(request.filter);
    if (paged && isReading && !use.spansResult) check(paged->SetOffsetAndLimit(-1, limitOfPagedSearch(*request.table)));
    return searchIds(request, *idSetOf(ids_));
  }
  // Each search of a query table may read the whole query. Its rows are read-only, so many can be read ahead.
  if (isReading && query<IVirtualTable>(request.table)) {
    check(request.filter->AddField(ask(*request.table, &ITable::get_OIDFieldName)));
    return rowsInOrder(*request.table, ids_, [request](IdSpan ids) {
      // Gives every batch its own copy of the filter, so that what one search puts into it does
      // not reach the next.
      return searchIds({request.table, copyOfFilter(request.filter.get()), VARIANT_FALSE}, *idSetOf(ids));
    });
  }
  // Any other row is searched for when its turn comes, because the client may write it until then.
  std::vector<std::u16string> conditions(ids_.size());
  // One condition for each id, in the order of the list, makes the rows come back in that order.
  for (size_t i = 0; i < ids_.size(); ++i)
    check(CursorUtil::CreateIDWhereClause(request.table.get(), IdSpan(&ids_[i], 1), conditions[i]));
  return searchConditions(request, std::move(conditions));
}

std::shared_ptr<IdStore> RowList::combined(vornSetOperation operation, ISelectionSetImpl& other, bool) {
  RowList others;
  others.add(idsOf(other));
  const auto result = std::make_shared<RowList>();
  // With 3, 1 here and 1, 2 in the other, a union gives 3, 1, 2, a difference 3 and a symmetric
  // difference 3, 2. An intersection takes the order of the other selection.
  const auto addFrom = [&](const RowList& source, const RowList& tested, bool isInTested) {
    for (const int64_t id : source.ids_)
      if (tested.contains(id) == isInTested) result->add({&id, 1});
  };
  if (operation == vornSetUnion) result->add(ids_);
  if (operation == vornSetIntersection) addFrom(others, *this, true);
  if (operation == vornSetDifference || operation == vornSetSymmetricDifference) addFrom(*this, others, false);
  if (operation == vornSetUnion || operation == vornSetSymmetricDifference) addFrom(others, *this, false);
  return result;
}

Ids idsOf(ISelectionSetImpl& selection) {
  return readIds(*ask(*queryOrThrow<ISelectionSet>(&selection), &ISelectionSet::get_IDs));
}

}  // namespace vorn::selections
