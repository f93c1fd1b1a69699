// A storable reference to a workspace: its factory, and a path or connection properties or both.
#include <vorn/class_ids.h>
#include <vorn/dataset_services.h>
#include <vorn/workspace_connections.h>

#include "core/names/dataset_name.h"
#include "core/persistence/document_form.h"
#include "core/workspace/connection_properties.h"
#include "core/workspace/temporary_connection_file.h"
#include "framework/classes/uid_of.h"
#include "framework/cloning/cloning.h"
#include "framework/files/private_files.h"
#include "framework/text/utf8.h"
#include "platform/system/registry.h"
#include "platform/values/guid_text.h"

namespace vorn {
namespace {

// Keeps what is needed to open a workspace again: the class id of its factory, and a path, a
// property set or both. Calls that need a live workspace go through open(), which creates its own
// factory from the stored id, while questions about the connection go to the held factory. Held
// properties take precedence over the path. If none are held, connectionProperties() reads them
// from the file at the path on first use. Streams and documents share propertiesToStore() and
// setLoadedProperties(), so both leave out the same properties and encrypt the password.
Ref<IWorkspaceName> fullNameOfWorkspace(const Ref<IUnknown>& workspace) {
  return queryOrThrow<IWorkspaceName>(ask(*queryOrThrow<IDataset>(workspace), &IDataset::get_FullName));
}

}  // namespace

// The factory is kept in two parts. factoryId_ is what gets saved, and factory_ is the live
// object, which can be null while the id is set, for example after loading where the class cannot
// be created. A method that uses factory_ must therefore handle null, and one that needs just the
// class should use the id.
class WorkspaceName final
    : public Implements<WorkspaceName, IName, Also<IWorkspaceName, IWorkspaceName2>, IWorkspaceNameImpl,
                        NameStreamed<NameSize::Unwritten>, Also<IPersist, IPersistStream>, IDatabaseCompact,
                        IWorkspaceName2, INameChangeVersionImpl, XmlDocumented, IMetadata, IMetadataEdit,
                        IWorkspaceNameCompareImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceName, .name = u"WorkspaceName", .xmlType = u"WorkspaceName"};
  static const StreamForm<WorkspaceName> streamForm;
  static const DocumentForm<WorkspaceName> documentForm;

  // IName
  HRESULT put_NameString(BSTR name) noexcept override { return name ? keep(nameString_, name) : E_POINTER; }
  HRESULT get_NameString(BSTR* name) noexcept override { return answer(name, nameString_); }
  HRESULT Open(IUnknown** workspace) noexcept override {
    return produce(workspace, [&] { return open(); });
  }

  // IWorkspaceNameImpl
  HRESULT Init(BSTR path, IPropertySet* properties, IWorkspaceFactory* factory) noexcept override {
    if (!factory) return E_INVALIDARG;
    return guard([&] {
      // The set is shared with the caller here, not copied as in put_ConnectionProperties, so
      // later changes to it by either side are seen by both.
      path_ = view(path);
      properties_ = properties;
      factory_ = factory;
      check(withoutReason(factory->get_WorkspaceType(&type_)));
      // The id is taken from the factory itself, because open() and both saved forms work from the
      // id and not from the held object.
      factoryId_ = guidOf(ask(*factory, &IWorkspaceFactory::GetClassID).get());
    });
  }
  HRESULT put_DontPersistCredentials(VARIANT_BOOL value) noexcept override { return set(omitsCredentials_, value); }
  HRESULT put_DontPersistVersion(VARIANT_BOOL value) noexcept override { return set(omitsVersion_, value); }
  HRESULT put_DontPersistHistoricalMarker(VARIANT_BOOL value) noexcept override { return set(omitsMarker_, value); }
  HRESULT put_Type(int32_t type) noexcept override { return set(type_, static_cast<vornWorkspaceType>(type)); }

  // IWorkspaceName2
  HRESULT get_PathName(BSTR* path) noexcept override {
    // A derived path is returned but not stored in path_. Storing it would turn a name that has
    // properties alone into one with both, and open() would then also call SetPath.
    return produce(path, [&] { return path_.empty() ? DeriveConnectionFilePath() : path_; });
  }
  HRESULT put_PathName(BSTR path) noexcept override {
    // The path is stored first, so a failure here leaves the old path's properties in place.
    RETURN_IF_FAILED(keep(path_, path));
    // Held properties win over the path in open() and connectionProperties(), so the old set would
    // hide the new path. With null here, the next request for properties reads the new file.
    properties_ = nullptr;
    return S_OK;
  }
  HRESULT get_WorkspaceFactoryProgID(BSTR* progId) noexcept override {
    return produce(progId, [&] { return factoryProgId(); });
  }
  HRESULT put_WorkspaceFactoryProgID(BSTR progId) noexcept override {
    return guard([&] {
      Ref<IUID> uid;
      check(create(CLSID_UID, uid));
      // The text can be a ProgID or a class id, because the document form writes the class id when
      // it finds no ProgID and passes whatever it reads back to this method.
      const Variant value(view(progId));
      check(uid->put_Value(&value));
      // The id is set before the factory is created, so it survives a failed creation. Loading a
      // document ignores that failure, and open() can still try the id later.
      factoryId_ = guidOf(uid.get());
      check(create(factoryId_, factory_));
      type_ = ask(*factory_, &IWorkspaceFactory::get_WorkspaceType);
    });
  }
  HRESULT get_BrowseName(BSTR* name) noexcept override { return answer(name, browseName_); }
  HRESULT put_BrowseName(BSTR name) noexcept override { return keep(browseName_, name); }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept override {
    return produce(factory, [&] { return &heldFactory(); });
  }
  HRESULT put_ConnectionProperties(IPropertySet* properties) noexcept override {
    if (!properties) return E_POINTER;
    // Takes a copy, so that later changes to the caller's set do not alter the name.
    return guard([&] { properties_ = copyOfProperties(*properties); });
  }
  HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept override {
    // May read the connection file first. The caller gets a copy, so editing it has no effect
    // until it is passed to put_ConnectionProperties.
    return produce(properties, [&] { return copyOfProperties(connectionProperties()); });
  }
  HRESULT get_Type(vornWorkspaceType* type) noexcept override { return answer(type, type_); }
  HRESULT QueryFactoryValue(IUnknown** value) noexcept override {
    RETURN_IF_FAILED(clearOut(value));
    return factory_ ? factory_->QueryValue(0, value) : E_FAIL;
  }
  HRESULT get_ConnectionString(BSTR* text) noexcept override {
    RETURN_IF_FAILED(clearOut(text));
    return guard([&] {
      // Works for a name that has just a path too, because connectionProperties() then reads the
      // set from the file.
      return queryOrThrow<IWorkspaceFactory2>(factory_, E_FAIL)->GetConnectionString(&connectionProperties(), text);
    });
  }
  HRESULT put_ConnectionString(BSTR text) noexcept override {
    if (!text) return E_POINTER;
    const auto factory = query<IWorkspaceFactory2>(factory_);
    // The factory writes the parsed set straight into properties_. The path stays, so a name with
    // both opens from the new properties and then hands the path to the workspace.
    return factory ? factory->ParseConnectionString(text, properties_.out()) : E_FAIL;
  }

  // Returns S_FALSE if the stored factory class cannot be created. The name keeps the class id, and saves it again.
  HRESULT Load(IStream* stream) noexcept override {
    if (!stream) return E_POINTER;
    RETURN_IF_FAILED(streamForm.load(*this, stream));
    // A name stored without a factory has a null id and gives S_OK. S_FALSE is for an id that was
    // read but whose factory loadFactory could not create.
    return factoryId_ != Guid{} && !factory_ ? S_FALSE : S_OK;
  }

  // IDatabaseCompact
  HRESULT Compact() noexcept override {
    // The two refusals differ: E_UNEXPECTED means that the name holds no factory, and NotSupported
    // means that it has one which cannot compact.
    if (!factory_) return E_UNEXPECTED;
    const auto factory = query<IWorkspaceFactoryCompact>(factory_);
    return factory ? factory->Compact(this) : refuse<IDatabaseCompact>(error::NotSupported);
  }
  HRESULT get_CanCompact(VARIANT_BOOL* can) noexcept override {
    return answer(can, query<IWorkspaceFactoryCompact>(factory_) != nullptr);
  }

  // INameChangeVersionImpl. If either object is unsuitable, the name stays as it is.
  HRESULT ChangeVersion(IUnknown* oldWorkspace, IUnknown* newWorkspace) noexcept override {
    if (!oldWorkspace || !newWorkspace) return E_POINTER;
    // The result of the guard is dropped on purpose, so a failed query or comparison also ends in
    // S_OK with the name unchanged.
    static_cast<void>(guard([&] {
      if (!isSameName(*fullNameOfWorkspace(oldWorkspace))) return;
      const auto other = fullNameOfWorkspace(newWorkspace);
      // Fetched before anything is assigned. If this or the path request fails, neither member has
      // changed, and the final move cannot leave a new path with old properties.
      auto properties = ask(*other, &IWorkspaceName::get_ConnectionProperties);
      // A name without a path stays without one, even if the new workspace reports a path.
      if (!path_.empty()) path_ = ask(*other, &IWorkspaceName::get_PathName).str();
      properties_ = std::move(properties);
    }));
    return S_OK;
  }

  // IMetadata, IMetadataEdit
  HRESULT GetMetadata(IPropertySet** metadata) noexcept override {
    RETURN_IF_FAILED(clearOut(metadata));
    return guard([&] {
      // Opens the workspace on each call. One that has no metadata gives S_FALSE and a null
      // result, whereas SetMetadata fails in that case.
      const auto workspace = query<IMetadata>(open());
      return workspace ? workspace->GetMetadata(metadata) : S_FALSE;
    });
  }
  HRESULT SetMetadata(IPropertySet* metadata) noexcept override {
    return guard([&] { return queryOrThrow<IMetadata>(open())->SetMetadata(metadata); });
  }
  HRESULT SynchronizeMetadata(int32_t, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT CanEdit(VARIANT_BOOL* canEdit) noexcept override {
    RETURN_IF_FAILED(clearOut(canEdit));
    return guard([&] {
      const auto workspace = query<IMetadataEdit>(open());
      // A workspace that cannot edit metadata is a valid answer and not an error: the flag cleared
      // above is returned with S_OK.
      return workspace ? workspace->CanEdit(canEdit) : S_OK;
    });
  }

  // IWorkspaceNameCompareImpl
  HRESULT IsSameConnection(IWorkspaceName* other, VARIANT_BOOL* same) noexcept override {
    return compareWith(other, &IConnectionCompare::IsSameConnection, same);
  }
  HRESULT CompareConnection(IWorkspaceName* other, VARIANT_BOOL* sameDatabase, VARIANT_BOOL* sameUser,
                            VARIANT_BOOL* sameVersion) noexcept override {
    return compareWith(other, &IConnectionCompare::CompareConnections, sameDatabase, sameUser, sameVersion);
  }

 private:
  IWorkspaceFactory& heldFactory() const {
    // Throws, so callers must be inside guard or produce, which turn the Failure into an HRESULT.
    if (!factory_) throw Failure(E_FAIL);
    return *factory_;
  }

  BString factoryProgId() const {
    // Fails without a held factory even if the id is known. The document form relies on this
    // failure to write the class id instead.
    if (!factory_) throw Failure(E_FAIL);
    char16_t* text = nullptr;
    check(ProgIDFromCLSID(factoryId_, &text));
    // ProgIDFromCLSID allocates the text with the COM task allocator, so it is copied into a
    // BString before it is freed.
    BString progId(text);
    CoTaskMemFree(text);
    return progId;
  }

  // Returns the held set. If there is none, reads it from the path and keeps it.
  IPropertySet& connectionProperties() {
    // Reading the file needs the held factory, so a name with a path but no factory fails here
    // with E_FAIL. Once read, the set is kept, and later changes to the file are not noticed until
    // the path is set again.
    if (!properties_ && !path_.empty())
      check(heldFactory().ReadConnectionPropertiesFromFile(BString(path_), properties_.out()));
    if (!properties_) throw Failure(E_FAIL);
    return *properties_;
  }

  // Opens through a new factory object, so that no state of the held one affects the result.
  Ref<IWorkspace> open() {
    // Checked first, because a null id would otherwise be reported below as a class that is not
    // registered.
    if (factoryId_ == Guid{}) throw Failure(E_FAIL, u"The workspace name has no workspace factory.");
    Ref<IWorkspaceFactory> factory;
    const HRESULT created = create(factoryId_, factory);
    // This case is handled apart from other failures so that the message can name the class id.
    // The original code is passed on if the name holds a factory object, and E_FAIL if it does
    // not.
    if (created == REGDB_E_CLASSNOTREG)
      throw Failure(factory_ ? created : E_FAIL,
                    u"No workspace factory is registered for " + FormatGuidString(factoryId_) + u".");
    check(created);
    if (!factory) throw Failure(E_FAIL);
    Ref<IWorkspace> workspace;
    // The file is opened directly only when no properties are held. If an earlier call has already
    // read them through connectionProperties(), the name takes the second route below.
    if (!properties_ && !path_.empty()) {
      check(factory->OpenFromFile(BString(path_), 0, workspace.out()));
      return workspace;
    }
    // With neither path nor properties, the factory is given an empty set, which the name then
    // keeps. From then on the name counts as having properties, so both saved forms write a set.
    if (!properties_) check(create(CLSID_PropertySet, properties_));
    check(factory->Open(properties_.get(), 0, workspace.out()));
    // A workspace opened from properties does not get the path from Open, so it is told
    // separately. One without IWorkspaceConnection makes the whole call fail.
    if (!path_.empty()) check(queryOrThrow<IWorkspaceConnection>(workspace, E_FAIL)->SetPath(BString(path_)));
    return workspace;
  }

  // Returns the path of a connection file for the held properties, or an empty string if none can be written.
  // The name is predictable, so the file is in a directory that other users cannot write to.
  std::u16string DeriveConnectionFilePath() const {
    const auto writer = query<IConnectionFileWriter>(factory_);
    // Needs held properties and a factory that can write connection files. Otherwise get_PathName
    // answers with an empty string.
    if (!writer || !properties_) return {};
    std::u16string result;
    static_cast<void>(guard([&] {
      BString connection;
      check(
          queryOrThrow<IWorkspaceFactory2>(factory_, E_FAIL)->GetConnectionString(properties_.get(), connection.out()));
      // The location follows from the connection string, so equal connections lead to the same
      // file and repeated calls can reuse it.
      const auto file = temporaryConnectionFile(connection.view());
      const BString path(toUtf16(file.native()));
      Ref<IWorkspaceName> unused;
      // A file that already passes the privacy check is used as it is, and any other result leads
      // to a write.
      if (!isPrivateFile(file)) check(writer->WriteConnectionFile(properties_.get(), path, VARIANT_TRUE, unused.out()));
      // Set last, so that a failure in any step above leaves the result empty instead of naming a
      // file that was not written.
      result = path.view();
    }));
    return result;
  }

  // Factories are compared by class, because a workspace creates a new factory object for every request.
  bool isSameName(IWorkspaceName& other) {
    // The order matters for cost: && stops at the first difference, and the property sets come
    // last because connectionProperties() may have to read a file. A name without a held factory
    // matches nothing. Failed requests throw, which ChangeVersion treats as no match.
    return ask(*queryOrThrow<IName>(Ref(&other)), &IName::get_NameString).view() == nameString_ &&
           ask(other, &IWorkspaceName::get_PathName).view() == path_ &&
           ask(other, &IWorkspaceName::get_BrowseName).view() == browseName_ && factory_ &&
           factoryClassOf(other) == factoryId_ && ask(other, &IWorkspaceName::get_Type) == type_ &&
           equalObjects(&connectionProperties(), ask(other, &IWorkspaceName::get_ConnectionProperties).get());
  }
  static Guid factoryClassOf(IWorkspaceName& name) {
    const auto factory = queryOrThrow<IWorkspaceFactory>(ask(name, &IWorkspaceName::get_WorkspaceFactory));
    return guidOf(ask(*factory, &IWorkspaceFactory::GetClassID).get());
  }

  template <class Method, class... Flags>
  HRESULT compareWith(IWorkspaceName* other, Method compare, Flags*... results) noexcept {
    // The answers are cleared before anything else can fail, so a null `other` still leaves them
    // defined.
    RETURN_IF_FAILED(clearOut(results...));
    if (!other) return E_POINTER;
    return guard([&] {
      // The factory is given a copy, so a comparison cannot change the set that this name holds.
      const auto mine = copyOfProperties(connectionProperties());
      const auto theirs = ask(*other, &IWorkspaceName::get_ConnectionProperties);
      if (const auto factory = query<IConnectionCompare>(factory_))
        return (*factory.*compare)(mine.get(), theirs.get(), results...);
      // Without IConnectionCompare there is one test for the whole set, and each flag gets its
      // result. Two connections that differ just in version therefore give false for database,
      // user and version alike.
      bool isEqual = false;
      check(compareObjects(mine.get(), theirs.get(), isEqual));
      ((*results = flag(isEqual)), ...);
      return S_OK;
    });
  }

  // Returns the set to write to a stream or document, or null. The held set is not changed.
  Ref<IPropertySet> propertiesToStore() const {
    if (!properties_) return nullptr;
    // Nothing is omitted unless a flag is exactly VARIANT_TRUE. Once one is, the last two need only be nonzero.
    if (omitsCredentials_ != VARIANT_TRUE && omitsVersion_ != VARIANT_TRUE && omitsMarker_ != VARIANT_TRUE)
      return withEncryptedPassword(*properties_);
    // At least one flag is VARIANT_TRUE, which is -1, from here on. With credentials at -1 and
    // version at 1, the user, password and version are all removed. With version at 1 and the
    // others 0, the method has already returned the full set.
    const auto copy = copyOfProperties(*properties_);
    const auto omit = [&](std::initializer_list<const char16_t*> names) {
      for (const char16_t* name : names) static_cast<void>(copy->RemoveProperty(BString(name)));  // may be missing
    };
    if (omitsCredentials_ == VARIANT_TRUE) omit({kUserProperty, kPasswordProperty});
    if (omitsVersion_) omit({kVersionProperty});
    if (omitsMarker_) omit({u"HISTORICAL_NAME", u"HISTORICAL_TIMESTAMP"});
    // Encryption comes last, so an omitted password is already gone by then.
    return withEncryptedPassword(*copy);
  }
  HRESULT setLoadedProperties(const Ref<IPropertySet>& properties) noexcept {
    // Null is stored too, so loading a name that was saved without properties discards any earlier
    // set. decryptPassword then works on the same object that properties_ holds.
    properties_ = properties;
    return properties ? guard([&] { decryptPassword(*properties); }) : S_OK;
  }

  static HRESULT saveProperties(const WorkspaceName& self, IStream* stream) {
    return guard([&] { return write(stream, self.propertiesToStore(), true); });
  }
  static HRESULT loadProperties(WorkspaceName& self, IStream* stream) {
    Ref<IPropertySet> properties;
    RETURN_IF_FAILED(read(stream, properties));
    return self.setLoadedProperties(properties);
  }
  static HRESULT saveFactory(const WorkspaceName& self, IStream* stream) {
    // The layout is a flag, followed by the class id only if the flag is set. loadFactory must
    // read exactly the same, or the items after it are read from the wrong position.
    const bool hasFactory = self.factoryId_ != Guid{};
    RETURN_IF_FAILED(write(stream, hasFactory));
    return hasFactory ? write(stream, self.factoryId_) : S_OK;
  }
  static HRESULT loadFactory(WorkspaceName& self, IStream* stream) {
    uint8_t hasFactory = 0;
    RETURN_IF_FAILED(read(stream, hasFactory));
    // Cleared before the flag is judged, so a name that is loaded a second time does not keep its
    // former factory.
    self.factory_ = nullptr;
    self.factoryId_ = {};
    // Any flag other than 1 counts as no factory, and no class id is read for it.
    if (hasFactory != 1) return S_OK;
    RETURN_IF_FAILED(read(stream, self.factoryId_));
    tolerate(create(self.factoryId_, self.factory_));  // another host may have registered it
    return S_OK;
  }

  std::u16string path_, nameString_, browseName_;
  // Null means that no set has been given or read yet, not that the connection has no properties.
  Ref<IPropertySet> properties_;
  Guid factoryId_;
  Ref<IWorkspaceFactory> factory_;
  // Stored beside the factory and saved with it, so the type is still known when the factory
  // cannot be created.
  vornWorkspaceType type_ = vornFileSystemWorkspace;
  // Applied when the name is saved, not when the properties are set, so the name in memory still
  // opens with everything it was given. propertiesToStore() reads them.
  VARIANT_BOOL omitsCredentials_ = VARIANT_FALSE, omitsVersion_ = VARIANT_FALSE, omitsMarker_ = VARIANT_FALSE;
};

