/*
 * Keeps a selection's ObjectIDs in a store and in step with the rows of its table. Delete, edit
 * and rollback signals only mark ids as suspect; followRows later looks these up in the table and
 * hides or shows them in the store. Editing, enumerating, searching and combining run this through
 * prepare, while GetStoredCount, GetRow and ContainsRow use the store as last compared. The Init
 * methods, Select and Combine build their results through setUp, which swaps in the store, target
 * and event links. Helpers throw Failure, and guard or produce turns that into the HRESULT of the
 * noexcept methods.
 */
#include "query/selections/selection_base.h"

#include <algorithm>
#include <utility>

#include <vorn/joined_tables.h>
#include <vorn/write_counts.h>

#include "core/relationships/relationship_ends.h"

namespace vorn::selections {
namespace {

// Relies on the operations being consecutive enumerators from vornSetUnion to
// vornSetSymmetricDifference, since a caller can pass any integer as the enum.
void requireKnownOperation(vornSetOperation operation) {
  if (operation < vornSetUnion || operation > vornSetSymmetricDifference) throw Failure(E_FAIL);
}

// Returns those of the ids that have a row.
IdSet findRows(const Ref<ITable>& table, IdSpan ids) {
  IdSet found;
  if (ids.empty()) return found;
  const RowRequest request{table, copyOfFilter(nullptr)};
  fetchOnlyIds(request);
  for (const int64_t id : readIds(*searchIds(request, *idSetOf(ids)))) found.add(id);
  return found;
}

void append(Ids& ids, const Ids& added) { ids.insert(ids.end(), added.begin(), added.end()); }

// Returns 0 for a table that does not count its rollbacks.
uint64_t rollbacksOf(ITable& table) {
  const auto counter = query<ITableWriteCounts>(&table);
  return counter ? ask(*counter, &ITableWriteCounts::get_WriteCounts).rollbacks : 0;
}

// A dropped table counts as one without rows, so TableNotFound ends the action quietly; every
// other failure goes on to the caller.
void unlessDropped(auto&& action) {
  try {
    action();
  } catch (const Failure& failure) {
    if (failure.result != error::TableNotFound) throw;
  }
}

}  // namespace

// Dereferences ids_ unchecked, so callers first run prepare or test ids_ themselves. The result of
// the action is passed through unchanged.
template <class Action>
decltype(auto) SelectionBase::useStore(Action&& action) {
  return failingAsEFail(rules_.storeFailuresAreEFail, [&] { return action(*ids_); });
}

// --- Set-up --------------------------------------------------------------------------------------

void SelectionBase::FinalRelease() noexcept { watch_ = {}; }

// The rollback count is read before the events are connected and before setUp makes the store. A
// rollback in between therefore shows up as a changed count at the next followRows. If the
// workspace cannot be had, the edit events are connected with a null one.
SelectionBase::RowWatch SelectionBase::watchRows(ITable& table) {
  RowWatch watch{.rollbacks = rollbacksOf(table)};
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(&table)) tolerate(dataset->get_Workspace(workspace.out()));
  watch.editEvents.connect(CLSID_WorkspaceEditEventsHelper, static_cast<IWorkspaceEditEvents*>(this),
                           IWorkspaceEditEvents::iid, workspace.get());
  watch.tableEvents.connect(CLSID_ObjectClassEventsHelper, static_cast<IObjectClassEvents*>(this),
                            IObjectClassEvents::iid, &table);
  return watch;
}

// Whatever can throw comes first: if watchRows or makeStore fails, the previous store, target and
// event links stay in use. The old suspects are dropped because they belong to the replaced store,
// and a persistent selection passes that state on to the new one.
void SelectionBase::setUp(Target target, const std::function<std::shared_ptr<IdStore>()>& makeStore) {
  RowWatch watch = watchRows(*target.table);
  ids_ = makeStore();
  target_ = std::move(target);
  watch_ = std::move(watch);
  suspects_.clear();
  areAllSuspect_ = false;
  if (isPersistent_) persist();
}

