#include "query/selections/selection_base.h"

#include <utility>

namespace vorn::selections {
namespace {

void requireKnownOperation(vornSetOperation operation) {
  if (operation < vornSetUnion || operation > vornSetSymmetricDifference) throw Failure(E_FAIL);
}

// The ids of the rows that the table's last undo removed.
Ids undoneIdsOf(ITable* table) {
  const auto undo = query<ILastUndoRedoInfo>(table);
  if (!undo || !ask(*undo, &ILastUndoRedoInfo::get_HasInfo)) return {};
  Ids ids(ask(*undo, &ILastUndoRedoInfo::get_FirstIDCount));
  if (!ids.empty()) check(undo->GetFirstIDs(std::ssize(ids), ids.data()));
  return ids;
}

}  // namespace

template <class Action>
decltype(auto) SelectionBase::useStore(Action&& action) {
  return failingAsEFail(rules_.storeFailuresAreEFail, [&] { return action(*ids_); });
}

// --- Set-up --------------------------------------------------------------------------------------

void SelectionBase::FinalRelease() noexcept {
  tableEvents_.disconnect();
  editEvents_.disconnect();
  if (isPersistent_) static_cast<void>(guard([&] { dropDeleted(); }));
}

// Row mode if `ids` is null.
void SelectionBase::install(Target target, std::shared_ptr<IdStore> ids, HeldRows rows) noexcept {
  target_ = std::move(target);
  holdsRows_ = !ids;
  ids_ = std::move(ids);
  rows_ = std::move(rows);
  deleted_.clear();
  if (isPersistent_) persist();
}

void SelectionBase::setUpWithIds(Target target, std::shared_ptr<IdStore> ids) {
  install(std::move(target), std::move(ids), {});
  connectEvents();
}

void SelectionBase::setUpWithRows(Target target, HeldRows rows) {
  install(std::move(target), nullptr, std::move(rows));
  connectEvents();
}

void SelectionBase::connectEvents() {
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(target_.table)) tolerate(dataset->get_Workspace(workspace.out()));
  editEvents_.connect(CLSID_WorkspaceEditEventsHelper, static_cast<IWorkspaceEditEvents*>(this),
                      IWorkspaceEditEvents::iid, workspace.get());
  tableEvents_.connect(CLSID_ObjectClassEventsHelper, static_cast<IObjectClassEvents*>(this), IObjectClassEvents::iid,
                       target_.table.get());
}

void SelectionBase::persist() noexcept {
  isPersistent_ = true;
  if (ids_) ids_->persist();
}

HeldRows SelectionBase::rowsKeptBySetUp(ITable* table) {
  if (!rules_.setUpKeepsRows || !holdsRows_ || !sameObject(table, target_.table.get())) return {};
  dropDeleted();
  return rows_;
}

std::shared_ptr<IdStore> SelectionBase::storeWith(const Target& target, IdSpan ids) const {
  return failingAsEFail(rules_.storeFailuresAreEFail, [&] {
    auto store = newStore(target);
    store->add(ids);
    return store;
  });
}

HRESULT SelectionBase::InitRows(ITable* table, IWorkspace* container, ITable*) noexcept {
  if (!table) return E_POINTER;
  return guard([&] { setUpWithRows({table, container}, rowsKeptBySetUp(table)); });
}

// The filter is evaluated once, for the ids. If they are few enough for row mode, their rows are then read by id.
HRESULT SelectionBase::Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                            IWorkspace* container) noexcept {
  if (!table) return E_POINTER;
  return guard([&] {
    const Target target{table, container};
    const bool isKnownType = type >= vornSelectionTypeIDs && type <= vornSelectionTypeRowsOrIDs;
    if (!isKnownType && sameObject(table, target_.table.get())) return connectEvents();
    Ids ids;
    if (isKnownType && option != vornSelectionOptionNone) {
      const RowRequest request{table, copyOfFilter(filter)};
      fetchOnlyIds(request);
      ids = readIds(*searchTable(request), option);
    }
    if (type == vornSelectionTypeRows || (type == vornSelectionTypeRowsOrIDs && rules_.prefersRows)) {
      HeldRows rows = rowsKeptBySetUp(table);
      if (rows.size()) ids = rows.missingOf(ids);
      if (rows.size() + ids.size() <= kRowLimit) {
        rows.addAll(HeldRows::fetch(*table, ids));
        return setUpWithRows(target, std::move(rows));
      }
      ids.insert(ids.end(), rows.ids().begin(), rows.ids().end());
    }
    setUpWithIds(target, storeWith(target, ids));
  });
}

HRESULT SelectionBase::InitFromCursor(ITable* table, ICursor* cursor, vornSelectionOption option,
                                      IWorkspace* container) noexcept {
  const bool readsCursor = option == vornSelectionOptionAll || option == vornSelectionOptionFirst;
  if (!table || (readsCursor && !cursor)) return E_POINTER;
  return guard([&] {
    const Target target{table, container};
    setUpWithIds(target, storeWith(target, readsCursor ? readIds(*cursor, option) : Ids()));
  });
}

