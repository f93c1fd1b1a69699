// A process is killed while it writes: exactly the committed data remains.
#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/mman.h>

#include <atomic>
#include <map>
#include <random>

#include "framework/text/utf8.h"
#include "geometry/shapes.h"
#include "storage/rows.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

constexpr int32_t kRows = 20;  // per batch
// This letter takes two bytes in UTF-8 and in UTF-16, so a row carries 600 bytes of text and a
// batch 12,000. That is more than a single small write. The length equals that of the Text field.
const std::u16string kLongText(300, u'ß');

// An integer in memory that is shared with child processes.
class SharedNumber {
 public:
  // A shared mapping stays common to parent and child after a fork, while ordinary memory would be
  // copied. The numbers must therefore exist before the writing process starts, and they keep
  // their values when it is killed.
  SharedNumber()
      : number_(new (mmap(nullptr, sizeof(std::atomic<int32_t>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1,
                          0)) std::atomic<int32_t>(0)) {}
  ~SharedNumber() { munmap(number_, sizeof *number_); }
  SharedNumber(const SharedNumber&) = delete;
  SharedNumber& operator=(const SharedNumber&) = delete;
  std::atomic<int32_t>& operator*() const noexcept { return *number_; }

 private:
  std::atomic<int32_t>* number_;
};

// How a batch is written. The ways that use a transaction also delete old batches.
enum Way { kCollected, kInserted, kStored, kWays };
constexpr int32_t kKept = 4;

// A batch may be in the file once `committing` reaches it, and must be there once `committed` does.
void writeForever(const std::string& file, int32_t batch, std::atomic<int32_t>& committing,
                  std::atomic<int32_t>& committed) {
  // Opened inside the writing process, because an SQLite connection must not be carried across a
  // fork.
  const auto workspace = openWorkspace(file);
  const auto places = openTable(workspace, u"Places");
  const auto transactions = query<ITransactions>(workspace);
  for (;; ++batch) {
    // The ways take turns: batch 6 is collected, 7 inserted and 8 stored.
    const int way = batch % kWays;
    if (way != kCollected) {
      ASSERT_EQ(transactions->StartTransaction(), S_OK) << lastError();
      // Batch 7 deletes those below 3 and so keeps 3 to 6. This happens in the transaction that
      // adds the new rows, so a kill must undo both or neither.
      const auto old = where(toUtf16(fmt::format("Batch < {}", batch - kKept)));
      ASSERT_EQ(places->DeleteSearchedRows(old.get()), S_OK) << lastError();
    }
    const auto rows = openInsert(places, way == kCollected);
    for (int32_t i = 0; i < kRows; ++i) {
      const std::vector<Variant> values{{}, point(batch, i), batch, i, kLongText};
      ASSERT_EQ(way == kStored ? createRow(places, values)->Store()
                               : rows->InsertRow(newBuffer(places, values).get(), nullptr),
                S_OK)
          << lastError();
    }
    // Set before the commit, because a kill can strike after the commit has taken effect but
    // before `committed` is set. The test then knows that this batch may be there.
    committing = batch;
    ASSERT_EQ(way == kCollected ? rows->Flush() : transactions->CommitTransaction(), S_OK) << lastError();
    committed = batch;
  }
}

using Batches = std::map<int32_t, int32_t>;  // maps a batch to its row count
void add(Batches& batches, int32_t batch) {
  // Repeats the writer's deletion. Adding batch 7 erases the entries below 3, while adding batch
  // 6, a collected one, erases nothing.
  if (batch % kWays != kCollected) batches.erase(batches.begin(), batches.lower_bound(batch - kKept));
  batches[batch] = kRows;
}

std::string ask(sqlite3* database, const std::string& sql) {
  sqlite3_stmt* statement = nullptr;
  EXPECT_EQ(sqlite3_prepare_v2(database, sql.c_str(), -1, &statement, nullptr), SQLITE_OK) << sqlite3_errmsg(database);
  EXPECT_EQ(sqlite3_step(statement), SQLITE_ROW) << sqlite3_errmsg(database);
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, 0));
  // Copies the text before the statement is finalized, which frees it. NULL becomes an empty
  // string.
  std::string answer = text ? text : "";
  sqlite3_finalize(statement);
  return answer;
}

