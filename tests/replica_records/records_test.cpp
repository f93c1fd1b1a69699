#include <vorn/versions.h>

#include "framework/cloning/cloning.h"
#include "replica_records/replicas.h"
#include "storage/rows.h"
#include "support/slots.h"

namespace vorn::stored {
namespace {

class ReplicaRecordTest : public testing::Test {
 protected:
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IWorkspaceReplicas> replicas = query<IWorkspaceReplicas>(workspace);
};

TEST_F(ReplicaRecordTest, AWorkspaceStoresRecords) {
  const auto record = newRecord(), second = newRecord();  // they have the same name
  ASSERT_EQ(replicas->AddReplicaRecord(record.get()), S_OK) << lastError();
  ASSERT_EQ(replicas->AddReplicaRecord(second.get()), S_OK) << lastError();
  const auto all = ask(*replicas, &IWorkspaceReplicas::get_ReplicaRecords);
  Ref<IReplicaRecord> stored;
  ASSERT_EQ(all->Next(stored.out()), S_OK);
  EXPECT_TRUE(equalObjects(saved(stored.get()).get(), saved(record.get()).get()));
  ASSERT_EQ(all->Next(stored.out()), S_OK);
  EXPECT_EQ(ask(*stored, &IReplicaRecord::get_ReplicaID), ask(*second, &IReplicaRecord::get_ReplicaID));
  EXPECT_EQ(all->Next(stored.out()), S_FALSE);

  const auto datasets = openTable(workspace, u"vorn_ReplicaDatasets");
  const std::string id = std::to_string(ask(*record, &IReplicaRecord::get_ReplicaID));
  EXPECT_EQ(count(datasets, where(toUtf16("DatasetType = 5 AND DatasetID = -1 AND ReplicaID = " + id))), 1);
  EXPECT_EQ(replicas->AddReplicaRecord(nullptr), E_POINTER);
}

TEST_F(ReplicaRecordTest, APasswordIsStoredEncrypted) {
  const auto record = newRecord();
  ASSERT_EQ(record->put_ConnectionString(BString(u"DATABASE=a.db;PASSWORD=sesame")), S_OK);
  EXPECT_EQ(ask(*record, &IReplicaRecord::get_ConnectionString).view().find(u"sesame"), std::u16string::npos);
}

TEST_F(ReplicaRecordTest, ADamagedRecordIsAnError) {
  ASSERT_EQ(replicas->AddReplicaRecord(newRecord().get()), S_OK);
  runAsOtherTool(folder.file(), "UPDATE vorn_Replicas SET Definition = substr(Definition, 1, 100)");
  Ref<IEnumReplica> listed;
  Ref<IEnumReplicaRecord> records;
  EXPECT_EQ(replicas->get_ReplicaRecords(records.out()), error::DatabaseError);
  EXPECT_EQ(replicas->get_Replicas(listed.out()), error::DatabaseError);
  EXPECT_FALSE(listed);
}

// Compiled clients call these methods by position, and some of the slots before them are unused.
TEST(ReplicaSlotsTest, MethodsKeepTheirVtableSlots) {
  EXPECT_EQ(slotOf(&IReplica3::put_HasVariantValues), 27);
  EXPECT_EQ(slotOf(&IReplicaEdit2::put_ConnectionString), 19);
  EXPECT_EQ(slotOf(&IReplicaImpl::get_Value8), 47);
  EXPECT_EQ(slotOf(&IReplicaDatasetRecord::get_RelationshipClassValue), 18);
  EXPECT_EQ(slotOf(&IReplicaDatasetRecord2::get_FilterInteger), 32);
  EXPECT_EQ(slotOf(&IReplicaDescriptionRecord::get_Datasets), 13);
  EXPECT_EQ(slotOf(&IReplicaDescriptionRecord2::get_BooleanOption13), 18);
  EXPECT_EQ(slotOf(&IReplicaDescriptionRecordOptions::get_IntegerOption2), 17);
  EXPECT_EQ(slotOf(&IReplicaDescriptionRecordOptions::get_ObjectOption3), 25);
  EXPECT_EQ(slotOf(&IReplicaRecord::get_Value5), 31);
  EXPECT_EQ(slotOf(&IReplicaRecord2::get_ShortValue2), 45);
  EXPECT_EQ(slotOf(&IReplicaRecord3::get_Value7), 59);
  EXPECT_EQ(slotOf(&IReplicaRecord3::get_ObjectOption3), 65);
  EXPECT_EQ(slotOf(&IVersionedWorkspace::FindVersion), 5);
  EXPECT_EQ(slotOf(&IWorkspaceVersion::Discard), 12);
  EXPECT_EQ(slotOf(&IVersionState::get_IsObsolete), 26);
}

}  // namespace
}  // namespace vorn::stored
