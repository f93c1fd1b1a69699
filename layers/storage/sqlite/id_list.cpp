/*
 * Feeds ids held in memory to a running statement as the rows of a virtual table. bindIds attaches
 * the address of a list or of a candidate search under a type name. When SQLite prepares the
 * statement, plan picks a way to run from the arguments it is offered and passes it on to start as
 * idxNum. start takes the pointer back by the same type name, and atEnd and column then read the
 * cursor's span, which for candidates holds one id at a time that next replaces.
 */
#include "storage/sqlite/id_list.h"

#include <new>
#include <utility>

#include "core/sql/virtual_table.h"

namespace vorn::storage {
namespace {

// SQLite hands a pointer back only under the name it was bound with, so a list passed to the form
// with two arguments gives null, and no rows, instead of being read as candidates.
constexpr char kListPointer[] = "vorn_ids", kCandidatesPointer[] = "vorn_candidates";
// The order must match the columns declared in connect.
enum Column { kId, kSource, kSize };  // the last two are the function's arguments
enum Plan { kNothing, kList, kCandidates, kLookup };

struct Cursor : sqlite3_vtab_cursor {
  ~Cursor() { stop(); }
  void stop() noexcept {
    // The pointer is cleared as it is taken, so a search is stopped once even if start and the
    // destructor both ask for it.
    if (candidates) std::exchange(candidates, nullptr)->stop();
  }

  IdList ids;
  size_t at = 0;
  // For candidates, `ids` is empty or refers to `id`.
  CandidateIds* candidates = nullptr;  // null unless the cursor steps through them
  int64_t id = 0;
};
Cursor& of(sqlite3_vtab_cursor* cursor) { return *static_cast<Cursor*>(cursor); }

struct Functions {
  static int connect(sqlite3* database, void*, int, const char* const*, sqlite3_vtab** table, char**) {
    constexpr char kColumns[] = "CREATE TABLE x(vorn$id INTEGER, vorn$source HIDDEN, vorn$size HIDDEN)";
    if (const int result = sqlite3_declare_vtab(database, kColumns)) return result;
    // Keeps the function out of triggers and views; only top-level SQL may use it.
    if (const int result = sqlite3_vtab_config(database, SQLITE_VTAB_DIRECTONLY)) return result;
    *table = new (std::nothrow) sqlite3_vtab{};
    return *table ? SQLITE_OK : SQLITE_NOMEM;
  }

  static int plan(sqlite3_vtab*, sqlite3_index_info* info) {
    int id = -1, source = -1, size = -1;
    for (int i = 0; i < info->nConstraint; ++i) {
      const auto& constraint = info->aConstraint[i];
      if (constraint.op != SQLITE_INDEX_CONSTRAINT_EQ || constraint.iColumn < kId) continue;
      // An argument that is unusable in this join order rules the order out. Ignoring it would
      // choose a plan that runs without the argument.
      if (constraint.iColumn != kId && !constraint.usable) return SQLITE_CONSTRAINT;
      if (constraint.usable) (constraint.iColumn == kId ? id : constraint.iColumn == kSource ? source : size) = i;
    }
    info->estimatedCost = 100;
    info->estimatedRows = 100;
    if (source < 0) return SQLITE_OK;
    // argvIndex counts from 1, so this value reaches start as arguments[0].
    info->aConstraintUsage[source] = {.argvIndex = 1, .omit = 1};
    info->idxNum = kList;
    if (size < 0) return SQLITE_OK;
    info->aConstraintUsage[size] = {.argvIndex = 2, .omit = 1};
    if (id >= 0) {
      // SQLite compares again, since a value may be no integer.
      info->aConstraintUsage[id] = {.argvIndex = 3, .omit = 0};
      info->idxNum = kLookup;
      info->idxFlags = SQLITE_INDEX_SCAN_UNIQUE;
      info->estimatedCost = info->estimatedRows = 1;
      return SQLITE_OK;
    }
    info->idxNum = kCandidates;
    // Promises SQLite that candidates come in ascending order, so that it skips its own sort.
    // CandidateIds must keep to that.
    info->orderByConsumed = info->nOrderBy == 1 && info->aOrderBy[0].iColumn == kId && !info->aOrderBy[0].desc;
    // The count is known here only if it is constant during planning; otherwise the estimate stays
    // 100. With 4096, stepping costs 16384 against 1 for a lookup.
    if (sqlite3_value* count = nullptr; sqlite3_vtab_rhs_value(info, size, &count) == SQLITE_OK)
      info->estimatedRows = sqlite3_value_int64(count);
    // Fetching the row of an id takes several times as long as moving to the next row of a table.
    info->estimatedCost = 4.0 * static_cast<double>(info->estimatedRows);
    return SQLITE_OK;
  }

