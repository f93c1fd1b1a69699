/*
 * Turns a relationship class and a few options into the settings of a joined table, and settles
 * where its rows are joined. Init picks source and destination by direction and hands them to
 * apply, which derives the other settings, tries a database join, falls back to memory with an
 * optional relationship map, connects the events, and only then stores the result. currentSettings
 * repeats this through reload when the fields of the tables have changed. The other methods answer
 * from the stored settings or pass the call on to the table.
 */
#include "joins/table/join_setup.h"

#include <algorithm>

#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "core/tables/searches.h"
#include "core/tables/wrappers.h"
#include "core/workspace/workspaces.h"
#include "joins/join/join_keys.h"
#include "joins/table/base_tables.h"
#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

using joins::JoinSettings;

// A larger destination is not read into memory to look its rows up.
constexpr int64_t kRowsOfCachedMap = 5000;

// Compares the tables with isSameClass, not by pointer, so two objects for one class also match.
// An empty list on either side gives false.
bool haveCommonTable(const std::vector<Ref<ITable>>& first, const std::vector<Ref<ITable>>& second) {
  return std::ranges::any_of(first, [&](const Ref<ITable>& table) {
    return std::ranges::any_of(second, [&](const Ref<ITable>& other) { return isSameClass(table.get(), other.get()); });
  });
}

bool isFileSystem(IWorkspace& workspace) { return ask(workspace, &IWorkspace::get_Type) == vornFileSystemWorkspace; }

// Reads a yes-or-no property of the workspace, or returns `otherwise` if it has no value.
bool propertyOr(IWorkspace& workspace, int32_t id, bool otherwise) {
  constexpr int32_t kGroup = 2;
  const Variant value = workspacePropertyValue(&workspace, kGroup, id);
  // Only VT_EMPTY selects `otherwise`. A value that is present but is not a whole number counts as
  // no.
  return value.vt == VT_EMPTY ? otherwise : wholeNumberOf(value).value_or(0) != 0;
}

// Returns null if the join does not profit from a map.
Ref<IRelationshipMap> makeRelationshipMap(const JoinSettings& join) {
  constexpr int32_t kMapsSources = 6, kReadsDestinationsById = 1;
  if (join.hasMany) return nullptr;  // a map has only one related row for each source row
  // A map reads the rows again that events name. A joined table names only one of the rows that a write has changed.
  if (joinedTable(join.source) || joinedTable(join.destination)) return nullptr;
  const Ref<IWorkspace> source = workspaceOfTable(join.source.get());
  // If the workspace gives no answer, only a source in a file system gets a map.
  if (!source || !propertyOr(*source, kMapsSources, isFileSystem(*source))) return nullptr;

  const auto initialized = [&](Ref<IRelationshipMap> map) -> Ref<IRelationshipMap> {
    const HRESULT result =
        keepingErrorInfo([&] { return map->Init(join.relationshipClass.get(), flag(join.isForward), nullptr); });
    return hasValue(result) ? map : nullptr;  // the join works without one
  };
  // A destination with row lookup gets the random map whatever its size. If that map cannot be
  // initialized, the cached one below is still tried.
  if (query<IRowLookupFactory>(join.destination))
    if (auto map = initialized(newRandomRelationshipMap())) return map;

  const Ref<IWorkspace> destination = workspaceOfTable(join.destination.get());
  // Here a yes rules the map out, whereas a yes for the source permits one. Without an answer, a
  // destination outside a file system therefore gets no cached map.
  if (!destination || propertyOr(*destination, kReadsDestinationsById, !isFileSystem(*destination))) return nullptr;
  int64_t count = 0;
  // A failed count is thrown and makes apply fail, unlike a failed Init of a map. With 4999 rows
  // the cached map is tried, with 5000 it is not.
  check(join.destination->RowCount(nullptr, &count));
  return count < kRowsOfCachedMap ? initialized(newCachedRelationshipMap()) : nullptr;
}

// Computes what follows from the relationship class and the tables, except for the map.
void complete(JoinSettings& join, ITable& self) {
  if (joins::isMadeOf(join.source, self) || joins::isMadeOf(join.destination, self) ||
      haveCommonTable(joins::baseTablesOf(join.source), joins::baseTablesOf(join.destination)))
    throw Failure(E_FAIL, u"A table cannot be joined to itself.");
  join.hasMany = joins::relatesToMany(*join.relationshipClass, join.isForward);
  join.isFeatureClass = query<IFeatureClass>(join.source) != nullptr;
  // When a source row can have several related rows, it can appear in several joined rows, and its
  // object id would no longer identify one of them.
  join.hasObjectIds = !join.hasMany && ask(*join.source, &ITable::get_HasOID);
  const Ref<IWorkspace> destination = workspaceOfTable(join.destination.get());
  // A destination without a workspace is treated like one in a file system and gets 5000.
  join.batchSize = destination && !isFileSystem(*destination) ? 500 : 5000;
  // The old fields must be kept before the next statement replaces them. It also needs
  // hasObjectIds, which is computed above.
  join.earlierFields = join.fields;
  join.fields = joins::buildJoinedFields(*join.source, *join.destination, join.sourceFilter.get(), join.targetColumns,
                                         join.isLeftOuter, join.hasObjectIds, join.fields.get());
  // Settings copied by reload still carry the previous map. apply makes a new one only if no
  // database join was opened.
  join.map = nullptr;
}

}  // namespace

