/*
 * Exercises application locks through IAutoAppLock objects that compete for resources in a
 * workspace file, within one process and across two. The usual path is a fresh folder, a workspace
 * in it, a lock object bound by Init, and then a start whose HRESULT tells whether the lock was
 * granted or refused. Lock objects compete even when they share one workspace object, so most
 * conflicts need no second process. Where a second process is used, its creation before or after
 * the first lock decides what it starts with.
 */
#include <vorn/application_locks.h>

#include "support/other_process.h"
#include "support/overlay.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

constexpr auto kEditing = vornApplockType{1}, kPosting = vornApplockType{2};
constexpr Guid kRoads{"5A9C1D10-0000-4000-8000-0000000000A1"}, kRivers{"5A9C1D10-0000-4000-8000-0000000000A2"};

Ref<IAutoAppLock> locksOn(const Ref<IWorkspace>& workspace) {
  const auto locks = create<IAutoAppLock>(CLSID_AutoAppLock);
  EXPECT_EQ(locks->Init(workspace.get()), S_OK);
  return locks;
}
// Does not wait by default, so a conflict comes back as LockRefused instead of blocking the test.
HRESULT lockRoads(const Ref<IAutoAppLock>& locks, vornApplockMode mode, VARIANT_BOOL wait = VARIANT_FALSE) {
  return locks->StartApplock(kEditing, mode, kRoads, 1, wait);
}

TEST(AutoAppLockTest, ConflictsOnlyOnTheSameResource) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto holder = locksOn(workspace), other = locksOn(workspace);
  // The second Init succeeds but does not rebind: the conflicts below arise only if holder still
  // locks in the first workspace.
  ASSERT_EQ(holder->Init(newWorkspace(folder.file("ignored.db")).get()), S_OK);
  ASSERT_EQ(lockRoads(holder, vornApplockExclusive), S_OK);
  ASSERT_EQ(holder->StartApplockOnVersion(kPosting, vornApplockExclusive, 7), S_OK);

  EXPECT_EQ(lockRoads(other, vornApplockShared), error::LockRefused);
  EXPECT_EQ(other->StartApplockOnVersion(kPosting, vornApplockShared, 7), error::LockRefused);
  // Each of these four starts differs from a held lock in just one part, such as 8 against 7, and
  // that is enough to avoid a conflict.
  EXPECT_EQ(other->StartApplockOnVersion(kPosting, vornApplockExclusive, 8), S_OK);
  EXPECT_EQ(other->StartApplock(kPosting, vornApplockExclusive, kRoads, 1, VARIANT_FALSE), S_OK);
  EXPECT_EQ(other->StartApplock(kEditing, vornApplockExclusive, kRivers, 1, VARIANT_FALSE), S_OK);
  EXPECT_EQ(other->StartApplock(kEditing, vornApplockExclusive, kRoads, 2, VARIANT_FALSE), S_OK);

  ASSERT_EQ(holder->StopApplock(kEditing, vornApplockExclusive), S_OK);
  EXPECT_EQ(holder->StopApplock(kEditing, vornApplockExclusive), S_OK) << "nothing to stop";
  EXPECT_EQ(lockRoads(other, vornApplockExclusive), S_OK);
  // Stopping the kEditing lock leaves the holder's kPosting lock in force.
  EXPECT_EQ(other->StartApplockOnVersion(kPosting, vornApplockShared, 7), error::LockRefused);
}

TEST(AutoAppLockTest, ASharedLockCanBeUpgradedAndOutlastsTheUpgrade) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  auto holder = locksOn(workspace), reader = locksOn(workspace);
  ASSERT_EQ(lockRoads(holder, vornApplockShared), S_OK);
  ASSERT_EQ(lockRoads(reader, vornApplockShared), S_OK);
  EXPECT_EQ(lockRoads(holder, vornApplockExclusive), error::LockRefused);
  // Replacing the object drops the old reader and its shared lock, which was all that blocked the
  // upgrade.
  reader = locksOn(workspace);
  ASSERT_EQ(lockRoads(holder, vornApplockExclusive), S_OK);
  EXPECT_EQ(lockRoads(reader, vornApplockShared), error::LockRefused);
  ASSERT_EQ(holder->StopApplock(kEditing, vornApplockExclusive), S_OK);
  // The holder is back to its shared lock, so an exclusive start fails while a shared one
  // succeeds.
  EXPECT_EQ(lockRoads(reader, vornApplockExclusive), error::LockRefused);
  EXPECT_EQ(lockRoads(reader, vornApplockShared), S_OK);
}

TEST(AutoAppLockTest, AnotherProcessIsRefusedUntilTheHolderIsKilled) {
  const Folder folder;
  Ref<IAutoAppLock> locks;
  // Created while locks is still null, so the other process opens the file itself on the first
  // request and keeps that lock object for the second.
  const OtherProcess other([&](int) {
    if (!locks) locks = locksOn(openWorkspace(folder.file()));
    return lockRoads(locks, vornApplockExclusive);
  });
  locks = locksOn(newWorkspace(folder.file()));
  ASSERT_EQ(lockRoads(locks, vornApplockExclusive), S_OK);
  EXPECT_EQ(other.ask(0), error::LockRefused);
  ASSERT_EQ(locks->StopApplock(kEditing, vornApplockExclusive), S_OK);
  ASSERT_EQ(other.ask(0), S_OK);
  EXPECT_EQ(lockRoads(locks, vornApplockExclusive), error::LockRefused);
  other.kill();
  // Waits, so the result does not hang on the dead process's lock being gone the moment kill
  // returns.
  EXPECT_EQ(lockRoads(locks, vornApplockExclusive, VARIANT_TRUE), S_OK);
}

TEST(AutoAppLockTest, AForkedProcessDoesNotKeepTheLocks) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  auto holder = locksOn(workspace);
  ASSERT_EQ(lockRoads(holder, vornApplockExclusive), S_OK);
  // Started while the lock is held and alive until the test ends, so a lock kept by the child
  // would make the last start fail.
  const OtherProcess idle([](int) { return S_OK; });
  holder = nullptr;
  EXPECT_EQ(lockRoads(locksOn(workspace), vornApplockExclusive), S_OK);
}

// A host's workspace that reports a success without a holder.
struct WithoutHolder : Overlay<IWorkspaceApplocks> {
  using Overlay::Overlay;
  HRESULT CreateApplockHolder(IApplockHolder** holder) noexcept override { return clearOut(holder); }
};

TEST(AutoAppLockTest, NeedsAWorkspaceAndAKnownMode) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  EXPECT_EQ(lockRoads(create<IAutoAppLock>(CLSID_AutoAppLock), vornApplockShared), E_UNEXPECTED);
  // Init accepts a null workspace, and the failure appears only when a lock is started.
  EXPECT_EQ(lockRoads(locksOn(nullptr), vornApplockShared), error::NotSupported);
  EXPECT_EQ(lockRoads(locksOn(workspace), vornApplockMode{2}), E_INVALIDARG);
  const WithoutHolder other(workspace);
  EXPECT_EQ(lockRoads(locksOn(workspace), vornApplockShared), error::NotSupported);
}

}  // namespace
}  // namespace vorn::stored
