#include <fmt/format.h>

#include <vorn/dataset_registration.h>
#include <vorn/table_naming.h>

#include "framework/cloning/cloning.h"
#include "replica_records/replicas.h"
#include "storage/roads.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

// Makes every lookup in the system tables fail.
struct Unreadable : Overlay<IWorkspaceTableNaming> {
  using Overlay::Overlay;
  HRESULT GetSystemTableName(BSTR, BSTR*) noexcept override { return error::DatabaseError; }
  HRESULT QualifyDatasetName(BSTR, BSTR*) noexcept override { return error::DatabaseError; }
  HRESULT IsOwner(BSTR, VARIANT_BOOL*) noexcept override { return error::DatabaseError; }
  HRESULT get_UpperFunctionName(BSTR*) noexcept override { return error::DatabaseError; }
  HRESULT TableExists(BSTR, VARIANT_BOOL*) noexcept override { return error::DatabaseError; }
};

class ReplicaFillTest : public testing::Test {
 protected:
  // Stores the record, and returns the replica that the workspace makes of it.
  Ref<IReplica3> listed(const Ref<IReplicaRecord3>& record) {
    EXPECT_EQ(replicas->AddReplicaRecord(record.get()), S_OK) << lastError();
    Ref<IEnumReplica> all;
    EXPECT_EQ(replicas->get_Replicas(all.out()), S_OK) << lastError();
    const auto listed = itemsOf(all);
    return listed.empty() ? nullptr : query<IReplica3>(listed.back());
  }
  // For example "Streets=1 Junctions=2", with the ids.
  static std::string namesIn(const Ref<IEnumReplicaDataset>& datasets) {
    std::string names;
    for (const auto& dataset : itemsOf(datasets))
      names +=
          fmt::format("{}{}={}", names.empty() ? "" : " ", toUtf8(ask(*dataset, &IReplicaDataset::get_Name).view()),
                      ask(*dataset, &IReplicaDataset::get_DatasetID));
    return names;
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IWorkspaceReplicas> replicas = query<IWorkspaceReplicas>(workspace);
};

TEST_F(ReplicaFillTest, AStoredReplicaHasTheValuesOfItsRecord) {
  const Roads roads(workspace);
  const auto record = newRecord();
  const auto replica = listed(record);
  ASSERT_TRUE(replica);
  const auto impl = query<IReplicaImpl>(replica);
  EXPECT_GT(ask(*record, &IReplicaRecord::get_ReplicaID), 0);
  EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaID), ask(*record, &IReplicaRecord::get_ReplicaID));

  int16_t number = 0;
  for (const auto getter : {&IReplica2::get_Value1, &IReplica2::get_Value2, &IReplica2::get_Value3,
                            &IReplica2::get_Value4, &IReplica2::get_Value5, &IReplica2::get_Value6})
    EXPECT_EQ(ask(*replica, getter), ++number);
  EXPECT_EQ(ask(*impl, &IReplicaImpl::get_Value7), ++number);
  for (const auto getter :
       {&IReplicaImpl::get_ShortValue1, &IReplicaImpl::get_ShortValue2, &IReplicaImpl::get_ShortValue3})
    EXPECT_EQ(ask(*impl, getter), ++number);
  for (const auto getter :
       {&IReplicaImpl::get_VariantValue1, &IReplicaImpl::get_VariantValue2, &IReplicaImpl::get_VariantValue3,
        &IReplicaImpl::get_VariantValue4, &IReplicaImpl::get_VariantValue5})
    EXPECT_TRUE(equalValues(ask(*impl, getter), Variant(++number))) << number;
  EXPECT_EQ(ask(*impl, &IReplicaImpl::get_Value64), 5'000'000'000);

  const std::pair<BString, const char*> texts[] = {
      {ask(*replica, &IReplica::get_Name), "City"},
      {ask(*replica, &IReplica::get_Version), "Base"},
      {ask(*replica, &IReplica::get_ReplicaGuid), "92008893-9E26-46EB-BAF7-FDF8BEAC848E"},
      {ask(*replica, &IReplica2::get_ConnectionInfo), "DATABASE=/data/city.db;USER=<&>"},
      {ask(*impl, &IReplicaImpl::get_Text1), "first"},
      {ask(*impl, &IReplicaImpl::get_Text2), "second"}};
  for (const auto& [text, expected] : texts) EXPECT_EQ(toUtf8(text.view()), expected);
  EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaDate), 45366.5);
  EXPECT_TRUE(query<IStringArray>(ask(*impl, &IReplicaImpl::get_ObjectValue)));
  EXPECT_TRUE(ask(*impl, &IReplicaImpl::get_ObjectOption3));
  const auto name = ask(*replica, &IReplica::get_WorkspaceName);
  ASSERT_TRUE(name);
  EXPECT_EQ(ask(*name, &IWorkspaceName::get_Type), vornLocalDatabaseWorkspace);

  EXPECT_EQ(ask(*impl, &IReplicaImpl::get_Workspace), workspace);
  const auto log = ask(*replica, &IReplica2::get_ReplicaLog);
  Ref<IReplicaLog> event;
  EXPECT_EQ(log->Next(event.out()), S_FALSE);
}

