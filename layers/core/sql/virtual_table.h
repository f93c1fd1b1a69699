// Virtual tables that SQL can only read.
#pragma once

#include <sqlite3.h>

#include <new>

namespace vorn {

// Completes a module whose tables and cursors are objects of these types. `Functions` has the static functions connect,
// plan, start, next, atEnd, column and rowId.
template <class Functions, class Table, class Cursor>
inline constexpr sqlite3_module kReadOnlyModule{.xConnect = Functions::connect,
                                                .xBestIndex = Functions::plan,
                                                .xDisconnect =
                                                    [](sqlite3_vtab* table) {
                                                      // SQLite holds only the sqlite3_vtab base, which has
                                                      // no virtual destructor. The cast restores the type,
                                                      // so that the members of Table are destroyed too.
                                                      // Table must derive from sqlite3_vtab, and connect
                                                      // must create it with new. As xCreate and xDestroy
                                                      // stay null, no CREATE VIRTUAL TABLE applies, and
                                                      // this callback is the one that releases a table.
                                                      delete static_cast<Table*>(table);
                                                      return SQLITE_OK;
                                                    },
                                                .xOpen =
                                                    [](sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
                                                      *cursor = new (std::nothrow) Cursor();
                                                      // A null from the nothrow new becomes an error code
                                                      // here, as std::bad_alloc must not pass through
                                                      // SQLite's C code. After a success SQLite itself
                                                      // sets the cursor's pVtab.
                                                      return *cursor ? SQLITE_OK : SQLITE_NOMEM;
                                                    },
                                                .xClose =
                                                    [](sqlite3_vtab_cursor* cursor) {
                                                      // Pairs with the new in xOpen. SQLite closes a
                                                      // table's cursors before it disconnects the table,
                                                      // so a cursor may still use its table here.
                                                      delete static_cast<Cursor*>(cursor);
                                                      return SQLITE_OK;
                                                    },
                                                .xFilter = Functions::start,
                                                .xNext = Functions::next,
                                                .xEof = Functions::atEnd,
                                                .xColumn = Functions::column,
                                                .xRowid = Functions::rowId};

}  // namespace vorn
