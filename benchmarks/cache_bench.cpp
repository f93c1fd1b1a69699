// Compares the schema caches of a local workspace with a plain SELECT and a plain hash map.
#include <fmt/format.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <unordered_map>
#include <vector>

#include <vorn/workspace.h>

#include "core/workspace/schema_caching.h"
#include "framework/text/utf8.h"
#include "pairs.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// Measures two uses of the schema caches: refreshing the field cache against stepping through the
// same table, and finding feature datasets by name against an unordered_map. CachedWorkspace
// creates a temporary database, fills its system tables and then opens the caching span. Three of
// the four benchmarks build their own instance before the timed loop, while the map needs no
// database. The lookups on both sides use the same names in the same shuffled order.
constexpr int kFieldRows = 20'000;
constexpr int kDatasets = 5'000;

// A workspace with filled system tables and an open caching span. A failed call ends the program.
class CachedWorkspace {
 public:
  // The order matters: the folder must exist before the file is created in it, and the rows go in
  // before the span opens, so no insert runs while caching is on.
  CachedWorkspace() {
    std::filesystem::create_directories(folder_);
    const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    const Variant no(u"false");  // the cache reads GDB_FieldInfo, which a file with a catalog lacks
    check(properties->SetProperty(BString(u"CATALOG"), &no));
    check(factory->Create(BString(folder_.u16string()), BString(file().filename().u16string()), properties.get(), 0,
                          nullptr));
    check(factory->OpenFromFile(BString(file().u16string()), 0, workspace_.out()));
    // Integer division puts up to twenty fields in a class: i = 41 gives class 2, position 1. As i
    // starts at 1, class 0 gets 19 fields and row 20,000 is alone in class 1000.
    addRows(kFieldRows,
            "vorn_FieldInfo (ClassID, FieldName, AliasName, ModelName, DefaultDomainName, IsRequired, IsSubtypeFixed, "
            "IsEditable, IsNullable, Position, Type, Length, Precision, Scale) "
            "SELECT i / 20, 'Field' || i, 'Alias' || i, '', '', 0, 0, 1, 1, i % 20, 1, 4, 0, 0");
    addRows(kDatasets, "vorn_FeatureDatasets (Name, SRID) SELECT 'FeatureDataset' || i, i");
    check(span_.Activate(u"benchmark", query<IWorkspaceSchemaCacheImpl>(workspace_).get()));
  }
  // The members are destroyed after this body, so the folder goes while the workspace is still
  // open. POSIX allows open files to be unlinked.
  ~CachedWorkspace() { std::filesystem::remove_all(folder_); }

  std::filesystem::path file() const { return folder_ / "bench.db"; }
  template <class I>
  Ref<I> cache(vornSchemaCacheType type) const {
    Ref<ISchemaCacheImpl> cache;
    check(query<IWorkspaceSchemaCacheImpl>(workspace_)->GetSchemaCache(type, cache.out()));
    return query<I>(cache);
  }

 private:
  // The insert argument holds the table, its columns and a SELECT list without a FROM clause,
  // which the template adds. The counter i runs from 1 to count inclusive, because the last step
  // is taken from count - 1.
  void addRows(int count, const char* insert) {
    static constexpr char kSql[] =
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {}) INSERT INTO {} FROM n";
    check(workspace_->ExecuteSQL(BString(toUtf16(fmt::format(kSql, count, insert)))));
  }

  // The process id keeps parallel runs apart. Instances within one process share the path, so one
  // must be destroyed before the next is built.
  const std::filesystem::path folder_ = std::filesystem::temp_directory_path() / fmt::format("caches{}", getpid());
  Ref<IWorkspace> workspace_;
  // Declared after workspace_ so that it is destroyed first, while the workspace still exists.
  MerivalUtil::AutoWorkspaceSchemaCache span_;
};

void refreshCache(benchmark::State& state) {
  const CachedWorkspace workspace;
  const auto cache = workspace.cache<ISchemaCacheTimestampImpl>(vornSCFieldInfo);
  for (auto _ : state) check(cache->Refresh());
}

void selectFieldRows(benchmark::State& state) {
  struct FieldRow {
    std::string names[5];
    double defaultNumber;
    int32_t classId, numbers[9];
  };
  const CachedWorkspace workspace;
  sqlite3* database = nullptr;
  sqlite3_stmt* select = nullptr;
  sqlite3_open_v2(workspace.file().c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  sqlite3_prepare_v2(database, "SELECT * FROM vorn_FieldInfo", -1, &select, nullptr);
  for (auto _ : state) {
    std::vector<FieldRow> rows;
    while (sqlite3_step(select) == SQLITE_ROW) {
      FieldRow& row = rows.emplace_back();
      // Columns are read by position, so this depends on the table's order: the class id at 0,
      // five texts from 1, a double at 6 and nine integers from 7 to 15.
      row.classId = sqlite3_column_int(select, 0);
      // A NULL column yields a null pointer and leaves its name empty.
      for (int i = 0; i < 5; ++i)
        if (const auto* text = sqlite3_column_text(select, 1 + i)) row.names[i] = reinterpret_cast<const char*>(text);
      row.defaultNumber = sqlite3_column_double(select, 6);
      for (int i = 0; i < 9; ++i) row.numbers[i] = sqlite3_column_int(select, 7 + i);
    }
    // The loop above ends on an error as well as on the last row. The reset reports such an error,
    // and the count catches a short read.
    if (sqlite3_reset(select) != SQLITE_OK || rows.size() != kFieldRows) std::abort();
  }
  sqlite3_finalize(select);
  sqlite3_close(database);
}

std::vector<std::u16string> shuffledDatasetNames() {
  std::vector<std::u16string> names;
  for (int i = 1; i <= kDatasets; ++i) names.push_back(toUtf16(fmt::format("FeatureDataset{}", i)));
  // The fixed seed gives both lookup benchmarks the same order, which differs from the order of
  // insertion.
  std::ranges::shuffle(names, std::mt19937(1));
  return names;
}

void lookUpInCache(benchmark::State& state) {
  const CachedWorkspace workspace;
  const auto cache = workspace.cache<IFeatureDatasetSchemaCacheImpl>(vornSCFeatureDatasets);
  const auto strings = shuffledDatasetNames();
  // Converted ahead of the loop, so the timing covers the lookups and not the making of strings.
  const std::vector<BString> names(strings.begin(), strings.end());
  for (auto _ : state)
    for (const BString& name : names) {
      int32_t id = 0, srid = 0;
      check(cache->GetIDByName(name, &id, &srid));
      benchmark::DoNotOptimize(id + srid);
    }
}

void lookUpInMap(benchmark::State& state) {
  const auto names = shuffledDatasetNames();
  std::unordered_map<std::u16string, std::pair<int32_t, int32_t>> datasets;
  // Mirrors the table, where dataset i has SRID i and was inserted as row i.
  for (int32_t i = 1; i <= kDatasets; ++i) datasets[toUtf16(fmt::format("FeatureDataset{}", i))] = {i, i};
  for (auto _ : state)
    for (const std::u16string& name : names) {
      const auto [id, srid] = datasets.at(name);
      benchmark::DoNotOptimize(id + srid);
    }
}

const Pair cacheRefresh("cache-refresh", refreshCache, selectFieldRows);
const Pair cacheLookup("cache-lookup", lookUpInCache, lookUpInMap);

}  // namespace
}  // namespace vorn
