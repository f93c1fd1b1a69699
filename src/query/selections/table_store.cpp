/*
 * Keeps the object ids of one selection as rows in a workspace, and answers counts, edits,
 * searches and set operations on them through SQL and cursors. Its state is a SelectionID, the two
 * tables and an in-memory set of hidden ids. Ids are read through one filtered cursor, and hidden
 * ones are taken out afterwards. Since a rollback can remove the selection's row, readers treat a
 * missing row as an empty selection, while an add or a request for the id first takes a new one.
 * Two selections are combined by the database if both are stored there and nothing is hidden, and
 * otherwise in memory.
 */
#include "query/selections/table_store.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/query.h>

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/workspace/own_transaction.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn::selections {
namespace {

// Bounds the length of an IN list: 2,500 ids take three statements, two with 1,000 ids and one
// with 500.
constexpr size_t kIdsPerStatement = 1000;
constexpr size_t kIdsPerSearchAcross = 40;

// The text in `ids` goes between the parentheses unchanged, so it may be a list such as 4,5,9 or a
// whole SELECT.
std::string deleteStatement(const SqlNames& sql, int32_t selection, const std::string& ids) {
  return fmt::format("DELETE FROM {} WHERE {} = {} AND {} IN ({})", sql.table, sql.selectionId, selection, sql.objectId,
                     ids);
}

// The statements that fill the empty selection `result` with a combination of two others.
std::vector<std::string> combiningStatements(const SqlNames& sql, vornSetOperation operation, int32_t result,
                                             int32_t first, int32_t second) {
  const auto idsOf = [&](int32_t id) {
    return fmt::format("SELECT {} FROM {} WHERE {} = {}", sql.objectId, sql.table, sql.selectionId, id);
  };
  // Selects the id of the result as a constant. If the result is 9, a matching row with ObjectID 4
  // adds the row (9, 4).
  const auto insertWhere = [&](const std::string& condition) {
    return fmt::format("INSERT INTO {0} ({1}, {2}) SELECT {3}, {2} FROM {0} WHERE {4}", sql.table, sql.selectionId,
                       sql.objectId, result, condition);
  };
  const auto insertAllOf = [&](int32_t id) { return insertWhere(fmt::format("{} = {}", sql.selectionId, id)); };
  const auto removeAll = [&](const std::string& ids) { return deleteStatement(sql, result, ids); };
  switch (operation) {
    case vornSetUnion:
      // With first {1, 2} and second {2, 3}, the first insert stores 2 and 3, the delete leaves 3,
      // and the last insert adds 1 and 2. Without the delete, 2 would be stored twice.
      return {insertAllOf(second), removeAll(idsOf(first)), insertAllOf(first)};
    case vornSetIntersection:
      // The statement from insertAllOf ends with its WHERE condition, so the AND narrows it.
      return {fmt::format("{} AND {} IN ({})", insertAllOf(first), sql.objectId, idsOf(second))};
    case vornSetDifference:
      return {insertAllOf(first), removeAll(idsOf(second))};
    default:  // counting the rows of an id would not do, because one selection may list it twice
      // GROUP BY yields one row for each id found in either selection. {1, 2} and {2, 3} give 1, 2
      // and 3, and the delete then takes out 2, which is in both.
      return {insertWhere(fmt::format("{} IN ({}, {}) GROUP BY {}", sql.selectionId, first, second, sql.objectId)),
              removeAll(fmt::format("{} AND {} IN ({})", idsOf(first), sql.objectId, idsOf(second)))};
  }
}

}  // namespace

// Adding the row uses tables_ and target_, so both must stay declared before id_ in the class.
TableStore::TableStore(SelectionTables tables, Ref<ITable> target)
    : tables_(std::move(tables)), target_(std::move(target)), id_(tables_.addSelection(*target_)) {}

TableStore::TableStore(SelectionTables tables, Ref<ITable> target, int32_t id) noexcept
    : tables_(std::move(tables)), target_(std::move(target)), id_(id) {}

// A failure cannot be reported here; the rows then stay in the workspace.
TableStore::~TableStore() {
  try {
    if (isPersistent_ || !exists()) return;
    OwnTransaction transaction(workspace().get());
    // The ids go before the selection's own row, so a failure between the two statements cannot
    // leave ids without a selection.
    for (const Ref<ITable>& table : {tables_.selectedObjects, tables_.selections}) {
      const SqlNames sql(*table);
      execute(fmt::format("DELETE FROM {} WHERE {} = {}", sql.table, sql.selectionId, id_));
    }
    transaction.commit();
  } catch (...) {
  }
}

bool TableStore::isAt(IWorkspace* other, int32_t id) const noexcept {
  return id == id_ && sameObject(other, workspace().get());
}

// The new selection starts empty; the lost ids are not restored. The tables are opened again
// because a rollback may have removed them as well. The members change only after the row has been
// added, so a failure leaves the store as it was.
void TableStore::renewIfGone() {
  if (exists()) return;
  SelectionTables tables = SelectionTables::openOrCreate(workspace().get());
  id_ = tables.addSelection(*target_);
  tables_ = std::move(tables);
}

int32_t TableStore::selectionId() {
  renewIfGone();
  return id_;
}

const Ref<ITable>& TableStore::idTable() {
  renewIfGone();
  return tables_.selectedObjects;
}

void TableStore::execute(std::string_view statement) { check(workspace()->ExecuteSQL(BString(toUtf16(statement)))); }

int64_t TableStore::count() {
  int64_t count = 0;
  if (exists())
    check(tables_.selectedObjects->RowCount(filterForSelection(*tables_.selectedObjects, id_).get(), &count));
  // Looks the hidden ids up again instead of subtracting their number, since a rollback may have
  // removed some of their rows. With 5 rows and 2 hidden ids of which 1 is still stored, the
  // result is 4.
  return count - std::ssize(find(hidden()));
}

// Only hidden ids are checked against the stored rows. An id that is already visible would get a
// second row.
void TableStore::add(IdSpan ids) {
  if (ids.empty()) return;
  // The cast to int32_t below relies on this check.
  check(requireNarrowIds(ids));
  renewIfGone();
  Ids hidden;
  std::ranges::copy_if(ids, std::back_inserter(hidden), [&](int64_t id) { return hidden_.contains(id); });
  OwnTransaction transaction(workspace().get());
  remove(hidden);  // otherwise they would be stored twice
  const Ref<IRowBuffer> buffer = ask(*tables_.selectedObjects, &ITable::CreateRowBuffer);
  const Ref<ICursor> cursor = openInsert(*tables_.selectedObjects, VARIANT_TRUE);
  const Variant selection(id_);
  // One buffer serves all rows: the SelectionID is set once, and the loop replaces only the
  // ObjectID.
  check(buffer->put_Value(columnOf(*tables_.selectedObjects, kSelectionIdField), &selection));
  const int32_t objectId = columnOf(*tables_.selectedObjects, kObjectIdField);
  for (const int64_t id : ids) {
    const Variant value(static_cast<int32_t>(id));
    check(buffer->put_Value(objectId, &value));
    check(cursor->InsertRow(buffer.get(), nullptr));
  }
  // The cursor is buffered, so its rows must be written out before the commit.
  check(cursor->Flush());
  transaction.commit();
  // Comes after the commit, so that the ids remain hidden if the insert fails.
  show(hidden);
}

void TableStore::remove(IdSpan ids) {
  if (ids.empty() || !exists()) return;
  const SqlNames sql(*tables_.selectedObjects);
  OwnTransaction transaction(workspace().get());
  while (!ids.empty()) {
    const IdSpan batch = ids.last(std::min(ids.size(), kIdsPerStatement));
    execute(deleteStatement(sql, id_, fmt::format("{}", fmt::join(batch, ","))));
    ids = ids.first(ids.size() - batch.size());
  }
  transaction.commit();
}

// Records only ids that the selection contains. If it holds 1 and 2, hiding 2 and 3 records just
// 2.
void TableStore::hide(IdSpan ids) {
  for (const int64_t id : find(ids)) hidden_.add(id);
}

void TableStore::show(IdSpan ids) {
  for (const int64_t id : ids) hidden_.remove(id);
}

// Returns those of the given ids that are stored, one entry for each row. An id that is stored
// twice therefore appears twice, which count relies on.
Ids TableStore::find(IdSpan ids) {
  Ids found;
  if (ids.empty()) return found;
  const std::string objectId = SqlNames(*tables_.selectedObjects).objectId;
  for (; !ids.empty(); ids = ids.subspan(std::min(ids.size(), kIdsPerStatement))) {
    const IdSpan batch = ids.first(std::min(ids.size(), kIdsPerStatement));
    const Ids some = read(fmt::format(" AND {} IN ({})", objectId, fmt::join(batch, ",")));
    found.insert(found.end(), some.begin(), some.end());
  }
  return found;
}

Ids TableStore::read(std::string_view condition) {
  Ids ids;
  if (!exists()) return ids;
  const Ref<IQueryFilter> filter = filterForSelection(*tables_.selectedObjects, id_, condition);
  check(filter->put_SubFields(BString(kObjectIdField)));
  const Ref<ICursor> cursor = searchTable({tables_.selectedObjects, filter});
  int32_t column = -1;
  check(cursor->FindField(BString(kObjectIdField), &column));
  for (Ref<IRow> row; fetchRow(*cursor, row);) {
    const auto id = wholeNumberOf(valueAt(*row, column));
    if (!id) throw Failure(E_FAIL, u"A stored id is not an integer.");
    ids.push_back(*id);
  }
  return ids;
}

Ids TableStore::shown() {
  Ids ids = read();
  std::erase_if(ids, [&](int64_t id) { return hidden_.contains(id); });
  return ids;
}

// The limit lets the database stop counting at 1,001 rows, which is enough to tell 1,000 from
// more.
bool TableStore::isLarge() {
  constexpr int32_t kMost = 1000;
  const Ref<IQueryFilter> filter = filterForSelection(*tables_.selectedObjects, id_);
  check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(0, kMost + 1));
  int64_t count = 0;
  check(tables_.selectedObjects->RowCount(filter.get(), &count));
  return count > kMost;
}

// The list shares ownership of the store, because the lambda calls it later and the destructor
// would delete the rows.
Ref<IEnumIDs> TableStore::enumerate() {
  return enumerateList([this, owner = shared_from_this()] { return failingAsEFail(true, [&] { return shown(); }); });
}

// The database compares the target with the stored ids if it holds both. Otherwise the ids are read and passed to the
// table.
Ref<ICursor> TableStore::search(const RowRequest& request) {
  if (!tables_.holds(*target_) || !exists())
    return searchIds(request, *idSetOf(shown()), {.size = kIdsPerSearchAcross, .failsAsEFail = true});
  std::u16string condition;
  if (FilterUse(*request.filter).hasConditions() && isLarge()) {
    // SQLite then looks up each row that satisfies the other conditions. It would otherwise read all stored ids first.
    const SqlNames sql(*tables_.selectedObjects);
    const std::u16string id = columnInClause(*target_, ask(*target_, &ITable::get_OIDFieldName).view());
    // For selection 7 this compares the pair (7, id of the row) with the stored pairs of
    // SelectionID and ObjectID.
    condition = toUtf16(fmt::format("({}, {}{}) IN (SELECT {}, {} FROM {})", id_, toUtf8(withoutIndex(*target_)),
                                    toUtf8(id), sql.selectionId, sql.objectId, sql.table));
  } else {
    check(CursorUtil::CreateIDWhereClause(target_.get(), tables_.selectedObjects.get(), kObjectIdField,
                                          kSelectionIdField, id_, condition));
    // A window may hold all rows of the table, so it is applied to the selected ones.
    if (const auto spatial = query<ISpatialFilter>(request.filter))
      check(spatial->put_SearchOrder(vornSearchOrderAttribute));
  }
  return searchConditions(request, {condition}, shared_from_this());
}

