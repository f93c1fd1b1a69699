/*
 * Passes a reconcile or post on to the topologies whose tables have changed. For each topology it
 * gathers the member classes and private tables and looks them up in two lists of changed tables
 * from the workspace. A topology with a match is opened and, if it is versioned, told about the
 * step. A post can be forbidden, and then the first match raises an error instead.
 */
#include "names/topology/branch_reconcile.h"

#include <optional>
#include <unordered_map>

#include <vorn/topologies.h>
#include <vorn/topology_extension.h>

#include "core/errors.h"
#include "core/schema/values.h"
#include "core/workspace/topology_properties.h"
#include "framework/text/text.h"
#include "names/topology/topology_list.h"

namespace vorn::topologies {
namespace {

using namespace schema_readers;

// The tables that belong to one topology.
struct OwnTables {
  std::vector<std::u16string> classes, privateTables;
};

OwnTables ownTablesOf(IUnknown* workspace, ISQLSyntax& syntax, const Topology& topology) {
  OwnTables own{.privateTables = qualifiedTableNames(syntax, topology, kPrivateTables)};
  check(MerivalUtil::GetTopologyFeatureClassNames(workspace, topology.name.view(), own.classes));
  return own;
}

// A workspace's list of changed tables, indexed by name.
class ChangedTables {
 public:
  explicit ChangedTables(const Ref<IEnumBSTR>& names) {
    if (!names) return;
    check(names->Reset());
    // Names are numbered from 0 in list order. emplace ignores a repeated name, also one that
    // differs only in case, so A, B, a gives A 0 and B 1.
    for (BString name; fetched(names->Next(name.out()));) positions_.emplace(name.str(), positions_.size());
  }

  // Returns the member class that is listed first, or else the first private table that is listed at all. The name
  // is spelled as in the list.
  std::optional<std::u16string> firstOf(const OwnTables& own) const {
    auto first = positions_.end();
    for (const std::u16string& name : own.classes) {
      const auto found = positions_.find(name);
      // Keeps the class with the lowest position. For a list T, C2, C1 and the classes C1, C2, it
      // first takes C1 at 2 and then C2 at 1.
      if (found != positions_.end() && (first == positions_.end() || found->second < first->second)) first = found;
    }
    if (first != positions_.end()) return first->first;
    for (const std::u16string& name : own.privateTables)
      if (const auto found = positions_.find(name); found != positions_.end()) return found->first;
    return std::nullopt;
  }

 private:
  std::unordered_map<std::u16string, size_t, FoldCaseHash, FoldCaseEqual> positions_;
};

// Returns null for a topology that takes no part: one that does not open, has no classes or is not versioned.
Ref<IDataset> openIfVersioned(IUnknown* workspace, ISQLSyntax& syntax, BSTR name) {
  Ref<IDataset> topology;
  const TableNameParts parts(syntax, name);
  if (!hasValue(queryOrThrow<IWorkspaceTopologyOpen>(workspace)->OpenTopology(parts.table, topology.out())))
    return nullptr;

  const auto classes = query<IFeatureClassContainer>(topology);
  int32_t classCount = 0;
  // A topology that cannot report its class count is treated like one without classes.
  if (!classes || !hasValue(classes->get_ClassCount(&classCount)) || classCount == 0) return nullptr;

  const auto flags =
      query<IDatasetFlags>(ask(*queryOrThrow<ITopologyStateSource>(topology), &ITopologyStateSource::get_StateObject));
  VARIANT_BOOL isVersioned = VARIANT_FALSE;
  return flags && hasValue(flags->get_Flag(&isVersioned)) && isVersioned ? topology : nullptr;
}

}  // namespace

void forwardToChangedTopologies(IUnknown* workspace, BranchStep step) {
  const auto changes = queryOrThrow<IWorkspaceBranchChanges>(workspace);
  const auto state = queryOrThrow<IWorkspaceBranchState>(workspace);
  const ChangedTables ofState(ask(*state, &IWorkspaceBranchState::GetChangedTables));
  // The workspace is asked for this only when posting; a reconcile is not blocked.
  const bool isForbidden = step == BranchStep::Post && ask(*state, &IWorkspaceBranchState::get_TrackChanges);
  const ChangedTables ofChanges(ask(*changes, &IWorkspaceBranchChanges::GetChangedTables));

  for (const Topology& topology : readTopologies(workspace, Read::IdsAndNames)) {
    const auto syntax = queryOrThrow<ISQLSyntax>(workspace);
    const OwnTables own = ownTablesOf(workspace, *syntax, topology);
    auto changed = ofChanges.firstOf(own);
    // The second list counts only if the first names none of the topology's tables.
    if (!changed) changed = ofState.firstOf(own);
    if (!changed) continue;
    // Tested before the topology is opened, so an unversioned one also stops the post. The
    // condition is the same for every topology, so no OnPost has run when this throws.
    if (isForbidden)
      throwCalleeFailure(chainError<IWorkspaceBranchChanges>(error::ClassExcludedFromPost,
                                                             MerivalUtil::GetUnQualifiedNameForServer(*changed)));
    if (const auto opened = openIfVersioned(workspace, *syntax, topology.name)) {
      const auto participant = queryOrThrow<IDatasetExtensionBranchReconcile>(opened);
      // A failure ends the loop: topologies handled earlier have been told, later ones are not.
      check(step == BranchStep::Post ? participant->OnPost() : participant->OnReconcile());
    }
  }
}

}  // namespace vorn::topologies
