// Row objects that are split, moved or deleted after others have changed the stored rows.
#include <vorn/atomic_changes.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/spatial_cache.h>

#include "feature_edits/edited_classes.h"
#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "storage/listeners.h"

namespace vorn::stored {
namespace {

// The tests keep row objects, let another object or the second connection change the stored rows,
// and then edit through the kept objects. The rule they check: an edit starts from the stored
// shape, unless the kept object has an unsaved shape of its own, which then wins.
class HeldEditsTest : public EditedClassesTest, public testing::WithParamInterface<Guid> {
 protected:
  HeldEditsTest() : EditedClassesTest(GetParam()) {}

  // The set of created features is dropped. The tests read the table again instead, since what
  // counts is what was stored.
  static HRESULT split(const Ref<IFeature>& feature, const Ref<IGeometry>& splitter) {
    Ref<ISet> created;
    return query<IFeatureEdit3>(feature)->SplitWithAttributes(splitter.get(), created.out());
  }
  // The edit is called on the first row but applies to the whole set, so rows must not be empty.
  static HRESULT move(const Rows& rows, double dx) {
    return query<IFeatureEdit>(rows[0])->MoveRowSet(setOf(rows).get(), vectorOf(dx, 0).get());
  }
  // This returns nothing because ASSERT_EQ needs a void function. A failed assertion leaves only
  // this function, and the calling test goes on.
  static void reshape(const Ref<IFeature>& feature, const Ref<IGeometry>& shape) {
    check(feature->putref_Shape(shape.get()));
    ASSERT_EQ(feature->Store(), S_OK) << lastError();
  }
  static Ref<IFeature> featureAt(const Ref<ITable>& table, int64_t id) { return query<IFeature>(getRow(table, id)); }
  // The ends of all lines, from left to right.
  static std::vector<std::pair<double, double>> spansOf(const Ref<ITable>& lines) {
    // A span is the x of the first and of the last point. Sorting makes the result independent of
    // which part keeps the old id and which becomes a new row.
    std::vector<std::pair<double, double>> spans;
    for (const Ref<IRow>& row : rowsOf(lines)) {
      const Points points = pointsOf(shapeOf(row));
      spans.emplace_back(points.front().X, points.back().X);
    }
    return sorted(spans);
  }
  // Undoes whatever the edit has stored, while the row objects used in it live on. The tests then
  // look at what those objects still believe.
  void rollBack(const std::function<void()>& edit) const {
    const auto transactions = query<ITransactions>(workspace);
    check(transactions->StartTransaction());
    edit();
    check(transactions->AbortTransaction());
  }
  Ref<ITable> seenElsewhere(const char16_t* name) const { return openTable(elsewhere_, name); }

  // Each kind of workspace has a connection of its own.
  const Ref<IWorkspace> elsewhere_ =
      openWorkspace(folder.file(), GetParam() == CLSID_LocalWorkspaceFactory ? CLSID_FolderWorkspaceFactory
                                                                             : CLSID_LocalWorkspaceFactory);
};

TEST_P(HeldEditsTest, ASplitDividesTheStoredShape) {
  using Spans = std::vector<std::pair<double, double>>;
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  // Two objects for the same row, of which the second does not take part in the first split.
  const auto first = place(pipes, line({{0, 0}, {100, 0}})), second = featureAt(pipes, 1);
  EXPECT_EQ(split(first, point(30, 0)), S_OK) << lastError();
  // The first split must have left the part from 30 to 100 under id 1, and that is what 70
  // divides. Starting from the old line instead would give a part from 0 to 70 that overlaps the
  // others.
  EXPECT_EQ(split(second, point(70, 0)), S_OK) << lastError();
  EXPECT_EQ(spansOf(pipes), (Spans{{0, 30}, {30, 70}, {70, 100}}));

  const auto drains = features(u"Drains", vornGeometryPolyline);
  const auto drain = place(drains, line({{0, 0}, {100, 0}}));
  reshape(featureAt(seenElsewhere(u"Drains"), 1), line({{0, 0}, {500, 0}}));
  // Only the attribute is unsaved, not the shape. So the split takes the line of 500 stored
  // elsewhere, and both parts still get the unsaved value.
  setValue(drain, kCode, u"mine");
  EXPECT_EQ(split(drain, point(50, 0)), S_OK) << lastError();
  EXPECT_EQ(spansOf(drains), (Spans{{0, 50}, {50, 500}}));
  for (const Ref<IRow>& row : rowsOf(drains)) {
    EXPECT_TRUE(equalValues(valueOf(row, kCode), Variant(u"mine")));
  }
}

TEST_P(HeldEditsTest, AMoveStartsAtTheStoredPlaces) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  Rows held;
  for (int i = 0; i < 4; ++i) held.push_back(place(poles, point(i, i)));
  held.push_back(getRow(poles, 2));  // another object of the second row
  for (const int64_t id : {2, 4}) reshape(featureAt(seenElsewhere(u"Poles"), id), point(100, 0));
  // The third pole gets an unsaved place, which nobody has changed in the store.
  check(query<IFeature>(held[2])->putref_Shape(point(50, 0).get()));
  EXPECT_EQ(move(held, 5), S_OK) << lastError();
  // Pole 1 goes from 0 to 5. Poles 2 and 4 start at the stored 100 and end at 105, pole 2 only
  // once although two objects of it are in the set. Pole 3 starts at its unsaved 50.
  for (const auto& [id, x] : {std::pair(1, 5), std::pair(2, 105), std::pair(3, 55), std::pair(4, 105)})
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, id)))[0].X, x) << id;
}