void SelectionBase::persist() noexcept {
  isPersistent_ = true;
  if (ids_) ids_->persist();
}

Ids SelectionBase::rowsKeptBySetUp(ITable* table) {
  if (!rules_.setUpKeepsRows || !holdsRows() || !isSameClass(table, target_.table.get())) return {};
  // Deletions already reported are applied first, so that the new set-up does not carry them over.
  followRows();
  return storeAs<RowList>()->ids();
}

std::shared_ptr<IdStore> SelectionBase::storeWith(const Target& target, IdSpan ids) const {
  return failingAsEFail(rules_.storeFailuresAreEFail, [&] { return newStore(target, ids); });
}

HRESULT SelectionBase::InitRows(ITable* table, IWorkspace* container, ITable*) noexcept {
  if (!table) return E_POINTER;
  return guard([&] {
    const auto rows = std::make_shared<RowList>();
    rows->add(rowsKeptBySetUp(table));
    setUp({table, container}, [&] { return rows; });
  });
}

// An unknown type leaves an existing selection on the same table untouched, and gives an empty one
// on another table. With a known type, the filter is searched unless the option is
// vornSelectionOptionNone.
HRESULT SelectionBase::Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                            IWorkspace* container) noexcept {
  if (!table) return E_POINTER;
  return guard([&] {
    const Target target{table, container};
    const bool isKnownType = type >= vornSelectionTypeIDs && type <= vornSelectionTypeRowsOrIDs;
    if (!isKnownType && isSameClass(table, target_.table.get())) return;
    Ids ids;
    if (isKnownType && option != vornSelectionOptionNone) {
      const RowRequest request{table, copyOfFilter(filter)};
      fetchOnlyIds(request);
      ids = readIds(*searchTable(request), option);
    }
    if (type == vornSelectionTypeRows || (type == vornSelectionTypeRowsOrIDs && rules_.prefersRows)) {
      const auto rows = std::make_shared<RowList>();
      rows->add(rowsKeptBySetUp(table));
      rows->add(ids);
      // Kept rows count towards the limit of 100. With 40 kept rows, 60 other found ones still
      // give row mode, but 61 make 101, and all of these ids then go to the id store.
      if (rows->count() <= kRowLimit) return setUp(target, [&] { return rows; });
      ids = rows->ids();
    }
    setUp(target, [&] { return storeWith(target, ids); });
  });
}

HRESULT SelectionBase::InitFromCursor(ITable* table, ICursor* cursor, vornSelectionOption option,
                                      IWorkspace* container) noexcept {
  // The cursor is needed only for these two options; any other gives an empty selection and
  // accepts a null cursor.
  const bool readsCursor = option == vornSelectionOptionAll || option == vornSelectionOptionFirst;
  if (!table || (readsCursor && !cursor)) return E_POINTER;
  return guard([&] {
    const Target target{table, container};
    setUp(target, [&] { return storeWith(target, readsCursor ? readIds(*cursor, option) : Ids()); });
  });
}

// --- Deleted and restored rows -------------------------------------------------------------------

HRESULT SelectionBase::OnDelete(IObject* object) noexcept {
  if (!object) return S_OK;
  // Only notes the id, even if it was never selected. The table is not searched until followRows
  // runs.
  return guard([&] { suspects_.push_back(objectIdOf(*object)); });
}

HRESULT SelectionBase::OnRowsDeleted(int64_t count, const int64_t* ids) noexcept {
  if (count <= 0) return S_OK;
  if (!ids) return E_POINTER;
  return guard([&] { suspects_.insert(suspects_.end(), ids, ids + count); });
}

