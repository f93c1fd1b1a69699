// A list of open workspaces that can be searched by connection properties.
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/errors.h>
#include <vorn/workspace_connections.h>
#include <vorn/workspace_records.h>

#include "framework/events/event_log.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class WorkspaceCache final
    : public Implements<WorkspaceCache, Also<IWorkspaceCache, IWorkspaceCache2>, IWorkspaceCache2> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceCache, .name = u"WorkspaceCache"};

  HRESULT Add(IWorkspace* workspace) noexcept override {
    constexpr HRESULT kNoConnectionProperties = -1;
    const auto connection = query<IWorkspaceConnection>(workspace);
    if (!connection) return E_FAIL;
    return guard([&] {
      Ref<IPropertySet> properties;
      if (!hasValue(workspace->get_ConnectionProperties(properties.out()))) return kNoConnectionProperties;
      if (matching(properties.get())) return E_FAIL;
      entries_.push_back({connection.get(), workspace});
      return S_OK;
    });
  }
  HRESULT Remove(IWorkspace* workspace) noexcept override {
    return std::erase_if(entries_, [&](const Entry& entry) { return entry.workspace == workspace; }) ? S_OK : E_FAIL;
  }
  HRESULT Find(IPropertySet* properties, IWorkspace** workspace) noexcept override {
    RETURN_IF_FAILED(clearOut(workspace));
    if (!properties) return E_POINTER;
    return guard([&] {
      IWorkspace* found = matching(properties);
      return found ? answer(workspace, found) : S_FALSE;
    });
  }
  HRESULT get_Count(int32_t* count) noexcept override {
    RETURN_IF_FAILED(clearOut(count));
    if (entries_.size() <= INT32_MAX) return answer(count, entries_.size());
    LogCountConversionError(std::ssize(entries_));
    return error::ValueTooWide;
  }
  HRESULT get_Item(int32_t index, IWorkspace** workspace) noexcept override {
    RETURN_IF_FAILED(clearOut(workspace));
    if (index < 0 || index >= std::ssize(entries_)) return error::IndexOutOfRange;
    return answer(workspace, entries_[index].workspace);
  }
  HRESULT Clear() noexcept override {
    // The list is taken first, because a workspace may call Remove from ReleaseResources.
    for (const Entry& entry : std::exchange(entries_, {})) static_cast<void>(entry.connection->ReleaseResources());
    return S_OK;
  }

 private:
  struct Entry {  // both pointers are non-owning
    IWorkspaceConnection* connection;
    IWorkspace* workspace;
  };

  IWorkspace* matching(IPropertySet* properties) const {
    for (const Entry& entry : entries_) {
      VARIANT_BOOL matches = VARIANT_FALSE;
      if (hasValue(entry.connection->MatchesConnection(properties, &matches)) && matches) return entry.workspace;
    }
    return nullptr;
  }

  std::vector<Entry> entries_;
};

}  // namespace vorn
