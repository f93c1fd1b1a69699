/*
 * Turns field values into the form that SQLite holds and compares. The field type chooses a column
 * declaration, whose affinity and collation govern comparisons, and bindSqlValue passes a VARIANT
 * to a prepared statement with the bind call that fits its type. Dates go through sqlDate first,
 * so that they match their TEXT columns. The result of the bind call goes through sqlSucceeded,
 * which separates a lack of memory from other errors.
 */
#include "core/sql/sql_values.h"

#include <sqlite3.h>

#include <vorn/errors.h>
#include <vorn/ref.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "platform/values/date.h"

namespace vorn {

bool sqlSucceeded(int result) {
  // A collation that runs out of memory interrupts the statement.
  if (result == SQLITE_NOMEM || result == SQLITE_INTERRUPT) throw std::bad_alloc();
  // ROW and DONE are how sqlite3_step reports success, so the same check serves for stepping as
  // well as for binding.
  return result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE;
}

const char* sqlColumnType(vornFieldType type) noexcept {
  switch (type) {
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
    case vornFieldTypeOID:
    case vornFieldTypeBigInteger:
      return "INTEGER";
    case vornFieldTypeSingle:
    case vornFieldTypeDouble:
      return "REAL";
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
      // NOCASE folds only ASCII letters, which is enough for hexadecimal digits: {AB} and {ab}
      // compare as equal.
      return "TEXT COLLATE NOCASE";
    case vornFieldTypeString:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeTimestampOffset:
      // Without a collation SQLite compares bytes, so 'a' and 'A' differ here.
      return "TEXT";
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      break;
  }
  // Also reached for a value outside the enumeration. SQLite converts nothing that goes into a
  // BLOB column.
  return "BLOB";
}

std::string sqlDate(double date, vornFieldType type) {
  // Types other than the two partial ones, vornFieldTypeTimestampOffset included, get both the day
  // and the time.
  return dateText(date, type == vornFieldTypeDateOnly   ? DateParts::Day
                        : type == vornFieldTypeTimeOnly ? DateParts::Time
                                                        : DateParts::All);
}

void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type) {
  const auto bind = [&]() -> int {
    switch (value.vt) {
      case VT_EMPTY:
      case VT_NULL:
        return sqlite3_bind_null(statement, parameter);
      case VT_I1:
        return sqlite3_bind_int(statement, parameter, value.cVal);
      case VT_UI1:
        return sqlite3_bind_int(statement, parameter, value.bVal);
      case VT_I2:
      case VT_BOOL:
        // VT_BOOL is read through the same 16 bits, so a COM true is bound as -1, not 1.
        return sqlite3_bind_int(statement, parameter, value.iVal);
      case VT_UI2:
        return sqlite3_bind_int(statement, parameter, value.uiVal);
      case VT_I4:
      case VT_INT:
        return sqlite3_bind_int(statement, parameter, value.lVal);
      case VT_UI4:
      case VT_UINT:
        // Needs 64 bits: 4294967295 would become -1 as an int.
        return sqlite3_bind_int64(statement, parameter, value.ulVal);
      case VT_I8:
        return sqlite3_bind_int64(statement, parameter, value.llVal);
      case VT_R4:
        return sqlite3_bind_double(statement, parameter, value.fltVal);
      case VT_R8:
        return sqlite3_bind_double(statement, parameter, value.dblVal);
      case VT_DATE: {
        const std::string text = sqlDate(value.date, type);
        // SQLITE_TRANSIENT makes SQLite copy the text, which is destroyed when this case returns.
        return sqlite3_bind_text64(statement, parameter, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
      }
      case VT_BSTR: {
        // SQLite would take the first character of a UTF-16 string for a byte order mark if it looks like one.
        const std::string text = toUtf8(view(value.bstrVal));
        return sqlite3_bind_text64(statement, parameter, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
      }
      case VT_ARRAY | VT_UI1:
        if (!value.parray) return sqlite3_bind_null(statement, parameter);
        // SQLite binds NULL for a null data pointer. The zeroblob keeps an empty array distinct
        // from a missing one.
        if (!value.parray->count) return sqlite3_bind_zeroblob(statement, parameter, 0);
        return sqlite3_bind_blob64(statement, parameter, value.parray->data, value.parray->count, SQLITE_TRANSIENT);
      default:
        // Leaves bindSqlValue directly, so an unsupported type is reported as a mismatch and not
        // as DatabaseError.
        throw Failure(DISP_E_TYPEMISMATCH);
    }
  };
  if (!sqlSucceeded(bind())) throw Failure(error::DatabaseError);
}

}  // namespace vorn
