/*
 * Turns the filter of a search in a joined table into a filter for each of its two tables and,
 * where needed, a test for the joined rows. SearchPlanner starts from a copy of the caller's
 * filter, takes out or renames what concerns the destination or the joined rows, and combines the
 * rest with the join's own source filter. Fields are tracked by origin: an index in the source, or
 * the number of source fields plus an index in the destination. findSourcesByKey can then narrow a
 * finished plan to the source rows with matching keys.
 */
#include "joins/memory/search_plan.h"

#include <algorithm>
#include <utility>

#include <vorn/collection_classes.h>
#include <vorn/errors.h>
#include <vorn/joined_tables.h>
#include <vorn/time_values.h>

#include "core/relationships/key_search.h"
#include "core/schema/fetched_fields.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/tables/wrappers.h"
#include "core/workspace/workspaces.h"
#include "joins/join/dialect.h"
#include "joins/join/field_names.h"
#include "joins/join/filters.h"
#include "joins/join/join_keys.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

// Works once, because plan() moves the result out. The join is held by reference and must outlive
// the planner.
class SearchPlanner {
 public:
  SearchPlanner(const JoinSettings& join, IQueryFilter* filter)
      : join_(join),
        keys_(joinKeysOf(*join.relationshipClass, join.isForward)),
        own_(selections::copyOfFilter(filter)) {
    plan_.destinationFilter = newFilter({});
    // The destination filter starts empty, so the time limit has to be carried over from the
    // caller's filter.
    limitTime(plan_.destinationFilter.get(), timeLimitOf(own_.get()));
    plan_.isLeftOuter = join.isLeftOuter;
    plan_.usesMap = join.map != nullptr;
    plan_.fields = fetchedFields(join, filter);
    std::ranges::copy_if(plan_.fields->map, std::back_inserter(fetched_), [](int32_t origin) { return origin >= 0; });
  }

  // The order matters. readTimeOffset and readDefinitions may clear flags that readWhereClause
  // tests, and readWhereClause may add origins to fetched_, from which the needed fields are
  // computed. own_ must be complete before it is combined into the source filter.
  SearchPlan plan() {
    nameGeometryField();
    readTimeOffset();
    readDefinitions();
    readResultClauses();
    readWhereClause();
    // An inner join must know whether a related row exists, and a join of all related rows how
    // many there are, even if no destination value is fetched.
    plan_.needsDestination = !plan_.isLeftOuter || joinsAllRelated(join_) || isAnyOfDestination(fetched_);
    plan_.destinationFields = neededFields(*join_.destination, keys_.destination, join_.fields->sourceFieldCount);
    // The same pointer means that fetchedFields found no restriction, so the sub-fields of both
    // filters stay as they are.
    if (plan_.fields != join_.fields) {
      const std::vector<int32_t> sourceFields = neededFields(*join_.source, keys_.source, 0);
      check(own_->put_SubFields(BString(listFields(*ask(*join_.source, &ITable::get_Fields), sourceFields))));
      check(plan_.destinationFilter->put_SubFields(
          BString(listFields(*ask(*join_.destination, &ITable::get_Fields), plan_.destinationFields))));
    }
    plan_.sourceFilter =
        CombineQueryFilters(own_.get(), join_.sourceFilter.get(), *join_.source, ColumnNames::OfSource);
    // This follows the combination because canPageSource looks for an id set in the combined
    // filter, and the page is written there.
    if (plan_.offset || plan_.limit >= 0) planPage();
    return std::move(plan_);
  }

 private:
  // With 5 source fields, origin 4 is the last field of the source and origin 7 is field 2 of the
  // destination.
  bool isOfSource(int32_t origin) const noexcept { return origin < join_.fields->sourceFieldCount; }
  bool isAnyOfDestination(const std::vector<int32_t>& origins) const {
    return !std::ranges::all_of(origins, [this](int32_t origin) { return isOfSource(origin); });
  }
  // Uses the join's full map, not that of the plan, which has -1 for fields that are not fetched.
  // A clause can thus name a field that the result leaves out.
  int32_t requireOrigin(std::u16string_view name) const {
    const int32_t field = findJoinedField(join_, name);
    if (field < 0)
      throw Failure(error::FieldNotFound, std::u16string(name) + u": no field, or several, have this name.");
    return join_.fields->map[field];
  }

  void nameGeometryField() {
    const auto spatial = query<ISpatialFilter>(own_);
    const int32_t field =
        spatial ? FindFieldUnquoted(*join_.source, ask(*spatial, &ISpatialFilter::get_GeometryField).view()) : -1;
    if (field >= 0) check(spatial->put_GeometryField(nameOf(*join_.source, field)));
  }

