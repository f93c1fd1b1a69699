#include <vorn/workspace_name.h>

#include "framework/cloning/cloning.h"
#include "replica_records/replicas.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

class ReplicaTest : public testing::Test {
 protected:
  static Ref<IReplica3> newReplica() { return create<IReplica3>(CLSID_Replica); }

  const Ref<IReplica3> replica = newReplica();
  const Ref<IReplicaEdit2> edit = query<IReplicaEdit2>(replica);
  const Ref<IReplicaImpl> impl = query<IReplicaImpl>(replica);
};

TEST_F(ReplicaTest, SomeSettersRefuseValues) {
  EXPECT_EQ(edit->put_ReplicaID(5), S_OK);
  EXPECT_EQ(edit->put_ReplicaID(6), error::NotSupported);
  EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaID), 5);
  EXPECT_EQ(impl->put_ReplicaID(6), S_OK);
  EXPECT_EQ(ask(*replica, &IReplica::get_ReplicaID), 6);

  EXPECT_EQ(edit->put_AuxiliaryID(0), S_OK);
  EXPECT_EQ(edit->put_ReplicaRole(15), E_INVALIDARG);
  EXPECT_EQ(edit->put_ReplicaRole(2), S_OK);
  EXPECT_EQ(edit->put_AuxiliaryID(1), E_INVALIDARG);
  EXPECT_EQ(ask(*replica, &IReplica::get_AuxiliaryID), 0);
  EXPECT_EQ(edit->put_AuxiliaryID(-1), S_OK);

  EXPECT_EQ(edit->putref_IncludedDatasets(nullptr), E_POINTER);
  EXPECT_EQ(impl->put_IntegerOption1(1), E_POINTER) << "there is no description";
}

TEST_F(ReplicaTest, AConnectionStringNeverShowsItsPassword) {
  const auto connectionOf = [](const Ref<IReplica3>& replica) {
    return toUtf8(ask(*replica, &IReplica2::get_ConnectionInfo).view());
  };
  EXPECT_EQ(connectionOf(replica), "");
  ASSERT_EQ(edit->put_ConnectionString(BString(u"DATABASE=/data/a.db; PASSWORD=\"open;sesame\"")), S_OK);
  const std::string stored = connectionOf(replica);
  EXPECT_TRUE(stored.starts_with("DATABASE=/data/a.db;PASSWORD=")) << stored;
  EXPECT_EQ(stored.find("sesame"), stored.npos);
  EXPECT_EQ(edit->put_ConnectionString(BString(u"no properties")), E_INVALIDARG);
  EXPECT_EQ(connectionOf(replica), stored);

  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  const auto name = query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
  const auto properties = ask(*name, &IWorkspaceName::get_ConnectionProperties);
  const Variant password(u"sesame");
  ASSERT_EQ(properties->SetProperty(BString(u"PASSWORD"), &password), S_OK);
  ASSERT_EQ(name->put_ConnectionProperties(properties.get()), S_OK);
  const auto named = newReplica();
  ASSERT_EQ(query<IReplicaEdit>(named)->putref_WorkspaceName(name.get()), S_OK);
  EXPECT_EQ(connectionOf(named).find("sesame"), std::string::npos);

  // Another replica finds the workspace by the string.
  const auto record = create<IReplicaRecord>(CLSID_ReplicaRecord);
  ASSERT_EQ(record->put_ConnectionString(ask(*named, &IReplica2::get_ConnectionInfo)), S_OK);
  ASSERT_EQ(replica->InitFromRecord(record.get(), workspace.get()), S_OK) << lastError();
  const auto found = ask(*replica, &IReplica::get_WorkspaceName);
  ASSERT_TRUE(found);
  EXPECT_EQ(ask(*found, &IWorkspaceName::get_Type), ask(*name, &IWorkspaceName::get_Type));
  EXPECT_TRUE(equalObjects(ask(*found, &IWorkspaceName::get_ConnectionProperties).get(), properties.get()));
}

TEST_F(ReplicaTest, CopiesAnotherReplicaButNotItself) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto description = create<IReplicaDescription>(CLSID_ReplicaDescription);
  const Variant value(u"value");
  ASSERT_EQ(edit->put_ReplicaID(5), S_OK);
  ASSERT_EQ(edit->put_Name(BString(u"Streets")), S_OK);
  ASSERT_EQ(edit->putref_Description(description.get()), S_OK);
  ASSERT_EQ(edit->put_ConnectionString(BString(u"DATABASE=a.db")), S_OK);
  ASSERT_EQ(edit->put_Value4(4), S_OK);
  ASSERT_EQ(edit->put_Value5(6), S_OK);
  ASSERT_EQ(impl->put_VariantValue1(&value), S_OK);
  ASSERT_EQ(impl->putref_Workspace(workspace.get()), S_OK);

  EXPECT_EQ(edit->CopyFrom(nullptr), E_POINTER);
  EXPECT_EQ(edit->CopyFrom(replica.get()), S_OK);
  EXPECT_EQ(ask(*replica, &IReplica::get_Description), description);

  for (const bool copiesAll : {false, true}) {
    ASSERT_EQ(edit->put_ReplicaRole(copiesAll ? 1 : 4), S_OK);
    ASSERT_EQ(replica->put_HasVariantValues(flag(copiesAll)), S_OK);
    const auto copy = newReplica();
    const auto copyReplica = [&] { return query<IReplicaEdit2>(copy)->CopyFrom(replica.get()); };
    ASSERT_EQ(withFailingMemory(copyReplica), S_OK);
    EXPECT_EQ(ask(*copy, &IReplica::get_ReplicaID), -1);
    EXPECT_EQ(ask(*copy, &IReplica::get_Name).view(), u"Streets");
    EXPECT_EQ(ask(*copy, &IReplica::get_Description), description);
    EXPECT_EQ(ask(*copy, &IReplica2::get_ConnectionInfo).view(), u"DATABASE=a.db");
    EXPECT_EQ(ask(*copy, &IReplica2::get_Value4), copiesAll ? 4 : 0);
    EXPECT_EQ(ask(*copy, &IReplica2::get_Value5), 6);
    EXPECT_TRUE(equalValues(ask(*query<IReplicaImpl>(copy), &IReplicaImpl::get_VariantValue1),
                            copiesAll ? value : Variant::null()));
    EXPECT_EQ(ask(*query<IReplicaImpl>(copy), &IReplicaImpl::get_Workspace), workspace);
  }
}

}  // namespace
}  // namespace vorn::stored
