// Both maps keep the key of each source row, and the related rows of each key. Events only mark rows as changed, and
// the next lookup reads those rows again: the object of an event may lack the key field, or hold values that were
// never stored.
#include "relationships/maps/relationship_maps.h"

#include <algorithm>
#include <array>
#include <optional>
#include <unordered_map>
#include <vector>

#include <vorn/errors.h>
#include <vorn/workspace.h>

#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "framework/events/event_link.h"
#include "relationships/maps/table_changes.h"

namespace vorn {
namespace {

Ref<IWorkspace> workspaceOfEnd(IRelationshipClass& relationshipClass, vornRelRole role) {
  return ask(*queryOrThrow<IDataset>(tableAt(relationshipClass, role), E_FAIL), &IDataset::get_Workspace);
}

void requireMappedKey(IRelationshipClass& relationshipClass, vornRelRole role) {
  const HRESULT result = guard([&] { keyFieldAt(relationshipClass, role); });
  check(result == error::FieldNotFound ? E_FAIL : result);
}

// Opens a cursor over the changed rows that still exist.
Ref<ICursor> searchChanged(const TableChanges& changes, IQueryFilter* filter, VARIANT_BOOL recycling) {
  ITable& table = changes.table();
  if (changes.areAllChanged()) {
    Ref<ICursor> cursor;
    check(table.Search(filter, recycling, cursor.out()));
    if (!cursor) throw Failure(E_FAIL);
    return cursor;
  }
  KeySearch search(KeyField(table, ask(table, &ITable::get_OIDFieldName).view()));
  for (const int64_t id : changes.changedIds()) search.add(Variant(id));
  return search.open(filter, recycling);
}

// Lookup is the interface through which Self returns a related row. Held is what it keeps of one: Ref<IRow> or int64_t.
template <class Self, class Lookup, class Held>
class RelationshipMap : public Implements<Self, IRelationshipMap, Lookup, IObjectClassEvents, IWorkspaceEditEvents> {
 public:
  void FinalRelease() noexcept override {
    for (const auto& hint : hints_)
      if (hint) static_cast<void>(hint->EndUse());
    for (EventLink* link : {&relatedEvents_, &sourceEvents_, &originEdits_, &destinationEdits_}) link->disconnect();
  }

  HRESULT Init(IRelationshipClass* relationshipClass, VARIANT_BOOL forward,
               IQueryFilter* relatedFilter) noexcept override {
    if (std::exchange(wasInitCalled_, true)) return E_FAIL;
    if (!relationshipClass) return E_POINTER;
    relationshipClass_ = relationshipClass;
    sourceRole_ = forward ? vornRelRoleOrigin : vornRelRoleDestination;
    return guard([&] {
      relatedFilter_ = selections::keptFilter(relatedFilter);
      chooseTables();
      const Ref<IWorkspace> origin = workspaceOfEnd(*relationshipClass, vornRelRoleOrigin);
      const Ref<IWorkspace> destination = workspaceOfEnd(*relationshipClass, vornRelRoleDestination);
      if (!origin || ask(*origin, &IWorkspace::get_Type) != vornFileSystemWorkspace) throw Failure(E_FAIL);
      catchUp();
      connectEvents(origin.get(), destination.get());
      isFilled_ = true;
    });
  }

  HRESULT OnCreate(IObject* object) noexcept override { return onRowWritten(object); }
  HRESULT OnDelete(IObject* object) noexcept override { return onRowWritten(object); }
  HRESULT OnChange(IObject* object) noexcept override { return onRowWritten(object); }

