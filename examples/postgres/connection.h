// A connection to the server. Values reach it only as parameters, and names only in quotes.
//
// Outside a transaction, each statement commits by itself. There are three kinds of transactions:
//   a client's   from begin to commit or rollBack
//   changeAll    a few statements that take effect together. Inside another transaction, it is a savepoint. Its own
//                transaction has the server's usual isolation level, because it does not depend on what was read
//                before.
//   the load     the rows of buffered insert cursors that are not committed yet. The connection commits them before it
//                writes anything else.
//
// Once the connection is lost, every method throws error::DatabaseError. It is not opened again by itself, because an
// open transaction, and whatever a client knows from it, is lost with it.
#pragma once

#include <libpq-fe.h>

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "component.h"

namespace postgres {

// A value as text, or the bytes of a bytea column. Without a value it is null.
struct Parameter {
  std::optional<std::string> value;
  bool isBinary = false;
};
using Parameters = std::vector<Parameter>;

// Adds a parameter, and returns its place in the statement, such as "$2".
inline std::string place(Parameters& parameters, Parameter value) {
  parameters.push_back(std::move(value));
  return "$" + std::to_string(parameters.size());
}

class Rows {
 public:
  explicit Rows(PGresult* result = nullptr) : result_(result, PQclear) {}
  int count() const { return PQntuples(result_.get()); }
  std::string command() const { return PQcmdStatus(result_.get()); }
  std::optional<std::string> at(int row, int column) const {
    if (PQgetisnull(result_.get(), row, column)) return std::nullopt;
    return std::string(PQgetvalue(result_.get(), row, column), PQgetlength(result_.get(), row, column));
  }

 private:
  std::shared_ptr<PGresult> result_;
};

class Connection {
 public:
  // `settings` are those of libpq, such as "host=db.example.org dbname=town". Leave out the password: it would be
  // stored in the names of datasets. libpq reads it from the user's .pgpass file.
  explicit Connection(const std::string& settings);

  // Runs one statement. If it fails inside a transaction, the transaction can go on.
  Rows run(const std::string& statement, const Parameters& parameters = {});
  // Runs a client's statement, which may do anything but begin a transaction.
  void runAny(const std::string& statement);
  // Runs an action of several statements. If it throws, none of them takes effect.
  template <class Action>
  void changeAll(Action&& action) {
    commitLoad();
    group(action);
  }

  // A client's transaction.
  void begin();
  void commit();  // rolls back if it fails
  void rollBack() { execute("ROLLBACK"); }
  bool isInTransaction() const;
  // Runs one statement as it is, such as a command for savepoints. If it fails inside a transaction, the server refuses
  // everything until a rollback.
  Rows execute(const std::string& statement, const Parameters& parameters = {});

  // Inserts a row for a buffered cursor. If it fails outside a client's transaction, the load is rolled back.
  Rows load(const std::string& statement, const Parameters& parameters);
  void commitLoad();
  struct Load {
    bool isLost = false;
  };
  const std::shared_ptr<Load>& openLoad() const { return load_; }  // null if every row is committed

  // Counts the statements of this connection after which a table may differ from what was read before: writes, and the
  // beginnings and ends of transactions.
  struct Changes {
    uint64_t all = 0, rollbacks = 0;
  };
  const Changes& changes() const { return changes_; }

 private:
  void requireConnection(const std::string& reason = {}) const;
  bool isIdle() const { return PQtransactionStatus(connection_.get()) == PQTRANS_IDLE; }
  template <class Action>
  void group(Action&& action) {
    const bool isNested = !isIdle();
    execute(isNested ? "SAVEPOINT change" : "BEGIN");
    try {
      action();
      if (isNested) execute("RELEASE change");
    } catch (...) {
      execute(isNested ? "ROLLBACK TO change" : "ROLLBACK");
      if (isNested) execute("RELEASE change");
      throw;
    }
    if (!isNested) commit();
  }

  std::unique_ptr<PGconn, decltype(&PQfinish)> connection_;
  Changes changes_;
  bool isLost_ = false;
  std::shared_ptr<Load> load_;
};

// Returns the name of a table or column in quotes.
std::string quoteName(std::string_view name);
// A value of the type bigint[].
std::string arrayText(std::span<const int64_t> numbers);

}  // namespace postgres