// The origin's shape is replaced, changed in place, or both.
TEST_P(HeldEditsTest, PartsFollowFromTheStoredPlaceOfTheirOrigin) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  relate(u"Carries", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  for (const int way : {0, 1, 2}) {
    SCOPED_TRACE(way);
    const auto pole = place(poles, point(0, 0));
    const int64_t id = oidOf(pole);
    // One lamp is placed for each pole, so both tables number their rows alike and the pole's id
    // also finds its lamp.
    place(lamps, point(0, 5), static_cast<int32_t>(id));
    // The pole is moved to 10 behind the back of the held object, and its lamp goes along. The
    // held object was placed at 0.
    reshape(featureAt(seenElsewhere(u"Poles"), id), point(10, 0));
    EXPECT_EQ(pointsOf(shapeOf(getRow(lamps, id))), (Points{{10, 5}}));
    // Three different paths by which the same unsaved shape reaches the table. The lamp has to
    // follow in the same way on each.
    const std::function<HRESULT()> writes[] = {
        [&] { return pole->Store(); },
        [&] { return query<ITableWrite>(poles)->WriteSet(setOf(Rows{pole}).get()); },
        [&] { return poles->UpdateSearchedRows(among({id}).get(), pole.get()); },
    };
    double x = 10;
    for (const auto& write : writes) {
      // The places are 30, 50 and 70. On the first write the pole goes from the stored 10 to 30,
      // so the lamp moves by 20 to 30. Measured from the old place 0, it would move by 30 and end
      // at 40.
      x += 20;
      const auto shape = way ? shapeOf(pole) : point(x, 0);
      if (way) check(query<IPoint>(shape)->PutCoords(x, 0));
      // With way 1 the geometry is changed without telling the feature, so the write itself has to
      // find the difference.
      if (way != 1) check(pole->putref_Shape(shape.get()));
      ASSERT_EQ(write(), S_OK) << lastError();
      EXPECT_EQ(pointsOf(shapeOf(getRow(lamps, id))), (Points{{x, 5}}));
    }
  }
}

TEST_P(HeldEditsTest, APartThatIsUpdatedWithItsOriginDoesNotFollowIt) {
  const auto arms = features(u"Arms", vornGeometryPoint);
  // The class is related to itself, so one update can contain both an origin and its part.
  relate(u"Carries", arms, arms, {.isComposite = true, .notification = vornRelNotificationForward});
  constexpr int32_t kUpdated = 1100;  // more than one batch of rows
  for (int i = 1; i < kUpdated; ++i) place(arms, point(0, 0));
  // These two get the ids 1100 and 1101 and belong to arm 1. The update below includes the first
  // of them and just misses the second.
  for (const double x : {1, 2}) place(arms, point(x, 0), 1);
  const auto buffer = newBuffer(arms, {{}, {}, {}, {}, {}, point(10, 0)});
  ASSERT_EQ(arms->UpdateSearchedRows(where(u"OBJECTID <= 1100").get(), buffer.get()), S_OK) << lastError();
  // Arm 1 moves from 0 to 10. Arm 1100 gets 10 from the buffer and must not be shifted again, even
  // though it comes in a later batch than its origin. Arm 1101 is not updated, so it follows by
  // 10, from 2 to 12.
  for (const auto& [id, x] : {std::pair(1, 10), std::pair(kUpdated, 10), std::pair(kUpdated + 1, 12)})
    EXPECT_EQ(pointsOf(shapeOf(getRow(arms, id)))[0].X, x) << id;
}

