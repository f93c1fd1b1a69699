/*
 * Points a joined table at the tables of the same names in another workspace. ReplaceTables works
 * on a copy of the settings: nested joins move themselves, other tables are exchanged for their
 * counterparts, and a relationship class between the new tables is opened or made. The copy is
 * applied to the joined table only after all this has worked. If it has not, NestedMove takes the
 * nested joins back as it is destroyed. Finally the base tables before and after are compared, and
 * the changed pairs are added to the caller's list.
 */
#include "joins/table/join_replacement.h"

#include <vorn/memory_relationships.h>
#include <vorn/names.h>
#include <vorn/version_changes.h>
#include <vorn/workspace.h>
#include <vorn/workspace_connections.h>

#include "core/errors.h"
#include "core/tables/wrappers.h"
#include "core/workspace/workspaces.h"
#include "joins/table/base_tables.h"
#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

struct Move {
  IWorkspace* from;
  IWorkspace* to;
};

bool isIn(IUnknown* table, IWorkspace* workspace) { return sameObject(workspaceOfTable(table).get(), workspace); }

// Returns what `open` returns, or null if there is no such dataset. Throws on any other failure.
template <class Open>
auto ifFound(Open&& open) -> decltype(open()) {
  try {
    return open();
  } catch (const Failure& failure) {
    // Only these two errors mean that the dataset is absent. Others, such as a lost connection,
    // must not pass for a missing table.
    if (failure.result != error::TableNotFound && failure.result != error::DatasetNotFound) throw;
    return nullptr;
  }
}

// Returns the table of the same name in the other workspace, or null if there is none.
Ref<ITable> tableOfSameName(const Ref<ITable>& table, const Move& move) {
  const auto dataset = queryOrThrow<IDataset>(table);
  Ref<IName> fullName;
  if (hasValue(dataset->get_FullName(fullName.out())))
    if (const auto change = query<INameChangeVersionImpl>(fullName))
      return ifFound([&]() -> Ref<ITable> {
        // The name object is pointed at the new workspace, opened, and pointed back.
        check(change->ChangeVersion(move.from, move.to));
        Ref<IUnknown> opened;
        // The result is kept and checked only after the name has been restored, so a failed
        // opening does not leave the name changed.
        const HRESULT result = fullName->Open(opened.out());
        // The name may be the old table's own.
        static_cast<void>(keepingErrorInfo([&] { return change->ChangeVersion(move.to, move.from); }));
        check(result);
        // Opening can succeed and still give a table elsewhere, which does not count as found.
        return isIn(opened.get(), move.to) ? query<ITable>(opened) : nullptr;
      });
  // Reached if the table has no full name or its name cannot change workspace. The table is then
  // looked up by its plain name.
  const auto target = query<IWorkspaceOpen>(move.to);
  if (!target) return nullptr;
  return ifFound([&] {
    Ref<ITable> found;
    check(target->OpenTable(ask(*dataset, &IDataset::get_Name), found.out()));
    return found;
  });
}

// The same, but a plain table does not replace a feature class.
Ref<ITable> counterpartOf(const Ref<ITable>& table, const Move& move) {
  Ref<ITable> found = tableOfSameName(table, move);
  // The join relies on the source's shape field, so a feature class may only be replaced by
  // another one.
  return query<IFeatureClass>(table) && !query<IFeatureClass>(found) ? nullptr : found;
}

