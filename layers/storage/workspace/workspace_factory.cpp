// The factories that create and open workspaces.
#include <filesystem>

#include <vorn/names.h>

#include "core/errors.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/sqlite/file.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

constexpr char16_t kDatabase[] = u"DATABASE";  // the connection property that holds the path

std::string pathOf(BSTR text) {
  const std::u16string_view path = view(text);
  if (path.empty() || path.find(u'\0') != path.npos) throw Failure(E_INVALIDARG, u"A path is expected.");
  return toUtf8(path);
}

Ref<IPropertySet> connectionTo(std::u16string_view path) {
  Ref<IPropertySet> properties;
  check(create(CLSID_PropertySet, properties));
  const Variant value(path);
  check(properties->SetProperty(BString(kDatabase), &value));
  return properties;
}

template <class Self>
class Factory : public Implements<Self, IWorkspaceFactory> {
 public:
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override { return answer(type, Self::kind.type); }
  HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept override {
    return produce<IWorkspaceFactory>(is, [&] { return isWorkspaceFile(pathOf(path)); });
  }
  HRESULT Create(BSTR parent, BSTR name, IPropertySet*, int32_t, IName** workspaceName) noexcept override {
    if (workspaceName) *workspaceName = nullptr;
    return attempt<IWorkspaceFactory>([&] {
      const std::filesystem::path folder =
          view(parent).empty() ? std::filesystem::temp_directory_path() : std::filesystem::path(pathOf(parent));
      const std::string path = folder / pathOf(name);
      // The name is made first, so that a failure leaves no file behind.
      Ref<IName> created = workspaceName ? makeName(path) : nullptr;
      createFile(path);
      if (workspaceName) *workspaceName = created.detach();
    });
  }
  HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) noexcept override {
    if (!properties) return E_POINTER;
    RETURN_IF_FAILED(clearOut(workspace));
    Variant path;
    if (failed(properties->GetProperty(BString(kDatabase), path.out())) || path.vt != VT_BSTR)
      return refuse<IWorkspaceFactory>(E_INVALIDARG, u"The connection property DATABASE is missing.");
    return OpenFromFile(path.bstrVal, window, workspace);
  }
  HRESULT OpenFromFile(BSTR path, int32_t, IWorkspace** workspace) noexcept override {
    return produce<IWorkspaceFactory>(workspace, [&] { return Workspace::open(Self::kind, pathOf(path)); });
  }
  HRESULT GetClassID(IUID** clsid) noexcept override {
    return produce<IWorkspaceFactory>(clsid, [&] {
      Ref<IUID> id;
      check(create(CLSID_UID, id));
      check(query<IUIDGuid>(id)->SetGuid(Self::kind.factory, 0));
      return id;
    });
  }
  HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept override {
    return produce<IWorkspaceFactory>(properties, [&] { return connectionTo(toUtf16(pathOf(path))); });
  }

 private:
  Ref<IName> makeName(const std::string& path) {
    Ref<IWorkspaceNameImpl> name;
    check(create(CLSID_WorkspaceName, name));
    check(name->Init(BString(toUtf16(path)), nullptr, this));
    return query<IName>(name);
  }
};

}  // namespace

class LocalWorkspaceFactory final : public Factory<LocalWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LocalWorkspaceFactory, .name = u"LocalWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornLocalDatabaseWorkspace, u"Local Database"};
};
class ScratchWorkspaceFactory final : public Factory<ScratchWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ScratchWorkspaceFactory, .name = u"ScratchWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornLocalDatabaseWorkspace, u"Scratch Database"};
};
class FolderWorkspaceFactory final : public Factory<FolderWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FolderWorkspaceFactory, .name = u"FolderWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornFileSystemWorkspace, u"File System Database"};
};
class ServerWorkspaceFactory final : public Factory<ServerWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ServerWorkspaceFactory, .name = u"ServerWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornRemoteDatabaseWorkspace, u"Remote Database"};
};

}  // namespace vorn::storage
