#include "connection.h"

namespace postgres {
namespace {

HRESULT resultFor(std::string_view sqlState) {
  if (sqlState == "42P01") return error::TableNotFound;
  if (sqlState == "42703") return error::ColumnNotFound;
  if (sqlState == "42601") return error::InvalidSql;
  if (sqlState == "42501") return error::NoPermission;
  if (sqlState == "23502") return error::FieldNotNullable;
  if (sqlState == "22001") return error::FieldError;   // a string that is too long
  if (sqlState == "55P03") return error::LockRefused;  // after lock_timeout
  return error::DatabaseError;
}

}  // namespace

void describe(const Failure& failure) noexcept {
  Ref<ICreateErrorInfo> description;
  if (failure.description.empty() || failed(CreateErrorInfo(description.out()))) return;
  static_cast<void>(attempt([&] { check(description->SetDescription(utf16(failure.description).c_str())); }));
  static_cast<void>(SetErrorInfo(0, query<IErrorInfo>(description).get()));
}

Connection::Connection(const std::string& settings) : connection_(PQconnectdb(settings.c_str()), PQfinish) {
  if (PQstatus(connection_.get()) != CONNECTION_OK)
    throw Failure{error::DatabaseError, PQerrorMessage(connection_.get())};
  control("SET client_encoding TO 'UTF8'");
  control("SET datestyle TO 'ISO'");    // the form of dates that this library reads
  control("SET lock_timeout TO '5s'");  // otherwise a write waits for as long as another client holds the row
}

void Connection::control(const std::string& command) {
  const Rows done = execute(command, {});
  if (command == "COMMIT" && done.command() == "ROLLBACK")  // which the server does after a failure
    throw Failure{error::DatabaseError, "The transaction had failed, so the server has rolled it back."};
}

Rows Connection::run(const std::string& statement, const Parameters& parameters) {
  if (!isInTransaction()) return execute(statement, parameters);
  Rows rows(nullptr);
  changeAll([&] { rows = execute(statement, parameters); });
  return rows;
}

Rows Connection::execute(const std::string& statement, const Parameters& parameters) {
  std::vector<const char*> values;
  std::vector<int> lengths, formats;
  for (const Parameter& each : parameters) {
    if (each.value && !each.isBinary && each.value->find('\0') != std::string::npos)
      throw Failure{error::DatabaseError, "PostgreSQL stores no text with the character 0."};
    values.push_back(each.value ? each.value->data() : nullptr);
    lengths.push_back(each.value ? static_cast<int>(each.value->size()) : 0);
    formats.push_back(each.isBinary);
  }
  PGresult* result = PQexecParams(connection_.get(), statement.c_str(), static_cast<int>(values.size()), nullptr,
                                  values.data(), lengths.data(), formats.data(), 0);
  const Rows rows(result);
  const ExecStatusType status = PQresultStatus(result);
  if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK) {
    const std::string command = rows.command();
    const bool isRollback = command == "ROLLBACK", isRemoval = command.starts_with("DELETE");
    changes_.writes += isRemoval || command.starts_with("INSERT") || command.starts_with("UPDATE");
    changes_.removals += isRemoval || isRollback;
    changes_.rollbacks += isRollback;
    return rows;
  }
  const char* sqlState = PQresultErrorField(result, PG_DIAG_SQLSTATE);
  throw Failure{resultFor(sqlState ? sqlState : ""), PQerrorMessage(connection_.get())};
}

std::string quoteName(std::string_view name) {
  std::string text = "\"";
  for (const char c : name) text.append(c == '"' ? 2 : 1, c);
  return text + '"';
}

}  // namespace postgres
