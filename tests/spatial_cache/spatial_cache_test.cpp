// The spatial cache, compared with searches of the stored class.
#include <gmock/gmock.h>

#include <functional>
#include <random>

#include <vorn/progress.h>
#include <vorn/spatial_cache.h>

#include "core/tables/feature_class_of_table.h"
#include "framework/files/private_files.h"
#include "platform/component.h"
#include "platform/system/memory_status.h"
#include "platform/system/registry.h"
#include "selections/wrapped_table.h"
#include "storage/roads.h"

namespace vorn::stored {
namespace {

// Fills a spatial cache from a small stored feature class and compares what its searches return
// with searches of the table itself. For each test the fixture makes the class Houses and an
// unfilled cache over a fixed extent. The tests change houses in the table, pass the changes on
// with AddFeature, UpdateFeature or RemoveFeature or fill again, and read the object ids back
// through cached and all. Two small classes take part in fills: one plays the caller's cancel
// object, the other a feature class with a batched read.
constexpr int32_t kName = 2;
// The extent is 3000 by 3000 metres, so each cell is 100 wide.
constexpr double kLeft = 500'000, kBottom = 5'500'000, kWidth = 3000;

// The offsets count from the lower left corner of the extent, so a negative one starts outside it:
// box(-50, 10, 10) ends 40 metres to the left. The polygon gets no coordinate system here; tests
// that project it set one first.
Ref<IGeometry> box(double x, double y, double size) { return polygon(square(kLeft + x, kBottom + y, size)); }

// Lets a test act in the middle of a fill: the function gets the number of the call and returns
// whether the fill may go on.
class Tracker final : public Implements<Tracker, ITrackCancel> {
 public:
  static constexpr ClassInfo about{.name = u"Tracker"};
  explicit Tracker(std::function<bool(int)> goOn) : goOn_(std::move(goOn)) {}
  HRESULT get_Progressor(IUnknown** progressor) noexcept override { return clearOut(progressor); }
  // The counter rises before the call, so the function sees 1 the first time.
  HRESULT Continue(VARIANT_BOOL* goOn) noexcept override { return answer(goOn, goOn_(++calls_)); }

 private:
  const std::function<bool(int)> goOn_;
  int calls_ = 0;
};

// Its Search fails, so a cache can be filled only through SearchBatch.
struct BatchedClass final : Implements<BatchedClass, FeatureClassOfTable, IBatchedFeatures, Extends<WrappedTable>> {
  static constexpr ClassInfo about{.name = u"BatchedClass"};
  using Implements::Implements;
  // Passes on the plain search of the wrapped table, so both ways of reading would give the same
  // rows.
  HRESULT SearchBatch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return inner_->Search(filter, recycling, cursor);
  }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  // The shape field's name is the one property answered here. The fill in the test below succeeds
  // although the other four return E_NOTIMPL.
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, u"Shape"); }
  HRESULT get_ObjectClassID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ShapeType(vornGeometryType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_FeatureType(int32_t*) noexcept override { return E_NOTIMPL; }
};

