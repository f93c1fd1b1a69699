// A row object that a client holds while changes are taken back behind it.
#include <functional>

#include <vorn/selections.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>

#include "feature_edits/edited_classes.h"
#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "storage/listeners.h"

namespace vorn::stored {
namespace {

// How a change is taken back.
enum class Way : uint8_t { Undo, AbortOperation, AbortTransaction };

// The kind is the id of the workspace factory that the fixture base is built with, and the name
// becomes the suffix of the test's name.
struct Case {
  const char* name;
  Guid kind;
  Way way;
};

// Runs each test once per way of taking changes back. The tests keep row objects across takeBack
// and use them again afterwards, so what counts is how the state inside such an object is
// reconciled with the table.
class HeldRowsTest : public EditedClassesTest, public testing::WithParamInterface<Case> {
 protected:
  HeldRowsTest() : EditedClassesTest(GetParam().kind) {}

  // Only a transaction works without an edit session. In that case startEditing, save and the
  // operation calls in operate do nothing, so the same test body serves all three ways.
  bool isEditing() const { return GetParam().way != Way::AbortTransaction; }
  void startEditing() const {
    if (isEditing()) check(session->StartEditing());
  }
  void save() const {
    if (isEditing()) check(session->StopEditing(VARIANT_TRUE));
  }
  // Wraps a change that is meant to stay. Without an edit session the change runs bare, outside
  // any transaction, and is therefore in effect at once.
  template <class Change>
  void operate(Change&& change) const {
    if (isEditing()) check(session->StartEditOperation());
    change();
    if (isEditing()) check(session->StopEditOperation());
  }

  // Makes a change that must succeed, and takes it back.
  template <class Change>
  void takeBack(Change&& change) {
    // With Undo or AbortOperation an edit session must already be open, so startEditing has to
    // come before the first takeBack.
    const Way way = GetParam().way;
    check(way == Way::AbortTransaction ? query<ITransactions>(workspace)->StartTransaction()
                                       : session->StartEditOperation());
    change();
    if (way == Way::AbortTransaction) return check(query<ITransactions>(workspace)->AbortTransaction());
    if (way == Way::AbortOperation) return check(session->AbortEditOperation());
    // An undo works on a finished operation, so the operation is stopped first. An abort, by
    // contrast, ends the open one.
    check(session->StopEditOperation());
    check(session->UndoEditOperation());
  }
  // Adds up areas for shapes that offer IArea and lengths for the others, which must then be
  // curves. Point tables do not fit here.
  static double sizeOfAll(const Ref<ITable>& table) {
    double size = 0;
    const auto rows = search(table);
    while (const auto row = next(rows)) {
      const auto shape = shapeOf(row);
      size += query<IArea>(shape) ? ask(*query<IArea>(shape), &IArea::get_Area)
                                  : ask(*query<ICurve>(shape), &ICurve::get_Length);
    }
    return size;
  }
  // The new rows go to a set that is dropped, because the tests judge the result by the whole
  // table. A failed assertion leaves only this helper, and the calling test goes on.
  static void split(const Ref<IFeature>& feature, const Ref<IGeometry>& splitter, bool keepsSource) {
    Ref<ISet> created;
    const auto edit = query<IFeatureEdit3>(feature);
    ASSERT_EQ(keepsSource ? edit->SplitWithAttributes(splitter.get(), created.out())
                          : edit->Split(splitter.get(), created.out()),
              S_OK)
        << lastError();
  }
  // Moves along x only. The row itself supplies the edit interface and is also the single member
  // of the set, so the held object is the one that gets moved and stored.
  static void move(const Ref<IRow>& row, double dx) {
    const auto set = setOf(Rows{row});
    ASSERT_EQ(query<IFeatureEdit>(row)->MoveRowSet(set.get(), vectorOf(dx, 0).get()), S_OK) << lastError();
  }

