// Several processes that share one workspace.
#include <sqlite3.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <functional>
#include <thread>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;
using namespace std::chrono_literals;

// Inserts one row for each N in the half-open range from `from` to `to`, all through one buffered
// cursor. fill(notes, 0, 10) adds ten rows with N from 0 to 9. The cursor is released on return,
// so callers count the rows after it has gone.
void fill(const Ref<ITable>& notes, int32_t from, int32_t to) {
  const auto rows = openInsert(notes);
  for (int32_t i = from; i < to; ++i) EXPECT_EQ(rows->InsertRow(newBuffer(notes, {{}, i}).get(), nullptr), S_OK);
}

// A process loses SQLite's locks on a file when it closes any other descriptor for that file.
TEST(ProcessesTest, IsWorkspaceKeepsTheFileLocks) {
  const Folder folder;
  // The lambda opens the workspace anew at each request, so each call of ask(0) adds another ten
  // rows through a fresh connection and returns the total it sees.
  const OtherProcess other([&](int) {
    const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
    fill(notes, 0, 10);
    return count(notes);
  });
  {
    const auto workspace = newWorkspace(folder.file());
    const auto notes = newTable(workspace, u"Notes",
                                newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger)}));
    VARIANT_BOOL is = VARIANT_FALSE;
    // This process has the workspace open here. If the check opened and closed the file by itself,
    // the locks of that connection would be lost, and the writes of both processes below could
    // collide.
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->IsWorkspace(wide(folder.file()), &is), S_OK);
    EXPECT_TRUE(is);
    EXPECT_EQ(other.ask(0), 10);
    fill(notes, 10, 20);
    // The total is 10 rows from the first request, 10 from the fill above and 10 more from this
    // request.
    EXPECT_EQ(other.ask(0), 30);
    EXPECT_EQ(count(notes), 30);
  }
  // Both objects of the block have been released by now, so this reads what has reached the file
  // and not the state of an open connection.
  EXPECT_EQ(count(openTable(openWorkspace(folder.file()), u"Notes")), 30);
}

// The constructor keeps neither the workspace nor the table, so a test starts with its own
// connections. Tests rely on the ObjectIDs running from 1 to 10 and on the sums adding up to 1000.
class SharedTest : public testing::Test {
 protected:
  // Ten accounts with 100 each.
  SharedTest() {
    const auto accounts =
        newTable(newWorkspace(folder.file()), u"Accounts",
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Sum", vornFieldTypeInteger)}));
    const auto rows = openInsert(accounts);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(rows->InsertRow(newBuffer(accounts, {{}, 100}).get(), nullptr), S_OK);
  }
  const Folder folder;
};

TEST_F(SharedTest, AReaderNeverSeesAPartialTransaction) {
  // Scans the table 300 times and returns how many scans gave a wrong total. A transfer takes 10
  // from one account and gives it to another, so the total is 1000 before and after it, but 990
  // between the two updates.
  const OtherProcess reader([&](int) {
    const auto seen = openTable(openWorkspace(folder.file()), u"Accounts");
    int64_t wrong = 0;
    for (int i = 0; i < 300; ++i) {
      int64_t sum = 0;
      const auto rows = search(seen);
      while (const auto row = next(rows)) sum += valueOf(row, 1).lVal;
      wrong += sum != 1000;
    }
    return wrong;
  });
  const auto workspace = openWorkspace(folder.file());
  const auto run = [&](const std::u16string& sql) { return workspace->ExecuteSQL(BString(sql)); };
  const auto transactions = query<ITransactions>(workspace);
  // start() lets this process go on while the reader scans, so scans and transactions overlap.
  // finish() below collects the reader's result.
  reader.start(0);
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(transactions->StartTransaction(), S_OK) << lastError();
    // `i % 9` picks the IDs 1 to 9 in turn, so the account that pays is never account 10, which
    // receives.
    EXPECT_EQ(run(u"UPDATE Accounts SET Sum = Sum - 10 WHERE ID = " + std::u16string(1, u'1' + i % 9)), S_OK);
    EXPECT_EQ(run(u"UPDATE Accounts SET Sum = Sum + 10 WHERE ID = 10"), S_OK);
    // Odd rounds commit and even rounds abort, so the reader runs against both ways of ending a
    // transaction.
    EXPECT_EQ(i % 2 ? transactions->CommitTransaction() : transactions->AbortTransaction(), S_OK);
  }
  EXPECT_EQ(reader.finish(), 0);
}