// The order of these items is the layout of the stream, so moving one makes existing streams
// unreadable. The three omit flags are not part of it, and loading leaves them as they are.
const StreamForm<WorkspaceName> WorkspaceName::streamForm(1,
                                                          {&WorkspaceName::path_,
                                                           &WorkspaceName::nameString_,
                                                           &WorkspaceName::browseName_,
                                                           {saveProperties, loadProperties},
                                                           {saveFactory, loadFactory},
                                                           &WorkspaceName::type_},
                                                          INT16_MIN);

namespace {

// These strings are written to documents, so changing one would stop older documents from
// matching.
constexpr NamedValue kWorkspaceTypeNames[] = {
    {vornFileSystemWorkspace, u"vornFileSystemWorkspace"},
    {vornLocalDatabaseWorkspace, u"vornLocalDatabaseWorkspace"},
    {vornRemoteDatabaseWorkspace, u"vornRemoteDatabaseWorkspace"},
};

using WorkspaceNameElement = DocumentForm<WorkspaceName>::Element;

WorkspaceNameElement unlessEmpty(const char16_t* name, std::u16string WorkspaceName::*member) {
  // The lambda captures `member` by value, because the element outlives this call.
  return WorkspaceNameElement(name, nullptr, member).when([member](auto& self, auto&) {
    return !(self.*member).empty();
  });
}

}  // namespace

