// The factories that create and open workspaces.
#include <unistd.h>

#include <filesystem>

#include <vorn/file_name_validator.h>
#include <vorn/names.h>
#include <vorn/workspace_connections.h>

#include "core/workspace/connection_properties.h"
#include "framework/classes/uid_of.h"
#include "framework/files/file_writer.h"
#include "framework/files/private_files.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/this_thread.h"
#include "storage/catalog/new_file.h"
#include "storage/sqlite/file.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// A connection file is this line, followed by a connection string in UTF-8.
constexpr std::string_view kConnectionFileHeader = "vorn connection 1\n";
// 1 << 20 is 1,048,576 bytes. The limit covers the header line and the connection string together.
constexpr size_t kMaxConnectionFileSize = 1 << 20;

// Rejects an embedded null because C functions such as access() stop at it and would test a
// different, shorter path. Like the other helpers here it throws, so the noexcept methods below
// must call it inside attempt or produce; an escaping exception would end the process.
std::string pathOf(std::u16string_view path) {
  if (path.empty() || path.find(u'\0') != path.npos) throw Failure(E_INVALIDARG, u"A path is expected.");
  return toUtf8(path);
}

// Create joins the result to a folder with operator/, which drops the folder if its right side is
// an absolute path. The name must therefore be free of any path.
std::string fileNameOf(BSTR name) {
  Ref<IFileNameValidator> validator;
  check(create(CLSID_FileNameValidator, validator));
  VARIANT_BOOL isAcceptable = VARIANT_FALSE;
  check(validator->IsAcceptable(name, &isAcceptable));
  if (view(name).empty() || !isAcceptable)
    throw Failure(E_INVALIDARG, u"A file name without a path is expected: " + std::u16string(view(name)));
  return toUtf8(view(name));
}

// Tests for an empty value before pathOf does, so that the error names the property at fault.
std::string databasePathIn(IPropertySet& properties) {
  const std::u16string path = stringProperty(properties, kDatabaseProperty);
  if (path.empty()) throw Failure(E_INVALIDARG, u"The connection property DATABASE is missing.");
  return pathOf(path);
}

Ref<IPropertySet> singleProperty(const char16_t* name, const Variant& value) {
  Ref<IPropertySet> properties;
  check(create(CLSID_PropertySet, properties));
  check(properties->SetProperty(BString(name), &value));
  return properties;
}

// The extension alone does not decide. A missing file, or a workspace whose name happens to end
// this way, is not a connection file, and callers then treat the path as the database itself.
// access() returns 0 if the file exists, hence the negation.
bool isConnectionFile(const std::string& path) {
  return path.ends_with(kConnectionFileExtension) && !access(path.c_str(), F_OK) && !isWorkspaceFile(path);
}

Ref<IPropertySet> readConnectionFile(const std::string& path) {
  const std::string content = readSmallFile(path, kMaxConnectionFileSize);
  // The header includes its line feed, so "vorn connection 10" and a line ending in "\r\n" are
  // both refused. After a match, the connection string starts at byte 18.
  if (!content.starts_with(kConnectionFileHeader))
    throw Failure(error::WrongWorkspaceType, u"The file is not a connection file: " + toUtf16(path));
  return fromConnectionString(toUtf16(content.substr(kConnectionFileHeader.size())));
}