TEST_F(ReplicaFillTest, ListsDatasetsOfEveryKindWithTheirIds) {
  const Roads roads(workspace);
  const auto record = create<IReplicaRecord3>(CLSID_ReplicaRecord);
  addDataset(*record, u"Roads", vornDTFeatureDataset);
  addDataset(*record, u"Streets", vornDTFeatureClass);
  addDataset(*record, u"StreetJunctions", vornDTRelationshipClass);
  addDataset(*record, u"Junctions", vornDTFeatureClass)->put_IsMember(VARIANT_TRUE);
  addDataset(*record, u"RoadNetwork", vornDTGeometricNetwork);
  addDataset(*record, u"RoadTopology", vornDTTopology);
  addDataset(*record, u"Dropped", vornDTTable);
  addDataset(*record, u"Elsewhere", vornDTTable)->put_DatasetID(77);
  addDataset(*record, u"Unknown", vornDatasetType{9});
  const auto replica = listed(record);
  ASSERT_TRUE(replica);
  const auto withId = [](const char* name, const auto& dataset) {
    return fmt::format("{}={} ", name,
                       ask(*query<IDatasetRegistration>(dataset), &IDatasetRegistration::get_RegistrationID));
  };
  const std::string container = withId("Roads", roads.dataset), junctions = withId("Junctions", roads.junctions);
  const std::string others = withId("Streets", roads.streets) + withId("StreetJunctions", roads.relationshipClass);
  const std::string groups = withId("RoadNetwork", roads.network) + withId("RoadTopology", roads.topology);
  EXPECT_EQ(namesIn(ask(*query<IReplicaImpl>(replica), &IReplicaImpl::get_AllDatasets)),
            container + others + junctions + groups + "Elsewhere=77 Unknown=-1");
  EXPECT_EQ(namesIn(ask(*replica, &IReplica2::get_IncludedDatasets)),
            container + others + groups + "Elsewhere=77 Unknown=-1");
  EXPECT_EQ(namesIn(ask(*replica, &IReplica::get_ReplicaDatasets)), others + "Elsewhere=77")
      << "a description has only tables and relationship classes";
}