// --- Events --------------------------------------------------------------------------------------

HRESULT SelectionBase::OnDelete(IObject* object) noexcept {
  if (!object) return S_OK;
  return guard([&] { deleted_.push_back(objectIdOf(*object)); });
}

HRESULT SelectionBase::OnRowsDeleted(int64_t count, const int64_t* ids) noexcept {
  if (count <= 0) return S_OK;
  if (!ids) return E_POINTER;
  return guard([&] { deleted_.insert(deleted_.end(), ids, ids + count); });
}

HRESULT SelectionBase::OnUndoEditOperation() noexcept {
  if (holdsRows_) return Refresh();
  // If dropping the ids fails here, they stay pending and the next method reports the failure.
  static_cast<void>(guard([&] {
    const Ids undone = undoneIdsOf(target_.table.get());
    deleted_.insert(deleted_.end(), undone.begin(), undone.end());
    dropDeleted();
  }));
  return S_OK;
}

void SelectionBase::dropDeleted() {
  if (deleted_.empty()) return;
  if (ids_)
    useStore([&](IdStore& store) { store.dropDeleted(deleted_); });
  else
    rows_.remove(deleted_);
  deleted_ = Ids();
}

// Starts every method that reads or changes the content.
void SelectionBase::prepare() {
  if (!target_.table) throw Failure(E_UNEXPECTED, u"The selection has not been set up.");
  dropDeleted();
}

// --- The content ---------------------------------------------------------------------------------

int64_t SelectionBase::storedCount() {
  return ids_ ? useStore([](IdStore& store) { return store.count(); }) : std::ssize(rows_);
}

HRESULT SelectionBase::get_Count(int64_t* count) noexcept {
  return produce(count, [&] {
    dropDeleted();
    return storedCount();
  });
}

HRESULT SelectionBase::GetStoredCount(int64_t* count) noexcept {
  return produce(count, [&] { return storedCount(); });
}

// No count is cached, so this only reports whether the ids can be counted.
HRESULT SelectionBase::UpdateCount() noexcept {
  return guard([&] { storedCount(); });
}

HRESULT SelectionBase::requireValidList(int64_t count, const int64_t* oids) const noexcept {
  if (!oids) return E_POINTER;
  if (rules_.hasNarrowIds || holdsRows_) RETURN_IF_FAILED(requireNarrowCount(count));
  return rules_.hasNarrowIds ? requireNarrowIds(IdSpan(oids, count)) : S_OK;
}

HRESULT SelectionBase::Add(int64_t oid) noexcept {
  if (!holdsRows_) return AddList(1, &oid);
  RETURN_IF_FAILED(requireValidList(1, &oid));
  return guard([&] {
    prepare();
    if (rows_.contains(oid)) return;
    Ref<IRow> row;
    failingAsEFail(rules_.rowFailuresAreEFail, [&] { check(target_.table->GetRow(oid, row.out())); });
    rows_.add(row);
  });
}

HRESULT SelectionBase::AddList(int64_t count, const int64_t* oids) noexcept {
  if (count <= 0) return S_OK;
  RETURN_IF_FAILED(requireValidList(count, oids));
  return guard([&] {
    prepare();
    const IdSpan ids(oids, count);
    if (ids_) return useStore([&](IdStore& store) { store.add(ids); });
    rows_.addAll(failingAsEFail(rules_.rowFailuresAreEFail,
                                [&] { return HeldRows::fetch(*target_.table, rows_.missingOf(ids)); }));
  });
}

HRESULT SelectionBase::RemoveList(int64_t count, const int64_t* oids) noexcept {
  if (count <= 0) return S_OK;
  RETURN_IF_FAILED(requireValidList(count, oids));
  return guard([&] {
    prepare();
    const IdSpan ids(oids, count);
    if (ids_) return useStore([&](IdStore& store) { store.remove(ids); });
    rows_.remove(ids);
  });
}

Ref<IEnumIDs> SelectionBase::enumerate() {
  prepare();
  if (ids_) return useStore([](IdStore& store) { return store.enumerate(); });
  return enumerateList([ids = rows_.ids()] { return ids; });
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
  return position >= 0 && position < std::ssize(rows_) ? answer(row, rows_.rows()[position]) : E_FAIL;
}

HRESULT SelectionBase::AddRow(IRow* row) noexcept {
  if (!holdsRows_) return E_FAIL;
  if (!row) return E_POINTER;
  return guard([&] {
    prepare();
    rows_.add(row);
  });
}

HRESULT SelectionBase::ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept {
  RETURN_IF_FAILED(clearOut(contains));
  if (!row) return E_POINTER;
  if (!holdsRows_) return E_FAIL;
  return produce(contains, [&] { return rows_.contains(objectIdOf(*row)); });
}

