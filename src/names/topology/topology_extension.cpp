// The workspace extension that knows the private tables of topologies.
#include <vorn/class_ids.h>
#include <vorn/helpers.h>
#include <vorn/topologies.h>
#include <vorn/topology_extension.h>

#include "core/workspace/workspace_extension.h"
#include "framework/collections/enumerators.h"
#include "framework/text/text.h"
#include "names/topology/branch_reconcile.h"
#include "names/topology/topology_list.h"

namespace vorn {

using namespace schema_readers;
using namespace topologies;

namespace {

// The error tables in the order of an export, and the names of the elements that hold them there.
constexpr Tables kExportedTables = Tables(c_topoMetadataTables).subspan(1);
constexpr std::u16string_view kElementNames[] = {u"TopoPointError", u"TopoLineError", u"TopoPolygonError"};

// Returns null for an unknown name.
const TopologyTable* tableOfElement(std::u16string_view element) noexcept {
  for (size_t i = 0; i < std::size(kElementNames); ++i)
    if (FoldCaseEqual()(element, kElementNames[i])) return &kExportedTables[i];
  return nullptr;
}

Ref<IEnumBSTR> enumerateStrings(std::vector<std::u16string> strings) {
  return make<EnumBSTR, IEnumBSTR>(std::move(strings));
}

Ref<IDatasetName> newDatasetName(const Guid& nameClass, BSTR dataset, IWorkspaceName* workspace) {
  auto name = createOrThrow<IDatasetName>(nameClass);
  check(name->put_Name(dataset));
  check(name->putref_WorkspaceName(workspace));
  return name;
}

// Returns the qualified names of these tables of all topologies.
Ref<IStringArray> tableNameArray(IUnknown* workspace, Tables tables) {
  auto names = createOrThrow<IStringArray>(CLSID_StringArray);
  if (tables.empty()) return names;
  for (const Topology& topology : readTopologies(workspace, Read::IdsAndNames))
    for (const std::u16string& name : qualifiedTableNames(*queryOrThrow<ISQLSyntax>(workspace), topology, tables))
      check(names->Add(BString(name)));
  return names;
}

}  // namespace

class TopologyWorkspaceExtension final
    : public Implements<TopologyWorkspaceExtension, Also<IWorkspaceExtension, IWorkspaceExtension3>,
                        Also<IWorkspaceExtension2, IWorkspaceExtension3>, WorkspaceExtension,
                        ICatalogWorkspaceExtension, Also<IWorkspaceExtensionControl, IWorkspaceExtensionControl>,
                        ITopologyWorkspaceExtensionImpl, IWorkspaceDataElementsExtension,
                        IWorkspaceExtensionExportHelper, IDatasetExtensionBranchReconcile> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TopologyWorkspaceExtension, .name = u"TopologyWorkspaceExtension"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"Orlen"); }
  HRESULT GetPrivateDatasetNames(vornDatasetType type, IEnumBSTR** names) noexcept override {
    if (type != vornDTFeatureClass) return clearOut(names);
    return produce<IWorkspaceExtension>(names, [&] {
      std::vector<std::u16string> all;
      for (const Topology& topology : readTopologies(workspace().get(), Read::Ids))
        std::ranges::move(privateTableNames(topology.id), std::back_inserter(all));
      return enumerateStrings(std::move(all));
    });
  }
  HRESULT get_HandlesDatasetType(vornDatasetType type, VARIANT_BOOL* handles) noexcept override {
    return answer(handles, type == vornDTTopology);
  }
  HRESULT GetPrivateDatasetNamesWithOwners(IEnumDatasetName** tables, IEnumDatasetName** owners) noexcept override {
    RETURN_IF_FAILED(clearOut(tables, owners));
    return attempt<IWorkspaceExtension3>([&] {
      const auto source = workspace();
      const auto location = queryOrThrow<IWorkspaceName>(ask(*queryOrThrow<IDataset>(source), &IDataset::get_FullName));
      std::vector<Ref<IDatasetName>> tableNames, ownerNames;
      for (const Topology& topology : readTopologies(source.get(), Read::IdsAndNames)) {
        const auto owner = newDatasetName(CLSID_TopologyName, topology.name, location.get());
        for (const std::u16string& table : privateTableNames(topology.id)) {
          tableNames.push_back(newDatasetName(CLSID_FeatureClassName, BString(table), location.get()));
          ownerNames.push_back(owner);
        }
      }
      auto tableList = make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(tableNames));
      *owners = make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(ownerNames)).detach();
      *tables = tableList.detach();
    });
  }

  // A topology is listed whether or not its tables exist.
  HRESULT ContainsItemsTable(BSTR, ITableNameSet*, VARIANT_BOOL* contains) noexcept override {
    return answer(contains, true);
  }
  HRESULT RemoveOwnedTableNames(BSTR, int32_t, int32_t topologyId, ITableNameSet* tables) noexcept override {
    if (!tables) return E_POINTER;
    return attempt<ICatalogWorkspaceExtension>([&] {
      for (const std::u16string& name : privateTableNames(topologyId)) static_cast<void>(tables->Remove(BString(name)));
    });
  }
  HRESULT get_HasDefinitionID(VARIANT_BOOL* has) noexcept override { return answer(has, true); }
  HRESULT GetDefinitionID(IUnknown* definition, int32_t* id) noexcept override {
    RETURN_IF_FAILED(clearOut(id));
    const auto topology = query<ITopologyDefinition>(definition);
    return topology ? topology->get_TopologyID(id) : E_NOINTERFACE;
  }

  HRESULT GetPrivateTableNames(int32_t topologyId, IEnumBSTR** names) noexcept override {
    return produce<ITopologyWorkspaceExtensionImpl>(names,
                                                    [&] { return enumerateStrings(privateTableNames(topologyId)); });
  }

  HRESULT CreateDataElement(vornDatasetType type, IDataElement** element) noexcept override {
    return produce(element, [&] {
      if (type != vornDTTopology) throw Failure(E_INVALIDARG);
      return createOrThrow<IDataElement>(CLSID_TopologyDataElement);
    });
  }
  HRESULT OwnsDatasetType(vornDatasetType type, VARIANT_BOOL* owns) noexcept override {
    return get_HandlesDatasetType(type, owns);
  }

  HRESULT GetErrorTableNames(IDataset* dataset, IEnumBSTR** tables, IEnumBSTR** elements) noexcept override {
    RETURN_IF_FAILED(clearOut(tables, elements));
    if (!dataset) return E_POINTER;
    return attempt<IWorkspaceExtensionExportHelper>([&] {
      const Topology topology{ask(*queryOrThrow<ITopologyIdentity>(dataset, E_INVALIDARG), &ITopologyIdentity::get_ID),
                              ask(*dataset, &IDataset::get_Name)};
      const auto syntax = queryOrThrow<ISQLSyntax>(ask(*dataset, &IDataset::get_Workspace));
      auto tableList = enumerateStrings(qualifiedTableNames(*syntax, topology, kExportedTables));
      *elements = enumerateStrings({std::begin(kElementNames), std::end(kElementNames)}).detach();
      *tables = tableList.detach();
    });
  }
  HRESULT OpenErrorTable(BSTR name, vornDatasetType type, BSTR element, ITable** table) noexcept override {
    return produce<IWorkspaceExtensionExportHelper>(table, [&] {
      const TopologyTable* wanted = tableOfElement(view(element));
      if (type != vornDTTopology || view(name).empty() || !wanted) throw Failure(E_INVALIDARG);
      Ref<IDataset> topology;
      check(queryOrThrow<IWorkspaceTopologyOpen>(workspace())->OpenTopology(name, topology.out()));
      Ref<IFeatureClass> errors;
      check(queryOrThrow<ITopologyErrorTables>(topology)->GetErrorTable(wanted->shapeType, errors.out()));
      return queryOrThrow<ITable>(errors);
    });
  }

  HRESULT GetDirtyAreaTableNames(IStringArray** names) noexcept override {
    return produce<Branch>(names, [&] { return tableNameArray(workspace().get(), kDirtyAreaTables); });
  }
  HRESULT GetErrorTableNames(IStringArray** names) noexcept override {
    return produce<Branch>(names, [&] { return tableNameArray(workspace().get(), kErrorTables); });
  }
  HRESULT GetTrackedDirtyAreaTableNames(IStringArray** names) noexcept override {
    return produce<Branch>(names, [&] {
      const auto source = workspace();
      const auto state = query<IWorkspaceBranchState>(source);
      const bool isTracked = state && ask(*state, &IWorkspaceBranchState::get_TrackChanges);
      return tableNameArray(source.get(), isTracked ? kDirtyAreaTables : Tables());
    });
  }
  HRESULT BeforeReconcile() noexcept override { return S_OK; }
  HRESULT OnReconcile() noexcept override {
    return attempt<Branch>([&] { forwardToChangedTopologies(workspace().get(), BranchStep::Reconcile); });
  }
  HRESULT OnPost() noexcept override {
    return attempt<Branch>([&] { forwardToChangedTopologies(workspace().get(), BranchStep::Post); });
  }
  HRESULT AfterPost() noexcept override { return S_OK; }

 private:
  using Branch = IDatasetExtensionBranchReconcile;
};

}  // namespace vorn