// Returns the relationship class between the new tables, or null if there is none.
Ref<IRelationshipClass> relationBetween(const joins::JoinSettings& join, const Move& move) {
  // `join` already holds the new tables, but its relationship class is still the old one, from
  // which the name and the keys are read.
  IRelationshipClass& old = *join.relationshipClass;
  const BString name = ask(*queryOrThrow<IDataset>(&old), &IDataset::get_Name);
  if (query<IMemoryRelationshipClass>(&old)) {
    // In a forward join the source is the origin; in a backward join the destination is.
    const auto origin = query<IObjectClass>(join.isForward ? join.source : join.destination);
    const auto destination = query<IObjectClass>(join.isForward ? join.destination : join.source);
    Ref<IRelationshipClass> made;
    // Fails if a new table lacks the key field.
    return hasValue(createOrThrow<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
                        ->Open(name, origin.get(), ask(old, &IRelationshipClass::get_OriginPrimaryKey),
                               destination.get(), ask(old, &IRelationshipClass::get_OriginForeignKey),
                               ask(old, &IRelationshipClass::get_ForwardPathLabel),
                               ask(old, &IRelationshipClass::get_BackwardPathLabel),
                               static_cast<vornRelCardinality>(ask(old, &IRelationshipClass::get_Cardinality)),
                               made.out()))
               ? made
               : nullptr;
  }
  // A relationship class that is not in memory is expected under the same name in the new
  // workspace.
  const auto target = query<IWorkspaceOpen>(move.to);
  if (!target) return nullptr;
  return ifFound([&] {
    Ref<IUnknown> found;
    check(target->OpenRelationshipClass(name, found.out()));
    return query<IRelationshipClass>(found);
  });
}

// Moves a nested joined table, and moves it back if it is destroyed before `keep` is called.
class NestedMove {
 public:
  NestedMove(const Ref<ITable>& table, const Move& move) : nested_(query<IRelQueryTableManage>(table)), move_(move) {
    // The move happens at once, in the nested join itself. No list is passed, because the outer
    // ReplaceTables reports the base tables of all levels.
    if (nested_) wasMoved_ = fetched(nested_->ReplaceTables(move.from, move.to, nullptr));
  }
  NestedMove(const NestedMove&) = delete;
  NestedMove& operator=(const NestedMove&) = delete;
  ~NestedMove() {
    if (wasMoved_ && !isKept_) static_cast<void>(nested_->ReplaceTables(move_.to, move_.from, nullptr));
  }
  bool wasMoved() const noexcept { return wasMoved_; }
  void keep() noexcept { isKept_ = true; }

 private:
  const Ref<IRelQueryTableManage> nested_;  // null for a table that is not joined
  const Move move_;
  bool wasMoved_ = false, isKept_ = false;
};

}  // namespace

HRESULT JoinReplacement::ReplaceTables(IWorkspace* oldWorkspace, IWorkspace* newWorkspace, IUnknown* changes) noexcept {
  if (!oldWorkspace || !newWorkspace) return E_POINTER;
  return attempt<IRelQueryTableManage>([&] {
    const Move move{oldWorkspace, newWorkspace};
    const Ref<ITable> self(&table());
    // Must be read before the nested joins move, since they change in place.
    const std::vector<Ref<ITable>> before = joins::baseTablesOf(self);

    joins::JoinSettings moved = join();
    // If moving the destination throws, the source is already constructed and is moved back by its
    // destructor.
    NestedMove source(moved.source, move), destination(moved.destination, move);
    const bool hasMoved = source.wasMoved() || destination.wasMoved();
    bool hasNewTables = false;
    for (Ref<ITable>* member : {&moved.source, &moved.destination}) {
      // Nested joins have been handled above, and a table from any other workspace stays as it is.
      if (joinedTable(*member) || !isIn(member->get(), oldWorkspace)) continue;
      if (auto counterpart = counterpartOf(*member, move)) {
        *member = std::move(counterpart);
        hasNewTables = true;
      }
    }
    if (!hasMoved && !hasNewTables) return S_FALSE;
    // If only nested joins moved, source and destination are still the same objects, and the
    // relationship class between them is kept.
    if (hasNewTables) {
      moved.relationshipClass = relationBetween(moved, move);
      // Leaving here also moves the nested joins back, since `keep` has not been called.
      if (!moved.relationshipClass) return S_FALSE;
    }
    // This may throw, so the nested moves are made final only after it.
    table().applyInSameWay(std::move(moved));
    source.keep();
    destination.keep();

    const auto list = query<ICollectionTableVersionChanges>(changes);
    const std::vector<Ref<ITable>> after = joins::baseTablesOf(self);
    // Tables are paired by position, which relies on both lists having the same order and length.
    // Without a list from the caller the loop does not run.
    for (size_t i = 0; list && i < before.size(); ++i)
      if (before[i] != after[i]) check(list->Add(before[i].get(), after[i].get()));
    return S_OK;
  });
}

}  // namespace vorn
