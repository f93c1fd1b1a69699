// Random edit operations through SQL and objects. After each undo, the whole file must be as it was before the
// operation.
//
// Run with --gtest_repeat=100 --gtest_shuffle to try many seeds.
#include <fmt/format.h>

#include <random>

#include <vorn/atomic_changes.h>

#include "attachments/trees.h"
#include "edit_sessions/sessions.h"

namespace vorn::stored {
namespace {

using fmt::format;

// The content of a transaction can only be read by its own connection, so the tests get hold of that.
sqlite3* latestConnection = nullptr;
// SQLite calls this for each connection that it opens, so the variable holds the newest one.
// Another result than SQLITE_OK would make the opening fail.
int keepConnection(sqlite3* database, char**, const void*) {
  latestConnection = database;
  return SQLITE_OK;
}

// Tables as other programs make them.
constexpr char kOtherTables[] =
    "CREATE TABLE Notes (Tree INTEGER REFERENCES Trees ON DELETE CASCADE ON UPDATE CASCADE, Text UNIQUE, Price REAL);"
    "INSERT INTO Notes VALUES (1, 'a', 5), (1, 'b', NULL), (2, 3, 0.5), (NULL, x'00ff', -0.0);"
    "ALTER TABLE Notes ADD COLUMN State TEXT DEFAULT 'new';"
    "CREATE TABLE Pairs (A, B, PRIMARY KEY (A, B)) WITHOUT ROWID;"
    "CREATE TABLE Sums (A INTEGER, Total AS (A + B) STORED, B INTEGER);"
    "CREATE TABLE \"odd \"\"name.\" (rowid TEXT, \"a \"\"b\" BLOB, oid);"
    "INSERT INTO \"odd \"\"name.\" VALUES ('x', x'01', 1.5), (NULL, '', NULL);"
    "CREATE TABLE Journal (Number INTEGER PRIMARY KEY, Text);"
    "CREATE TABLE Newest (Tree);"
    "CREATE TRIGGER Planted AFTER INSERT ON Trees BEGIN "
    "  DELETE FROM Newest; INSERT INTO Newest VALUES (NEW.OBJECTID); END;"
    "CREATE TRIGGER Grown AFTER UPDATE OF Height ON Trees WHEN NEW.Height > 50 BEGIN "
    "  INSERT INTO Journal (Text) VALUES (OLD.Height || '>' || NEW.Height);"
    "  UPDATE Notes SET Price = Price + 1 WHERE Tree = NEW.OBJECTID; END;"
    "CREATE TRIGGER Felled BEFORE DELETE ON Trees BEGIN "
    "  DELETE FROM Journal WHERE Number % 2; INSERT INTO Journal (Text) VALUES (OLD.Species); END;"
    "CREATE UNIQUE INDEX OneOfAKind ON Trees (Species, Height);";

class UndoTest : public testing::Test {
 protected:
  using Content = std::map<std::string, std::vector<std::string>>;  // the rows of each table

  // The hook has to be in place before a workspace is opened, and it applies to the whole process,
  // so it is removed again after the suite.
  static void SetUpTestSuite() { sqlite3_auto_extension(reinterpret_cast<void (*)()>(keepConnection)); }
  static void TearDownTestSuite() { sqlite3_cancel_auto_extension(reinterpret_cast<void (*)()>(keepConnection)); }

  void SetUp() override {
    {
      // The inner scope releases the table, and with it this first use of the file, before another
      // tool adds its tables.
      const auto trees = plantTrees(pick(2) ? newWorkspace(folder_.file()) : newOlderWorkspace(folder_.file()), 6);
      check(attached::Manager().admin->CreateAttachmentStorage(trees.get()));
      attached::Manager(trees).add(1, attached::newFile(u"bark"));
    }
    runAsOtherTool(folder_.file(), kOtherTables);
    workspace_ = openWorkspace(folder_.file());
    // This has to follow the opening directly, because a later connection would replace the
    // pointer.
    database_ = latestConnection;
    trees_ = openTable(workspace_, u"Trees");
    journal_ = openTable(workspace_, u"Journal");
    run("INSERT INTO Journal (Text) VALUES ('first'), ('second')");
    edit_ = query<IWorkspaceEdit>(workspace_);
  }

