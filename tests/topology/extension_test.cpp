/*
 * Exercises the topology workspace extension through COM interfaces, on the instance that a real
 * workspace loads and on instances created by hand. The TopologyExtension fixture asks the
 * workspace's manager for the loaded instance, while extensionOn binds a new one to whatever
 * object a test supplies, usually a wrapper that injects failures or a branch state. For the
 * branch tests, VersionedWorkspace and the VersionedTopology objects it opens share one Branch. A
 * test sets that Branch first, then calls the reconcile interface, and last reads back the calls
 * that the topologies recorded in it.
 */
#include <vorn/catalog.h>
#include <vorn/helpers.h>
#include <vorn/topology_extension.h>

#include "core/names/table_name_set.h"
#include "core/tables/dataset_defaults.h"
#include "framework/collections/enumerators.h"
#include "support/slots.h"
#include "topology/city.h"

namespace vorn {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Reconcile = IDatasetExtensionBranchReconcile;

Strings stringsIn(const Ref<IStringArray>& strings) {
  Strings all;
  for (int32_t i = 0; i < ask(*strings, &IStringArray::get_Count); ++i) {
    BString text;
    check(strings->get_Element(i, text.out()));
    all.push_back(toUtf8(text.view()));
  }
  return all;
}

// Returns a new extension that works on the given object.
template <class I>
Ref<I> extensionOn(IUnknown* workspace) {
  // The control receives its workspace by way of a helper, so the helper must be initialised with
  // the workspace before the control is initialised with the helper.
  const auto helper = create<IWorkspaceHelperImpl>(CLSID_WorkspaceHelper);
  check(helper->Init(0, workspace));
  const auto control = create<IWorkspaceExtensionControl>(CLSID_TopologyWorkspaceExtension);
  check(control->Init(query<IWorkspaceHelper>(helper).get()));
  return query<I>(control);
}

class TopologyExtension : public City {
 protected:
  // The extension that the workspace loads.
  template <class I>
  Ref<I> extension() const {
    Ref<IWorkspaceExtension> found;
    check(query<IWorkspaceExtensionManager>(workspace_)->GetExtensionForType(vornDTTopology, 0, found.out()));
    return query<I>(found);
  }
};

// The lookup by index and the lookup by type must lead to the same object, so the test compares
// the pointers before it looks at the name, GUID and workspace.
TEST_F(TopologyExtension, TheWorkspaceLoadsItOnce) {
  const auto manager = query<IWorkspaceExtensionManager>(workspace_);
  Ref<IWorkspaceExtension> found;
  ASSERT_EQ(ask(*manager, &IWorkspaceExtensionManager::get_Count), 1);
  ASSERT_EQ(manager->get_Extension(0, VARIANT_TRUE, VARIANT_TRUE, found.out()), S_OK);
  EXPECT_EQ(found, extension<IWorkspaceExtension>());
  EXPECT_EQ(nameOf(found), "Orlen");
  EXPECT_EQ(view(ask(*ask(*found, &IWorkspaceExtension::get_GUID), &IUID::get_Value).bstrVal),
            u"{8C690139-67BE-4B5F-86D7-B73474DB26D0}");
  EXPECT_EQ(ask(*query<IWorkspaceExtension2>(found), &IWorkspaceExtension2::get_Workspace), workspace_);

  // With one extension loaded, 0 is the sole valid index, and -1 and 1 are its nearest invalid
  // neighbours.
  for (const int32_t index : {-1, 1}) EXPECT_EQ(manager->get_Item(index, found.out()), E_INVALIDARG);
  // A type that no extension serves is a success with a null result, so a caller has to test the
  // pointer as well as the HRESULT.
  EXPECT_EQ(manager->GetExtensionForType(vornDTGeometricNetwork, 0, found.out()), S_OK);
  EXPECT_EQ(found, nullptr);
}

TEST_F(TopologyExtension, ItDoesNotKeepTheFileOpenAndFailsCleanlyWithoutAWorkspace) {
  const auto orphan = extension<IWorkspaceExtension3>();
  Ref<IEnumDatasetName> kept, keptOwners;
  // This call has to succeed while the workspace is still there, so that the failures below can
  // only come from its loss. The two enumerators stay in scope until the end, which shows that
  // neither they nor the extension hold the file open.
  ASSERT_EQ(orphan->GetPrivateDatasetNamesWithOwners(kept.out(), keptOwners.out()), S_OK);
  workspace_ = nullptr;
  EXPECT_FALSE(isFileOpen());
  EXPECT_EQ(ask(*orphan, &IWorkspaceExtension2::get_Workspace), nullptr);

  // Two ways of having no workspace are covered: an extension whose workspace has gone, and one
  // that was created but never initialised. Both must answer E_FAIL from each of these calls.
  for (const auto& extension : {orphan, create<IWorkspaceExtension3>(CLSID_TopologyWorkspaceExtension)}) {
    Ref<IEnumBSTR> names;
    Ref<IEnumDatasetName> tables, owners;
    Ref<IStringArray> array;
    Ref<ITable> table;
    EXPECT_EQ(extension->GetPrivateDatasetNames(vornDTFeatureClass, names.out()), E_FAIL);
    EXPECT_EQ(extension->GetPrivateDatasetNamesWithOwners(tables.out(), owners.out()), E_FAIL);
    EXPECT_EQ(query<Reconcile>(extension)->GetTrackedDirtyAreaTableNames(array.out()), E_FAIL);
    EXPECT_EQ(query<Reconcile>(extension)->OnPost(), E_FAIL);
    EXPECT_EQ(query<IWorkspaceExtensionExportHelper>(extension)->OpenErrorTable(BString(u"Surface"), vornDTTopology,
                                                                                BString(u"TopoLineError"), table.out()),
              E_FAIL);
  }
}

TEST_F(TopologyExtension, NamesFourTablesForEachCurrentTopology) {
  const auto listing = extension<IWorkspaceExtension>();
  Ref<IEnumBSTR> names;
  ASSERT_EQ(listing->GetPrivateDatasetNames(vornDTFeatureClass, names.out()), S_OK);
  // Three topologies with four tables each make 12.
  EXPECT_EQ(stringsIn(names).size(), 12u);
  ASSERT_EQ(openTopology(u"Signage")->Delete(), S_OK);
  // The same extension object is asked again after the delete, so a list cached from the first
  // call would fail here. Signage has ID 2, which leaves the tables of 1 and 3.
  ASSERT_EQ(listing->GetPrivateDatasetNames(vornDTFeatureClass, names.out()), S_OK);
  EXPECT_THAT(stringsIn(names), ElementsAre("T_1_DirtyAreas", "T_1_PolyErrors", "T_1_LineErrors", "T_1_PointErrors",
                                            "T_3_DirtyAreas", "T_3_PolyErrors", "T_3_LineErrors", "T_3_PointErrors"));
  // Only the feature class type has private tables to list. Another type gives S_OK with a null
  // enumerator, not an empty one.
  EXPECT_EQ(listing->GetPrivateDatasetNames(vornDTTable, names.out()), S_OK);
  EXPECT_EQ(names, nullptr);
}

TEST_F(TopologyExtension, EachPrivateTableOpensAndIsPairedWithItsTopology) {
  Ref<IEnumDatasetName> tables, owners;
  ASSERT_EQ(extension<IWorkspaceExtension3>()->GetPrivateDatasetNamesWithOwners(tables.out(), owners.out()), S_OK);
  const auto open = [](const Ref<IDatasetName>& name) { return ask(*query<IName>(name), &IName::Open); };
  int count = 0;
  for (Ref<IDatasetName> table; fetched(tables->Next(table.out())); ++count) {
    // The two enumerators run in parallel: the owner at a position belongs to the table at the
    // same position. Exactly one owner must therefore be taken for each table, or all later pairs
    // would shift.
    const auto topology = query<ITopologyIdentity>(open(ask(*owners, &IEnumDatasetName::Next)));
    // The underscore after the ID matters: without it, the prefix for topology 1 would also accept
    // a table such as T_12_DirtyAreas.
    EXPECT_THAT(nameOf(query<IDataset>(open(table))),
                testing::StartsWith("T_" + std::to_string(ask(*topology, &ITopologyIdentity::get_ID)) + "_"));
  }
  EXPECT_EQ(count, 12);
  // The loop has taken 12 owners by now, so anything left here would be an owner without a table.
  EXPECT_THAT(namesIn(owners), IsEmpty());
}

TEST_F(TopologyExtension, AFailureAtAnyStepIsReturned) {
  const auto workspace = wrap();
  const auto listing = extensionOn<IWorkspaceExtension>(workspace->controlling());
  Ref<IEnumBSTR> names;
  for (int step = 0; step < 5; ++step) {  // Evaluate, three rows and the end
    // Assigning a whole new log also sets its step count back to 0, so each pass counts from its
    // own Evaluate. With failingStep 2, Evaluate and the first row succeed and the second row
    // fails.
    workspace->log = {.failingStep = step};
    EXPECT_EQ(listing->GetPrivateDatasetNames(vornDTFeatureClass, names.out()), error::DatabaseError) << step;
    // A failure must not hand out a partial list, even at step 4, when all three rows have already
    // been read.
    EXPECT_EQ(names, nullptr);
  }
  // A missing table at Evaluate counts as having no topologies, not as an error. The result is
  // then an empty enumerator, unlike the null one for a type without private tables.
  workspace->log = {.failingStep = 0, .failure = error::TableNotFound};
  ASSERT_EQ(listing->GetPrivateDatasetNames(vornDTFeatureClass, names.out()), S_OK);
  ASSERT_TRUE(names);
  EXPECT_THAT(stringsIn(names), IsEmpty());
}

TEST_F(TopologyExtension, ServesTheCatalog) {
  Ref<IDataElement> element;
  const auto elements = extension<IWorkspaceDataElementsExtension>();
  EXPECT_EQ(elements->CreateDataElement(vornDTTable, element.out()), E_INVALIDARG);
  ASSERT_EQ(elements->CreateDataElement(vornDTTopology, element.out()), S_OK);
  ASSERT_EQ(query<ITopologyDefinition>(element)->put_TopologyID(7), S_OK);

  const auto catalog = extension<ICatalogWorkspaceExtension>();
  int32_t id = 0;
  // The workspace itself is no topology definition, so asking it for an ID fails at the interface
  // query.
  EXPECT_EQ(catalog->GetDefinitionID(workspace_.get(), &id), E_NOINTERFACE);
  ASSERT_EQ(catalog->GetDefinitionID(throughXml(element.get()).get(), &id), S_OK);
  EXPECT_EQ(id, 7);

  const auto tables = make<TableNameSet, ITableNameSet>();
  // The first two names belong to topology 7, one of them in lower case to show that matching
  // ignores case. The third belongs to topology 1 and has to survive.
  const BString names[] = {u"t_7_dirtyareas", u"T_7_PointErrors", u"T_1_PointErrors"};
  for (const BString& name : names) check(tables->Add(name, element.get()));
  ASSERT_EQ(catalog->RemoveOwnedTableNames(nullptr, 1, id, tables.get()), S_OK);
  // Remove serves as the probe here: S_FALSE means that the name was already gone, S_OK that it
  // was still in the set. Comparing addresses picks out the third name by its position.
  for (const BString& name : names) EXPECT_EQ(tables->Remove(name), &name == &names[2] ? S_OK : S_FALSE);
}

TEST_F(TopologyExtension, ExportedElementNamesOpenTheirTables) {
  const auto exporter = extension<IWorkspaceExtensionExportHelper>();
  Ref<IEnumBSTR> tables, elements;
  // The two lists correspond by position, so T_3_PointErrors is exported as TopoPointError. Their
  // order is points, lines, polygons, the reverse of the order in which the private tables are
  // listed.
  ASSERT_EQ(exporter->GetErrorTableNames(openTopology(u"Shores").get(), tables.out(), elements.out()), S_OK);
  EXPECT_THAT(stringsIn(tables), ElementsAre("T_3_PointErrors", "T_3_LineErrors", "T_3_PolyErrors"));
  EXPECT_THAT(stringsIn(elements), ElementsAre("TopoPointError", "TopoLineError", "TopoPolygonError"));
  // The workspace is a dataset too, so it gets past the parameter type and has to be refused for
  // not being a topology.
  EXPECT_EQ(exporter->GetErrorTableNames(query<IDataset>(workspace_).get(), tables.out(), elements.out()),
            E_INVALIDARG);

  // A case that leaves out a field keeps its default: a topology type, success, and an empty table
  // name. The refused cases rely on this, as their empty name stands for a null table. The cases
  // also separate bad arguments, such as an empty topology name or DirtyAreas as the element, from
  // a well-formed name that finds no topology.
  const struct {
    const char16_t *topology, *element;
    vornDatasetType type = vornDTTopology;
    HRESULT result = S_OK;
    std::string table;
  } cases[] = {
      {.topology = u"Shores", .element = u"TopoPointError", .table = "T_3_PointErrors"},
      {.topology = u"Shores", .element = u"TopoLineError", .table = "T_3_LineErrors"},
      {.topology = u"Surface", .element = u"topopolygonerror", .table = "T_1_PolyErrors"},
      {.topology = u"Shores", .element = u"DirtyAreas", .result = E_INVALIDARG},
      {.topology = u"", .element = u"TopoLineError", .result = E_INVALIDARG},
      {.topology = u"Shores", .element = u"TopoLineError", .type = vornDTTable, .result = E_INVALIDARG},
      {.topology = u"Flow", .element = u"TopoLineError", .result = error::DatasetNotFound},
  };
  for (const auto& c : cases) {
    Ref<ITable> table;
    EXPECT_EQ(exporter->OpenErrorTable(BString(c.topology), c.type, BString(c.element), table.out()), c.result);
    EXPECT_EQ(table ? nameOf(query<IDataset>(table)) : "", c.table);
  }
}

// Compiled COM callers reach a method by its position in the vtable, not by its name. Adding,
// removing or moving a method ahead of one of these would still compile but send such callers to
// the wrong method, so the positions are fixed here.
TEST(ExtensionSlots, MatchCompiledCallers) {
  EXPECT_EQ(slotOf(&IWorkspaceExtensionManager::get_ExtensionCount), 8u);
  EXPECT_EQ(slotOf(&IWorkspaceExtensionManager::GetExtensionForType), 11u);
  EXPECT_EQ(slotOf(&IWorkspaceDatasetExtension::GetDatasetNames), 13u);
  EXPECT_EQ(slotOf(&IWorkspaceExtensionExportHelper::OpenErrorTable), 6u);
  EXPECT_EQ(slotOf(&ICatalogSearch::GetRelatedItemsOfType), 12u);
  EXPECT_EQ(slotOf(&ICatalogSearch::GetRootFolder), 25u);
  EXPECT_EQ(slotOf(&ICatalogItem::get_DatasetSubtype1), 14u);
  EXPECT_EQ(slotOf(&ICatalogItem::get_CasedPhysicalName), 30u);
}

// --- Branch versions -----------------------------------------------------------------------------

// The state of a branch version, and the calls that its topologies have received.
struct Branch {
  // The two lists are served through different interfaces, IWorkspaceBranchState and
  // IWorkspaceBranchChanges, so a test can tell which of them the extension consults.
  std::vector<std::u16string> changedInState, changedInChanges;
  bool tracksChanges = false, isVersioned = true;
  // Returned by OnReconcile and OnPost of each topology, after the call has been recorded.
  HRESULT topologyResult = S_OK;
  // Each entry is the call followed by the topology name, such as "post Surface".
  Strings calls;
};

class VersionedTopology final : public Implements<VersionedTopology, DatasetDefaults<>, Reconcile, ITopologyStateSource,
                                                  IDatasetFlags, Extends<wrapped::Wrapper>> {
 public:
  static constexpr ClassInfo about{};
  // The Branch is held by reference and belongs to the VersionedWorkspace, which therefore has to
  // outlive the topologies it opens.
  VersionedTopology(IDataset* topology, Branch& branch) : Implements(topology), branch_(branch) {}

  HRESULT get_Name(BSTR* name) noexcept override { return real<IDataset>()->get_Name(name); }
  HRESULT get_FullName(IName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornDatasetType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Workspace(IWorkspace**) noexcept override { return E_NOTIMPL; }

  HRESULT OnReconcile() noexcept override { return record("reconcile "); }
  HRESULT OnPost() noexcept override { return record("post "); }
  // The topology acts as its own state object, so whoever follows it finds get_Flag on this same
  // object.
  HRESULT get_StateObject(IUnknown** object) noexcept override { return answer(object, controlling()); }
  HRESULT get_Flag(VARIANT_BOOL* value) noexcept override { return answer(value, branch_.isVersioned); }
  HRESULT GetDirtyAreaTableNames(IStringArray**) noexcept override { return E_NOTIMPL; }
  HRESULT GetErrorTableNames(IStringArray**) noexcept override { return E_NOTIMPL; }
  HRESULT GetTrackedDirtyAreaTableNames(IStringArray**) noexcept override { return E_NOTIMPL; }
  HRESULT BeforeReconcile() noexcept override { return E_NOTIMPL; }
  HRESULT AfterPost() noexcept override { return E_NOTIMPL; }

 private:
  // The entry is added before the result is returned, so a topology that is set to fail still
  // shows that it was called.
  HRESULT record(const char* call) {
    branch_.calls.push_back(call + nameOf(real<IDataset>()));
    return branch_.topologyResult;
  }
  Branch& branch_;
};

// The two interfaces have a method of the same signature, so each needs a class of its own to implement it.
template <class I>
struct ChangeList : I {
  HRESULT GetChangedTables(IEnumBSTR** names) noexcept override {
    // No changes are reported as a null enumerator with success, so the extension has to cope with
    // null as well as with a filled list.
    return produce(names, [&] { return changed->empty() ? nullptr : make<EnumBSTR, IEnumBSTR>(*changed); });
  }
  // Points into the owner's Branch and must be set before the first call. Since it refers to the
  // vector and not to a copy, a Branch assigned later is seen at once.
  const std::vector<std::u16string>* changed = nullptr;
};

class VersionedWorkspace final
    : public Implements<VersionedWorkspace, ChangeList<IWorkspaceBranchState>, ChangeList<IWorkspaceBranchChanges>,
                        IWorkspaceTopologyOpen, Extends<wrapped::Workspace>> {
 public:
  static constexpr ClassInfo about{};
  explicit VersionedWorkspace(IWorkspace* workspace) : Implements(workspace) {
    // Both bases have a member called changed, so each assignment has to name the base it means.
    ChangeList<IWorkspaceBranchState>::changed = &branch.changedInState;
    ChangeList<IWorkspaceBranchChanges>::changed = &branch.changedInChanges;
  }
  Branch branch;

  HRESULT get_TrackChanges(VARIANT_BOOL* tracks) noexcept override { return answer(tracks, branch.tracksChanges); }
  // Opens the real topology first and wraps it. Each call makes a new wrapper, but they share one
  // Branch, so the calls to topologies opened separately end up in a single list.
  HRESULT OpenTopology(BSTR name, IDataset** topology) noexcept override {
    return produce(topology, [&] {
      Ref<IDataset> opened;
      check(real<IWorkspaceTopologyOpen>()->OpenTopology(name, opened.out()));
      return make<VersionedTopology, IDataset>(opened.get(), branch);
    });
  }
};

class TopologyBranches : public TopologyExtension {
 protected:
  // Members are initialised in the order of their declaration, and the two below are built from
  // this one, so it has to stay first.
  const Ref<VersionedWorkspace> versioned_ = wrap<VersionedWorkspace>();
  const Ref<Reconcile> reconcile_ = extensionOn<Reconcile>(versioned_->controlling());
  Branch& branch_ = versioned_->branch;
};

TEST_F(TopologyBranches, ListTheirTablesQualifiedLikeTheTopology) {
  for (const char16_t* name : {u"Surface", u"Signage"}) ASSERT_EQ(openTopology(name)->Delete(), S_OK);
  // Writes the qualified name straight into the catalog table. The part up to the last dot is what
  // the tables must take over: Gis.Ann.Shores with ID 3 gives Gis.Ann.T_3_DirtyAreas.
  execute(u"UPDATE vorn_Topologies SET Name = 'Gis.Ann.Shores'");
  EXPECT_THAT(stringsIn(ask(*reconcile_, &Reconcile::GetDirtyAreaTableNames)), ElementsAre("Gis.Ann.T_3_DirtyAreas"));
  EXPECT_THAT(stringsIn(ask(*reconcile_, &Reconcile::GetErrorTableNames)),
              ElementsAre("Gis.Ann.T_3_PolyErrors", "Gis.Ann.T_3_LineErrors", "Gis.Ann.T_3_PointErrors"));
  // Without change tracking the tracked list is empty although the dirty area table exists. The
  // same extension must notice when tracking is switched on.
  EXPECT_THAT(stringsIn(ask(*reconcile_, &Reconcile::GetTrackedDirtyAreaTableNames)), IsEmpty());
  branch_.tracksChanges = true;
  EXPECT_THAT(stringsIn(ask(*reconcile_, &Reconcile::GetTrackedDirtyAreaTableNames)),
              ElementsAre("Gis.Ann.T_3_DirtyAreas"));
}

// In turn: nothing changed; names that belong to no topology; two classes of Surface, which must
// still be called only once; Signage found by its own error table and Shores by a class from the
// other list; and a match on a topology that is not versioned.
TEST_F(TopologyBranches, OnlyVersionedTopologiesWithAChangedTableAreCalled) {
  const struct {
    Branch branch;
    Strings called;
  } cases[] = {
      {{}, {}},
      {{.changedInState = {u"Pipes", u"T_9_DirtyAreas"}}, {}},
      {{.changedInState = {u"LANES", u"Streets"}}, {"Surface"}},
      {{.changedInState = {u"t_2_lineerrors"}, .changedInChanges = {u"Rivers"}}, {"Signage", "Shores"}},
      {{.changedInChanges = {u"Rivers"}, .isVersioned = false}, {}},
  };
  for (const auto& c : cases) {
    // branch_ is a reference, so this overwrites the state inside the workspace wrapper and also
    // empties the calls left by the previous case.
    branch_ = c.branch;
    EXPECT_EQ(reconcile_->OnReconcile(), S_OK);
    EXPECT_EQ(reconcile_->OnPost(), S_OK);
    Strings expected;
    for (const std::string& name : c.called) expected.insert(expected.end(), {"reconcile " + name, "post " + name});
    // The order in which the topologies are visited is left open; only the set of calls and their
    // number count.
    EXPECT_THAT(branch_.calls, testing::UnorderedElementsAreArray(expected));
  }
}

TEST_F(TopologyBranches, AFailingTopologyEndsTheWalk) {
  // Streets and Rivers belong to different topologies, so two would be called if the walk went on
  // after the first failure.
  branch_ = {.changedInState = {u"Streets", u"Rivers"}, .topologyResult = error::LockRefused};
  EXPECT_EQ(reconcile_->OnReconcile(), error::LockRefused);
  EXPECT_EQ(branch_.calls.size(), 1u);
}

TEST_F(TopologyBranches, PostIsRefusedWhileChangesAreTracked) {
  // T_1_DirtyAreas comes first in the changes, yet the message has to name LANES, a member class
  // of Surface.
  branch_ = {.changedInState = {u"Streets"},
             .changedInChanges = {u"T_1_DirtyAreas", u"LANES", u"Streets"},
             .tracksChanges = true};
  EXPECT_EQ(reconcile_->OnPost(), error::ClassExcludedFromPost);
  EXPECT_THAT(stored::lastError(), HasSubstr("[LANES]"));
  // The same state does not stop a reconcile. The recorded calls then show that the refused post
  // had not reached the topology.
  EXPECT_EQ(reconcile_->OnReconcile(), S_OK);
  EXPECT_THAT(branch_.calls, ElementsAre("reconcile Surface"));

  // The post must not pass just because the member classes cannot be listed.
  branch_.changedInChanges.clear();
  // The wrapper now denies this one interface and still forwards the others. With the changes
  // cleared there is no class left to refuse, so the error can only come from the missing
  // interface.
  versioned_->hidden = IWorkspaceTopologies::iid;
  EXPECT_EQ(reconcile_->OnPost(), E_NOINTERFACE);
}

TEST_F(TopologyBranches, PostFailsIfTheSourceOfTheTopologiesIsUnknown) {
  // No table has changed in this branch, but the post must still report the failure and not take
  // it for having nothing to do.
  versioned_->usesCatalogResult = error::DatabaseError;
  EXPECT_EQ(reconcile_->OnPost(), error::DatabaseError);
}

TEST_F(TopologyBranches, AWorkspaceWithoutVersionsCannotReconcile) {
  const auto plain = extension<Reconcile>();
  EXPECT_EQ(plain->OnReconcile(), E_NOINTERFACE);
  EXPECT_EQ(plain->OnPost(), E_NOINTERFACE);
  // Listing tracked tables is a plain question, so a workspace without branch versions answers it
  // with an empty list where the two actions fail.
  EXPECT_THAT(stringsIn(ask(*plain, &Reconcile::GetTrackedDirtyAreaTableNames)), IsEmpty());
}

}  // namespace
}  // namespace vorn
