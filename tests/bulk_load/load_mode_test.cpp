// Load mode, and suspending the generation of ids.
#include <fstream>
#include <random>

#include "bulk_load/loading.h"
#include "framework/classes/uid_of.h"
#include "support/forwarding.h"
#include "support/full_disk.h"

namespace vorn::stored {
namespace {

class LoadModeTest : public LoadingTest {
 protected:
  // Counts the rows that another connection sees.
  int committedRows() const { return std::stoi(rowsIn(folder.file(), "SELECT count(*) FROM Numbers")[0]); }

  Ref<ITable> table = newNumbers(workspace);
};

TEST_F(LoadModeTest, AllKindsOfInsertsAreCommittedTogether) {
  LoadMode loading(table.get());
  insert(table, {{}, 1});
  ASSERT_EQ(createRow(table, {{}, 2})->Store(), S_OK);
  {
    LoadMode inner(table.get());
    RowPump pump(*fieldsOf(table), *table, RowPump::Ids::New);
    pump.pushAll(*search(table, where(u"OBJECTID < 3")));
    pump.flush();
    inner.finish();
  }
  EXPECT_EQ(count(table), 4);
  EXPECT_EQ(committedRows(), 0);
  loading.finish();
  EXPECT_EQ(committedRows(), 4);
  insert(table, {{}, 5});
  EXPECT_EQ(committedRows(), 5);
}

TEST_F(LoadModeTest, RowsThatWereBufferedBeforeAreCommittedToo) {
  const auto cursor = openInsert(table);
  ASSERT_EQ(cursor->InsertRow(newBuffer(table, {{}, 1}).get(), nullptr), S_OK) << lastError();
  LoadMode loading(table.get());
  EXPECT_EQ(cursor->Flush(), S_FALSE);
  loading.finish();
  EXPECT_EQ(committedRows(), 1);
}

// SQLite would write the pages that each insert saves to a temporary file if the library did not keep them in memory.
TEST_F(LoadModeTest, ManyShapesNeedFewWrites) {
  const auto writesSoFar = [] {
    std::ifstream counters("/proc/self/io");
    int64_t count = 0;
    for (std::string name; counters >> name >> count && name != "syscw:";) continue;
    return count;
  };
  const auto places =
      newTable(workspace, u"Places", newFields({idField(), newShapeField(u"Shape", vornGeometryPoint)}));
  const auto cursor = openInsert(places);
  const auto buffer = ask(*places, &ITable::CreateRowBuffer);
  constexpr int kRows = 20000;
  std::mt19937 random(1);
  const int64_t before = writesSoFar();
  ASSERT_GT(before, 0);
  for (int i = 0; i < kRows; ++i) {
    setValue(buffer, 1, point(random() % 100000, random() % 100000));
    ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
  }
  ASSERT_EQ(cursor->Flush(), S_OK);
  EXPECT_LT(writesSoFar() - before, kRows);
}

TEST_F(LoadModeTest, ReleasingTheTableCommits) {
  ASSERT_EQ(query<ITableLoadMode>(table)->put_LoadMode(VARIANT_TRUE), S_OK);
  insert(table, {{}, 1});
  table = nullptr;
  EXPECT_EQ(committedRows(), 1);
}

TEST_F(LoadModeTest, TheClientsTransactionDecides) {
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  LoadMode loading(table.get());
  insert(table, {{}, 1});
  loading.finish();
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(count(table), 0);
}

TEST_F(LoadModeTest, RowsThatAnotherWriteFailedToCommitAreReported) {
  const auto mode = query<ITableLoadMode>(table);
  ASSERT_EQ(mode->put_LoadMode(VARIANT_TRUE), S_OK);
  insert(table, {{}, 1});
  {
    const FullDisk full(0);
    ASSERT_EQ(workspace->ExecuteSQL(BString(u"CREATE TABLE Other (A)")), error::DatabaseError);
  }
  EXPECT_EQ(createRow(table, {{}, 2})->Store(), error::DatabaseError);
  EXPECT_EQ(mode->put_LoadMode(VARIANT_FALSE), error::DatabaseError);
  insert(table, {{}, 3});
  EXPECT_EQ(committedRows(), 1);
}

// A host's own row class, which adds nothing.
class HostRow final : public Implements<HostRow, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"C1D7A0E4-35B8-4F92-8E6D-90A2B47F13C5"}, .name = u"HostRow"};
  HostRow() : Implements(CLSID_Object) {}
};

TEST_F(LoadModeTest, AServerTableKeepsGivenIdsWhileGenerationIsSuspended) {
  EXPECT_FALSE(query<IObjectIdGeneration>(table));
  static constexpr ClassRow kRows[] = {{u"HostRow", HostRow::about.clsid, classMaker<HostRow>}};
  const ObjectMap map(kRows);
  const auto server = newWorkspace(folder.file("server.db"), CLSID_ServerWorkspaceFactory);
  for (const auto& [name, rowClass] : {std::pair(u"Usual", CLSID_Object), {u"Hosted", HostRow::about.clsid}}) {
    const auto served = newTable(server, name, ask(*table, &ITable::get_Fields), uidOf(rowClass));
    const auto objectIds = query<IObjectIdGeneration>(served);
    const auto globalIds = query<IGlobalIdGeneration>(served);
    const auto insertWithIds = [&](int64_t id) {
      const auto buffer = newBuffer(served, {});
      EXPECT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(id), S_OK);
      EXPECT_EQ(query<IRowBufferImpl>(buffer)->PutDesignatedGuid(BString(kSomeGlobalId)), S_OK);
      Variant oid;
      EXPECT_EQ(openInsert(served)->InsertRow(buffer.get(), oid.out()), S_OK) << lastError();
      return std::pair(oid.lVal, view(valueOf(getRow(served, oid.lVal), 2).bstrVal) == kSomeGlobalId);
    };
    EXPECT_EQ(objectIds->SuspendObjectIds(BString(u"Number")), error::FieldNotFound);
    EXPECT_EQ(insertWithIds(40), std::pair(1, false));
    ASSERT_EQ(objectIds->SuspendObjectIds(BString(u"objectid")), S_OK);
    EXPECT_EQ(insertWithIds(40), std::pair(40, rowClass != CLSID_Object));
    ASSERT_EQ(globalIds->SuspendGlobalIds(BString(u"GlobalID")), S_OK);
    EXPECT_EQ(insertWithIds(30), std::pair(30, true));
    ASSERT_EQ(objectIds->ResumeObjectIds(BString(u"OBJECTID"), nullptr), S_OK);
    ASSERT_EQ(globalIds->ResumeGlobalIds(BString(u"GlobalID")), S_OK);
    EXPECT_EQ(insertWithIds(20), std::pair(41, false));
  }
}

}  // namespace
}  // namespace vorn::stored
