// The base classes of Workspace and of the entries in its interface list.
//
// An entry implements one interface and owns the state that goes with it. To add one, declare it in its
// own header, define its methods in its own source file, and name it in the list in workspace.h:
//
//   class WorkspaceThings : public WorkspaceEntry<WorkspaceThings, IWorkspaceThings> {
//    public:
//     HRESULT get_ThingCount(int32_t* count) noexcept override;
//
//    private:
//     std::vector<Thing> things_;
//   };
#pragma once

#include <string>

#include <vorn/workspace.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

class Workspace;

// What distinguishes the workspaces of the different factories. They all use the same file format.
struct WorkspaceKind {
  Guid factory;
  vornWorkspaceType type;
  const char16_t* category;
};
inline constexpr WorkspaceKind kLocalWorkspace{CLSID_LocalWorkspaceFactory, vornLocalDatabaseWorkspace,
                                               u"Local Database"};

// The only state that all entries share. It is constructed before every entry and destroyed after them,
// so an entry's members may hold statements and references to the connection.
class WorkspaceBase : public Unknown {
 public:
  WorkspaceBase(const WorkspaceKind& kind, const std::string& path) : kind_(kind), connection_(path) {}

  const WorkspaceKind& kind() const noexcept { return kind_; }
  Connection& connection() noexcept { return connection_; }

 private:
  const WorkspaceKind kind_;
  Connection connection_;
};

// The base of `Entry`, which implements interface I for Workspace. An entry's public methods become
// methods of Workspace, which is how other entries call them.
template <class Entry, class I, class Base = Face<Workspace, I>>
class WorkspaceEntry : public EntryOf<Workspace, Entry, I, Base> {
 protected:
  // Don't call these from an entry's constructor or destructor, when the Workspace is incomplete. Create
  // state that needs them on first use, and do final work in a method that Workspace::FinalRelease calls.
  auto& workspace() noexcept { return static_cast<Workspace&>(*this); }
  Connection& connection() noexcept { return workspace().connection(); }
};

}  // namespace vorn::storage
