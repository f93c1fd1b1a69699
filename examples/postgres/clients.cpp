// Lets several processes edit one table at the same time, and restarts the server between two edits. No edit may be
// lost.
//
//   clients SETTINGS RESTART   SETTINGS are those of libpq, and RESTART is a command that restarts the server.
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include <vorn/errors.h>

#include "../town.h"
#include "open.h"

using namespace vorn;
using host::as, host::check, host::expect, host::make;

// Runs an action in a process of its own. It must open its own workspace.
static pid_t start(const std::function<void()>& action) {
  // The child inherits a copy of the stdio buffers. Text still waiting in them would be printed a
  // second time if the child ends through std::exit, as it does after an uncaught host::Error.
  std::fflush(nullptr);
  const pid_t process = fork();
  expect(process >= 0, "No process could be started.");
  if (process > 0) return process;
  // An exception of the action is not caught here. It reaches the terminate handler of host.h,
  // which ends the child with a code other than 0, and waitFor then reports it.
  action();
  // A workspace that is local to the action is closed by now. Unlike exit, _exit runs no exit
  // handlers or static destructors.
  _exit(0);  // what was inherited belongs to the first process
}
static void waitFor(pid_t process) {
  int status = -1;
  // A status of 0 means a normal exit with code 0. A signal or another exit code gives a different
  // value.
  expect(waitpid(process, &status, 0) == process && status == 0, "A process has failed.");
}

static int32_t numberOf(const Ref<ITable>& table, int64_t oid) {
  Ref<IRow> row;
  check(table->GetRow(oid, row.out()));
  return host::valueOf(row, u"number").lVal;
}
// Returns the failures of reading and storing instead of throwing them, so that edit can recognize
// LockRefused and try again.
static HRESULT setNumber(const Ref<ITable>& table, int64_t oid, int32_t number) {
  Ref<IRow> row;
  if (const HRESULT read = table->GetRow(oid, row.out()); failed(read)) return read;
  const Variant value(number);
  check(row->put_Value(host::indexOf(table, u"number"), &value));
  return row->Store();
}

// The point is the one that jobsWithNumber1 searches at, so a search by area finds these jobs too.
static int64_t addJob(const Ref<ITable>& table, int32_t number) {
  int64_t oid = 0;
  check(town::addRow(table, {town::pointAt(5, 5), number})->get_OID(&oid));
  return oid;
}
// The buffer has a value for the number alone. It serves as a new row for InsertRow and as the
// changes for UpdateSearchedRows.
static Ref<IRowBuffer> newValues(const Ref<ITable>& table, int32_t number) {
  Ref<IRowBuffer> values;
  const Variant value(number);
  check(table->CreateRowBuffer(values.out()));
  check(values->put_Value(host::indexOf(table, u"number"), &value));
  return values;
}
static int64_t countOf(const Ref<ITable>& table) {
  int64_t count = 0;
  check(table->RowCount(nullptr, &count));
  return count;
}
// Both variants should select the same jobs, since addJob puts them at this point. They differ in
// whether the search also has a spatial relationship to test.
static Ref<IQueryFilter> jobsWithNumber1(bool inArea) {
  const auto filter = make<ISpatialFilter>(CLSID_SpatialFilter);
  check(filter->put_WhereClause(BString(u"number = 1")));
  check(filter->putref_Geometry(town::pointAt(5, 5).get()));
  if (inArea) check(filter->put_SpatialRel(vornSpatialRelIntersects));
  return filter;
}

// --- Counters ------------------------------------------------------------------------------------

// Runs an edit in a transaction or an edit session. If another client has changed the same rows meanwhile, the edit
// fails with error::LockRefused. It then starts again, and reads the new values.
static void edit(const Ref<IWorkspace>& workspace, bool inSession, const std::function<HRESULT()>& action) {
  const auto transactions = as<ITransactions>(workspace);
  const auto session = as<IWorkspaceEdit>(workspace);
  // This start value lets the loop run a first time.
  HRESULT result = error::LockRefused;
  while (result == error::LockRefused) {
    check(inSession ? session->StartEditing() : transactions->StartTransaction());
    result = action();
    const bool isDone = succeeded(result);
    // A failed action is rolled back, and the result of the rollback is dropped, so the reason for
    // the failure stays in result. After a successful action, the result of the commit counts
    // instead: if the commit is refused with LockRefused, the edit is repeated as well. Other
    // failures leave the loop and are thrown below.
    const HRESULT ended = inSession ? session->StopEditing(flag(isDone))
                          : isDone  ? transactions->CommitTransaction()
                                    : transactions->AbortTransaction();
    if (isDone) result = ended;
  }
  check(result);
}

