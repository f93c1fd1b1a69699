/*
 * Presents an opened query as a table that cannot be edited. `Init` fills the shared state once,
 * and the methods that read rows first bring its fields up to date. A search splits the caller's
 * filter into a part for the result and a test for single rows, and wraps the result's cursor so
 * that its rows appear with this table's fields and ids. Counting with such a test, and fetching
 * rows by ids that come from a key, go through that same search. The last release drops the
 * scratch table, if there is one.
 */
#include "joins/query_table/query_table.h"

#include <vorn/errors.h>
#include <vorn/selections.h>

#include "core/errors.h"
#include "core/tables/cursor_util.h"
#include "core/tables/filters.h"
#include "core/tables/rows_in_order.h"
#include "core/tables/searches.h"
#include "framework/classes/uid_of.h"
#include "joins/query_table/query_table_cursor.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"
#include "records/set/new_table.h"

namespace vorn {

HRESULT QueryTable::Init(BSTR name, IQueryName2* queryName, IQueryTableFactory* factory) noexcept {
  if (!queryName || !factory) return E_POINTER;
  return attempt<ITable>([&] {
    // A second call would replace a result that cursors may be using, and would lose track of a
    // scratch table that has to be dropped.
    if (open_.result) throw Failure(E_UNEXPECTED, u"The query table is already open.");
    open_ = openQuery(view(name), *queryName);
    hasShape_ = query<IFeatureClass>(open_.result) != nullptr;
    // Set last, so that a table whose opening failed does not ask the factory to remove it.
    factory_ = factory;
  });
}

void QueryTable::FinalRelease() noexcept {
  keepingErrorInfo([&] {
    // Leaves the factory before the scratch table is dropped. The outcome of the removal is
    // returned after the drop, so a failure there does not prevent it.
    const HRESULT removed = factory_ ? factory_->Remove(controlling()) : S_OK;
    if (open_.isCopy) dropTable(*open_.result);
    return removed;
  });
}

void QueryTable::requireReady() {
  if (!open_.result) throw Failure(error::QueryNotReady);
  // Costs little if nothing has changed, as it then compares just two pointers.
  updateFields(open_);
}

void QueryTable::requireIds() {
  requireReady();
  if (!hasIds()) throw Failure(E_FAIL, u"The rows of the query have no ObjectIDs.");
}

// --- The schema ------------------------------------------------------------------------------------------

HRESULT QueryTable::get_Fields(IFields** fields) noexcept {
  // Before `Init`, this succeeds with null instead of failing.
  if (!open_.result) return clearOut(fields);
  return produce<IClass>(fields, [&] {
    requireReady();
    return open_.fields;
  });
}

HRESULT QueryTable::FindField(BSTR name, int32_t* index) noexcept {
  Ref<IFields> fields;
  RETURN_IF_FAILED(get_Fields(fields.out()));
  // Null fields mean that the query is not open yet, which is an error for a search by name.
  return fields ? fields->FindField(name, index) : refuse<IClass>(index, error::QueryNotReady);
}

HRESULT QueryTable::get_CLSID(IUID** clsid) noexcept {
  return produce<IClass>(clsid, [&] { return uidOf(hasShape_ ? CLSID_Feature : CLSID_Row); });
}

HRESULT QueryTable::IsEditable(VARIANT_BOOL* isEditable, HRESULT* reason) noexcept {
  RETURN_IF_FAILED(clearOut(isEditable, reason));
  *reason = error::FeatureDatasetNotEditable;
  return S_OK;
}

// A generated ObjectID field comes first, and moves the others.
HRESULT QueryTable::findOwnField(HRESULT (IFeatureClassImpl::*getter)(int32_t*) noexcept, int32_t* index) noexcept {
  if (!index) return E_POINTER;
  const auto features = query<IFeatureClassImpl>(open_.result);
  if (!features) return refuse<ITable>(E_NOTIMPL);
  RETURN_IF_FAILED((features.get()->*getter)(index));
  // Index 3 of the result becomes 4 here, while -1 still means that there is no such field. A
  // scratch copy needs no shift, because its own list already begins with the ObjectID.
  if (*index >= 0 && open_.hasNumbers()) ++*index;
  return S_OK;
}
HRESULT QueryTable::get_ShapeFieldIndex(int32_t* index) noexcept {
  return findOwnField(&IFeatureClassImpl::get_ShapeFieldIndex, index);
}
HRESULT QueryTable::get_AreaFieldIndex(int32_t* index) noexcept {
  return findOwnField(&IFeatureClassImpl::get_AreaFieldIndex, index);
}
HRESULT QueryTable::get_LengthFieldIndex(int32_t* index) noexcept {
  return findOwnField(&IFeatureClassImpl::get_LengthFieldIndex, index);
}

// --- The rows --------------------------------------------------------------------------------------------

// A set of numbers is evaluated in one pass over the query, whereas each where clause on them needs a pass of its own.
HRESULT QueryTable::get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept {
  // An integer key whose field the result did not accept as its id field gives false.
  if (open_.ids) return answer(evaluates, open_.findsIds || open_.hasNumbers());
  const auto result = query<IVirtualTableImpl>(open_.result);
  return result ? result->get_EvaluatesFIDSet(evaluates) : answer(evaluates, false);
}

Ref<ICursor> QueryTable::search(IQueryFilter* filter, VARIANT_BOOL recycling) {
  requireReady();
  // Must follow `requireReady`, because the test binds its columns to the present fields.
  ResultSearch wanted(open_, filter);
  Ref<ICursor> rows;
  check(open_.result->Search(wanted.filter.get(), recycling, rows.out()));
  return make<QueryTableCursor, ICursor>(*this, open_, std::move(rows), std::move(wanted.test), recycling);
}

HRESULT QueryTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] { return search(filter, recycling); });
}

