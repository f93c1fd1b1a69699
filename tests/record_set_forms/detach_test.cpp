// Detaching a record set from its source.
#include "record_set_forms/forms.h"

namespace vorn::stored {
namespace {

// A detach resets the limit of the rows in memory to this.
constexpr int32_t kLimit = 2000;

Ref<IGeometryResultOptions> densifying(double length) {
  const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
  check(options->put_DensifyGeometries(VARIANT_TRUE));
  check(options->put_MaximumSegmentLength(length));
  return options;
}

size_t vertexCount(const Variant& shape) { return pointsOf(query<IGeometry>(shape.punkVal)).size(); }

TEST_F(RecordSetFormsTest, DetachedRowsOutliveTheirTable) {
  // The seeds straddle the limit: no rows, a few, exactly 2000 and 2001. Some of them lack an
  // ObjectID or have joined names, so neither may be needed for a detach.
  const Seed seeds[] = {{.rows = 0},
                        {.rows = 9, .hasObjectId = false},
                        {.rows = kLimit},
                        {.rows = kLimit + 1, .hasObjectId = false, .hasJoinedNames = true}};
  for (const Seed& seed : seeds) {
    SCOPED_TRACE(seed.rows);
    const auto table = seededTable(scratch, u"Source", seed);
    // The snapshot has to be taken here, because the table is deleted before the set is read
    // again.
    const Snapshot expected = snapshotOf(table);
    const auto set = recordSetOf(table);
    // Starts at -1 so that the empty seed shows that DetachEx writes the count, even when it is 0.
    int32_t count = -1;
    ASSERT_EQ(query<IRecordsetImpl>(set)->DetachEx(nullptr, nullptr, &count), S_OK) << lastError();
    // With the source gone, the rows compared below can only come from the set itself.
    check(query<IDataset>(table)->Delete());
    EXPECT_EQ(count, seed.rows);
    EXPECT_EQ(isInMemory(set), seed.rows <= kLimit);
    EXPECT_TRUE(sameRows(snapshotOf(set), expected));
  }
  // The sources were created in scratch too and deleted above, and each set ended with its pass of
  // the loop. A count of 0 therefore means that the set of 2001 rows, which was not in memory,
  // took its own table with it.
  EXPECT_EQ(scratchTableCount(), 0);
}

TEST_F(RecordSetFormsTest, ADetachReportsTheOriginalNamesAndResetsTheLimit) {
  const auto set = recordSetOf(seededTable(scratch, u"Source", {.hasJoinedNames = true}));
  const auto init = query<IRecordSetInit>(set);
  // The limit of 3 still applies while the rows are copied, so three rows remain. Only afterwards
  // does the set report -1 as its limit.
  check(init->put_MaxRecordCount(3));
  Ref<IPropertySet> names;
  ASSERT_EQ(query<IRecordsetImpl>(set)->DetachWithOptions(nullptr, names.out()), S_OK);
  Variant original;
  // The property set is keyed by the new, valid name and gives the original one, here T_Name to
  // T.Name.
  check(names->GetProperty(BString(u"T_Name"), original.out()));
  EXPECT_EQ(std::u16string(view(original.bstrVal)), u"T.Name");
  EXPECT_EQ(ask(*init, &IRecordSetInit::get_MaxRecordCount), -1);
  EXPECT_EQ(snapshotOf(set).size(), 3u);
  // A detached set accepts new rows, so asking it for an insert cursor succeeds.
  EXPECT_EQ(init->Insert(Ref<ICursor>().out()), S_OK);
}

TEST_F(RecordSetFormsTest, ResultOptionsChangeCopiesOfTheShapes) {
  const auto set = recordSetOf(seededTable(workspace, u"Things"), where(u"Shape IS NOT NULL"));
  check(set->Detach());
  // Holds a row of the first detached state across the second detach. The filter leaves out null
  // shapes, so the first row surely has one to count.
  const auto source = next([&] {
    Ref<ICursor> cursor;
    check(set->Search(VARIANT_FALSE, cursor.out()));
    return cursor;
  }());
  ASSERT_EQ(query<IRecordsetImpl>(set)->DetachWithOptions(densifying(0.25).get(), nullptr), S_OK);
  EXPECT_GT(vertexCount(snapshotOf(set).at(0).at(u"Shape")), 15u);
  // The row taken earlier still has its four vertices, while the set's own shape has more than 15.
  // Densifying in place would have changed both.
  EXPECT_EQ(vertexCount(valueOf(source, 2)), 4u);
}

TEST_F(RecordSetFormsTest, AGeneralizedShapeHasItsOwnAreaOnBothSidesOfTheLimit) {
  const auto table =
      newTable(workspace, u"Plots",
               newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon)}));
  const auto cursor = openInsert(table);
  // The square of 10 by 10 has an area of 100, and the tip at (5, 11) adds a triangle of 10 * 1 /
  // 2 = 5, so the area is 105 at first.
  const auto buffer = newBuffer(table, {Variant(), polygon({{0, 0}, {0, 10}, {5, 11}, {10, 10}, {10, 0}})});
  // The bound is inclusive and gives 2001 rows, one more than fit in memory.
  for (int i = 0; i <= kLimit; ++i) check(cursor->InsertRow(buffer.get(), Variant().out()));
  check(cursor->Flush());
  const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
  check(options->put_GeneralizeGeometries(VARIANT_TRUE));
  // The tip stands out by 1, which is within the offset of 2, so generalizing drops it and leaves
  // an area of 100.
  check(options->put_MaximumAllowableOffset(2));

  for (const int32_t rows : {1, kLimit + 1}) {
    const auto set = recordSetOf(table);
    check(query<IRecordSetInit>(set)->put_MaxRecordCount(rows));
    check(set->Detach());  // adds the area field
    ASSERT_EQ(snapshotOf(set).back().at(u"Shape_Area").dblVal, 105);
    // The area field already exists with 105 in it. This second detach has to compute it again
    // from the generalized shape instead of copying the old value.
    check(query<IRecordsetImpl>(set)->DetachWithOptions(options.get(), nullptr));
    EXPECT_TRUE(sameRows(snapshotOf(set), Snapshot(rows, {{u"Shape_Area", 100.0}}))) << rows;
  }
}