static void testCounter(const std::string& settings, const Ref<ITable>& table) {
  constexpr int kProcesses = 8, kTimes = 25;
  // The 8 processes add 1 to this number 25 times each, which makes 200. Those with an even index
  // use transactions, the others edit sessions, so both kinds compete for the same row.
  const int64_t counter = addJob(table, 0);
  std::vector<pid_t> processes;
  for (int i = 0; i < kProcesses; ++i)
    processes.push_back(start([&] {
      // The fork has given the child its own copy of i, so the loop of the parent no longer
      // affects it.
      const auto workspace = openPostgres(settings);
      const auto own = town::openTable(workspace, u"jobs");
      for (int time = 0; time < kTimes; ++time)
        edit(workspace, i % 2, [&] { return setNumber(own, counter, numberOf(own, counter) + 1); });
    }));
  for (const pid_t process : processes) waitFor(process);
  // If two clients both read 7 and both stored 8, one increment would be lost, and the sum would
  // be 199.
  expect(numberOf(table, counter) == kProcesses * kTimes, "Some increments are lost.");
}

// Waits until a process waits for a lock.
static void waitUntilLocked(const Ref<IWorkspace>& observer, pid_t process) {
  // Counts the waiting sessions again and again. With WNOHANG, waitpid returns 0 while the process
  // still runs; if it has ended without waiting, the test fails instead of looping forever. The
  // observer must not be in a transaction, in which PostgreSQL would keep showing the first state
  // of pg_stat_activity.
  for (int64_t waiting = 0; waiting == 0; waiting = countOf(town::openTable(observer, u"waiting_clients")))
    expect(waitpid(process, nullptr, WNOHANG) == 0, "A client did not wait for another one.");
}

// --- Searched rows -------------------------------------------------------------------------------

// While others change two of three jobs with the number 1, a client deletes, or updates, all jobs with this number.
static void testSearchedRows(const std::string& settings, const Ref<ITable>& table, bool deletes, bool inArea) {
  // A connection of its own, because the one of the table is inside a transaction while the test
  // watches for the lock.
  const auto observer = openPostgres(settings);
  Ref<IWorkspace> workspace;
  // The transaction must be started on the workspace of this table, or it would not cover the
  // edits made through the table.
  check(as<IDataset>(table)->get_Workspace(workspace.out()));
  check(table->DeleteSearchedRows(nullptr));
  // Named after what happens to them: the first gets the number 2, the second is deleted, and the
  // third stays as it is until the other client reaches it.
  const int64_t reopened = addJob(table, 1), removed = addJob(table, 1), untouched = addJob(table, 1);

  const auto transactions = as<ITransactions>(workspace);
  Ref<IRow> row;
  check(transactions->StartTransaction());
  check(setNumber(table, reopened, 2));
  check(table->GetRow(removed, row.out()));
  check(row->Delete());
  // The changes above are not committed yet, so the search of this client still finds three jobs
  // with the number 1. It then has to wait for the two that are locked.
  const pid_t other = start([&] {
    const auto own = town::openTable(openPostgres(settings), u"jobs");
    const auto filter = jobsWithNumber1(inArea);
    check(deletes ? own->DeleteSearchedRows(filter.get())
                  : own->UpdateSearchedRows(filter.get(), newValues(own, 3).get()));
  });
  // The commit must come after the other client has begun to wait. If it came earlier, the search
  // would simply see the new values, and the conflict would not be tested.
  waitUntilLocked(observer, other);
  check(transactions->CommitTransaction());
  waitFor(other);
  expect(numberOf(table, reopened) == 2, "A job was changed after another client had reopened it.");
  // A deletion leaves the reopened job, which makes 1. An update leaves the reopened and the
  // untouched job, which makes 2. The removed job is gone in both cases.
  expect(countOf(table) == (deletes ? 1 : 2), "The wrong jobs were deleted.");
  expect(deletes || numberOf(table, untouched) == 3, "A job was not updated.");
}

// --- New tables ----------------------------------------------------------------------------------

