/*
 * Exercises edits that move, rotate or transform a whole set of rows in one call, and checks what
 * reaches the stored tables, the row objects, the set and the parts of composite relationships.
 * The table from edits() pairs a call with a function that predicts where a point ends up, so a
 * test can loop over the three edits and carry the expected position from one to the next.
 * Positions are verified with countAt, a spatial query on a tiny box. Other tests provoke
 * failures, such as a full disk, missing rows or refused memory, and expect the edit to close its
 * transaction and leave consistent data.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "feature_edits/edited_classes.h"
#include "support/failing_calls.h"
#include "support/full_disk.h"

namespace vorn::stored {
namespace {

// Applies a function of the test to each geometry.
class Transformation final : public Implements<Transformation, IGeometryTransformation> {
 public:
  static constexpr ClassInfo about{.name = u"Transformation"};
  explicit Transformation(std::function<HRESULT(IGeometry*)> apply) : apply_(std::move(apply)) {}
  HRESULT TransformGeometry(int32_t direction, IGeometry* geometry) noexcept override {
    // The direction that the edit hands to a transformation is part of the contract checked here:
    // it has to be 0.
    EXPECT_EQ(direction, 0);
    return apply_(geometry);
  }

 private:
  const std::function<HRESULT(IGeometry*)> apply_;
};

class SetEditsTest : public EditedClassesTest {
 protected:
  // The editor is just the row through which the call is made; it need not belong to the set. The
  // function expected takes a position before the edit and returns the position after it, so
  // results can be chained.
  struct Edit {
    const char* name;
    std::function<HRESULT(const Ref<IRow>& editor, ISet* rows)> run;
    std::function<WKSPoint(WKSPoint)> expected;
  };
  static std::vector<Edit> edits() {
    // The transform edit captures this reference by value, which keeps the transformation alive
    // for as long as the returned table is in use.
    const auto shift = make<Transformation, IGeometryTransformation>(
        [](IGeometry* shape) { return query<ITransform2D>(shape)->Move(vectorOf(0, -500).get()); });
    return {{"move",
             [](auto& editor, ISet* rows) {
               return query<IFeatureEdit>(editor)->MoveRowSet(rows, vectorOf(100, 50).get());
             },
             [](WKSPoint at) {
               return WKSPoint{at.X + 100, at.Y + 50};
             }},
            {"rotate",
             [](auto& editor, ISet* rows) {
               return query<IFeatureEdit>(editor)->RotateRowSet(rows, point(-20, 0).get(), M_PI / 2);
             },
             [](WKSPoint at) {
               // A quarter turn takes an offset (dx, dy) from the centre to (-dy, dx). With the
               // centre (-20, 0), the point (101, 52) has the offset (121, 52) and lands at (-72,
               // 121).
               return WKSPoint{-20 - at.Y, at.X + 20};
             }},
            {"transform",
             [=](auto& editor, ISet* rows) {
               return query<IFeatureEditExImpl>(editor)->TransformRowSet(rows, shift.get());
             },
             [](WKSPoint at) {
               return WKSPoint{at.X, at.Y - 500};
             }}};
  }
  // The margin of .01 absorbs rounding, for instance from the sine and cosine of a rotation. The
  // query tests intersection, so lines and polygons count as soon as they touch the box, which
  // lets tests look for one of their vertices.
  static int64_t countAt(const Ref<ITable>& table, WKSPoint at) {
    return count(table, lying(vornSpatialRelIntersects, envelope(at.X - .01, at.Y - .01, at.X + .01, at.Y + .01)));
  }
  // Forward notification on a composite relationship is what makes the parts follow when their
  // whole is moved.
  static void compose(const char16_t* name, const Ref<ITable>& whole, const Ref<ITable>& part) {
    relate(name, whole, part, {.isComposite = true, .notification = vornRelNotificationForward});
  }
  // After an edit, successful or not, this has to be false unless the caller still holds the
  // transaction open; a leftover transaction would swallow later changes.
  bool inTransaction() { return ask(*query<ITransactions>(workspace), &ITransactions::get_InTransaction); }
};

TEST_F(SetEditsTest, FeaturesOfTwoClassesAreStoredAndIndexedAtTheirNewPlace) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline), parcels = features(u"Parcels", vornGeometryPolygon);
  const auto notes = table(u"Notes");
  // This point is a vertex of both drawn pipes and of both parcels in the set, so one position is
  // enough to track them through the edits.
  WKSPoint corner{1, 2};
  Rows rows{getRow(notes, add(notes)), place(pipes, line({corner, {9, 2}})), place(parcels, polygon(square(1, 2, 3))),
            place(pipes, nullptr),     place(pipes, line({corner, {1, 7}})), place(parcels, polygon(square(1, 2, 4)))};
  // The row object stays in the set although its record is gone. Like the pipe without a shape, it
  // must be dropped quietly instead of failing the edit.
  check(rows.back()->Delete());
  const auto bystander = place(parcels, polygon(square(40, 40, 1)));

  for (const Edit& edit : edits()) {
    SCOPED_TRACE(edit.name);
    // A successful edit takes the features out of the set, so the next edit needs a new one.
    const auto set = setOf(rows);
    // The editor is a parcel outside the set, which must therefore stay where it is.
    ASSERT_EQ(edit.run(bystander, set.get()), S_OK) << lastError();
    EXPECT_FALSE(inTransaction());
    EXPECT_EQ(ask(*set, &ISet::get_Count), 1) << "only the note is left";

    // Afterwards before holds the old place and corner the new one. The corner travels from (1, 2)
    // to (101, 52), (-72, 121) and finally (-72, -379).
    const WKSPoint before = std::exchange(corner, edit.expected(corner));
    // Opening the file a second time shows what was really stored, not what the row objects of
    // this workspace remember.
    const auto reopened = openWorkspace(folder.file());
    for (const auto& [name, number] : {std::pair(u"Pipes", 2), std::pair(u"Parcels", 1)}) {
      EXPECT_EQ(countAt(openTable(reopened, name), corner), number);
      // Nothing may be found at the old place either; an index entry left behind there would show
      // up as a hit.
      EXPECT_EQ(countAt(openTable(reopened, name), before), 0);
    }
    EXPECT_EQ(countAt(openTable(reopened, u"Parcels"), {40, 40}), 1);
  }
}

// The vector and the centre are given in UTM, while the lamps are stored in Web Mercator. The
// lamps are not in the set and move solely as parts of the pole.
TEST_F(SetEditsTest, ShapesMoveAndTurnInTheCoordinateSystemOfTheArgument) {
  const auto poles = features(u"Poles", vornGeometryPoint, kUtm32);
  const auto lamps = features(u"Lamps", vornGeometryPoint, kWebMercator), signs = features(u"Signs", vornGeometryPoint);
  compose(u"PoleLamps", poles, lamps);
  // Offsets are counted from (500000, 5000000), so the expectations below can use small numbers.
  const auto inUtm = [](double x, double y) { return inSystem(kUtm32, point(5e5 + x, 5e6 + y)); };
  const Rows rows{place(poles, inUtm(0, 0)), place(signs, point(5e5, 5e6))};
  place(lamps, inUtm(0, 0), 1);
  const auto expectAllAt = [&](double x, double y) {
    for (const auto& each : {poles, lamps, signs}) {
      const auto shape = shapeOf(getRow(each, 1));
      // The stored lamp is in Web Mercator and has to be brought to UTM before its coordinates can
      // be compared with those of the others.
      if (each == lamps) check(shape->Project(reference(kUtm32).get()));
      EXPECT_NEAR(pointsOf(shape)[0].X, 5e5 + x, 0.01);
      EXPECT_NEAR(pointsOf(shape)[0].Y, 5e6 + y, 0.01);
    }
  };
  const auto vector = vectorOf(100, 0);
  // Without this the vector would not say which system its 100 units belong to.
  check(vector->putref_SpatialReference(reference(kUtm32).get()));
  ASSERT_EQ(query<IFeatureEdit>(rows[0])->MoveRowSet(setOf(rows).get(), vector.get()), S_OK) << lastError();
  expectAllAt(100, 0);
  ASSERT_EQ(query<IFeatureEdit>(rows[0])->RotateRowSet(setOf(rows).get(), inUtm(0, 0).get(), M_PI / 2), S_OK);
  // The quarter turn about the starting point takes the offset (100, 0) to (0, 100).
  expectAllAt(0, 100);
}

TEST_F(SetEditsTest, AFailureInALaterClassIsReturnedAndEndsTheSetEdit) {
  const auto poles = features(u"Poles", vornGeometryPoint), wells = features(u"Wells", vornGeometryPoint);
  const Rows rows{place(poles, point(1, 1)), place(wells, point(1, 1))};
  // The statement goes past the row objects, so the well in the set does not know that its record
  // is gone. That is an error, unlike a row deleted through its own Delete, which the first test
  // expects to be skipped.
  execute(u"DELETE FROM Wells");
  for (const Edit& edit : edits()) {
    EXPECT_EQ(edit.run(rows[0], setOf(rows).get()), error::RowNotFound) << edit.name;
    EXPECT_FALSE(inTransaction());
  }
}

TEST_F(SetEditsTest, AFailedCommitLeavesTheSetAndItsRowsUnchanged) {
  const auto poles = features(u"Poles", vornGeometryPoint), wells = features(u"Wells", vornGeometryPoint);
  const Rows rows{place(poles, point(1, 1)), place(wells, point(2, 2))};
  const auto set = setOf(rows);
  // The current size of the write-ahead log becomes the limit below, so that the edit cannot
  // append its changes to the log.
  const auto log = std::filesystem::file_size(folder.file() + "-wal");
  for (const Edit& edit : edits()) {
    {
      // The block ends the shortage before the checks, because the Store further down has to be
      // able to write again.
      const FullDisk full(log);
      EXPECT_LT(edit.run(rows[0], set.get()), 0) << edit.name;
    }
    // Rows that were taken out during the attempt must be back, and the next edit of the loop
    // relies on it by using the same set.
    EXPECT_EQ(ask(*set, &ISet::get_Count), 2) << edit.name;
    EXPECT_EQ(pointsOf(shapeOf(rows[0])), (Points{{1, 1}})) << edit.name;
    EXPECT_EQ(pointsOf(shapeOf(rows[1])), (Points{{2, 2}})) << edit.name;
    // Storing the row after the failure would write the moved shape if the object had kept it; the
    // count that follows proves that the old place was written.
    EXPECT_EQ(rows[1]->Store(), S_OK) << edit.name;
    EXPECT_EQ(countAt(wells, {2, 2}), 1) << edit.name;
  }
}

TEST_F(SetEditsTest, AnEditOperationTakesTheWholeEditBack) {
  const auto poles = features(u"Poles", vornGeometryPoint), wells = features(u"Wells", vornGeometryPoint);
  const Rows rows{place(poles, point(1, 1)), place(wells, point(1, 1))};
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  check(session->StartEditOperation());
  // The first entry of the table is the move by (100, 50), hence the search at (101, 51).
  ASSERT_EQ(edits()[0].run(rows[0], setOf(rows).get()), S_OK) << lastError();
  check(session->StopEditOperation());
  EXPECT_EQ(countAt(poles, {101, 51}) + countAt(wells, {101, 51}), 2);
  // The undo covers one operation, so both classes return together only if the whole set edit was
  // recorded within it.
  check(session->UndoEditOperation());
  check(session->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(countAt(poles, {1, 1}) + countAt(wells, {1, 1}), 2);
}

TEST_F(SetEditsTest, BadArgumentsChangeNothing) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(1, 1));
  const auto editor = query<IFeatureEdit>(pole);
  const auto vector = vectorOf(1, 1);
  const auto set = setOf(Rows{pole});
  EXPECT_EQ(editor->MoveRowSet(nullptr, vector.get()), E_POINTER);
  EXPECT_EQ(editor->MoveRowSet(set.get(), point(1, 1).get()), E_INVALIDARG);
  EXPECT_EQ(editor->RotateRowSet(set.get(), vector.get(), 1), E_INVALIDARG);
  // A feature created directly from its class identifier belongs to no table and cannot serve as
  // editor.
  EXPECT_EQ(create<IFeatureEdit>(CLSID_Feature)->MoveRowSet(set.get(), vector.get()), E_FAIL);
  // From here on the set holds a vector beside the pole, which is why the transformation below is
  // tried with a fresh set.
  check(set->Add(vector.get()));
  EXPECT_EQ(editor->MoveRowSet(set.get(), vector.get()), E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("not a row"));
  EXPECT_EQ(query<IFeatureEditExImpl>(pole)->TransformRowSet(setOf(Rows{pole}).get(), vector.get()), E_NOINTERFACE);
  EXPECT_FALSE(inTransaction());
  // The pole precedes the foreign object in the set, yet neither its shape in memory nor its
  // record may have moved.
  EXPECT_EQ(pointsOf(shapeOf(pole)), (Points{{1, 1}}));
  EXPECT_EQ(countAt(poles, {1, 1}), 1);
}

TEST_F(SetEditsTest, PartsFollowOnceWhicheverOfThemAreInTheSet) {
  const auto poles = features(u"Poles", vornGeometryPoint), arms = features(u"Arms", vornGeometryPoint);
  const auto lamps = features(u"Lamps", vornGeometryPoint);
  compose(u"PoleArms", poles, arms);
  compose(u"ArmLamps", arms, lamps);
  WKSPoint at{3, 4};
  // The last argument ties a part to row 1 of its whole: the arm to the pole, and both lamps to
  // the arm. The arm placed next has no such key and must stay at (70, 70).
  place(poles, point(3, 4)), place(arms, point(3, 4), 1), place(lamps, point(3, 4), 1), place(lamps, point(3, 4), 1);
  place(arms, point(70, 70));

  // The pole is in each of these sets, so the expected result is the same: everything moves once,
  // whether a part is listed itself, reached through its whole, or both.
  const std::vector<Ref<ITable>> orders[] = {{poles},        {arms, poles},        {poles, arms},       {lamps, poles},
                                             {poles, lamps}, {lamps, arms, poles}, {arms, poles, lamps}};
  for (const Edit& edit : edits())
    for (const auto& order : orders) {
      SCOPED_TRACE(testing::Message() << edit.name << " " << &order - orders);
      Rows rows;
      for (const auto& each : order) rows.push_back(getRow(each, 1));
      ASSERT_EQ(edit.run(rows[0], setOf(rows).get()), S_OK) << lastError();
      at = edit.expected(at);
      // A part moved twice would be one step beyond the expected place, and a part left out one
      // step behind; either way its count falls short. The position is carried on through all 21
      // edits.
      ASSERT_EQ(std::tuple(countAt(poles, at), countAt(arms, at), countAt(lamps, at)), std::tuple(1, 1, 2));
    }
  EXPECT_EQ(countAt(arms, {70, 70}), 1);
}

TEST_F(SetEditsTest, NoPartIsLeftBehindForALackOfMemory) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  compose(u"PoleLamps", poles, lamps);
  const auto pole = place(poles, point(0, 0));
  place(lamps, point(0, 5), 1);
  const auto vector = vectorOf(1, 0);
  bool wasRefused = true;
  // The number of permitted allocations grows by one per round, so the failure visits one
  // allocation after another, until a round completes without a refusal. A failed expectation ends
  // the loop too.
  for (int32_t allowed = 0; wasRefused && !HasFailure(); ++allowed) {
    SCOPED_TRACE(allowed);
    const auto set = setOf(Rows{pole});
    HRESULT moved = S_OK;
    {
      const FailingCalls memory(Resource::Memory, allowed, 1);
      moved = query<IFeatureEdit>(pole)->MoveRowSet(set.get(), vector.get());
      wasRefused = memory.refused();
    }
    // Success is acceptable even in a round with a refusal, as long as the next line holds.
    EXPECT_TRUE(moved == S_OK || moved == E_OUTOFMEMORY) << lastError();
    // Pole and lamp both start at x = 0 and move along x, so equal values mean that both moved or
    // neither did.
    EXPECT_EQ(pointsOf(shapeOf(getRow(lamps, 1)))[0].X, pointsOf(shapeOf(getRow(poles, 1)))[0].X);
  }
}

TEST_F(SetEditsTest, APartWithTwoOriginsInTheSetFollowsOnce) {
  const auto poles = features(u"Poles", vornGeometryPoint), walls = features(u"Walls", vornGeometryPoint);
  const auto lamps = features(u"Lamps", vornGeometryPoint);
  compose(u"PoleLamps", poles, lamps);
  relate(u"WallLamps", walls, lamps,
         {.foreignKey = u"Friend", .isComposite = true, .notification = vornRelNotificationForward});
  const Rows rows{place(poles, point(0, 0)), place(walls, point(0, 0))};
  // The two keys tie the lamp to the pole and to the wall. Following both would put it at (201,
  // 101) instead of (101, 51).
  place(lamps, point(1, 1), 1, 1);
  ASSERT_EQ(edits()[0].run(rows[0], setOf(rows).get()), S_OK) << lastError();
  EXPECT_EQ(countAt(lamps, {101, 51}), 1);
}

TEST_F(SetEditsTest, PartsFollowEachStoreOfAPointAndFailWithIt) {
  const auto poles = features(u"Poles", vornGeometryPoint), wires = features(u"Wires", vornGeometryPolyline);
  compose(u"PoleWires", poles, wires);
  const auto pole = place(poles, point(0, 0));
  place(wires, line({{1, 1}, {2, 2}}), 1);
  const auto moveTo = [&](double x) {
    check(pole->putref_Shape(point(x, 0).get()));
    return pole->Store();
  };
  EXPECT_EQ(moveTo(10), S_OK) << lastError();
  EXPECT_EQ(moveTo(30), S_OK) << lastError();
  // The second store must measure from 10, the place stored last: 1 + 10 + 20 = 31. Measuring from
  // the original place would give 41.
  EXPECT_EQ(pointsOf(shapeOf(getRow(wires, 1))), (Points{{31, 1}, {32, 2}}));

  place(wires, line({{51, 1}, {52, 2}}));
  // Going from 30 to 50 would shift the tied wire by 20, exactly onto the wire just placed. The
  // unique index refuses that, and the failure of the part has to undo the pole as well.
  execute(u"CREATE UNIQUE INDEX OnePerPlace ON Wires (Shape)");
  EXPECT_LT(moveTo(50), 0);
  EXPECT_FALSE(inTransaction());
  EXPECT_EQ(countAt(poles, {30, 0}), 1);
}

TEST_F(SetEditsTest, TwoMovesInOneSetEditBothReachTheParts) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  compose(u"PoleLamps", poles, lamps);
  const Rows rows{place(poles, point(0, 0))};
  place(lamps, point(1, 1), 1);
  const auto steps = query<IFeatureEditImpl>(rows[0]);
  VARIANT_BOOL started = VARIANT_FALSE;
  ASSERT_EQ(steps->BeginCheckedSetEdit(setOf(rows).get(), &started), S_OK);
  // VARIANT_FALSE leaves the transaction open for another step. The second call passes the flag
  // received at the beginning and thereby ends the edit.
  EXPECT_EQ(steps->MoveRemainingRows(setOf(rows).get(), vectorOf(10, 0).get(), VARIANT_FALSE), S_OK);
  EXPECT_TRUE(inTransaction());
  EXPECT_EQ(steps->MoveRemainingRows(setOf(rows).get(), vectorOf(0, 10).get(), started), S_OK);
  EXPECT_FALSE(inTransaction());
  // Both steps have to arrive at the lamp: (1, 1) plus (10, 0) plus (0, 10).
  EXPECT_EQ(countAt(lamps, {11, 11}), 1);
}

}  // namespace
}  // namespace vorn::stored