  std::vector<std::string> rowsOf(const std::string& sql) {
    std::vector<std::string> rows;
    sqlite3_stmt* statement = nullptr;
    EXPECT_EQ(sqlite3_prepare_v2(database_, sql.c_str(), -1, &statement, nullptr), SQLITE_OK)
        << sqlite3_errmsg(database_) << sql;
    while (sqlite3_step(statement) == SQLITE_ROW) {
      std::string& row = rows.emplace_back();
      for (int i = 0; i < sqlite3_column_count(statement); ++i) {
        // The type is read before the bytes, since asking for the bytes may convert the value.
        // With the type in front, the number 5 gives 1:5|, the text 5 gives 3:5| and NULL gives
        // 5:|, so they stay distinct.
        const int type = sqlite3_column_type(statement, i);
        // SQLite returns a null pointer for NULL and for empty blobs, which a string_view must not
        // be built from here.
        const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, i));
        row += format("{}:{}|", type, std::string_view(bytes ? bytes : "", sqlite3_column_bytes(statement, i)));
      }
    }
    sqlite3_finalize(statement);
    return rows;
  }
  // Returns the first column, which holds strings.
  std::vector<std::string> textsOf(const std::string& sql) {
    std::vector<std::string> texts = rowsOf(sql);
    // Removes the type, the colon and the final bar: 3:ok| has five characters, and the two from
    // index 2 on are ok.
    for (std::string& text : texts) text = text.substr(2, text.size() - 3);
    return texts;
  }
  // Everything but the sequences, which never go back.
  Content read() {
    Content content{{"schema", rowsOf("SELECT * FROM sqlite_schema ORDER BY name")}};
    // Builds a query for each table, including the shadow tables behind an R-tree. _rowid_ is read
    // too, so a row that returns under another number is noticed; tables without a rowid have to
    // omit it. The other names for it would not do, as one table has columns called rowid and oid.
    for (const std::string& select :
         textsOf("SELECT format('SELECT %s* FROM \"%w\" ORDER BY 1, 2', iif(wr, '', '_rowid_, '), name) FROM "
                 "pragma_table_list WHERE schema = 'main' AND type IN ('table', 'shadow') AND name NOT LIKE 'sqlite%'"))
      content[select] = rowsOf(select);
    return content;
  }
  void expect(const Content& before) {
    const Content now = read();
    for (const auto& [select, rows] : before)
      EXPECT_EQ(now.contains(select) ? now.at(select) : std::vector<std::string>{"gone"}, rows) << select;
    // The loop finds tables that are gone or differ, and the sizes reveal tables that should no
    // longer be there.
    EXPECT_EQ(now.size(), before.size());
    EXPECT_THAT(textsOf("PRAGMA integrity_check"), testing::ElementsAre("ok"));
    // An R-tree keeps its nodes in ordinary tables, so its structure gets a check of its own.
    for (const std::string& index : textsOf("SELECT name FROM sqlite_schema WHERE sql LIKE '%USING rtree%'"))
      EXPECT_THAT(textsOf(format("SELECT rtreecheck('{}')", index)), testing::ElementsAre("ok"));
  }