// Runs SQLite's integrity checks, and checks that the spatial index matches each row's shape.
void expectSound(const std::string& file) {
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(file.c_str(), &database), SQLITE_OK);
  EXPECT_EQ(ask(database, "PRAGMA integrity_check"), "ok");
  // The name of the index table ends with the ID of the feature class, so it has to be looked up.
  const std::string index = ask(database, "SELECT 'vorn_shapes_' || ID FROM vorn_ObjectClasses WHERE Name = 'Places'");
  EXPECT_EQ(ask(database, "SELECT rtreecheck('" + index + "')"), "ok");
  const std::string rows = ask(database, "SELECT count(*) FROM Places");
  EXPECT_EQ(ask(database, "SELECT count(*) FROM " + index), rows);
  // The writer puts each point at x = batch and y = number, so a row's own fields tell where the
  // index must have it. Whole numbers this small are exact in the index's 32-bit coordinates,
  // which allows comparing with =.
  EXPECT_EQ(ask(database, "SELECT count(*) FROM Places JOIN " + index +
                              " ON vorn$id = ID WHERE vorn$x0 = Batch AND vorn$x1 = Batch AND vorn$y0 = Number"),
            rows);
  sqlite3_close(database);
}

TEST(KilledWriterTest, CommittedBatchesSurviveIntact) {
#ifdef __SANITIZE_ADDRESS__
  constexpr int kTimes = 10;  // forking is slow with the sanitizer's shadow memory
#else
  constexpr int kTimes = 200;
#endif
  const Folder folder;
  const SharedNumber committing, committed;
  newFeatureClass(newWorkspace(folder.file()), u"Places",
                  newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                             newField(u"Batch", vornFieldTypeInteger), newField(u"Number", vornFieldTypeInteger),
                             newField(u"Text", vornFieldTypeString, 300)}));
  std::mt19937 random(1);
  Batches expected;
  for (int time = 0; time < kTimes && !testing::Test::HasFailure(); ++time) {
    SCOPED_TRACE(time);
    // If 10 was the last confirmed batch, 11 may be in the file as well. Writing it again could
    // double its rows, so the next writer starts at 12.
    const int32_t first = *committed + 2;  // skips the batch that may have been in progress
    {
      const OtherProcess writer([&](int batch) {
        writeForever(folder.file(), batch, *committing, *committed);
        return 0;
      });
      writer.start(first);
      // Waits for the first commit, for at least ten seconds before giving up. The random pause of
      // up to 5 ms then lets the kill strike at any point of a later batch.
      for (int waited = 0; *committed < first && waited < 100'000; ++waited) usleep(100);
      usleep(random() % 5000);
      writer.kill();
    }
    // Read after the kill, when the number can no longer change.
    const int32_t last = *committed;
    ASSERT_GE(last, first);
    Batches batches;
    const auto rows = search(openTable(openWorkspace(folder.file()), u"Places"));
    while (const auto row = next(rows)) {
      const int32_t batch = valueOf(row, 2).lVal;
      // The count before the increment must equal the row's number, so a batch has to come back as
      // 0, 1, 2 and so on. The point below therefore uses the count minus one.
      EXPECT_EQ(valueOf(row, 3).lVal, batches[batch]++);
      EXPECT_EQ(view(valueOf(row, 4).bstrVal), kLongText);
      EXPECT_EQ(pointsOf(query<IGeometry>(valueOf(row, 1).punkVal)), Points({WKSPoint(batch, batches[batch] - 1)}));
    }
    for (int32_t batch = first; batch <= last; ++batch) add(expected, batch);
    // The batch after the last confirmed one may be there if its commit had begun, but then with
    // all 20 rows, as add() expects. Found without that, it makes the comparison below fail.
    if (*committing > last && batches.contains(last + 1)) add(expected, last + 1);
    EXPECT_EQ(batches, expected);
    expectSound(folder.file());
  }
}

}  // namespace
}  // namespace vorn
