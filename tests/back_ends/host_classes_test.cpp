// Classes that a host registers for the whole process.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include <vorn/dataset_names.h>
#include <vorn/exports.h>
#include <vorn/names.h>
#include <vorn/selections.h>
#include <vorn/workspace_name.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "selections/wrapped_table.h"
#include "storage/rows.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

// Tests class factories that a host registers under an ID of its own, and the names, selections
// and threads that depend on them. HostFactory leaves the opening to a local factory but reports
// kFactoryId, so a workspace name made with it can be opened only while a HostClassFactory is
// registered under that ID. HostWorkspace and HostTable put such a factory behind an ordinary
// table, to test how tables are recognized without a path. The class factories live on the stack,
// so a test has to unregister them before it returns, and their counts show whether the library
// gave back its references.
constexpr Guid kFactoryId{"5A9C1D10-0000-4000-8000-0000000000B1"};

// A workspace factory of another library. It opens local workspaces.
class HostFactory final : public Implements<HostFactory, IWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.name = u"HostFactory"};
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override { return local_->get_WorkspaceType(type); }
  HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept override { return local_->IsWorkspace(path, is); }
  HRESULT Create(BSTR, BSTR, IPropertySet*, int32_t, IName**) noexcept override { return E_NOTIMPL; }
  HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) noexcept override {
    return local_->Open(properties, window, workspace);
  }
  HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) noexcept override {
    return local_->OpenFromFile(path, window, workspace);
  }
  // Answers with kFactoryId and not with the ID of the local factory that does the work. A name
  // made with this factory therefore looks for the registered class when it is opened.
  HRESULT GetClassID(IUID** clsid) noexcept override {
    const auto id = create<IUID>(CLSID_UID);
    RETURN_IF_FAILED(query<IUIDGuid>(id)->SetGuid(kFactoryId, 0));
    return answer(clsid, id);
  }
  HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept override {
    return local_->ReadConnectionPropertiesFromFile(path, properties);
  }
  HRESULT QueryValue(int32_t, IUnknown**) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IWorkspaceFactory> local_ = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
};

// Like a host's own, it does not count as an object of the library.
struct HostClassFactory final : IClassFactory {
  // The comma expressions yield their last operand, so a known interface adds a reference before
  // the pointer is handed out, and an unknown one sets the output to null.
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    return iid == IClassFactory::iid || iid == IUnknown::iid ? (AddRef(), *out = this, S_OK)
                                                             : (*out = nullptr, E_NOINTERFACE);
  }
  uint32_t AddRef() noexcept override { return ++references; }
  // Only counts, and does not delete at zero, because the tests keep the object on the stack. It
  // must outlive its registration.
  uint32_t Release() noexcept override { return --references; }
  // Makes a new HostFactory for each call. The temporary reference lasts until QueryInterface has
  // added the caller's own, and if the interface is refused, the object goes with it.
  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept override {
    if (outer) return CLASS_E_NOAGGREGATION;
    return make<HostFactory, IWorkspaceFactory>()->QueryInterface(iid, out);
  }
  HRESULT LockServer(int32_t) noexcept override { return E_NOTIMPL; }

  // Atomic because several threads create objects while another registers. It starts at zero, so a
  // test can expect exactly zero again after unregistering.
  std::atomic<uint32_t> references = 0;
};

