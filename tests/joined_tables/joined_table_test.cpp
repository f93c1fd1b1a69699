// Joined tables, as the factory opens them. What does not depend on who joins the rows is tested for both ways.
#include <numeric>

#include <vorn/dataset_names.h>
#include <vorn/table_sort.h>
#include <vorn/time_values.h>
#include <vorn/virtual_tables.h>

#include "framework/cloning/cloning.h"
#include "joined_tables/joins.h"
#include "platform/values/variant.h"
#include "query_tables/query_tables.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

using TwoFiles = Forest;

// Runs each test that uses this fixture twice, once with the database joining the rows and once
// with the rows paired in memory. Tests written with TEST_P take the way from GetParam(), so
// whatever they expect must hold for both, unless they branch on the parameter themselves.
class JoinedTable : public OneFile, public testing::WithParamInterface<JoinPath> {
 protected:
  // Overwrites staysInMemory from the parameter, so a caller's value for it has no effect. The
  // factory may choose another way than the one asked for, so the path is checked here; otherwise
  // a test could pass twice on the same way.
  Ref<ITable> joinTrees(JoinOptions options = {}) {
    options.staysInMemory = GetParam() != JoinPath::Database;
    const auto joined = openJoin(relationship, options);
    EXPECT_EQ(pathOf(joined), GetParam());
    return joined;
  }
};
// The prefix is empty, so a test is named like JoinedTable.JoinsViews/InMemory. The suffix comes
// from the function and may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, JoinedTable, testing::Values(JoinPath::Database, JoinPath::Pairs), [](const auto& tested) {
  return std::string(tested.param == JoinPath::Database ? "InDatabase" : "InMemory");
});

// Writes one entry for each field: name, number of its type, "?" if it is nullable and " domain"
// if it has one. Each entry ends in a comma and a space, the last one too, so expected texts must
// end that way as well: "Trees.Height 3?, ".
std::string describe(const Ref<IFields>& fields) {
  std::string text;
  for (const auto& field : elementsOf(fields))
    text += toUtf8(ask(*field, &IField::get_Name).view()) + " " + std::to_string(ask(*field, &IField::get_Type)) +
            (ask(*field, &IField::get_IsNullable) ? "?" : "") + (ask(*field, &IField::get_Domain) ? " domain" : "") +
            ", ";
  return text;
}

// The left outer join of the fixture's tables: five values of a tree, then four of its species,
// with ";" between rows. Tree 3 has a null key and tree 5 has the key z that no species has, so
// both end in four nulls. An inner join leaves them out and returns trees 1, 2 and 4, which is why
// many tests count 3. The note of tree 3 is text that looks like a field name.
constexpr std::string_view kTreesWithSpecies =
    "1,10,q,old,shape,1,q,Beech,x;2,20,b,null,shape,2,b,null,y;3,30,null,Species.Note,shape,null,null,null,null;"
    "4,40,q,b,shape,1,q,Beech,x;5,50,z,null,null,null,null,null,null";

// The options leave the database allowed, yet the two tables lie in different files, so the
// factory has to pair the rows itself.
TEST_F(TwoFiles, AreJoinedInMemory) {
  auto joined = openJoin(relationship, {.isLeftOuter = true});
  EXPECT_EQ(pathOf(joined), JoinPath::Pairs);
  EXPECT_EQ(rowsOf(search(joined)), kTreesWithSpecies);
  Ref<IWorkspace> workspace;
  // No single workspace holds both tables, which is answered with S_FALSE and not with an error.
  EXPECT_EQ(query<IDataset>(joined)->get_Workspace(workspace.out()), S_FALSE);
  // This overload returns the HRESULT. When the caller insists on the database, the factory must
  // fail and not fall back to memory.
  EXPECT_EQ(openJoin(relationship, {.mustUseDatabase = true}, joined), error::NoDatabaseJoin);
}

// The table is cut off from its factory before the last reference here is dropped. The second open
// asks for the same relationship with another setting, so the factory has to look for a match
// after that table has gone, and must still give all five rows.
TEST_F(TwoFiles, AFactoryForgetsATableThatLeavesIt) {
  auto joined = openJoin(relationship);
  EXPECT_EQ(query<IRelQueryTableImpl>(joined)->putref_Factory(nullptr), S_OK);
  joined = nullptr;
  EXPECT_EQ(rowsOf(search(openJoin(relationship, {.isLeftOuter = true}))), kTreesWithSpecies);
}

TEST(JoinedKeys, AreEqualInBothDirectionsWhoeverJoinsThem) {
  const auto date = [](double days) { return Variant::ofDate(days); };
  // The last member is the number of rows each join of the case must return. Numbers match text by
  // value, so 5 equals "05", but "5 oaks" is no number. GUIDs match whatever their case, while
  // "Oak" and "oak" differ. Day 45443 is 2024-05-31, and 0.75 of a day is 18:00. A date with a
  // time is not cut down: 45443.5 equals neither the date 45443 nor the time 0.5.
  const struct {
    vornFieldType originType;
    Variant origin;
    vornFieldType destinationType;
    Variant destination;
    int64_t pairs;
  } cases[] = {
      {vornFieldTypeInteger, 5, vornFieldTypeDouble, 5.0, 1},
      {vornFieldTypeInteger, 5, vornFieldTypeString, u"05", 1},
      {vornFieldTypeInteger, 5, vornFieldTypeString, u"5 oaks", 0},
      {vornFieldTypeDouble, 1.5, vornFieldTypeString, u"1.50", 1},
      {vornFieldTypeGUID, u"{ABCDEFAB-CDEF-ABCD-EFAB-CDEFABCDEFAB}", vornFieldTypeString,
       u"{abcdefab-cdef-abcd-efab-cdefabcdefab}", 1},
      {vornFieldTypeDateOnly, date(45443), vornFieldTypeString, u"2024-05-31", 1},
      {vornFieldTypeTimeOnly, date(0.75), vornFieldTypeString, u"18:00:00", 1},
      {vornFieldTypeDate, date(45443), vornFieldTypeDateOnly, date(45443), 1},
      {vornFieldTypeDate, date(45443.5), vornFieldTypeDateOnly, date(45443), 0},
      {vornFieldTypeDate, date(45443.5), vornFieldTypeTimeOnly, date(0.5), 0},
      {vornFieldTypeString, u"Oak", vornFieldTypeString, u"oak", 0},
  };
  // Declared before the workspace, so it is destroyed after it.
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  for (size_t i = 0; i < std::size(cases); ++i) {
    const auto& [originType, origin, destinationType, destination, pairs] = cases[i];
    // All cases share one workspace, so the number of the case is added to the name: A0 and B0,
    // then A1 and B1. The ObjectID is left empty and the key goes into V.
    const auto tableOf = [&](const char16_t* name, vornFieldType type, const Variant& key) {
      const auto table = newTable(workspace, (name + toUtf16(std::to_string(i))).c_str(),
                                  newFields({newField(u"ID", vornFieldTypeOID), newField(u"V", type)}));
      insert(table, {{}, key});
      return table;
    };
    const auto related = relate(tableOf(u"A", originType, origin), tableOf(u"B", destinationType, destination), u"V",
                                u"V", vornRelCardinalityOneToOne);
    // Going forward or backward swaps the table whose rows are read first, so a conversion of keys
    // that works from one side only would show up here. With both ways of joining, each case is
    // counted four times.
    for (const bool isForward : {true, false}) {
      for (const bool staysInMemory : {true, false}) {
        const auto joined = openJoin(related, {.isForward = isForward, .staysInMemory = staysInMemory});
        int64_t found = 0;
        for (const auto rows = search(joined); next(rows);) ++found;
        EXPECT_EQ(found, pairs) << i << " forward " << isForward << " memory " << staysInMemory;
      }
    }
  }
}

