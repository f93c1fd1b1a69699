// Takes the rows of a search out of one database as XML, and saves them as a table of another.
#include <vorn/persistence.h>
#include <vorn/record_sets.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

// Returns the trees that are taller than 8 metres. The caller needs nothing else from the database.
static std::string exportTallTrees() {
  const auto trees = town::openTable(town::build("build/record_sets.db"), u"Trees");
  const auto tall = make<IQueryFilter>(CLSID_QueryFilter);
  check(tall->put_WhereClause(BString(u"Height > 8")));
  const auto records = make<IRecordSetInit>(CLSID_RecordSet);
  check(records->SetSourceTable(trees.get(), tall.get()));
  std::string xml;
  check(saveXml(records.get(), u"TallTrees", nullptr, xml));
  return xml;
}

int main() {
  const std::string xml = exportTallTrees();
  std::printf("The document has %zu bytes and begins with %s...\n", xml.size(), xml.substr(0, 40).c_str());

  // The document also describes the fields, so it is enough to create a table.
  Ref<IUnknown> loaded;
  check(loadXml(xml, nullptr, loaded));
  const auto copies = town::newWorkspace("build/record_sets_copy.db");
  Ref<ITable> table;
  check(as<IRecordSet2>(loaded)->SaveAsTable(copies.get(), BString(u"TallTrees"), table.out()));

  Ref<ICursor> cursor;
  int count = 0;
  check(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> tree; fetched(cursor->NextRow(tree.out())); ++count)
    std::printf("Tree %s: %s metres\n", textOf(valueOf(tree, u"OBJECTID")).c_str(),
                textOf(valueOf(tree, u"Height")).c_str());
  host::expect(count == 3, "Three trees should have arrived.");
}