// The pole's new place is not stored when the pole is moved or turned about it.
TEST_P(HeldEditsTest, PartsFollowToTheUnsavedPlaceWhereAnEditStarts) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  relate(u"Carries", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  enum class Lamp { IsLeftOut, IsInSet, HasOwnUnsavedPlace };
  // The pole goes unsaved from 0 to 100, so a lamp at 1 starts at 101. Moving by (0, 1) gives
  // (101, 1), and a quarter turn about (100, 0) gives (100, 1). A lamp with its own unsaved place
  // at 107 starts there and ends at (107, 1) or (100, 7).
  const struct {
    const char* name;
    Lamp lamp;
    WKSPoint moved, turned;
  } cases[] = {{"only the pole", Lamp::IsLeftOut, {101, 1}, {100, 1}},
               {"both", Lamp::IsInSet, {101, 1}, {100, 1}},
               {"both have unsaved places", Lamp::HasOwnUnsavedPlace, {107, 1}, {100, 7}}};
  for (const auto& each : cases)
    for (const bool isTurned : {false, true}) {
      SCOPED_TRACE(testing::Message() << each.name << isTurned);
      const auto pole = place(poles, point(0, 0)), lamp = place(lamps, point(1, 0), static_cast<int32_t>(oidOf(pole)));
      check(query<IPoint>(shapeOf(pole))->PutCoords(100, 0));
      if (each.lamp == Lamp::HasOwnUnsavedPlace) check(lamp->putref_Shape(point(107, 0).get()));
      // The lamp comes before its pole in the set, so the result must not depend on the origin
      // being handled first.
      const auto set = setOf(each.lamp == Lamp::IsLeftOut ? Rows{pole} : Rows{lamp, pole});
      const auto edit = query<IFeatureEdit>(pole);
      const HRESULT edited = isTurned ? edit->RotateRowSet(set.get(), point(100, 0).get(), M_PI / 2)
                                      : edit->MoveRowSet(set.get(), vectorOf(0, 1).get());
      ASSERT_EQ(edited, S_OK) << lastError();
      const WKSPoint at = pointsOf(shapeOf(getRow(lamps, oidOf(lamp))))[0],
                     expected = isTurned ? each.turned : each.moved;
      EXPECT_NEAR(at.X, expected.X, 1e-6);
      EXPECT_NEAR(at.Y, expected.Y, 1e-6);
    }

  // A refused edit leaves the unsaved places as they were.
  for (const bool isFirst : {true, false}) {
    // The second pole exists only to make the edit fail: it is deleted elsewhere while this object
    // is kept.
    const auto pole = place(poles, point(0, 0)), gone = place(poles, point(0, 0));
    const auto lamp = place(lamps, point(1, 0), static_cast<int32_t>(oidOf(pole)));
    for (const auto& each : {pole, gone}) check(query<IPoint>(shapeOf(each))->PutCoords(100, 0));
    check(featureAt(seenElsewhere(u"Poles"), oidOf(gone))->Delete());
    // The missing row is tried in both positions, since with the valid pole first, work on it may
    // have begun when the failure is found.
    EXPECT_EQ(move(isFirst ? Rows{pole, gone} : Rows{gone, pole}, 5), error::RowNotFound);
    ASSERT_EQ(pole->Store(), S_OK) << lastError();
    // The pole is stored at its unsaved 100 and the lamp follows from 1 to 101. A leftover of the
    // refused move by 5 would give 106.
    EXPECT_EQ(pointsOf(shapeOf(getRow(lamps, oidOf(lamp)))), (Points{{101, 0}}));
  }
}

// The vector and the origin have no coordinate system, so each pole moves or turns in the one in which it was read.
TEST_P(HeldEditsTest, PartsFollowInTheCoordinateSystemOfTheirOrigin) {
  const auto poles = features(u"Poles", vornGeometryPoint, kUtm32),
             lamps = features(u"Lamps", vornGeometryPoint, kWgs84);
  relate(u"Carries", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  const auto inMap = create<IQueryFilter>(CLSID_QueryFilter);
  check(inMap->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()));
  const auto vector = vectorOf(100, 0);
  const auto origin = query<IPoint>(point(0, 0));
  // Small, but the poles lie some five million units from the origin of the turn, so they still
  // move by about 500.
  constexpr double kAngle = 1e-4;
  for (const double x : {5e5, 6e5}) {
    const auto at = inSystem(kUtm32, point(x, 5e6));
    place(lamps, at, static_cast<int32_t>(oidOf(place(poles, at))));
  }
  // The first pole is read in the system of its table, the second in Web Mercator. The same vector
  // therefore means a different shift on the ground for each of them.
  const Rows rows{rowsOf(poles)[0], rowsOf(poles, inMap)[1]};
  const auto set = create<ISet>(CLSID_Set);
  for (const bool isTurned : {false, true})
    for (const bool isUnsaved : {false, true, false}) {
      SCOPED_TRACE(testing::Message() << (isTurned ? "turned" : "moved") << (isUnsaved ? ", unsaved" : ""));
      std::vector<Ref<IGeometry>> expected;
      for (const Ref<IRow>& row : rows) {
        if (isUnsaved) check(query<ITransform2D>(shapeOf(row))->Move(vectorOf(7000, 0).get()));
        // The expected place is worked out on a copy, so the calculation does not touch the shape
        // of the feature that is about to be edited.
        expected.push_back(ask(*query<IFeature>(row), &IFeature::get_ShapeCopy));
        const auto shape = query<ITransform2D>(expected.back());
        check(isTurned ? shape->Rotate(origin.get(), kAngle) : shape->Move(vector.get()));
        check(set->Add(row.get()));
      }
      const auto edit = query<IFeatureEdit>(rows[0]);
      ASSERT_EQ(
          isTurned ? edit->RotateRowSet(set.get(), origin.get(), kAngle) : edit->MoveRowSet(set.get(), vector.get()),
          S_OK)
          << lastError();
      for (size_t i = 0; i < rows.size(); ++i) {
        const WKSPoint at = pointsOf(expected[i])[0];
        // Compares the held object, the pole as stored, and its lamp, which all have to be at the
        // same place.
        for (const Ref<IRow>& row : {rows[i], rowsOf(poles)[i], rowsOf(lamps)[i]}) {
          const auto shape = shapeOf(row);
          // Rows read without the filter come in the systems of their tables, so they are
          // projected to that of the expected shape. The tolerance below leaves room for this
          // conversion.
          if (row != rows[i]) check(shape->Project(ask(*expected[i], &IGeometry::get_SpatialReference).get()));
          EXPECT_NEAR(pointsOf(shape)[0].X, at.X, .01) << i;
          EXPECT_NEAR(pointsOf(shape)[0].Y, at.Y, .01) << i;
        }
      }
    }
  // The edit must not leave a spatial reference on the client's vector or point. Otherwise the
  // next use of them would be tied to the system of one pole.
  EXPECT_FALSE(ask(*vector, &IGeometry::get_SpatialReference));
  EXPECT_FALSE(ask(*origin, &IGeometry::get_SpatialReference));
}

