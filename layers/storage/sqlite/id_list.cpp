#include "storage/sqlite/id_list.h"

#include <new>

#include <vorn/ref.h>

#include "core/sql/virtual_table.h"
#include "platform/failure.h"

namespace vorn::storage {
namespace {

constexpr char kListPointer[] = "vorn_ids", kSourcePointer[] = "vorn_id_source", kSetPointer[] = "vorn_id_set";
enum Column { kId, kSource, kSize };  // the last two are the function's arguments
enum Plan { kNothing, kList, kWholeSet, kLookup };

struct Cursor : sqlite3_vtab_cursor {
  IdList ids;
  size_t at = 0;
  IdSource* source = nullptr;  // of the lists after `ids`
  // For a set, `ids` is empty or refers to `id`.
  Ref<IEnumIDs> following;
  int64_t id = 0;

  Cursor() = default;
  Cursor(const Cursor&) = delete;
  Cursor& operator=(const Cursor&) = delete;
  ~Cursor() {
    if (source) source->reset();
  }
};
Cursor& of(sqlite3_vtab_cursor* cursor) { return *static_cast<Cursor*>(cursor); }

struct Functions {
  static int connect(sqlite3* database, void*, int, const char* const*, sqlite3_vtab** table, char**) {
    constexpr char kColumns[] = "CREATE TABLE x(vorn$id INTEGER, vorn$source HIDDEN, vorn$size HIDDEN)";
    if (const int result = sqlite3_declare_vtab(database, kColumns)) return result;
    if (const int result = sqlite3_vtab_config(database, SQLITE_VTAB_DIRECTONLY)) return result;
    *table = new (std::nothrow) sqlite3_vtab{};
    return *table ? SQLITE_OK : SQLITE_NOMEM;
  }

  static int plan(sqlite3_vtab*, sqlite3_index_info* info) {
    int id = -1, source = -1, size = -1;
    for (int i = 0; i < info->nConstraint; ++i) {
      const auto& constraint = info->aConstraint[i];
      if (constraint.op != SQLITE_INDEX_CONSTRAINT_EQ || constraint.iColumn < kId) continue;
      if (constraint.iColumn != kId && !constraint.usable) return SQLITE_CONSTRAINT;
      if (constraint.usable) (constraint.iColumn == kId ? id : constraint.iColumn == kSource ? source : size) = i;
    }
    info->estimatedCost = 100;
    info->estimatedRows = 100;
    if (source < 0) return SQLITE_OK;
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
    info->idxNum = kWholeSet;
    if (sqlite3_value* count = nullptr; sqlite3_vtab_rhs_value(info, size, &count) == SQLITE_OK)
      info->estimatedRows = sqlite3_value_int64(count);
    // Fetching the row of an id takes several times as long as moving to the next row of a table.
    info->estimatedCost = 4.0 * static_cast<double>(info->estimatedRows);
    return SQLITE_OK;
  }

  static int showId(Cursor& cursor, HRESULT result, bool isFound) {
    cursor.ids = isFound ? IdList(&cursor.id, 1) : IdList();
    cursor.at = 0;
    return succeeded(result) ? SQLITE_OK : result == E_OUTOFMEMORY ? SQLITE_NOMEM : SQLITE_MISMATCH;
  }
  static int readList(Cursor& ids) {
    ids.at = 0;
    return ids.source->next(ids.ids);
  }
  static int next(sqlite3_vtab_cursor* cursor) {
    Cursor& ids = of(cursor);
    if (!ids.following) return ++ids.at == ids.ids.size() && ids.source ? readList(ids) : SQLITE_OK;
    const HRESULT result = ids.following->Next(&ids.id);
    return showId(ids, result, result == S_OK);
  }
  static int start(sqlite3_vtab_cursor* cursor, int plan, const char*, int, sqlite3_value** arguments) {
    // A client's SQL can call the function but cannot bind a pointer, so it gets no ids.
    Cursor& ids = of(cursor);
    ids.ids = {};
    ids.at = 0;
    ids.source = nullptr;
    ids.following = nullptr;
    if (plan == kNothing) return SQLITE_OK;
    if (plan == kList) {
      const void* list = sqlite3_value_pointer(arguments[0], kListPointer);
      if (list) ids.ids = *static_cast<const IdList*>(list);
      ids.source = static_cast<IdSource*>(sqlite3_value_pointer(arguments[0], kSourcePointer));
      if (!ids.source) return SQLITE_OK;
      ids.source->reset();
      return readList(ids);
    }
    auto* const set = static_cast<IFIDSet*>(sqlite3_value_pointer(arguments[0], kSetPointer));
    if (!set) return SQLITE_OK;
    if (plan == kLookup) {
      ids.id = sqlite3_value_int64(arguments[2]);
      VARIANT_BOOL isFound = VARIANT_FALSE;
      const HRESULT result = set->Find(ids.id, &isFound);
      return showId(ids, result, isFound != VARIANT_FALSE);
    }
    const HRESULT result = set->get_IDs(ids.following.out());
    return ids.following ? next(cursor) : showId(ids, result, false);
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
void bindIds(Statement& statement, int parameter, IdSource& ids) {
  statement.bindPointer(parameter, &ids, kSourcePointer);
}
void bindIds(Statement& statement, int parameter, IFIDSet& ids) { statement.bindPointer(parameter, &ids, kSetPointer); }

std::string amongIds(const IdList& ids) {
  return std::string(ids.size() == 1 ? "=" : "IN") + " (SELECT vorn$id FROM vorn_ids(?1))";
}

void registerIdLists(sqlite3* database) {
  if (sqlite3_create_module_v2(database, "vorn_ids", &kReadOnlyModule<Functions, sqlite3_vtab, Cursor>, nullptr,
                               nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage
