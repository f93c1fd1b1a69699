/*
 * Checks when schema caches notice changes to their tables, and what they return if a reload
 * fails. Caches of the local workspace check for changes when they are read, so those tests write
 * and then read at once. Caches of the server workspace keep their loaded rows until a refresh or
 * a notification. The changes come from SQL, cursors, rollbacks, a second tool and another
 * process. Some tests look for SQLite's log file, which goes away when the last connection closes
 * and so shows whether a workspace has let go of its file.
 */
#include <vorn/collection_classes.h>
#include <vorn/names.h>
#include <vorn/workspace_connections.h>
#include <vorn/workspace_name.h>

#include "caches/cache_fixture.h"
#include "platform/component.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

using Stamped = ISchemaCacheTimestampImpl;

std::string addDataset(const char* name) {
  return fmt::format("INSERT INTO vorn_FeatureDatasets (Name) VALUES ('{}')", name);
}

template <class I>
int32_t timestampOf(const Ref<I>& cache) {
  return ask(*query<Stamped>(cache), &Stamped::get_Timestamp);
}

using CacheRefreshTest = CacheFixture;

TEST_F(CacheRefreshTest, TheFactoryRefusesUnknownTypes) {
  Ref<ISchemaCacheImpl> cache;
  // The factory answers an unknown type with E_FAIL, but the workspace with S_FALSE, as it also
  // does outside a caching span.
  for (const int32_t type : {21, 28, -1}) {
    EXPECT_EQ(factory->CreateCache(workspace.get(), type, cache.out()), E_FAIL);
    EXPECT_EQ(caches->GetSchemaCache(type, cache.out()), S_FALSE);
  }
  EXPECT_EQ(factory->CreateCache(nullptr, 0, cache.out()), E_POINTER);
  EXPECT_EQ(factory->CreateCache(workspace.get(), 0, nullptr), E_POINTER);
}

TEST_F(CacheRefreshTest, ReloadsOnlyWhenItsOwnTableHasChanged) {
  run(addDataset("Roads"));
  const auto cache = newCache(vornSCFeatureDatasets);
  // A cache that has not been read yet has the timestamp -2. A negative timestamp is not kept as
  // given: -5 reads back as -1.
  EXPECT_EQ(timestampOf(cache), -2);
  EXPECT_EQ(query<Stamped>(cache)->put_Timestamp(-5), S_OK);
  EXPECT_EQ(timestampOf(cache), -1);
  // Opens a new cursor, which makes the cache check its table, and returns the row object itself.
  // Getting the same pointer twice means that there was no reload in between.
  const auto firstRow = [&] {
    return ask(*ask(*cache, &ISchemaCacheImpl::GetCursor), &ISchemaCacheCursorImpl::NextRow);
  };
  const Ref<IRow> row = firstRow();
  const auto oldCursor = ask(*cache, &ISchemaCacheImpl::GetCursor);

  // This writes to the same file but not to the table behind the cache, so the cached rows must
  // stay.
  insert(newTable(workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID)})), {});
  EXPECT_EQ(firstRow(), row);
  run("UPDATE vorn_FeatureDatasets SET Name = 'Rails'");
  EXPECT_EQ(column(cache, u"Name"), "Rails");
  run("DELETE FROM vorn_FeatureDatasets");
  EXPECT_EQ(column(cache, u"Name"), "");

  // This cursor was opened before both changes. It keeps the rows of that time, and Reset goes
  // back to their start instead of fetching new ones.
  EXPECT_EQ(printed(oldCursor, u"Name"), "Roads");
  EXPECT_EQ(oldCursor->Reset(), S_OK);
  EXPECT_EQ(printed(oldCursor, u"Name"), "Roads");
}

TEST_F(CacheRefreshTest, SeesARollbackFollowedByAnotherChange) {
  const auto cache = cacheOf(vornSCFeatureDatasets);
  const auto transactions = query<ITransactions>(workspace);
  // If a rollback also took back the mark of a change, the next insert could lead to the same mark
  // again, and the cache would take its copy with Undone for current. The cache is read between
  // the two in the first round but not in the second, where it has to cope with both at once. The
  // timestamp must end up higher than before the rollback either way.
  for (const bool looksInBetween : {true, false}) {
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    run(addDataset("Undone"));
    EXPECT_EQ(column(cache, u"Name"), "Undone");
    const int32_t before = timestampOf(cache);
    ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    if (looksInBetween) {
      EXPECT_EQ(column(cache, u"Name"), "");
    }
    run(addDataset("Kept"));
    EXPECT_EQ(column(cache, u"Name"), "Kept");
    EXPECT_GT(timestampOf(cache), before);
    run("DELETE FROM vorn_FeatureDatasets");
  }
}

TEST_F(CacheRefreshTest, DropsRolledBackRowsThatAnExplicitRefreshRead) {
  const auto cache = cacheOf(vornSCFeatureDatasets);
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // With this id the rollback has no sequence to restore, so it commits nothing.
  run("INSERT INTO vorn_FeatureDatasets (ID, Name) VALUES (0, 'Undone')");
  // Loads the uncommitted row by an explicit call instead of a read. No commit follows that could
  // signal a change, and the cache must still find out that the row is gone.
  ASSERT_EQ(query<Stamped>(cache)->Refresh(), S_OK);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(column(cache, u"Name"), "");
}

TEST(CacheSharingTest, AWorkspaceThatIsReleasedWhileItCachesClosesItsFile) {
  const Folder folder;
  {
    const auto workspace = newOlderWorkspace(folder.file());
    newTable(workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID)}));
    const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
    // Caching is started and not stopped, so the workspace still keeps a loaded cache when the
    // block releases it. If the two held on to each other, the file would stay open and its log
    // would remain.
    ASSERT_EQ(caches->StartCaching(), S_OK);
    Ref<ISchemaCacheImpl> cache;
    ASSERT_EQ(caches->GetSchemaCache(vornSCObjectClasses, cache.out()), S_OK);
    EXPECT_NE(printed(ask(*cache, &ISchemaCacheImpl::GetCursor), u"Name"), "");
  }
  EXPECT_FALSE(std::filesystem::exists(folder.file("test.db-wal")));
}

TEST(CacheSharingTest, SeesTheCommitsOfAnotherProcess) {
  const Folder folder;
  // Each step opens the workspace, adds A or B and releases the workspace again within one
  // statement, so the other process closes the file between the steps.
  const OtherProcess other([&](int step) {
    return openWorkspace(folder.file())->ExecuteSQL(BString(toUtf16(addDataset(step ? "B" : "A"))));
  });
  const auto workspace = newOlderWorkspace(folder.file());
  const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
  MerivalUtil::AutoWorkspaceSchemaCache span;
  ASSERT_EQ(span.Activate(u"test", caches.get()), S_OK);
  Ref<ISchemaCacheImpl> cache;
  ASSERT_EQ(caches->GetSchemaCache(vornSCFeatureDatasets, cache.out()), S_OK);
  const auto names = [&] { return printed(ask(*cache, &ISchemaCacheImpl::GetCursor), u"Name"); };
  EXPECT_EQ(names(), "");
  ASSERT_EQ(other.ask(0), S_OK);
  EXPECT_EQ(names(), "A");

  // An open cursor holds the connection at an older state of the file. The commit must be seen afterwards.
  auto reading = search(openTable(workspace, c_tnRelease));
  ASSERT_TRUE(next(reading));
  ASSERT_EQ(other.ask(1), S_OK);
  // The result does not matter. The call makes the cache look while the connection is held at the
  // older state, which must not lead it to count B as seen.
  names();
  reading = nullptr;
  EXPECT_EQ(names(), "A B");
  // The other process would have removed the log on closing, if this one had lost its locks.
  EXPECT_TRUE(std::filesystem::exists(folder.file("test.db-wal")));
}

TEST_F(CacheRefreshTest, SeesChangesAfterCompactingHasEmptiedTheLog) {
  const auto cache = cacheOf(vornSCFeatureDatasets);
  const auto name = query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
  const auto compactor = create<IWorkspaceFactoryCompact>(CLSID_LocalWorkspaceFactory);
  run(addDataset("Roads"));
  // Compacting comes between the update and the read in each round. A cache that judged by the log
  // alone could find it equally empty every time and keep the old name.
  for (const char* next : {"A", "B", "C"}) {
    run(fmt::format("UPDATE vorn_FeatureDatasets SET Name = '{}'", next));
    ASSERT_EQ(compactor->Compact(name.get()), S_OK);
    EXPECT_EQ(column(cache, u"Name"), next);
  }
}

TEST_F(CacheRefreshTest, AFailingRowLeavesTheCacheEmptyAndStale) {
  run("INSERT INTO vorn_FieldInfo (ClassID, FieldName) VALUES (1, 'A'), (1, 'B'), (1, 'C')");
  const auto cache = cacheOf(vornSCFieldInfo);
  // 5000000000 does not fit in 32 bits, so loading fails at that row. The rounds put it in the
  // first, the middle and the last row, so rows that were read before the failure must not be
  // handed out either.
  for (const char* field : {"A", "B", "C"}) {
    const int32_t before = timestampOf(cache);
    run(fmt::format("UPDATE vorn_FieldInfo SET Length = 5000000000 WHERE FieldName = '{}'", field));  // cannot be read
    Ref<ISchemaCacheCursorImpl> cursor;
    Ref<ISchemaCacheImpl> again;
    EXPECT_EQ(cache->GetCursor(cursor.out()), error::ValueTypeMismatch);
    EXPECT_EQ(query<IFieldInfoSchemaCacheImpl>(cache)->GetCursorByClassID(1, cursor.out()), error::ValueTypeMismatch);
    EXPECT_EQ(caches->GetSchemaCache(vornSCFieldInfo, again.out()), error::ValueTypeMismatch);
    // A failed load must not move the timestamp, or the cache would look current without having
    // its rows.
    EXPECT_EQ(timestampOf(cache), before);
    // Not even a current timestamp makes the missing rows count as an empty table.
    EXPECT_EQ(query<Stamped>(cache)->put_Timestamp(1000), S_OK);
    EXPECT_EQ(cache->GetCursor(cursor.out()), error::ValueTypeMismatch);
    EXPECT_EQ(query<Stamped>(cache)->put_Timestamp(before), S_OK);
    run("UPDATE vorn_FieldInfo SET Length = 0");
    EXPECT_EQ(column(cache, u"FieldName"), "A B C");
  }
}

TEST_F(CacheRefreshTest, AMissingColumnOrTableIsAnErrorExceptForExtendedReplicas) {
  const auto networks = cacheOf<INetworksSchemaCacheImpl>(vornSCNetworks);
  const auto table = openTable(workspace, c_tnNetworks);
  ASSERT_EQ(table->DeleteField(fieldOf(table, u"Owner").get()), S_OK);
  BString name;
  EXPECT_EQ(networks->GetNameByID(1, name.out()), error::FieldNotFound);
  EXPECT_THAT(lastError(), testing::HasSubstr("[Owner]"));

  run("INSERT INTO GDB_ReplicasEx (ID) VALUES (1)");
  // Both caches are fetched before another tool drops their tables. The extended replicas then
  // read as empty, without their row 1, while the raster catalogs report an error.
  const auto rasters = cacheOf(vornSCRasterCatalogs), extended = cacheOf(vornSCReplicasEx);
  runAsOtherTool(folder.file(), "DROP TABLE GDB_RasterCatalogs; DROP TABLE GDB_ReplicasEx");
  Ref<ISchemaCacheCursorImpl> cursor;
  EXPECT_EQ(rasters->GetCursor(cursor.out()), error::TableNotFound);
  EXPECT_EQ(column(extended, u"ID"), "");
  EXPECT_EQ(query<Stamped>(extended)->Refresh(), S_FALSE);
}

TEST(CacheSpanTest, CachesExistOnlyInsideASpanAndLeaveNoFileOpen) {
  const Folder folder;
  auto workspace = newOlderWorkspace(folder.file());
  ASSERT_EQ(workspace->ExecuteSQL(BString(toUtf16(addDataset("Roads")))), S_OK);
  const auto get = [&] {
    Ref<ISchemaCacheImpl> cache;
    const HRESULT result = query<IWorkspaceSchemaCacheImpl>(workspace)->GetSchemaCache(0, cache.out());
    EXPECT_EQ(result, cache ? S_OK : S_FALSE);
    return cache;
  };
  EXPECT_FALSE(get());
  {
    MerivalUtil::AutoWorkspaceSchemaCache outer;
    ASSERT_EQ(outer.Activate(u"outer", query<IWorkspaceSchemaCacheImpl>(workspace).get()), S_OK);
    const auto cache = get();
    ASSERT_TRUE(cache);
    // The inner span is a temporary and ends with this statement. The outer one is still active,
    // so the workspace must go on returning the same cache object.
    ASSERT_EQ(
        MerivalUtil::AutoWorkspaceSchemaCache().Activate(u"inner", query<IWorkspaceSchemaCacheImpl>(workspace).get()),
        S_OK);
    EXPECT_EQ(get(), cache);

    ASSERT_EQ(workspace->ExecuteSQL(BString(u"INSERT INTO vorn_CatalogRelease VALUES (3, 0, 0)")), S_OK);
    EXPECT_FALSE(get()) << "a workspace with a catalog has no caches";
    ASSERT_EQ(workspace->ExecuteSQL(BString(u"DELETE FROM vorn_CatalogRelease")), S_OK);
  }
  EXPECT_FALSE(get());
  EXPECT_TRUE(std::filesystem::exists(folder.file("test.db-wal")));
  workspace = nullptr;
  EXPECT_FALSE(std::filesystem::exists(folder.file("test.db-wal"))) << "closing the file removes its log";
}

// The caches of this kind of workspace do not check timestamps themselves.
class ServerCacheTest : public CacheFixture {
 protected:
  ServerCacheTest() : CacheFixture(CLSID_ServerWorkspaceFactory) {}
};

TEST_F(ServerCacheTest, IsEmptyUntilItIsRefreshed) {
  run(addDataset("Roads"));
  // Taken from the factory, because the workspace refreshes the caches that it hands out. Until
  // Refresh this one acts as empty although the table has a row: its cursor has no rows and no
  // fields, and lookups by ID fail.
  const auto cache = newCache(vornSCFeatureDatasets);
  int32_t field = 0;
  BString name;
  EXPECT_EQ(column(cache, u"Name"), "");
  EXPECT_EQ(ask(*cache, &ISchemaCacheImpl::GetCursor)->FindField(BString(u"Name"), &field), E_FAIL);
  EXPECT_EQ(field, -1);
  EXPECT_EQ(query<IFeatureDatasetSchemaCacheImpl>(cache)->GetNameByID(1, name.out()), E_FAIL);
  EXPECT_EQ(query<Stamped>(cache)->Refresh(), S_OK);
  EXPECT_EQ(column(cache, u"Name"), "Roads");
}

TEST_F(ServerCacheTest, AFailedRefreshIsNotTakenForAnEmptyTable) {
  run("INSERT INTO vorn_FieldInfo (ClassID, FieldName) VALUES (1, 'A')");
  const auto cache = cacheOf(vornSCFieldInfo);
  run("UPDATE vorn_FieldInfo SET Length = 5000000000");  // cannot be read
  // The notification reloads the cache and passes on the error. After that failure a read tries to
  // load again, which is why A appears once the table is repaired, without another refresh.
  EXPECT_EQ(caches->NotifyChanged(vornSCFieldInfo), error::ValueTypeMismatch);
  Ref<ISchemaCacheCursorImpl> cursor;
  EXPECT_EQ(cache->GetCursor(cursor.out()), error::ValueTypeMismatch);
  run("UPDATE vorn_FieldInfo SET Length = 0");
  EXPECT_EQ(column(cache, u"FieldName"), "A");
}

TEST_F(ServerCacheTest, SeesARuleThatIsAddedThroughCursorsAndDeletedWithSql) {
  const auto rules = cacheOf(vornSCValidationRules), attributeRules = cacheOf(vornSCAttributeRules);
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  const auto id = static_cast<int32_t>(insert(openTable(workspace, u"vorn_ValidationRules"), {{}, 1, 7, -1, u"help"}));
  EXPECT_EQ(caches->NotifyChanged(vornSCValidationRules), S_OK);
  EXPECT_EQ(column(rules, u"ID"), std::to_string(id));
  insert(openTable(workspace, u"vorn_AttributeRules"), {id, 2, u"Kind", u"Kinds"});
  ASSERT_EQ(transactions->CommitTransaction(), S_OK);
  // The insert was not announced for this type, and the commit does not refresh the cache. The
  // lookup that follows asks the workspace for the cache again, and that brings it up to date.
  EXPECT_EQ(column(attributeRules, u"RuleID"), "");
  EXPECT_EQ(lookUp(vornSCAttributeRules, &IAttributeRulesSchemaCacheImpl::GetAttributeRule, id), "2 Kind Kinds")
      << "the workspace refreshes a cache before it returns it";

  run(fmt::format("DELETE FROM vorn_ValidationRules WHERE vorn_ValidationRules.ID = {}", id));
  EXPECT_EQ(caches->Refresh(), S_OK);
  EXPECT_EQ(column(rules, u"ID"), "");
}

