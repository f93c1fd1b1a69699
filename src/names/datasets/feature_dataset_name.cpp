// The name of a feature dataset. It also lists the names of the dataset's contents, which it asks the workspace for.
#include <vorn/class_ids.h>
#include <vorn/containers.h>
#include <vorn/dataset_name_details.h>
#include <vorn/enumerators.h>
#include <vorn/workspace_extensions.h>

#include "core/workspace/workspaces.h"
#include "names/datasets/name_services.h"

namespace vorn {
namespace {

// Null enumerations are left out.
Ref<IEnumDatasetName> joinedNames(const std::vector<Ref<IEnumDatasetName>>& lists) {
  // Without any lists the result is an aggregate to which nothing was added, not null. A failure
  // to create it or to add a list is thrown, so callers run this inside produce.
  Ref<IAggregateDatasetNameEnumImpl> all;
  check(create(CLSID_AggregateDatasetNameEnumImpl, all));
  for (const auto& names : lists) check(all->Add(names.get()));
  return queryOrThrow<IEnumDatasetName>(all);
}

}  // namespace

// Stores its own name, its workspace and two stored values, but no list of contents. Each listing
// opens the workspace and passes this object to it, so the answer reflects the workspace at the
// time of the call. The built-in types go through listContents, and other types go to workspace
// extensions. get_SubsetNames joins several of these listings into one enumeration.
class FdbFeatureDatasetName final
    : public Implements<FdbFeatureDatasetName, Also<IFeatureDatasetName, IFeatureDatasetName2>, IFeatureDatasetName2,
                        IDatasetContainerName, IFeatureDatasetNameImpl, NameStreamed<NameSize::Unwritten>,
                        Also<IPersist, IPersistStream>, NameMetadata, NameMetadataEdit, OptionalNamePrivileges,
                        NameNativeType, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureDatasetName, .name = u"FdbFeatureDatasetName"};
  static constexpr NameServices services{};
  static const StreamForm<FdbFeatureDatasetName> streamForm;
  FdbFeatureDatasetName() noexcept : Implements(NameTraits{.type = vornDTFeatureDataset}) {}

  // The listings run in the order written, and the names are joined in that order. An error from
  // one fails the whole call, whereas a listing that succeeds with null is just left out.
  HRESULT get_SubsetNames(IEnumDatasetName** names) noexcept override {
    return produce(names, [&] {
      const auto workspace = openWorkspace();  // held, so that the listings below find it open
      return joinedNames({ask(*this, &IFeatureDatasetName::get_FeatureClassNames),
                          ask(*this, &IFeatureDatasetName::get_RelationshipClassNames),
                          ask(*this, &IFeatureDatasetName::get_GeometricNetworkNames),
                          ask(*this, &IFeatureDatasetName2::get_TopologyNames),
                          ask(*this, &IFeatureDatasetNameImpl::get_ExtensionDatasetNames)});
    });
  }

  // A workspace without IWorkspaceContainedNames gives E_FAIL here, and so makes get_SubsetNames
  // fail as well.
  HRESULT get_FeatureClassNames(IEnumDatasetName** names) noexcept override {
    return listContents(&IWorkspaceContainedNames::GetFeatureClassNames, names, E_FAIL);
  }
  HRESULT get_GeometricNetworkNames(IEnumDatasetName** names) noexcept override {
    return listContents(&IWorkspaceContainedNames::GetGeometricNetworkNames, names, E_FAIL);
  }
  // get_SubsetNames does not include this listing. GetSubsetNames reaches it through vornDTTable.
  HRESULT get_TableNames(IEnumDatasetName** names) noexcept override {
    return listContents(&IWorkspaceContainedNames::GetTableNames, names, E_FAIL);
  }
  HRESULT get_RelationshipClassNames(IEnumDatasetName** names) noexcept override {
    return listContents(&IWorkspaceContainedNames::GetRelationshipClassNames, names, E_FAIL);
  }
  // Topologies are optional: a workspace without IWorkspaceTopologyNames gives S_OK and a null
  // enumeration. get_SubsetNames needs this, because E_FAIL would cost it the other listings too.
  HRESULT get_TopologyNames(IEnumDatasetName** names) noexcept override {
    return listContents(&IWorkspaceTopologyNames::GetTopologyNames, names, S_OK);
  }

  // A type without a case is not refused here. It goes to the extension that handles it, if the
  // workspace has one.
  HRESULT GetSubsetNames(vornDatasetType type, IEnumDatasetName** names) noexcept override {
    switch (type) {
      case vornDTFeatureClass:
        return get_FeatureClassNames(names);
      case vornDTGeometricNetwork:
        return get_GeometricNetworkNames(names);
      case vornDTTopology:
        return get_TopologyNames(names);
      case vornDTTable:
        return get_TableNames(names);
      case vornDTRelationshipClass:
        return get_RelationshipClassNames(names);
      default:
        return listExtensionContents(type, names);
    }
  }

  HRESULT get_StoredText(BSTR* text) noexcept override { return answer(text, storedText_); }
  HRESULT put_StoredText(BSTR text) noexcept override { return keep(storedText_, text); }
  // The byte can come from a stream, and only the value 1 reads as true.
  HRESULT get_StoredFlag(VARIANT_BOOL* value) noexcept override { return answer(value, storedFlag_ == 1); }
  // Only VARIANT_TRUE, which is -1, stores 1. Other values store 0, even a nonzero one such as 1.
  HRESULT put_StoredFlag(VARIANT_BOOL value) noexcept override { return store(storedFlag_, value == VARIANT_TRUE); }
  // Asks each extension for datasets of any type and skips those that do not list datasets. One
  // that fails ends the call with its error.
  HRESULT get_ExtensionDatasetNames(IEnumDatasetName** names) noexcept override {
    return produce(names, [&] {
      const auto workspace = openWorkspace();
      std::vector<Ref<IEnumDatasetName>> lists;
      for (const auto& extension : GDBReplicationUtil::GetWorkspaceExtensions(workspace.get()))
        if (const auto datasets = query<IWorkspaceDatasetExtension>(extension))
          check(datasets->GetDatasetNames(vornDTAny, this, lists.emplace_back().out()));
      return joinedNames(lists);
    });
  }

 private:
  // The dataset is looked up by name_ alone. A workspace without IWorkspaceOpen gives E_FAIL.
  Ref<IUnknown> open() override {
    Ref<IFeatureDataset> dataset;
    check(queryOrThrow<IWorkspaceOpen>(openWorkspace(), E_FAIL)->OpenFeatureDataset(BString(name_), dataset.out()));
    return dataset;
  }

  // Calls `list` on the workspace, or returns `missing` if the workspace does not implement I.
  template <class I>
  HRESULT listContents(HRESULT (I::*list)(IDatasetName*, IEnumDatasetName**) noexcept, IEnumDatasetName** names,
                       HRESULT missing) noexcept {
    // Clearing comes first because the path that returns `missing` does not touch the out value.
    RETURN_IF_FAILED(clearOut(names));
    return guard([&] {
      const auto workspace = query<I>(openWorkspace());
      // The unary star binds more tightly than the member pointer operator, so this calls `list`
      // on the workspace object. Passing this object tells the workspace whose contents to list.
      return workspace ? (*workspace.*list)(this, names) : missing;
    });
  }

  // Three outcomes leave the enumeration null: a workspace without an extension manager gives
  // S_FALSE, an extension that does not list datasets gives S_OK, and a failed search for the
  // extension gives its error.
  HRESULT listExtensionContents(vornDatasetType type, IEnumDatasetName** names) noexcept {
    RETURN_IF_FAILED(clearOut(names));
    return guard([&] {
      const auto manager = query<IWorkspaceExtensionManager>(openWorkspace());
      if (!manager) return S_FALSE;
      Ref<IWorkspaceExtension> extension;
      check(manager->GetExtensionForType(type, VARIANT_TRUE, extension.out()));
      const auto datasets = query<IWorkspaceDatasetExtension>(extension);
      return datasets ? datasets->GetDatasetNames(type, this, names) : S_OK;
    });
  }

  std::u16string storedText_;
  uint8_t storedFlag_ = 0;
};

// The order of the items is the layout of the stream, which is at its first version. The contents
// are absent because they are listed anew on request.
const StreamForm<FdbFeatureDatasetName> FdbFeatureDatasetName::streamForm(
    {1}, {
             &FdbFeatureDatasetName::name_,
             &FdbFeatureDatasetName::nameString_,
             &FdbFeatureDatasetName::category_,
             &FdbFeatureDatasetName::storedText_,
             &FdbFeatureDatasetName::storedFlag_,
             {&FdbFeatureDatasetName::writeWorkspaceName, &FdbFeatureDatasetName::readWorkspaceName},
         });

}  // namespace vorn