TEST_F(RecordSetFormsTest, SubfieldsAndTheOutputReferenceCarryThroughADetachAndTheByteForm) {
  // One row beyond the limit, so the set detaches into a table of its own, and its shapes can
  // still be written as bytes.
  const auto table = seededTable(workspace, u"Things", {.rows = kLimit + 1});
  const auto filter = where(u"", u"Name,Shape");
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kWgs84).get()));
  const auto set = recordSetOf(table, filter), copy = emptyRecordSet();
  ASSERT_EQ(set->Detach(), S_OK) << lastError();
  const std::string xml = elementOf(set, byteFormFlags());
  EXPECT_NE(xml.find("PolygonB"), xml.npos);
  ASSERT_EQ(readElement(copy, xml), S_OK) << lastError();

  const Snapshot rows = snapshotOf(copy);
  EXPECT_TRUE(sameRows(rows, snapshotOf(set)));
  // OBJECTID is there although the subfields don't name it, and it keeps the source's value. The
  // last of 2001 rows has the index 2000, and 3 + 2 * 2000 = 4003.
  EXPECT_EQ(rows.back().at(u"OBJECTID").lVal, 3 + 2 * kLimit);
  EXPECT_FALSE(rows.back().contains(u"Whole"));
  // Some seeded shapes may be null, so the bounds are taken from the first row that has one.
  const auto located = std::ranges::find_if(rows, [](const auto& row) { return !row.at(u"Shape").isNull(); });
  EXPECT_NEAR(boundsOf(query<IGeometry>(located->at(u"Shape").punkVal)).XMin, 9, 0.1);
}