const JoinSettings& JoinSetup::currentSettings() {
  // A relationship class is stored only by a successful apply, so its absence marks a table that
  // was not opened.
  if (!settings_.relationshipClass) throw Failure(E_FAIL, u"The joined table has not been opened.");
  if (!joins::areCurrent(*settings_.fields, *settings_.source, *settings_.destination)) reload();
  return settings_;
}

// Works on its own copy of the settings and on a local database join, and moves both into the
// members at the end. That also lets reload pass settings_ itself.
void JoinSetup::apply(JoinSettings join, Database database) {
  complete(join, table());
  joins::DatabaseJoin databaseJoin;
  const bool canUseDatabase = database != Database::Never && joins::canJoinInDatabase(join);
  if (database == Database::Always && !canUseDatabase) throw Failure(error::NoDatabaseJoin);
  if (canUseDatabase) {
    // The assignment takes place only if openDatabaseJoin returns. After a refusal
    // databaseJoin.table is still null, so the code below goes on with a join in memory. With
    // Database::Always the failure reaches the caller instead.
    const auto open = [&] { databaseJoin = joins::openDatabaseJoin(join, joins::oidFieldNameOf(join)); };
    if (database == Database::Always) {
      open();
    } else if (keepingErrorInfo([&] { return guard(open); }) == E_OUTOFMEMORY) {
      throw std::bad_alloc();  // whatever else the database refuses is joined in memory
    }
  }
  if (!databaseJoin.table) join.map = makeRelationshipMap(join);
  // Connect after the map, so that it is current when this table forwards an event. Otherwise it reads all rows again.
  table().connect(*join.source, *join.destination);
  settings_ = std::move(join);
  databaseJoin_ = std::move(databaseJoin);
}

HRESULT JoinSetup::Init(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
                        ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
                        VARIANT_BOOL mustUseDatabaseJoin, VARIANT_BOOL leftOuterJoin) noexcept {
  if (!relationshipClass) return refuse<IRelQueryTableImpl>(E_FAIL);
  return attempt<IRelQueryTableFactory>([&] {
    auto source = query<ITable>(ask(*relationshipClass, &IRelationshipClass::get_OriginClass));
    auto destination = query<ITable>(ask(*relationshipClass, &IRelationshipClass::get_DestinationClass));
    if (!source || !destination) throw Failure(E_FAIL, u"The relationship class lacks one of its classes.");
    // Forward makes the origin class the source. Backward, the destination class becomes the
    // source, and its rows are the ones that the filter and the selection restrict.
    if (!forward) std::swap(source, destination);
    // If both flags are set, doNotPushJoinToDB wins here. The factory refuses that combination
    // before it calls Init.
    const auto database = doNotPushJoinToDB     ? Database::Never
                          : mustUseDatabaseJoin ? Database::Always
                                                : Database::IfPossible;
    apply({.relationshipClass = relationshipClass,
           .isForward = forward != VARIANT_FALSE,
           .source = std::move(source),
           .destination = std::move(destination),
           .sourceFilter = selections::keptFilter(sourceFilter),
           .targetColumns = std::u16string(view(targetColumns)),
           .isLeftOuter = leftOuterJoin != VARIANT_FALSE},
          database);
    // Reached only if apply has not thrown. apply does not touch these two members, so they
    // survive a reload.
    mustJoinInMemory_ = doNotPushJoinToDB != VARIANT_FALSE;
    sourceSelection_ = Ref<ISelectionSet>(sourceSelection);
  });
}

HRESULT JoinSetup::GetSourceRelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept {
  RETURN_IF_FAILED(clearOut(classes));
  // A source that is itself a joined table passes the question on to its own source, until a table
  // is reached that is not joined.
  if (const auto nested = query<IRelQueryTableImpl>(settings_.source))
    return nested->GetSourceRelationshipClasses(role, classes);
  const auto source = query<IObjectClass>(settings_.source);
  return source ? source->get_RelationshipClasses(role, classes) : refuse<IRelQueryTableImpl>(E_FAIL);
}

HRESULT JoinSetup::SearchSourceSelection(ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL recycling,
                                         ICursor** cursor) noexcept {
  return table().search(selection, filter, recycling, cursor);
}
HRESULT JoinSetup::SelectSourceSelection(ISelectionSet* selection, IQueryFilter* filter, vornSelectionType type,
                                         vornSelectionOption option, IWorkspace* container,
                                         ISelectionSet** result) noexcept {
  return table().select(selection, filter, type, option, container, result);
}

HRESULT JoinSetup::get_SourceWorkspace(IWorkspace** workspace) noexcept {
  // There is no source table to ask before Init has succeeded.
  if (!settings_.source) return refuse<IRelQueryTableImpl>(workspace, E_FAIL);
  return produce<IRelQueryTableImpl>(workspace, [&] { return workspaceOfTable(settings_.source.get()); });
}
HRESULT JoinSetup::get_DestinationWorkspace(IWorkspace** workspace) noexcept {
  if (!settings_.destination) return refuse<IRelQueryTableImpl>(workspace, E_FAIL);
  return produce<IRelQueryTableImpl>(workspace, [&] { return workspaceOfTable(settings_.destination.get()); });
}

void JoinSetup::leaveFactory() noexcept {
  // The result does not matter, since a table that is not listed needs no removal. factory_ stays
  // set, so putref_Factory has to replace it afterwards.
  if (factory_) static_cast<void>(factory_->Remove(&table()));
}

}  // namespace vorn