TEST_F(OneFile, AJoinedTableCannotBecomePartOfItself) {
  const auto joined = openJoin(relationship);
  const auto kinds =
      newTable(treeFile, u"Kinds",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10)}));
  // The joined table is the destination of this relationship. Setting the joined table up with it
  // would make it a source of its own rows, and reading them would never end.
  const auto circle = relate(kinds, joined, u"Code", u"Trees.Species");
  EXPECT_EQ(query<IRelQueryTableImpl>(joined)->Init(circle.get(), VARIANT_FALSE, nullptr, nullptr, nullptr,
                                                    VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE),
            E_FAIL);
  // A refused Init must leave the earlier setup in place, so the three rows of the inner join are
  // still there.
  EXPECT_EQ(count(joined), 3);
}

// Makes a table implement ITableWrapper, whose id is also that of IRelQueryTable.
class Wrapper final : public Overlay<ITableWrapper> {
 public:
  using Overlay::Overlay;
  // Returns whatever inner points to at the moment of the call. The pointer is plain and owns
  // nothing, so the object must outlive its use; it is null until a test sets it.
  HRESULT get_InnerObject(IUnknown** object) noexcept override { return answer(object, inner); }
  IUnknown* inner = nullptr;
};

TEST_F(OneFile, AHostsWrapperIsNotAJoinedTable) {
  // Both tables now answer to the id that also belongs to IRelQueryTable, so that id alone does
  // not prove that a table is a joined one. The joins below must still treat them as ordinary
  // tables and return all five rows.
  Wrapper source(trees), destination(species);
  for (const bool staysInMemory : {false, true})
    EXPECT_EQ(rowsOf(search(openJoin(relationship, {.isLeftOuter = true, .staysInMemory = staysInMemory}))),
              kTreesWithSpecies);

  // Code that unwraps tables until it finds the innermost one would go round forever here. The
  // sort must end with an error.
  source.inner = &source;  // it wraps itself
  const auto sort = create<ITableSort>(CLSID_TableSort);
  check(sort->putref_Table(trees.get()));
  check(sort->put_Fields(BString(u"Height")));
  // Without the database the sort has to read the table itself, which is the path that meets the
  // wrapper.
  check(query<ITableSortImpl>(sort)->put_AllowDatabaseSort(VARIANT_FALSE));
  check(sort->Sort(nullptr));
  const Ref<ICursor> rows = ask(*sort, &ITableSort::get_Rows);
  Ref<IRow> row;
  // Sort has passed its check above; the error comes only when the first row is asked for.
  EXPECT_EQ(rows->NextRow(row.out()), E_FAIL);
}

// --- Rows --------------------------------------------------------------------------------------------

TEST_P(JoinedTable, ReturnsTheSameRowsThroughEveryMethod) {
  const auto joined = joinTrees({.isLeftOuter = true});
  // A recycling cursor may hand out the same row object again and again, so both kinds have to be
  // read through to the end.
  for (const bool isRecycling : {true, false}) {
    const auto cursor = search(joined, {}, isRecycling);
    EXPECT_TRUE(query<IFeatureCursor>(cursor));
    EXPECT_EQ(rowsOf(cursor), kTreesWithSpecies);
  }
  const auto rows = search(joined, {}, false);
  while (const auto row = next(rows)) {
    // The row is fetched a second time by its id, so that Search and GetRow can be compared value
    // by value.
    const auto same = getRow(joined, oidOf(row));
    EXPECT_EQ(ask(*row, &IRow::get_Table), joined);
    EXPECT_EQ(ask(*same, &IRow::get_Table), joined);
    for (int32_t i = 0; i < 9; ++i) {
      EXPECT_EQ(textOf(valueOf(row, i)), textOf(valueOf(same, i)));
      // The type is compared as well, because two values of different types can have the same
      // text.
      EXPECT_EQ(valueOf(row, i).vt, valueOf(same, i).vt) << i;
    }
    // Rows of a joined table are read-only, even when they come from a cursor that does not
    // recycle.
    EXPECT_EQ(row->Store(), E_NOTIMPL);
    EXPECT_EQ(row->Delete(), E_NOTIMPL);
  }
  Ref<IRow> missing;
  // The trees have the ids 1 to 5, so 6 is the first one that is missing.
  EXPECT_EQ(joined->GetRow(6, missing.out()), error::RowNotFound);
  // Tree 3 has no species, so a search of the inner join does not return it. GetRow goes by the id
  // of the source row and finds it all the same.
  EXPECT_TRUE(getRow(joinTrees(), 3)) << "an inner join has this row by its id too";
}

