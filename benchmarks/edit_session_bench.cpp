// Compares an edit session with SQL on the same two tables: the edited table and its delta table.
#include <cstdlib>
#include <tuple>

#include <vorn/edit_sessions.h>

#include "pairs.h"
#include "platform/failure.h"
#include "wells.h"

namespace vorn::bench {
namespace {

constexpr int32_t kRows = 100'000, kTouched = 5'000, kSaved = 20'000;

// The session comes back with its table set and editing started, so a caller can change rows at
// once.
Ref<IEditSession> newSession(const Ref<ITable>& table) {
  const auto session = create<IEditSession>(CLSID_EditSession);
  must(session->SetTable(table.get()));
  must(session->StartEditing());
  return session;
}

void run(const Database& database, const char* sql) {
  mustBe(sqlite3_exec(database.get(), sql, nullptr, nullptr, nullptr));
}

// --- Searching -----------------------------------------------------------------------------------

const Ref<IEditSession>& searchedSession() {
  static const auto table = newWells(u"SearchedWells", kRows);
  // The session is kept with its edits unsaved, since nothing here calls StopEditing. Both search
  // benchmarks rely on that: the changed rows have to be in the delta table still when they read.
  // As a later static, the session is also destroyed before the table.
  static const auto session = [] {
    const auto transactions = query<ITransactions>(openWorkspace());
    auto made = newSession(table);
    must(transactions->StartTransaction());
    changeKinds(*query<ITable>(made), kTouched);
    must(transactions->CommitTransaction());
    return made;
  }();
  return session;
}

void search(benchmark::State& state) {
  const auto table = query<ITable>(searchedSession());
  for (auto _ : state) {
    Ref<ICursor> cursor;
    must(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    int32_t count = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count)
      for (int32_t field = 0; field < 4; ++field) {
        Variant value;
        must(row->get_Value(field, &value));
        benchmark::DoNotOptimize(value);
      }
    // The session has to give each row once, changed or not, so a lost or repeated row ends the
    // run rather than skewing the time.
    if (count != kRows) std::abort();
  }
}

void bareSearch(benchmark::State& state) {
  // Called for its effect only. The tables named in the SQL have to exist before the statement is
  // prepared, also when this benchmark runs without the other one.
  searchedSession();
  const Database database(openDatabase(), sqlite3_close);
  // The first half skips each row that has an entry in the delta table, and the second half adds
  // those entries unless they are marked as deleted. With 5,000 changed rows that makes 95,000 +
  // 5,000 = 100,000, the count checked below.
  const Statement select = prepared(database,
                                    "SELECT OBJECTID, Kind, Name, Depth FROM SearchedWells WHERE OBJECTID NOT IN "
                                    "(SELECT OBJECTID FROM SearchedWells_DELTA) UNION ALL "
                                    "SELECT OBJECTID, Kind, Name, Depth FROM SearchedWells_DELTA "
                                    "WHERE DELTA_ISDELETED <> 1");
  for (auto _ : state) {
    int32_t count = 0;
    for (; stepped(select.get()); ++count)
      benchmark::DoNotOptimize(std::tuple(sqlite3_column_int64(select.get(), 0), sqlite3_column_int(select.get(), 1),
                                          text(select.get(), 2), sqlite3_column_double(select.get(), 3)));
    if (count != kRows) std::abort();
    sqlite3_reset(select.get());
  }
}

const Pair searching("session-search", search, bareSearch);

// --- Saving --------------------------------------------------------------------------------------

void save(benchmark::State& state) {
  // Static, because the benchmark library may call this function several times while it looks for
  // a number of iterations.
  static const auto table = newWells(u"SavedWells", kRows);
  const auto transactions = query<ITransactions>(openWorkspace());
  const auto session = newSession(table);
  for (auto _ : state) {
    // The transaction covers both the changes and the saving, so an iteration pays for one commit,
    // as in bareSave.
    must(transactions->StartTransaction());
    changeKinds(*query<ITable>(session), kSaved);
    must(session->StopEditing(VARIANT_TRUE));
    must(transactions->CommitTransaction());
  }
}

// Copies each row that changes, as the session does, and writes the copies back one by one.
void bareSave(benchmark::State& state) {
  static const auto table = newWells(u"SavedBareWells", kRows);
  const Database database(openDatabase(), sqlite3_close);
  // The table stays in the database after a run, hence IF NOT EXISTS for the next call of this
  // function.
  run(database,
      "CREATE TABLE IF NOT EXISTS SavedBareEdits (OBJECTID INTEGER PRIMARY KEY, Kind INTEGER, Name TEXT, Depth DOUBLE, "
      "IsNew SMALLINT, IsDeleted SMALLINT)");
  const Statement read =
      prepared(database, "SELECT OBJECTID, Kind, Name, Depth FROM SavedBareWells WHERE OBJECTID <= ?");
  const Statement copy = prepared(database, "INSERT INTO SavedBareEdits VALUES (?, ?, ?, ?, 0, 0)");
  const Statement edited = prepared(database, "SELECT OBJECTID, Kind FROM SavedBareEdits");
  const Statement update = prepared(database, "UPDATE SavedBareWells SET Kind = ? WHERE OBJECTID = ?");
  // Runs a statement that gives no rows; a row would mean the wrong statement. The reset makes it
  // ready for the next values, as SQLite refuses to bind to a statement that was stepped and not
  // reset.
  const auto write = [](const Statement& statement) {
    if (stepped(statement.get())) std::abort();
    sqlite3_reset(statement.get());
  };
  for (auto _ : state) {
    // Takes the write lock at the start and holds it over copying, writing back and clearing,
    // which are committed together at the end of the iteration.
    run(database, "BEGIN IMMEDIATE");
    mustBe(sqlite3_bind_int(read.get(), 1, kSaved));
    while (stepped(read.get())) {
      // SQLITE_STATIC tells SQLite not to copy the text, so this string has to live until write
      // has stepped the insert, which happens within the same pass.
      const std::string name = text(read.get(), 2);
      mustBe(sqlite3_bind_int64(copy.get(), 1, sqlite3_column_int64(read.get(), 0)));
      // The change is made in the copy: a Kind of 4 is stored as 5, and the update below writes
      // that 5 back as it is.
      mustBe(sqlite3_bind_int(copy.get(), 2, sqlite3_column_int(read.get(), 1) + 1));
      mustBe(sqlite3_bind_text(copy.get(), 3, name.data(), static_cast<int>(name.size()), SQLITE_STATIC));
      mustBe(sqlite3_bind_double(copy.get(), 4, sqlite3_column_double(read.get(), 3)));
      write(copy);
    }
    // Without this, binding kSaved in the next iteration would fail.
    sqlite3_reset(read.get());
    int32_t count = 0;
    for (; stepped(edited.get()); ++count) {
      mustBe(sqlite3_bind_int(update.get(), 1, sqlite3_column_int(edited.get(), 1)));
      mustBe(sqlite3_bind_int64(update.get(), 2, sqlite3_column_int64(edited.get(), 0)));
      write(update);
    }
    // Also shows that the table of copies was empty when the iteration began.
    if (count != kSaved) std::abort();
    sqlite3_reset(edited.get());
    // The copies have to go before the next iteration, which inserts the same OBJECTIDs into a
    // primary key.
    run(database, "DELETE FROM SavedBareEdits; COMMIT");
  }
}

const Pair saving("session-save", save, bareSave);

}  // namespace
}  // namespace vorn::bench