TEST_F(RecordSetFormsTest, TimesAreShiftedOnceHoweverOftenTheSetIsDetached) {
  const auto table = newTable(workspace, u"Visits",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Seen", vornFieldTypeDate)}));
  const auto cursor = openInsert(table);
  const auto buffer = newBuffer(table, {Variant(), Variant::ofDate(45000)});
  for (int i = 0; i <= kLimit; ++i) check(cursor->InsertRow(buffer.get(), Variant().out()));
  check(cursor->Flush());
  const auto utc = create<ITimeReference>(CLSID_TimeReference), tokyo = create<ITimeReference>(CLSID_TimeReference);
  check(tokyo->put_TimeZoneName(BString(u"Asia/Tokyo")));

  for (const int32_t rows : {kLimit, kLimit + 1}) {
    const auto transformer = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
    check(transformer->SetTimeFields(BString(u"Seen"), nullptr, utc.get(), tokyo.get(), nullptr));
    const auto set = recordSetOf(table);
    check(query<IRecordSetInit>(set)->put_MaxRecordCount(rows));
    check(query<IRecordSetInitImpl>(set)->AttachListener(transformer.get()));
    // Tokyo is nine hours ahead of UTC, and dates count in days, hence 9 / 24. A second shift
    // would give 45000 + 18 / 24.
    const Snapshot expected(rows, {{u"Seen", Variant::ofDate(45000 + 9 / 24.0)}});
    for (int round = 0; round < 2; ++round) {
      ASSERT_EQ(set->Detach(), S_OK) << lastError();
      EXPECT_EQ(isInMemory(set), rows <= kLimit);
      EXPECT_TRUE(sameRows(snapshotOf(set), expected)) << rows << " rows, round " << round;
      // Holds in the second round as well: the table of the first detach must be gone once the
      // second has made its own.
      EXPECT_EQ(scratchTableCount(), rows <= kLimit ? 0 : 1);
    }
  }
}

TEST_F(RecordSetFormsTest, AFailedDetachLeavesAllRowsAndNoTable) {
  constexpr int32_t kRows = kLimit + 3;
  // The source lies in workspace, not in scratch, so scratchTableCount sees only the tables that
  // detaching makes.
  const auto table = numbers(kRows);
  const Snapshot expected = snapshotOf(table);
  const auto overTable = recordSetOf(table), overOwnTable = recordSetOf(table);
  // This set now reads from its own table, which is the single table counted below. A failed
  // detach must neither drop it nor leave a second one.
  check(overOwnTable->Detach());
  // Failures are tried at the first record, at the first and second beyond the limit of 2000, and
  // at the last, so both the rows in memory and those in a new table are cut off midway.
  for (const auto& set : {overTable, overOwnTable})
    for (const int32_t failing : {1, kLimit + 1, kLimit + 2, kRows}) {
      // Each hook has its own counter that starts at 0, so the position is counted afresh for
      // every detach.
      onEachWrittenRecord(set, [failing, row = 0]() mutable { return ++row == failing ? E_ABORT : S_OK; });
      EXPECT_EQ(set->Detach(), E_ABORT);
      EXPECT_EQ(scratchTableCount(), 1) << failing;
    }
  EXPECT_TRUE(sameRows(snapshotOf(overOwnTable), expected));
  EXPECT_TRUE(sameRows(snapshotOf(overTable), expected));

  const auto refusing = recordSetOf(table);
  // The test is for equality, so the hook fails once, at row 2003, and lets later calls pass. The
  // snapshot below can thus read the set even if that calls the hook again.
  onEachInsertedRow(refusing, [row = 0]() mutable { return ++row == kRows ? E_ABORT : S_OK; });
  // A refusal by a transformer arrives as E_FAIL, unlike the E_ABORT of the collector above, which
  // is passed on as it is.
  EXPECT_EQ(refusing->Detach(), E_FAIL);
  EXPECT_EQ(scratchTableCount(), 1);
  EXPECT_TRUE(sameRows(snapshotOf(refusing), expected));
}

}  // namespace
}  // namespace vorn::stored