// The behavior that all the factories below share. They differ through Self::kind, which sets the
// reported type, class id and category and whether Create adds a catalog. Read Self::kind only
// inside method bodies, because Self is still incomplete while this base class is instantiated.
template <class Self>
class Factory : public Implements<Self, Also<IWorkspaceFactory, IWorkspaceFactory2>, IWorkspaceFactory2,
                                  IConnectionFileWriter, IWorkspaceFactoryCompact, IConnectionCompare> {
 public:
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override { return answer(type, Self::kind.type); }
  HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept override {
    return produce<IWorkspaceFactory>(is, [&] { return isWorkspaceFile(pathOf(view(path))); });
  }
  // Makes the file but does not open it. An empty parent means the temporary directory, and
  // workspaceName may be null if the caller wants no name. With parent "/data" and name "a.db",
  // the file is /data/a.db.
  HRESULT Create(BSTR parent, BSTR name, IPropertySet* properties, int32_t, IName** workspaceName) noexcept override {
    if (workspaceName) *workspaceName = nullptr;
    return attempt<IWorkspaceFactory>([&] {
      const std::filesystem::path folder =
          view(parent).empty() ? temporaryDirectory() : std::filesystem::path(pathOf(view(parent)));
      const std::string path = folder / fileNameOf(name);
      // The name is made first, so that a failure leaves no file behind.
      Ref<IName> created = workspaceName ? query<IName>(makeName(path)) : nullptr;
      createsCatalog(properties) ? createFileWithCatalog(path) : createFile(path);
      // Handed over only once the file exists. If creating it throws, `created` releases the name
      // and the caller keeps the null set above.
      if (workspaceName) *workspaceName = created.detach();
    });
  }
  HRESULT Open(IPropertySet* properties, int32_t, IWorkspace** workspace) noexcept override {
    if (!properties) return E_POINTER;
    return produce<IWorkspaceFactory>(workspace, [&] {
      auto opened = Workspace::open(Self::kind, databasePathIn(*properties));
      opened->takeOptions(*properties);
      return opened;
    });
  }
  // A connection file is followed to the database that its DATABASE property names. Any other path
  // is opened as the database.
  HRESULT OpenFromFile(BSTR path, int32_t, IWorkspace** workspace) noexcept override {
    return produce<IWorkspaceFactory>(workspace, [&] {
      const std::string file = pathOf(view(path));
      return Workspace::open(Self::kind, isConnectionFile(file) ? databasePathIn(*readConnectionFile(file)) : file);
    });
  }
  HRESULT GetClassID(IUID** clsid) noexcept override {
    return produce<IWorkspaceFactory>(clsid, [] { return uidOf(Self::kind.factory); });
  }
  // For a path that is not a connection file, the result holds just DATABASE with the path as
  // given. Nothing is opened, so a missing file is no error here.
  HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept override {
    return produce<IWorkspaceFactory>(properties, [&] {
      const std::string file = pathOf(view(path));
      return isConnectionFile(file) ? readConnectionFile(file) : singleProperty(kDatabaseProperty, view(path));
    });
  }
  HRESULT QueryValue(int32_t id, IUnknown** value) noexcept override {
    if (id != 0) return refuse<IWorkspaceFactory>(value, E_INVALIDARG);
    return produce<IWorkspaceFactory>(value, [&] { return singleProperty(u"CATEGORY", Self::kind.category); });
  }

  HRESULT GetConnectionString(IPropertySet* properties, BSTR* text) noexcept override {
    if (!properties) return refuse<IWorkspaceFactory2>(text, E_POINTER);
    return produce<IWorkspaceFactory2>(text, [&] { return toConnectionString(*properties); });
  }
  HRESULT ParseConnectionString(BSTR text, IPropertySet** properties) noexcept override {
    return produce<IWorkspaceFactory2>(properties, [&] { return fromConnectionString(view(text)); });
  }

  // The extension is required because isConnectionFile looks for it; under another name,
  // OpenFromFile would open the text as a database. Name and content are both made before the
  // write, so a failure in either leaves no file.
  HRESULT WriteConnectionFile(IPropertySet* properties, BSTR path, VARIANT_BOOL replace,
                              IWorkspaceName** name) noexcept override {
    if (name) *name = nullptr;
    if (!properties) return E_POINTER;
    return attempt<IConnectionFileWriter>([&] {
      const std::string file = pathOf(view(path));
      if (!file.ends_with(kConnectionFileExtension))
        throw Failure(E_INVALIDARG, u"The name of a connection file must end in .xun.");
      Ref<IWorkspaceName> created = name ? makeName(file) : nullptr;
      const std::string content = std::string(kConnectionFileHeader) + toUtf8(toConnectionString(*properties));
      // Without `replace` an existing file is kept, and the false result becomes DatasetExists.
      if (!writePrivateFile(file, content, replace ? IfFileExists::Replace : IfFileExists::Keep))
        throw Failure(error::DatasetExists, toUtf16(file));
      if (name) *name = created.detach();
    });
  }

  HRESULT Compact(IWorkspaceName* name) noexcept override {
    if (!name) return E_POINTER;
    return attempt<IWorkspaceFactoryCompact>([&] {
      const auto properties = ask(*name, &IWorkspaceName::get_ConnectionProperties);
      if (!properties) throw Failure(E_INVALIDARG);
      // Workspace::open may return the object that clients of this thread already use, in which
      // case their open transaction makes compact() throw.
      Workspace::open(Self::kind, databasePathIn(*properties))->compact();
    });
  }

  HRESULT IsSameConnection(IPropertySet* a, IPropertySet* b, VARIANT_BOOL* same) noexcept override {
    RETURN_IF_FAILED(clearOut(same));
    // Left uninitialized because CompareConnections clears all three before it does anything else,
    // and they are read only after it succeeds.
    VARIANT_BOOL database, user, version;
    RETURN_IF_FAILED(CompareConnections(a, b, &database, &user, &version));
    return answer(same, database && user && version);
  }
  // Databases match if their paths are equal or lead to the same existing file, so a link matches
  // its target. Users and versions are compared as text without regard to case: "Editor" equals
  // "editor".
  HRESULT CompareConnections(IPropertySet* a, IPropertySet* b, VARIANT_BOOL* sameDatabase, VARIANT_BOOL* sameUser,
                             VARIANT_BOOL* sameVersion) noexcept override {
    RETURN_IF_FAILED(clearOut(sameDatabase, sameUser, sameVersion));
    if (!a || !b) return E_POINTER;
    return attempt<IConnectionCompare>([&] {
      const auto isSame = [&](const char16_t* name) {
        return flag(FoldCaseEqual()(stringProperty(*a, name), stringProperty(*b, name)));
      };
      *sameDatabase = flag(isSameFile(stringProperty(*a, kDatabaseProperty), stringProperty(*b, kDatabaseProperty)));
      *sameUser = isSame(kUserProperty);
      *sameVersion = isSame(kVersionProperty);
    });
  }

 private:
  // Scratch workspaces are recognized by their factory, since they share their type with local
  // ones. For the other kinds a catalog is the default: null properties, a missing value or "0"
  // give one, and only "false" in any case, such as "False", prevents it.
  static bool createsCatalog(IPropertySet* properties) {
    if (Self::kind.type == vornFileSystemWorkspace || Self::kind.factory == CLSID_ScratchWorkspaceFactory) return false;
    return !properties || !FoldCaseEqual()(stringProperty(*properties, kCatalogProperty), u"false");
  }
  // The name has an absolute path, because it may be opened from another working directory.
  Ref<IWorkspaceName> makeName(const std::string& path) {
    Ref<IWorkspaceNameImpl> name;
    check(create(CLSID_WorkspaceName, name));
    // absolute() joins a relative path to the working directory without needing the file to exist.
    // Create depends on that, as it makes the name before the file.
    check(name->Init(BString(toUtf16(std::filesystem::absolute(path).native())), nullptr, this));
    return query<IWorkspaceName>(name);
  }
};

}  // namespace