TEST_P(JoinedTable, AppliesEveryPartOfAFilter) {
  const Ref<IGeometry> area = square(1.5, 4.5);
  // Changes the filter it is given and returns that same one, which allows its use inside the
  // table of cases.
  const auto withFields = [](Ref<IQueryFilter> filter, const char16_t* fields) {
    check(filter->put_SubFields(BString(fields)));
    return filter;
  };
  // Rows without a species count as null, so "Family IS NULL AND Height > 15" finds trees 3 and 5
  // besides 2, whose species has no family. A condition may use fields that are not fetched, such
  // as Species.Note in the third case, and an unknown name among the fetched fields does no harm.
  // The last case sorts 5, 4, 3, 2, 1, skips one row and takes three: 4, 3, 2.
  const struct {
    Ref<IQueryFilter> filter;
    Oids found;
  } cases[] = {
      {where(u"Species.Family = 'Beech'"), {1, 4}},
      {where(u"Family IS NULL AND Height > 15"), {2, 3, 5}},
      {where(u"\"Trees\".\"Height\" > 15 AND Species.Note = 'x'", u"Height, Species.Code"), {4}},
      {where(u"Height > 35", u"OBJECTID, Shape, Height, Missing"), {4, 5}},  // both tables have an OBJECTID
      {lying(vornSpatialRelIntersects, area), {2, 3, 4}},
      {lying(vornSpatialRelIntersects, area, u"Species.Family = 'Beech'"), {4}},
      {withFields(lying(vornSpatialRelIntersects, area), u"Species.Note"), {2, 3, 4}},
      {among({2, 4, 9}), {2, 4}},
      {among({2, 4, 9}, u"Species.Note = 'x'"), {4}},
      {ordered(u"", u"ORDER BY Trees.Height DESC", 1, 3), {4, 3, 2}},
  };
  const auto joined = joinTrees({.isLeftOuter = true});
  // Keeps trees 2 and 5, which have no note, and tree 4, which is high enough. Tree 3 has a note
  // and a height of 30, so it drops out.
  const auto few = joinTrees({.isLeftOuter = true, .sourceFilter = where(u"Note IS NULL OR Height > 35")});
  // The area of this source filter holds trees 1, 2 and 3. A spatial filter of the search then has
  // to be combined with it and must not replace it.
  const auto near = joinTrees({.isLeftOuter = true, .sourceFilter = lying(vornSpatialRelIntersects, square(0, 3.5))});
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(i);
    const auto& filter = cases[i].filter;
    const auto& found = cases[i].found;
    EXPECT_EQ(oidsOf(search(joined, filter)), found);
    EXPECT_EQ(count(joined, filter), std::ssize(found));
    // The expected ids of the last case can't be found by intersection: its offset counts only the
    // rows that the source filter has left, and its ids are in descending order, while
    // set_intersection needs ascending ones.
    if (i + 1 == std::size(cases)) continue;  // the limit applies to the filtered rows
    const auto foundAmong = [&](const Oids& ids) {
      Oids both;
      std::ranges::set_intersection(found, ids, std::back_inserter(both));
      return both;
    };
    // A row must pass both the source filter and the filter of the search. For Species.Family =
    // 'Beech', which finds 1 and 4, only tree 4 is left here, and only tree 1 in the spatial join
    // below.
    EXPECT_EQ(oidsOf(search(few, filter)), foundAmong({2, 4, 5}));
    EXPECT_EQ(count(few, filter), std::ssize(foundAmong({2, 4, 5})));
    EXPECT_EQ(oidsOf(search(near, filter)), foundAmong({1, 2, 3}));
  }
  // The source filter leaves 3, 2, 1 by descending height. Skipping one row gives 2 and 1, though
  // the limit would allow three.
  EXPECT_EQ(oidsOf(search(near, std::end(cases)[-1].filter)), (Oids{2, 1}));
  // The shape is not among the fields of this join, yet a spatial filter must still be able to
  // test it.
  const auto withoutShape = joinTrees({.isLeftOuter = true, .sourceFilter = where(u"", u"OBJECTID, Height")});
  EXPECT_EQ(oidsOf(search(withoutShape, lying(vornSpatialRelIntersects, area))), (Oids{2, 3, 4}));
  EXPECT_EQ(count(joined), 5);
  EXPECT_EQ(count(few), 3);
}

// The spatial index is read in several batches.
TEST_P(JoinedTable, FindsEachRowOfAWideWindowOnceWhileRowsChange) {
  constexpr int32_t kLast = 5000;
  const auto writer = openInsert(trees);
  for (int32_t i = 6; i <= kLast; ++i) {
    // 7919 and 5000 have no common factor, so each tree gets a place of its own between 0 and
    // 4999, far from its neighbours by id: tree 6 lies at 2514 and tree 7 at 433. The order of the
    // spatial index therefore differs from that of the ids. The largest product is below 40
    // million and fits an int32_t.
    const double place = i * 7919 % kLast;
    // Odd ids get b and even ones q. Both are species, so the inner join drops none of the new
    // trees.
    const auto tree = newBuffer(trees, {{}, Variant(1.0), Variant(i % 2 ? u"b" : u"q"), {}, pointAt(place, place)});
    ASSERT_EQ(writer->InsertRow(tree.get(), nullptr), S_OK) << lastError();
  }
  ASSERT_EQ(writer->Flush(), S_OK) << lastError();
  // Of the five first trees, 3 and 5 are left out because they have no species. With the 4995 new
  // ones, 4998 rows are expected.
  std::vector<std::pair<int64_t, std::u16string>> all{{1, u"q"}, {2, u"b"}, {4, u"q"}};
  for (int32_t i = 6; i <= kLast; ++i) all.emplace_back(i, i % 2 ? u"b" : u"q");

  const auto joined = joinTrees();
  int32_t code = -1;
  ASSERT_EQ(joined->FindField(BString(u"Species.Code"), &code), S_OK);
  // The number of rows read before the trees are changed. The check comes after a row was added,
  // so 0 never matches and the first pass runs undisturbed.
  for (const size_t written : {0, 1, 256, 257, 4500}) {
    SCOPED_TRACE(written);
    const auto rows = search(joined, lying(vornSpatialRelIntersects, square(-1, kLast)));
    decltype(all) found;
    while (const auto row = next(rows)) {
      found.emplace_back(oidOf(row), valueOf(row, code).bstrVal);
      if (found.size() != written) continue;
      const auto tree = getRow(trees, 4000);
      // Moves tree 4000 to another place inside the window while the cursor is open. Whether it
      // was read already or is still to come, it must be found exactly once.
      setValue(tree, 4, pointAt(written, written));
      ASSERT_EQ(tree->Store(), S_OK) << lastError();
      // The species "none" does not exist, so the inner join never returns this tree and the
      // expected rows stay the same for every pass.
      insert(trees, {{}, Variant(1.0), Variant(u"none"), {}, pointAt(5, 5)});
    }
    // The order of an open window is not tested, only its content. Sorting keeps duplicates, so a
    // tree found twice makes the comparison fail.
    std::ranges::sort(found);
    EXPECT_EQ(found, all);
  }

  // Pages keep their order although the spatial index changes.
  decltype(all) paged;
  // Five pages with the offsets 0 to 4000; the last one holds 998 rows. They are compared unsorted
  // at the end, so the pages must follow the ids and neither repeat nor miss a row.
  for (int32_t page = 0; page < kLast; page += 1000) {
    const auto filter = lying(vornSpatialRelIntersects, square(-1, kLast), u"Trees.OBJECTID <= 5000");
    ASSERT_EQ(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(page, 1000), S_OK);
    const auto rows = search(joined, filter);
    while (const auto row = next(rows)) paged.emplace_back(oidOf(row), valueOf(row, code).bstrVal);
    // Moves the last tree of the page within the window. The same rows still match, but the
    // spatial index changes between two pages, which would shift rows if pages were counted in its
    // order.
    const auto tree = getRow(trees, paged.back().first);
    setValue(tree, 4, pointAt(page, page));
    ASSERT_EQ(tree->Store(), S_OK) << lastError();
  }
  EXPECT_EQ(paged, all);
}

