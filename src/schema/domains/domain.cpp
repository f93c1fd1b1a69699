/*
 * Switches a domain between a shared and an exclusive schema lock by switching the classes that
 * use it. Giving up the exclusive lock needs neither workspace nor owner, while taking it looks at
 * both before acquire collects the classes. locked_ remembers which classes to release, and type_
 * changes only after the work on them has succeeded.
 */
#include "schema/domains/domain.h"

#include "core/workspace/workspaces.h"
#include "framework/collections/elements.h"
#include "platform/or_throw.h"

namespace vorn {

HRESULT DomainLock::change(vornSchemaLock lock, IWorkspace* workspace, std::u16string_view domain,
                           std::u16string_view owner) noexcept {
  if (lock == type_) return S_OK;
  if (type_ == vornExclusiveSchemaLock) {
    RETURN_IF_FAILED(release());
    type_ = vornSharedSchemaLock;
    return S_OK;
  }
  if (!workspace) return refuse<IWorkspaceDomains>(error::DomainNotStored);
  BString user;
  const HRESULT hasUser = MerivalUtil::GetUserProperty(workspace, user);
  if (hasUser == E_OUTOFMEMORY) return hasUser;
  if (succeeded(hasUser) && MerivalUtil::CompareFoldCase(user.view(), owner) != 0)
    return refuse<IWorkspaceDomains>(error::DomainNotOwned);
  RETURN_IF_FAILED(acquire(workspace, domain));
  type_ = vornExclusiveSchemaLock;
  return S_OK;
}

HRESULT DomainLock::acquire(IWorkspace* workspace, std::u16string_view domain) noexcept {
  Ref<ISet> classes;
  RETURN_IF_FAILED(MerivalUtil::GetObjectClassesUsingDomain(workspace, domain, classes));
  const HRESULT result = guard([&] {
    for (const Ref<IUnknown>& each : elementsOf(*classes)) {
      const auto lock = queryOrThrow<ISchemaLock>(each);
      // Recorded before the lock is requested because push_back can throw; in the opposite order a
      // class could stay locked with no entry left to release it by.
      locked_.push_back(lock);
      const HRESULT changed = lock->ChangeSchemaLock(vornExclusiveSchemaLock);
      if (succeeded(changed)) continue;
      locked_.pop_back();
      if (changed != error::TableNotFound) throw Failure(changed);  // a class that was just dropped uses no domain
    }
  });
  if (failed(result)) RETURN_IF_FAILED(release());
  return result;
}

HRESULT DomainLock::release() noexcept {
  for (const auto& lock : locked_) RETURN_IF_FAILED(lock->ChangeSchemaLock(vornSharedSchemaLock));
  locked_.clear();
  return S_OK;
}

}  // namespace vorn
