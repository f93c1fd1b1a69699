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

struct Case {
  const char* name;
  Guid kind;
  Way way;
};

class HeldRowsTest : public EditedClassesTest, public testing::WithParamInterface<Case> {
 protected:
  HeldRowsTest() : EditedClassesTest(GetParam().kind) {}

  bool isEditing() const { return GetParam().way != Way::AbortTransaction; }
  void startEditing() const {
    if (isEditing()) check(session->StartEditing());
  }
  void save() const {
    if (isEditing()) check(session->StopEditing(VARIANT_TRUE));
  }
  template <class Change>
  void operate(Change&& change) const {
    if (isEditing()) check(session->StartEditOperation());
    change();
    if (isEditing()) check(session->StopEditOperation());
  }

  // Makes a change that must succeed, and takes it back.
  template <class Change>
  void takeBack(Change&& change) {
    const Way way = GetParam().way;
    check(way == Way::AbortTransaction ? query<ITransactions>(workspace)->StartTransaction()
                                       : session->StartEditOperation());
    change();
    if (way == Way::AbortTransaction) return check(query<ITransactions>(workspace)->AbortTransaction());
    if (way == Way::AbortOperation) return check(session->AbortEditOperation());
    check(session->StopEditOperation());
    check(session->UndoEditOperation());
  }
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
  static void split(const Ref<IFeature>& feature, const Ref<IGeometry>& splitter, bool keepsSource) {
    Ref<ISet> created;
    const auto edit = query<IFeatureEdit3>(feature);
    ASSERT_EQ(keepsSource ? edit->SplitWithAttributes(splitter.get(), created.out())
                          : edit->Split(splitter.get(), created.out()),
              S_OK)
        << lastError();
  }
  static void move(const Ref<IRow>& row, double dx) {
    const auto set = setOf(Rows{row});
    ASSERT_EQ(query<IFeatureEdit>(row)->MoveRowSet(set.get(), vectorOf(dx, 0).get()), S_OK) << lastError();
  }

  const Ref<IWorkspaceEdit> session = query<IWorkspaceEdit>(workspace);
};

TEST_P(HeldRowsTest, ASecondSplitDividesTheWholeShape) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline), lots = features(u"Lots", vornGeometryPolygon);
  for (const bool keepsSource : {false, true}) {
    const auto pipe = place(pipes, line({{0, 0}, {10, 0}}));
    const auto lot = place(lots, polygon(square(0, 0, 10)));
    startEditing();
    takeBack([&] {
      split(pipe, point(3, 0), keepsSource);
      split(lot, line({{3, -1}, {3, 11}}), keepsSource);
    });
    operate([&] {
      split(pipe, point(5, 0), keepsSource);
      split(lot, line({{5, -1}, {5, 11}}), keepsSource);
    });
    save();
  }
  EXPECT_NEAR(sizeOfAll(pipes), 20, .01);
  EXPECT_NEAR(sizeOfAll(lots), 200, .01);
}

TEST_P(HeldRowsTest, ASecondMoveStartsAtTheStoredPlace) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), deleted = place(poles, point(0, 1));
  startEditing();
  takeBack([&] {
    move(pole, 10);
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
  check(pole->putref_Shape(point(50, 0).get()));
  operate([&] { move(pole, 5); });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{55, 0}}));
}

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

TEST_P(HeldRowsTest, AStoreRepeatsTheValuesThatWereTakenBackButNoEdits) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), moved = place(poles, point(0, 1)), other = place(poles, point(0, 2));
  startEditing();
  takeBack([&] {
    setValue(pole, kCode, u"new");
    check(pole->Store());
    move(moved, 10);
    setValue(other, kCode, u"new");
    check(other->Store());
  });
  operate([&] {
    for (const auto& row : {pole, moved}) EXPECT_EQ(row->Store(), S_OK) << lastError();
    setValue(other, kRef, u"r");  // a newer change, so the row is otherwise as it is stored
    EXPECT_EQ(other->Store(), S_OK) << lastError();
  });
  save();
  EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), kCode), Variant(u"new")));
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 2))), (Points{{0, 1}}));
  EXPECT_EQ(pointsOf(shapeOf(moved)), (Points{{0, 1}}));
  EXPECT_EQ(valueOf(getRow(poles, 3), kCode).vt, VT_NULL);
  EXPECT_TRUE(equalValues(valueOf(getRow(poles, 3), kRef), Variant(u"r")));
}