class SpatialCacheTest : public testing::Test {
 protected:
  // Uses EXPECT because ASSERT returns a value-less `return`, which a constructor's body cannot
  // use in GoogleTest.
  SpatialCacheTest() {
    // The order of the fields fixes kName and the value lists given to insert: id, shape, name,
    // height.
    const auto fields =
        newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon),
                   newField(u"Name", vornFieldTypeString), newField(u"Height", vornFieldTypeInteger)});
    EXPECT_EQ(
        newFeatureDataset(workspace, u"Town", reference(kUtm32))
            ->CreateFeatureClass(BString(u"Houses"), fields.get(), nullptr, nullptr, 1, nullptr, nullptr, houses.out()),
        S_OK);
    // Houses and table are two interfaces of one object, so rows written through the table are
    // what the cache reads.
    table = query<ITable>(houses);
    cache = newCache();
  }

  // Returns a cache that has a class and an extent but no features yet. A height of 0 makes the
  // extent a horizontal line.
  Ref<ISpatialCache> newCache(double height = kWidth) const {
    auto made = create<ISpatialCache>(CLSID_SpatialCache);
    EXPECT_EQ(made->putref_FeatureClass(houses.get()), S_OK);
    EXPECT_EQ(made->put_Extent(query<IEnvelope>(envelope(kLeft, kBottom, kLeft + kWidth, kBottom + height)).get()),
              S_OK);
    return made;
  }
  Ref<IFeature> featureOf(int64_t oid) const { return query<IFeature>(getRow(table, oid)); }
  // Reads the row back after the insert, so the caller holds a stored feature with its id. Name
  // and Height stay null.
  Ref<IFeature> addHouse(const Ref<IGeometry>& shape) const { return featureOf(insert(table, {{}, shape})); }
  Ref<ICursor> cached(const Ref<IQueryFilter>& filter, bool useWhereClause = true) const {
    Ref<ICursor> cursor;
    EXPECT_EQ(cache->Search(filter.get(), flag(useWhereClause), cursor.out()), S_OK) << lastError();
    return cursor;
  }
  // Keeps the order in which the cache returns the features, which the order test relies on. The
  // area equals the usual extent, and one that reached beyond it would be refused.
  Oids all() const { return oidsOf(cached(lying(vornSpatialRelIntersects, box(0, 0, kWidth)))); }
  bool isFilled() const { return ask(*cache, &ISpatialCache::get_IsFilled); }

  Folder folder;
  // Members are built in this order and destroyed in reverse, so the folder exists before the
  // workspace opens its file and outlives it.
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<IFeatureClass> houses;
  Ref<ITable> table;
  Ref<ISpatialCache> cache;
};

// Keys the bytes of each shape by object id, so two searches can be compared whatever their order.
// The check on emplace fails if a cursor returns the same feature twice.
std::map<int64_t, std::vector<char>> shapesOf(const Ref<ICursor>& cursor) {
  std::map<int64_t, std::vector<char>> shapes;
  while (const auto row = next(cursor))
    EXPECT_TRUE(shapes.emplace(oidOf(row), bytesOf(ask(*query<IFeature>(row), &IFeature::get_Shape))).second);
  return shapes;
}