// A failure leaves the same rows suspect, and a repetition finishes the work.
void SelectionBase::followRows() {
  if (!ids_ || !ids_->followsRows()) return;
  unlessDropped([&] {
    // The count is taken before the rows are looked up, so a rollback during the lookup is noticed
    // next time. The new count is stored at once, but areAllSuspect_ keeps the finding if a later
    // step throws.
    const uint64_t rollbacks = rollbacksOf(*target_.table);
    areAllSuspect_ |= rollbacks != std::exchange(watch_.rollbacks, rollbacks);
  });
  if (areAllSuspect_) {
    suspects_ = useStore([](IdStore& store) { return readIds(*store.enumerate()); });
    // Hidden ids are compared too, because a rollback or an undo can bring their rows back.
    append(suspects_, ids_->hidden());
  }
  IdSet existing;  // none if the table was dropped
  unlessDropped([&] { existing = findRows(target_.table, suspects_); });
  // Moves the ids without a row to the end. Suspects 4, 9 and 12 with 9 deleted become 4, 12, 9:
  // the store hides 9 and shows 4 and 12. After a drop nothing exists, so every suspect is hidden.
  const auto missing =
      std::stable_partition(suspects_.begin(), suspects_.end(), [&](int64_t id) { return existing.contains(id); });
  useStore([&](IdStore& store) {
    store.hide({missing, suspects_.end()});
    store.show({suspects_.begin(), missing});
  });
  suspects_ = Ids();
  areAllSuspect_ = false;
}

void SelectionBase::prepare() {
  if (!target_.table) throw Failure(E_UNEXPECTED, u"The selection has not been set up.");
  followRows();
}

HRESULT SelectionBase::Refresh() noexcept {
  return guard([&] {
    // Row mode compares all its ids; id mode only those already suspect. Before a set-up this does
    // nothing and succeeds.
    areAllSuspect_ |= holdsRows();
    followRows();
  });
}

// --- The content ---------------------------------------------------------------------------------

int64_t SelectionBase::storedCount() {
  return ids_ ? useStore([](IdStore& store) { return store.count(); }) : 0;
}

HRESULT SelectionBase::get_Count(int64_t* count) noexcept {
  return produce(count, [&] {
    followRows();
    return storedCount();
  });
}

HRESULT SelectionBase::GetStoredCount(int64_t* count) noexcept {
  // Skips followRows, so rows deleted since the last comparison may still be counted.
  return produce(count, [&] { return storedCount(); });
}

// No count is cached, so this only reports whether the ids can be counted.
HRESULT SelectionBase::UpdateCount() noexcept {
  return guard([&] { storedCount(); });
}

HRESULT SelectionBase::requireValidList(int64_t count, const int64_t* oids) const noexcept {
  if (!oids) return E_POINTER;
  // Row mode limits the count even for a class that accepts wide ids; the ids themselves are
  // checked only under hasNarrowIds.
  if (rules_.hasNarrowIds || holdsRows()) RETURN_IF_FAILED(requireNarrowCount(count));
  return rules_.hasNarrowIds ? requireNarrowIds(IdSpan(oids, count)) : S_OK;
}

// In row mode the row is fetched to prove that it exists, so an id without a row fails here, while
// AddList leaves it out silently. An id already held succeeds without a fetch.
HRESULT SelectionBase::Add(int64_t oid) noexcept {
  if (!holdsRows()) return AddList(1, &oid);
  RETURN_IF_FAILED(requireValidList(1, &oid));
  return guard([&] {
    prepare();
    if (storeAs<RowList>()->contains(oid)) return;
    Ref<IRow> row;
    failingAsEFail(rules_.rowFailuresAreEFail, [&] { check(target_.table->GetRow(oid, row.out())); });
    ids_->add({&oid, 1});
  });
}

HRESULT SelectionBase::AddList(int64_t count, const int64_t* oids) noexcept {
  if (count <= 0) return S_OK;
  RETURN_IF_FAILED(requireValidList(count, oids));
  return guard([&] {
    prepare();
    const IdSpan ids(oids, count);
    const auto* const rows = storeAs<RowList>();
    if (!rows) return useStore([&](IdStore& store) { store.add(ids); });
    Ids added;
    // Only ids that are not yet held are looked up in the table.
    std::ranges::copy_if(ids, std::back_inserter(added), [&](int64_t id) { return !rows->contains(id); });
    const IdSet existing = failingAsEFail(rules_.rowFailuresAreEFail, [&] { return findRows(target_.table, added); });
    std::erase_if(added, [&](int64_t id) { return !existing.contains(id); });
    ids_->add(added);
  });
}

HRESULT SelectionBase::RemoveList(int64_t count, const int64_t* oids) noexcept {
  if (count <= 0) return S_OK;
  RETURN_IF_FAILED(requireValidList(count, oids));
  return guard([&] {
    prepare();
    const IdSpan ids(oids, count);
    useStore([&](IdStore& store) { store.remove(ids); });
  });
}

Ref<IEnumIDs> SelectionBase::enumerate() {
  prepare();
  return useStore([](IdStore& store) { return store.enumerate(); });
}

HRESULT SelectionBase::get_IDs(IEnumIDs** oids) noexcept {
  return produce(oids, [&] { return enumerate(); });
}

HRESULT SelectionBase::get_IDs64(IEnumIDs64** oids) noexcept {
  return produce(oids, [&] { return query<IEnumIDs64>(enumerate()); });
}

// --- Row mode ------------------------------------------------------------------------------------

HRESULT SelectionBase::GetRow(int64_t position, IRow** row) noexcept {
  RETURN_IF_FAILED(clearOut(row));
  const auto* const rows = storeAs<RowList>();
  // Positions start at 0, so three ids allow 0 to 2. They refer to the list as it stands, since
  // followRows is not called here.
  if (!rows || position < 0 || position >= std::ssize(rows->ids())) return E_FAIL;
  return target_.table->GetRow(rows->ids()[position], row);
}

HRESULT SelectionBase::AddRow(IRow* row) noexcept {
  if (!holdsRows()) return E_FAIL;
  if (!row) return E_POINTER;
  // No lookup is needed as in Add, because the caller already has the row.
  return guard([&] {
    prepare();
    const int64_t id = objectIdOf(*row);
    ids_->add({&id, 1});
  });
}

HRESULT SelectionBase::ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept {
  RETURN_IF_FAILED(clearOut(contains));
  if (!row) return E_POINTER;
  if (!holdsRows()) return E_FAIL;
  return produce(contains, [&] { return storeAs<RowList>()->contains(objectIdOf(*row)); });
}

// The new store receives the hidden ids as well and hides them again; without them, a restored row
// would be missing from the selection. ids_ is replaced last, so a failure leaves the old store in
// use.
void SelectionBase::renewStore() {
  Ids ids = readIds(*enumerate());
  const Ids hidden = ids_->hidden();
  append(ids, hidden);
  const std::shared_ptr<IdStore> store = storeWith(target_, ids);
  failingAsEFail(rules_.storeFailuresAreEFail, [&] { store->hide(hidden); });
  ids_ = store;
}

void SelectionBase::convertToIds() {
  prepare();
  if (holdsRows()) renewStore();
}

HRESULT SelectionBase::ConvertToIDs() noexcept {
  return guard([&] { convertToIds(); });
}

// --- Searching -----------------------------------------------------------------------------------

Ref<ICursor> SelectionBase::search(IQueryFilter* filter, VARIANT_BOOL recycling, Access access) {
  prepare();
  const RowRequest request{target_.table, copyOfFilter(filter), recycling, access};
  return useStore([&](IdStore& store) { return store.search(request); });
}

HRESULT SelectionBase::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] { return search(filter, recycling, Access::Read); });
}

HRESULT SelectionBase::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] {
    Ref<ICursor> opened = search(filter, recycling, Access::Update);
    // A cursor without ICursorImpl is returned as it is, and a failure to start the listener does
    // not fail the update.
    if (const auto internal = query<ICursorImpl>(opened)) static_cast<void>(internal->StartListener());
    return opened;
  });
}

HRESULT SelectionBase::UpdateInternal(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] { return search(filter, recycling, Access::InternalUpdate); });
}

// --- New selections ------------------------------------------------------------------------------

