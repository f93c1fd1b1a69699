// Searches of a stored table: which rows a filter finds, in which order, and with which values.
#include <cmath>
#include <numeric>

#include <vorn/id_sets.h>

#include "core/tables/cursor_util.h"
#include "query/filters.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Seven plots around the square from 0 to 10; the larger the ObjectID, the smaller the rent.
class SearchesTest : public testing::Test {
 protected:
  // The member initializers have already created the table when this body fills it. The rows get
  // their ObjectIDs in the order of the list, which the expected results below rely on.
  SearchesTest() {
    const Points places[] = {
        square(2, 2, 3),               // 1 inside
        square(10, 0, 5),              // 2 beside it
        square(8, 8, 5),               // 3 half in
        square(-5, -5, 30),            // 4 around
        square(50, 50, 5),             // 5 far away
        {{8, 20}, {20, 20}, {20, 8}},  // 6 only the envelopes intersect
        square(0, 0, 10),              // 7 the same
    };
    // The rent is lowered before it is stored, so a row has 700 - 50 * ObjectID: plot 1 has 650
    // and plot 7 has 350.
    int32_t rent = 700;
    for (const Points& place : places) insert(plots, {{}, polygon(place), u"Plot", rent -= 50});
  }
  static Ref<ISpatialReference> system() { return reference(kUtm32); }

  // The folder must be declared before the table, whose initializer asks it for the file. Members
  // are destroyed in reverse, so the table is also released first.
  const Folder folder;
  const Ref<ITable> plots = query<ITable>(newFeatureClass(
      newWorkspace(folder.file()), u"Plots",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon, system()),
                 newField(u"Name", vornFieldTypeString, 20), newField(u"Rent", vornFieldTypeInteger)})));
};

// Combines a where clause, a spatial relation, an id set, an order and a limit.
Ref<IQueryFilter> everythingAtOnce(const Ref<IGeometry>& area) {
  // With the square from 0 to 10, the clause leaves plots 2 to 7, the id set 3, 4 and 5 of these,
  // and the relation 3 and 4. Ordered by rent, 4 (500) comes before 3 (550), and the limit of 2
  // admits both.
  const auto filter = lying(vornSpatialRelRelation, area, u"Rent < 650", vornSearchOrderAttribute);
  EXPECT_EQ(query<ISpatialFilter>(filter)->put_GeometryField(BString(u"Shape")), S_OK);
  // The first of the nine places requires the interiors to intersect, and the other eight may be
  // anything. Plots that merely touch the area are therefore not found.
  EXPECT_EQ(query<ISpatialFilter>(filter)->put_SpatialRelDescription(BString(u"T********")), S_OK);
  EXPECT_EQ(query<IQueryFilterDefinition3>(filter)->put_PostfixClause(BString(u"ORDER BY Rent")), S_OK);
  EXPECT_EQ(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(0, 2), S_OK);
  Ref<IFIDSet> ids;
  // This filter only serves to build the id set, which is then handed to the real one.
  EXPECT_EQ(query<IQueryFilterFIDSet>(among({1, 3, 4, 5}))->get_FIDSet(ids.out()), S_OK);
  EXPECT_EQ(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(ids.get()), S_OK);
  return filter;
}

TEST_F(SearchesTest, ClonedAndPersistedFiltersFindTheSameRows) {
  const auto area = polygon(square(0, 0, 10));
  // The order of the ids in found counts. In the second case, rents below 600 in ascending order
  // give 7, 6, 5, 4, 3, of which an offset of 1 and a limit of 3 leave 6, 5, 4. Relations are read
  // from the row to the area: Within finds the plots inside it, Contains those around it, and plot
  // 7, being equal to it, is in both.
  const struct {
    Ref<IQueryFilter> filter;
    Oids found;
  } cases[] = {
      {where(u"\"Rent\" > 450 AND Name LIKE 'P%'"), {1, 2, 3, 4}},
      {ordered(u"Rent < 600", u"ORDER BY Rent", 1, 3), {6, 5, 4}},
      {among({1, 5, 3, 9}, u"Rent < 600"), {3, 5}},
      {lying(vornSpatialRelUndefined, area), {1, 2, 3, 4, 5, 6, 7}},
      {lying(vornSpatialRelIntersects, area), {1, 2, 3, 4, 7}},
      {lying(vornSpatialRelEnvelopeIntersects, area), {1, 2, 3, 4, 6, 7}},
      {lying(vornSpatialRelIndexIntersects, area), {1, 2, 3, 4, 6, 7}},
      {lying(vornSpatialRelTouches, area), {2}},
      {lying(vornSpatialRelOverlaps, area), {3}},
      {lying(vornSpatialRelCrosses, line({{9, 9}, {11, 11}})), {7}},
      {lying(vornSpatialRelWithin, area), {1, 7}},
      {lying(vornSpatialRelContains, area), {4, 7}},
      {lying(vornSpatialRelIntersects, area, u"Rent < 600", vornSearchOrderAttribute), {3, 4, 7}},
      {everythingAtOnce(area), {4, 3}},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(i);
    const auto& [filter, found] = cases[i];
    // The filter itself, its clone and both persisted forms must act alike. This also covers
    // settings that IsEqual would not notice missing, such as the order and the limit.
    for (const auto& each : {Ref<IUnknown>(filter), Ref<IUnknown>(cloneOf(filter)), throughStream(filter.get()),
                             throughXml(filter.get())}) {
      EXPECT_EQ(oidsOf(search(plots, query<IQueryFilter>(each))), found);
      // The count heeds the offset and the limit as well, so it equals the number of rows found
      // and not the number that meet the condition.
      EXPECT_EQ(count(plots, query<IQueryFilter>(each)), std::ssize(found));
    }
  }
}

