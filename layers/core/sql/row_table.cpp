#include "core/sql/row_table.h"

#include <sqlite3.h>

#include <new>

namespace vorn {
namespace {

struct Table : sqlite3_vtab {
  const RowTable* rows = nullptr;
};

int connect(sqlite3* database, void* rows, int, const char* const*, sqlite3_vtab** table, char**) {
  const auto* source = static_cast<const RowTable*>(rows);
  if (const int result = sqlite3_declare_vtab(database, source->columns.c_str())) return result;
  auto* made = new (std::nothrow) Table;
  if (!made) return SQLITE_NOMEM;
  made->rows = source;
  *table = made;
  return SQLITE_OK;
}
int disconnect(sqlite3_vtab* table) {
  delete static_cast<Table*>(table);
  return SQLITE_OK;
}
int plan(sqlite3_vtab*, sqlite3_index_info*) { return SQLITE_OK; }

int open(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
  *cursor = new (std::nothrow) sqlite3_vtab_cursor{};
  return *cursor ? SQLITE_OK : SQLITE_NOMEM;
}
int close(sqlite3_vtab_cursor* cursor) {
  delete cursor;
  return SQLITE_OK;
}
int start(sqlite3_vtab_cursor*, int, const char*, int, sqlite3_value**) { return SQLITE_OK; }
int next(sqlite3_vtab_cursor*) { return SQLITE_OK; }
int atEnd(sqlite3_vtab_cursor*) { return 0; }
int column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
  sqlite3_result_value(context, sqlite3_column_value(static_cast<Table*>(cursor->pVtab)->rows->values, column));
  return SQLITE_OK;
}
int rowId(sqlite3_vtab_cursor*, sqlite3_int64* id) {
  *id = 1;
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

int RowTable::registerIn(sqlite3* database) noexcept {
  return sqlite3_create_module_v2(database, "vorn_row", &kModule, this, nullptr);
}

}  // namespace vorn