// A client's own copy of a table that has no triggers.
class TreesCopy final : public Implements<TreesCopy, Stamped> {
 public:
  static constexpr ClassInfo about{.name = u"TreesCopy"};
  // Counts the calls and leaves timestamp_ alone, which changes through put_Timestamp. A refresh
  // by itself therefore does not bring the timestamp up to date.
  HRESULT Refresh() noexcept override { return ++refreshes, S_OK; }
  HRESULT put_Timestamp(int32_t timestamp) noexcept override { return answer(&timestamp_, timestamp); }
  HRESULT get_Timestamp(int32_t* timestamp) noexcept override { return answer(timestamp, timestamp_); }
  HRESULT get_TableName(BSTR* name) noexcept override { return answer(name, u"Trees"); }
  int refreshes = 0;

 private:
  int32_t timestamp_ = 0;
};

TEST_F(ServerCacheTest, RefreshesTheStaleOnesAmongAClientsCopies) {
  run("CREATE TABLE Trees (Height)");
  const auto trees = make<TreesCopy, TreesCopy>();
  const auto datasets = newCache(vornSCFeatureDatasets);
  const auto array = create<IArray>(CLSID_Array);
  ASSERT_EQ(array->Add(datasets.get()), S_OK);
  ASSERT_EQ(array->Add(trees->controlling()), S_OK);
  const auto isAnyStale = [&] {
    VARIANT_BOOL isStale = VARIANT_FALSE;
    EXPECT_EQ(caches->AnyCacheStale(array.get(), &isStale), S_OK);
    return isStale != VARIANT_FALSE;
  };
  for (const std::string& sql : {addDataset("Roads"), std::string("INSERT INTO Trees VALUES (1)")}) {
    run(sql);
    EXPECT_TRUE(isAnyStale());
    EXPECT_EQ(caches->RefreshStaleCaches(array.get()), S_OK);
    EXPECT_FALSE(isAnyStale());
  }
  EXPECT_EQ(caches->RefreshStaleCaches(array.get()), S_OK);
  // That is one refresh for each round of the loop. The call after the loop finds nothing stale
  // and must not add a third.
  EXPECT_EQ(trees->refreshes, 2);
  EXPECT_EQ(column(datasets, u"Name"), "Roads");
}

TEST_F(ServerCacheTest, ACopyOfAClassIsStaleOnlyAfterWritesToThatClass) {
  // The table is called TREES, while the copy reports Trees, so the two have to be matched without
  // regard to case.
  const auto trees = newTable(workspace, u"TREES", newFields({newField(u"ID", vornFieldTypeOID)}));
  const auto roads = newTable(workspace, u"Roads", newFields({newField(u"ID", vornFieldTypeOID)}));
  const auto copy = make<TreesCopy, TreesCopy>();
  const auto array = create<IArray>(CLSID_Array);
  ASSERT_EQ(array->Add(copy->controlling()), S_OK);
  const auto refreshesAfter = [&](const auto& write) {
    write();
    const int before = copy->refreshes;
    EXPECT_EQ(caches->RefreshStaleCaches(array.get()), S_OK);
    return copy->refreshes - before;
  };
  const auto transactions = query<ITransactions>(workspace);
  // A new copy starts out stale and is refreshed once without any write. From here on, each count
  // shows the effect of the one write before it.
  EXPECT_EQ(refreshesAfter([] {}), 1);
  EXPECT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(refreshesAfter([&] { insert(roads, {}); }), 0);
  EXPECT_EQ(refreshesAfter([&] { insert(trees, {}); }), 1);
  EXPECT_EQ(refreshesAfter([&] { EXPECT_EQ(getRow(trees, 1)->Delete(), S_OK); }), 1);
  EXPECT_EQ(refreshesAfter([&] { workspace->ExecuteSQL(BString(u"INSERT INTO Trees DEFAULT VALUES")); }), 1);
  // The rollback takes the rows of the class back out, so it has to make the copy stale just as a
  // write does.
  EXPECT_EQ(refreshesAfter([&] { transactions->AbortTransaction(); }), 1);
}

}  // namespace
}  // namespace vorn::stored
