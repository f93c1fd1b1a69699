// Compares edits of a folder workspace, which records them in delta tables, with the same edits of a local workspace.
#include "pairs.h"
#include "wells.h"

namespace vorn::bench {
namespace {

constexpr int32_t kRows = 10'000;

struct Wells {
  Wells(const Guid& kind, const char16_t* file)
      : workspace(newWorkspace(file, kind)), table(newWells(u"Wells", kRows, workspace)) {}

  const Ref<IWorkspace> workspace;
  const Ref<ITable> table;
};

enum class Commits { OfEachEdit, OfATransaction };

// Times only changeKinds and, with OfATransaction, the start and commit around it. The session and
// its operation open and close while the clock is paused, so the cost of StopEditing isn't in the
// result. The transaction lies wholly inside the edit operation: it starts after
// StartEditOperation and commits before StopEditOperation.
void edit(benchmark::State& state, const Wells& wells, Commits commits = Commits::OfEachEdit) {
  const auto editing = query<IWorkspaceEdit>(wells.workspace);
  const auto transactions = commits == Commits::OfATransaction ? query<ITransactions>(wells.workspace) : nullptr;
  for (auto _ : state) {
    state.PauseTiming();
    must(editing->StartEditing());
    must(editing->StartEditOperation());
    state.ResumeTiming();
    if (transactions) must(transactions->StartTransaction());
    changeKinds(*wells.table, kRows);
    if (transactions) must(transactions->CommitTransaction());
    state.PauseTiming();
    must(editing->StopEditOperation());
    must(editing->StopEditing(VARIANT_TRUE));
    state.ResumeTiming();
  }
}

// Both folder benchmarks share this table. It is made at the first call, while the argument of
// edit is evaluated and thus before the timed loop.
const Wells& folderWells() {
  static const Wells wells(CLSID_FolderWorkspaceFactory, u"folder.db");
  return wells;
}
void editFolder(benchmark::State& state) { edit(state, folderWells()); }
void editFolderInTransaction(benchmark::State& state) { edit(state, folderWells(), Commits::OfATransaction); }
void editLocal(benchmark::State& state) {
  static const Wells wells(CLSID_LocalWorkspaceFactory, u"local.db");
  edit(state, wells);
}

const Pair editing("edit-folder-workspace", editFolder, editLocal);
// The other side is again editLocal, without an explicit transaction, so both pairs measure
// against the same work.
const Pair editingInTransaction("edit-folder-in-transaction", editFolderInTransaction, editLocal);

}  // namespace
}  // namespace vorn::bench