// The shape is replaced, changed in place, or both.
TEST_P(HeldEditsTest, AnUnsavedShapeIsSplitWhateverOthersHaveStored) {
  for (const int way : {0, 1, 2}) {
    SCOPED_TRACE(way);
    // Each way gets a class of its own, so the pipe has id 1 every time.
    const auto name = u"Pipes" + toUtf16(std::to_string(way));
    const auto pipes = features(name.c_str(), vornGeometryPolyline);
    const auto pipe = place(pipes, line({{0, 0}, {100, 0}}));
    // All three ways lead to the same unsaved line from 100 to 200, either newly made or shifted
    // from the pipe's own shape.
    const auto shape = way ? shapeOf(pipe) : line({{100, 0}, {200, 0}});
    if (way) check(query<ITransform2D>(shape)->Move(vectorOf(100, 0).get()));
    if (way != 1) check(pipe->putref_Shape(shape.get()));
    reshape(featureAt(seenElsewhere(name.c_str()), 1), line({{0, 0}, {500, 0}}));
    EXPECT_EQ(split(pipe, point(150, 0)), S_OK) << lastError();
    // The parts come from the unsaved line. Splitting the line stored elsewhere would have given 0
    // to 150 and 150 to 500.
    EXPECT_EQ(spansOf(pipes), (std::vector<std::pair<double, double>>{{100, 150}, {150, 200}}));
  }
}

TEST_P(HeldEditsTest, AnUnsavedShapeIsSplitAlthoughTheOneBeforeItWasTakenBack) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  const auto pipe = place(pipes, line({{0, 0}, {100, 0}}));
  rollBack([&] {
    reshape(pipe, line({{0, 0}, {500, 0}}));
    // This shape is set after one that was stored in the same transaction. The rollback takes back
    // the stored 500, but not this unsaved 200.
    check(pipe->putref_Shape(line({{0, 0}, {200, 0}}).get()));
  });
  // The point 150 lies on the unsaved line but beyond the end of the stored one, which is back at
  // 100, so a split of the stored line could not give two parts.
  EXPECT_EQ(split(pipe, point(150, 0)), S_OK) << lastError();
  EXPECT_EQ(count(pipes), 2);
}

// A loader may use one geometry for several features.
TEST_P(HeldEditsTest, AFeatureKeepsItsShapeAfterARollback) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  const auto pipe = place(pipes, line({{0, 0}, {100, 0}}));
  const auto shared = line({{0, 0}, {50, 0}});
  reshape(pipe, shared);
  // The pipe is already stored with 0 to 50. The loader now changes the geometry for its next
  // feature, and the pipe must not follow.
  check(query<ITransform2D>(shared)->Move(vectorOf(10, 0).get()));
  reshape(place(pipes, line({{0, 0}, {1, 0}})), shared);
  // The row that is rolled back has nothing to do with the two pipes. The pipe must still write
  // its own shape afterwards, not the shared one in its present state.
  rollBack([&] { insert(pipes, {}); });
  setValue(pipe, kCode, u"yours");
  ASSERT_EQ(pipe->Store(), S_OK) << lastError();
  EXPECT_EQ(pointsOf(shared), (Points{{10, 0}, {60, 0}}));
  EXPECT_EQ(pointsOf(shapeOf(pipe)), (Points{{0, 0}, {50, 0}}));
}

