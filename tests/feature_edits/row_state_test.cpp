/*
 * Checks what rows and features remember about their earlier state while they are edited. Each
 * test makes its own class through the fixture, changes a row object and then asks that same
 * object for its original values, first extent or change flags. Reading the row again from the
 * table would give a new object without this history, so the object has to be kept throughout a
 * test.
 */
#include <functional>

#include <vorn/time_values.h>

#include "feature_edits/edited_classes.h"

namespace vorn::stored {
namespace {

using RowStateTest = EditedClassesTest;

TEST_F(RowStateTest, OnlyFeaturesOfferMoreThanRowEdits) {
  // The objects are created without a table, so the interfaces they offer depend on their class
  // alone.
  for (const Guid& clsid : {CLSID_Row, CLSID_Object, CLSID_Feature}) {
    const auto row = create<IRowEdit>(clsid);
    ASSERT_TRUE(row);
    for (const Guid& iid :
         {IFeatureEdit::iid, IFeatureEdit2::iid, IFeatureEdit3::iid, IFeatureEdit3D::iid, IFeatureEditImpl::iid,
          IFeatureEditExImpl::iid, IFeatureSimplify::iid, IFeatureSimplify2::iid, IFeatureDraw::iid}) {
      Ref<IUnknown> found;
      EXPECT_EQ(row->QueryInterface(iid, reinterpret_cast<void**>(found.out())),
                clsid == CLSID_Feature ? S_OK : E_NOINTERFACE);
    }
  }
}

TEST_F(RowStateTest, AFeatureKeepsItsFirstExtentAndItsShapeBeforeAChange) {
  const auto feature = place(features(u"Wells", vornGeometryPoint), point(1, 2));
  const auto changes = query<IFeatureChanges>(feature);
  const auto tracking = query<IFeatureChangesImpl>(feature);
  // The new shape is not stored yet. The shape before the change is still (1, 2), and the cached
  // extent ends at x 1 instead of 7.
  check(feature->putref_Shape(point(7, 7).get()));
  EXPECT_EQ(pointsOf(ask(*changes, &IFeatureChanges::get_ShapeBeforeChange)), (Points{{1, 2}}));
  EXPECT_EQ(ask(*tracking, &IFeatureChangesImpl::get_CachedExtent).XMax, 1);

  check(feature->Store());
  // Goes from false to true and back, so the flag is seen to follow the setting in both
  // directions.
  for (const bool isTracked : {false, true, false}) {
    EXPECT_EQ(tracking->TrackShapeChange(flag(isTracked)), S_OK);
    EXPECT_EQ(ask(*changes, &IFeatureChanges::get_HasShapeChanged), flag(isTracked));
  }
}

TEST_F(RowStateTest, TheFirstExtentIsInTheSystemOfTheClass) {
  const auto wells = features(u"Wells", vornGeometryPoint, kWgs84);
  // In Web Mercator, 9 degrees of longitude are about 1,001,875 metres, so an x below 10 shows
  // that the shape was not projected. The extent stays at 9 in both cases, whatever system the
  // filter asks for.
  place(wells, inSystem(kWgs84, point(9, 50)));
  for (const int32_t system : {kWgs84, kWebMercator}) {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    check(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(system).get()));
    const auto well = next(search(wells, filter));
    EXPECT_EQ(pointsOf(shapeOf(well))[0].X < 10, system == kWgs84);
    EXPECT_NEAR(ask(*query<IFeatureChangesImpl>(well), &IFeatureChangesImpl::get_CachedExtent).XMax, 9, 1e-6);
  }
}

TEST_F(RowStateTest, AFeatureKeepsTheStateInWhichItWasReadThroughAllEdits) {
  // The shape comes right after kFriend, and the length added below comes after the shape.
  constexpr int32_t kLength = kFriend + 2;
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  check(pipes->AddField(newField(u"Shape_Length", vornFieldTypeDouble).get()));
  const Points whole{{0, 0}, {100, 0}};
  const auto pipe = place(pipes, line(whole));
  const auto edit = query<IFeatureEdit3>(pipe);
  const auto changes = query<IRowChangesImpl>(pipe);
  const auto original = [&](int32_t field) {
    Variant value;
    check(changes->get_ReadOriginalValue(field, value.out()));
    return value;
  };
  const auto set = setOf(Rows{pipe});
  // The edits run in this order on the same row, so each one starts from what the previous one
  // left behind. The original values must nevertheless stay those of the whole pipe, with its
  // length of 100.
  const std::pair<const char*, std::function<HRESULT()>> edits[] = {
      {"split", [&] { return edit->SplitWithAttributes(point(60, 0).get(), Ref<ISet>().out()); }},
      {"second split", [&] { return edit->SplitWithAttributes(point(20, 0).get(), Ref<ISet>().out()); }},
      {"move", [&] { return edit->MoveRowSet(set.get(), vectorOf(10, 0).get()); }},
      {"rotation", [&] { return edit->RotateRowSet(set.get(), point(0, 0).get(), 1); }},
  };
  // The code was null when the row was read. It is changed and even stored before the edits, and
  // the original value must still be null.
  setValue(pipe, kCode, u"new");
  check(pipe->Store());
  for (const auto& [name, apply] : edits) {
    SCOPED_TRACE(name);
    ASSERT_EQ(apply(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(ask(*changes, &IRowChangesImpl::get_OriginalShape)), whole);
    EXPECT_EQ(original(kLength).dblVal, 100);
    EXPECT_EQ(original(kCode).vt, VT_NULL);
  }
}

TEST_F(RowStateTest, TimestampsTakeAnotherOffsetWithoutCountingAsChanged) {
  constexpr int32_t kTaken = kFriend + 1;
  const auto samples = table(u"Samples", newField(u"Taken", vornFieldTypeTimestampOffset));
  const auto taken = create<ITimestampOffset>(CLSID_TimestampOffset);
  check(taken->put_Text(BString(u"2024-05-06T07:08:09+02:00")));
  const auto row = getRow(samples, insert(samples, {{}, {}, {}, {}, {}, taken}));
  const auto offset = create<ITimeOffset>(CLSID_TimeOffset);
  const auto projection = query<ITimeOffsetProject>(row);
  // Without an offset there is nothing to convert, which is reported as S_FALSE and not as an
  // error.
  EXPECT_EQ(projection->ProjectTimeOffsets(nullptr), S_FALSE);
  // 07:08:09 at +02:00 is 05:08:09 in UTC, and one hour behind UTC that is 04:08:09. The moment
  // stays the same and just its notation changes.
  check(offset->put_OffsetMinutes(-60));
  EXPECT_EQ(projection->ProjectTimeOffsets(offset.get()), S_OK);
  EXPECT_EQ(ask(*query<ITimestampOffset>(valueOf(row, kTaken).punkVal), &ITimestampOffset::get_Text).str(),
            u"2024-05-06T04:08:09-01:00");

  const auto status = query<IRowStatusImpl>(row);
  EXPECT_EQ(status->put_FieldChangeState(kCode, 2), S_OK);
  EXPECT_FALSE(ask(*status, &IRowStatusImpl::get_AnyFieldChanged)) << "only the state 1 counts";
  // Taken is the last column, so the next index is the first one out of range.
  EXPECT_EQ(status->put_FieldChangeState(kTaken + 1, 1), error::IndexOutOfRange);
}

}  // namespace
}  // namespace vorn::stored
