#include "storage/sqlite/id_list.h"

#include <new>

namespace vorn::storage {
namespace {

constexpr char kPointerType[] = "vorn_ids";
enum Column { kId, kList };  // the list is the function's argument

struct Cursor : sqlite3_vtab_cursor {
  IdList ids;
  size_t at = 0;
};
Cursor& of(sqlite3_vtab_cursor* cursor) { return *static_cast<Cursor*>(cursor); }

int connect(sqlite3* database, void*, int, const char* const*, sqlite3_vtab** table, char**) {
  if (const int result = sqlite3_declare_vtab(database, "CREATE TABLE x(vorn$id INTEGER, list HIDDEN)")) return result;
  if (const int result = sqlite3_vtab_config(database, SQLITE_VTAB_DIRECTONLY)) return result;
  *table = new (std::nothrow) sqlite3_vtab{};
  return *table ? SQLITE_OK : SQLITE_NOMEM;
}
int disconnect(sqlite3_vtab* table) {
  delete table;
  return SQLITE_OK;
}

int plan(sqlite3_vtab*, sqlite3_index_info* info) {
  for (int i = 0; i < info->nConstraint; ++i) {
    const auto& constraint = info->aConstraint[i];
    if (constraint.iColumn != kList || constraint.op != SQLITE_INDEX_CONSTRAINT_EQ) continue;
    if (!constraint.usable) return SQLITE_CONSTRAINT;
    info->aConstraintUsage[i] = {.argvIndex = 1, .omit = 1};
    info->idxNum = 1;
  }
  info->estimatedCost = 100;
  info->estimatedRows = 100;
  return SQLITE_OK;
}

int open(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
  *cursor = new (std::nothrow) Cursor();
  return *cursor ? SQLITE_OK : SQLITE_NOMEM;
}
int close(sqlite3_vtab_cursor* cursor) {
  delete &of(cursor);
  return SQLITE_OK;
}
int start(sqlite3_vtab_cursor* cursor, int hasList, const char*, int, sqlite3_value** arguments) {
  // A client's SQL can call the function but cannot bind a pointer, so it gets an empty list.
  const void* list = hasList ? sqlite3_value_pointer(arguments[0], kPointerType) : nullptr;
  of(cursor).ids = list ? *static_cast<const IdList*>(list) : IdList();
  of(cursor).at = 0;
  return SQLITE_OK;
}
int next(sqlite3_vtab_cursor* cursor) {
  ++of(cursor).at;
  return SQLITE_OK;
}
int atEnd(sqlite3_vtab_cursor* cursor) { return of(cursor).at >= of(cursor).ids.size(); }
int column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
  if (column == kId) sqlite3_result_int64(context, of(cursor).ids[of(cursor).at]);
  return SQLITE_OK;
}
int rowId(sqlite3_vtab_cursor* cursor, sqlite3_int64* id) {
  *id = static_cast<sqlite3_int64>(of(cursor).at);
  return SQLITE_OK;
}

constexpr sqlite3_module kModule{.xConnect = connect,
                                 .xBestIndex = plan,
                                 .xDisconnect = disconnect,
                                 .xOpen = open,
                                 .xClose = close,
                                 .xFilter = start,
                                 .xNext = next,
                                 .xEof = atEnd,
                                 .xColumn = column,
                                 .xRowid = rowId};

}  // namespace

void bindIds(Statement& statement, int parameter, const IdList& ids) {
  statement.bindPointer(parameter, const_cast<IdList*>(&ids), kPointerType);
}

void registerIdLists(sqlite3* database) {
  if (sqlite3_create_module_v2(database, "vorn_ids", &kModule, nullptr, nullptr)) throw std::bad_alloc();
}

}  // namespace vorn::storage