HRESULT SelectionBase::Refresh() noexcept {
  return guard([&] {
    dropDeleted();
    if (!rows_.size()) return;
    const RowRequest request{target_.table, copyOfFilter(nullptr), VARIANT_FALSE};
    rows_ = failingAsEFail(rules_.rowFailuresAreEFail,
                           [&] { return HeldRows::readFrom(*searchIds(request, *idSetOf(rows_.ids()))); });
  });
}

void SelectionBase::convertToIds() {
  prepare();
  if (holdsRows_) install(target_, storeWith(target_, rows_.ids()), {});
}

HRESULT SelectionBase::ConvertToIDs() noexcept {
  return guard([&] { convertToIds(); });
}

// --- Searching -----------------------------------------------------------------------------------

Ref<ICursor> SelectionBase::search(IQueryFilter* filter, VARIANT_BOOL recycling, Access access) {
  prepare();
  const RowRequest request{target_.table, copyOfFilter(filter), recycling, access};
  if (holdsRows_) {
    // A projected row is a copy, so updating it would leave the held row out of date.
    const FilterUse use(*request.filter);
    const bool needsTable = use.testsAttributes() || use.hasIdSet || use.spansResult || use.shiftsTimes ||
                            (use.projects && access != Access::Read);
    if (!needsTable)
      return searchHeldRows(request, rows_.rows(), [this, owner = Ref<ISelectionSet>(this)](int64_t id) {
        dropDeleted();
        return !holdsRows_ || rows_.contains(id);
      });
    failingAsEFail(rules_.rowFailuresAreEFail, [&] { convertToIds(); });
  }
  return useStore([&](IdStore& store) { return store.search(request); });
}

HRESULT SelectionBase::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] { return search(filter, recycling, Access::Read); });
}

HRESULT SelectionBase::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] {
    Ref<ICursor> opened = search(filter, recycling, Access::Update);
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
    convertToIds();
    const Target target{target_.table, container};
    const RowRequest request{target.table, copyOfFilter(filter)};
    const bool wantsIds = type == vornSelectionTypeIDs || type == vornSelectionTypeRowsOrIDs;
    std::shared_ptr<IdStore> store;
    if (wantsIds && option == vornSelectionOptionAll && !FilterUse(*request.filter).restrictsRows())
      store = ids_->copy();
    if (!store) {
      Ids ids;
      if (option == vornSelectionOptionAll || option == vornSelectionOptionFirst) {
        fetchOnlyIds(request);
        ids = useStore([&](IdStore& own) { return readIds(*own.search(request), option); });
      }
      store = storeWith(target, ids);
    }
    const Ref<SelectionBase> result = newSelection();
    result->setUpWithIds(target, std::move(store));
    return result;
  });
}

Ref<ISelectionSet> SelectionBase::combineRows(vornSetOperation operation, ISelectionSetImpl& other,
                                              int64_t otherCount) {
  requireKnownOperation(operation);
  HeldRows otherRows;
  for (int64_t i = 0; i < otherCount; ++i) {
    Ref<IRow> row;
    check(other.GetRow(i, row.out()));
    otherRows.add(row);
  }
  const Ref<SelectionBase> result = newSelection();
  result->setUpWithRows(target_, rows_.combined(operation, otherRows));
  return result;
}

Ref<ISelectionSet> SelectionBase::combineIds(vornSetOperation operation, ISelectionSetImpl& other) {
  failingAsEFail(rules_.rowFailuresAreEFail, [&] {
    convertToIds();
    check(other.ConvertToIDs());
  });
  requireKnownOperation(operation);
  const Ref<SelectionBase> result = newSelection();
  result->install(target_, useStore([&](IdStore& store) { return store.combined(operation, other); }), {});
  if (rules_.combinedIdsFollowEvents) result->connectEvents();
  return result;
}

HRESULT SelectionBase::Combine(ISelectionSet* other, vornSetOperation operation, ISelectionSet** result) noexcept {
  if (result) *result = nullptr;
  if (!other) return rules_.nullOperand;
  return produce(result, [&] {
    prepare();
    const bool bothHoldRows = operandHoldsRows(*other) && holdsRows_;
    const auto operand = query<ISelectionSetImpl>(other);
    if (!operand) throw Failure(E_NOINTERFACE);
    if (bothHoldRows) {
      const int64_t otherCount = ask(*other, &ISelectionSet::get_Count);
      if (rows_.size() + otherCount < kRowLimit)
        return failingAsEFail(rules_.rowFailuresAreEFail, [&] { return combineRows(operation, *operand, otherCount); });
    }
    return combineIds(operation, *operand);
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
  RETURN_IF_FAILED(answer(id, -1));
  return E_NOTIMPL;
}

}  // namespace vorn::selections
