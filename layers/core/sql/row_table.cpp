/*
 * Lets SQLite read the current row of another statement as a table without an end. Connecting
 * declares the columns and keeps a pointer to the RowTable. Values are fetched from its statement
 * only when a column is read, so stepping that statement changes what the next read returns.
 */
#include "core/sql/row_table.h"

#include <sqlite3.h>

#include <new>

#include "core/sql/virtual_table.h"

namespace vorn {
namespace {

struct Table : sqlite3_vtab {
  const RowTable* rows = nullptr;
};

struct Functions {
  static int connect(sqlite3* database, void* rows, int, const char* const*, sqlite3_vtab** table, char**) {
    const auto* source = static_cast<const RowTable*>(rows);
    if (const int result = sqlite3_declare_vtab(database, source->columns.c_str())) return result;
    auto* made = new (std::nothrow) Table;
    if (!made) return SQLITE_NOMEM;
    made->rows = source;
    *table = made;
    return SQLITE_OK;
  }
  static int plan(sqlite3_vtab*, sqlite3_index_info*) { return SQLITE_OK; }
  static int start(sqlite3_vtab_cursor*, int, const char*, int, sqlite3_value**) { return SQLITE_OK; }
  static int next(sqlite3_vtab_cursor*) { return SQLITE_OK; }
  // A scan does not end by itself, so the reader has to stop stepping.
  static int atEnd(sqlite3_vtab_cursor*) { return 0; }
  static int column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
    sqlite3_result_value(context, sqlite3_column_value(static_cast<Table*>(cursor->pVtab)->rows->values, column));
    return SQLITE_OK;
  }
  static int rowId(sqlite3_vtab_cursor*, sqlite3_int64* id) {
    *id = 1;
    return SQLITE_OK;
  }
};

}  // namespace

int RowTable::registerIn(sqlite3* database) noexcept {
  // SQLite passes `this` on to connect as `rows`. There is no destructor callback, because SQLite
  // does not own the object.
  return sqlite3_create_module_v2(database, "vorn_row", &kReadOnlyModule<Functions, Table, sqlite3_vtab_cursor>, this,
                                  nullptr);
}

}  // namespace vorn