TEST_F(SharedTest, ASearchSeesTheTableAsItWasAtItsFirstRow) {
  const OtherProcess writer(
      [&](int) { return openWorkspace(folder.file())->ExecuteSQL(BString(u"UPDATE Accounts SET Sum = Sum + 1")); });
  const auto accounts = openTable(openWorkspace(folder.file()), u"Accounts");
  // `rows` is read to its end, while `stale` is read for one row and stays open. It still holds
  // its old snapshot when the insert below needs to write.
  const auto rows = search(accounts), stale = search(accounts);
  next(stale);
  // The writer adds 1 to every account after each of the ten rows. The sums in the file grow from
  // 100 to 110 meanwhile, but the cursor must go on returning 100.
  while (const auto row = next(rows)) {
    EXPECT_EQ(valueOf(row, 1).lVal, 100);
    EXPECT_EQ(writer.ask(0), S_OK);
  }
  // SQLite refuses to turn a read transaction into a write transaction once its snapshot is
  // outdated. `stale` is such a reader, so the insert must not depend on its snapshot. The new row
  // gets the ID after the ten accounts.
  EXPECT_EQ(insert(accounts, {{}, 0}), 11) << "a connection with an outdated read snapshot can still write";
  EXPECT_EQ(count(accounts, where(u"Sum = 110")), 10);
}