// The loader reuses one object for all rows.
TEST_P(HeldRowsTest, AStoreRepeatsTheBlobOrTimestampThatWasStored) {
  constexpr int32_t kData = kFriend + 1;
  const auto stream = create<IByteBufferStream>(CLSID_MemoryStream);
  const auto time = create<ITimestampOffset>(CLSID_TimestampOffset);
  const struct {
    const char16_t* name;
    vornFieldType type;
    Ref<IUnknown> object;
    std::function<HRESULT(int)> fill;
  } cases[] = {{u"Photos", vornFieldTypeBlob, stream, [&](int i) { return stream->ImportFromMemory(&i, sizeof i); }},
               {u"Visits", vornFieldTypeTimestampOffset, time, [&](int i) { return time->put_DateValue(45000 + i); }}};
  for (const auto& each : cases) {
    const auto created = table(each.name, newField(u"Data", each.type));
    Rows rows;
    std::vector<Variant> expected;
    for (int i = 0; i < 3; ++i) rows.push_back(getRow(created, add(created)));
    startEditing();
    takeBack([&] {
      for (const Ref<IRow>& row : rows) {
        check(each.fill(static_cast<int>(expected.size())));
        expected.push_back(ownCopy(Variant(each.object)));
        setValue(row, kData, Variant(each.object));
        ASSERT_EQ(row->Store(), S_OK) << lastError();
      }
    });
    operate([&] {
      for (const Ref<IRow>& row : rows) EXPECT_EQ(row->Store(), S_OK) << lastError();
    });
    save();
    for (size_t i = 0; i < rows.size(); ++i)
      EXPECT_TRUE(equalValues(valueOf(getRow(created, oidOf(rows[i])), kData), expected[i])) << toUtf8(each.name) << i;
  }
}

TEST_P(HeldRowsTest, ARowWhoseDeletionWasTakenBackCanBeWrittenInEveryWay) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0));
  const auto set = setOf(Rows{pole});
  const std::function<HRESULT()> writes[] = {
      [&] { return pole->Store(); },
      [&] { return query<ITableWrite>(poles)->WriteSet(set.get()); },
      [&] { return query<ITableWrite>(poles)->MoveSet(set.get(), vectorOf(1, 0).get()); },
      [&] {
        Ref<ICursor> cursor;
        check(poles->Insert(VARIANT_FALSE, cursor.out()));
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

TEST_P(HeldRowsTest, AStoreRepeatsNothingThatOthersHaveReplaced) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), same = query<IFeature>(getRow(poles, 1)),
             other = place(poles, point(0, 1));
  const auto write = [](const Ref<IFeature>& row, const char16_t* code) {
    setValue(row, kCode, code);
    check(row->Store());
  };
  startEditing();
  for (const char16_t* newer : {u"newer", u"before"}) {
    operate([&] {
      write(pole, u"before");
      write(pole, u"old");
      write(same, newer);
    });
    takeBack([&] { write(other, u"x"); });
    operate([&] { EXPECT_EQ(pole->Store(), S_OK) << lastError(); });
    EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), kCode), Variant(newer)));
  }
  save();
}

TEST_P(HeldRowsTest, AStoreRepeatsNoValuesThatOthersHaveStored) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), same = query<IFeature>(getRow(poles, 1));
  const auto write = [](const Ref<IFeature>& row, int32_t field, const char16_t* value) {
    setValue(row, field, value);
    check(row->Store());
  };
  const auto elsewhere = query<ITransactions>(newWorkspace(folder.file("elsewhere.db")));
  startEditing();
  takeBack([&] {
    write(pole, kCode, u"mine");
    write(same, kCode, u"other");
    check(elsewhere->StartTransaction());
    check(elsewhere->AbortTransaction());  // any rollback lets row objects read their values again
    write(pole, kRef, u"r");
  });
  operate([&] { EXPECT_EQ(pole->Store(), S_OK) << lastError(); });
  save();
  EXPECT_EQ(valueOf(getRow(poles, 1), kCode).vt, VT_NULL);
  EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), kRef), Variant(u"r")));
}

