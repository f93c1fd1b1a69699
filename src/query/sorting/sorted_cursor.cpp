#include "query/sorting/sorted_cursor.h"

#include <algorithm>
#include <unordered_map>

#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/tables/cursors.h"
#include "core/tables/id_list_limit.h"
#include "core/tables/search_series.h"
#include "core/tables/searches.h"
#include "core/tables/write_watch.h"
#include "core/workspace/workspaces.h"
#include "joins/table/base_tables.h"

namespace vorn::sorting {
namespace {

// A search returns a batch in the table's own order, so its rows wait in a map until their turn. If the table is
// written meanwhile, they are read again.
class SortedCursor final : public Implements<SortedCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"SortedCursor"};
  static constexpr CursorResults cursorResults{.describesErrors = false};

  SortedCursor(ITableSort& sort, int32_t count, const Ref<ITable>& table, IQueryFilter* filter)
      : sort_(&sort), table_(table), filter_(selections::copyOfFilter(filter)), count_(count) {
    offerFeaturesOf(table_.get());
    addObjectIdField(*filter_, *table_);
    // These act on the result as a whole, and must not be applied to each batch.
    setPostfixClause(*filter_, u"");
    if (const auto paging = query<IQueryFilterDefinition3>(filter_)) check(paging->SetOffsetAndLimit(-1, -1));
    // A batch is found by its ids. Reading the whole FID set or the spatial index for each one would be quadratic.
    if (const auto ids = query<IQueryFilterFIDSet>(filter_)) check(ids->putref_FIDSet(nullptr));
    if (const auto spatial = query<ISpatialFilter>(filter_)) check(spatial->put_SearchOrder(vornSearchOrderAttribute));
    const auto bases = joins::baseTablesOf(table_);
    if (bases.size() > 1) mostIdsPerBatch_ = 4000;  // without an index, each search of a join reads all of a table
    for (const Ref<ITable>& base : bases) watches_.emplace_back(writesOrEventsOf(*base));
  }

  // Both of these also implement IFeatureCursor's methods of the same name.
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    RETURN_IF_FAILED(answer(index, -1));
    return guard([&] { return fetchedFields()->FindField(name, index); });
  }
  HRESULT get_Fields(IFields** fields) noexcept override {
    return produce(fields, [&] { return fetchedFields(); });
  }
  IFields* fields() const noexcept { return fields_.get(); }

  Ref<IRow> nextRow() {
    if (fields_ && std::ranges::any_of(watches_, &WriteWatch::mayHaveChanged)) {
      waiting_.clear();
      nextToFetch_ = position_;
      // Fetch only as many rows as the caller has used of the last batch, because it may be writing each of them.
      idsPerBatch_ = std::clamp(position_ - fetchedAt_, 1, mostIdsPerBatch_);
    }
    while (position_ < count_) {
      if (waiting_.empty()) fetch();
      if (waiting_.empty()) break;
      auto found = waiting_.extract(idAt(position_));
      ++position_;
      if (found) return std::move(found.mapped());
    }
    position_ = count_;
    return nullptr;
  }

 private:
  static constexpr int32_t kIdsOfFirstBatch = 100;
  using Rows = std::unordered_map<int64_t, Ref<IRow>>;

  int64_t idAt(int32_t index) const {
    int64_t oid = -1;
    check(sort_->get_IDByIndex(index, &oid));
    return oid;
  }

  Ref<IFields> fetchedFields() {
    if (!fields_) fetch();
    return fields_;
  }

  // Reads batches until enough rows are waiting. A failure changes nothing, so the next call reads the same batches.
  void fetch() {
    const bool byArray = GetWorkspaceIdListLimit(table_.get()) != kNoIdListLimit;
    Rows rows;
    int32_t next = nextToFetch_;
    SearchSeries batches([&]() -> Ref<ICursor> {
      if (std::ssize(rows) >= (idsPerBatch_ + 1) / 2 || (next == count_ && batches.fields())) return nullptr;
      std::vector<int64_t> oids;
      while (next < count_ && std::ssize(oids) < idsPerBatch_) oids.push_back(idAt(next++));
      Ref<ICursor> batch = byArray && !oids.empty() ? getRows(oids) : searchRows(oids);
      if (!batch) throw Failure(E_FAIL);
      return batch;
    });
    batches.start(fields_);
    while (const auto row = batches.nextRow()) rows.insert_or_assign(ask(*row, &IRow::get_OID), row);
    // Other watches are restarted before the rows are read. But some tables cannot detect writes, and report a change
    // at regular intervals instead. If a search takes longer than that, its rows would always seem outdated. The caller
    // cannot write during the search.
    for (WriteWatch& watch : watches_) watch.restart();
    fetchedAt_ = position_;
    waiting_ = std::move(rows);
    nextToFetch_ = next;
    fields_ = batches.fields();
    idsPerBatch_ = std::min(4 * idsPerBatch_, mostIdsPerBatch_);
  }

  Ref<ICursor> getRows(std::span<const int64_t> oids) const {
    Ref<ICursor> batch;
    check(table_->GetRows(selections::idArrayOf(oids), VARIANT_FALSE, batch.out()));
    return batch;
  }

  Ref<ICursor> searchRows(std::span<const int64_t> oids) const {
    std::u16string clause;
    if (oids.empty())
      clause = columnInClause(*table_, ask(*table_, &ITable::get_OIDFieldName).view()) + u" = -1";
    else
      check(CursorUtil::CreateIDWhereClause(table_.get(), oids, clause));
    check(filter_->put_WhereClause(BString(clause)));
    Ref<ICursor> batch;
    check(table_->Search(filter_.get(), VARIANT_FALSE, batch.out()));
    return batch;
  }

  const Ref<ITableSort> sort_;
  const Ref<ITable> table_;
  const Ref<IQueryFilter> filter_;
  const int32_t count_;
  std::vector<WriteWatch> watches_;  // of the tables from which the rows come, since the last fetch
  int32_t idsPerBatch_ = kIdsOfFirstBatch, mostIdsPerBatch_ = kIdsOfFirstBatch;
  int32_t position_ = 0, nextToFetch_ = 0, fetchedAt_ = 0;  // indexes of the sort's ids
  Ref<IFields> fields_;                                     // null until the first fetch
  Rows waiting_;
};

}  // namespace

Ref<ICursor> openSortedCursor(ITableSort& sort, int32_t count, const Ref<ITable>& table, IQueryFilter* filter) {
  if (!table) throw Failure(E_FAIL, u"The table is not set.");
  return make<SortedCursor, ICursor>(sort, count, table, filter);
}

}  // namespace vorn::sorting