TEST_F(SpatialCacheTest, EqualsTheTableUnderRandomChangesAndFilters) {
  // Takes GoogleTest's seed, so a failing step can be replayed with the same one.
  std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
  const auto below = [&](int limit) { return static_cast<int32_t>(random() % limit); };
  const auto anyShape = [&] {  // half of them crowd in a small place
    // The scattered boxes start between -400 and 3199, so some cross the border of the extent and
    // some lie wholly outside. The crowded ones all fall between 1200 and 1210.
    return below(2) ? box(below(3600) - 400, below(3600) - 400, 1 + below(400)) : box(1200 + below(9), 1200, 2);
  };
  // A quarter of the names are null. The brackets in a[1] must survive the clause that also puts
  // brackets around the column name.
  const auto anyName = [&] { return below(4) ? Variant(below(2) ? u"a[1]" : u"oak") : Variant::null(); };
  // The ids of the rows now in the table, whether or not the cache took them.
  Oids stored;
  const auto addOne = [&] { return stored.emplace_back(insert(table, {{}, anyShape(), anyName(), below(30)})); };
  ASSERT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
  for (int i = 0; i < 200; ++i) addOne();
  // Takes over the first 200 rows. Later changes reach the cache only through the calls in the
  // loop.
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);

  const char16_t* const clauses[] = {u"", u"Height > 12", u"[Name] = 'a[1]'", u"name IS NULL OR Houses.Height < 5"};
  const vornSpatialRelEnum relations[] = {vornSpatialRelIntersects, vornSpatialRelEnvelopeIntersects,
                                          vornSpatialRelWithin, vornSpatialRelOverlaps};
  const auto geographic = reference(4326);
  size_t found = 0;
  for (int step = 0; step < 300; ++step) {
    SCOPED_TRACE(step);
    const auto chosen = stored.begin() + below(stored.size());
    const auto feature = featureOf(*chosen);
    // Half of the steps update, a quarter add and a quarter delete, so the number of rows stays
    // near 200.
    if (const int change = below(4); change == 0) {
      // S_FALSE also passes, since a box outside the extent is not taken. addOne may move the
      // vector's storage and so invalidate `chosen`, which this branch does not use again.
      ASSERT_GE(cache->AddFeature(featureOf(addOne()).get()), S_OK);
    } else if (change == 1) {
      // Expects S_OK even for a feature that lies outside the extent and was therefore not in the
      // cache.
      ASSERT_EQ(cache->RemoveFeature(feature.get()), S_OK);
      ASSERT_EQ(feature->Delete(), S_OK);
      stored.erase(chosen);
    } else {
      // One update in ten removes the shape, which must take the feature out of the results. The
      // temporary from anyShape lives until the statement ends, so its raw pointer holds for the
      // call.
      ASSERT_EQ(feature->putref_Shape(below(10) ? anyShape().get() : nullptr), S_OK);
      setValue(feature, kName, anyName());
      ASSERT_EQ(feature->Store(), S_OK);
      ASSERT_GE(cache->UpdateFeature(feature.get()), S_OK);
    }

    // Keeps a margin of at least 100 metres: the largest area ends at 1899 + 980 = 2879 of 3000. A
    // projected area can have wider bounds, and the cache refuses areas that leave its extent.
    Ref<IGeometry> area = box(100 + below(1800), 100 + below(1800), 1 + below(980));
    if (below(2)) area = ask(*area, &IGeometry::get_Envelope);
    ASSERT_EQ(area->putref_SpatialReference(reference(kUtm32).get()), S_OK);
    // Projects one area in three; otherwise the call is not made at all. The reference must be set
    // before, as the start of the projection.
    ASSERT_EQ(below(3) ? S_OK : area->Project(geographic.get()), S_OK);
    const auto filter = lying(relations[below(4)], area, clauses[below(4)]);
    ASSERT_EQ(below(3) ? S_OK : filter->putref_OutputSpatialReference(BString(u"Shape"), geographic.get()), S_OK);
    if (!below(5)) {
      // Needs 90 stored ids. Adding and deleting are equally likely, so the vector stays far above
      // that.
      const auto ids = ask(*query<IQueryFilterFIDSet>(among({stored.begin(), stored.begin() + 90})),
                           &IQueryFilterFIDSet::get_FIDSet);
      ASSERT_EQ(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(ids.get()), S_OK);
    }
    const auto expected = shapesOf(search(table, filter));
    // Compares the bytes, so a shape that the cache returns in another system must equal the
    // table's to the last digit.
    ASSERT_EQ(shapesOf(cached(filter)), expected);
    found += expected.size();
  }
  // Guards against a run whose filters match nothing, in which both sides would agree without
  // proving anything.
  EXPECT_GT(found, 500u);
  EXPECT_EQ(query<ITransactions>(workspace)->CommitTransaction(), S_OK);
}

TEST_F(SpatialCacheTest, ReturnsFeaturesByNearestGridLineAndThenInTheOrderAdded) {
  // Spans 10 to 40 across and 60 to 90 up. The nearest lines are column 0 and row 1, so it comes
  // after everything in row 0.
  addHouse(box(10, 60, 30));     // row 1
  addHouse(box(60, 10, 30));     // column 1
  addHouse(box(2990, 10, 500));  // column 29, and rows 0 to 5
  // Only its corner at 40, 40 reaches into the extent, so it shares column 0 and row 0 with house
  // 5.
  const auto first = addHouse(box(-500, -500, 540));
  addHouse(box(10, 10, 30));
  ASSERT_EQ(cache->AddFeature(featureOf(5).get()), S_OK);  // before the grid has a size
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  // House 5 was added before the fill and so precedes 4 in their cell; the fill does not add it
  // twice. Row 0 goes on with columns 1 and 29, then comes row 1. House 3 covers six rows but
  // appears once.
  EXPECT_EQ(all(), (Oids{5, 4, 2, 3, 1}));
  // An update puts the feature at the end of its cell, behind house 4.
  ASSERT_EQ(cache->UpdateFeature(featureOf(5).get()), S_OK);
  EXPECT_EQ(all(), (Oids{4, 5, 2, 3, 1}));

  ASSERT_EQ(first->Delete(), S_OK);
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  EXPECT_EQ(all(), (Oids{5, 2, 3, 1}));

  cache = newCache(/*height=*/0);
  addHouse(box(700, -5, 10));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  // Searches with a point, because the square used by all would reach above the flat extent. House
  // 6 spans -5 to 5 and so crosses the line.
  EXPECT_EQ(oidsOf(cached(lying(vornSpatialRelIntersects, point(kLeft + 705, kBottom)))), Oids{6});
}