const DocumentForm<WorkspaceName> WorkspaceName::documentForm = {
    unlessEmpty(u"NameString", &WorkspaceName::nameString_),
    unlessEmpty(u"PathName", &WorkspaceName::path_),
    unlessEmpty(u"BrowseName", &WorkspaceName::browseName_),
    // A factory without a ProgID, such as one that a host has registered, is written as its class id. An unknown
    // factory does not stop loading.
    {u"WorkspaceFactoryProgID", nullptr,
     [](const WorkspaceName& self, const DocumentPlace& place, const ElementName& name) {
       // Stays empty if there is no factory at all. The element is then still written, with empty
       // text.
       BString progId(u"");
       if (failed(guard([&] { progId = self.factoryProgId(); })) && self.factoryId_ != Guid{})
         RETURN_IF_FAILED(guard([&] { progId = FormatGuidString(self.factoryId_); }));
       return place.put(name, progId);
     },
     [](WorkspaceName& self, const DocumentPlace& place, const ElementName& name) {
       BString progId;
       bool found = false;
       RETURN_IF_FAILED(place.get(name, progId, found));
       if (found) static_cast<void>(self.put_WorkspaceFactoryProgID(progId));
       return S_OK;
     }},
    {u"WorkspaceType", nullptr, kWorkspaceTypeNames, &WorkspaceName::type_, &WorkspaceName::type_},
    WorkspaceNameElement(
        u"ConnectionProperties", nullptr,
        [](const WorkspaceName& self, const DocumentPlace& place, const ElementName& name) {
          // The temporary Ref lives until the end of this statement, so the raw pointer stays
          // valid during put.
          return place.put(name, self.propertiesToStore().get());
        },
        [](WorkspaceName& self, const DocumentPlace& place, const ElementName& name) {
          Ref<IUnknown> object;
          bool found = false;
          RETURN_IF_FAILED(place.get(name, u"PropertySet", object, found));
          // A missing element leaves the held set alone. An object that is not a property set
          // replaces it with null.
          return found ? self.setLoadedProperties(query<IPropertySet>(object)) : S_OK;
        })
        .when([](auto& self, auto&) { return self.properties_ != nullptr; }),
};

}  // namespace vorn