TEST_P(JoinedTable, ProjectsShapes) {
  const auto shape = newShapeField(u"Place", vornGeometryPoint, reference(kWgs84));
  const auto wells = query<ITable>(newFeatureClass(
      treeFile, u"Wells",
      newFields({newField(u"ID", vornFieldTypeOID), newField(u"Species", vornFieldTypeString, 10), shape})));
  insert(wells, {{}, u"q", pointAt(10, 50)});
  const auto joined =
      openJoin(relate(species, wells, u"Code", u"Species"), {.staysInMemory = GetParam() != JoinPath::Database});
  // The filter must find the shape by its full name and by its short one, since no other field
  // here is called Place.
  for (const char16_t* field : {u"Wells.Place", u"Place"}) {
    const Ref<IGeometry> area = square(9, 51);
    // The area is in degrees like the wells, while the output is asked for in Web Mercator. The
    // filter has to be tested against the area's own coordinates, and only the returned shape is
    // projected.
    check(area->putref_SpatialReference(reference(kWgs84).get()));
    const auto filter = lying(vornSpatialRelIntersects, area);
    check(query<ISpatialFilter>(filter)->put_GeometryField(BString(field)));
    check(filter->putref_OutputSpatialReference(BString(field), reference(kWebMercator).get()));
    const auto row = next(search(joined, filter));
    ASSERT_TRUE(row);
    double x = 0, y = 0;
    check(query<IPoint>(ask(*query<IFeature>(row), &IFeature::get_Shape))->QueryCoords(&x, &y));
    // Ten degrees of longitude are 10 / 180 * pi * 6378137, about 1113195 metres.
    EXPECT_NEAR(x, 1'113'195, 1);
  }
}

TEST_P(JoinedTable, FetchesOnlyTheNamedFields) {
  const auto joined = joinTrees();
  // The row keeps its nine places whatever is fetched, and "-" marks those that were not. The
  // order of the names does not matter: Family stays at index 7 although it is named first.
  EXPECT_EQ(rowsOf(search(joined, where(u"Trees.OBJECTID = 1", u"Species.Family, Height, Trees.OBJECTID"))),
            "1,10,-,-,-,-,-,Beech,-");
  // With an asterisk in the list the whole row is fetched, including Species.Code and
  // Species.Family, which the list does not name.
  EXPECT_EQ(rowsOf(search(joined, where(u"Trees.OBJECTID = 1", u"Trees.*, Species.Note"))),
            rowsOf(search(joined, where(u"Trees.OBJECTID = 1"))));
}

// The names of a table that another program made, and keywords.
TEST_F(OneFile, MayHaveNamesThatNeedQuotes) {
  // A space, brackets, a letter outside ASCII and a keyword: each of these names breaks a
  // statement that does not quote it.
  execute(treeFile, u"CREATE TABLE \"Old trees\" (ID INTEGER PRIMARY KEY, \"Höhe (m)\" REAL, \"Group\" TEXT)");
  execute(treeFile, u"INSERT INTO \"Old trees\" VALUES (3, 4.5, 'b'), (5, 6.5, 'q')");
  const auto old = openTable(treeFile, u"Old trees");
  const auto related = relate(species, old, u"Code", u"Group");
  for (const bool staysInMemory : {false, true}) {
    const auto joined = openJoin(related, {.staysInMemory = staysInMemory});
    EXPECT_EQ(pathOf(joined), staysInMemory ? JoinPath::Pairs : JoinPath::Database);
    EXPECT_EQ(rowsOf(search(joined, where(u"\"Old trees\".\"Höhe (m)\" > 5"))), "5,6.5,q,1,q,Beech,x");
    // Square brackets quote a name as well. The height is only part of the condition, so it is not
    // fetched.
    EXPECT_EQ(rowsOf(search(joined, where(u"[Höhe (m)] > 5", u"\"Old trees\".ID, Family"))), "5,-,-,-,-,Beech,-");
    EXPECT_EQ(textOf(valueOf(getRow(joined, 3), 4)), "b");
    // Row 3 has the species b, whose family is null. The selection has to hold ids of the joined
    // rows, here those of the old trees.
    EXPECT_EQ(oidsOf(searchWithin(select(joined, where(u"Family IS NULL")))), (Oids{3}));
  }
}