  HRESULT OnStartEditing(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT OnStopEditing(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT OnStartEditOperation() noexcept override { return S_OK; }
  HRESULT OnStopEditOperation() noexcept override { return S_OK; }
  HRESULT OnAbortEditOperation() noexcept override { return S_OK; }
  HRESULT OnUndoEditOperation() noexcept override { return onUndoOrRedo(); }
  HRESULT OnRedoEditOperation() noexcept override { return onUndoOrRedo(); }

 protected:
  bool isFilled() const noexcept { return isFilled_; }

  // Returns null if no row is related, or if there is no such source row.
  const Held* find(int64_t sourceId) {
    catchUp();
    const auto key = sourceKeys_.find(sourceId);
    const auto rows = key == sourceKeys_.end() ? related_.end() : related_.find(key->second);
    return rows == related_.end() ? nullptr : &rows->second.front().held;
  }

 private:
  static constexpr bool kHoldsRows = std::is_same_v<Held, Ref<IRow>>;
  struct Related {
    int64_t id;  // -1 unless followsRelatedIds_
    Held held;
  };

  // --- Set-up --------------------------------------------------------------------------------------

  void chooseTables() {
    requireMappedKey(*relationshipClass_, vornRelRoleOrigin);
    requireMappedKey(*relationshipClass_, vornRelRoleDestination);
    const Ref<ITable> source = tableAt(*relationshipClass_, sourceRole_);
    const Ref<ITable> related = tableAt(*relationshipClass_, oppositeOf(sourceRole_));
    const bool relatedHasIds = ask(*related, &ITable::get_HasOID);
    if (!ask(*source, &ITable::get_HasOID) || !(kHoldsRows || relatedHasIds)) throw Failure(E_FAIL);
    followsRelatedIds_ = relatedHasIds && !relatedFilter_;
    sourceChanges_.emplace(*source);
    relatedChanges_.emplace(*related);
    hints_ = {query<ITableUseHint>(source), query<ITableUseHint>(related)};
    for (const auto& hint : hints_)
      if (hint) static_cast<void>(hint->BeginUse(ITableUseHint::kMapped));
  }

  // An object that serves both ends is connected once, so that no write is accounted for twice.
  void connectEvents(IWorkspace* origin, IWorkspace* destination) {
    const auto connectRows = [&](EventLink& link, ITable* table) {
      link.connect(CLSID_ObjectClassEventsHelper, static_cast<IObjectClassEvents*>(this), IObjectClassEvents::iid,
                   table);
    };
    const auto connectEdits = [&](EventLink& link, IWorkspace* workspace) {
      link.connect(CLSID_WorkspaceEditEventsHelper, static_cast<IWorkspaceEditEvents*>(this), IWorkspaceEditEvents::iid,
                   workspace);
    };
    connectRows(relatedEvents_, &relatedChanges_->table());
    if (!relatesToItself()) connectRows(sourceEvents_, &sourceChanges_->table());
    connectEdits(originEdits_, origin);
    if (!sameObject(origin, destination)) connectEdits(destinationEdits_, destination);
  }

  bool relatesToItself() const noexcept { return sameObject(&sourceChanges_->table(), &relatedChanges_->table()); }

  // --- Events --------------------------------------------------------------------------------------

  HRESULT onRowWritten(IObject* object) noexcept {
    const auto row = query<IRow>(object);
    if (!row || !isFilled_) return S_OK;
    Ref<ITable> table;
    static_cast<void>(row->get_Table(table.out()));
    // The rows of a wrapped table return the inner table. Its counts then show that any row may have changed.
    for (TableChanges* changes : {&*sourceChanges_, &*relatedChanges_})
      if (sameObject(table.get(), &changes->table())) changes->onRowWritten(*row);
    return S_OK;
  }

  HRESULT onUndoOrRedo() noexcept {
    if (!isFilled_) return S_OK;
    sourceChanges_->onUndoOrRedo();
    relatedChanges_->onUndoOrRedo();
    return S_OK;
  }

  // --- Reading -------------------------------------------------------------------------------------

  // The marks of a table are cleared only after it has been read completely.
  void catchUp() {
    TableChanges &source = *sourceChanges_, &related = *relatedChanges_;
    source.detectUnreportedWrites();
    related.detectUnreportedWrites();
    if (!followsRelatedIds_ && !related.changedIds().empty()) related.markAllChanged();
    if (related.areAllChanged()) source.markAllChanged();  // the key field may have another type now
    const auto hasChanges = [](const TableChanges& table) {
      return table.areAllChanged() || !table.changedIds().empty();
    };
    if (!hasChanges(source) && !hasChanges(related)) return;

    const KeyField relatedKey = keyFieldAt(*relationshipClass_, oppositeOf(sourceRole_));
    if (hasChanges(related)) readRelated(relatedKey);
    related.clear();
    if (hasChanges(source)) readSources(keyFieldAt(*relationshipClass_, sourceRole_), relatedKey);
    source.clear();
  }

  void readSources(const KeyField& sourceKey, const KeyField& relatedKey) {
    if (sourceChanges_->areAllChanged()) sourceKeys_.clear();
    for (const int64_t id : sourceChanges_->changedIds()) sourceKeys_.erase(id);
    const Ref<ICursor> cursor =
        searchChanged(*sourceChanges_, newFilter(sourceKey.idAndKeyColumns()).get(), VARIANT_TRUE);
    for (Ref<IRow> row; fetchRow(*cursor, row);)
      if (auto key = relatedKey.usableKeyOf(sourceKey.valueIn(*row)))
        sourceKeys_.insert_or_assign(ask(*row, &IRow::get_OID), *std::move(key));
  }

  void readRelated(const KeyField& relatedKey) {
    if (relatedChanges_->areAllChanged()) {
      related_.clear();
      relatedKeys_.clear();
    }
    Ref<IQueryFilter> filter = relatedFilter_;
    if (!kHoldsRows) {
      filter = selections::copyOfFilter(relatedFilter_.get());
      check(filter->put_SubFields(BString(relatedKey.idAndKeyColumns())));
    }
    const Ref<ICursor> cursor = searchChanged(*relatedChanges_, filter.get(), flag(!kHoldsRows));
    for (const int64_t id : relatedChanges_->changedIds()) removeRelated(id);
    // If this fails half way, the lists may be inconsistent.
    relatedChanges_->markAllChanged();
    for (Ref<IRow> row; fetchRow(*cursor, row);)
      if (const auto key = relatedKey.usableKeyOf(relatedKey.valueIn(*row))) addRelated(*key, row);
  }

  static Held heldOf(const Ref<IRow>& row) {
    if constexpr (kHoldsRows)
      return row;
    else
      return ask(*row, &IRow::get_OID);
  }

  void addRelated(const RelationKey& key, const Ref<IRow>& row) {
    std::vector<Related>& rows = related_[key];
    if (followsRelatedIds_) {
      const int64_t id = ask(*row, &IRow::get_OID);
      relatedKeys_.insert_or_assign(id, key);
      rows.insert(std::ranges::upper_bound(rows, id, {}, &Related::id), {id, heldOf(row)});
    } else if (rows.empty()) {
      rows.push_back({-1, heldOf(row)});
    }
  }

  void removeRelated(int64_t id) noexcept {
    const auto key = relatedKeys_.find(id);
    if (key == relatedKeys_.end()) return;
    const auto rows = related_.find(key->second);
    rows->second.erase(std::ranges::lower_bound(rows->second, id, {}, &Related::id));
    if (rows->second.empty()) related_.erase(rows);
    relatedKeys_.erase(key);
  }

  bool wasInitCalled_ = false, isFilled_ = false;
  Ref<IRelationshipClass> relationshipClass_;
  vornRelRole sourceRole_ = vornRelRoleOrigin;
  Ref<IQueryFilter> relatedFilter_;
  // False without related ObjectIDs, and with a filter, which may order or limit the rows. Then only the first row of
  // each key is kept, and any change makes the map read all related rows again.
  bool followsRelatedIds_ = false;
  std::optional<TableChanges> sourceChanges_, relatedChanges_;
  std::array<Ref<ITableUseHint>, 2> hints_;
  EventLink relatedEvents_, sourceEvents_, originEdits_, destinationEdits_;

  // All keys are those of the related key field. Rows without a key are left out.
  std::unordered_map<int64_t, RelationKey> sourceKeys_, relatedKeys_;
  std::unordered_map<RelationKey, std::vector<Related>, RelationKey::Hash> related_;  // sorted by id; none is empty
};

class CachedRelationshipMap final : public RelationshipMap<CachedRelationshipMap, ICachedRelationshipMap, Ref<IRow>> {
 public:
  static constexpr ClassInfo about{.name = u"CachedRelationshipMap"};

  HRESULT GetRelatedRow(int64_t sourceId, IRow** related) noexcept override {
    RETURN_IF_FAILED(clearOut(related));
    if (sourceId < 0) return E_FAIL;
    if (!isFilled()) return E_UNEXPECTED;
    return guard([&] {
      const Ref<IRow>* row = find(sourceId);
      return row ? answer(related, *row) : S_FALSE;
    });
  }
};

class RandomRelationshipMap final : public RelationshipMap<RandomRelationshipMap, IRandomRelationshipMap, int64_t> {
 public:
  static constexpr ClassInfo about{.name = u"RandomRelationshipMap"};

  HRESULT GetRelatedObjectID(int64_t sourceId, int64_t* relatedId) noexcept override {
    RETURN_IF_FAILED(answer(relatedId, -1));
    if (sourceId < 0 || !isFilled()) return E_FAIL;
    return guard([&] {
      if (const int64_t* id = find(sourceId)) *relatedId = *id;
    });
  }
};

}  // namespace

Ref<IRelationshipMap> newCachedRelationshipMap() { return make<CachedRelationshipMap, IRelationshipMap>(); }
Ref<IRelationshipMap> newRandomRelationshipMap() { return make<RandomRelationshipMap, IRelationshipMap>(); }

}  // namespace vorn
