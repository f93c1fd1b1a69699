// Compares edits of a folder workspace, which records them in delta tables, with the same edits of a local workspace.
#include <cstdlib>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

constexpr int32_t kRows = 10'000;
constexpr int32_t kKind = 1;

struct Wells {
  Wells(const Guid& factoryClass, const char16_t* file) {
    const auto factory = create<IWorkspaceFactory>(factoryClass);
    BString shared;
    must(openWorkspace()->get_PathName(shared.out()));
    const auto folder = std::filesystem::path(shared.str()).parent_path();
    must(factory->Create(BString(folder.u16string()), BString(file), nullptr, 0, nullptr));
    must(factory->OpenFromFile(BString((folder / file).u16string()), 0, workspace.out()));
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const auto& field : {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                              newField(u"Name", vornFieldTypeString), newField(u"Depth", vornFieldTypeDouble)})
      must(fields->AddField(field.get()));
    must(query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"Wells"), fields.get(), nullptr, nullptr, nullptr,
                                                       table.out()));
    insertRows(*table, kRows, [](int32_t i) { return std::vector<Variant>{i % 100, u"Well", i * 0.5}; });
  }

  Ref<IWorkspace> workspace;
  Ref<ITable> table;
};

void changeKinds(ITable& table) {
  Ref<ICursor> rows;
  must(table.Update(nullptr, VARIANT_FALSE, rows.out()));
  int32_t count = 0;
  for (Ref<IRow> row; fetched(rows->NextRow(row.out())); ++count) {
    Variant kind;
    must(row->get_Value(kKind, &kind));
    ++kind.lVal;
    must(row->put_Value(kKind, &kind));
    must(rows->UpdateRow(row.get()));
  }
  if (count != kRows) std::abort();
}

enum class Commits { OfEachEdit, OfATransaction };

void edit(benchmark::State& state, const Wells& wells, Commits commits = Commits::OfEachEdit) {
  const auto editing = query<IWorkspaceEdit>(wells.workspace);
  const auto transactions = commits == Commits::OfATransaction ? query<ITransactions>(wells.workspace) : nullptr;
  for (auto _ : state) {
    state.PauseTiming();
    must(editing->StartEditing());
    must(editing->StartEditOperation());
    state.ResumeTiming();
    if (transactions) must(transactions->StartTransaction());
    changeKinds(*wells.table);
    if (transactions) must(transactions->CommitTransaction());
    state.PauseTiming();
    must(editing->StopEditOperation());
    must(editing->StopEditing(VARIANT_TRUE));
    state.ResumeTiming();
  }
}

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
const Pair editingInTransaction("edit-folder-in-transaction", editFolderInTransaction, editLocal);

}  // namespace
}  // namespace vorn::bench
