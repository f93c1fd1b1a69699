#include <vorn/system_tables.h>

#include "framework/cloning/cloning.h"
#include "replica_records/replicas.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

class ReplicaLogTest : public testing::Test {
 protected:
  ReplicaLogTest() {
    run("INSERT INTO GDB_ReplicaLog VALUES "
        "(5, 3, 1, 0, '2024-03-01 08:00:00', 10, 20, 30), (9, 3, 2, -5, '2024-03-15 12:00:00', 11, 21, 31),"
        "(7, 3, NULL, NULL, '2024-03-15 11:59:59', 12, 22, 32), (8, 4, 1, 0, '2024-03-20', 0, 0, 0)");
    EXPECT_EQ(query<IReplicaEdit>(replica)->put_ReplicaID(3), S_OK);
    EXPECT_EQ(query<IReplicaImpl>(replica)->putref_Workspace(workspace.get()), S_OK);
  }
  void run(const char* sql) { ASSERT_EQ(workspace->ExecuteSQL(BString(toUtf16(sql))), S_OK) << lastError(); }

  static std::vector<int32_t> idsIn(const Ref<IEnumReplicaLog>& log) {
    std::vector<int32_t> ids;
    for (const auto& event : itemsOf(log)) ids.push_back(ask(*event, &IReplicaLog::get_LogID));
    return ids;
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IReplica2> replica = create<IReplica2>(CLSID_Replica);
};

using Ids = std::vector<int32_t>;

TEST_F(ReplicaLogTest, ListsTheEventsOfTheReplicaFromTheLatestOn) {
  const auto log = ask(*replica, &IReplica2::get_ReplicaLog);
  Ref<IReplicaLog> event;
  ASSERT_EQ(log->Next(event.out()), S_OK);
  const std::pair<decltype(&IReplicaLog::get_LogID), int32_t> expected[] = {
      {&IReplicaLog::get_LogID, 9},      {&IReplicaLog::get_ReplicaID, 3},       {&IReplicaLog::get_Event, 2},
      {&IReplicaLog::get_ErrorCode, -5}, {&IReplicaLog::get_SourceBeginGen, 11}, {&IReplicaLog::get_SourceEndGen, 21},
      {&IReplicaLog::get_TargetGen, 31}};
  for (const auto& [getter, value] : expected) EXPECT_EQ(ask(*event, getter), value);
  Variant date(u"a string that the getter must free");
  ASSERT_EQ(event->get_Date(&date), S_OK);
  EXPECT_TRUE(equalValues(date, Variant::ofDate(45366.5)));

  EXPECT_EQ(idsIn(log), (Ids{7, 5}));
  EXPECT_EQ(log->Next(event.out()), S_FALSE);
  EXPECT_FALSE(event);
}

TEST_F(ReplicaLogTest, ADateLimitsTheNextSearch) {
  const auto log = ask(*replica, &IReplica2::get_ReplicaLog);
  const Variant noon = Variant::ofDate(45366.5), text(u"2024-03-15 12:00:00");
  ASSERT_EQ(log->put_FromDate(&noon), S_OK);
  EXPECT_EQ(idsIn(log), (Ids{9, 7, 5}));
  ASSERT_EQ(log->Reset(), S_OK) << lastError();
  EXPECT_EQ(idsIn(log), Ids{9});
  ASSERT_EQ(log->put_FromDate(&text), S_OK);
  ASSERT_EQ(log->Reset(), S_OK);
  EXPECT_EQ(idsIn(log), (Ids{9, 7, 5}));
}

TEST_F(ReplicaLogTest, ReturnsFailures) {
  const auto log = ask(*replica, &IReplica2::get_ReplicaLog);
  Ref<IReplicaLog> event;
  run("UPDATE GDB_ReplicaLog SET Event = 3000000000 WHERE ID = 9");
  ASSERT_EQ(log->Reset(), S_OK);
  EXPECT_LT(log->Next(event.out()), 0);
  EXPECT_FALSE(event);
  run("DELETE FROM GDB_ReplicaLog");  // ends the search, which would keep an older state of the file
  runAsOtherTool(folder.file(), "DROP TABLE GDB_ReplicaLog");
  Ref<IEnumReplicaLog> none;
  EXPECT_EQ(replica->get_ReplicaLog(none.out()), error::TableNotFound);
  EXPECT_EQ(log->Reset(), error::TableNotFound);
  EXPECT_EQ(create<IReplica2>(CLSID_Replica)->get_ReplicaLog(none.out()), E_FAIL);
  EXPECT_FALSE(none);
}

}  // namespace
}  // namespace vorn::stored
