#include "connection.h"

namespace postgres {
namespace {

HRESULT resultFor(std::string_view sqlState) {
  if (sqlState == "42P01") return error::TableNotFound;
  if (sqlState == "42P07") return error::TableExists;
  if (sqlState == "42703") return error::ColumnNotFound;
  if (sqlState == "42701") return error::FieldExists;
  if (sqlState == "42601") return error::InvalidSql;
  if (sqlState == "42501") return error::NoPermission;
  if (sqlState == "23502") return error::FieldNotNullable;
  if (sqlState == "22001") return error::FieldError;  // a string that is too long
  // Another client has written the same rows (a conflict), is writing them (after lock_timeout), or waits for this one.
  if (sqlState == "40001" || sqlState == "55P03" || sqlState == "40P01") return error::LockRefused;
  return error::DatabaseError;
}

void ignoreNotice(void*, const char*) {}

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
  PQsetNoticeProcessor(connection_.get(), ignoreNotice, nullptr);  // notices go to stderr otherwise
  execute("SET client_encoding TO 'UTF8'");
  execute("SET datestyle TO 'ISO'");       // the form of dates that this library reads
  execute("SET extra_float_digits TO 3");  // otherwise some servers round numbers, which clients then write back
  execute("SET lock_timeout TO '5s'");     // otherwise a write waits for as long as another client holds the row
}

// --- Transactions --------------------------------------------------------------------------------

// Clients compute new values from those that they have read. At the server's usual level, READ COMMITTED, another
// client could change these meanwhile, and its change would be overwritten. At this level, the second write fails
// instead.
void Connection::begin() {
  commitLoad();
  execute("BEGIN ISOLATION LEVEL REPEATABLE READ");
}

void Connection::commit() {
  try {
    if (execute("COMMIT").command() == "ROLLBACK")  // which the server does after a failure
      throw Failure{error::DatabaseError, "The transaction had failed, so the server has rolled it back."};
  } catch (...) {
    ++changes_.rollbacks;
    throw;
  }
}

bool Connection::isInTransaction() const {
  requireConnection();
  return !isIdle() && !load_;
}

Rows Connection::load(const std::string& statement, const Parameters& parameters) {
  if (isInTransaction()) return run(statement, parameters);
  if (!load_) {
    execute("BEGIN");
    load_ = std::make_shared<Load>();
  }
  try {
    return execute(statement, parameters);
  } catch (...) {
    std::exchange(load_, nullptr)->isLost = true;
    rollBack();
    throw;
  }
}

void Connection::commitLoad() {
  const auto load = std::exchange(load_, nullptr);
  if (!load) return;
  load->isLost = true;  // unless the commit succeeds
  commit();
  load->isLost = false;
}

// --- Statements ----------------------------------------------------------------------------------

void Connection::requireConnection(const std::string& reason) const {
  if (isLost_)
    throw Failure{error::DatabaseError, "The connection to the server is lost. Open the workspace again. " + reason};
}

Rows Connection::run(const std::string& statement, const Parameters& parameters) {
  if (!statement.starts_with("SELECT") && !statement.starts_with("WITH")) commitLoad();
  if (isIdle()) return execute(statement, parameters);
  Rows rows;
  group([&] { rows = execute(statement, parameters); });
  return rows;
}

void Connection::runAny(const std::string& statement) {
  commitLoad();  // `run` skips this for SELECT and WITH, but a function may write
  ++changes_.all;
  const bool wasIdle = isIdle();
  run(statement);
  if (!wasIdle || isIdle()) return;
  rollBack();
  throw Failure{error::NotSupported, "Begin transactions with ITransactions or IWorkspaceEdit."};
}

Rows Connection::execute(const std::string& statement, const Parameters& parameters) {
  requireConnection();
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
  if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK || status == PGRES_EMPTY_QUERY) {
    const std::string command = rows.command();
    changes_.all += !command.starts_with("SELECT") && command != "SAVEPOINT" && command != "RELEASE";
    changes_.rollbacks += command == "ROLLBACK";
    return rows;
  }
  std::string reason = PQerrorMessage(connection_.get());
  // After an ERROR the connection goes on, but not after a FATAL one or a failure that does not come from the server.
  // PQstatus may notice that only with the next statement.
  const char* severity = PQresultErrorField(result, PG_DIAG_SEVERITY_NONLOCALIZED);
  isLost_ = !severity || std::string_view(severity) != "ERROR";
  requireConnection(reason);
  const HRESULT failure = resultFor(PQresultErrorField(result, PG_DIAG_SQLSTATE));
  if (failure == error::LockRefused) reason += "Another client uses the same rows. Repeat the whole transaction.";
  throw Failure{failure, reason};
}

std::string quoteName(std::string_view name) {
  std::string text = "\"";
  for (const char c : name) text.append(c == '"' ? 2 : 1, c);
  return text + '"';
}

std::string arrayText(std::span<const int64_t> numbers) {
  std::string text = "{";
  for (const int64_t number : numbers) text += (text.size() > 1 ? "," : "") + std::to_string(number);
  return text + "}";
}

}  // namespace postgres
