// The rowids that were issued before a rollback. Clients may still hold rows and tables that were rolled back, so their
// ids must not be given to new ones. These may be issued again all the same:
//  - those of a table that was dropped or renamed in the transaction that is rolled back;
//  - all, if SQLite has rolled back by itself, as on a full disk, or if there is no memory or disk space to withhold
//    them after the rollback;
//  - those of another program's table that has no row in sqlite_sequence after the rollback.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace vorn::storage {

class Connection;

class IssuedRowids {
 public:
  explicit IssuedRowids(Connection& connection) noexcept : connection_(connection) {}

  // Notes the rowids that were issued so far. Call it before the rollback.
  void note();
  // Withholds the noted rowids from new rows. Call it after the rollback to a savepoint, and then commit. Returns false
  // if the rollback has taken none of them back, so that nothing was written.
  bool withhold();

 private:
  Connection& connection_;
  std::map<std::string, int64_t> highest_;  // by table
};

}  // namespace vorn::storage
