// Makes the name mappings for a list of datasets.
#include <fmt/format.h>

#include <unordered_set>

#include "core/transfer/mapped_datasets.h"
#include "core/transfer/name_mappings.h"
#include "core/transfer/source_names.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The names that are taken in the target workspace.
class TargetNames {
 public:
  // Lists the workspace once, so that most lookups need no further call to it.
  explicit TargetNames(IUnknown* workspace) : workspace_(workspace) {
    Ref<IEnumDatasetName> names;
    check(queryOrThrow<IWorkspace>(workspace)->get_DatasetNames(vornDTAny, names.out()));
    add(*names);
  }

  // Returns the name itself if it is free, and otherwise the first free one of Name_1, Name_2 and so on.
  std::u16string take(std::u16string_view name) {
    std::u16string free(name);
    for (int i = 1; isTaken(free); ++i) free = std::u16string(name) + toUtf16(fmt::format("_{}", i));
    // Reserves the name for the rest of this run: if two sources want "Roads", the first keeps it
    // and the second gets "Roads_1". The set ignores case, so "ROADS" would clash as well.
    taken_.insert(free);
    return free;
  }

 private:
  // Goes down into datasets that contain others, so that nested names count as taken too.
  void add(IEnumDatasetName& names) {
    for (Ref<IDatasetName> name; fetched(names.Next(name.out()));) {
      taken_.insert(ask(*name, &IDatasetName::get_Name).str());
      if (const auto contents = ask(*name, &IDatasetName::get_SubsetNames)) add(*contents);
    }
  }
  // A listing leaves out the private tables of datasets.
  bool isTaken(const std::u16string& name) const {
    // The workspace is asked only about names that are not in the set. If it gives no answer, the
    // set alone decides.
    return taken_.contains(name) || hasTable(workspace_, BString(name)).value_or(false);
  }

  // Not owned; the caller keeps the workspace open while this object is in use.
  IUnknown* const workspace_;
  std::unordered_set<std::u16string, FoldCaseHash, FoldCaseEqual> taken_;
};

// Renames the mappings in place and returns whether any name had to change. The order of the walk
// decides which of two equal names is kept.
bool findFreeNames(IEnumNameMapping& mappings, IUnknown* workspace) {
  TargetNames names(workspace);
  bool hasConflicts = false;
  walkMappings(mappings, [&](INameMapping& mapping) {
    const BString name = ask(mapping, &INameMapping::get_TargetName);
    const std::u16string free = names.take(name.view());
    if (free == name.view()) return true;
    check(mapping.put_TargetName(BString(free)));
    return hasConflicts = true;
  });
  return hasConflicts;
}

}  // namespace

class DataTransfer final : public Implements<DataTransfer, IDataTransferOptions, IDataTransfer, ISyncDataOptionsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataTransfer, .name = u"DataTransfer"};

  HRESULT GenerateNameMappings(IEnumName* names, IName* targetWorkspaceName, IEnumNameMapping** mappings,
                               VARIANT_BOOL* conflicts) noexcept override {
    RETURN_IF_FAILED(clearOut(mappings, conflicts));
    if (!names || !targetWorkspaceName) return E_POINTER;
    return attempt<IDataTransfer>([&] {
      const auto made = make<NameMappings, INameMappingEdit>();
      check(made->put_ModelType(modelType_));
      check(made->put_SyncDataOptions(syncDataOptions_));
      const auto source = openSourceWorkspace(*names);
      mapSourceNames(*names, *made);
      // Related datasets are added before free names are sought, so that their names are checked
      // too. Without a source workspace this step is skipped.
      if (addsRelated_ && source) check(made->AddRelated(source.get()));
      auto result = query<IEnumNameMapping>(made);
      // The target is opened only if names are to be checked. The temporary reference lives until
      // the end of this statement, and so outlasts the plain pointer in TargetNames.
      if (findsFreeNames_) *conflicts = flag(findFreeNames(*result, ask(*targetWorkspaceName, &IName::Open).get()));
      // The walk above moves the enumerator, so the caller gets it back at the first mapping.
      check(result->Reset());
      *mappings = result.detach();
    });
  }

  // These are read during GenerateNameMappings, so they must be set before that call.
  VORN_WRITABLE(VARIANT_BOOL, FindsFreeNames, findsFreeNames_, VARIANT_TRUE)
  VORN_WRITABLE(VARIANT_BOOL, AddsRelated, addsRelated_, VARIANT_TRUE)
  VORN_WRITABLE(int32_t, ModelType, modelType_, vornReplicaModelDefault)
  VORN_PROPERTY(int64_t, SyncDataOptions, syncDataOptions_, 0)
};

}  // namespace vorn