// Both ways return values of the same types, also for a missing destination row.
TEST_P(JoinedTable, ReturnsEveryTypeOfValue) {
  const vornFieldType types[] = {vornFieldTypeSmallInteger,
                                 vornFieldTypeInteger,
                                 vornFieldTypeBigInteger,
                                 vornFieldTypeSingle,
                                 vornFieldTypeDouble,
                                 vornFieldTypeString,
                                 vornFieldTypeDate,
                                 vornFieldTypeBlob,
                                 vornFieldTypeGUID,
                                 vornFieldTypeGlobalID,
                                 vornFieldTypeTimestampOffset,
                                 vornFieldTypeXML};
  const auto moment = create<ITimestampOffset>(CLSID_TimestampOffset);
  check(moment->put_DateValue(45000.5));
  // The first two values are the ObjectID, left empty, and the key 1; the other twelve follow the
  // order of the types. Blob, global id and XML stay empty.
  const std::vector<Variant> values = {{},
                                       1,
                                       int16_t{7},
                                       70000,
                                       int64_t{5'000'000'000},
                                       1.5f,
                                       2.25,
                                       u"text",
                                       Variant::ofDate(45000.5),
                                       {},
                                       u"{2D0398F9-F7EE-4ABF-A48C-5E4FA05F3E45}",
                                       {},
                                       Variant(moment),
                                       {}};
  // Fills both tables alike, so rows with the same id have the same key and the same values. The
  // second row has nothing but its key. Each type occurs once, so its number makes the field names
  // unique.
  const auto newTableOf = [&](const char16_t* name) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    check(fields->AddField(newField(u"ID", vornFieldTypeOID).get()));
    check(fields->AddField(newField(u"Code", vornFieldTypeInteger).get()));
    for (const vornFieldType type : types)
      check(fields->AddField(newField((u"F" + toUtf16(std::to_string(type))).c_str(), type).get()));
    const auto table = newTable(treeFile, name, fields);
    insert(table, values);
    insert(table, {{}, 2});
    return table;
  };
  const auto left = newTableOf(u"Lefts"), right = newTableOf(u"Rights");
  // The key 3 exists on the left only, which gives the row whose destination is missing.
  insert(left, {{}, 3});
  const auto joined =
      openJoin(relate(right, left), {.isLeftOuter = true, .staysInMemory = GetParam() != JoinPath::Database});
  EXPECT_EQ(pathOf(joined), GetParam());
  // Compares the type besides the text, as a null or a number of another width could look the same
  // as text.
  const auto expectSame = [](const Variant& value, const Variant& expected) {
    EXPECT_EQ(value.vt, expected.vt);
    EXPECT_EQ(textOf(value), textOf(expected));
  };
  const auto rows = search(joined, {}, false);
  for (const auto& source : rowsOf(left)) {
    const auto row = next(rows);
    // Left rows 1 and 2 have their partner under the same id. For row 3 there is none, and each of
    // its fourteen destination values must be a real null.
    const auto related = oidOf(source) < 3 ? getRow(right, oidOf(source)) : Ref<IRow>();
    for (int32_t i = 0; i < 14; ++i) {
      expectSame(valueOf(row, i), valueOf(source, i));
      // The ObjectID of the related row is an ordinary 64-bit number.
      const Variant value = related ? valueOf(related, i) : Variant::null();
      // The destination's fields start at 14. Its id is read from the table as a 32-bit value and
      // widened, because the joined row has to return it with 64 bits.
      expectSame(valueOf(row, 14 + i), i == 0 && related ? Variant(int64_t{value.lVal}) : value);
    }
  }
}

TEST_P(JoinedTable, JoinsViews) {
  execute(treeFile, u"CREATE VIEW Tall AS SELECT Height, Species, Note AS Remark FROM Trees WHERE Height > 15");
  execute(treeFile, u"CREATE VIEW Families AS SELECT Code, Family FROM Species");
  const auto tall = openTable(treeFile, u"Tall"), families = openTable(treeFile, u"Families");
  const JoinOptions options{.isLeftOuter = true, .staysInMemory = GetParam() != JoinPath::Database};
  const auto joined = openJoin(relate(families, tall, u"Code", u"Species"), options);
  EXPECT_EQ(pathOf(joined), GetParam());
  // The view has no ObjectID and is the source, so the joined rows have none either.
  EXPECT_FALSE(ask(*joined, &ITable::get_HasOID));
  EXPECT_EQ(rowsOf(search(joined)),
            "20,b,null,b,null;30,null,Species.Note,null,null;40,q,b,q,Beech;50,z,null,null,null");
  EXPECT_EQ(count(joined, where(u"Family = 'Beech'")), 1);

  // Now only the destination is a view. The ids come from the trees, so rows can be fetched by id:
  // index 6 is the family, after five fields of the tree and the code.
  const auto withIds = openJoin(relate(families, trees, u"Code", u"Species"), options);
  EXPECT_EQ(pathOf(withIds), GetParam());
  EXPECT_EQ(textOf(valueOf(getRow(withIds, 4), 6)), "Beech");
}

TEST_P(JoinedTable, HasObjectIdsEvenWithoutTheirField) {
  // Neither the ObjectID nor the two key fields are among the fields. The join still needs them,
  // but must not show them.
  const auto joined = joinTrees({.sourceFilter = where(u"Height > 15", u"Height"), .targetColumns = u"Family"});
  // The database knows the column even though the join leaves it out, whereas the join in memory
  // knows only its own fields and refuses the condition.
  Ref<ICursor> byCode;
  EXPECT_EQ(joined->Search(where(u"Species.Code = 'q'").get(), VARIANT_TRUE, byCode.out()),
            GetParam() == JoinPath::Database ? S_OK : error::FieldNotFound);
  EXPECT_EQ(describe(fieldsOf(joined)), "Trees.Height 3?, Species.Family 4?, ");
  EXPECT_EQ(describe(ask(*search(joined), &ICursor::get_Fields)), "Trees.Height 3?, Species.Family 4?, ");
  // Four trees are higher than 15, but 3 and 5 have no species. The ids are right although no
  // field holds them.
  EXPECT_EQ(oidsOf(search(joined)), (Oids{2, 4}));
  EXPECT_EQ(rowsOf(search(joined)), "20,null;40,Beech");
  EXPECT_EQ(oidsOf(searchWithin(select(joined, where(u"Family IS NOT NULL")))), (Oids{4}));
}