// The geometry of one feature is given to another row, which is then written.
TEST_P(HeldEditsTest, AGeometryBelongsToOneFeature) {
  const auto measured = newShapeField(u"Shape", vornGeometryPolyline);
  // Pipes store M values and Drains do not. Giving a geometry to a drain may call for one without
  // M, and this must not strip the M from the pipe's shape.
  check(query<IGeometryDefEdit>(ask(*measured, &IField::get_GeometryDef))->put_HasM(VARIANT_TRUE));
  const auto pipes = table(u"Pipes", measured), others = features(u"Drains", vornGeometryPolyline);
  const auto existing = place(pipes, line({{0, 0}, {1, 0}}));
  const auto giveToFeature = [](const Ref<IFeature>& feature, const Ref<IGeometry>& shape) {
    reshape(feature, shape);
    return feature;
  };
  const std::pair<const char*, std::function<Ref<IFeature>(const Ref<IGeometry>&)>> ways[] = {
      {"existing feature", [&](const auto& shape) { return giveToFeature(existing, shape); }},
      {"new feature", [&](const auto& shape) { return giveToFeature(query<IFeature>(createRow(pipes, {})), shape); }},
      {"feature of a class without M",
       [&](const auto& shape) { return giveToFeature(query<IFeature>(createRow(others, {})), shape); }},
      {"buffer of a class without M", [&](const auto& shape) { return place(others, shape); }},
  };
  for (const auto& [name, give] : ways) {
    SCOPED_TRACE(name);
    const auto withM = line({{0, 0}, {100, 0}});
    check(query<IMAware>(withM)->put_MAware(VARIANT_TRUE));
    const auto pipe = place(pipes, withM);
    const auto shape = shapeOf(pipe);
    // The pipe's own geometry gets a third point that is not stored yet. The next step gives this
    // same object to another row.
    check(query<IPointCollection>(shape)->AddPoint(query<IPoint>(point(100, 50)).get(), nullptr, nullptr));
    const auto other = give(shape);
    ASSERT_EQ(pipe->Store(), S_OK) << lastError();
    const auto stored = getRow(pipes, oidOf(pipe));
    // The pipe still has to store the added point and its M values, whatever the other row did
    // with the geometry.
    EXPECT_EQ(pointsOf(shapeOf(stored)), (Points{{0, 0}, {100, 0}, {100, 50}}));
    EXPECT_TRUE(ask(*query<IMAware>(shapeOf(stored)), &IMAware::get_MAware));

    // Neither an outdated row object nor a change of one feature affects the other.
    reshape(query<IFeature>(stored), line({{500, 0}, {600, 0}}));
    // The held object last stored the line at 0 to 100, but another object has since stored 500 to
    // 600. The move starts there and gives 501 to 601.
    EXPECT_EQ(move({pipe}, 1), S_OK) << lastError();
    // Changes the other row's shape in place. Only that row may move up by 7, and the pipe's line
    // must stay at y = 0.
    check(query<ITransform2D>(shapeOf(other))->Move(vectorOf(0, 7).get()));
    ASSERT_EQ(other->Store(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(shapeOf(getRow(ask(*other, &IRow::get_Table), oidOf(other)))),
              (Points{{0, 7}, {100, 7}, {100, 57}}));
    EXPECT_EQ(pointsOf(shapeOf(getRow(pipes, oidOf(pipe)))), (Points{{501, 0}, {601, 0}}));
  }
}

// Each copy is made from the shape of the last one, before or after that is stored.
TEST_P(HeldEditsTest, CopiesOfNewFeaturesHaveShapesOfTheirOwn) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (const auto& [isStoredAtOnce, readsValue] :
       {std::pair(true, false), {false, false}, {true, true}, {false, true}}) {
    SCOPED_TRACE(testing::Message() << isStoredAtOnce << readsValue);
    // Each combination starts with an empty table, so only its own three poles are there.
    check(poles->DeleteSearchedRows(nullptr));
    auto shape = point(0, 0);
    Rows rows;
    for (int i = 0; i < 3; ++i) {
      rows.push_back(createRow(poles, {}));
      const auto pole = query<IFeature>(rows.back());
      check(pole->putref_Shape(shape.get()));
      if (isStoredAtOnce) check(pole->Store());
      // The geometry is fetched either as the value of the shape field, which follows Friend, or
      // from the feature. Both must give the object whose later changes the feature stores.
      shape = readsValue ? objectIn<IGeometry>(valueOf(pole, kFriend + 1)) : shapeOf(pole);
      // This moves the pole just made, and the next pole is then given the moved geometry. Pole 0
      // ends at 10, pole 1 starts there and ends at 20, and pole 2 ends at 30. A geometry shared
      // by all would put them all at 30.
      check(query<ITransform2D>(shape)->Move(vectorOf(10, 0).get()));
    }
    for (const Ref<IRow>& row : rows) ASSERT_EQ(row->Store(), S_OK) << lastError();
    for (int i = 0; i < 3; ++i)
      EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(rows[i])))), (Points{{10. * i + 10, 0}}));
  }
}

TEST_P(HeldEditsTest, ALoaderMayReuseItsGeometry) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto shape = point(0, 0);
  const auto moveTo = [&](double x) { check(query<IPoint>(shape)->PutCoords(x, 0)); };
  // Stands in for a map that asks for the shape whenever a row changes. Its reading must not spoil
  // the loader's reuse of the point.
  const RowListener map(poles, [&](char, IObject& row) { shapeOf(Ref<IObject>(&row)); });
  Rows rows;
  for (int i = 0; i < 3; ++i) {
    moveTo(i);
    rows.push_back(createRow(poles, {}));
    reshape(query<IFeature>(rows.back()), shape);
  }
  moveTo(7);  // this still changes the last one
  // Storing again with only a new code must not write the point's present place into the earlier
  // rows. They keep 0 and 1, and only the last one, which still holds the point, goes to 7.
  for (const Ref<IRow>& row : rows) {
    setValue(row, kCode, u"ours");
    ASSERT_EQ(row->Store(), S_OK) << lastError();
  }
  for (const auto& [index, x] : {std::pair(0, 0), std::pair(1, 1), std::pair(2, 7)}) {
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(rows[index]))))[0].X, x);
  }
}

