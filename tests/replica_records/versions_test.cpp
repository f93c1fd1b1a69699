// No workspace of the library has versions, so a stand-in adds them to a real one.
#include <vorn/versions.h>

#include "replica_records/replicas.h"
#include "support/forwarding.h"

namespace vorn::stored {
namespace {

class FoundVersion final : public Implements<FoundVersion, IVersionState, IWorkspaceVersion> {
 public:
  static constexpr ClassInfo about{.name = u"FoundVersion"};
  FoundVersion(bool isHidden, bool isObsolete, int& discards)
      : isHidden_(isHidden), isObsolete_(isObsolete), discards_(discards) {}
  HRESULT get_IsHidden(VARIANT_BOOL* isHidden) noexcept override { return answer(isHidden, isHidden_); }
  HRESULT get_IsObsolete(VARIANT_BOOL* isObsolete) noexcept override { return answer(isObsolete, isObsolete_); }
  HRESULT get_VersionName(BSTR* name) noexcept override { return answer(name, u"Found"); }
  HRESULT Discard() noexcept override { return store(discards_, discards_ + 1); }

 private:
  const bool isHidden_, isObsolete_;
  int& discards_;
};

class VersionedWorkspace final
    : public Implements<VersionedWorkspace, IVersionedWorkspace, IWorkspaceVersion, Extends<Forwarding<IWorkspace>>> {
 public:
  static constexpr ClassInfo about{.name = u"VersionedWorkspace"};
  using Implements::Implements;
  HRESULT get_DefaultVersion(IUnknown** version) noexcept override {
    return defaultResult == S_OK ? answer(version, inner_) : refuse<IVersionedWorkspace>(version, defaultResult);
  }
  HRESULT FindVersion(BSTR name, IUnknown** version) noexcept override {
    searched = view(name);
    return found ? answer(version, found) : refuse<IVersionedWorkspace>(version, error::DatasetNotFound);
  }
  HRESULT get_VersionName(BSTR* name) noexcept override { return answer(name, u"Mine"); }
  HRESULT Discard() noexcept override { return E_NOTIMPL; }

  HRESULT defaultResult = S_OK;
  Ref<IUnknown> found;
  std::u16string searched;
};

class ReplicaVersionTest : public testing::Test {
 protected:
  const Folder folder;
  const Ref<VersionedWorkspace> workspace =
      Ref<VersionedWorkspace>::adopt(new VersionedWorkspace(newWorkspace(folder.file())));
  const Ref<IReplica2> replica = create<IReplica2>(CLSID_Replica);
};

TEST_F(ReplicaVersionTest, FindsTheVersionThatCollectsItsChanges) {
  int discards = 0;
  const auto version = [&](bool isHidden, bool isObsolete) {
    return Ref<IUnknown>(make<FoundVersion, IVersionState>(isHidden, isObsolete, discards));
  };
  const struct {
    Ref<IUnknown> found;
    bool expected;
    int discards;
  } cases[] = {{nullptr, false, 0},
               {version(true, false), false, 0},
               {version(false, false), true, 0},
               {version(false, true), false, 1}};
  EXPECT_FALSE(ask(*replica, &IReplica2::get_HasReplicationChangesVersion));
  ASSERT_EQ(query<IReplicaImpl>(replica)->putref_Workspace(workspace->controlling()), S_OK);
  for (const auto& each : cases) {
    workspace->found = each.found;
    EXPECT_EQ(ask(*replica, &IReplica2::get_HasReplicationChangesVersion), flag(each.expected));
    EXPECT_EQ(discards, each.discards);
    EXPECT_EQ(lastError(), "") << "a missing version is no error";
  }
  EXPECT_EQ(workspace->searched, ask(*replica, &IReplica2::get_ReplicationChangesVersionName).view());
}

TEST_F(ReplicaVersionTest, AParentReplicaWorksOnTheWorkspacesVersion) {
  const auto record = newRecord();
  for (const bool isFlagged : {false, true}) {
    ASSERT_EQ(ask(*record, &IReplicaRecord::get_Description)->put_RoleFlag(flag(isFlagged)), S_OK);
    ASSERT_EQ(replica->InitFromRecord(record.get(), workspace->controlling()), S_OK) << lastError();
    EXPECT_EQ(ask(*replica, &IReplica::get_Version).view(), isFlagged ? u"Base" : u"Mine");
  }
  workspace->defaultResult = error::LockRefused;
  EXPECT_EQ(replica->InitFromRecord(create<IReplicaRecord>(CLSID_ReplicaRecord).get(), workspace->controlling()),
            error::LockRefused);
  EXPECT_EQ(ask(*replica, &IReplica::get_Name).view(), u"City");
}

}  // namespace
}  // namespace vorn::stored
