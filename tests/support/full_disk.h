// Simulates a full disk.
#pragma once

#include <sys/resource.h>

#include <csignal>

namespace vorn {

// While this object exists, no file of the process can grow beyond `fileSize` bytes.
class FullDisk {
 public:
  explicit FullDisk(rlim_t fileSize) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full{fileSize, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, handler_);
  }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  void (*const handler_)(int);
  rlimit before_{};
};

}  // namespace vorn