TEST_F(TwoFiles, MayHaveTheSameName) {
  // Shares the table name and two field names with the trees of the other file. The destination's
  // fields that clash get a suffix, as in Trees.OBJECTID_1 and Trees.Height_1.
  const auto other =
      newTable(speciesFile, u"Trees",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Height", vornFieldTypeDouble),
                          newField(u"Value", vornFieldTypeInteger)}));
  insert(other, {{}, 20.0, 7});
  insert(other, {{}, 40.0, 9});
  for (const bool isLeftOuter : {false, true}) {
    const auto joined = openJoin(relate(other, trees, u"Height", u"Height"), {.isLeftOuter = isLeftOuter});
    // The suffix has to lead back to the other table: its row 1 has the height 20 and belongs to
    // tree 2. Read as the id of a tree, the same condition would find tree 1, which has no
    // partner.
    EXPECT_EQ(rowsOf(search(joined, where(u"Trees.OBJECTID_1 = 1"))), "2,20,b,null,shape,1,20,7");
    EXPECT_EQ(rowsOf(search(joined, where(u"Trees.OBJECTID = 4 AND Trees.Height_1 > 20"))), "4,40,q,b,shape,2,40,9");
    EXPECT_EQ(rowsOf(search(joined, where(u"Trees.Height_1 > 20", u"Trees.Height_1"))), "-,-,-,-,-,-,40,-");
  }
}

// --- The schema --------------------------------------------------------------------------------------

TEST_P(JoinedTable, DescribesItsFields) {
  const auto joined = joinTrees({.isLeftOuter = true});
  // The species' ObjectID turns into an ordinary nullable number of type 13, as it can repeat or
  // be missing; only the source's id keeps type 6.
  const std::string fields =
      "Trees.OBJECTID 6, Trees.Height 3?, Trees.Species 4?, Trees.Note 4?, Trees.Shape 7?, Species.OBJECTID 13?, "
      "Species.Code 4?, Species.Family 4?, Species.Note 4?, ";
  EXPECT_EQ(describe(fieldsOf(joined)), fields);
  EXPECT_EQ(describe(ask(*search(joined), &ICursor::get_Fields)), fields);
  // The fields of the source follow the order in which the filter names them, so Height comes
  // before OBJECTID, in the schema and in the rows.
  const auto some = joinTrees({.sourceFilter = where(u"", u"Height, OBJECTID"), .targetColumns = u"Family"});
  EXPECT_EQ(describe(fieldsOf(some)), "Trees.Height 3?, Trees.OBJECTID 6, Species.Family 4?, ");
  EXPECT_EQ(rowsOf(search(some)), "10,1,Beech;20,2,null;40,4,Beech");

  // A short name is found if one table alone has it. Note is in both, so it gives -1, as does a
  // field under the wrong table. Case does not matter, and quotes may enclose the whole name.
  const struct {
    const char16_t* name;
    int32_t index;
  } cases[] = {{u"Trees.Height", 1}, {u"trees.height", 1},  {u"Height", 1},         {u"Family", 7},
               {u"Note", -1},        {u"Trees.Family", -1}, {u"\"Trees.Note\"", 3}, {u"", -1}};
  for (const auto& [name, index] : cases) EXPECT_EQ(indexOf(joined, name), index) << toUtf8(name);
}

TEST_P(JoinedTable, DescribesItself) {
  const auto joined = joinTrees();
  const auto dataset = query<IDataset>(joined);
  EXPECT_EQ(ask(*dataset, &IDataset::get_Name).view(), u"Trees_Species");
  EXPECT_EQ(ask(*dataset, &IDataset::get_BrowseName).view(), u"Trees_Species");
  EXPECT_EQ(ask(*dataset, &IDataset::get_Type), vornDTFeatureClass);
  EXPECT_EQ(ask(*dataset, &IDataset::get_Workspace), treeFile);
  EXPECT_EQ(ask(*joined, &ITable::get_OIDFieldName).view(), u"Trees.OBJECTID");
  const auto features = query<IFeatureClass>(joined);
  EXPECT_EQ(ask(*features, &IFeatureClass::get_ShapeFieldName).view(), u"Trees.Shape");
  EXPECT_EQ(ask(*features, &IFeatureClass::get_ShapeType), vornGeometryPoint);
  // The joined table is not registered in the database, so it has no class id.
  EXPECT_EQ(ask(*features, &IFeatureClass::get_ObjectClassID), -1);
  WKSEnvelope box;
  check(ask(*query<IGeoDataset>(joined), &IGeoDataset::get_Extent)->QueryWKSCoords(&box));
  EXPECT_EQ(box.XMax, 4);

  Ref<IRow> row;
  Ref<ICursor> cursor;
  EXPECT_EQ(joined->CreateRow(row.out()), E_NOTIMPL);
  EXPECT_EQ(joined->Insert(VARIANT_TRUE, cursor.out()), E_NOTIMPL);
  EXPECT_EQ(joined->Update(nullptr, VARIANT_TRUE, cursor.out()), E_NOTIMPL);
  EXPECT_EQ(joined->DeleteSearchedRows(nullptr), E_NOTIMPL);
  EXPECT_EQ(joined->AddField(newField(u"New", vornFieldTypeInteger).get()), E_NOTIMPL);

  // A buffer can be made although no row can be stored. Only the first three values are given, and
  // the others must be null.
  const auto buffer = newBuffer(joined, {{}, 7.5, u"q"});
  EXPECT_EQ(textOf(valueOf(buffer, 1)), "7.5");
  EXPECT_EQ(valueOf(buffer, 8).vt, VT_NULL);
  EXPECT_TRUE(query<IFeatureBuffer>(buffer));

  // A source without shapes makes a table. With several trees for each species, its rows have no ObjectIDs.
  const auto bySpecies = openJoin(relationship, {.isForward = true});
  EXPECT_FALSE(query<IFeatureClass>(bySpecies));
  EXPECT_FALSE(query<IGeoDataset>(bySpecies));
  EXPECT_FALSE(ask(*bySpecies, &ITable::get_HasOID));
  BString name;
  EXPECT_EQ(bySpecies->get_OIDFieldName(name.out()), E_FAIL);
}

// --- Which table a field belongs to ------------------------------------------------------------------

