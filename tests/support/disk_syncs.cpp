#include "support/disk_syncs.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

namespace {

std::atomic<int> syncs = 0;

int sync(long call, int file) noexcept {
  const int result = static_cast<int>(syscall(call, file));
  if (result == 0) ++syncs;
  return result;
}

}  // namespace

// Replace the functions of the C library, for every library in the process.
extern "C" int fsync(int file) { return sync(SYS_fsync, file); }
extern "C" int fdatasync(int file) { return sync(SYS_fdatasync, file); }

int vorn::diskSyncs() noexcept { return syncs; }
