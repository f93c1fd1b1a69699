/*
 * Replaces file functions of the C library for the whole process, so that a test can make them
 * fail. Each replacement asks FailingCalls whether this call of the calling thread must fail. If
 * so, it sets errno and returns -1 like the real function; otherwise it passes the call on. The
 * sync functions are the exception: they never reach the disk and only count.
 */
#include "support/failing_calls.h"

#include <dlfcn.h>
#include <sys/types.h>

#include <atomic>
#include <cerrno>

#include "support/disk_syncs.h"

namespace {

using vorn::Resource;

// Sets errno only when it refuses, so that a call that goes through keeps the errno of the real
// function.
bool refuse(Resource resource, int error = EIO) noexcept {
  if (!vorn::FailingCalls::refuse(resource)) return false;
  errno = error;
  return true;
}

// Atomic because all threads share it, while the allowances in resourceCalls belong to one thread
// each. Refused syncs are not counted.
std::atomic<int> syncs = 0;

// No test cuts the power, so waiting for the disk would only take time.
int waitForDisk() noexcept { return refuse(Resource::Sync) ? -1 : (++syncs, 0); }

// Returns the system's function, of the same type as the replacement.
template <class Function>
Function* systems(const char* name, Function*) noexcept {
  // RTLD_NEXT skips the object that contains this code. An ordinary lookup could find the
  // replacement itself, which would then call itself without end.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// These replace the system's functions for every library in the process.
extern "C" {
ssize_t write(int file, const void* data, size_t size) {
  static const auto next = systems("write", &write);
  return refuse(Resource::Write, ENOSPC) ? -1 : next(file, data, size);
}
ssize_t pwrite(int file, const void* data, size_t size, off_t position) {
  static const auto next = systems("pwrite", &pwrite);
  return refuse(Resource::Write, ENOSPC) ? -1 : next(file, data, size, position);
}
ssize_t pwrite64(int file, const void* data, size_t size, off_t position) {
  static const auto next = systems("pwrite64", &pwrite64);
  return refuse(Resource::Write, ENOSPC) ? -1 : next(file, data, size, position);
}
int fsync(int) { return waitForDisk(); }
int fdatasync(int) { return waitForDisk(); }
int rename(const char* from, const char* to) noexcept {
  static const auto next = systems("rename", &rename);
  return refuse(Resource::Rename) ? -1 : next(from, to);
}
int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
  static const auto next = systems("renameat2", &renameat2);
  // A call refused as a Rename returns with EIO before it counts as a ConditionalRename. The
  // second check ignores `flags`, so it applies to every renameat2.
  if (refuse(Resource::Rename) || refuse(Resource::ConditionalRename, EINVAL)) return -1;
  return next(fromFolder, from, toFolder, to, flags);
}
int link(const char* from, const char* to) noexcept {
  static const auto next = systems("link", &link);
  // Linux reports EPERM when a file system does not support hard links.
  return refuse(Resource::HardLink, EPERM) ? -1 : next(from, to);
}
int unlink(const char* path) noexcept {
  static const auto next = systems("unlink", &unlink);
  return refuse(Resource::Unlink) ? -1 : next(path);
}
// Shares the allowance of unlink, so a test limits both kinds of removal together.
int remove(const char* path) noexcept {
  static const auto next = systems("remove", &remove);
  return refuse(Resource::Unlink) ? -1 : next(path);
}
}

int vorn::diskSyncs() noexcept { return syncs; }