TEST_P(JoinedTable, FindsTheTableOfAField) {
  const auto joined = joinTrees();
  const auto info = query<IRelQueryTableInfo2>(joined);
  EXPECT_EQ(ask(*info, &IRelQueryTableInfo2::get_JoinType), vornInnerJoin);
  // Also checks that S_OK comes with a table and S_FALSE without one. The pointers are compared,
  // so the joined table must return the very tables it was opened with.
  const auto tableOf = [&](const char16_t* name) {
    Ref<ITable> table;
    const HRESULT result = info->GetFieldTable(BString(name), table.out());
    EXPECT_EQ(result, table ? S_OK : S_FALSE);
    return table == trees ? "Trees" : table == species ? "Species" : "";
  };
  // A name may start with the database, as in main.Trees.Note. A name that fits both tables or
  // neither gives no table and the index -1.
  const struct {
    const char16_t* name;
    const char* table;
    int32_t index;
  } cases[] = {{u"Height", "Trees", 1},          {u"Species.Note", "Species", 8},
               {u"Trees.Note", "Trees", 3},      {u"Note", "", -1},
               {u"Family", "Species", 7},        {u"Species.Height", "", -1},
               {u"main.Trees.Note", "Trees", 3}, {u"Missing", "", -1}};
  for (const auto& [name, table, index] : cases) {
    EXPECT_STREQ(tableOf(name), table) << toUtf8(name);
    // Starts at -2, so that an index that was never written can't pass for -1, the answer for a
    // field that was not found.
    int32_t found = -2;
    EXPECT_EQ(info->FindFieldIndex(BString(name), &found), S_OK);
    EXPECT_EQ(found, index) << toUtf8(name);
  }
  const auto areSame = [&](const char16_t* first, const char16_t* second) {
    VARIANT_BOOL same = VARIANT_FALSE;
    const HRESULT result = info->IsSameField(BString(first), BString(second), &same);
    EXPECT_EQ(result, same ? S_OK : S_FALSE);
    return same != VARIANT_FALSE;
  };
  // The table in front of the name and the case do not count here.
  EXPECT_TRUE(areSame(u"Trees.Note", u"Species.NOTE"));
  EXPECT_FALSE(areSame(u"Trees.Note", u"Trees.Height"));
}

// --- The factory -------------------------------------------------------------------------------------

TEST_F(OneFile, AreOpenedOnceForEachSetting) {
  // Makes a new filter on each call. The factory therefore can't recognise a setting by the filter
  // object and has to compare its content.
  const auto filter = [] { return where(u"Height > 1"); };
  // Held until the end of the test, so the later calls can find it still open.
  const auto open = openJoin(relationship, {.sourceFilter = filter(), .targetColumns = u"Code"});
  EXPECT_EQ(openJoin(relationship, {.sourceFilter = filter(), .targetColumns = u"Code"}), open);
  // Another class that relates the tables in the same way, which memory classes of different names do.
  Ref<IRelationshipClass> equal;
  check(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"Other"), query<IObjectClass>(species).get(), BString(u"Code"),
                   query<IObjectClass>(trees).get(), BString(u"Species"), nullptr, nullptr, vornRelCardinalityOneToMany,
                   equal.out()));
  // Makes sure that the next line compares two different relationship objects, not the same one
  // twice.
  ASSERT_NE(equal, relationship);
  EXPECT_EQ(openJoin(equal, {.sourceFilter = filter(), .targetColumns = u"Code"}), open);

  // Each entry differs from the open table in a single setting, and each must lead to a table of
  // its own. Even the case of the target columns separates them.
  const JoinOptions others[] = {
      {.isForward = true, .sourceFilter = filter(), .targetColumns = u"Code"},
      {.isLeftOuter = true, .sourceFilter = filter(), .targetColumns = u"Code"},
      {.staysInMemory = true, .sourceFilter = filter(), .targetColumns = u"Code"},
      {.sourceFilter = where(u"Height > 2"), .targetColumns = u"Code"},
      {.targetColumns = u"Code"},
      {.sourceFilter = filter(), .targetColumns = u"code"},
  };
  for (const JoinOptions& options : others) EXPECT_NE(openJoin(relationship, options), open);
}

// IClone::IsEqual ignores some settings of filters.
TEST_F(OneFile, AreNotSharedByFiltersThatOnlySeemEqual) {
  const auto all = openJoin(relationship, {.sourceFilter = where(u"Height > 1")});
  // The condition is the same as above, and only the limit of one row differs. If the factory took
  // the filters for equal, both counts would be 3.
  const auto first = openJoin(relationship, {.sourceFilter = ordered(u"Height > 1", u"", 0, 1)});
  EXPECT_EQ(count(all), 3);
  EXPECT_EQ(count(first), 1);
  // The name has to carry the limit too, or opening it would lead to the table with all the rows.
  EXPECT_EQ(openedTable(ask(*query<IDataset>(first), &IDataset::get_FullName)), first);

  const auto related = [&](const char16_t* relation) {
    const auto filter = lying(vornSpatialRelRelation, square(0, 2.5));
    check(query<ISpatialFilter>(filter)->put_SpatialRelDescription(BString(relation)));
    return openJoin(relationship, {.sourceFilter = filter});
  };
  // Both tables are opened before either is counted, so the second can't simply replace the first.
  // The first pattern asks for interiors that meet, the second for shapes that have nothing in
  // common. Trees 1 and 2 lie in the square, tree 4 outside; tree 3 has no species.
  const auto inside = related(u"T********"), outside = related(u"FF*FF****");
  EXPECT_EQ(count(inside), 2);
  EXPECT_EQ(count(outside), 1);
}

TEST_F(OneFile, LimitTheRowsOfASearchByIds) {
  const auto joined = openJoin(relationship);
  ASSERT_EQ(pathOf(joined), JoinPath::Database);
  const auto filter = among({1, 3, 4});
  // Tree 3 has no species, so 1 and 4 are left. The offset skips one of them and the limit allows
  // one. Applied to the three ids before the join, the same page would hold tree 3 and the count
  // would be 0.
  check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(1, 1));
  EXPECT_EQ(count(joined, filter), 1);
}

// The database does not have the ObjectIDs of the query.
TEST_F(QueryTables, AreJoinedInPages) {
  const auto towns = openTable({.tables = u"Towns", .fields = u"Name,Land"}, u"Name,Land");
  const auto joined = openJoin(relate(stored::openTable(workspace, u"Lands"), towns, u"OID", u"Land"),
                               {.isLeftOuter = true, .staysInMemory = true});
  for (const auto& filter : {where(u"Found." + toUtf16(oidFieldOf(towns)) + u" > 1"), among({2, 3, 4})}) {
    // Read without a page first, because the ids that the query gives its rows are not known
    // beforehand. The page is then set on the same filter and must return the second of them.
    const Oids all = oidsOf(search(joined, filter));
    EXPECT_EQ(all.size(), 2u);  // a row without a key has no id
    check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(1, 1));
    EXPECT_EQ(oidsOf(search(joined, filter)), Oids{all.at(1)});
  }
}