TEST(HostClassesTest, SavedNamesOpenThroughARegisteredFactory) {
  const Folder folder;
  HostClassFactory classes;
  {
    // The block releases the table and its workspace, so the names below have to open the file
    // anew.
    const auto table =
        newTable(newWorkspace(folder.file()), u"Streets", newFields({newField(u"Id", vornFieldTypeOID)}));
  }
  const auto workspaceName = create<IWorkspaceNameImpl>(CLSID_WorkspaceName);
  ASSERT_EQ(workspaceName->Init(wide(folder.file()), nullptr, make<HostFactory, IWorkspaceFactory>().get()), S_OK);
  const auto name = create<IDatasetName>(CLSID_TableName);
  ASSERT_EQ(name->put_Name(BString(u"Streets")), S_OK);
  ASSERT_EQ(name->putref_WorkspaceName(query<IWorkspaceName>(workspaceName).get()), S_OK);

  Ref<IUnknown> opened;
  // The name itself and a copy that was saved to a stream must both fail while nothing is
  // registered, with the missing class ID in the error text.
  for (const auto& copy : {Ref<IUnknown>(name), throughStream(name.get())}) {
    EXPECT_TRUE(failed(query<IName>(copy)->Open(opened.out())));
    EXPECT_THAT(lastError(), testing::HasSubstr("5A9C1D10-0000-4000-8000-0000000000B1"));
  }
  ASSERT_EQ(QxRegisterClassFactory(kFactoryId, &classes), S_OK);
  // The XML copy is of the workspace name alone, so the last pass opens a workspace where the
  // other two open the table.
  for (const auto& copy : {Ref<IUnknown>(name), throughStream(name.get()), throughXml(workspaceName.get())}) {
    EXPECT_EQ(query<IName>(copy)->Open(opened.out()), S_OK) << lastError();
    EXPECT_TRUE(opened);
  }
  opened = nullptr;
  EXPECT_EQ(QxUnregisterClassFactory(kFactoryId), S_OK);
  EXPECT_EQ(classes.references, 0u);
  // The name that opened before fails again, so it must look the class up at each Open and not
  // keep what it found.
  EXPECT_EQ(query<IName>(name)->Open(opened.out()), REGDB_E_CLASSNOTREG);
}

// A workspace of that factory which was opened by properties, and so has no path.
class HostWorkspace final : public Implements<HostWorkspace, Extends<LimitedWorkspace>> {
 public:
  static constexpr ClassInfo about{.name = u"HostWorkspace"};
  // The server becomes the SERVER property, which is the one thing in which the workspaces of this
  // test differ.
  HostWorkspace(Ref<IWorkspace> inner, const char16_t* server)
      : Implements(std::move(inner), 0), properties_(connection({{u"SERVER", server}})) {}
  HRESULT get_PathName(BSTR* path) noexcept override { return answer(path, u""); }
  HRESULT get_ConnectionProperties(IPropertySet** out) noexcept override { return answer(out, properties_); }
  // Makes another factory for each call, so the pointers from two calls differ even for one
  // workspace.
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** out) noexcept override {
    return answer(out, make<HostFactory, IWorkspaceFactory>());
  }

 private:
  const Ref<IPropertySet> properties_;
};
// Each wrapper builds its own HostWorkspace, so two wrappers of one table have no workspace object
// in common.
class HostTable final : public Implements<HostTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"HostTable"};
  HostTable(const Ref<ITable>& table, const char16_t* server)
      : Implements(table, Wrapping()),
        workspace_(make<HostWorkspace, IWorkspace>(ask(*query<IDataset>(table), &IDataset::get_Workspace), server)) {}
  HRESULT get_Workspace(IWorkspace** out) noexcept override { return answer(out, workspace_); }
  // Gives the name the connection properties and the factory but a null path, so it identifies the
  // table by SERVER, the factory's class ID and the table's name.
  HRESULT get_FullName(IName** out) noexcept override {
    return produce(out, [&] {
      const auto workspaceName = create<IWorkspaceNameImpl>(CLSID_WorkspaceName);
      const auto name = create<IDatasetName>(CLSID_TableName);
      check(workspaceName->Init(nullptr, ask(*workspace_, &IWorkspace::get_ConnectionProperties).get(),
                                ask(*workspace_, &IWorkspace::get_WorkspaceFactory).get()));
      check(name->put_Name(ask(*this, &IDataset::get_Name)));
      check(name->putref_WorkspaceName(query<IWorkspaceName>(workspaceName).get()));
      return query<IName>(name);
    });
  }

 private:
  const Ref<IWorkspace> workspace_;
};

