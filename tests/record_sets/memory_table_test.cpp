#include <vorn/row_owner.h>

#include "record_sets/record_set_fixture.h"

namespace vorn::stored {
namespace {

Ref<ITable> memoryTableOf(const Ref<IRecordSet2>& set) { return ask(*settings(set), &IRecordSetInitImpl::get_Table); }

Ref<IRow> rowAt(const Ref<ITable>& table, int64_t index) {
  Ref<IRow> row;
  EXPECT_EQ(query<IMemTableImpl>(table)->GetRow(index, row.out()), S_OK);
  return row;
}

TEST(MemoryTableTest, ShapesWithALengthOrAnAreaGainFieldsForThem) {
  const struct {
    vornGeometryType type;
    Names names;
    int32_t length, area;
  } cases[] = {{vornGeometryPoint, {u"Shape_Length", u"Shape"}, -1, -1},
               {vornGeometryPolyline, {u"Shape", u"Shape_Length"}, 1, -1},
               {vornGeometryPolygon, {u"Shape", u"Shape_Length", u"Shape_Area"}, 1, 2}};
  for (const auto& each : cases) {
    const auto given = newFields({newField(u"Shape_Length", vornFieldTypeDouble), newShapeField(u"Shape", each.type)});
    const auto set = emptyRecordSet();
    check(init(set)->CreateTable(given.get()));
    const auto table = memoryTableOf(set);
    EXPECT_EQ(namesOf(fieldsOf(table)), each.names);
    EXPECT_EQ(namesOf(given), (Names{u"Shape_Length", u"Shape"}));
    EXPECT_EQ(get(table, &IFeatureClassImpl::get_LengthFieldIndex), each.length);
    EXPECT_EQ(get(table, &IFeatureClassImpl::get_AreaFieldIndex), each.area);
    EXPECT_EQ(get(table, &IFeatureClass::get_ShapeType), each.type);
    ASSERT_EQ(settings(set)->MaterializeTable(), S_OK) << lastError();
    EXPECT_EQ(namesOf(ask(*set, &IRecordSet::get_Fields)), each.names);
  }
  const auto plain = visitSet(0);
  EXPECT_FALSE(query<IFeatureClass>(memoryTableOf(plain)));
  EXPECT_FALSE(query<IFeatureCursor>(search(plain)));
  EXPECT_FALSE(query<IFeatureCursor>(Visits(plain).cursor));
}

TEST(MemoryTableTest, AddedShapesAreProjectedCopiesWithTheirMeasures) {
  const auto set = emptyRecordSet(), unprojected = emptyRecordSet();
  check(init(set)->CreateTable(seededFields({}).get()));
  const auto otherFields = seededFields({});
  constexpr int32_t kShape = 2;
  check(query<IGeometryDefEdit>(ask(*fieldIn(otherFields, kShape), &IField::get_GeometryDef))
            ->putref_SpatialReference(reference(kWgs84).get()));
  check(init(unprojected)->CreateTable(otherFields.get()));
  const auto buffer = ask(*init(unprojected), &IRecordSetInit::CreateRowBuffer);
  const auto shape = polygon(square(9, 0, 0.001));
  setValue(buffer, kShape, shape);

  const auto cursor = query<IFeatureCursor>(ask(*init(set), &IRecordSetInit::Insert));
  ASSERT_EQ(cursor->InsertFeature(query<IFeatureBuffer>(buffer).get(), nullptr), S_OK) << lastError();
  const auto row = snapshotOf(set).at(0);
  EXPECT_NEAR(boundsOf(query<IGeometry>(row.at(u"Shape").punkVal)).XMin, 500'000, 0.001);
  EXPECT_NEAR(row.at(u"Shape_Length").dblVal, 443.6, 0.5);
  EXPECT_EQ(boundsOf(shape).XMin, 9);
}

TEST(MemoryTableTest, IdsOnlyGrowAndRowsMustHaveTheTablesFields) {
  const auto set = visitSet(3);
  Visits visits(set);
  check(visits.addWithId(10));
  const auto memory = query<IMemTableImpl>(memoryTableOf(set));
  check(memory->Clear());
  int64_t oid = 0;
  ASSERT_EQ(memory->AddRow(visits.buffer.get(), &oid), S_OK);
  EXPECT_EQ(oid, 11);
  Ref<IRow> row;
  for (const int64_t index : {-1, 1}) EXPECT_EQ(memory->GetRow(index, row.out()), E_FAIL);

  const auto narrow = emptyRecordSet();
  check(init(narrow)->CreateTable(newFields({newField(u"N", vornFieldTypeInteger)}).get()));
  const auto withoutIds = memoryTableOf(narrow);
  const auto buffer = newBuffer(withoutIds, {1});
  EXPECT_EQ(memory->AddRow(buffer.get(), &oid), E_FAIL);
  ASSERT_EQ(query<IMemTableImpl>(withoutIds)->AddRow(buffer.get(), &oid), S_OK);
  EXPECT_EQ(oid, -1);
  EXPECT_EQ(query<ITableWrite>(withoutIds)->DeleteSet(create<ISet>(CLSID_Set).get()), E_FAIL);
  EXPECT_EQ(lastError(), "The recordset doesn't have an object id field. Unable to delete row(s).");
}

TEST(MemoryTableTest, DeletesRowsByIdentityAndFailsACursorThatLostRows) {
  const auto set = visitSet(4), other = visitSet(4);
  const auto table = memoryTableOf(set);
  const auto early = search(set);
  const auto doomed = create<ISet>(CLSID_Set);
  for (const auto& row : {rowAt(table, 2), rowAt(memoryTableOf(other), 1), rowAt(table, 0)})
    check(doomed->Add(row.get()));
  ASSERT_EQ(query<ITableWrite>(table)->DeleteSet(doomed.get()), S_OK);
  EXPECT_EQ(oidsOf(search(set)), (Oids{2, 4}));
  Ref<IRow> row;
  for (const HRESULT expected : {S_OK, S_OK, E_FAIL}) EXPECT_EQ(early->NextRow(row.out()), expected);

  const auto reading = search(set);
  check(next(reading)->Delete());
  check(Visits(set).add(5));
  EXPECT_EQ(reading->NextRow(row.out()), E_FAIL) << "it would leave out row 4";

  check(doomed->Add(other.get()));
  EXPECT_EQ(query<ITableWrite>(table)->DeleteSet(doomed.get()), E_INVALIDARG);
}

TEST(MemoryTableTest, CopiesOfARowDeleteItOnceAndInItsOwnSet) {
  for (const bool isStored : {false, true}) {
    const auto set = visitSet(3), other = visitSet(3);
    const auto table = query<ITableWrite>(memoryTableOf(set)), otherTable = query<ITableWrite>(memoryTableOf(other));
    const auto copies = create<ISet>(CLSID_Set);
    for (int i = 0; i < 2; ++i) check(copies->Add(next(search(set)).get()));
    if (isStored)
      for (const auto& each : {set, other}) ask(*each, &IRecordSet2::get_Table);  // moves the rows to a workspace
    EXPECT_EQ(otherTable->DeleteSet(copies.get()), S_OK) << lastError();
    EXPECT_EQ(oidsOf(search(set)), (Oids{1, 2, 3}));
    EXPECT_EQ(table->DeleteSet(copies.get()), S_OK) << lastError();
    EXPECT_EQ(table->DeleteSet(copies.get()), error::RowNotFound);
    EXPECT_EQ(oidsOf(search(set)), (Oids{2, 3}));
    EXPECT_EQ(oidsOf(search(other)), (Oids{1, 2, 3}));
  }
}

// Every test also fails if it leaks the table or a row.
TEST(MemoryTableTest, AReplacedTableKeepsItsRowsWhileItIsHeldAndARowOutlivesIt) {
  const auto set = visitSet(3);
  auto table = memoryTableOf(set);
  check(init(set)->CreateTable(visitFields().get()));
  const auto row = rowAt(table, 2);
  EXPECT_TRUE(sameObject(ask(*row, &IRow::get_Table).get(), table.get()));
  EXPECT_EQ(get(table, &IMemTableImpl::get_RowCount), 3);
  table = nullptr;
  EXPECT_EQ(valueOf(row, 1).lVal, 3);
  EXPECT_EQ(ask(*ask(*row, &IRow::get_Table), &ITable::get_OIDFieldName).view(), u"ID");
}

}  // namespace
}  // namespace vorn::stored
