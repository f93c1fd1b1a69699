// Compares reading catalog items with a prepared SELECT of the same columns.
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/catalog_types.h>
#include <vorn/class_ids.h>

#include "framework/text/utf8.h"
#include "pairs.h"
#include "platform/answer.h"
#include "platform/values/guid_text.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times fetching one catalog item by UUID against a prepared SELECT on the table behind it. The
// shared Catalog stores 2000 items in one transaction and records their UUIDs. Both loops walk
// that list in the same order and fetch one item per iteration.
constexpr int kItems = 2000;

// A catalog whose cache is off. Its tables are not held, so each search opens them.
struct Catalog {
  Catalog() {
    catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    must(catalog->Create(workspace.get(), BString(u"Bench"), 0, nullptr));
    must(catalog->Init(workspace.get(), BString(u"Bench")));
    must(catalog->CreateRootFolder(0));
    const auto transaction = query<ITransactions>(workspace);
    must(transaction->StartTransaction());
    for (int i = 0; i < kItems; ++i) {
      const auto item = create<ICatalogItem>(CLSID_CatalogItem);
      must(item->put_Type(kTableItemType));
      must(item->put_Name(BString(u"Trees" + toUtf16(std::to_string(i)))));
      Ref<ICatalogItem> added;
      must(query<ICatalogEdit>(catalog)->AddItem(item.get(), {}, added.out()));
      // Read from the item that AddItem returned, not from the one passed in.
      uuids.push_back(ask(*added, &ICatalogItem::get_UUID));
    }
    must(transaction->CommitTransaction());
  }
  static Catalog& shared() {
    static Catalog catalog;
    return catalog;
  }

  const Ref<IWorkspace> workspace = openWorkspace();
  Ref<ICatalogDatasetImpl> catalog;
  std::vector<Guid> uuids;
};

void getItem(benchmark::State& state) {
  const auto search = query<ICatalogSearch>(Catalog::shared().catalog);
  // The remainder wraps the index, so iteration 2000 starts again at the first UUID.
  for (size_t i = 0; auto _ : state) {
    Ref<ICatalogItem> item;
    must(search->GetItem(Catalog::shared().uuids[i++ % kItems], item.out()));
  }
}

void selectItem(benchmark::State& state) {
  std::vector<std::string> uuids;
  // The UUIDs are formatted before the timing starts. The vector must then stay unchanged, because
  // SQLITE_STATIC lets SQLite read the strings in place. This first call to shared() also creates
  // the table that the SELECT names.
  for (const Guid& uuid : Catalog::shared().uuids) uuids.push_back(toUtf8(FormatGuidString(uuid)));
  const Database database(openDatabase(), sqlite3_close);
  const Statement select =
      prepared(database,
               "SELECT ObjectID, UUID, Type, Name, PhysicalName, Path, DatasetSubtype1, DatasetSubtype2, DatasetInfo1, "
               "DatasetInfo2, URL, Definition, Properties FROM Bench_Items WHERE UUID = ?");
  for (size_t i = 0; auto _ : state) {
    const std::string& uuid = uuids[i++ % kItems];
    mustBe(sqlite3_bind_text(select.get(), 1, uuid.data(), static_cast<int>(uuid.size()), SQLITE_STATIC));
    if (!stepped(select.get())) std::abort();
    // Reads the 13 selected columns, since SQLite would otherwise not be asked to hand over their
    // values.
    for (int column = 0; column < 13; ++column) benchmark::DoNotOptimize(text(select.get(), column));
    // Needed before the next iteration can bind another UUID.
    sqlite3_reset(select.get());
  }
}

const Pair get("catalog-get", getItem, selectItem);

}  // namespace
}  // namespace vorn::bench