// The record comes from another workspace, which has the first names.
TEST_F(ReplicaFillTest, TheDefaultParserLooksUpEveryDatasetByItsSecondName) {
  const Roads roads(workspace);
  const auto record = create<IReplicaRecord3>(CLSID_ReplicaRecord);
  const auto dataset = addDataset(*record, u"city.gis.Trees", vornDTFeatureClass);
  ASSERT_EQ(dataset->put_SecondName(BString(u"main.Streets")), S_OK);
  ASSERT_EQ(dataset->put_DatasetID(77), S_OK);
  addDataset(*record, u"Dropped", vornDTTable)->put_DatasetID(78);
  const auto replica = create<IReplicaImpl>(CLSID_Replica);
  ASSERT_EQ(replica->InitFromRecord(record.get(), workspace.get(), 1, VARIANT_TRUE), S_OK) << lastError();
  const auto all = ask(*replica, &IReplicaImpl::get_AllDatasets);
  EXPECT_EQ(namesIn(all), fmt::format("Trees={}", ask(*roads.streets, &IFeatureClass::get_FeatureClassID)));
  ASSERT_EQ(all->Reset(), S_OK);
  const auto found = ask(*all, &IEnumReplicaDataset::Next);
  EXPECT_EQ(ask(*found, &IReplicaDataset::get_Owner).view(), u"gis");
  EXPECT_EQ(ask(*found, &IReplicaDataset::get_Database).view(), u"city");
}

TEST_F(ReplicaFillTest, TheRoleFollowsFromTheRecord) {
  constexpr struct {
    int32_t role;
    VARIANT_BOOL flag;
    int32_t expected;
  } kCases[] = {{0, VARIANT_FALSE, 1}, {0, VARIANT_TRUE, 4}, {1, VARIANT_FALSE, 2}, {1, VARIANT_TRUE, 8}};
  const auto replica = create<IReplica2>(CLSID_Replica);
  for (const auto& each : kCases) {
    const auto record = create<IReplicaRecord3>(CLSID_ReplicaRecord);
    const Variant date(u"2024-03-15");
    ASSERT_EQ(record->put_Role(each.role), S_OK);
    ASSERT_EQ(record->put_ReplicaDate(&date), S_OK);
    ASSERT_EQ(ask(*record, &IReplicaRecord::get_Description)->put_RoleFlag(each.flag), S_OK);
    ASSERT_EQ(replica->InitFromRecord(record.get(), workspace.get()), S_OK) << lastError();
    EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaRole), each.expected);
    EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaDate), 0) << "only a VT_DATE is a date";
  }
}

TEST_F(ReplicaFillTest, AFailureLeavesTheReplicaAsItWas) {
  const auto record = create<IReplicaRecord3>(CLSID_ReplicaRecord);
  ASSERT_EQ(record->put_Name(BString(u"First")), S_OK);
  ASSERT_EQ(record->put_ConnectionString(BString(u"DATABASE=first.db")), S_OK);
  const auto replica = create<IReplica2>(CLSID_Replica);
  ASSERT_EQ(replica->InitFromRecord(record.get(), workspace.get()), S_OK) << lastError();
  EXPECT_EQ(replica->InitFromRecord(nullptr, workspace.get()), E_POINTER);
  EXPECT_EQ(replica->InitFromRecord(record.get(), nullptr), E_POINTER);
  EXPECT_EQ(replica->InitFromRecord(workspace.get(), workspace.get()), E_NOINTERFACE);
  {
    const auto other = create<IReplicaRecord3>(CLSID_ReplicaRecord);
    addDataset(*other, u"Streets", vornDTTable);
    const Unreadable failing(workspace);
    EXPECT_EQ(query<IReplicaImpl>(replica)->InitFromRecord(other.get(), workspace.get(), 0, VARIANT_FALSE),
              error::DatabaseError)
        << "the dataset is not missing";
  }
  EXPECT_EQ(ask(*replica, &IReplica::get_Name).view(), u"First");

  // A second record replaces everything, also what it does not have.
  ASSERT_EQ(replica->InitFromRecord(create<IReplicaRecord>(CLSID_ReplicaRecord).get(), workspace.get()), S_OK);
  EXPECT_TRUE(ask(*replica, &IReplica::get_Name).empty());
  EXPECT_TRUE(ask(*replica, &IReplica2::get_ConnectionInfo).empty());
}

}  // namespace
}  // namespace vorn::stored