// A geometry becomes the feature's own when a client gets it from the feature, but not when the library reads it.
TEST_P(HeldEditsTest, ALoaderMayReuseItsGeometryWhileTheLibraryReadsTheFeatures) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  const auto history = features(u"History", vornGeometryPoint);
  relate(u"Carries", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  const auto cache = create<ISpatialCache>(CLSID_SpatialCache);
  check(cache->putref_FeatureClass(query<IFeatureClass>(poles).get()));
  // The extent includes all places used below, so the cache does not pass over a pole for lying
  // outside.
  check(cache->put_Extent(query<IEnvelope>(envelope(-1000, -1000, 1000, 1000)).get()));
  check(cache->FillCache(nullptr));
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  check(records->CreateTable(ask(*poles, &ITable::get_Fields).get()));
  const auto copyWith = [](const Ref<ICursor>& cursor, const Ref<IFeature>& pole) {
    return cursor->InsertRow(pole.get(), nullptr);
  };
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  // Each entry makes the library read the shape right after it was stored. The first one does
  // nothing itself, so it tests only the reading that is needed for the lamp to follow.
  const std::pair<const char*, std::function<HRESULT(const Ref<IFeature>&)>> reads[] = {
      {"none, except that its part follows it", [](const auto&) { return S_OK; }},
      {"comparison", [&](const auto& pole) { return query<IRowCompare>(pole)->IsEqual(pole.get(), &isEqual); }},
      {"spatial cache", [&](const auto& pole) { return cache->AddFeature(pole.get()); }},
      {"copy in a class", [&](const auto& pole) { return copyWith(openInsert(history), pole); }},
      {"copy in a record set",
       [&](const auto& pole) { return copyWith(ask(*records, &IRecordSetInit::Insert), pole); }},
      {"shape before the change",
       [](const auto& pole) {
         const auto before = ask(*query<IFeatureChanges>(pole), &IFeatureChanges::get_ShapeBeforeChange);
         // The earlier shape is handed out and then overwritten. The stored place shows below that
         // this does not change the feature.
         return query<IPoint>(before)->PutCoords(-1, -1);
       }},
  };
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  check(session->StartEditOperation());
  for (const auto& [name, read] : reads) {
    SCOPED_TRACE(name);
    const auto shape = point(0, 0);
    Rows rows;
    for (const int x : {100, 200, 300}) {
      const auto pole = place(poles, point(0, 0));
      place(lamps, point(0, 5), static_cast<int32_t>(oidOf(pole)));
      // One point serves all three poles and is at 300 when the loop ends.
      check(query<IPoint>(shape)->PutCoords(x, 0));
      reshape(pole, shape);
      // Any success code will do, since the reads differ in what they return.
      EXPECT_GE(read(pole), 0) << lastError();
      rows.push_back(pole);
    }
    for (const Ref<IRow>& row : rows) {
      setValue(row, kCode, u"ours");
      ASSERT_EQ(row->Store(), S_OK) << lastError();
      // The reference points into the vector, so the distance from its start is the index: the
      // first pole belongs at 100, the second at 200 and the third at 300.
      const double x = 100. * (&row - rows.data() + 1);
      EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(row)))), (Points{{x, 0}}));
    }
  }
}

TEST_P(HeldEditsTest, ALoaderMaySetTheCoordinatesAfterTheShape) {
  const auto shape = point(0, 0);
  const std::vector<Ref<ITable>> tables{features(u"Poles", vornGeometryPoint), features(u"Masts", vornGeometryPoint)};
  std::vector<Ref<IRowBuffer>> buffers;
  const auto addBuffers = [&] {
    for (const Ref<ITable>& table : tables) {
      buffers.push_back(ask(*table, &ITable::CreateRowBuffer));
      check(query<IFeatureBuffer>(buffers.back())->putref_Shape(shape.get()));
    }
  };
  // Sets the shared point first and then inserts the newest buffer of each table. With four
  // buffers and two tables these are numbers 2 and 3.
  const auto insertAt = [&](double x) {
    check(query<IPoint>(shape)->PutCoords(x, 0));
    for (size_t i = 0; i < tables.size(); ++i) {
      Ref<ICursor> cursor;
      check(tables[i]->Insert(VARIANT_FALSE, cursor.out()));
      check(cursor->InsertRow(buffers[buffers.size() - tables.size() + i].get(), nullptr));
    }
  };
  addBuffers();
  insertAt(1);
  // The same buffers are inserted a second time without setting the shape again, so they must take
  // the coordinates that the point has at the insertion.
  insertAt(2);
  addBuffers();  // while the others still hold the geometry
  insertAt(3);
  for (const Ref<ITable>& table : tables)
    for (const int id : {1, 2, 3}) EXPECT_EQ(pointsOf(shapeOf(getRow(table, id))), (Points{{double(id), 0}}));
}

TEST_P(HeldEditsTest, AStoredFeatureDoesNotFollowTheGeometryOfABuffer) {
  const auto poles = features(u"Poles", vornGeometryPoint), trees = features(u"Trees", vornGeometryPoint);
  const auto shape = point(0, 0);
  // The buffer is made once and used in both rounds. In the second round it still holds the shared
  // point when the new pole is given the same one.
  const Ref<IRowBuffer> tree = ask(*trees, &ITable::CreateRowBuffer);
  Ref<ICursor> cursor;
  check(trees->Insert(VARIANT_FALSE, cursor.out()));
  for (const int x : {100, 200}) {
    check(query<IPoint>(shape)->PutCoords(x, 0));
    const auto pole = query<IFeature>(createRow(poles, {}));
    reshape(pole, shape);
    // The pole is already stored at x. The point now moves on for the tree, which follows it,
    // while the pole has to stay where it was when its code is stored.
    check(query<IPoint>(shape)->PutCoords(x + 1, 0));
    check(query<IFeatureBuffer>(tree)->putref_Shape(shape.get()));
    check(cursor->InsertRow(tree.get(), nullptr));
    setValue(pole, kCode, u"one tree");
    ASSERT_EQ(pole->Store(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(pole)))), (Points{{double(x), 0}}));
  }
}

TEST_P(HeldEditsTest, AFeatureReturnsTheGeometryThatItWasGiven) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto given = point(1, 0);
  const auto pole = query<IFeature>(createRow(poles, {}));
  reshape(pole, given);
  // Compares the objects, not the coordinates: the client gets back the very geometry that it
  // gave.
  EXPECT_EQ(shapeOf(pole), given);
  check(query<IPoint>(given)->PutCoords(2, 0));
  // A line does not fit a point class. The refusal must leave the given point in place, and the
  // Store below writes the 2 that was set in it before.
  EXPECT_EQ(pole->putref_Shape(line({{0, 0}, {1, 0}}).get()), error::GeometryTypeUnsupported);
  EXPECT_EQ(pole->Store(), S_OK);
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(pole)))), (Points{{2, 0}}));
}