HRESULT SelectionBase::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                              IWorkspace* container, ISelectionSet** selection) noexcept {
  return produce(selection, [&]() -> Ref<ISelectionSet> {
    prepare();
    const Target target{target_.table, container};
    const RowRequest request{target.table, copyOfFilter(filter)};
    const bool wantsIds = type == vornSelectionTypeIDs || type == vornSelectionTypeRowsOrIDs;
    // The store can be copied only if the result would hold the same ids: all of them, no
    // restricting filter, and no container that asks for storage elsewhere.
    const bool canCopy =
        wantsIds && option == vornSelectionOptionAll && !container && !FilterUse(*request.filter).restrictsRows();
    const Ref<SelectionBase> result = newSelection();
    result->setUp(target, [&] {
      // The copy may be null, in which case the ids are searched like those of any other request.
      if (auto copy = canCopy ? ids_->copy() : nullptr) return copy;
      Ids ids;
      if (option == vornSelectionOptionAll || option == vornSelectionOptionFirst) {
        fetchOnlyIds(request);
        ids = useStore([&](IdStore& own) { return readIds(*own.search(request), option); });
      }
      return result->storeWith(target, ids);
    });
    return result;
  });
}

// Both operands must be of the same class and select from the same table. The call can change
// them: either may be converted to id mode, and stays so afterwards.
HRESULT SelectionBase::Combine(ISelectionSet* other, vornSetOperation operation, ISelectionSet** result) noexcept {
  if (result) *result = nullptr;
  if (!other) return rules_.nullOperand;
  return produce(result, [&]() -> Ref<ISelectionSet> {
    prepare();
    // The ObjectIDs of a joined table are those of its source table.
    const auto joined = query<IRelQueryTableSelectionSet>(other);
    const Ref<ISelectionSet> rows =
        joined ? ask(*joined, &IRelQueryTableSelectionSet::get_SourceSelectionSet) : Ref<ISelectionSet>(other);
    if (!rows) throw Failure(E_FAIL);
    // The other operand is asked first, so that its class is checked even when this selection is
    // in id mode.
    const bool bothHoldRows = operandHoldsRows(*rows) && holdsRows();
    const auto operand = query<ISelectionSetImpl>(rows);
    if (!operand) throw Failure(E_NOINTERFACE, kOtherClass);
    if (!isSameClass(ask(*rows, &ISelectionSet::get_Target).get(), target_.table.get()))
      throw Failure(E_FAIL, u"The selections belong to different tables.");
    // Row mode survives only if both operands use it and their counts add up to less than 100: 60
    // and 39 stay, 60 and 40 are converted. The sum is the largest size that a union can reach.
    if (!bothHoldRows || storedCount() + ask(*rows, &ISelectionSet::get_Count) >= kRowLimit) {
      convertToIds();
      check(operand->ConvertToIDs());
    }
    requireKnownOperation(operation);
    const Ref<SelectionBase> combined = newSelection();
    combined->setUp(target_, [&] {
      return useStore([&](IdStore& store) {
        const auto* same = implementationOf<SelectionBase>(rows.get(), classInfo().clsid);
        // One operand with hidden ids is enough for the store to be told, whichever side it is on.
        const bool hidesIds = store.hidesIds() || (same && same->ids_->hidesIds());
        return store.combined(operation, *operand, hidesIds);
      });
    });
    return combined;
  });
}

HRESULT SelectionBase::get_HeldIDs(IFIDSet** ids) noexcept {
  return produce(ids, [&] {
    // Without a set-up the answer is null, not a failure.
    followRows();
    return ids_ ? useStore([](IdStore& store) { return store.heldIds(); }) : nullptr;
  });
}

// --- What only one class supports ----------------------------------------------------------------

HRESULT SelectionBase::get_Descriptor(IUnknown** descriptor) noexcept {
  RETURN_IF_FAILED(clearOut(descriptor));
  return E_NOTIMPL;
}

HRESULT SelectionBase::get_GlobalIDs(SAFEARRAY** globalIds) noexcept {
  if (globalIds) *globalIds = nullptr;
  return E_NOTIMPL;
}

HRESULT SelectionBase::get_SelectionID(int32_t* id) noexcept {
  // The caller's variable is set to -1 even though the call then reports E_NOTIMPL.
  RETURN_IF_FAILED(answer(id, -1));
  return E_NOTIMPL;
}

}  // namespace vorn::selections