  const Ref<IWorkspaceEdit> session = query<IWorkspaceEdit>(workspace);
};

// The pipe runs from 0 to 10. It is cut at 3, restored, and cut at 5. If the held object still had
// a piece of the first cut, 3 or 7 long, the pieces of the second cut could not add up to 10.
TEST_P(HeldRowsTest, ASecondSplitDividesTheWholeShape) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline), lots = features(u"Lots", vornGeometryPolygon);
  for (const bool keepsSource : {false, true}) {
    const auto pipe = place(pipes, line({{0, 0}, {10, 0}}));
    const auto lot = place(lots, polygon(square(0, 0, 10)));
    startEditing();
    takeBack([&] {
      split(pipe, point(3, 0), keepsSource);
      // The cutting line starts below the square and ends above it, from -1 to 11, so that it
      // crosses the lot completely.
      split(lot, line({{3, -1}, {3, 11}}), keepsSource);
    });
    operate([&] {
      split(pipe, point(5, 0), keepsSource);
      split(lot, line({{5, -1}, {5, 11}}), keepsSource);
    });
    // Ends the session within the loop, since the next pass starts its own.
    save();
  }
  // Both passes leave their pieces in the tables: two pipes of length 10 make 20, and two lots of
  // 10 by 10 make 200.
  EXPECT_NEAR(sizeOfAll(pipes), 20, .01);
  EXPECT_NEAR(sizeOfAll(lots), 200, .01);
}

// The first move must leave no trace: 0 + 10 gives 10, where a start from the shape that was taken
// back would give 20.
TEST_P(HeldRowsTest, ASecondMoveStartsAtTheStoredPlace) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), deleted = place(poles, point(0, 1));
  startEditing();
  takeBack([&] {
    move(pole, 10);
    // This object has seen its own row deleted. After the deletion is taken back it must be usable
    // again, and the move below brings it from (0, 1) to (20, 1).
    check(deleted->Delete());
  });
  operate([&] {
    move(pole, 10);
    move(deleted, 20);
  });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{10, 0}}));
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 2))), (Points{{20, 1}}));
}

TEST_P(HeldRowsTest, AMoveKeepsANewShapeInPlaceOfOneThatWasTakenBack) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0));
  startEditing();
  takeBack([&] { move(pole, 10); });
  // Replaces the shape in the row object only, without a Store. The move has to start from this
  // shape and write it: 50 + 5 = 55. Going back to the stored place would give 5 and lose the
  // client's shape.
  check(pole->putref_Shape(point(50, 0).get()));
  operate([&] { move(pole, 5); });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{55, 0}}));
}

// Storing 1/3 lets the table round the coordinate, so the stored shape differs from the one the
// object was given. This difference must not be mistaken for a change taken back. The new shape at
// 5 then moves by 10 to 15.
TEST_P(HeldRowsTest, AShapeThatTheTableHasSnappedCanBeReplacedAndMoved) {
  const auto poles = features(u"Poles", vornGeometryPoint, kWebMercator);
  const auto pole = place(poles, point(0, 0));
  startEditing();
  operate([&] {
    check(query<IPoint>(shapeOf(pole))->PutCoords(1. / 3, 0));
    EXPECT_EQ(pole->Store(), S_OK) << lastError();
    check(pole->putref_Shape(point(5, 0).get()));
    move(pole, 10);
  });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{15, 0}}));
}

TEST_P(HeldRowsTest, AStoreFailsIfWhatTheRowObjectHasStoredWasTakenBack) {
  // AddField appends, so the blob's index follows from the columns the class already has. It must
  // be adapted if the fixture's columns change.
  constexpr int32_t kPhoto = kFriend + 2;
  const auto poles = features(u"Poles", vornGeometryPoint);
  check(poles->AddField(newField(u"Photo", vornFieldTypeBlob).get()));
  const auto photo = create<IByteBufferStream>(CLSID_MemoryStream);
  // Writes through the table instead of through the row's own Store. Both routes must refuse a row
  // object that is out of date.
  const auto writeSet = [&](const Ref<IRow>& row) {
    return query<ITableWrite>(poles)->WriteSet(setOf(Rows{row}).get());
  };
  // The ways in which a row object can come to hold something the table has stored. Each entry is
  // applied to a row of its own, and its name shows up in the trace of a failure.
  const std::pair<const char*, std::function<void(const Ref<IFeature>&)>> writes[] = {
      {"value",
       [](const auto& pole) {
         setValue(pole, kCode, u"new");
         check(pole->Store());
       }},
      {"blob",
       [&](const auto& pole) {
         check(photo->ImportFromMemory("photo", 5));
         setValue(pole, kPhoto, Variant(photo));
         check(pole->Store());
       }},
      {"new shape",
       [](const auto& pole) {
         check(pole->putref_Shape(point(7, 0).get()));
         check(pole->Store());
       }},
      {"no shape",
       [](const auto& pole) {
         check(pole->putref_Shape(nullptr));
         check(pole->Store());
       }},
      {"shape that was changed in place",
       [](const auto& pole) {
         check(query<IPoint>(shapeOf(pole))->PutCoords(7, 0));
         check(pole->Store());
       }},
      {"move", [](const auto& pole) { move(pole, 10); }},
      {"set of rows",
       [&](const auto& pole) {
         setValue(pole, kCode, u"new");
         check(writeSet(pole));
       }},
  };
  std::vector<Ref<IFeature>> rows;
  // All rows start alike, at (1, 2) and with no code, so one pair of expectations fits whichever
  // write was taken back.
  for (size_t i = 0; i < std::size(writes); ++i) rows.push_back(place(poles, point(1, 2)));
  startEditing();
  takeBack([&] {
    for (size_t i = 0; i < rows.size(); ++i) writes[i].second(rows[i]);
  });
  operate([&] {
    for (size_t i = 0; i < rows.size(); ++i) {
      SCOPED_TRACE(writes[i].first);
      // Nothing was set since the take-back, yet the store must fail: the object still carries
      // values that the table no longer has.
      EXPECT_EQ(rows[i]->Store(), error::RowNotFound);
      EXPECT_EQ(writeSet(rows[i]), error::RowNotFound);
      // Setting another field does not bring the object up to date. If the store succeeded, the
      // row would mix the new value with an object state that was undone.
      setValue(rows[i], kRef, u"r");
      EXPECT_EQ(rows[i]->Store(), error::RowNotFound) << "until the row is read again";
      // A newly read row shows the restored values and can be stored, which proves that the row
      // exists and only the old object is refused.
      const auto again = query<IFeature>(getRow(poles, oidOf(rows[i])));
      EXPECT_EQ(valueOf(again, kCode).vt, VT_NULL);
      EXPECT_EQ(pointsOf(shapeOf(again)), (Points{{1, 2}}));
      setValue(again, kRef, u"s");
      EXPECT_EQ(again->Store(), S_OK) << lastError();
    }
  });
  save();
  for (const auto& row : rowsOf(poles)) {
    // Finding "s" everywhere also shows that the refused stores, which carried "r", did not get
    // through later.
    EXPECT_TRUE(equalValues(valueOf(row, kRef), Variant(u"s")));
  }
}

// Store compares the stored values with those of the row object. They may differ although nothing was taken back: the
// table rounds some values and computes others, and the client reuses its blob and its timestamp for the next row.
TEST_P(HeldRowsTest, RowsThatAnUndoHasNotTouchedCanBeStored) {
  constexpr int32_t kFirst = kFriend + 1;
  const auto bytes = create<IByteBufferStream>(CLSID_MemoryStream);
  check(bytes->ImportFromMemory("bytes", 5));
  const auto time = create<ITimestampOffset>(CLSID_TimestampOffset);
  check(time->put_DateValue(45000.123456789));
  // Values that may come back different from what was set. For example, .1 becomes about
  // 0.1000000015 as a single, 1e15 is a double given to an integer field, and the last date lies
  // about ten microseconds before 12:15.
  const std::pair<vornFieldType, Variant> values[] = {
      {vornFieldTypeSingle, Variant(.1)},       {vornFieldTypeDate, Variant::ofDate(45000.123456789)},
      {vornFieldTypeBlob, Variant(bytes)},      {vornFieldTypeTimestampOffset, Variant(time)},
      {vornFieldTypeDouble, Variant::null()},   {vornFieldTypeGUID, Variant(u"{D2A94E71-58C3-4B0F-8E16-7F3B92C05DA4}")},
      {vornFieldTypeBigInteger, Variant(1e15)}, {vornFieldTypeDate, Variant::ofDate(45000.510416666555)},
  };
  const auto lots = features(u"Lots", vornGeometryPolygon, kWebMercator);
  for (size_t i = 0; i < std::size(values); ++i)
    check(lots->AddField(newField((u"F" + toUtf16(std::to_string(i))).c_str(), values[i].first).get()));
  // Nothing below sets these two fields, so the row object cannot know in advance what they hold
  // after a store.
  for (const char16_t* measure : {u"Shape_Length", u"Shape_Area"})
    check(lots->AddField(newField(measure, vornFieldTypeDouble).get()));
  const auto lot = place(lots, polygon(square(0, 0, 10))), other = place(lots, polygon(square(20, 0, 10)));
  startEditing();
  operate([&] {
    check(lot->putref_Shape(polygon(square(0, 0, 5)).get()));
    const WKSPoint corner{1. / 3, 7};  // not on the table's grid
    // Adds the corner to the shape that the row already holds, so the store has to round a shape
    // that was changed in place.
    check(query<IPointCollection>(shapeOf(lot))->AddWKSPoints(1, &corner));
    for (size_t i = 0; i < std::size(values); ++i)
      setValue(lot, kFirst + 1 + static_cast<int32_t>(i), values[i].second);
    ASSERT_EQ(lot->Store(), S_OK) << lastError();
  });
  // Both objects were handed to the row before its store. Changing them now makes the client's
  // copies differ from the stored values, though the row was not undone.
  check(bytes->ImportFromMemory("others", 6));
  check(time->put_DateValue(1));
  // Takes back a change of another row. This makes the following store check its row without there
  // being a real conflict.
  takeBack([&] { check(other->Delete()); });
  operate([&] {
    setValue(lot, kCode, u"mine");
    EXPECT_EQ(lot->Store(), S_OK) << lastError();
  });
  save();
  EXPECT_TRUE(equalValues(valueOf(getRow(lots, 1), kCode), Variant(u"mine")));
}