TEST_F(SpatialCacheTest, FillsThroughTheBatchedReadOfAClassThatHasOne) {
  for (const double x : {10, -500, 900}) addHouse(box(x, 10, 10));
  const auto batched = make<BatchedClass, IFeatureClass>(table, Wrapping{});
  ASSERT_EQ(cache->putref_FeatureClass(batched.get()), S_OK);
  ASSERT_EQ(cache->FillCache(nullptr), S_OK) << lastError();
  // House 2 stands at -500, outside the extent, and is left out of the fill.
  EXPECT_EQ(all(), (Oids{1, 3}));
}

TEST_F(SpatialCacheTest, ReturnsAFeatureInTheClassesSystemAfterACallerProjectedIt) {
  addHouse(box(10, 10, 10));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  const auto find = [&] { return query<IFeature>(next(cached(lying(vornSpatialRelIntersects, box(0, 0, 50))))); };
  const auto held = find();
  // Two searches return the same object while a caller holds it, which is why projecting it could
  // spoil later results.
  EXPECT_EQ(find().get(), held.get());
  ASSERT_EQ(query<IFeatureProject>(held)->Project(reference(4326).get()), S_OK);
  const auto again = find();
  ASSERT_TRUE(again);
  EXPECT_NEAR(boundsOf(ask(*again, &IFeature::get_Shape)).XMin, kLeft + 10, 0.01);
  // The held feature stays in degrees while the cache returns metres, so the two are now different
  // objects. Easting 500,000 is the central meridian of zone 32, 9 degrees east, and 10 metres
  // more do not show within 0.01.
  EXPECT_NEAR(boundsOf(ask(*held, &IFeature::get_Shape)).XMin, 9, 0.01);
}

TEST_F(SpatialCacheTest, SaysWhichFeaturesItDidNotTake) {
  const auto inside = addHouse(box(10, 10, 10));
  EXPECT_EQ(cache->AddFeature(inside.get()), S_OK);
  // The id is already there, so a second add changes nothing and says so with S_FALSE.
  EXPECT_EQ(cache->AddFeature(inside.get()), S_FALSE);
  EXPECT_EQ(cache->AddFeature(addHouse(box(-50, 10, 10)).get()), S_FALSE);
  EXPECT_EQ(cache->AddFeature(featureOf(insert(table, {})).get()), S_FALSE);
  EXPECT_EQ(all(), Oids{1});
  ASSERT_EQ(inside->putref_Shape(nullptr), S_OK);
  // The shape was removed without a Store, so the update goes by the object it is given and not by
  // the stored row. It drops the old entry and returns S_FALSE.
  EXPECT_EQ(cache->UpdateFeature(inside.get()), S_FALSE);
  EXPECT_EQ(all(), Oids{});
}

TEST_F(SpatialCacheTest, LeavesOutTheFeaturesWhoseObjectsWereDeleted) {
  for (const double x : {10, 50, 90}) addHouse(box(x, 10, 10));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  const auto find = [&](double x, double size) {
    // No house has a height, so the clause excludes none of them.
    return cached(lying(vornSpatialRelIntersects, box(x, 0, size), u"Height IS NULL"));
  };
  const auto transactions = query<ITransactions>(workspace);
  // Opened before the delete and read after it, to show that a cursor already under way skips the
  // deleted house too.
  const auto open = find(0, 200);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // The area from 50 to 60 meets only house 2. The cache is not told of the delete with
  // RemoveFeature.
  ASSERT_EQ(next(find(50, 10))->Delete(), S_OK);
  EXPECT_EQ(oidsOf(open), (Oids{1, 3}));
  EXPECT_EQ(oidsOf(find(0, 200)), (Oids{1, 3}));
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  // The rollback brings house 2 back without a new fill, so the cache had hidden it and not thrown
  // it away.
  EXPECT_EQ(oidsOf(find(0, 200)), (Oids{1, 2, 3}));
}

