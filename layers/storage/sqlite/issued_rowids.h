// The rowids that were issued before a rollback. Clients may still hold rows and tables that were rolled back, so their
// ids must not be given to new ones. These may be issued again all the same:
//  - those of a table that was dropped or renamed in the transaction that is rolled back;
//  - all, if SQLite has rolled back by itself, as on a full disk;
//  - those that another client takes before this connection writes again, if a commit has failed, or if that client
//    has locked the file or the disk is full right after the rollback;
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

  // Notes the rowids that were issued so far. Call it before a rollback.
  void note();
  // Withholds the noted rowids from new rows. Call it after the rollback, before another client can get them, and
  // before each write, because it tries again after a failure.
  void withhold();

 private:
  Connection& connection_;
  std::map<std::string, int64_t> highest_;  // by table; empty once they are withheld
};

}  // namespace vorn::storage
