// Holds the settings and the result of a sort, and chooses between the database and memory.
#include <vorn/errors.h>
#include <vorn/table_sort.h>

#include "core/schema/column_lookup.h"
#include "core/tables/searches.h"
#include "framework/events/event_log.h"
#include "framework/text/delimited_list.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "query/id_sets/id_enumerator.h"
#include "query/sorting/database_order.h"
#include "query/sorting/memory_sort.h"
#include "query/sorting/sorted_cursor.h"

namespace vorn {

// The setters only collect `request_`. `Sort` turns it into `last_`, from which the rows and ids
// are read, so later changes to the settings do not affect a finished sort until `Sort` runs
// again.
class TableSort final : public Implements<TableSort, Also<ITableSort, ITableSort2>, ITableSort2, ITableSortImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TableSort,
                                   .name = u"TableSort",
                                   .errorSource = u"\"vorn.TableSort\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};

  // A table replaces the selection. Null returns to the table of the selection, if there is one,
  // and is otherwise refused. A cursor stays set in either case.
  HRESULT putref_Table(ITable* table) noexcept override {
    request_.table = table;
    if (table)
      request_.selection = nullptr;
    else if (request_.selection)
      static_cast<void>(request_.selection->get_Target(request_.table.out()));
    if (hasSortableTable()) return S_OK;
    request_.table = nullptr;
    return refuse<ITableSort>(E_FAIL, kNeedsObjectIds);
  }
  // A selection brings its own table, replacing the one set before, and drops the cursor, since
  // only one of the two may be set. Null removes the selection but leaves the table.
  HRESULT putref_SelectionSet(ISelectionSet* selection) noexcept override {
    request_.selection = selection;
    if (!selection) return S_OK;
    request_.cursor = nullptr;
    if (failed(selection->get_Target(request_.table.out())) || !request_.table) return E_FAIL;
    if (hasSortableTable()) return S_OK;
    request_.table = nullptr;
    request_.selection = nullptr;
    return refuse<ITableSort>(E_FAIL, kNeedsObjectIds);
  }
  // The table is kept, because `Sort` requires one with ObjectIDs even when the rows come from a
  // cursor.
  HRESULT putref_Cursor(ICursor* cursor) noexcept override {
    request_.cursor = cursor;
    if (cursor) request_.selection = nullptr;
    return S_OK;
  }
  HRESULT putref_QueryFilter(IQueryFilter* filter) noexcept override { return store(request_.filter, filter); }
  HRESULT putref_Comparer(ITableSortComparer* comparer) noexcept override { return store(request_.comparer, comparer); }
  HRESULT get_QueryFilter(IQueryFilter** filter) noexcept override { return answer(filter, request_.filter); }
  // With no table, the caller gets both a null pointer and E_FAIL.
  HRESULT get_Table(ITable** table) noexcept override {
    RETURN_IF_FAILED(answer(table, request_.table));
    return *table ? S_OK : E_FAIL;
  }
  HRESULT get_SelectionSet(ISelectionSet** selection) noexcept override {
    RETURN_IF_FAILED(answer(selection, request_.selection));
    return *selection ? S_OK : E_FAIL;
  }

  HRESULT put_Fields(BSTR fields) noexcept override { return keep(request_.fieldList, fields); }
  // This and the next three setters store a value under the field's name without looking the field
  // up, so they may be called before or after `put_Fields`.
  HRESULT put_Ascending(BSTR field, VARIANT_BOOL ascending) noexcept override {
    return setFor(field, request_.ascending, ascending != VARIANT_FALSE);
  }
  HRESULT put_SortCharacters(BSTR field, int32_t count) noexcept override {
    return setFor(field, request_.sortCharacters, count);
  }
  HRESULT put_CaseSensitive(BSTR field, VARIANT_BOOL caseSensitive) noexcept override {
    return setFor(field, request_.caseSensitive, caseSensitive != VARIANT_FALSE);
  }
  HRESULT put_SortByDescription(BSTR field, VARIANT_BOOL byDescription) noexcept override {
    return setFor(field, request_.byDescription, byDescription != VARIANT_FALSE);
  }

  HRESULT get_AllowDatabaseSort(VARIANT_BOOL* allow) noexcept override { return answer(allow, allowsDatabase_); }
  HRESULT put_AllowDatabaseSort(VARIANT_BOOL allow) noexcept override {
    allowsDatabase_ = allow != VARIANT_FALSE;
    return S_OK;
  }
  HRESULT put_Recycling(VARIANT_BOOL recycling) noexcept override { return store(recycling_, recycling); }
  // True is no promise: the database may still reject the clause when `Sort` tries it, and the
  // sort then runs in memory.
  HRESULT get_CanSortInDatabase(VARIANT_BOOL* can) noexcept override {
    return produce(can, [&] { return allowsDatabase_ && sorting::testDatabaseSort(request_).has_value(); });
  }
  HRESULT get_SortedInDatabase(VARIANT_BOOL* sorted) noexcept override { return answer(sorted, last_.isByDatabase); }

  HRESULT Sort(ITrackCancel* tracker) noexcept override {
    if (!hasSortableTable()) return refuse<ITableSort>(E_FAIL, kNeedsObjectIds);
    // Cleared first, so that a failed sort leaves no ids of the previous one behind.
    last_ = {};
    last_.outcome = guard([&] {
      const sorting::SortRequest request = request_;  // the tracker or the comparer may change the settings
      const std::vector<std::u16string> names = fieldNames();
      // The cursor is left out, because the sorted rows are later fetched from the selection or
      // the table.
      last_.source = {.table = request.table, .selection = request.selection};
      // A false result is not an error. The sort goes on in memory with the same names.
      if (allowsDatabase_ && sortInDatabase(names)) return;
      last_.source.filter = selections::keptFilter(request.filter.get());
      keepIds(sorting::sortInMemory(request, names, tracker));
    });
    return last_.outcome;
  }