TEST_P(HeldEditsTest, ARowWhoseDeletionWasTakenBackStaysInItsSet) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const Rows rows{place(poles, point(1, 0)), place(poles, point(2, 0))};
  // This place is unsaved, and it has to outlast both the rolled-back deletion and the change
  // stored through another object.
  check(query<IFeature>(rows[0])->putref_Shape(point(5, 0).get()));
  rollBack([&] { EXPECT_EQ(rows[0]->Delete(), S_OK) << lastError(); });
  reshape(featureAt(poles, oidOf(rows[0])), point(9, 0));
  EXPECT_EQ(query<IFeatureEdit>(rows[1])->MoveRowSet(setOf(rows).get(), vectorOf(1, 0).get()), S_OK) << lastError();
  // Pole 1 goes from its unsaved 5 to 6, not from the stored 9 to 10. Pole 2 goes from 2 to 3.
  for (const auto& [id, x] : {std::pair(1, 6), std::pair(2, 3)}) {
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, id))), (Points{{double(x), 0}}));
  }
  EXPECT_EQ(query<IRowEdit>(rows[1])->DeleteRowSet(setOf(rows).get()), S_OK) << lastError();
  EXPECT_EQ(count(poles), 0);
}

// The cursor returns the same row object again.
TEST_P(HeldEditsTest, ARecycledRowForgetsWhatItStored) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 2; ++i) place(poles, point(i, 0));
  Ref<ICursor> cursor;
  Ref<IRow> row;
  rollBack([&] {
    // VARIANT_TRUE asks for recycling, so the object that stored row 1 at 7 stands for row 2 after
    // the next call.
    check(poles->Search(nullptr, VARIANT_TRUE, cursor.out()));
    check(cursor->NextRow(row.out()));
    reshape(query<IFeature>(row), point(7, 0));
    check(cursor->NextRow(row.out()));
  });
  reshape(featureAt(seenElsewhere(u"Poles"), 2), point(9, 0));
  // Nothing was changed in the row since it was read, so this must not write a shape left over
  // from row 1 or from the first reading. The 9 stored elsewhere stays.
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 2))), (Points{{9, 0}}));
}

// A client gets the geometry during an edit, or before one that fails, and changes it later.
TEST_P(HeldEditsTest, AnEditMakesTheFeaturesOwnGeometry) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  const auto session = query<IWorkspaceEdit>(workspace);
  using Edit = std::function<HRESULT(const Ref<IFeature>& pipe)>;
  const std::pair<const char*, Edit> edits[] = {
      {"Move", [&](const auto& pipe) { return move({pipe}, 10); }},
      {"Rotate",
       [&](const auto& pipe) {
         return query<IFeatureEdit>(pipe)->RotateRowSet(setOf(Rows{pipe}).get(), point(0, 0).get(), 1);
       }},
      {"Split", [&](const auto& pipe) { return split(pipe, point(50, 0)); }},
  };
  for (const auto& [name, edit] : edits) {
    SCOPED_TRACE(name);
    const auto pipe = place(pipes, line({{0, 0}, {100, 0}}));
    Ref<IGeometry> shape;
    {
      // The listener takes the geometry while the edit is running. It checks for the pipe because
      // a split also touches other rows, and it ends with the block so that the later Store cannot
      // replace the shape.
      const RowListener listener(pipes, [&](char, IObject& row) {
        if (sameObject(&row, pipe.get())) shape = shapeOf(pipe);
      });
      check(session->StartEditing());
      check(session->StartEditOperation());
      ASSERT_EQ(edit(pipe), S_OK) << lastError();
      check(session->StopEditOperation());
    }
    ASSERT_TRUE(shape);
    // After the edit the feature must still use the geometry that was handed out during it. Only
    // then does a change to that geometry reach the table with the next Store.
    EXPECT_EQ(shapeOf(pipe), shape);
    check(query<ITransform2D>(shape)->Move(vectorOf(7, 0).get()));
    ASSERT_EQ(pipe->Store(), S_OK) << lastError();
    EXPECT_NEAR(pointsOf(shapeOf(getRow(pipes, oidOf(pipe))))[0].X, pointsOf(shape)[0].X, .001);
    check(session->StopEditing(VARIANT_TRUE));
  }

  const auto pipe = place(pipes, line({{0, 0}, {100, 0}})), gone = place(pipes, line({{0, 0}, {1, 0}}));
  const auto shape = shapeOf(pipe);
  // The stored line is made longer, so the move below would start from another shape than the one
  // the client holds.
  reshape(featureAt(seenElsewhere(u"Pipes"), oidOf(pipe)), line({{0, 0}, {200, 0}}));
  check(featureAt(seenElsewhere(u"Pipes"), oidOf(gone))->Delete());
  EXPECT_EQ(move({pipe, gone}, 10), error::RowNotFound);
  check(query<ITransform2D>(shape)->Move(vectorOf(7, 0).get()));
  ASSERT_EQ(pipe->Store(), S_OK) << lastError();
  // The client's geometry is still the feature's own after the failed move: 0 to 100 shifted by 7.
  // Neither the 200 stored elsewhere nor the 10 of the failed move may show.
  EXPECT_EQ(pointsOf(shapeOf(getRow(pipes, oidOf(pipe)))), (Points{{7, 0}, {107, 0}}));
}