  int pick(int count) { return static_cast<int>(random_() % count); }
  // Some of the writes violate a constraint, and have no effect.
  static void expectPossible(HRESULT result, const std::string& sql = {}) {
    const std::string error = succeeded(result) ? "" : lastError();
    EXPECT_TRUE(succeeded(result) || error.find("constraint failed") != error.npos) << error << sql;
  }
  void run(const std::string& sql) { expectPossible(workspace_->ExecuteSQL(BString(toUtf16(sql))), sql); }
  void writeWithSql() {
    const int a = pick(9), b = pick(9);
    switch (pick(16)) {
      case 0:
        return run(format("UPDATE Trees SET Height = Height + {} WHERE OBJECTID % 3 = {}", a * 10, b % 3));
      case 1:
        // Changing the key of a tree moves the row, and with foreign keys switched on the notes
        // that refer to it follow.
        return run(format("UPDATE Trees SET OBJECTID = OBJECTID + {}", a ? 1000 : -1000));
      case 2:  // unique values move from row to row
        for (int i = 0; i < 5; ++i) run(format("UPDATE Notes SET Text = '{}' WHERE rowid % 4 = {}", pick(6), pick(4)));
        return;
      case 3:
        // A note with the same text is removed without a DELETE statement, and an undo has to
        // bring it back as well.
        return run(format("INSERT OR REPLACE INTO Notes VALUES ({}, '{}', {}, {})", a, b, a, b ? "NULL" : "'old'"));
      case 4:
        return run("DELETE FROM Notes");
      case 5:
        return run(format("DELETE FROM Trees WHERE OBJECTID % 5 = {}", b % 5));
      case 6:
        return run(format("INSERT OR REPLACE INTO Pairs VALUES ({}, {})", a, b));
      case 7:
        return run(format("INSERT INTO Sums (A, B) VALUES ({}, {})", a, b));
      case 8:
        run("UPDATE Journal SET Number = Number + 1 WHERE Number = (SELECT max(Number) FROM Journal)");
        return run(format("UPDATE Sums SET A = {} WHERE B < {}", a, b));
      case 9:
        return run(format("INSERT INTO \"odd \"\"name.\" SELECT Text, '{}', Price FROM Notes", a));
      case 10:
        // One time in nine the value has 6,000,000 bytes, in the other cases at most 8.
        return run(format("UPDATE \"odd \"\"name.\" SET \"a \"\"b\" = zeroblob({})", b ? a : 6'000'000));
      case 11:
        return run(format("UPDATE Notes SET rowid = -rowid, State = {} WHERE Tree = {}", a ? "NULL" : "'sold'", b));
      case 12:
        return expectPossible(journal_->DeleteSearchedRows(nullptr));
      case 13:
        // The schema takes part too: the table is created if it is missing, and otherwise loses
        // rows or is dropped, so an undo may have to restore a whole table.
        if (textsOf("SELECT name FROM sqlite_schema WHERE name = 'Extra'").empty())
          return run(format("CREATE TABLE Extra AS SELECT {} FROM Notes", a % 2 ? "*" : "Text, Tree"));
        return run(pick(3) ? "DELETE FROM Extra WHERE rowid % 3 = 0" : "DROP TABLE Extra");
      case 14:  // several rows of one statement may succeed before one fails
        // With b = 3 the third row meets the number 3 that the notes start with, if it is still
        // there, and the two rows before it have to vanish too.
        return run(format("INSERT INTO Notes (Text) SELECT column1 FROM (VALUES ({}), ({}), ({}))", a + 20, a + 21, b));
      default:
        return run(format("UPDATE Trees SET Species = Species || '{}' WHERE Height > {}", a, b * 5));
    }
  }
  void writeWithObjects() {
    const std::vector<int64_t> ids = oidsOf(search(trees_));
    // Without trees there is nothing to change, so a row is inserted; this also lets the table
    // fill again after everything was deleted.
    if (ids.empty() || pick(3) == 0) {
      const auto buffer = newBuffer(trees_, {{}, point(pick(99), pick(99)), {}, pick(1000), u"elm"});
      return expectPossible(openInsert(trees_, pick(2))->InsertRow(buffer.get(), nullptr));
    }
    const int64_t id = ids[pick(static_cast<int>(ids.size()))];
    const auto row = getRow(trees_, id);
    switch (pick(5)) {
      case 0:
        return expectPossible(row->Delete());
      case 1:
        attached::Manager(trees_).add(id, attached::newFile(u"leaf", std::string(pick(9'000), 'x')));
        return;
      case 2:
        return expectPossible(trees_->DeleteSearchedRows(pick(4) ? where(u"Height % 3 = 1").get() : nullptr));
      default:
        setValue(row, kShape, point(pick(99), pick(99)));
        setValue(row, kHeight, pick(1000));
        return expectPossible(row->Store());
    }
  }
  void write() {
    const bool isTakenBack = pick(12) == 0;
    const auto change = query<IWorkspaceAtomicChanges>(workspace_);
    // One time in twelve the writes are taken back at once, so the operation around them must not
    // bring them back or undo them a second time.
    if (isTakenBack) check(change->BeginChange());
    // Counts from pick(3) down to 0, which makes one to three writes.
    for (int i = pick(3); i >= 0; --i) pick(2) ? writeWithSql() : writeWithObjects();
    if (isTakenBack) check(change->RollBackChange());
  }

  const Folder folder_;
  Ref<IWorkspace> workspace_;
  sqlite3* database_ = nullptr;
  Ref<ITable> trees_, journal_;
  Ref<IWorkspaceEdit> edit_;
  std::mt19937 random_{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
};

TEST_F(UndoTest, RestoresTheWholeFile) {
  SCOPED_TRACE(format("--gtest_random_seed={}", testing::UnitTest::GetInstance()->random_seed()));
  // Switched on or off at random, so that deletions and key changes cascade to the notes in some
  // runs and not in others.
  sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, pick(2), nullptr);
  for (int i = 0; i < 5; ++i) writeWithObjects();  // the session finds prepared statements
  const Content atStart = read();
  ASSERT_EQ(edit_->StartEditing(), S_OK) << lastError();
  // Works as a stack: its last entry is the content from before the latest operation that is still
  // in effect.
  std::vector<Content> before;  // of each operation
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    const int action = pick(10);
    if (action < 6) {
      before.push_back(read());
      ASSERT_EQ(edit_->StartEditOperation(), S_OK) << lastError();
      write();
      // Seven operations in eight are completed and keep their entry. An aborted one goes on to
      // the same check as an undo.
      if (pick(8)) {
        ASSERT_EQ(edit_->StopEditOperation(), S_OK) << lastError();
        continue;
      }
      ASSERT_EQ(edit_->AbortEditOperation(), S_OK) << lastError();
    } else if (action == 6) {
      // No content is added here, so undoing the last operation has to take this write back as
      // well.
      write();  // belongs to the last operation
      continue;
    } else {
      ASSERT_EQ(edit_->UndoEditOperation(), before.empty() ? S_FALSE : S_OK) << lastError();
      // There was no operation to undo, and so there is no content to compare with.
      if (before.empty()) continue;
    }
    expect(before.back());
    before.pop_back();
  }
  if (pick(2)) {
    const Content atEnd = read();
    ASSERT_EQ(edit_->StopEditing(VARIANT_TRUE), S_OK) << lastError();
    // The content is compared after saving only if no operation is left.
    if (before.empty()) expect(atEnd);
    return;
  }
  ASSERT_EQ(edit_->StopEditing(VARIANT_FALSE), S_OK) << lastError();
  // Discarding has to take back the writes outside operations too, so the file is compared with
  // its content before editing started.
  expect(atStart);
}

}  // namespace
}  // namespace vorn::stored