std::shared_ptr<IdStore> TableStore::combined(vornSetOperation operation, ISelectionSetImpl& other, bool hidesIds) {
  const Ref<IWorkspace> storage = ask(other, &ISelectionSetImpl::get_Storage);
  if (storage && !sameObject(storage.get(), workspace().get()))
    throw Failure(E_FAIL, u"The selections are not stored in the same workspace.");
  // selectionId may replace tables_, so it must run before the result copies them. The -1 is never
  // used, since the statements run only if the other selection has a storage.
  const int32_t first = selectionId(), second = storage ? ask(other, &ISelectionSetImpl::get_SelectionID) : -1;
  OwnTransaction transaction(workspace().get());  // first, so that a failure also removes the new selection's row
  const auto result = std::make_shared<TableStore>(tables_, target_);
  if (storage && !hidesIds) {  // the database does not know which ids are hidden
    for (const std::string& statement :
         combiningStatements(SqlNames(*tables_.selectedObjects), operation, result->id_, first, second))
      execute(statement);
  } else {
    // Works on the visible ids of this selection and stores the outcome through add.
    const auto own = query<IFIDSetOperator>(idSetOf(shown()));
    result->add(readIds(*applySetOperation(operation, *own, idSetOf(idsOf(other)).get())));
  }
  transaction.commit();
  return result;
}

}  // namespace vorn::selections
