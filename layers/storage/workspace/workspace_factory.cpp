// Makes and opens workspaces.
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
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override { return answer(type, Self::persona.type); }
  HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept override {
    return guard([&] { return answer(is, isWorkspaceFile(pathOf(path))); });
  }
  HRESULT Create(BSTR parent, BSTR name, IPropertySet*, int32_t, IName** workspaceName) noexcept override {
    if (workspaceName) *workspaceName = nullptr;
    return attempt<IWorkspaceFactory>([&]() -> HRESULT {
      const std::filesystem::path folder =
          view(parent).empty() ? std::filesystem::temp_directory_path() : std::filesystem::path(pathOf(parent));
      const std::string path = folder / pathOf(name);
      Ref<IName> named;  // first: a failure leaves no file behind
      if (workspaceName) RETURN_IF_FAILED(nameWorkspace(BString(toUtf16(path)), named.out()));
      createFile(path);
      return workspaceName ? answer(workspaceName, named) : S_OK;
    });
  }
  HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) noexcept override {
    if (!workspace || !properties) return E_POINTER;
    *workspace = nullptr;
    Variant path;
    if (failed(properties->GetProperty(BString(kDatabase), path.out())) || path.vt != VT_BSTR)
      return refuse<IWorkspaceFactory>(E_INVALIDARG, u"The connection property DATABASE is missing.");
    return OpenFromFile(path.bstrVal, window, workspace);
  }
  HRESULT OpenFromFile(BSTR path, int32_t, IWorkspace** workspace) noexcept override {
    if (!workspace) return E_POINTER;
    *workspace = nullptr;
    return attempt<IWorkspaceFactory>([&] { return answer(workspace, Workspace::open(Self::persona, pathOf(path))); });
  }
  HRESULT GetClassID(IUID** clsid) noexcept override {
    if (!clsid) return E_POINTER;
    *clsid = nullptr;
    Ref<IUID> id;
    RETURN_IF_FAILED(create(CLSID_UID, id));
    RETURN_IF_FAILED(query<IUIDGuid>(id)->SetGuid(Self::persona.factory, 0));
    return answer(clsid, id);
  }
  HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept override {
    if (!properties) return E_POINTER;
    *properties = nullptr;
    return guard([&] { return answer(properties, connectionTo(toUtf16(pathOf(path)))); });
  }

 private:
  HRESULT nameWorkspace(const BString& path, IName** workspaceName) noexcept {
    Ref<IWorkspaceNameImpl> name;
    RETURN_IF_FAILED(create(CLSID_WorkspaceName, name));
    RETURN_IF_FAILED(name->Init(path, nullptr, this));
    return answer(workspaceName, query<IName>(name));
  }
};

}  // namespace

class LocalWorkspaceFactory final : public Factory<LocalWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LocalWorkspaceFactory, .name = u"LocalWorkspaceFactory"};
  static constexpr Persona persona{about.clsid, vornLocalDatabaseWorkspace, u"Local Database"};
};
class ScratchWorkspaceFactory final : public Factory<ScratchWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ScratchWorkspaceFactory, .name = u"ScratchWorkspaceFactory"};
  static constexpr Persona persona{about.clsid, vornLocalDatabaseWorkspace, u"Scratch Database"};
};
class FolderWorkspaceFactory final : public Factory<FolderWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FolderWorkspaceFactory, .name = u"FolderWorkspaceFactory"};
  static constexpr Persona persona{about.clsid, vornFileSystemWorkspace, u"File System Database"};
};
class ServerWorkspaceFactory final : public Factory<ServerWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ServerWorkspaceFactory, .name = u"ServerWorkspaceFactory"};
  static constexpr Persona persona{about.clsid, vornRemoteDatabaseWorkspace, u"Remote Database"};
};

}  // namespace vorn::storage