TEST_F(SpatialCacheTest, TakesItsExtentFromAFilterUntilItIsFilled) {
  const auto area = box(100, 100, 500);
  ASSERT_EQ(area->putref_SpatialReference(reference(kUtm32).get()), S_OK);
  ASSERT_EQ(area->Project(reference(4326).get()), S_OK);
  const auto filter = query<ISpatialFilter>(lying(vornSpatialRelIntersects, area));
  // A null filter clears the extent that the fixture set, after which no filter is covered and a
  // fill is refused.
  ASSERT_EQ(cache->SetExtentFromFilter(nullptr), S_OK);
  EXPECT_FALSE(ask(cache, &ISpatialCache::get_CoversFilter, filter.get()));
  EXPECT_EQ(cache->FillCache(nullptr), error::CacheExtentEmpty);

  ASSERT_EQ(cache->SetExtentFromFilter(filter.get()), S_OK);
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_EQ(cache->QueryExtent(extent.get()), S_OK);
  // The filter is in degrees, but the extent comes out in the system of the class: 100 + 500
  // metres from kLeft.
  EXPECT_NEAR(boundsOf(extent).XMax, kLeft + 600, 0.01);
  EXPECT_TRUE(ask(cache, &ISpatialCache::get_CoversFilter, filter.get()));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  EXPECT_EQ(oidsOf(cached(filter)), Oids{});
  // The class has no rows, and still the extent is locked: what counts is that the cache was
  // filled. EmptyCache unlocks it.
  EXPECT_EQ(cache->put_Extent(extent.get()), E_FAIL);
  EXPECT_EQ(cache->SetExtentFromFilter(nullptr), E_FAIL);
  ASSERT_EQ(cache->EmptyCache(), S_OK);
  EXPECT_EQ(cache->put_Extent(extent.get()), S_OK);
}

TEST_F(SpatialCacheTest, RefusesSearchesThatItCannotAnswer) {
  addHouse(box(10, 10, 10));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  const auto inside = [](const char16_t* clause) { return lying(vornSpatialRelIntersects, box(0, 0, 50), clause); };
  // Covers in turn a missing filter, one without an area, a missing area, an area 1 metre outside
  // the extent, an unknown column, a broken clause and a subquery.
  const std::pair<Ref<IQueryFilter>, HRESULT> cases[] = {
      {nullptr, E_FAIL},
      {where(u""), E_FAIL},
      {lying(vornSpatialRelIntersects, nullptr), E_FAIL},
      {lying(vornSpatialRelIntersects, box(-1, 0, 50)), E_FAIL},
      {inside(u"Colour = 1"), error::ColumnNotFound},
      {inside(u"Height >"), error::InvalidSql},
      {inside(u"Height IN (SELECT Height FROM Houses)"), error::InvalidSql}};
  for (const auto& [filter, result] : cases) {
    Ref<ICursor> cursor;
    EXPECT_EQ(cache->Search(filter.get(), VARIANT_TRUE, cursor.out()), result);
    EXPECT_NE(lastError(), "");
  }
  ASSERT_EQ(table->DeleteField(fieldOf(table, u"Name").get()), S_OK);
  Ref<ICursor> none;
  // Deleting Name shifts Height from index 3 to 2, so the cache refuses to search until it is
  // filled again.
  EXPECT_EQ(cache->Search(inside(u"Height IS NULL").get(), VARIANT_TRUE, none.out()), E_FAIL) << "fields have moved";
  ASSERT_EQ(cache->FillCache(nullptr), S_OK);
  EXPECT_EQ(oidsOf(cached(inside(u"Height IS NULL"))), Oids{1});
  // The clause names an unknown column but is ignored, so the search succeeds.
  const auto cursor = cached(inside(u"Colour = 1"), /*useWhereClause=*/false);
  // The cursor must keep what it needs alive, for it is read after the cache is released.
  cache = nullptr;
  EXPECT_EQ(query<IFeatureCursor>(cursor)->DeleteFeature(), error::CursorOperationNotSupported);
  EXPECT_EQ(cursor->Flush(), S_FALSE);
  EXPECT_EQ(oidsOf(cursor), Oids{1});
}