  // Takes SQLITE_ROW if `id` was found, SQLITE_DONE if there is none, or an error.
  static int showId(Cursor& cursor, int result) {
    cursor.ids = result == SQLITE_ROW ? IdList(&cursor.id, 1) : IdList();
    cursor.at = 0;
    return result == SQLITE_ROW || result == SQLITE_DONE ? SQLITE_OK : result;
  }
  static int next(sqlite3_vtab_cursor* cursor) {
    Cursor& ids = of(cursor);
    // A list or a looked-up id just moves on; after a lookup, 1 reaches the span's size and the
    // scan ends.
    if (!ids.candidates) return ++ids.at, SQLITE_OK;
    return showId(ids, ids.candidates->next(ids.id));
  }
  static int start(sqlite3_vtab_cursor* cursor, int plan, const char*, int, sqlite3_value** arguments) {
    // A client's SQL can call the function but cannot bind a pointer, so it gets no ids.
    Cursor& ids = of(cursor);
    // SQLite can start the same cursor again, as for each outer row of a join, so an unfinished
    // search is ended first.
    ids.stop();
    ids.ids = {};
    ids.at = 0;
    if (plan == kNothing) return SQLITE_OK;
    if (plan == kList) {
      const void* list = sqlite3_value_pointer(arguments[0], kListPointer);
      if (list) ids.ids = *static_cast<const IdList*>(list);
      return SQLITE_OK;
    }
    auto* const candidates = static_cast<CandidateIds*>(sqlite3_value_pointer(arguments[0], kCandidatesPointer));
    if (!candidates) return SQLITE_OK;
    if (plan == kLookup) {
      // The conversion can change the value: 7.5 looks up 7, and SQLite's own comparison then
      // drops the row.
      ids.id = sqlite3_value_int64(arguments[2]);
      return showId(ids, candidates->find(ids.id));
    }
    // Set before the first step, so that the search is stopped even if that step fails.
    ids.candidates = candidates;
    return showId(ids, candidates->first(ids.id));
  }
  static int atEnd(sqlite3_vtab_cursor* cursor) { return of(cursor).at >= of(cursor).ids.size(); }
  static int column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
    if (column == kId) sqlite3_result_int64(context, of(cursor).ids[of(cursor).at]);
    return SQLITE_OK;
  }
  static int rowId(sqlite3_vtab_cursor* cursor, sqlite3_int64* id) {
    *id = static_cast<sqlite3_int64>(of(cursor).at);
    return SQLITE_OK;
  }
};

}  // namespace

void bindIds(Statement& statement, int parameter, const IdList& ids) {
  statement.bindPointer(parameter, const_cast<IdList*>(&ids), kListPointer);
}
void bindIds(Statement& statement, int parameter, CandidateIds& ids) {
  statement.bindPointer(parameter, &ids, kCandidatesPointer);
}

// The text depends on the size, so don't reuse it for a longer list: "=" would compare with the
// first id alone.
std::string amongIds(const IdList& ids) {
  return std::string(ids.size() == 1 ? "=" : "IN") + " (SELECT vorn$id FROM vorn_ids(?1))";
}

void registerIdLists(sqlite3* database) {
  if (sqlite3_create_module_v2(database, "vorn_ids", &kReadOnlyModule<Functions, sqlite3_vtab, Cursor>, nullptr,
                               nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage
