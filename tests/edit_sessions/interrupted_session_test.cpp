// Each edit happens completely or not at all, whatever fails.
#include <sqlite3.h>

#include <fstream>

#include "edit_sessions/sessions.h"
#include "support/failing_memory.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

// What a session shows, and what the table holds.
struct State {
  // Comparing both lists catches a half-finished step that altered only one of them, such as a
  // save that reached the table but still failed.
  Heights shown, stored;
  friend bool operator==(const State&, const State&) = default;
};

struct Step {
  const char* name;
  HRESULT (*run)(IEditSession* session);
  bool isEdit = false;  // runs in an operation of its own
};

HRESULT updateFirst(IEditSession* session) {
  Ref<ICursor> rows;
  Ref<IRow> row;
  RETURN_IF_FAILED(query<ITable>(session)->Update(nullptr, VARIANT_TRUE, rows.out()));
  RETURN_IF_FAILED(rows->NextRow(row.out()));
  // The delete step between the two updates removes the row set to 20; without it the second
  // update could write 20 over 20 and change nothing.
  const Variant height(20);
  RETURN_IF_FAILED(row->put_Value(kHeight, &height));
  return rows->UpdateRow(row.get());
}
HRESULT deleteFirst(IEditSession* session) {
  Ref<ICursor> rows;
  Ref<IRow> row;
  RETURN_IF_FAILED(query<ITable>(session)->Update(nullptr, VARIANT_TRUE, rows.out()));
  RETURN_IF_FAILED(rows->NextRow(row.out()));
  // DeleteRow takes no row and acts on the one the cursor fetched last, so NextRow has to come
  // first.
  return rows->DeleteRow();
}
HRESULT insertOne(IEditSession* session) {
  Ref<ICursor> rows;
  Ref<IRowBuffer> buffer;
  const Variant height(30);
  RETURN_IF_FAILED(query<ITable>(session)->CreateRowBuffer(buffer.out()));
  RETURN_IF_FAILED(buffer->put_Value(kHeight, &height));
  RETURN_IF_FAILED(query<ITable>(session)->Insert(VARIANT_FALSE, rows.out()));
  return rows->InsertRow(buffer.get(), nullptr);
}

// Every step changes what the session shows or what is stored.
const Step kSteps[] = {
    {"insert", insertOne, true},
    {"update", updateFirst, true},
    {"undo", [](IEditSession* session) { return session->UndoEditOperation(); }},
    {"redo", [](IEditSession* session) { return session->RedoEditOperation(); }},
    {"delete", deleteFirst, true},
    {"save", [](IEditSession* session) { return session->StopEditing(VARIANT_TRUE); }},
    {"insert", insertOne, true},
    {"update", updateFirst, true},
    {"discard", [](IEditSession* session) { return session->StopEditing(VARIANT_FALSE); }},
};

// Retries each step with a growing allowance until it succeeds. The steps share one session, so
// each builds on the last: undo needs the update before it, and redo needs the undo.
TEST(InterruptedSessionTest, RunningOutOfMemoryChangesNothing) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto trees = plantTrees(workspace, 3);
  const auto session = newSession(trees);
  const auto state = [&] { return State{heightsOf(tableOf(session)), heightsOf(trees)}; };
  for (const Step& step : kSteps) {
    SCOPED_TRACE(step.name);
    const State before = state();
    // The stride grows, because the longest steps make thousands of allocations.
    for (int32_t allowed = 0;; allowed += 1 + allowed / 40) {
      SCOPED_TRACE(allowed);
      if (step.isEdit) check(session->StartEditOperation());
      // The temporary lives until the end of this statement, so it covers the whole run and is
      // gone before the operation is stopped or aborted below.
      const HRESULT result = (FailingMemory(allowed), step.run(session.get()));
      // Aborting clears away the failed attempt, so the next one starts from the same state.
      // Stopping completes the operation that undo later takes back.
      if (step.isEdit) check(result == S_OK ? session->StopEditOperation() : session->AbortEditOperation());
      if (result == S_OK) break;
      ASSERT_EQ(state(), before);
      // Ends the test if a step keeps failing, which would otherwise loop forever.
      ASSERT_LT(allowed, 100'000);
    }
    EXPECT_NE(state(), before);
  }
}

// Kills the process at the n-th row that it writes.
int writesLeft = 0;
// Has the signature of an SQLite extension entry point, so that SQLite calls it for each
// connection it opens and the hook is in place before any row is written.
int countWrites(sqlite3* database, const char**, const sqlite3_api_routines*) {
  const auto onWrite = [](void*, int, const char*, const char*, sqlite3_int64) {
    // SIGKILL cannot be caught, so no destructor or rollback runs. Starting at 2, the first write
    // leaves 1 and the second kills.
    if (--writesLeft == 0) raise(SIGKILL);
  };
  sqlite3_update_hook(database, onWrite, nullptr);
  return SQLITE_OK;
}

TEST(InterruptedSessionTest, AKilledProcessLeavesEditsThatTheNextSessionEnds) {
  const Folder folder;
  plantTrees(newWorkspace(folder.file()), 3);
  // Opens everything anew, as a next process would. Braces evaluate left to right, so the session
  // is opened and read before the table is, and both lists show what opening it left behind.
  const auto state = [&] {
    const auto trees = openTable(openWorkspace(folder.file()), u"Trees");
    return State{heightsOf(tableOf(newSession(trees))), heightsOf(trees)};
  };
  for (const Step& step : kSteps) {
    if (std::string_view(step.name).ends_with("do")) continue;  // the next process knows no operations
    SCOPED_TRACE(step.name);
    const State before = state();
    const std::string done = folder.file("done");
    // remove returns true only if the marker existed, and clears it for the next step. A step that
    // writes three rows is killed at 1, 2 and 3; at 4 it survives, leaves the marker and ends the
    // loop.
    for (int writes = 1; !std::filesystem::remove(done); ++writes) {
      SCOPED_TRACE(writes);
      ASSERT_EQ(state(), before);
      ASSERT_LT(writes, 1'000);
      OtherProcess([&](int allowed) {
        writesLeft = allowed;
        // Must precede openWorkspace, because an auto extension reaches only connections opened
        // after it is registered.
        sqlite3_auto_extension(reinterpret_cast<void (*)()>(countWrites));
        const auto trees = openTable(openWorkspace(folder.file()), u"Trees");
        // The session is a temporary that ends with this statement, so whatever it writes on
        // closing is counted before the marker appears.
        const HRESULT result = step.run(newSession(trees).get());
        std::ofstream(done).flush();
        return result;
      }).start(writes);  // the destructor waits for the end
    }
    EXPECT_NE(state(), before);
  }
}

}  // namespace
}  // namespace vorn