  // The rows of a map are as stored.
  void readTimeOffset() {
    const auto timed = query<IQueryFilter3>(own_);
    const auto offset = timed ? ask(*timed, &IQueryFilter3::get_OutputTimeOffset) : nullptr;
    if (!offset) return;
    // own_ has the offset already. The destination filter needs it too, and as that filter is not
    // applied to rows from a map, the map is given up.
    check(queryOrThrow<IQueryFilter3>(plan_.destinationFilter)->putref_OutputTimeOffset(offset.get()));
    plan_.usesMap = false;
  }

  // Gives each definition to the table that has its field. A definition without a field is left to the source.
  void readDefinitions() {
    const auto holder = query<IQueryFilterDefinition>(own_);
    const auto all = holder ? ask(*holder, &IQueryFilterDefinition::get_FilterDefs) : nullptr;
    const int32_t count = all ? ask(*all, &IFilterDefs::get_Count) : 0;
    if (!count) return;
    const auto ofSource = createOrThrow<IFilterDefs>(CLSID_FilterDefs);
    const auto ofDestination = createOrThrow<IFilterDefs>(CLSID_FilterDefs);
    for (int32_t i = 0; i < count; ++i) {
      Ref<IFilterDef> definition;
      check(all->get_Element(i, definition.out()));
      const auto xml = query<IXMLFilterDef>(definition);
      // Origin 0 stands for the source, which is how a definition without a field gets there. With
      // 5 source fields, a definition for origin 7 is renamed to field 2 of the destination.
      const int32_t origin = xml ? requireOrigin(ask(*xml, &IXMLFilterDef::get_FieldName).view()) : 0;
      const bool isSource = isOfSource(origin);
      if (xml)
        check(xml->put_FieldName(isSource ? nameOf(*join_.source, origin)
                                          : nameOf(*join_.destination, origin - join_.fields->sourceFieldCount)));
      check((isSource ? ofSource : ofDestination)->Add(definition.get()));
    }
    // The list is replaced even if the new one is empty, because the old one still holds the
    // definitions for the destination.
    check(holder->putref_FilterDefs(ofSource.get()));
    if (!ask(*ofDestination, &IFilterDefs::get_Count)) return;
    check(queryOrThrow<IQueryFilterDefinition>(plan_.destinationFilter)->putref_FilterDefs(ofDestination.get()));
    // A source row without a related row cannot meet a condition on the destination, so the join
    // becomes an inner one. Rows from a map would bypass the condition.
    plan_.isLeftOuter = plan_.usesMap = false;
  }

  // These clauses and numbers apply to the joined rows as a whole. The order of the source rows is that of the result.
  void readResultClauses() {
    if (const auto paged = query<IQueryFilterDefinition3>(own_)) {
      check(paged->GetOffsetAndLimit(&plan_.offset, &plan_.limit));
      // The page leaves own_, because the source would otherwise skip and limit its rows before
      // they are joined. planPage hands it back where the result is the same.
      check(paged->SetOffsetAndLimit(-1, -1));
      plan_.offset = std::max(plan_.offset, 0);
      plan_.limit = std::max(plan_.limit, -1);
    }
    if (const auto prefixed = query<IQueryFilterDefinition2>(own_)) {
      const BString prefix = ask(*prefixed, &IQueryFilterDefinition2::get_PrefixClause);
      // ALL excludes no rows and is accepted. Another first word, such as DISTINCT, is refused.
      if (!isBlankClause(prefix.view()) && !SqlTokenizer(prefix.view()).next().isWord(u"ALL")) refuseClause(prefix);
    }
    const auto ordered = query<IQueryFilterDefinition>(own_);
    const BString postfix = ordered ? ask(*ordered, &IQueryFilterDefinition::get_PostfixClause) : BString();
    if (isBlankClause(postfix.view())) return;
    const SqlClause order(postfix.view());
    const bool isOfSourceOnly = std::ranges::all_of(
        order.columns(), [&](const std::u16string& column) { return isOfSource(requireOrigin(column)); });
    // Such a clause names no column, so the check above holds for it, although the same position
    // may be another field in the source.
    const bool isByPosition = order.columns().empty();  // ORDER BY 2, which counts the joined fields
    if (limitsRows(own_.get()) || !isOfSourceOnly || isByPosition) refuseClause(postfix);
    check(ordered->put_PostfixClause(BString(withNamesOf(*join_.source, 0, postfix.view()))));
  }
  [[noreturn]] static void refuseClause(const BString& clause) {
    throw Failure(
        error::NotSupported,
        u"A join in memory can only order rows, by fields of the source. It cannot apply this clause: " + clause.str());
  }