// Some sources skip the rows before a page themselves.
TEST_F(OneFile, PagesFitTogetherWhateverTheSourceIs) {
  addTrees(2500);
  const auto labels = newKeyedTable(treeFile, u"Labels");
  addRows(labels, {u"b", u"old"});
  Oids ids(1500);
  // The ids 2 to 1501, more than two pages of 700.
  std::iota(ids.begin(), ids.end(), 2);
  // A plain table and three joined tables, two paired in memory and one joined by the database,
  // each serve as the source of another join.
  for (const auto& source :
       {trees, openJoin(relationship, {.isLeftOuter = true, .staysInMemory = true}),
        openJoin(relationship, {.staysInMemory = true}), openJoin(relationship, {.isLeftOuter = true})}) {
    // In a joined source the field already has the name of its table in front.
    const char16_t* const key = source == trees ? u"Note" : u"Trees.Note";
    for (const bool isLeftOuter : {true, false}) {
      const auto joined =
          openJoin(relate(labels, source, u"Code", key), {.isLeftOuter = isLeftOuter, .staysInMemory = true});
      const auto selection = select(joined, among(ids));
      for (const auto& filter : {where(u""), where(u"Trees.Height > 15"), where(u"Labels.Code IS NULL"), among(ids)})
        for (const bool isSelected : {false, true}) {
          // Captures the filter by reference, so each call sees the page that was set last.
          const auto find = [&] {
            return oidsOf(isSelected ? searchWithin(selection, filter) : search(joined, filter));
          };
          const Oids all = find();
          Oids paged, page;
          do {
            // The next offset is the number of rows read so far. A page of fewer than 700 rows
            // ends the loop; if the rows fill their pages exactly, one empty page follows.
            check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(static_cast<int32_t>(paged.size()), 700));
            page = find();
            paged.insert(paged.end(), page.begin(), page.end());
          } while (page.size() == 700);
          EXPECT_EQ(paged, all);
          // Takes the page off again. The filter is used once more, for the selection, and its
          // full result must not be cut to the last page.
          check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(-1, -1));
        }
    }
  }
}

TEST_F(OneFile, AreOpenedEvenIfThoseOfDroppedTablesAreStillOpen) {
  const auto parks = newKeyedTable(treeFile, u"Parks"), benches = newKeyedTable(treeFile, u"Benches");
  // Kept open while its two tables are deleted. The factory still meets this table when it looks
  // for one to share, and that must not spoil the opening of an unrelated join.
  const auto open = openJoin(relateInWorkspace(parks, u"Code", benches));
  check(query<IDataset>(benches)->Delete());
  check(query<IDataset>(parks)->Delete());
  EXPECT_EQ(count(openJoin(relationship)), 3);
}

TEST_F(OneFile, RefuseWhatCannotBeJoined) {
  Ref<ITable> joined;
  EXPECT_EQ(openJoin(nullptr, {}, joined), E_POINTER);
  // The two wishes contradict each other, so this is a wrong argument and not merely a join the
  // database can't do.
  EXPECT_EQ(openJoin(relationship, {.staysInMemory = true, .mustUseDatabase = true}, joined), E_INVALIDARG);
  EXPECT_EQ(openJoin(relationship, {.isForward = true, .mustUseDatabase = true}, joined), error::NoDatabaseJoin);
  EXPECT_EQ(openJoin(relate(trees, trees, u"Height", u"Height"), {}, joined), E_FAIL);
  const auto open = openJoin(relationship);
  // The species are already part of the open table and can't be joined to it a second time.
  EXPECT_EQ(openJoin(relate(species, open, u"Code", u"Trees.Species"), {}, joined), E_FAIL);
  // None of the failed calls may have left a table behind.
  EXPECT_FALSE(joined);
}

// A table that was not opened by the factory fails, but harms nothing.
TEST_F(OneFile, FailUntilTheyAreSetUp) {
  // Created directly by its class id, so it has neither tables nor a relationship.
  const auto table = create<ITable>(CLSID_RelQueryTable);
  const auto dataset = query<IDataset>(table);
  const auto info = query<IRelQueryTableInfo2>(table);
  int32_t index = 0;
  int64_t number = 0;
  VARIANT_BOOL flag = VARIANT_FALSE;
  BString text;
  Ref<ICursor> cursor;
  Ref<IRow> row;
  Ref<IRowBuffer> buffer;
  Ref<IFields> fields;
  Ref<IName> name;
  Ref<IWorkspace> workspace;
  Ref<ISelectionSet> selection;
  const HRESULT results[] = {
      table->FindField(BString(u"Height"), &index),
      table->get_Fields(fields.out()),
      table->get_OIDFieldName(text.out()),
      table->GetRow(1, row.out()),
      table->GetRows(makeArray(VT_I4, 1), VARIANT_TRUE, cursor.out()),
      table->CreateRowBuffer(buffer.out()),
      table->RowCount(nullptr, &number),
      table->Search(nullptr, VARIANT_TRUE, cursor.out()),
      table->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
      dataset->get_Name(text.out()),
      dataset->get_FullName(name.out()),
      dataset->get_Workspace(workspace.out()),
      info->FindFieldIndex(BString(u"Height"), &index),
      query<IRelQueryTableImpl>(table)->get_SourceWorkspace(workspace.out()),
  };
  // Iterates by reference, because the distance from the start of the array gives the number of
  // the call that failed.
  for (const HRESULT& result : results) EXPECT_EQ(result, E_FAIL) << &result - results;
  // Comparing two names needs no tables, so this works even before the setup.
  EXPECT_EQ(info->IsSameField(BString(u"a"), BString(u"A"), &flag), S_OK);
  // There is nothing to replace yet, which is no error.
  EXPECT_EQ(query<IRelQueryTableManage>(table)->ReplaceTables(treeFile.get(), speciesFile.get(), nullptr), S_FALSE);
}

}  // namespace
}  // namespace vorn::stored
