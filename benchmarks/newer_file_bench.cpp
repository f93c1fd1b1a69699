// Compares opening and creating tables in a file with a catalog with the same in a file without one.
#include <string>

#include <vorn/class_ids.h>

#include "framework/text/utf8.h"
#include "pairs.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Sets up two workspaces that differ in their name and in the CATALOG property, and times opening
// and creating tables in each. Each file is made on first use and then kept, so the opening and
// the creating benchmarks share it. The benchmarks take the function that returns the file as a
// template argument, which puts off making it until they run.
struct File {
  File(const char16_t* name, const char16_t* hasCatalog) {
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    const Variant value(hasCatalog);
    must(properties->SetProperty(BString(u"CATALOG"), &value));
    workspace = newWorkspace(name, CLSID_LocalWorkspaceFactory, properties.get());
    createTable(u"Trees");
  }
  void createTable(const std::u16string& name) const {
    newTable(name.c_str(),
             {newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeString),
              newField(u"Height", vornFieldTypeDouble)},
             workspace);
  }
  Ref<IWorkspace> workspace;
};

const File& newer() {
  static const File file(u"newer.db", u"true");
  return file;
}
const File& older() {
  static const File file(u"older.db", u"false");
  return file;
}

template <const File& (*file)()>
void openTable(benchmark::State& state) {
  const auto tables = query<IWorkspaceOpen>(file().workspace);
  const BString name(u"Trees");
  // The temporary reference lets go of the table at the end of the statement, so this loop holds
  // none from one round to the next.
  for (auto _ : state) must(tables->OpenTable(name, Ref<ITable>().out()));
}
const Pair opening("open-table-with-catalog", openTable<newer>, openTable<older>);

template <const File& (*file)()>
void createTable(benchmark::State& state) {
  // The library calls this function several times, so the counter is static: starting again at
  // Table1 would meet a table that already exists.
  static int count = 0;
  for (auto _ : state) file().createTable(u"Table" + toUtf16(std::to_string(++count)));
}
const Pair creating("create-table-with-catalog", createTable<newer>, createTable<older>);

}  // namespace
}  // namespace vorn::bench
