// Inserting many rows with a RowPump, and mapping fields by name.
#include <gmock/gmock.h>

#include "bulk_load/loading.h"

namespace vorn::stored {
namespace {

using RowPumpTest = LoadingTest;
using Values = std::vector<Variant>;

// Pushes rows into a target table through a RowPump and compares the ObjectID that push() reports
// with what the table then holds. A pump is built from the source's fields, the target and a rule
// for ids. It pairs fields by name, so values are given in the order of the source fields, not of
// the target.
TEST_F(RowPumpTest, MatchesFieldsByNameAndCarriesNullsAndUnsetValues) {
  const auto source = newFields({newField(u"name", vornFieldTypeString), newField(u"Other", vornFieldTypeString),
                                 newField(u"LANES", vornFieldTypeInteger), newShapeField(u"Shape", vornGeometryPoint)});
  const auto target =
      newTable(workspace, u"Target",
               newFields({idField(), newShapeField(u"Shape", vornGeometryPoint),
                          newField(u"Lanes", vornFieldTypeSmallInteger), newField(u"Name", vornFieldTypeString)}));
  RowPump pump(*source, *target, RowPump::Ids::Keep);
  EXPECT_EQ(pump.push(Values{u"Quay", u"dropped", 2, point(1, 2)}), 1);
  EXPECT_EQ(pump.push(Values{{}, {}, Variant::null(), {}}), 2);
  EXPECT_EQ(pump.push(Values{u"Short"}), 3);
  // The text cannot become a small integer; the row is refused and leaves no trace, so the count
  // below stays at 3.
  EXPECT_THROW(pump.push(Values{u"Bad", {}, u"many"}), Failure);
  pump.flush();
  EXPECT_EQ(count(target), 3);
  EXPECT_EQ(count(target, lying(vornSpatialRelIntersects, point(1, 2), u"Name = 'Quay' AND Lanes = 2")), 1);
  EXPECT_EQ(count(target, where(u"OBJECTID = 2 AND Name IS NULL AND Lanes IS NULL AND Shape IS NULL")), 1);
  EXPECT_EQ(count(target, where(u"Name = 'Short' AND Lanes IS NULL")), 1);
}

TEST_F(RowPumpTest, ChoosesObjectIdsAndKeepsGlobalIds) {
  using enum RowPump::Ids;
  constexpr int32_t kFar = RowPump::kFirstSubstituteId;
  // With Keep, a repeated id is replaced from kFar upwards, which leaves ids still to come free:
  // in 5, 5, 5, 6 the second and third become kFar and kFar + 1, and 6 is kept. If rows bring kFar
  // and kFar + 1 themselves, the substitutes go on from kFar + 2. KeepIfFirstRowHasOne decides
  // once: after 0 or -1 in the first row, the 8 in the second gives way to 2.
  const struct {
    RowPump::Ids rule;
    std::vector<int32_t> given;
    std::vector<int64_t> stored;
  } cases[] = {{Keep, {7, 3, 9}, {7, 3, 9}},
               {Keep, {0, -1, 9, 0}, {0, 1, 9, 10}},
               {Keep, {5, 5, 5, 6, 20, 2, 5, 20}, {5, kFar, kFar + 1, 6, 20, 2, kFar + 2, kFar + 3}},
               {Keep, {kFar, kFar + 1, 5, 5, 5, 6}, {kFar, kFar + 1, 5, kFar + 2, kFar + 3, 6}},
               {KeepIfFirstRowHasOne, {4, 8}, {4, 8}},
               {KeepIfFirstRowHasOne, {0, 8}, {1, 2}},
               {KeepIfFirstRowHasOne, {-1, 8}, {1, 2}},
               {New, {4, 8}, {1, 2}}};
  std::u16string name = u"T";
  for (const auto& [rule, given, stored] : cases) {
    const auto table = newNumbers(workspace, (name += u'x').c_str());
    RowPump pump(*fieldsOf(table), *table, rule);
    std::vector<int64_t> reported;
    // Only the first row brings a GlobalID, which must be kept; the rows with null must be given
    // one.
    for (const int32_t id : given)
      reported.push_back(pump.push(Values{id, id, reported.empty() ? Variant(kSomeGlobalId) : Variant::null()}));
    pump.flush();
    EXPECT_EQ(reported, stored);
    EXPECT_THAT(oidsOf(search(table)), testing::UnorderedElementsAreArray(stored));
    EXPECT_EQ(count(table, where(u"GlobalID = '" + std::u16string(kSomeGlobalId) + u"'")), 1);
    EXPECT_EQ(count(table, where(u"GlobalID IS NULL")), 0);
  }
}

TEST_F(RowPumpTest, GeneratesIdsForEachRowOfASourceWithoutThem) {
  const auto table = newNumbers(workspace);
  RowPump pump(*newFields({newField(u"Number", vornFieldTypeInteger)}), *table, RowPump::Ids::Keep);
  for (const int32_t number : {1, 2}) pump.push(Values{number});
  EXPECT_NE(view(valueOf(getRow(table, 1), 2).bstrVal), view(valueOf(getRow(table, 2), 2).bstrVal));
}

TEST_F(RowPumpTest, AnotherConstraintIsNotTakenForADuplicateId) {
  const auto table = newNumbers(workspace);
  run(workspace, u"CREATE UNIQUE INDEX Once ON Numbers (Number)");
  RowPump pump(*fieldsOf(table), *table, RowPump::Ids::Keep);
  pump.push(Values{1, 5});
  // Id 2 is free but Number 5 is not, so a substitute id would not help and the error has to reach
  // the caller.
  EXPECT_EQ(guard([&] { pump.push(Values{2, 5}); }), error::DatabaseError);
  EXPECT_THAT(lastError(), testing::HasSubstr("UNIQUE"));
}

TEST_F(RowPumpTest, ProjectsACopyOfTheShape) {
  const auto table =
      newTable(workspace, u"Places",
               newFields({idField(), newShapeField(u"Shape", vornGeometryPoint, reference(kWebMercator))}));
  const auto place = point(10, 0);
  ASSERT_EQ(place->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  RowPump(*fieldsOf(table), *table, RowPump::Ids::New).push(Values{{}, place});
  EXPECT_EQ(boundsOf(place).XMin, 10);
  // Ten degrees of longitude are 6378137 * pi / 18 = 1113194.9 metres in Web Mercator, while the
  // caller's own point still has 10.
  EXPECT_NEAR(boundsOf(query<IGeometry>(valueOf(getRow(table, 1), 1).punkVal)).XMin, 1113194.9, 0.1);
}

TEST_F(RowPumpTest, EachFieldIsMappedToOneOfTheSameName) {
  const auto named = [](const char16_t* name) { return newField(name, vornFieldTypeInteger); };
  const auto source = newFields({named(u"T.A"), named(u"a"), named(u"T.B"), named(u"C")});
  const auto target = newFields({named(u"B"), named(u"A")});
  // One entry for each source field: "a" finds A at 1, while T.B finds nothing although B exists,
  // because the qualifier counts as part of the name.
  EXPECT_EQ(mapFieldsByName(*source, *target), (FieldMap{-1, 1, -1, -1}));
}

}  // namespace
}  // namespace vorn::stored
