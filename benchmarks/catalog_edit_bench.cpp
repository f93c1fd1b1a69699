// Compares adding items to a catalog with the same statements in SQL, in one transaction.
#include <string>

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>

#include "framework/text/utf8.h"
#include "pairs.h"
#include "platform/answer.h"
#include "platform/values/guid_text.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times adding 5000 items through the catalog's edit interface against two SELECTs and two INSERTs
// per item. The shared Catalog creates the real tables and then clones them under Bare_ names, so
// each side writes to its own set. Both sides roll back at the end of an iteration, within the
// timed part, and so begin the next one with the same contents.
constexpr int kAdded = 5000;

// A catalog, and copies of its tables and indexes without the workspace's triggers.
struct Catalog {
  Catalog() {
    must(dataset->Create(workspace.get(), BString(u"Added"), 1, nullptr));
    must(dataset->Init(workspace.get(), BString(u"Added")));
    must(dataset->CreateRootFolder(0));

    const Database database(openDatabase(), sqlite3_close);
    std::string sql;
    // Builds the copies from the stored CREATE statements, with changed names because a schema
    // cannot hold two objects of one name. Descending type order puts "table" before "index", so a
    // table exists before its indexes. Automatic indexes have NULL as their sql and fail the LIKE
    // test; SQLite makes them anew with the copied table.
    const Statement definitions =
        prepared(database,
                 "SELECT replace(replace(sql, 'Added_', 'Bare_'), ':', ':bare_') FROM sqlite_schema "
                 "WHERE tbl_name IN ('Added_Items', 'Added_ItemRelationships') AND sql LIKE 'CREATE%' "
                 "AND type IN ('table', 'index') ORDER BY type DESC");
    while (stepped(definitions.get())) sql += text(definitions.get(), 0) + ';';
    // Adds the container row with UUID '{0}', which addRows expects to find for each item. The
    // statements before it end in semicolons, so a single sqlite3_exec can run the whole text.
    sql +=
        "INSERT INTO Bare_Items (UUID, Type, Name, PhysicalName, Path, Properties) "
        "VALUES ('{0}', '{F}', '', '', '\\', 1)";
    mustBe(sqlite3_exec(database.get(), sql.c_str(), nullptr, nullptr, nullptr));
  }
  static const Catalog& shared() {
    static const Catalog catalog;
    return catalog;
  }

  const Ref<IWorkspace> workspace = openWorkspace();
  const Ref<ICatalogDatasetImpl> dataset = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
};

void addItems(benchmark::State& state) {
  const auto edit = query<ICatalogEdit>(Catalog::shared().dataset);
  const auto transactions = query<ITransactions>(Catalog::shared().workspace);
  for (auto _ : state) {
    must(transactions->StartTransaction());
    for (int i = 0; i < kAdded; ++i) {
      const auto item = create<ICatalogItem>(CLSID_CatalogItem);
      must(item->put_Type(kFeatureClassItemType));
      must(item->put_Name(BString(u"Street " + std::u16string(1, static_cast<char16_t>(0x4e00 + i)))));
      must(edit->AddItem(item.get(), {}, Ref<ICatalogItem>().out()));
    }
    // Without this the next iteration would add the same 5000 names again.
    must(transactions->AbortTransaction());
  }
}

std::string newUuid() {
  Guid id;
  must(CoCreateGuid(&id));
  return toUtf8(FormatGuidString(id));
}

// Each item needs its container, the test for an item of the same name, and two rows.
void addRows(benchmark::State& state) {
  // Called only for its effect: the Bare_ tables must exist before the statements below are
  // prepared.
  Catalog::shared();
  const Database database(openDatabase(), sqlite3_close);
  const auto run = [&](const char* sql) { mustBe(sqlite3_exec(database.get(), sql, nullptr, nullptr, nullptr)); };
  const std::string columns =
      "SELECT ObjectID, UUID, Type, Name, PhysicalName, Path, DatasetSubtype1, DatasetSubtype2, DatasetInfo1, "
      "DatasetInfo2, URL, Definition, Properties FROM Bare_Items WHERE ";
  const Statement container = prepared(database, (columns + "UUID = '{0}'").c_str());
  const Statement namesake = prepared(database, (columns + "PhysicalName = ?").c_str());
  // The third parameter serves three columns. For "STREET 1000000" the name and physical name are
  // that text, and the path is the same text after a backslash.
  const Statement item = prepared(database,
                                  "INSERT INTO Bare_Items VALUES (NULL, ?1, ?2, ?3, ?3, '\\' || ?3, NULL, NULL, "
                                  "NULL, NULL, NULL, 1, NULL, NULL, NULL, NULL, NULL)");
  const Statement link =
      prepared(database, "INSERT INTO Bare_ItemRelationships VALUES (NULL, ?1, ?2, '{0}', ?3, 1, NULL)");
  const auto bind = [](const Statement& statement, int index, const std::string& text) {
    // SQLITE_TRANSIENT makes SQLite copy the text. The link statement is bound to the temporary
    // result of newUuid(), which is gone before the step.
    mustBe(sqlite3_bind_text(statement.get(), index, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT));
  };
  const auto step = [](const Statement& statement, bool expected) {
    // The flag says whether a row must come back: true for the container, false for the namesake
    // test and for the inserts. Only a returned row has its 13 columns read.
    if (stepped(statement.get()) != expected) std::abort();
    for (int column = 0; expected && column < 13; ++column) benchmark::DoNotOptimize(text(statement.get(), column));
    sqlite3_reset(statement.get());
  };
  const std::string type = "{70737809-852C-4A03-9E22-2CECEA5B9BFA}";
  for (auto _ : state) {
    // Takes the write lock at once instead of at the first insert, which comes after two reads.
    run("BEGIN IMMEDIATE");
    for (int i = 0; i < kAdded; ++i) {
      // The offset keeps the names equally long, from "STREET 1000000" to "STREET 1004999", and
      // distinct, so the namesake search finds nothing.
      const std::string name = "STREET " + std::to_string(1'000'000 + i);
      const std::string uuid = newUuid();
      step(container, true);
      bind(namesake, 1, name);
      step(namesake, false);
      bind(item, 1, uuid);
      bind(item, 2, type);
      bind(item, 3, name);
      step(item, false);
      bind(link, 1, newUuid());
      bind(link, 2, type);
      bind(link, 3, uuid);
      step(link, false);
    }
    run("ROLLBACK");
  }
}

const Pair adding("catalog-add", addItems, addRows);

}  // namespace
}  // namespace vorn::bench