TEST_F(SharedTest, ReadsNoticeAnotherProcessChangingTheSchema) {
  constexpr int kDrop = -1;
  // A step is either kDrop or the current number of fields, which makes the name of the added
  // field unique. The four reads add two fields each, so the steps run from 2 to 9, giving More2
  // to More9, and one digit is enough.
  const OtherProcess other([&](int step) {
    const auto own = openWorkspace(folder.file());
    if (step == kDrop) return own->ExecuteSQL(BString(u"DROP TABLE Accounts"));
    const std::u16string name = u"More" + std::u16string(1, u'0' + step);
    return openTable(own, u"Accounts")->AddField(newField(name.c_str(), vornFieldTypeInteger).get());
  });
  const auto accounts = openTable(openWorkspace(folder.file()), u"Accounts");
  const auto fieldCount = [](IRowBuffer& row) {
    return ask(*ask(row, &IRowBuffer::get_Fields), &IFields::get_FieldCount);
  };
  // Each entry reaches the field list in another way: through a row fetched by ID, a row of a
  // search, a new buffer and the table itself. One that kept an old list would report too few
  // fields.
  const std::function<int32_t()> reads[] = {[&] { return fieldCount(*getRow(accounts, 1)); },
                                            [&] { return fieldCount(*next(search(accounts))); },
                                            [&] { return fieldCount(*newBuffer(accounts, {})); },
                                            [&] { return ask(*fieldsOf(accounts), &IFields::get_FieldCount); }};
  int32_t fields = 2;
  for (const auto& read : reads) {
    // Reading before the change as well makes sure that this way of reading has already seen the
    // old schema when the other process alters it.
    EXPECT_EQ(read(), fields);
    ASSERT_EQ(other.ask(fields), S_OK);
    EXPECT_EQ(read(), ++fields);

    // The second change comes while a cursor stands on its first row. The read must show the new
    // field, and the cursor must still be able to deliver its next row.
    const auto running = search(accounts);
    next(running);
    ASSERT_EQ(other.ask(fields), S_OK);
    EXPECT_EQ(read(), ++fields) << "although a search is running";
    EXPECT_TRUE(next(running));
  }
  // This search has not fetched a row when the table is dropped, so its first NextRow meets the
  // missing table. It reports an invalidated cursor, whereas the table's own GetRow reports that
  // the table was not found.
  const auto unstarted = search(accounts);
  ASSERT_EQ(other.ask(kDrop), S_OK);
  EXPECT_EQ(unstarted->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
  EXPECT_EQ(accounts->GetRow(1, Ref<IRow>().out()), error::TableNotFound);
}

TEST_F(SharedTest, ACursorNeverDeletesARowThatReplacedItsOwn) {
  // Empties the table and inserts another row. SQLite numbers rows from 1 again in an empty table
  // without AUTOINCREMENT, so the new row can get the rowid of the deleted one.
  const OtherProcess writer([&](int) {
    const auto own = openWorkspace(folder.file());
    EXPECT_EQ(own->ExecuteSQL(BString(u"DELETE FROM Marks")), S_OK);
    return own->ExecuteSQL(BString(u"INSERT INTO Marks (N) VALUES (2)"));
  });
  const auto marks =
      newTable(openWorkspace(folder.file()), u"Marks", newFields({newField(u"N", vornFieldTypeInteger)}));
  insert(marks, {1});
  const auto ones = update(marks, where(u"N = 1"));
  ASSERT_TRUE(next(ones));
  EXPECT_EQ(writer.ask(0), S_OK);
  // The cursor still stands on the row with N = 1. Finding some row under the same rowid is not
  // enough, since that row may now be the one with N = 2.
  EXPECT_EQ(ones->DeleteRow(), error::RowNotFound);
  EXPECT_EQ(count(marks, where(u"N = 2")), 1);
}

// The other client asks for the lock without a pause, so it inserts its row as soon as the transaction has ended.
TEST_F(SharedTest, DeletingARowOfAnAbortedTransactionDeletesNoRowOfOthers) {
  const auto workspace = openWorkspace(folder.file());
  const auto accounts = openTable(workspace, u"Accounts");
  const auto transactions = query<ITransactions>(workspace);
  // `stored` is the expected count at the end of a round: ten accounts at first, plus one row from
  // the other client per round. The aborted row does not count.
  for (int64_t stored = 11; stored <= 20; ++stored) {
    ASSERT_EQ(transactions->StartTransaction(), S_OK) << lastError();
    const auto aborted = createRow(accounts, {{}, 1});
    ASSERT_EQ(aborted->Store(), S_OK) << lastError();
    std::atomic<bool> isWaiting = false;
    std::thread other([&] {
      sqlite3* database = nullptr;
      EXPECT_EQ(sqlite3_open(folder.file().c_str(), &database), SQLITE_OK);
      // Returning 1 tells SQLite to try again at once. The handler also sets the flag, which shows
      // the main thread that the insert has met the lock.
      const auto wait = [](void* waiting, int) { return int{*static_cast<std::atomic<bool>*>(waiting) = true}; };
      sqlite3_busy_handler(database, wait, &isWaiting);
      EXPECT_EQ(sqlite3_exec(database, "INSERT INTO Accounts (Sum) VALUES (2)", nullptr, nullptr, nullptr), SQLITE_OK);
      sqlite3_close(database);
    });
    while (!isWaiting) std::this_thread::yield();
    // The flag has been set by now, so the other client is already trying when the lock is
    // released. This is an EXPECT because leaving the test before join() would destroy a joinable
    // thread, which terminates the process.
    EXPECT_EQ(transactions->AbortTransaction(), S_OK) << lastError();
    other.join();
    // The row object still has the ObjectID from the aborted transaction, and the other client's
    // row may have received the same one. In the first round both can be 11, so deleting by ID
    // alone could remove the wrong row.
    ASSERT_EQ(aborted->Delete(), error::RowNotFound);
    ASSERT_EQ(count(accounts), stored);
  }
}

TEST_F(SharedTest, TheFileIsCompleteWithoutItsLogOnceAllHaveClosedIt) {
  enum Step { Write, Close };
  Ref<IWorkspace> own;
  // `own` lives outside the function, so a client keeps its workspace open between the two steps.
  // Close assigns null, which releases it, and then returns S_OK.
  const std::function<int64_t(int)> act = [&](int step) -> int64_t {
    own = step == Write ? openWorkspace(folder.file()) : nullptr;
    return own ? own->ExecuteSQL(BString(u"UPDATE Accounts SET Sum = Sum + 1")) : S_OK;
  };
  const OtherProcess clients[] = {OtherProcess(act), OtherProcess(act), OtherProcess(act)};
  for (int round = 0; round < 50; ++round) {
    for (const OtherProcess& client : clients) ASSERT_EQ(client.ask(Write), S_OK);
    // All clients are told to close before the first is waited for, so that their closing
    // overlaps. Calling ask(Close) would close them one after another and leave no race over who
    // is last.
    for (const OtherProcess& client : clients) client.start(Close);
    for (const OtherProcess& client : clients) client.finish();
    // SQLite copies the log into the database and deletes it when the last connection closes. A
    // log that is left over means that no client acted as the last one.
    ASSERT_FALSE(std::filesystem::exists(folder.file("test.db-wal"))) << round;
  }
}

TEST_F(SharedTest, OthersCanWriteBetweenTheTransactionsOfAnImport) {
  // The existence of this file tells the import to stop. Both processes know its path, and the
  // import looks for it between transactions.
  const std::string end = folder.file("end");
  const OtherProcess import([&](int) {
    const auto own = openWorkspace(folder.file());
    const auto accounts = openTable(own, u"Accounts");
    const auto transactions = query<ITransactions>(own);
    int count = 0;
    // Starts the next transaction right after a commit, so others have only a short gap in which
    // to get the lock. The result is the number of transactions.
    for (; !std::filesystem::exists(end); ++count) {
      EXPECT_EQ(transactions->StartTransaction(), S_OK) << lastError();
      insert(accounts, {{}, 100});
      std::this_thread::sleep_for(10ms);
      EXPECT_EQ(transactions->CommitTransaction(), S_OK) << lastError();
    }
    return count;
  });
  const auto accounts = openTable(openWorkspace(folder.file()), u"Accounts");
  import.start(0);
  constexpr int kWrites = 20;
  for (int i = 0; i < kWrites; ++i) {
    std::this_thread::sleep_for(20ms);
    insert(accounts, {{}, 100});
  }
  std::ofstream{end};
  // A transaction takes at least 10 ms, so 15 * 20 = 300 of them would take 3 seconds or more.
  // Staying below that shows that the 20 writes got their turns without long waits.
  EXPECT_LT(import.finish(), 15 * kWrites);
}

TEST_F(SharedTest, TheLogStaysShortWhileSearchesOverlap) {
  const std::string end = folder.file("end");
  const OtherProcess reader([&](int) {
    const Ref<ITable> tables[] = {openTable(openWorkspace(folder.file()), u"Accounts"),
                                  openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Accounts")};
    Ref<ICursor> running[2];
    // `i` alternates between 0 and 1. Each round starts a search on one connection before it ends
    // the one on the other, so from the first row on there is no moment without a reader.
    for (int i = 0; !std::filesystem::exists(end); i = 1 - i) {
      running[i] = search(tables[i]);
      EXPECT_TRUE(next(running[i]));
      std::this_thread::sleep_for(10ms);
      running[1 - i] = nullptr;
    }
    return 0;
  });
  const auto workspace = openWorkspace(folder.file());
  EXPECT_EQ(workspace->ExecuteSQL(BString(u"CREATE TABLE Images (Bytes)")), S_OK);
  reader.start(0);
  // The inserts write 200 blobs of 1,000,000 bytes, about 200 MB in total. A log that could not
  // start again from its beginning would hold all of them, twice the limit checked below.
  for (int i = 0; i < 200; ++i)
    EXPECT_EQ(workspace->ExecuteSQL(BString(u"INSERT INTO Images VALUES (zeroblob(1000000))")), S_OK) << lastError();
  std::ofstream{end};
  EXPECT_EQ(reader.finish(), 0);
  EXPECT_LT(std::filesystem::file_size(folder.file("test.db-wal")), 100'000'000);
}

TEST_F(SharedTest, OnlyOneClientWaitsForTheReadersOfALongLog) {
  const auto first = openWorkspace(folder.file()), second = openWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  // This search stays open to the end of the test. Its snapshot keeps SQLite from starting the log
  // again, however long the log becomes.
  const auto running = search(openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Accounts"));
  ASSERT_TRUE(next(running));
  const auto timeOf = [](const Ref<IWorkspace>& client, const char16_t* sql) {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(client->ExecuteSQL(BString(sql)), S_OK) << lastError();
    return std::chrono::steady_clock::now() - start;
  };
  // This statement makes the log long, and its duration is the yardstick. The later ones must take
  // less than half of it, which a second wait of similar length would exceed.
  const auto wait = timeOf(first, u"CREATE TABLE Images AS SELECT zeroblob(70000000)");
  EXPECT_LT(timeOf(second, u"DELETE FROM Accounts"), wait / 2);
  constexpr char16_t kShort[] = u"INSERT INTO Accounts (Sum) VALUES (100)";
  EXPECT_LT(timeOf(first, kShort), wait / 2) << "it has waited before";
  const auto transactions = query<ITransactions>(first);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // Writes another 70 MB inside a transaction that is then aborted. The duration does not matter
  // here; the short insert after it must not wait again.
  timeOf(first, u"INSERT INTO Images SELECT zeroblob(70000000)");
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_LT(timeOf(first, kShort), wait / 2) << "a rollback leaves the log as long as before";
}

TEST(ProcessesTest, AnExtentIsReadFromOneSnapshot) {
  const Folder folder;
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)});
  insert(query<ITable>(newFeatureClass(newWorkspace(folder.file()), u"Ships", fields)), {{}, point(0, 0)});
  constexpr int kMoves = 200;
  const OtherProcess writer([&](int) {
    const auto ship = getRow(openTable(openWorkspace(folder.file()), u"Ships"), 1);
    // The only ship moves along the diagonal, so in each committed state its extent is a single
    // point with equal coordinates.
    for (int i = 1; i <= kMoves; ++i) {
      setValue(ship, 1, point(i, i));
      EXPECT_EQ(ship->Store(), S_OK) << lastError();
    }
    return 0;
  });
  const auto ships = query<IGeoDataset>(openTable(openWorkspace(folder.file()), u"Ships"));
  writer.start(0);
  WKSEnvelope box{0, 0, 0, 0};
  // Looks until the last move is visible. The limit on `looks` ends the loop if the writer never
  // gets there.
  for (int looks = 0; box.XMin < kMoves && looks < 100'000; ++looks) {
    ASSERT_EQ(ask(*ships, &IGeoDataset::get_Extent)->QueryWKSCoords(&box), S_OK);
    // Mixed snapshots would show here: a minimum read at move 5 and a maximum read at move 6 give
    // 5 and 6.
    ASSERT_EQ(box.XMin, box.YMax);
  }
  writer.finish();
}

// Makes SQLite's sleeps in this process return immediately, and adds up their durations.
int64_t waitedMilliseconds = 0;
// Replaces the function in the default VFS and does not restore it, so it is called inside the
// lambdas of other processes, where the change does not reach the test's own connections.
void simulateSleep() {
  sqlite3_vfs_find(nullptr)->xSleep = [](sqlite3_vfs*, int microseconds) {
    waitedMilliseconds += microseconds / 1000;
    return microseconds;
  };
}

TEST(ProcessesTest, OpeningWaitsForALockedFile) {
  const Folder folder;
  const OtherProcess other([&](int) {
    simulateSleep();
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                  ->OpenFromFile(wide(folder.file()), 0, Ref<IWorkspace>().out()),
              error::LockRefused);
    return waitedMilliseconds;
  });
  newWorkspace(folder.file());
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open(folder.file().c_str(), &database), SQLITE_OK);
  // In WAL mode an ordinary write transaction still lets others read. The exclusive locking mode
  // shuts readers out too, so even opening the workspace has to wait.
  EXPECT_EQ(sqlite3_exec(database, "PRAGMA locking_mode = EXCLUSIVE; BEGIN IMMEDIATE", nullptr, nullptr, nullptr),
            SQLITE_OK);
  EXPECT_EQ(other.ask(0), 5000);
  sqlite3_close(database);
}