TEST(HostClassesTest, ATableIsRecognizedInAllItsObjects) {
  const Folder folder;
  const auto streets =
      newTable(newWorkspace(folder.file()), u"Streets", newFields({newField(u"Id", vornFieldTypeOID)}));
  // Wraps the same stored table anew at each call. Two selections on "one" thus belong to
  // different objects that must count as one table, while "two" must count as another although the
  // rows are the same.
  const auto selectionOn = [&](const char16_t* server) {
    const auto selection = create<ISelectionSetImpl>(CLSID_FIDSetSelection);
    check(selection->Init(make<HostTable, ITable>(streets, server).get(), nullptr, vornSelectionTypeIDs,
                          vornSelectionOptionAll, nullptr));
    return query<ISelectionSet>(selection);
  };
  const auto selection = selectionOn(u"one");
  Ref<ISelectionSet> both;
  EXPECT_EQ(selection->Combine(selectionOn(u"one").get(), vornSetUnion, both.out()), S_OK) << lastError();
  EXPECT_EQ(selection->Combine(selectionOn(u"two").get(), vornSetUnion, both.out()), E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("different tables"));
}

TEST(HostClassesTest, AClassIdHasOneFactory) {
  HostClassFactory classes, others;
  // A null factory is refused and leaves nothing behind, as the failing unregistration after it
  // shows.
  EXPECT_EQ(QxRegisterClassFactory(kFactoryId, nullptr), E_POINTER);
  EXPECT_EQ(QxUnregisterClassFactory(kFactoryId), REGDB_E_CLASSNOTREG);
  // The library's own class IDs cannot be taken over, even before a host has registered anything.
  for (const Guid& own : {CLSID_Field, CLSID_LocalWorkspaceFactory, CLSID_PropertySet})
    EXPECT_EQ(QxRegisterClassFactory(own, &classes), CO_E_OBJISREG);
  ASSERT_EQ(QxRegisterClassFactory(kFactoryId, &classes), S_OK);
  // The second factory does not replace the first. Its count must still be zero at the end, so the
  // refused call may not keep a reference.
  EXPECT_EQ(QxRegisterClassFactory(kFactoryId, &others), CO_E_OBJISREG);
  EXPECT_EQ(DllCanUnloadNow(), S_OK) << "a registered class does not keep the library loaded";
  {
    const auto field = create<IField>(CLSID_Field);
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
  }
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
  EXPECT_EQ(QxUnregisterClassFactory(kFactoryId), S_OK);
  EXPECT_EQ(classes.references, 0u);
  EXPECT_EQ(others.references, 0u);
}

TEST(HostClassesTest, ThreadsCreateObjectsWhileTheFactoryComesAndGoes) {
  HostClassFactory classes;
  std::atomic<int> created = 0;
  {
    // The destructor of each jthread requests a stop and joins. The end of the block therefore
    // ends the loops before the count is read and before the objects that the threads use are
    // destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i)
      threads.emplace_back([&](const std::stop_token& done) {
        while (!done.stop_requested()) {
          Ref<IWorkspaceFactory> factory;
          // Both results are right, since the registration may come or go just before the call.
          // Other results fail the test.
          const HRESULT result = create(kFactoryId, factory);
          EXPECT_TRUE(result == S_OK || result == REGDB_E_CLASSNOTREG);
          if (factory) ++created;
        }
      });
    // Runs at least 2000 rounds, and goes on after that until some thread has created a factory,
    // so that the test cannot pass on refusals alone.
    for (int times = 0; times < 2000 || created == 0; ++times) {
      ASSERT_EQ(QxRegisterClassFactory(kFactoryId, &classes), S_OK);
      std::this_thread::yield();
      ASSERT_EQ(QxUnregisterClassFactory(kFactoryId), S_OK);
    }
  }
  EXPECT_EQ(classes.references, 0u);
}

}  // namespace
}  // namespace vorn::stored
