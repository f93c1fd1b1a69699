// Compares opening a table through its name with opening its workspace by path and then the table. The workspace is
// held open on both sides.
#include <unistd.h>

#include <filesystem>

#include <vorn/class_ids.h>
#include <vorn/dataset_names.h>

#include "pairs.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// A workspace with one table. The table itself is not held, so every iteration opens it anew.
struct NamedTable {
  NamedTable() {
    std::filesystem::create_directories(folder);
    Ref<IName> workspaceName;
    check(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
              ->Create(BString(folder.u16string()), BString(u"names.db"), nullptr, 0, workspaceName.out()));
    workspace = query<IWorkspaceOpen>(ask(*workspaceName, &IName::Open));

    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const auto& [fieldName, type] : {std::pair{u"OBJECTID", vornFieldTypeOID},
                                          {u"Species", vornFieldTypeString},
                                          {u"Height", vornFieldTypeDouble}}) {
      const auto field = create<IFieldEdit>(CLSID_Field);
      check(field->put_Name(BString(fieldName)));
      check(field->put_Type(type));
      check(fields->AddField(field.get()));
    }
    Ref<ITable> table;
    check(workspace->CreateTable(tableName, fields.get(), nullptr, nullptr, nullptr, table.out()));
    name = ask(*query<IDataset>(table), &IDataset::get_FullName);
  }
  ~NamedTable() {
    workspace = nullptr;
    std::filesystem::remove_all(folder);
  }

  const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("names" + std::to_string(getpid()));
  const BString tableName{u"Trees"};
  Ref<IWorkspaceOpen> workspace;
  Ref<IName> name;
};

void openThroughName(benchmark::State& state) {
  const NamedTable trees;
  for (auto _ : state) benchmark::DoNotOptimize(ask(*trees.name, &IName::Open));
}

void openThroughPath(benchmark::State& state) {
  const NamedTable trees;
  const BString path((trees.folder / "names.db").u16string());
  for (auto _ : state) {
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->OpenFromFile(path, 0, workspace.out()));
    Ref<ITable> table;
    check(query<IWorkspaceOpen>(workspace)->OpenTable(trees.tableName, table.out()));
  }
}

const Pair openByName("open-by-name", openThroughName, openThroughPath);

}  // namespace
}  // namespace vorn