TEST_F(SearchesTest, RowsCarryTheFieldsThatWereAdded) {
  const auto filter = where(u"OBJECTID = 1", u"Rent");
  EXPECT_EQ(filter->AddField(BString(u"name")), S_OK);
  const auto row = next(search(plots, filter));
  // Values keep the positions they have in the table, whatever the sub-fields are: Rent stays at 3
  // and Name at 2. Fields that were not asked for are empty but not removed.
  EXPECT_EQ(valueOf(row, 3).lVal, 650);
  EXPECT_EQ(view(valueOf(row, 2).bstrVal), u"Plot");
  EXPECT_EQ(valueOf(row, 1).vt, VT_EMPTY) << "the shape is not among the sub-fields";
  // The filter knows no table, so it accepts any name. An unknown column is reported only when a
  // table is searched.
  EXPECT_EQ(filter->AddField(BString(u"Colour")), S_OK);
  Ref<ICursor> rows;
  EXPECT_EQ(plots->Search(filter.get(), VARIANT_TRUE, rows.out()), error::ColumnNotFound);
}

TEST_F(SearchesTest, ShapesAreProjectedToTheOutputSpatialReference) {
  const auto shapeOf = [](const Ref<IRow>& row) {
    Ref<IGeometry> shape;
    EXPECT_EQ(query<IFeature>(row)->get_Shape(shape.out()), S_OK);
    return shape;
  };
  const auto filter = where(u"OBJECTID IN (1, 5)");
  EXPECT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kWgs84).get()), S_OK);
  for (const bool recycling : {true, false}) {
    // Both cursors have the same condition and advance in step, so the n-th shapes belong to the
    // same row.
    const auto rows = search(plots, filter, recycling), plain = search(plots, where(u"OBJECTID IN (1, 5)"), recycling);
    for (int i = 0; i < 2; ++i) {
      const auto shape = shapeOf(next(rows)), expected = shapeOf(next(plain));
      Ref<ISpatialReference> held;
      EXPECT_EQ(shape->get_SpatialReference(held.out()), S_OK);
      EXPECT_TRUE(equal(held.get(), reference(kWgs84).get()));
      EXPECT_LT(std::abs(pointsOf(shape)[0].X), 180);
      // Projecting back to the table's system makes the coordinates comparable with those of the
      // unprojected search.
      EXPECT_EQ(shape->Project(system().get()), S_OK);
      EXPECT_NEAR(pointsOf(shape)[0].X, pointsOf(expected)[0].X, 0.001);
      EXPECT_NEAR(pointsOf(shape)[0].Y, pointsOf(expected)[0].Y, 0.001);
    }
  }

  // The filter geometry may also have another spatial reference than the table.
  const auto area = polygon(square(49, 49, 7));
  // This only states in which system the numbers are, and Project needs to know that before it can
  // convert them. The square from 49 to 56 leaves a margin of 1 around plot 5, so rounding in the
  // projection cannot exclude it.
  EXPECT_EQ(area->putref_SpatialReference(system().get()), S_OK);
  EXPECT_EQ(area->Project(reference(kWgs84).get()), S_OK);
  EXPECT_EQ(oidsOf(search(plots, lying(vornSpatialRelWithin, area))), Oids{5});
}

TEST(LongIdListsTest, ThousandsOfIdsAreOneCondition) {
  constexpr int32_t kRows = 20000;
  const Folder folder;
  const auto things =
      newTable(newWorkspace(folder.file()), u"Things",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Number", vornFieldTypeInteger)}));
  const auto rows = openInsert(things);
  const auto buffer = newBuffer(things, {});
  // Row i gets the id i + 1, so odd ids have the number 0 and even ids the number 1.
  for (int32_t i = 0; i < kRows; ++i) {
    const Variant number(i % 2);
    ASSERT_EQ(buffer->put_Value(1, &number), S_OK);
    ASSERT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK);
  }
  // The rows must have left the insert cursor before the table is searched.
  ASSERT_EQ(rows->Flush(), S_OK);

  Oids every(kRows), odd;  // the second half has no rows
  // The ids run from 10001 to 30000. Those above 20000 match nothing and must not cause an error.
  std::iota(every.begin(), every.end(), kRows / 2 + 1);
  for (int64_t oid = kRows / 2 + 1; oid <= kRows; oid += 2) odd.push_back(oid);
  EXPECT_EQ(oidsOf(search(things, among(every, u"Number = 0"))), odd);

  // The OR is deliberate: AND binds more tightly, so if the id condition were appended without
  // brackets around this clause, every row with the number 1 would be found as well.
  const auto filter = where(u"Number = 1 OR Number = 0");
  std::u16string clause;
  ASSERT_EQ(CursorUtil::CreateIDWhereClause(things.get(), odd, clause), S_OK);
  ASSERT_EQ(CursorUtil::AddIDWhereClause(filter.get(), clause), S_OK);
  EXPECT_EQ(oidsOf(search(things, filter)), odd);
}

}  // namespace
}  // namespace vorn