TEST_P(HeldRowsTest, ARowWhoseDeletionWasTakenBackCanBeWrittenInEveryWay) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0));
  // The set is built once and holds the same row object in every pass, so the object goes through
  // all the deletions and restorations.
  const auto set = setOf(Rows{pole});
  const std::function<HRESULT()> writes[] = {
      [&] { return pole->Store(); },
      [&] { return query<ITableWrite>(poles)->WriteSet(set.get()); },
      [&] { return query<ITableWrite>(poles)->MoveSet(set.get(), vectorOf(1, 0).get()); },
      [&] {
        Ref<ICursor> cursor;
        check(poles->Insert(VARIANT_FALSE, cursor.out()));
        // Inserting adds a new row with the values of the given one. This is why the table ends
        // with two rows, while the other three ways write to the existing row.
        return cursor->InsertRow(pole.get(), Variant().out());
      },
  };
  startEditing();
  for (const auto& write : writes) {
    takeBack([&] { check(pole->Delete()); });
    operate([&] { EXPECT_EQ(write(), S_OK) << (&write - writes) << lastError(); });
  }
  save();
  EXPECT_EQ(count(poles), 2);
}

// Two objects stand for row 1. The first stores "old", the second "newer". When the first then
// stores only another field, "newer" survives, so a store writes just what was changed.
TEST_P(HeldRowsTest, AStoreNeverReplacesNewerValuesOfOthersByOldOnes) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), same = query<IFeature>(getRow(poles, 1)),
             other = place(poles, point(0, 1));
  const auto write = [](const Ref<IFeature>& row, const char16_t* code) {
    setValue(row, kCode, code);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  };
  startEditing();
  operate([&] {
    write(pole, u"old");
    write(same, u"newer");
    setValue(pole, kRef, u"r");
    EXPECT_EQ(pole->Store(), S_OK) << lastError();
  });
  takeBack([&] { write(other, u"x"); });
  // Only the other pole was taken back, but the held "old" no longer matches the stored "newer".
  // The store cannot tell this from an undone change and refuses, rather than risk writing the old
  // value.
  operate([&] { EXPECT_EQ(pole->Store(), error::RowNotFound); });
  save();
  EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), kCode), Variant(u"newer")));
  EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), kRef), Variant(u"r")));
}

TEST_P(HeldRowsTest, ASelectionKeepsTheRowsOfATableThatWasRenamed) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 3; ++i) place(poles, point(i, 0));
  // Both folder cases use an edit session, so this test runs only in the local workspace.
  if (isEditing() && GetParam().kind == CLSID_FolderWorkspaceFactory) GTEST_SKIP() << "it refuses to rename the table";
  Ref<ISelectionSet> selection;
  check(poles->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  startEditing();
  takeBack([&] {
    check(query<IDataset>(poles)->Rename(BString(u"Masts")));
    check(getRow(poles, 2)->Delete());
    // Within the change the selection already leaves out the deleted row, under the table's new
    // name. After the take-back it must count all three again.
    EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 2);
  });
  EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 3);
  save();
}

