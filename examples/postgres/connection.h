// A connection to the server. Values reach it only as parameters, and names only in quotes.
#pragma once

#include <libpq-fe.h>

#include <memory>
#include <optional>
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
  explicit Rows(PGresult* result) : result_(result, PQclear) {}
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
  // Runs an action of several statements. If it throws, none of them takes effect.
  template <class Action>
  void changeAll(Action&& action) {
    const bool isNested = isInTransaction();
    control(isNested ? "SAVEPOINT change" : "BEGIN");
    try {
      action();
      control(isNested ? "RELEASE change" : "COMMIT");
    } catch (...) {
      control(isNested ? "ROLLBACK TO change" : "ROLLBACK");
      if (isNested) control("RELEASE change");
      throw;
    }
  }
  // Runs a command that begins or ends a transaction or a savepoint, or that sets an option.
  void control(const std::string& command);
  // Each grows with the commands of this connection that may have done so.
  struct Changes {
    uint64_t writes = 0, removals = 0, rollbacks = 0;
  };
  const Changes& changes() const { return changes_; }
  bool isInTransaction() const { return PQtransactionStatus(connection_.get()) != PQTRANS_IDLE; }

 private:
  Rows execute(const std::string& statement, const Parameters& parameters);

  std::unique_ptr<PGconn, decltype(&PQfinish)> connection_;
  Changes changes_;
};

// Returns the name of a table or column in quotes.
std::string quoteName(std::string_view name);

}  // namespace postgres