class LocalWorkspaceFactory final : public Factory<LocalWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LocalWorkspaceFactory, .name = u"LocalWorkspaceFactory"};
  // Its factory must stay equal to about.clsid. The other classes ensure this by building `kind`
  // from `about`, which therefore has to be declared first.
  static constexpr WorkspaceKind kind = kLocalWorkspace;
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
// Reports a remote database, yet its DATABASE property is a file path as in the other factories.
class ServerWorkspaceFactory final : public Factory<ServerWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ServerWorkspaceFactory, .name = u"ServerWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornRemoteDatabaseWorkspace, u"Remote Database"};
};
class PersonalWorkspaceFactory final : public Factory<PersonalWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_PersonalWorkspaceFactory, .name = u"PersonalWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornLocalDatabaseWorkspace, u"Personal Database"};
};
// Opens a database with the connection properties of MerivalUtil::ToSqlConnectionProperty.
class SqlWorkspaceFactory final : public Factory<SqlWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SqlWorkspaceFactory, .name = u"SqlWorkspaceFactory"};
  static constexpr WorkspaceKind kind{about.clsid, vornRemoteDatabaseWorkspace, u"SQL Database"};
};

// What a thread remembers of its scratch workspace. It holds no reference, so it does not keep the
// workspace open. The initial process 0 never equals getpid(), so a new thread starts without a
// file.
struct ScratchFile {
  std::string path;
  pid_t process = 0;
};

class ScratchWorkspaceSource final : public Implements<ScratchWorkspaceSource, IScratchWorkspaceSource> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ScratchWorkspaceSource, .name = u"ScratchWorkspaceSource"};

  HRESULT get_DefaultScratchWorkspace(IWorkspace** workspace) noexcept override {
    return produce<IScratchWorkspaceSource>(workspace, [] {
      // The file exists for as long as its workspace does. A forked process must not share its parent's.
      auto& [path, process] = ofThisThread<ScratchFile>();
      // After process 100 forks process 101, the child's copy still says 100, so the child makes
      // its own file. A file deleted with its workspace fails the second test.
      if (process == getpid() && !access(path.c_str(), F_OK)) {
        // A file that could not be deleted belongs to no open workspace. Its tables must not come back.
        if (auto open = Workspace::open(ScratchWorkspaceFactory::kind, path); open->isTemporary()) return open;
      }

      // Owns the directory until makeTemporary takes it. If a step in between throws, the
      // directory goes with this pointer, and the next call starts over.
      auto directory = std::make_unique<TemporaryDirectory>();
      path = directory->path() / "scratch.db";
      process = getpid();
      createFile(path);
      const auto created = Workspace::open(ScratchWorkspaceFactory::kind, path);
      // Ties the directory to the workspace's lifetime, and makes isTemporary() true for the next
      // call in this thread, which then returns the same workspace.
      created->makeTemporary(std::move(directory));
      return created;
    });
  }
};

}  // namespace vorn::storage
