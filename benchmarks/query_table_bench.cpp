// Compares fetching rows of a query table by generated ObjectIDs with a prepared statement that finds the same rows by
// their key.
#include <vorn/dataset_names.h>
#include <vorn/query_definitions.h>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

constexpr int kPlots = 10'000;

// Both numbers have three digits, because the ids are generated only if the keys differ when written without a gap.
int32_t blockOf(int plot) { return 100 + plot / 100; }
int32_t numberOf(int plot) { return 100 + plot % 100; }

// The plots are numbered within their blocks. The query leaves out the ObjectID, so the two numbers are the key.
const Ref<ITable>& plots() {
  static const Ref<ITable> table = [] {
    const auto stored =
        newTable(u"Plots", {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Block", vornFieldTypeInteger),
                            newField(u"Number", vornFieldTypeInteger), newField(u"Owner", vornFieldTypeString)});
    insertRows(*stored, kPlots, [](int32_t i) {
      return std::vector<Variant>{Variant(blockOf(i)), Variant(numberOf(i)), Variant(u"Oak Company")};
    });
    const auto workspace = openWorkspace();
    must(workspace->ExecuteSQL(BString(u"CREATE INDEX PlotNumbers ON Plots (Block, Number)")));
    const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
    must(definition->put_Tables(BString(u"Plots")));
    must(definition->put_SubFields(BString(u"Block,Number,Owner")));
    const auto name = create<IQueryName2>(CLSID_TableQueryName);
    const auto place = ask(*query<IDataset>(workspace), &IDataset::get_FullName);
    must(query<IDatasetName>(name)->putref_WorkspaceName(query<IWorkspaceName>(place).get()));
    must(name->putref_QueryDef(definition.get()));
    must(name->put_PrimaryKey(BString(u"Block,Number")));
    return query<ITable>(ask(*query<IName>(name), &IName::Open));
  }();
  return table;
}

int nextPlot(int plot) { return (plot + 7919) % kPlots; }

void getPlot(benchmark::State& state) {
  const auto& table = plots();
  int plot = 0;
  for (auto _ : state) {
    plot = nextPlot(plot);
    Ref<IRow> row;
    must(table->GetRow(plot, row.out()));
    Variant number, owner;
    must(row->get_Value(2, &number));
    must(row->get_Value(3, &owner));
    mustBe(number.lVal, numberOf(plot));
  }
}

void bareGetPlot(benchmark::State& state) {
  static_cast<void>(plots());
  const Database database(openDatabase(), sqlite3_close);
  const Statement select = prepared(database, "SELECT Block, Number, Owner FROM Plots WHERE Block = ? AND Number = ?");
  int plot = 0;
  for (auto _ : state) {
    plot = nextPlot(plot);
    mustBe(sqlite3_bind_int(select.get(), 1, blockOf(plot)));
    mustBe(sqlite3_bind_int(select.get(), 2, numberOf(plot)));
    mustBe(sqlite3_step(select.get()), SQLITE_ROW);
    mustBe(sqlite3_column_int(select.get(), 1), numberOf(plot));
    benchmark::DoNotOptimize(text(select.get(), 2));
    sqlite3_reset(select.get());
  }
}

const Pair pair("query-table-row", getPlot, bareGetPlot);

}  // namespace
}  // namespace vorn::bench
