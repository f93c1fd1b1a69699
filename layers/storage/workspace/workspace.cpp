#include "storage/workspace/workspace.h"

#include <sys/stat.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>

namespace vorn::storage {
namespace {

// The workspaces that this process has open. The pointers are non-owning: FinalRelease removes them.
// The key includes the thread, because a connection is single-threaded, and the inode, because the file
// at a path may be replaced while the old one is still open.
using Key = std::tuple<Guid, uint64_t, std::string, ino_t>;
struct OpenWorkspaces {
  std::mutex mutex;
  std::map<Key, Workspace*> byKey;
};
OpenWorkspaces& openWorkspaces() {
  static OpenWorkspaces workspaces;
  return workspaces;
}

// A thread's id passes to a later thread, which must not get the workspaces that hosts keep from the earlier one.
uint64_t threadNumber() noexcept {
  static std::atomic<uint64_t> last = 0;
  static thread_local const uint64_t number = ++last;
  return number;
}

std::string canonical(const std::string& path) {
  const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr), &std::free);
  return real ? real.get() : path;
}

}  // namespace

Ref<Workspace> Workspace::open(const WorkspaceKind& kind, const std::string& path) {
  struct stat file {};
  stat(path.c_str(), &file);  // if this fails, opening the file reports why
  Key key{kind.factory, threadNumber(), path, file.st_ino};
  OpenWorkspaces& open = openWorkspaces();
  const auto findOpen = [&] {
    const std::scoped_lock lock(open.mutex);
    for (const auto& [each, workspace] : open.byKey) {
      const auto& [factory, thread, openPath, inode] = each;
      struct stat held {};
      if (inode == file.st_ino && workspace->connection().isInherited() &&
          (stat(openPath.c_str(), &held) || held.st_dev == file.st_dev))
        throw Failure(error::DatabaseError, u"The file was opened before the process was forked: " + toUtf16(path));
    }
    const auto known = open.byKey.find(key);
    if (known == open.byKey.end() || known->second->connection().isOutdated()) return Ref<Workspace>();
    return Ref<Workspace>(known->second);
  };
  // Resolving a path costs one system call for each of its components, and names hold resolved paths already.
  if (const auto known = findOpen()) return known;
  std::get<std::string>(key) = canonical(path);
  if (const auto known = findOpen()) return known;
  const auto workspace = Ref<Workspace>::adopt(new Workspace(kind, std::get<std::string>(key)));
  workspace->startPublishing();
  const std::scoped_lock lock(open.mutex);
  open.byKey.insert_or_assign(key, workspace.get());
  return workspace;
}

void Workspace::FinalRelease() noexcept {
  {  // first, because event sinks and extensions may open the file again, and must not get this object
    OpenWorkspaces& open = openWorkspaces();
    const std::scoped_lock lock(open.mutex);
    std::erase_if(open.byKey, [&](const auto& entry) { return entry.second == this; });
  }
  stopPublishing();  // what remains is rolled back, or published by the next change
  endAtomicChanges();
  if (hasEditSession()) static_cast<void>(WorkspaceEditSession::StopEditing(VARIANT_FALSE));
  abandonEdits();
  static_cast<void>(guard([&] { connection().flush(); }));
  closeCatalog();
  shutDownExtensions();
  clearHelper();
}

}  // namespace vorn::storage