  HRESULT get_Rows(ICursor** rows) noexcept override {
    return produce(rows, [&] {
      // After a failed sort, this fails with the same result as `Sort` did.
      check(last_.outcome);
      // Before the first sort there are no rows, but the cursor describes the table's fields.
      const sorting::SortRequest& source = last_.source.table ? last_.source : request_;
      // After a sort in the database each call searches again. After a sort in memory the new
      // cursor holds a reference to this object and asks it for one id at a time, up to the count
      // taken here.
      return last_.isByDatabase ? source.search(*source.filter, recycling_)
                                : sorting::openSortedCursor(*this, count(), source.table, source.filter.get());
    });
  }
  HRESULT get_IDs(IEnumIDs** oids) noexcept override {
    return produce(oids, [&] {
      if (last_.isByDatabase)  // reads the rows as they are now, like get_Rows
        keepIds(selections::readIds(*last_.source.search(*last_.source.filter, recycling_)));
      // Each enumerator has its own position, starting at 0, and an end fixed at its creation. The
      // captured reference keeps this object alive as long as the enumerator. S_FALSE marks the
      // end.
      const auto step = [sort = Ref<ITableSort>(this), end = count()](int32_t& position, int64_t* oid) {
        return position < end ? sort->get_IDByIndex(position++, oid) : S_FALSE;
      };
      return makeIdEnumerator<IEnumIDs>([] { return int32_t{0}; }, step);
    });
  }
  // After a sort in the database there are no ids until `get_IDs` has read them, so each index
  // fails before that. An index out of range yields -1 and E_FAIL.
  HRESULT get_IDByIndex(int32_t index, int64_t* oid) noexcept override {
    const bool exists = index >= 0 && index < count();
    RETURN_IF_FAILED(answer(oid, exists ? last_.ids[index] : -1));
    return exists ? S_OK : E_FAIL;
  }

 private:
  struct Result {
    HRESULT outcome = S_OK;
    std::vector<int64_t> ids;  // a sort in the database reads them only for get_IDs
    bool isByDatabase = false;
    // The rows that were sorted. The filter is a copy, which includes the order if the database has sorted.
    sorting::SortRequest source;
  };

  template <class T>
  static HRESULT setFor(BSTR field, sorting::ByField<T>& settings, T value) noexcept {
    // Setting a field again replaces its value. The map compares names without regard to case, so
    // "Name" and "NAME" share one setting.
    return guard([&] { settings.insert_or_assign(std::u16string(view(field)), value); });
  }

  static constexpr char16_t kNeedsObjectIds[] = u"Only a table with ObjectIDs can be sorted.";
  // A failure to answer counts as having no ObjectIDs.
  bool hasSortableTable() const noexcept {
    VARIANT_BOOL hasOid = VARIANT_FALSE;
    return request_.table && succeeded(request_.table->get_HasOID(&hasOid)) && hasOid;
  }
  // The cast loses nothing, because `keepIds` refuses more than INT32_MAX ids.
  int32_t count() const noexcept { return static_cast<int32_t>(last_.ids.size()); }

  // Each name must exist in the rows to be sorted, which are the cursor's if one is set. One
  // unknown name fails the sort before any row is read, and so does an empty list.
  std::vector<std::u16string> fieldNames() const {
    const auto fields = request_.fields();
    std::vector<std::u16string> names;
    for (const std::u16string_view name : DelimitedList(request_.fieldList)) {
      names.emplace_back(name);
      if (findColumn(*fields, name) < 0) throw Failure(E_FAIL, u"Unknown sort field: " + names.back());
    }
    if (names.empty()) throw Failure(E_FAIL, u"No sort field is set.");
    return names;
  }

  // Returns false if the database cannot sort, or rejects the search.
  bool sortInDatabase(std::span<const std::u16string> names) {
    const auto order = sorting::testDatabaseSort(request_);
    if (!order) return false;
    // Built outside the `try`, so a failure here ends the sort instead of falling back to memory.
    const std::u16string clause = order->clause(request_, names);
    // The order is written into a copy, so the caller's own filter never receives the clause.
    const auto filter = selections::copyOfFilter(request_.filter.get());
    try {
      sorting::setPostfixClause(*filter, clause);
      sorting::addObjectIdField(*filter, *request_.table);
      static_cast<void>(request_.search(*filter, recycling_));  // only to learn whether the database accepts the clause
    } catch (const Failure& failure) {
      tolerate(failure.result);
      EventLog::Write(1, clause, u"Duzizidudod.TableSort.Sort", u"OrderByFailed");
      return false;
    }
    // `last_` is changed only once the search has succeeded. A rejected clause therefore leaves
    // nothing that the sort in memory would have to undo.
    last_.isByDatabase = true;
    last_.source.filter = filter;
    return true;
  }

  void keepIds(std::vector<int64_t> ids) {
    // Callers address ids by an int32_t index, so a longer list could not be reached in full.
    if (ids.size() > INT32_MAX) throw Failure(error::ValueTooWide);
    last_.ids = std::move(ids);
  }

  sorting::SortRequest request_;
  bool allowsDatabase_ = true;
  VARIANT_BOOL recycling_ = VARIANT_FALSE;
  Result last_;
};

}  // namespace vorn
