// Records which rows a connection inserts, updates or deletes, whichever statement does it.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "core/tables/id_set.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

class WrittenRows {
 public:
  // Records the connection's writes in `rows` from now on. Null stops recording, after which writes have no
  // overhead. `rows` must stay alive until the next call.
  static void record(Connection& connection, WrittenRows* rows) noexcept;

  // False if memory ran out while recording.
  bool isComplete() const noexcept { return succeeded(status_); }
  // Returns the rowids in ascending order. They include those of writes that were rolled back.
  std::vector<int64_t> rowidsOf(std::u16string_view table) const;

 private:
  static void onWrite(void* rows, sqlite3*, int action, const char* database, const char* table, sqlite3_int64 oldRowid,
                      sqlite3_int64 newRowid) noexcept;

  std::map<std::string, IdSet, std::less<>> byTable_;
  HRESULT status_ = S_OK;
};

}  // namespace vorn::storage