// Two clients create a table of the same name.
static void testCreation(const std::string& settings, const Ref<IWorkspace>& workspace) {
  // Returns the result unchecked, because the second client expects a failure. The new table
  // itself is not needed, so its reference goes to a temporary Ref.
  const auto create = [](const Ref<IWorkspace>& own) {
    const auto fields = make<IFieldsEdit>(CLSID_Fields);
    check(fields->AddField(town::newField(u"objectid", vornFieldTypeOID).get()));
    return as<IWorkspaceOpen>(own)->CreateTable(BString(u"Routes"), fields.get(), nullptr, nullptr, nullptr,
                                                Ref<ITable>().out());
  };
  const auto transactions = as<ITransactions>(workspace);
  // While this transaction is open, the second client cannot know whether the name will be taken,
  // so it has to wait. The commit decides that, and the client then gets TableExists.
  check(transactions->StartTransaction());
  check(create(workspace));
  const pid_t other =
      start([&] { expect(create(openPostgres(settings)) == error::TableExists, "A table was created twice."); });
  waitUntilLocked(openPostgres(settings), other);
  check(transactions->CommitTransaction());
  waitFor(other);
}

// --- Long results --------------------------------------------------------------------------------

// While a cursor is open, another client deletes so many rows that no row of the next page is left. The cursor has read
// its first page already.
static void testLongResult(const std::string& settings, const Ref<ITable>& table) {
  Ref<IWorkspace> workspace;
  Ref<ICursor> cursor;
  check(as<IDataset>(table)->get_Workspace(workspace.out()));
  check(table->DeleteSearchedRows(nullptr));
  check(workspace->ExecuteSQL(BString(u"INSERT INTO jobs (number) SELECT generate_series(1, 1000)")));
  check(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
  // Deletes 749 rows, which leaves 1 to 250 and 1000. A cursor that took an empty page for the end
  // would stop after 250 and leave out the last row.
  check(openPostgres(settings)->ExecuteSQL(BString(u"DELETE FROM jobs WHERE number BETWEEN 251 AND 999")));
  std::string numbers, expected;
  for (int number = 1; number <= 250; ++number) expected += std::to_string(number) + " ";
  for (Ref<IRow> row; host::fetched(cursor->NextRow(row.out()));)
    numbers += host::textOf(host::valueOf(row, u"number")) + " ";
  expect(numbers == expected + "1000 ", "A search has returned other rows than those that are left.");
}

// A page cannot be read, because another client has renamed a column for a moment.
static void testUnreadablePage(const std::string& settings, const Ref<ITable>& table) {
  const auto other = openPostgres(settings);
  Ref<ICursor> cursor;
  Ref<IRow> row;
  check(table->DeleteSearchedRows(nullptr));
  check(other->ExecuteSQL(BString(u"INSERT INTO jobs (number) SELECT generate_series(1, 251)")));
  check(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
  // Uses up the first page, so that the next call has to ask the server for row 251.
  for (int number = 1; number <= 250; ++number) check(cursor->NextRow(row.out()));
  check(other->ExecuteSQL(BString(u"ALTER TABLE jobs RENAME COLUMN number TO count")));
  expect(failed(cursor->NextRow(row.out())), "A page without one of its columns was read.");
  check(other->ExecuteSQL(BString(u"ALTER TABLE jobs RENAME COLUMN count TO number")));
  // The same cursor must continue with row 251. fetched is false at the end of the rows, so a
  // cursor that had skipped the page would fail here too.
  expect(host::fetched(cursor->NextRow(row.out())), "A row was left out after a failure.");
}

// --- Buffered rows -------------------------------------------------------------------------------

static void testBufferedRows(const std::string& settings, const Ref<ITable>& table) {
  // A second connection sees committed rows only, while the table itself also sees those its own
  // connection has not committed yet.
  const auto other = town::openTable(openPostgres(settings), u"jobs");
  Ref<ICursor> cursor;
  check(table->DeleteSearchedRows(nullptr));
  check(table->Insert(VARIANT_TRUE, cursor.out()));
  const auto insert = [&](int32_t number) { return cursor->InsertRow(newValues(table, number).get(), nullptr); };
  check(insert(1));
  check(insert(2));
  expect(countOf(table) == 2 && countOf(other) == 0, "A buffered row was committed by itself.");
  check(cursor->Flush());
  expect(countOf(other) == 2, "Flush has not committed the rows.");
  check(insert(3));
  // This row goes through the same table but not through the cursor. It commits row 3 along with
  // itself, so the other client now counts 1, 2, 3 and 4.
  addJob(table, 4);
  expect(countOf(other) == 4, "Another write has not committed the buffered rows.");
  Ref<ICursor> failing;
  check(table->Insert(VARIANT_TRUE, failing.out()));
  // The CHECK constraint that main adds refuses the number. The failure must not spread to the
  // first cursor, whose Flush still succeeds.
  expect(failed(failing->InsertRow(newValues(table, -1).get(), nullptr)), "A negative number was accepted.");
  check(cursor->Flush());  // its rows are committed already

  // Row 5 is accepted but not committed, so the failure of the next row takes it along.
  check(insert(5));
  expect(insert(-1) == error::DatabaseError, "A negative number was accepted.");
  expect(failed(insert(6)), "A row was accepted although earlier ones are lost.");
  // The cursor refuses further rows until Flush has reported the loss. After that it accepts row
  // 7.
  expect(failed(cursor->Flush()), "The loss of rows was not reported.");
  check(insert(7));
  cursor = nullptr;  // flushes
  // The rows 1, 2, 3, 4 and 7 are stored. 5 was lost with the negative number, and 6 was refused.
  expect(countOf(other) == 5, "After a failure, other rows are stored than expected.");
}

// --- A restart of the server ---------------------------------------------------------------------

static void testRestart(const std::string& settings, const std::string& restart) {
  auto workspace = openPostgres(settings);
  auto table = town::openTable(workspace, u"jobs");
  const int64_t oid = addJob(table, 1);
  Ref<IRow> row;
  // The row is read before the restart, so that Store can be tried with a connection that no
  // longer exists.
  check(table->GetRow(oid, row.out()));

  // The command should return once the server accepts connections again, since nothing here waits
  // for it before the workspace is reopened.
  expect(std::system(restart.c_str()) == 0, "The server could not be restarted.");
  const auto transactions = as<ITransactions>(workspace);
  const Variant number(2);
  VARIANT_BOOL isOpen = VARIANT_FALSE;
  // Changes the row in memory, which has to work without the server. Storing it is the first of
  // the calls that must fail.
  check(row->put_Value(host::indexOf(table, u"number"), &number));
  const std::function<HRESULT()> calls[] = {
      [&] { return row->Store(); },
      [&] { return transactions->StartTransaction(); },
      [&] { return transactions->get_InTransaction(&isOpen); },
      [&] { return transactions->AbortTransaction(); },
      [&] { return as<IWorkspaceEdit>(workspace)->StartEditing(); },
      [&] { return table->GetRow(oid, Ref<IRow>().out()); },
  };
  for (const auto& call : calls) {
    expect(call() == error::DatabaseError, "A call did not fail after the connection was lost.");
    // The description is read right after the call, because it belongs to the thread and a later
    // call may replace it.
    expect(host::lastError().find("Open the workspace again") != std::string::npos, "The reason is missing.");
  }

  // The lost connection is not repaired. A new workspace is opened instead, and the table is taken
  // from it, because the old one belongs to the old workspace.
  workspace = openPostgres(settings);
  table = town::openTable(workspace, u"jobs");
  // Still 1, because the Store above failed and its 2 did not reach the server.
  expect(numberOf(table, oid) == 1, "The restart has changed a row.");
  check(setNumber(table, oid, 2));
  expect(numberOf(table, oid) == 2, "The row was not stored after the restart.");
}

int main(int count, char** arguments) {
  expect(count == 3, "Usage: clients SETTINGS RESTART");
  check(postgres::registerWorkspaceFactory());
  const std::string settings = arguments[1];
  {
    // The block closes this workspace before testRestart interrupts the server.
    const auto workspace = openPostgres(settings);
    const auto table = town::newTable(
        workspace, u"jobs", {town::newShapeField(vornGeometryPoint), town::newField(u"number", vornFieldTypeInteger)});
    // The constraint gives testBufferedRows a row that the server refuses. The view has a row for
    // each session that waits for a lock, and names its pid objectid so that it can be opened like
    // a table. CREATE VIEW fails if the database already has a view of this name.
    for (const char16_t* statement : {u"ALTER TABLE jobs ADD CHECK (number >= 0)",
                                      u"CREATE VIEW waiting_clients AS SELECT pid AS objectid FROM pg_stat_activity "
                                      u"WHERE wait_event_type = 'Lock'"})
      check(workspace->ExecuteSQL(BString(statement)));
    testCounter(settings, table);
    // Four runs: updating and deleting, each without and with the search by area.
    for (const bool deletes : {false, true})
      for (const bool inArea : {false, true}) testSearchedRows(settings, table, deletes, inArea);
    testCreation(settings, workspace);
    testLongResult(settings, table);
    testUnreadablePage(settings, table);
    testBufferedRows(settings, table);
  }
  testRestart(settings, arguments[2]);
  std::puts("No edit of several clients was lost.");
}
