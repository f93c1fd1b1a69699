// What the catalog's cache holds, and when it notices that its tables have changed.
#include <vorn/collections.h>
#include <vorn/metadata.h>
#include <vorn/schema_caches.h>

#include "catalog_cache/cached_catalog.h"
#include "support/metadata.h"

namespace vorn::stored {
namespace {

using CatalogCacheTest = CachedCatalogTest;

// isCached looks an item up normally first and then again while no table can be opened, so a true
// result means that the second answer came from memory.
TEST_F(CatalogCacheTest, TheSwitchesDecideWhetherItemsAreCached) {
  const Guid town = folder(u"Town");
  // The flag tells whether this call turned the cache on: false while it is active, true after
  // DisableCache, false again once the cache is disabled for good.
  const auto activate = [&] { return ask(*cache_, &ICatalogDatasetSchemaCache::ActivateCache) != VARIANT_FALSE; };
  EXPECT_FALSE(isCached(town));
  EXPECT_EQ(cache_->EnableCache(), S_OK) << lastError();
  EXPECT_TRUE(isCached(town));
  EXPECT_FALSE(activate()) << "it is active already";
  // Releasing drops the contents but leaves the cache enabled. The first lookup inside isCached
  // fills it again, so the second one succeeds without tables.
  EXPECT_EQ(cache_->ReleaseCache(), S_OK);
  EXPECT_TRUE(isCached(town)) << "a lookup loads it again";
  EXPECT_EQ(cache_->DisableCache(), S_OK);
  EXPECT_FALSE(isCached(town));
  EXPECT_TRUE(activate());
  EXPECT_TRUE(isCached(town));

  // The permanent switch leaves an active cache working. It takes effect at the next DisableCache:
  // from then on EnableCache still returns S_OK but changes nothing, and ActivateCache answers
  // false.
  EXPECT_EQ(cache_->DisableCachePermanently(), S_OK);
  EXPECT_TRUE(isCached(town)) << "it is only never enabled again";
  EXPECT_EQ(cache_->DisableCache(), S_OK);
  EXPECT_EQ(cache_->EnableCache(), S_OK);
  EXPECT_FALSE(activate());
  EXPECT_FALSE(isCached(town));
  EXPECT_EQ(cache_->get_IsStale(nullptr), E_POINTER);
  EXPECT_EQ(cache_->ActivateCache(nullptr), E_POINTER);
}

TEST_F(CatalogCacheTest, ARefreshShowsWhatAnotherConnectionHasDone) {
  // One item each for the three cases: untouched, renamed and deleted. The renamed one is a table
  // because GetTableItemName is used on it.
  const Guid kept = folder(u"Kept"), renamed = add(kTableItemType, u"Renamed"), removed = folder(u"Removed");
  // The lookup of a table's name is checked apart from the item itself, before and after the
  // refresh, so that an old name kept for it would show up.
  const auto tableName = [&] {
    BString name;
    EXPECT_EQ(catalog_->GetTableItemName(renamed, name.out()), S_OK) << lastError();
    return name.str();
  };
  EXPECT_EQ(tableName(), u"Renamed");
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  EXPECT_FALSE(isStale());

  // The second connection writes to the same file without going through cache_, so the cache can
  // learn of these edits only from the tables.
  const OtherConnection other(folder_);
  Ref<ICatalogItem> added, changed;
  ASSERT_EQ(other.edit->AddItem(newItem(kFolderItemType, u"Added").get(), {}, added.out()), S_OK) << lastError();
  ASSERT_EQ(other.search->GetItem(renamed, changed.out()), S_OK);
  ASSERT_EQ(changed->put_Name(BString(u"New name")), S_OK);
  ASSERT_EQ(other.edit->UpdateItem(changed.get()), S_OK) << lastError();
  ASSERT_EQ(other.edit->DeleteItem(removed), S_OK) << lastError();

  EXPECT_TRUE(isStale());
  // isStale reports the change, but lookups go on being answered from memory: the deleted folder
  // is still found even with the tables closed.
  EXPECT_TRUE(isCached(removed)) << "only a refresh notices it";
  EXPECT_EQ(cache_->RefreshCache(), S_OK) << lastError();
  EXPECT_FALSE(isStale());
  EXPECT_TRUE(isCached(kept));
  EXPECT_TRUE(isCached(ask(*added, &ICatalogItem::get_UUID)));
  EXPECT_EQ(ask(*item(renamed), &ICatalogItem::get_Name).view(), u"New name");
  EXPECT_EQ(tableName(), u"New name");
  // result_ holds the outcome of the latest lookup, so its check has to follow directly.
  EXPECT_FALSE(item(removed));
  EXPECT_EQ(result_, error::ItemNotFound);
}

TEST_F(CatalogCacheTest, EditsReadWhatOtherConnectionsHaveChanged) {
  const Guid town = folder(u"Town");
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  const OtherConnection other(folder_);
  Ref<ICatalogItem> changed;
  // The folder is renamed behind the back of an enabled cache, and RefreshCache is not called
  // anywhere in this test. What follows must work without it.
  ASSERT_EQ(other.search->GetItem(town, changed.out()), S_OK);
  ASSERT_EQ(changed->put_Name(BString(u"City")), S_OK);
  ASSERT_EQ(other.edit->UpdateItem(changed.get()), S_OK) << lastError();

  // The new item's path is built from its container's path. With the cached name it would be
  // \Town\Trees, so the edit has to read the container's present name first.
  const Guid trees = add(kTableItemType, u"Trees", town);
  ASSERT_EQ(result_, S_OK) << lastError();
  EXPECT_EQ(ask(*item(trees), &ICatalogItem::get_Path).view(), u"\\City\\Trees");
  const auto metadata = query<ICatalogDatasetMetadata>(catalog_);
  // SetDocumentation finds its item by name, and it too must go by the tables: the old name is
  // unknown and the new one is accepted.
  EXPECT_EQ(metadata->SetDocumentation(kFolderItemType, BString(u"Town"), nullptr), error::ItemNotFound);
  EXPECT_EQ(metadata->SetDocumentation(kFolderItemType, BString(u"City"), nullptr), S_OK) << lastError();
}

TEST_F(CatalogCacheTest, ARollbackEmptiesTheCacheButARefusedEditDoesNot) {
  const Guid town = folder(u"Town");
  add(kTableItemType, u"Streets", town);
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  // The container already holds an item of this name, so the edit is refused.
  add(kTableItemType, u"Streets", town);
  EXPECT_EQ(result_, error::ItemPathExists);
  // isInMemory is used here because isCached would first do a normal lookup, which could load the
  // cache again and hide that it had been emptied.
  EXPECT_TRUE(isInMemory(town));

  const auto transactions = query<ITransactions>(workspace_);
  Guid found;
  // Searches by name are tested beside those by UUID, since both must forget the table when the
  // transaction is aborted.
  const auto findTable = [&] { return catalog_->GetTableItemUUID(BString(u"Parks"), &found); };
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  const Guid parks = add(kTableItemType, u"Parks", town);
  // An item added within the open transaction is already served from memory, which is why the
  // abort has to clear it.
  EXPECT_TRUE(isCached(parks));
  EXPECT_EQ(findTable(), S_OK) << lastError();
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_FALSE(item(parks));
  EXPECT_NE(findTable(), S_OK) << "names are forgotten, too";

  // The folder was added before the transaction, so it outlives the abort, and the lookup in
  // isCached brings it back into memory.
  EXPECT_TRUE(isCached(town));
  // The folder was in memory a moment ago. Truncating must empty the cache along with the tables,
  // or the next lookup would still find it.
  EXPECT_EQ(catalog_->TruncateItemTables(), S_OK) << lastError();
  EXPECT_FALSE(item(town));
}

TEST_F(CatalogCacheTest, TypesAreUpToDateAfterEveryChange) {
  constexpr Guid kSketch{"0B7C2C43-29C4-4C55-8C6B-2F6E6E1F0C11"};
  const auto types = query<ICatalogItemTypesAdmin>(catalog_);
  const auto transactions = query<ITransactions>(workspace_);
  // Just the result code matters. The temporary Ref lives until the end of the full expression, so
  // its out pointer stays valid during the call.
  const auto find = [&] { return search_->GetItemType(kSketch, Ref<ICatalogItemType>().out()); };
  // This lambda hides the fixture's add, so the item below is added with CatalogTest::add.
  const auto add = [&] {
    return types->AddItemType(BString(u"Sketch"), kSketch, kItemItemType, Ref<ICatalogItemType>().out());
  };
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  EXPECT_EQ(find(), error::ItemNotFound);

  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  ASSERT_EQ(add(), S_OK) << lastError();
  // Adding a type leaves the cache stale, yet the next search finds the type without a refresh.
  EXPECT_TRUE(isStale());
  EXPECT_EQ(find(), S_OK);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(find(), error::ItemNotFound);

  ASSERT_EQ(add(), S_OK) << lastError();
  const Guid sketch = CatalogTest::add(kSketch, u"Bridge");
  ASSERT_EQ(result_, S_OK) << lastError();
  // An item of this type still exists. It is kept and falls back to kItemItemType, the parent that
  // the type was added with.
  ASSERT_EQ(types->DeleteItemType(kSketch), S_OK) << lastError();
  EXPECT_EQ(find(), error::ItemNotFound);
  EXPECT_EQ(ask(*item(sketch), &ICatalogItem::get_Type), kItemItemType);
}

TEST_F(CatalogCacheTest, TypesOfOtherConnectionsAreKnownAtOnce) {
  constexpr Guid kSketch{"0B7C2C43-29C4-4C55-8C6B-2F6E6E1F0C11"};
  // Items of derived types count as well. The catalog starts with one item, and Bridge makes two
  // because kSketch derives from kItemItemType.
  const auto countItems = [&] {
    Ref<ICatalogItemsResultPortion> items;
    EXPECT_EQ(search_->GetItemsOfType(kItemItemType, nullptr, items.out()), S_OK) << lastError();
    return itemsIn(items).size();
  };
  EXPECT_EQ(countItems(), 1u);
  const OtherConnection other(folder_);
  const auto types = query<ICatalogItemTypesAdmin>(other.catalog);
  ASSERT_EQ(types->AddItemType(BString(u"Sketch"), kSketch, kItemItemType, Ref<ICatalogItemType>().out()), S_OK);
  ASSERT_EQ(other.edit->AddItem(newItem(kSketch, u"Bridge").get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
  EXPECT_EQ(countItems(), 2u);
  // This catalog did not add the type itself, but must accept it for an edit of its own.
  add(kSketch, u"Tower");
  EXPECT_EQ(result_, S_OK) << lastError();

  // An edit needs the present types even while the cache is enabled.
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  // The type still existed when the cache was enabled and no refresh follows, so the refusal below
  // shows that the edit looked at the tables.
  ASSERT_EQ(types->DeleteItemType(kSketch), S_OK) << lastError();
  add(kSketch, u"Harbour");
  EXPECT_EQ(result_, error::ItemNotFound);
}

TEST_F(CatalogCacheTest, ItemsAreCachedAsTheyAreStored) {
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  const auto trees = newItem(kFeatureClassItemType, u"Trees");
  ASSERT_EQ(trees->put_URL(BString(u"town/trees")), S_OK);
  ASSERT_EQ(trees->putref_Documentation(newMetadata("<metadata><title>Trees</title></metadata>").get()), S_OK);
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(trees.get(), {}, added.out()), S_OK) << lastError();
  const Guid uuid = ask(*added, &ICatalogItem::get_UUID);
  ASSERT_TRUE(isCached(uuid));
  // The change is made to the returned object and not passed to UpdateItem. The cached item must
  // not share it, so the lookup still gives the stored URL.
  ASSERT_EQ(added->put_URL(BString(u"not stored")), S_OK);
  EXPECT_EQ(ask(*item(uuid), &ICatalogItem::get_URL).view(), u"town/trees");
  EXPECT_TRUE(ask(*item(uuid), &ICatalogItem::get_Documentation));

  // An item that was read with a few columns lacks the others, but does not remove them.
  Ref<ICatalogItem> root;
  ASSERT_EQ(search_->GetRootFolder(root.out()), S_OK);
  // With the cache off, the list is read from the tables with just the two named columns, so the
  // item in it has no URL.
  ASSERT_EQ(cache_->DisableCache(), S_OK);
  Ref<ICatalogItemsResultPortion> children;
  ASSERT_EQ(catalog_->GetChildItemsWithFields(ask(*root, &ICatalogItem::get_UUID), BString(u"UUID, Name"),
                                              VARIANT_FALSE, nullptr, children.out()),
            S_OK)
      << lastError();
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  // Trees is the only child of the root folder, and at() throws if the list is empty.
  const auto partial = itemsIn(children).at(0);
  ASSERT_EQ(partial->put_Name(BString(u"Bushes")), S_OK);
  ASSERT_EQ(edit_->UpdateItem(partial.get()), S_OK) << lastError();
  EXPECT_EQ(ask(*item(uuid), &ICatalogItem::get_Name).view(), u"Bushes");
  // The update wrote the new name, while the URL that the partial item lacked is still there, both
  // for the cache and for its readers.
  EXPECT_EQ(ask(*item(uuid), &ICatalogItem::get_URL).view(), u"town/trees");
}

// Replication writes its items without the catalog, so they must be read from the tables each time.
TEST_F(CatalogCacheTest, ReplicasAreNeverCached) {
  const Guid town = folder(u"Town");
  ASSERT_EQ(cache_->EnableCache(), S_OK) << lastError();
  const Guid replica = add(kReplicaItemType, u"Field work", town);
  ASSERT_EQ(result_, S_OK) << lastError();
  const Guid dataset = add(kReplicaDatasetItemType, u"Trees", replica);
  ASSERT_EQ(result_, S_OK) << lastError();
  // Both list calls have the same signature, so one lambda takes either of them as a member
  // pointer.
  const auto countOf =
      [&](HRESULT (ICatalogSearch::*list)(const Guid&, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept,
          const Guid& argument) {
        Ref<ICatalogItemsResultPortion> items;
        EXPECT_EQ((search_.get()->*list)(argument, nullptr, items.out()), S_OK) << lastError();
        return itemsIn(items).size();
      };
  EXPECT_TRUE(isCached(town));
  // The plain lookup comes first to show that the replica exists. That isCached then fails means
  // it is not in memory, not that it is missing.
  EXPECT_TRUE(item(replica) && !isCached(replica));
  EXPECT_TRUE(item(dataset) && !isCached(dataset));
  // The town is in memory and its child is not, so the list must still include what the cache
  // leaves out.
  EXPECT_EQ(countOf(&ICatalogSearch::GetChildItems, town), 1u);
  EXPECT_EQ(countOf(&ICatalogSearch::GetChildItems, replica), 1u);
  // The replica and its dataset both count as datasets, hence two.
  EXPECT_EQ(countOf(&ICatalogSearch::GetItemsOfType, kDatasetItemType), 2u);
  EXPECT_EQ(search_->GetItemByPhysicalName(kDatasetItemType, BString(u"Field work"), Ref<ICatalogItem>().out()), S_OK);
}

// Keeps the timestamp objects that the catalog passes to the workspace.
struct KeepsTimestamps : Overlay<IWorkspaceSchemaCacheImpl> {
  using Overlay::Overlay;
  // The calls that this test does not depend on fail with E_NOTIMPL.
  HRESULT GetSchemaCache(int32_t, ISchemaCacheImpl**) noexcept override { return E_NOTIMPL; }
  HRESULT GetTimestamp(int32_t, int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT NotifyChanged(int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT Refresh() noexcept override { return E_NOTIMPL; }
  HRESULT StartCaching() noexcept override { return E_NOTIMPL; }
  HRESULT StopCaching() noexcept override { return E_NOTIMPL; }
  // Reports stale whatever the array holds, which gives the catalog a reason to hand its
  // timestamps to RefreshStaleCaches.
  HRESULT AnyCacheStale(IArray*, VARIANT_BOOL* isStale) noexcept override { return answer(isStale, true); }
  HRESULT RefreshStaleCaches(IArray* passed) noexcept override {
    for (int32_t i = 0; i < ask(*passed, &IArray::get_Count); ++i) {
      Ref<IUnknown> object;
      EXPECT_EQ(passed->get_Element(i, object.out()), S_OK);
      // The reference stored here outlives the call, and later the catalog too.
      kept.push_back(query<ISchemaCacheTimestampImpl>(object));
      EXPECT_EQ(kept.back()->Refresh(), S_OK) << lastError();
    }
    return S_OK;
  }
  std::vector<Ref<ISchemaCacheTimestampImpl>> kept;
};

TEST_F(CatalogCacheTest, TheWorkspaceMayKeepItsTimestampObjects) {
  // The overlay has to be in place before the catalog is initialized and its cache enabled,
  // because it collects the objects during those calls.
  const KeepsTimestamps overlay(workspace_);
  auto catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  ASSERT_EQ(catalog->Init(workspace_.get(), BString(u"Test")), S_OK) << lastError();
  ASSERT_EQ(query<ICatalogDatasetSchemaCache>(catalog)->EnableCache(), S_OK) << lastError();
  std::vector<std::u16string> tables;
  for (const auto& timestamp : overlay.kept) {
    tables.push_back(ask(*timestamp, &ISchemaCacheTimestampImpl::get_TableName).str());
    EXPECT_EQ(ask(*timestamp, &ISchemaCacheTimestampImpl::get_Timestamp), -2);
  }
  // Each name starts with the one given to Init, as in Test_Items. The comparison covers the order
  // as well: both type tables come before the tables that use them.
  EXPECT_EQ(tables, (std::vector<std::u16string>{u"Test_ItemTypes", u"Test_ItemRelationshipTypes", u"Test_Items",
                                                 u"Test_ItemRelationships"}));
  // This releases the test's reference to the catalog while the timestamps live on. They must
  // notice that it is gone and return E_UNEXPECTED instead of reaching into it.
  catalog = nullptr;
  for (const auto& timestamp : overlay.kept) EXPECT_EQ(timestamp->Refresh(), E_UNEXPECTED);
}

}  // namespace
}  // namespace vorn::stored
