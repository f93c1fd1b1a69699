#include "storage/services/workspace_applocks.h"

#include <fcntl.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <set>
#include <thread>

#include <vorn/errors.h>

#include "framework/crypto/digest.h"
#include "storage/schema/schema_lock.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

constexpr std::chrono::milliseconds kApplockWait{5000}, kApplockRetry{10};

// Hashes the lock's identity to a position from 2^62 up, far beyond the bytes that schema locks use.
int64_t applockByte(vornApplockType type, const Guid& resource, int32_t id) {
  const struct {
    int32_t type, id;
    Guid resource;
  } identity{type, id, resource};
  uint64_t hash = 0;
  std::memcpy(&hash, md5(std::as_bytes(std::span(&identity, 1))).data(), sizeof hash);
  return int64_t{1} << 62 | static_cast<int64_t>(hash >> 3);
}

// The locks belong to the holder's own file descriptor, so holders in one process conflict like those in different
// processes. A byte has one lock for each descriptor: the stronger of the modes in which it is held.
class ApplockHolder final : public Implements<ApplockHolder, IApplockHolder> {
 public:
  static constexpr ClassInfo about{.name = u"ApplockHolder"};

  explicit ApplockHolder(const std::string& database) : file_(database) {}

  HRESULT Lock(vornApplockType type, vornApplockMode mode, const Guid& resource, int32_t id,
               VARIANT_BOOL wait) noexcept override {
    return attempt<IApplockHolder>([&] {
      if (mode != vornApplockShared && mode != vornApplockExclusive) throw Failure(E_INVALIDARG);
      const auto [held, isNew] = held_.insert({type, mode, applockByte(type, resource, id)});
      if (!isNew) return;
      const auto deadline = std::chrono::steady_clock::now() + kApplockWait;
      int problem;
      while ((problem = apply(*held)) == EAGAIN && wait && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(kApplockRetry);
      if (!problem) return;
      held_.erase(held);
      throw Failure(problem == EBADF ? error::NoPermission : error::LockRefused);
    });
  }

  HRESULT Unlock(vornApplockType type, vornApplockMode mode) noexcept override {
    HRESULT result = S_FALSE;
    auto next = held_.lower_bound({type, mode, 0});
    while (next != held_.end() && next->type == type && next->mode == mode) {
      const Held ended = *next;
      next = held_.erase(next);
      if (apply(ended)) return refuse<IApplockHolder>(E_FAIL, u"The lock could not be released.");
      result = S_OK;
    }
    return result;
  }

 private:
  struct Held {
    vornApplockType type;
    vornApplockMode mode;
    int64_t byte;
    friend auto operator<=>(const Held&, const Held&) = default;
  };

  // Sets the file lock on the byte to what `held_` says. Returns 0 or an errno value, EAGAIN for a conflict.
  int apply(const Held& lock) const noexcept {
    if (held_.contains({lock.type, vornApplockExclusive, lock.byte})) return file_.setLock(lock.byte, F_WRLCK);
    return file_.setLock(lock.byte, held_.contains({lock.type, vornApplockShared, lock.byte}) ? F_RDLCK : F_UNLCK);
  }

  const LockFile file_;
  std::set<Held> held_;
};

}  // namespace

HRESULT WorkspaceApplocks::CreateApplockHolder(IApplockHolder** holder) noexcept {
  return produce<IWorkspaceApplocks>(holder, [&] { return make<ApplockHolder, IApplockHolder>(connection().path()); });
}

}  // namespace vorn::storage