// Another program commits while the workspace waits to write.
TEST(ProcessesTest, DomainsAreCheckedUnderTheWriteLock) {
  // Static because the replacement for xSleep is a plain function pointer, and a lambda that
  // captures cannot be converted to one.
  static sqlite3* writer = nullptr;
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  const auto sleep = system->xSleep;
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger)}));
  const auto heights = newRange(u"Heights", 1, 9);
  const auto domains = query<IWorkspaceDomains>(workspace);
  addDomain(workspace, heights);
  ASSERT_EQ(sqlite3_open(folder.file().c_str(), &writer), SQLITE_OK);
  // Leaves `sql` uncommitted, then calls `write`, which finds the file locked. Its first sleep
  // commits the change, so `write` gets the lock with data that differs from what it could read
  // before waiting.
  const auto duringWait = [&](const char* sql, const std::function<HRESULT()>& write) {
    EXPECT_EQ(sqlite3_exec(writer, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(writer, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sqlite3_errmsg(writer);
    system->xSleep = [](sqlite3_vfs*, int) { return sqlite3_exec(writer, "COMMIT", nullptr, nullptr, nullptr); };
    const HRESULT result = write();
    system->xSleep = sleep;
    // Autocommit is on again only if the COMMIT has run, which proves that `write` really waited.
    EXPECT_TRUE(sqlite3_get_autocommit(writer));
    return result;
  };
  // The domain is unused when DeleteDomain starts and in use once it has the lock. A check made
  // before the wait would let the deletion through.
  EXPECT_EQ(duringWait("UPDATE vorn_FieldInfo SET DefaultDomainName = 'Heights' WHERE FieldName = 'N'",
                       [&] { return domains->DeleteDomain(BString(u"Heights")); }),
            error::LockRefused);
  EXPECT_EQ(duringWait("DELETE FROM vorn_Domains", [&] { return domains->AlterDomain(heights.get()); }),
            error::DatasetNotFound);
  sqlite3_close(writer);
}

TEST_F(SharedTest, ASecondWriterTimesOut) {
  const OtherProcess second([&](int) -> int64_t {
    simulateSleep();
    const auto own = openWorkspace(folder.file());
    const auto table = openTable(own, u"Accounts");
    // Each of these writes must wait, time out and report the same error, whichever interface it
    // goes through.
    const std::function<HRESULT()> writes[] = {
        [&] {
          return openInsert(table, false)->InsertRow(newBuffer(table, {{}, 7}).get(), nullptr);
        },
        [&] { return openInsert(table)->InsertRow(newBuffer(table, {}).get(), nullptr); },
        [&] { return table->CreateRow(Ref<IRow>().out()); },
        [&] { return table->DeleteSearchedRows(nullptr); },
        [&] {
          return table->UpdateSearchedRows(nullptr, newBuffer(table, {{}, 7}).get());
        },
        [&] { return own->ExecuteSQL(BString(u"DELETE FROM Accounts")); },
        [&] { return table->AddField(newField(u"More", vornFieldTypeInteger).get()); },
        [&] { return query<ITransactions>(own)->StartTransaction(); },
    };
    for (const auto& write : writes) {
      // The counter adds up over the whole process, so it starts from zero for each write.
      waitedMilliseconds = 0;
      EXPECT_EQ(write(), error::LockRefused);
      EXPECT_EQ(lastError(), "Cannot acquire a lock. [Another connection is writing to the workspace.]");
      EXPECT_EQ(waitedMilliseconds, 5000);
    }
    // The first process has inserted an eleventh row but not committed it, so ten are visible
    // here.
    return count(table);
  });
  const auto first = openWorkspace(folder.file());
  EXPECT_EQ(query<ITransactions>(first)->StartTransaction(), S_OK);
  insert(openTable(first, u"Accounts"), {{}, 1});
  EXPECT_EQ(second.ask(0), 10) << "reading is not blocked";
  EXPECT_EQ(query<ITransactions>(first)->CommitTransaction(), S_OK);
}

TEST_F(SharedTest, AWriterWaitsAsLongAsOthersTakeTurns) {
  constexpr int kTurn = 3000, kLongestWait = 60'000;
  static sqlite3* other = nullptr;
  static int waited = 0, turns = 0;
  // Begins a transaction and leaves it open with a change in it. The sleep function below ends it.
  static const auto write = [] {
    return sqlite3_exec(other, "BEGIN IMMEDIATE; UPDATE Accounts SET Sum = Sum + 1", nullptr, nullptr, nullptr);
  };
  const auto accounts = openTable(openWorkspace(folder.file()), u"Accounts");
  ASSERT_EQ(sqlite3_open(folder.file().c_str(), &other), SQLITE_OK);
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  const auto sleep = system->xSleep;
  // With 4 turns the delete succeeds after 4 * 3000 = 12000 sleeps. With 1000 turns it gives up at
  // 60000, after 20 of them. A turn is shorter than the 5000 ms after which a wait behind a single
  // transaction fails.
  for (const auto& [all, result, duration] :
       {std::tuple(4, S_OK, 4 * kTurn), std::tuple(1000, error::LockRefused, kLongestWait)}) {
    waited = 0;
    turns = all;
    EXPECT_EQ(write(), SQLITE_OK);
    system->xSleep = [](sqlite3_vfs*, int) {
      // Counts calls, not their durations. Each 3000th call commits and, unless that was the last
      // turn, takes the lock again before the waiting delete can try.
      if (++waited % kTurn) return 0;
      EXPECT_EQ(sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr), SQLITE_OK);
      return --turns ? write() : 0;
    };
    EXPECT_EQ(accounts->DeleteSearchedRows(where(u"ID = 1").get()), result);
    system->xSleep = sleep;
    EXPECT_EQ(waited, duration);
  }
  // The second case ends with a transaction still open. Closing the connection rolls it back.
  sqlite3_close(other);
}

}  // namespace
}  // namespace vorn