TEST_P(HeldRowsTest, AStoreRepeatsTheChangesOfSeveralUndoneOperations) {
  if (GetParam().way != Way::Undo) GTEST_SKIP();
  const auto poles = features(u"Poles", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0));
  startEditing();
  for (const int32_t field : {kCode, kRef})
    operate([&] {
      setValue(pole, field, u"new");
      check(pole->Store());
    });
  for (int i = 0; i < 2; ++i) check(session->UndoEditOperation());
  operate([&] { EXPECT_EQ(pole->Store(), S_OK) << lastError(); });
  save();
  for (const int32_t field : {kCode, kRef}) {
    EXPECT_TRUE(equalValues(valueOf(getRow(poles, 1), field), Variant(u"new"))) << field;
  }
}

TEST_P(HeldRowsTest, ASelectionKeepsTheRowsOfATableThatWasRenamed) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 3; ++i) place(poles, point(i, 0));
  if (isEditing() && GetParam().kind == CLSID_FolderWorkspaceFactory) GTEST_SKIP() << "it refuses to rename the table";
  Ref<ISelectionSet> selection;
  check(poles->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  startEditing();
  takeBack([&] {
    check(query<IDataset>(poles)->Rename(BString(u"Masts")));
    check(getRow(poles, 2)->Delete());
    EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 2);
  });
  EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 3);
  save();
}

TEST_P(HeldRowsTest, PartsFollowFromTheStoredPlace) {
  const auto poles = features(u"Poles", vornGeometryPoint), lamps = features(u"Lamps", vornGeometryPoint);
  relate(u"Carries", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  const auto pole = place(poles, point(0, 0));
  place(lamps, point(0, 5), 1);
  const auto put = [&](double x) {
    check(pole->putref_Shape(point(x, 0).get()));
    EXPECT_EQ(pole->Store(), S_OK) << lastError();
  };
  startEditing();
  takeBack([&] { put(10); });
  operate([&] { put(20); });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(lamps, 1))), (Points{{20, 5}}));
}

TEST_P(HeldRowsTest, AFailedEditOfASetLeavesItsRowsAndTheSetUnchanged) {
  const auto poles = features(u"Poles", vornGeometryPoint), wells = features(u"Wells", vornGeometryPoint);
  const auto pole = place(poles, point(0, 0)), missing = place(wells, point(0, 0));
  check(getRow(wells, 1)->Delete());
  const auto set = setOf(Rows{pole, missing});
  startEditing();
  operate([&] {
    EXPECT_EQ(query<IFeatureEdit>(pole)->MoveRowSet(set.get(), vectorOf(10, 0).get()), error::RowNotFound);
    EXPECT_EQ(query<IFeatureEdit>(pole)->RotateRowSet(set.get(), point(5, 5).get(), 1), error::RowNotFound);
    EXPECT_EQ(query<IFeatureEdit>(missing)->DeleteRowSet(set.get()), error::RowNotFound);
    EXPECT_EQ(ask(*set, &ISet::get_Count), 2);

    Ref<IRow> added;
    check(poles->CreateRow(added.out()));
    check(query<IFeature>(added)->putref_Shape(point(3, 3).get()));
    const auto withNew = setOf(Rows{added, missing});
    EXPECT_EQ(query<IFeatureEdit>(pole)->MoveRowSet(withNew.get(), vectorOf(10, 0).get()), error::RowNotFound);
    EXPECT_EQ(added->Store(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, oidOf(added)))), (Points{{3, 3}}));
    EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{0, 0}}));
    EXPECT_EQ(pole->Store(), S_OK) << lastError();
    move(pole, 10);
  });
  save();
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{10, 0}}));
}

TEST_P(HeldRowsTest, ASetMayHoldARowTwice) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 3; ++i) place(poles, point(0, 0));
  const auto twice = [&](int64_t id) { return setOf(Rows{getRow(poles, id), getRow(poles, id)}); };
  startEditing();
  operate([&] {
    const auto rows = twice(1);
    std::string events;
    const RowListener listener(poles, [&](char event, IObject& row) {
      events += event + std::to_string(oidOf(query<IRow>(Ref<IObject>(&row))));
    });
    EXPECT_EQ(query<IRowEdit>(getRow(poles, 3))->DeleteRowSet(rows.get()), S_OK) << lastError();
    EXPECT_EQ(query<ITableWrite>(poles)->DeleteSet(twice(2).get()), S_OK) << lastError();
    EXPECT_EQ(events, "-1-2");
  });
  save();
  EXPECT_EQ(oidsOf(search(poles)), (std::vector<int64_t>{3}));
}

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