TEST_F(SpatialCacheTest, AFillThatStopsEarlyLeavesItEmptyAndIsLogged) {
  const auto log = std::filesystem::temp_directory_path() / "CacheBuild.txt";
  const auto switchLog = [](uint32_t on) {
    return changeRegistry([&](Registry& registry) {
      registry.set(u"HKEY_CURRENT_USER\\Software\\VORN\\Duzizidudod", u"LogSpatialCache", on);
      return S_OK;
    });
  };
  const auto rows = openInsert(table);
  const auto buffer = newBuffer(table, {{}, box(10, 10, 10)});
  // One row more than 10,240, the count at which the log is expected to show progress.
  for (int i = 0; i < 10241; ++i) ASSERT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK);
  ASSERT_EQ(rows->Flush(), S_OK);
  // The fifth call answers no. A cancelled fill still returns S_OK, so a caller has to ask
  // get_IsFilled.
  const auto cancelling = [] { return make<Tracker, ITrackCancel>([](int call) { return call < 5; }); };
  ASSERT_EQ(cache->FillCache(cancelling().get()), S_OK);
  EXPECT_FALSE(exists(log));

  ASSERT_EQ(switchLog(1), S_OK);
  // The cache is made while the switch is on, and it logs although the switch goes off right
  // after. The setting is therefore read when a cache is created, not at each fill.
  cache = newCache();
  ASSERT_EQ(switchLog(0), S_OK);
  const auto expectEmptyAfter = [&](HRESULT result, HRESULT expected) {
    EXPECT_EQ(result, expected);
    EXPECT_FALSE(isFilled());
    EXPECT_EQ(all(), Oids{});
  };
  expectEmptyAfter(cache->FillCache(cancelling().get()), S_OK);
  // With only 99 of 1000 free, the fill gives up.
  setMemoryStatusHook([] { return MemoryStatus{.usable = {1000, 99}}; });
  expectEmptyAfter(cache->FillCache(nullptr), E_OUTOFMEMORY);
  setMemoryStatusHook([] { return MemoryStatus{{4 << 20, 1 << 20}, {10 << 20, 2 << 20}}; });
  EXPECT_EQ(cache->FillCache(nullptr), S_OK);
  EXPECT_TRUE(isFilled());
  // The fifth call deletes the class and, if that works, lets the fill go on, so it fails for want
  // of its table and not through a cancel.
  const auto dropping =
      make<Tracker, ITrackCancel>([&](int call) { return call != 5 || query<IDataset>(houses)->Delete() == S_OK; });
  EXPECT_LT(cache->FillCache(dropping.get()), 0);
  EXPECT_NE(lastError(), "");
  EXPECT_FALSE(isFilled());
  setMemoryStatusHook(nullptr);

  const std::string timing = "[0-9.]+ seconds \\([0-9.]+ total\\) - [0-9]+ KB memory \\([0-9]+ total\\)";
  const auto line = [&](const std::string& text) { return "  " + text + " " + timing + "  \\[[0-9:]{8}\\]\n"; };
  const std::string started = line("Extracting Houses:"), emptied = line("Emptied Houses:");
  // The pattern must match the whole log. Four fills follow each other: cancelled, out of memory,
  // finished, failed. The last memory line comes from the hook: 1 of 4 MB free is 75% in use, and
  // 10 - 2 = 8 MB are reserved.
  EXPECT_THAT(readSmallFile(log, 10'000),
              testing::MatchesRegex(
                  "\n  [0-9]+% of physical is in use \\([1-9][^\n]*\n" + started + line("Cancel extracting Houses:") +
                  emptied + started + emptied + started + "     10240 features: " + timing + "\n" +
                  line("Finished extracting Houses: 10241 features") +
                  "\n  75% of physical is in use \\(1 MB free PM; 2 MB free VM, 8 MB reserved VM\\)\n" + started +
                  line("Fail extracting Houses: [^\n]+") + emptied));
  // Without this, the next run would find the file and fail the check that nothing is logged while
  // the switch is off.
  std::filesystem::remove(log);
}

}  // namespace
}  // namespace vorn::stored
