// Compares a catalog, whose cache is enabled, with a map of the same items.
#include <algorithm>
#include <map>
#include <random>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times fetching catalog items by UUID through the enabled cache against finding them in a
// std::map. The shared Town adds the items, turns the cache on, shuffles the UUIDs and fills the
// map from the catalog's own search. Both loops then walk the same UUID list, so one iteration
// stands for 5000 lookups.
constexpr int kItems = 5000;

struct Town {
  Town() {
    must(catalog->Create(workspace.get(), BString(u"Town"), 1, nullptr));
    must(catalog->Init(workspace.get(), BString(u"Town")));
    must(catalog->CreateRootFolder(0));
    const auto edit = query<ICatalogEdit>(catalog);
    const auto transactions = query<ITransactions>(workspace);
    must(transactions->StartTransaction());
    for (int i = 0; i < kItems; ++i) {
      const auto item = create<ICatalogItem>(CLSID_CatalogItem);
      must(item->put_Type(kFeatureClassItemType));
      // Each item gets a different last character, from 0x4e00 up to 0x6187 for i = 4999, which
      // stays below the surrogate range.
      must(item->put_Name(BString(u"Street " + std::u16string(1, char16_t(0x4e00 + i)))));
      Ref<ICatalogItem> added;
      must(edit->AddItem(item.get(), {}, added.out()));
      uuids.push_back(ask(*added, &ICatalogItem::get_UUID));
    }
    must(transactions->CommitTransaction());
    must(query<ICatalogDatasetSchemaCache>(catalog)->EnableCache());
    std::ranges::shuffle(uuids, std::mt19937(1));
    // These first lookups also exercise the cache before any timing starts.
    for (const Guid& uuid : uuids) must(search->GetItem(uuid, items[uuid].out()));
  }

  const Ref<IWorkspace> workspace = openWorkspace();
  const Ref<ICatalogDatasetImpl> catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  // Must stay below catalog, since members are initialized in order of declaration.
  const Ref<ICatalogSearch> search = query<ICatalogSearch>(catalog);
  std::vector<Guid> uuids;
  std::map<Guid, Ref<ICatalogItem>> items;
};
const Town& town() {
  static const Town town;
  return town;
}

void getCached(benchmark::State& state) {
  // The qualifier is needed because the new variable already hides the function within its own
  // initializer.
  const Town& town = bench::town();
  for (auto _ : state)
    for (const Guid& uuid : town.uuids) must(town.search->GetItem(uuid, Ref<ICatalogItem>().out()));
}
void findInMap(benchmark::State& state) {
  const Town& town = bench::town();
  for (auto _ : state)
    for (const Guid& uuid : town.uuids) {
      // Copying the Ref takes a reference, as GetItem must for the item it hands out.
      const Ref<ICatalogItem> item = town.items.find(uuid)->second;
      benchmark::DoNotOptimize(item.get());
    }
}
const Pair cached("catalog-cached", getCached, findInMap);

}  // namespace
}  // namespace vorn::bench