  void readWhereClause() {
    const BString written = ask(*own_, &IQueryFilter::get_WhereClause);
    if (isBlankClause(written.view())) return;
    const Ref<IWorkspace> ofSource = workspaceOfTable(join_.source.get());
    // The clause is translated in two steps: here with a workspace only if both tables share it,
    // and in clauseFor with the workspace of the table that receives the clause.
    const bool isInOneWorkspace = sameObject(ofSource.get(), workspaceOfTable(join_.destination.get()).get());
    const std::u16string clause =
        TranslateWhereClause(written.view(), isInOneWorkspace ? ofSource.get() : nullptr, nullptr);
    // From here on no filter has the clause, so each path below must place it in one or keep it as
    // a test.
    check(own_->put_WhereClause(nullptr));

    JoinedRowTest test(join_, clause);
    // A clause without any field, such as 1 = 0, also goes to the source.
    if (!isAnyOfDestination(test.origins())) return check(own_->put_WhereClause(clauseFor(*join_.source, 0, clause)));
    const bool isOfDestinationOnly = std::ranges::none_of(test.origins(), [this](int32_t o) { return isOfSource(o); });
    // A condition like "X IS NULL" also passes without a destination row. In an outer join it must
    // then be tested after joining: in the destination filter it would hide related rows, and
    // their source rows would seem to have none.
    if (isOfDestinationOnly && !(plan_.isLeftOuter && test.passes(nullptr, nullptr))) {
      plan_.isLeftOuter = false;
      if (!plan_.usesMap)
        return check(plan_.destinationFilter->put_WhereClause(
            clauseFor(*join_.destination, join_.fields->sourceFieldCount, clause)));
    }
    // The test reads these values even if the caller does not fetch them, so they must be among
    // the needed fields.
    fetched_.insert(fetched_.end(), test.origins().begin(), test.origins().end());
    plan_.test.emplace(std::move(test));
  }
  BString clauseFor(ITable& table, int32_t first, std::u16string_view clause) const {
    return TranslateWhereClause(withNamesOf(table, first, clause), nullptr, workspaceOfTable(&table).get());
  }
  // Replaces the names of joined fields by those of the table that has them. `first` is the origin of its first field.
  std::u16string withNamesOf(ITable& table, int32_t first, std::u16string_view clause) const {
    const SqlClause joined(clause, [&](std::u16string_view name) { return findJoinedField(join_, name) >= 0; });
    // Subtracting `first` gives the index in the table: with 5, origin 7 becomes field 2. Callers
    // have checked that all columns belong to this table, so the index is not negative.
    return joined.print([&](size_t column) {
      return columnInClause(table, nameOf(table, requireOrigin(joined.columns()[column]) - first).view());
    });
  }

  // If each source row gives one joined row, the search of the source can skip and limit the rows. That takes far less
  // time than joining all rows before the page.
  void planPage() {
    int32_t offset = -1, limit = limitOfPagedSearch(*join_.source);
    // An inner join or a test may drop source rows, and a join of all related rows may repeat
    // them. Their number would then differ from that of the joined rows.
    if (plan_.isLeftOuter && !joinsAllRelated(join_) && !plan_.test && canPageSource()) {
      // The plan's page is reset so that it is not applied twice. For offset 20 and limit 10, the
      // source skips 20 rows and returns 10, and the plan keeps 0 and -1.
      offset = std::exchange(plan_.offset, 0);
      limit = std::exchange(plan_.limit, -1);
    }
    check(queryOrThrow<IQueryFilterDefinition3>(plan_.sourceFilter)->SetOffsetAndLimit(offset, limit));
  }
  // Whether the search of the source can skip and limit the rows. The tables of other back ends may refuse that. A
  // joined table searches for the ids of a set in batches, but a search with a limit needs one clause that lists all of
  // them.
  bool canPageSource() const {
    if (query<IStoredClassImpl>(join_.source)) return takesSqliteClauses(*join_.source);
    const auto joined = query<IRelQueryTableImpl>(join_.source);
    return joined && !ask(*joined, &IRelQueryTableImpl::get_IsDatabaseJoin) &&
           !selections::idSetOfFilter(*plan_.sourceFilter);
  }

