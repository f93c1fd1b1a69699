// Compares adding items to a catalog with the same statements in SQL, in one transaction.
#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

constexpr int kAdded = 5000;

void addItems(benchmark::State& state) {
  static const auto workspace = openWorkspace();
  static const auto catalog = [] {
    auto made = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    must(made->Create(workspace.get(), BString(u"Added"), 1, nullptr));
    must(made->Init(workspace.get(), BString(u"Added")));
    must(made->CreateRootFolder(0));
    return made;
  }();
  const auto edit = query<ICatalogEdit>(catalog);
  const auto transactions = query<ITransactions>(workspace);
  for (auto _ : state) {
    must(transactions->StartTransaction());
    for (int i = 0; i < kAdded; ++i) {
      const auto item = create<ICatalogItem>(CLSID_CatalogItem);
      must(item->put_Type(kFeatureClassItemType));
      must(item->put_Name(BString(u"Street " + std::u16string(1, static_cast<char16_t>(0x4e00 + i)))));
      must(edit->AddItem(item.get(), {}, Ref<ICatalogItem>().out()));
    }
    must(transactions->AbortTransaction());
  }
}

void addRows(benchmark::State& state) {
  const Database database(openDatabase(), sqlite3_close);
  const auto run = [&](const char* sql) { mustBe(sqlite3_exec(database.get(), sql, nullptr, nullptr, nullptr)); };
  run("CREATE TABLE IF NOT EXISTS BareItems (ObjectID INTEGER PRIMARY KEY, UUID TEXT, Type TEXT, Name TEXT, "
      "PhysicalName TEXT, Path TEXT, Properties INTEGER);"
      "CREATE INDEX IF NOT EXISTS BareItemUUID ON BareItems (UUID);"
      "CREATE INDEX IF NOT EXISTS BareItemName ON BareItems (PhysicalName);"
      "CREATE TABLE IF NOT EXISTS BareLinks (ObjectID INTEGER PRIMARY KEY, UUID TEXT, Type TEXT, OriginID TEXT, "
      "DestID TEXT, Properties INTEGER);"
      "CREATE INDEX IF NOT EXISTS BareLinkUUID ON BareLinks (UUID);"
      "CREATE INDEX IF NOT EXISTS BareLinkEnds ON BareLinks (OriginID, DestID);"
      "CREATE INDEX IF NOT EXISTS BareLinkDest ON BareLinks (DestID);"
      "INSERT INTO BareItems SELECT 1, '{0}', '{F}', '', '', '\\', 1 WHERE NOT EXISTS (SELECT 1 FROM BareItems)");
  const Statement container = prepared(database, "SELECT Type, Path FROM BareItems WHERE UUID = '{0}'");
  const Statement namesake = prepared(database, "SELECT UUID, Type FROM BareItems WHERE PhysicalName = ?");
  const Statement item = prepared(database, "INSERT INTO BareItems VALUES (NULL, ?1, ?2, ?3, ?3, '\\' || ?3, 1)");
  const Statement link = prepared(database, "INSERT INTO BareLinks VALUES (NULL, ?1, ?2, '{0}', ?3, 1)");
  const auto bind = [](const Statement& statement, int index, const std::string& text) {
    mustBe(sqlite3_bind_text(statement.get(), index, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT));
  };
  const auto step = [](const Statement& statement, bool expected) {
    if (stepped(statement.get()) != expected) std::abort();
    sqlite3_reset(statement.get());
  };
  const std::string type = "{70737809-852C-4A03-9E22-2CECEA5B9BFA}";
  for (auto _ : state) {
    run("BEGIN IMMEDIATE");
    for (int i = 0; i < kAdded; ++i) {
      const std::string number = std::to_string(1'000'000 + i), name = "STREET " + number;
      const std::string uuid = "{0" + number + "-852C-4A03-9E22-2CECEA5B9BFA}";
      step(container, true);
      bind(namesake, 1, name);
      step(namesake, false);
      bind(item, 1, uuid);
      bind(item, 2, type);
      bind(item, 3, name);
      step(item, false);
      bind(link, 1, uuid);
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