HRESULT QueryTable::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return produce<ITable>(count, [&] {
    requireReady();
    const ResultSearch wanted(open_, filter);
    int64_t found = 0;
    // Without a test the result's own count is exact. With one, it would include rows that the
    // test rejects, so they have to be read and counted.
    if (!wanted.test) {
      check(open_.result->RowCount(wanted.filter.get(), &found));
      return found;
    }
    const Ref<ICursor> rows = search(filter, VARIANT_TRUE);
    for (Ref<IRow> row; fetchRow(*rows, row);) ++found;
    return found;
  });
}

HRESULT QueryTable::GetRow(int64_t oid, IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    requireIds();
    Ref<IRow> found;
    if (open_.ids) {
      // With three numbered keys, only 0 to 2 get past this check, and other ids fail without a
      // search. An integer key lets every id through.
      if (!open_.ids->canFind(oid)) throw Failure(E_FAIL, u"No row can have this ObjectID." + rowText(open_.name, oid));
      found = open_.ids->find(oid);
      if (!found) throwRowNotFound(open_.name, oid);
    } else {
      check(open_.result->GetRow(oid, found.out()));
    }
    const auto wrapper = Ref<QueryTableRow>::adopt(new QueryTableRow);
    check(wrapper->Init(open_.fields.get(), this, flag(open_.hasNumbers())));
    check(wrapper->SetInnerRow(found.get()));
    // Passes the id on explicitly, since the inner row has no number of its own if the keys are
    // numbered.
    check(wrapper->put_OID(oid));
    return Ref<IRow>(static_cast<IFeature*>(wrapper.get()));
  });
}

HRESULT QueryTable::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    requireIds();
    std::vector<int64_t> ids = objectIdsIn(oids);
    // Here the ids are those of the result or of its copy, which can find the rows by itself.
    if (!open_.ids) {
      Ref<ICursor> rows;
      check(open_.result->GetRows(oids, recycling, rows.out()));
      return make<QueryTableCursor, ICursor>(*this, open_, std::move(rows), nullptr, recycling);
    }
    const auto searchPart = [this](std::span<const int64_t> part) {
      return search(newFilter({}, {}, selections::idSetOf(part).get()).get(), VARIANT_FALSE);
    };
    if (!open_.hasNumbers()) return rowsInOrder(*this, std::move(ids), searchPart);
    // Limits the passes to about eight: 400,000 ids are read in parts of 50,000. Up to 20,000 ids
    // take a single pass. Adding 7 rounds the division up, so that no small ninth part remains.
    const size_t idsPerPass =
        std::max<size_t>(20'000, (ids.size() + 7) / 8);  // each search for numbers reads the whole query
    return rowsInOrder(*this, std::move(ids), searchPart, idsPerPass);
  });
}

HRESULT QueryTable::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace*,
                           ISelectionSet** selection) noexcept {
  return produce<ITable>(selection, [&] {
    requireIds();
    const auto ids = createOrThrow<ISelectionSetImpl>(CLSID_FIDSetSelection);
    // The set is given this table and not the result, so that it works with the ids that this
    // table presents.
    check(ids->Init(this, filter, type, option, nullptr));
    const auto selected = query<ISelectionSet>(ids);
    constexpr int64_t kNoId = -1;  // rows without a number return this, but cannot be found by it
    // All rows without a key share the id -1. If it stayed in the set, the selection would hold an
    // id that `GetRow` refuses.
    if (open_.hasNumbers() && type != vornSelectionTypeGlobalIDs) check(selected->RemoveList(1, &kNoId));
    return selected;
  });
}

}  // namespace vorn