  // Returns the fields of one table that the result needs, in their order. `first` is the origin of its first field.
  std::vector<int32_t> neededFields(ITable& table, std::u16string_view key, int32_t first) const {
    // The key and the ObjectID are included even if the caller does not fetch them. With key 3,
    // ObjectID 0, `first` 5 and origins 7, 5 and 8, the list is 3, 0, 2, 0, 3 and ends as 0, 2, 3.
    std::vector<int32_t> indexes = {FindFieldUnquoted(table, key)};
    if (ask(table, &ITable::get_HasOID))
      indexes.push_back(FindFieldUnquoted(table, ask(table, &ITable::get_OIDFieldName).view()));
    for (const int32_t origin : fetched_)
      if (isOfSource(origin) == (first == 0)) indexes.push_back(origin - first);
    std::erase(indexes, -1);
    std::ranges::sort(indexes);
    indexes.erase(std::unique(indexes.begin(), indexes.end()), indexes.end());
    return indexes;
  }
  static BString nameOf(ITable& table, int32_t field) {
    return ask(*fieldAt(*ask(table, &ITable::get_Fields), field), &IField::get_Name);
  }

  const JoinSettings& join_;
  const JoinKeys keys_;
  const Ref<IQueryFilter> own_;   // a copy of the caller's filter, which becomes that of the source
  std::vector<int32_t> fetched_;  // the origins of the values that are needed
  SearchPlan plan_;
};

}  // namespace

// Without a restriction this returns the join's own object, which plan() recognizes by its
// pointer. Otherwise the map keeps its length, so field indexes stay valid: {0, 1, 5, 6} with
// fields 0 and 3 fetched becomes {0, -1, -1, 6}.
std::shared_ptr<const JoinedFields> fetchedFields(const JoinSettings& join, IQueryFilter* filter) {
  const auto fetched = filter ? findFetchedFields(join, *filter) : std::nullopt;
  if (!fetched) return join.fields;
  const auto some = std::make_shared<JoinedFields>(*join.fields);
  some->fields = withFetchedFields(*join.fields->fields, *fetched);
  std::ranges::fill(some->map, -1);
  for (const int32_t field : *fetched) some->map[field] = join.fields->map[field];
  return some;
}

SearchPlan planSearch(const JoinSettings& join, IQueryFilter* filter) { return SearchPlanner(join, filter).plan(); }

// Each early return leaves the plan as it was, and the search then reads the source in the usual
// way. Dropping source rows without a match loses no results, because planSearch gives the
// destination filter a clause only after making the join an inner one.
void findSourcesByKey(const JoinSettings& join, SearchPlan& plan) {
  const BString clause = ask(*plan.destinationFilter, &IQueryFilter::get_WhereClause);
  const JoinKeys keys = joinKeysOf(*join.relationshipClass, join.isForward);
  if (clause.empty() || !keys.areEqual || selections::FilterUse(*plan.sourceFilter).hasConditions() ||
      joinedTable(join.source) || joinedTable(join.destination) || !ask(*join.source, &ITable::get_HasOID))
    return;
  KeyField sourceKey(*join.source, keys.source);
  const KeyField destinationKey(*join.destination, keys.destination);
  sourceKey.relateTo(destinationKey);
  if (!isIndexed(sourceKey)) return;
  if (destinationKey.ignoresCase() && !sourceKey.ignoresCase()) return;  // the index would miss "OAK" for "oak"
  int64_t sourceCount = 0, destinationCount = 0;
  check(join.source->RowCount(nullptr, &sourceCount));
  check(join.destination->RowCount(nullptr, &destinationCount));
  if (destinationCount > sourceCount) return;  // finding the matching rows may take longer than reading the source

  // Both loops below draw on this number. For 50,000 source rows it is 500: if 300 destination
  // rows match, 200 source rows may still be read. Below 100 source rows it is 0, and the first
  // matching row ends the attempt.
  int64_t left = sourceCount / 100;  // the rows to read before this is given up
  const Ref<IQueryFilter> matching = newFilter(sqlName(destinationKey.name()), clause.view());
  limitTime(matching.get(), timeLimitOf(plan.destinationFilter.get()));
  Ref<ICursor> rows;
  check(join.destination->Search(matching.get(), VARIANT_TRUE, rows.out()));
  KeySearch search(sourceKey);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    if (--left < 0) return;
    search.add(sourceKey.usableKeyOf(destinationKey.valueIn(*row)));
  }
  selections::Ids ids;
  rows = search.open(newFilter(ask(*join.source, &ITable::get_OIDFieldName).view()).get(), VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    if (--left < 0) return;
    ids.push_back(selections::objectIdOf(*row));
  }
  // Reached only if both loops ran to their end, so the plan never receives a partial set of ids.
  check(queryOrThrow<IQueryFilterFIDSet>(plan.sourceFilter)->putref_FIDSet(selections::idSetOf(ids).get()));
}

void requireCurrentFields(const JoinSettings& join) {
  if (!areUsable(*join.fields, *join.source, *join.destination)) throw Failure(error::CursorInvalidated);
}

}  // namespace vorn::joins