TEST_P(HeldRowsTest, AFailedEditOfASetLeavesItsRowsAndTheSetUnchanged) {
  const auto poles = features(u"Poles", vornGeometryPoint), wells = features(u"Wells", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), missing = place(wells, point(0, 0));
  // Deletes the well through a second row object, so the held one is not told. The deletion comes
  // before the session and is not taken back.
  check(getRow(wells, 1)->Delete());
  const auto set = setOf(Rows{pole, missing});
  startEditing();
  operate([&] {
    // The valid pole comes first in the set, so an edit that worked row by row and stopped at the
    // error would already have moved it.
    EXPECT_EQ(query<IFeatureEdit>(pole)->MoveRowSet(set.get(), vectorOf(10, 0).get()), error::RowNotFound);
    EXPECT_EQ(query<IFeatureEdit>(pole)->RotateRowSet(set.get(), point(5, 5).get(), 1), error::RowNotFound);
    EXPECT_EQ(query<IFeatureEdit>(missing)->DeleteRowSet(set.get()), error::RowNotFound);
    EXPECT_EQ(ask(*set, &ISet::get_Count), 2);

    Ref<IRow> added;
    check(poles->CreateRow(added.out()));
    check(query<IFeature>(added)->putref_Shape(point(3, 3).get()));
    // The same with a row that is not stored yet. Its later store must write (3, 3) and not the
    // (13, 3) of the failed move.
    const auto withNew = setOf(Rows{added, missing});
    EXPECT_EQ(query<IFeatureEdit>(pole)->MoveRowSet(withNew.get(), vectorOf(10, 0).get()), error::RowNotFound);
    EXPECT_EQ(added->Store(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(added)))), (Points{{3, 3}}));
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{0, 0}}));
    EXPECT_EQ(pole->Store(), S_OK) << lastError();
    // One successful move ends at 10. Any remainder of the failed move or rotation in the object
    // would show up in this result.
    move(pole, 10);
  });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{10, 0}}));
}

TEST_P(HeldRowsTest, ASetMayHoldARowTwice) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 3; ++i) place(poles, point(0, 0));
  // Reads the row twice, so the set holds two separate objects with one id. Duplicates must be
  // found by id and not by object.
  const auto twice = [&](int64_t id) { return setOf(Rows{getRow(poles, id), getRow(poles, id)}); };
  startEditing();
  operate([&] {
    const auto rows = twice(1);
    std::string events;
    const RowListener listener(poles, [&](char event, IObject& row) {
      events += event + std::to_string(oidOf(query<IRow>(Ref<IObject>(&row))));
    });
    // Row 3 only lends its edit interface. It is not in the set and must be the one row left at
    // the end.
    EXPECT_EQ(query<IRowEdit>(getRow(poles, 3))->DeleteRowSet(rows.get()), S_OK) << lastError();
    EXPECT_EQ(query<ITableWrite>(poles)->DeleteSet(twice(2).get()), S_OK) << lastError();
    // One event for each deleted row, although each was listed twice.
    EXPECT_EQ(events, "-1-2");
  });
  save();
  EXPECT_EQ(oidsOf(search(poles)), (std::vector<int64_t>{3}));
}

// The folder workspace is paired only with the two ways that use an edit session. The empty prefix
// leaves the names of the suite and the case.
INSTANTIATE_TEST_SUITE_P(, HeldRowsTest,
                         testing::Values(Case{"Undo", CLSID_LocalWorkspaceFactory, Way::Undo},
                                         Case{"AbortedOperation", CLSID_LocalWorkspaceFactory, Way::AbortOperation},
                                         Case{"AbortedTransaction", CLSID_LocalWorkspaceFactory, Way::AbortTransaction},
                                         Case{"UndoInFolder", CLSID_FolderWorkspaceFactory, Way::Undo},
                                         Case{"AbortedOperationInFolder", CLSID_FolderWorkspaceFactory,
                                              Way::AbortOperation}),
                         [](const auto& test) { return test.param.name; });

}  // namespace
}  // namespace vorn::stored