// New rows and tables do not get the ids of those that were rolled back.
TEST_P(HeldEditsTest, WhatWasTakenBackNeverStandsForAnother) {
  const auto transactions = query<ITransactions>(workspace);
  const auto things = features(u"Things", vornGeometryPoint), owners = table(u"Owners");
  insert(things, {});
  const auto owned = relate(u"Owned", things, owners);
  const auto owner = getRow(owners, add(owners));
  check(transactions->StartTransaction());
  Rows held;
  for (int i = 0; i < 3; ++i) {
    Ref<IRow> row;
    check(things->CreateRow(row.out()));
    if (i < 2) {
      ASSERT_EQ(row->Store(), S_OK) << lastError();
    }
    held.push_back(row);
  }
  // The third row was never stored, so it is put aside and treated differently below. Its place is
  // taken by a second object for the first row, which did not itself store anything.
  const Ref<IRow> unstored = std::exchange(held.back(), getRow(things, oidOf(held[0])));
  const auto unplaced = createRow(things, {{}, {}, {}, {}, {}, point(0, 0)});
  const auto added = table(u"Added");
  std::vector<Ref<ISelectionSet>> selections;
  // One selection keeps ids and the other keeps rows. Both are made while the rolled-back rows
  // still exist.
  for (const auto type : {vornSelectionTypeIDs, vornSelectionTypeRows})
    check(things->Select(nullptr, type, vornSelectionOptionAll, nullptr, selections.emplace_back().out()));
  EXPECT_EQ(transactions->AbortTransaction(), S_OK);

  const auto seen = seenElsewhere(u"Things");
  // Eight new rows would take over the ids of the lost ones if those were given out again, and the
  // held objects would then act on the colleague's rows.
  for (int i = 0; i < 8; ++i) insert(seen, {});
  newTable(elsewhere_, u"Yours", newFields({newField(u"OBJECTID", vornFieldTypeOID)}));
  // Only the row inserted before the transaction is left of each selection.
  for (const auto& selection : selections) EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 1);
  for (const Ref<IRow>& row : held) {
    EXPECT_EQ(owned->CreateRelationship(query<IObject>(row).get(), query<IObject>(owner).get(), nullptr),
              error::RowNotFound);
    setValue(row, kCode, u"mine");
    // The second call shows that the object does not treat itself as new after the first refusal
    // and insert its row after all.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(row->Store(), error::RowNotFound);
    EXPECT_EQ(row->Delete(), error::RowNotFound);
    const auto set = setOf(Rows{row});
    EXPECT_EQ(query<IRowEdit>(row)->DeleteRowSet(set.get()), error::RowNotFound);
    const auto writer = query<ITableWrite>(things);
    EXPECT_EQ(writer->WriteSet(set.get()), error::RowNotFound);
    EXPECT_EQ(writer->MoveSet(set.get(), vectorOf(1, 0).get()), error::RowNotFound);
    EXPECT_EQ(writer->DeleteSet(set.get()), error::RowNotFound);
  }
  // This row never was in the table, so the rollback took nothing from it and it can still be
  // stored. It makes ten with the first row and the eight from elsewhere.
  EXPECT_EQ(unstored->Store(), S_OK) << lastError();
  EXPECT_EQ(count(things), 10);
  // Moving a row that was created but not stored inserts it, which makes eleven.
  EXPECT_EQ(move({unplaced}, 1), S_OK) << lastError();
  EXPECT_EQ(count(things), 11);

  int64_t rows = 0;
  // The table object must not come to stand for the colleague's table, which was created after the
  // rollback. The last line shows that Yours was not deleted.
  EXPECT_EQ(added->RowCount(nullptr, &rows), error::TableNotFound);
  EXPECT_EQ(query<IDataset>(added)->Delete(), error::TableNotFound);
  EXPECT_EQ(count(openTable(workspace, u"Yours")), 0);
}

// Also if only a part of a change was taken back.
TEST_P(HeldEditsTest, NoOtherRowGetsTheIdOfOneFromAChangeThatWasTakenBack) {
  const auto changes = query<IWorkspaceAtomicChanges>(workspace);
  const auto things = table(u"Things"), seen = seenElsewhere(u"Things");
  for (const bool isPart : {false, true}) {
    // With an outer change, only the inner one is rolled back and the outer one is committed. The
    // id must stay used up in that case too.
    if (isPart) check(changes->BeginChange());
    check(changes->BeginChange());
    const auto row = getRow(things, insert(things, {}));
    check(changes->RollBackChange());
    if (isPart) check(changes->CommitChange());
    const int64_t other = insert(seen, {});
    // If the colleague's row had got the same id, this call would delete it. It has to fail, and
    // the next line checks that the other row is still there.
    EXPECT_EQ(row->Delete(), error::RowNotFound) << isPart;
    EXPECT_TRUE(getRow(seen, other)) << isPart;
  }
}

INSTANTIATE_TEST_SUITE_P(, HeldEditsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& test) {
                           return test.param == CLSID_LocalWorkspaceFactory ? "Local" : "Folder";
                         });

}  // namespace
}  // namespace vorn::stored
