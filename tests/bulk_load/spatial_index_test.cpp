// Loading fills the spatial index of an empty class at once.
#include <fmt/format.h>

#include <map>
#include <random>

#include <vorn/atomic_changes.h>
#include <vorn/edit_sessions.h>

#include "bulk_load/loading.h"
#include "framework/text/utf8.h"
#include "support/full_disk.h"

namespace vorn::stored {
namespace {

using Plots = std::map<int64_t, WKSEnvelope>;  // by ObjectID

// Loads squares through insert cursors, often into several classes at once, and checks that
// searches and the index agree with a model kept beside them. The model is a Plots map of the
// boxes that should exist. searched() asks through the workspace, where rows still held by a
// cursor must be found too, while seenByOthers() and expectSound() query the database file
// directly and so depend on what has been committed. Other tests bring in transactions, undo,
// triggers, a full disk and searches left open during a load.
class SpatialIndexTest : public LoadingTest {
 protected:
  Ref<ITable> newPlots(const char16_t* name) const {
    return newTable(workspace, name, newFields({idField(), newShapeField(u"Shape", vornGeometryPolygon)}));
  }
  // The index is named after the class's id, as vorn_shapes_12 for id 12.
  std::string indexOf(const std::string& table) const {
    return rowsIn(folder.file(), "SELECT 'vorn_shapes_' || ID FROM vorn_ObjectClasses WHERE Name = '" + table + "'")[0];
  }
  // The number is that of shapes rather than table rows, since a row without a shape has no entry.
  // Pending rows must be flushed first, as the query goes to the file and not through the
  // workspace.
  void expectSound(const std::string& table, size_t rows) const {
    const std::string index = indexOf(table);
    EXPECT_EQ(rowsIn(folder.file(), fmt::format("SELECT rtreecheck('{0}'); SELECT count(*) FROM {0}", index)),
              (std::vector<std::string>{std::to_string(rows), "ok"}));
  }
  // Searches the index through another connection. It holds whole numbers up to 2^24 exactly.
  Oids seenByOthers(const std::string& table, const WKSEnvelope& box) const {
    Oids oids;
    runAsOtherTool(folder.file(),
                   fmt::format("SELECT vorn$id FROM {} WHERE vorn$x1 >= {} AND vorn$y1 >= {} AND vorn$x0 <= {} AND "
                               "vorn$y0 <= {} ORDER BY 1",
                               indexOf(table), box.XMin, box.YMin, box.XMax, box.YMax),
                   [&](auto values) { oids.push_back(std::stoll(values[0])); });
    return oids;
  }

  // The fixed seed gives the same sequence in each run, so a failure traced by round and step can
  // be repeated.
  std::mt19937 random{1};
  // Whole numbers below 100,000; with sides of at most 20,000 added, they stay far under 2^24, so
  // boxes from the index can be compared with the model exactly.
  double coordinate() { return random() % 100'000; }
};

Oids meeting(const WKSEnvelope& box, const Plots& plots) {
  Oids oids;
  for (const auto& [oid, plot] : plots)
    if (box.Intersects(plot)) oids.push_back(oid);
  return oids;
}
// Comparing with the boxes of the model is enough since the plots are squares parallel to the
// axes: shape and envelope are the same.
Oids searched(const Ref<ITable>& table, const WKSEnvelope& box) {
  return sorted(
      oidsOf(search(table, lying(vornSpatialRelIntersects, envelope(box.XMin, box.YMin, box.XMax, box.YMax)))));
}

TEST_F(SpatialIndexTest, SearchesStayRightWhileClassesAreLoaded) {
  constexpr int kRounds = 12;
  for (int round = 0; round < kRounds; ++round) {
    const std::string names[] = {fmt::format("A{}", round), fmt::format("B{}", round)};
    // While rows is what a search in this workspace must find, including what the cursors hold
    // back, committed is what another connection may see.
    struct {
      Ref<ITable> table;
      Ref<ICursor> cursor;
      Plots rows, committed;
    } classes[2];
    for (size_t i = 0; i < 2; ++i) {
      const std::u16string name = toUtf16(names[i]);
      classes[i].table = newPlots(name.c_str());
      classes[i].cursor = openInsert(classes[i].table);
    }
    const bool inLoadMode = round % 2;
    std::optional<LoadMode> loading;
    if (inLoadMode) loading.emplace(classes[0].table.get());
    for (int step = 0; step < 12; ++step) {
      auto& [table, cursor, rows, committed] = classes[random() % 2];
      const double x = coordinate(), y = coordinate();
      const WKSEnvelope box{x, y, x + coordinate(), y + coordinate()};
      SCOPED_TRACE(testing::Message() << "round " << round << ", step " << step);
      // A commit covers the workspace, so the rows pending for both classes become visible, not
      // just those of the one flushed.
      const auto commit = [&] {
        for (auto& each : classes) each.committed = each.rows;
      };
      switch (random() % 8) {
        case 0:
          EXPECT_EQ(searched(table, box), meeting(box, rows));
          break;
        case 1: {  // also commits
          const auto filter = lying(vornSpatialRelIntersects, envelope(box.XMin, box.YMin, box.XMax, box.YMax));
          ASSERT_EQ(table->DeleteSearchedRows(filter.get()), S_OK) << lastError();
          for (const int64_t oid : meeting(box, rows)) rows.erase(oid);
          commit();
          break;
        }
        case 2: {  // a clause that names the index, in any case
          // The first 12 characters, vorn_shapes_, are cut off and written again in another case.
          // The count includes pending rows, so naming the index has to bring its entries up to
          // date.
          const auto filter = where(u"OBJECTID IN (SELECT vorn$id FROM Vorn_Shapes_" +
                                    toUtf16(indexOf(names[&rows == &classes[1].rows]).substr(12)) + u")");
          EXPECT_EQ(count(table, filter), std::ssize(rows));
          break;
        }
        case 3:
          if (inLoadMode && &rows == &classes[0].rows) break;  // its cursor leaves the rows to the end of load mode
          ASSERT_TRUE(succeeded(cursor->Flush())) << lastError();
          commit();
          break;
        default: {
          const auto buffer = ask(*table, &ITable::CreateRowBuffer);
          // Rows at which left is a multiple of 30 have no shape: 60 gives two of them, 50 one and
          // 1 none. They are inserted but not entered in the model.
          for (int left = std::array{1, 50, 60, 3000}[random() % 4]; left; --left) {
            // About one plot in fifty may have a side of up to 20,000, the others at most 100, so
            // small and large boxes mix in one index.
            const double west = coordinate(), south = coordinate(),
                         size = 1 + random() % (random() % 50 ? 100 : 20'000);
            setValue(buffer, 1, left % 30 ? Variant(polygon(square(west, south, size))) : Variant::null());
            Variant oid;
            ASSERT_EQ(cursor->InsertRow(buffer.get(), oid.out()), S_OK) << lastError();
            if (left % 30) rows[oid.lVal] = {west, south, west + size, south + size};
          }
        }
      }
      EXPECT_EQ(seenByOthers(names[&rows == &classes[1].rows], box), meeting(box, committed));
    }
    if (loading) loading->finish();
    for (size_t i = 0; i < 2; ++i) {
      ASSERT_TRUE(succeeded(classes[i].cursor->Flush())) << lastError();
      expectSound(names[i], classes[i].rows.size());
      const WKSEnvelope quarter{0, 0, 5e4, 5e4};
      EXPECT_EQ(seenByOthers(names[i], quarter), meeting(quarter, classes[i].rows));
    }
  }
}

// The changes are nested in a transaction, an edit session or nothing, and any of them may be taken back.
TEST_F(SpatialIndexTest, SearchesStayRightWhileChangesLoadClasses) {
  enum Outer { Nothing, Transaction, Session };
  const auto transactions = query<ITransactions>(workspace);
  const auto changes = query<IWorkspaceAtomicChanges>(workspace);
  const auto edit = query<IWorkspaceEdit>(workspace);
  for (int round = 0; round < 60 && !HasFailure(); ++round) {
    const std::string names[] = {fmt::format("A{}", round), fmt::format("B{}", round)};
    const Ref<ITable> tables[] = {newPlots(toUtf16(names[0]).c_str()), newPlots(toUtf16(names[1]).c_str())};
    const Ref<ICursor> cursors[] = {openInsert(tables[0]), openInsert(tables[1])};
    using State = std::array<Plots, 2>;
    // The expected state is copied before each level or operation begins, so that taking one back
    // means restoring the last copy.
    State now;
    std::vector<State> operations, levels;  // before each of them
    const auto outer = static_cast<Outer>(round % 3);
    if (outer == Transaction) check(transactions->StartTransaction());
    if (outer == Session) check(edit->StartEditing());
    // Committing an inner level keeps now as it is: the changes pass to the level around it and
    // may still be lost with that one.
    const auto endLevel = [&](bool isKept) {
      check(isKept ? changes->CommitChange() : changes->RollBackChange());
      if (!isKept) now = levels.back();
      levels.pop_back();
    };
    for (int step = 0; step < 15; ++step) {
      SCOPED_TRACE(testing::Message() << "round " << round << ", step " << step);
      const size_t which = random() % 2;
      const Ref<ITable>& table = tables[which];
      Plots& rows = now[which];
      const double x = coordinate(), y = coordinate();
      const WKSEnvelope box{x, y, x + coordinate(), y + coordinate()};
      const auto newPlot = [&](const auto& insertShape) {
        const double west = coordinate(), south = coordinate(), size = 1 + random() % 100;
        rows[insertShape(polygon(square(west, south, size)))] = {west, south, west + size, south + size};
      };
      switch (random() % 10) {
        case 0:
          EXPECT_EQ(searched(table, box), meeting(box, rows));
          break;
        case 1:
          check(table->DeleteSearchedRows(
              lying(vornSpatialRelIntersects, envelope(box.XMin, box.YMin, box.XMax, box.YMax)).get()));
          for (const int64_t oid : meeting(box, rows)) rows.erase(oid);
          break;
        case 2:
          newPlot([&](const auto& shape) {
            const auto row = createRow(table, {{}, shape});
            check(row->Store());
            return oidOf(row);
          });
          break;
        case 3:
          if (rows.empty()) break;
          newPlot([&](const auto& shape) {
            const int64_t oid = rows.begin()->first;
            const auto row = getRow(table, oid);
            setValue(row, 1, shape);
            check(random() % 2 ? row->Store()
                               : table->UpdateSearchedRows(among({oid}).get(), newBuffer(table, {{}, shape}).get()));
            return oid;
          });
          break;
        case 4:
          levels.push_back(now);
          check(changes->BeginChange());
          break;
        case 5:
          if (!levels.empty()) endLevel(random() % 2);
          break;
        case 6:  // an edit operation, or the undo of one
          // Operations are started or undone only outside of change levels, so the two stacks need
          // not be unwound together.
          if (outer != Session || !levels.empty()) break;
          if (!operations.empty() && random() % 2) {
            check(edit->UndoEditOperation());
            now = operations.back();
            operations.pop_back();
          } else {
            // The copy is from before the operation, and what is written after its stop counts as
            // part of it: with 3 plots now and 60 loaded later, undoing leads back to 3.
            operations.push_back(now);
            check(edit->StartEditOperation());
            check(edit->StopEditOperation());  // later writes belong to it, too
          }
          break;
        default:
          // The cursors stay open across levels and operations, so rows they still hold must be
          // counted to the level in which they were inserted.
          for (int left = std::array{1, 60, 300}[random() % 3]; left; --left)
            newPlot([&](const auto& shape) {
              Variant oid;
              check(cursors[which]->InsertRow(newBuffer(table, {{}, shape}).get(), oid.out()));
              return oid.lVal;
            });
      }
    }
    while (!levels.empty()) endLevel(random() % 4);
    const bool isKept = random() % 4;
    if (outer == Transaction) check(isKept ? transactions->CommitTransaction() : transactions->AbortTransaction());
    if (outer == Session) check(edit->StopEditing(isKept ? VARIANT_TRUE : VARIANT_FALSE));
    // The tables were made before the outer transaction or session, so taking it back leaves them
    // there but empty.
    if (outer != Nothing && !isKept) now = {};
    for (size_t i = 0; i < 2; ++i) {
      ASSERT_TRUE(succeeded(cursors[i]->Flush())) << lastError();
      expectSound(names[i], now[i].size());
      Plots indexed;
      runAsOtherTool(folder.file(), "SELECT vorn$id, vorn$x0, vorn$y0, vorn$x1, vorn$y1 FROM " + indexOf(names[i]),
                     [&](auto values) {
                       indexed[std::stoll(values[0])] = {std::stod(values[1]), std::stod(values[2]),
                                                         std::stod(values[3]), std::stod(values[4])};
                     });
      const auto sides = [](const auto& entry) {
        const auto& [oid, plot] = entry;
        return std::tuple(oid, plot.XMin, plot.YMin, plot.XMax, plot.YMax);
      };
      // Compares all four sides of each entry, which also shows a box left at its old place after
      // an update, as a mere count would not.
      EXPECT_TRUE(std::ranges::equal(indexed, now[i], {}, sides, sides)) << "round " << round;
    }
  }
}

// The log of an edit operation must have the index entries, too.
TEST_F(SpatialIndexTest, LoadsOfAnEditSessionCanBeUndone) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  const std::pair<std::string, Ref<ITable>> classes[] = {{"Many", newPlots(u"Many")}, {"Few", newPlots(u"Few")}};
  // Does not flush; letting go of the cursor has to be enough for the rows to belong to the
  // current operation.
  const auto load = [&](const Ref<ITable>& table, int rows) {
    const auto cursor = openInsert(table);
    const auto buffer = newBuffer(table, {{}, polygon(square(1, 1, 5))});
    for (; rows; --rows) check(cursor->InsertRow(buffer.get(), nullptr));
  };
  const auto operate = [&](const Ref<ITable>& table, int rows) {
    check(edit->StartEditOperation());
    load(table, rows);
    check(edit->StopEditOperation());
  };
  check(edit->StartEditing());
  operate(classes[0].second, 12'000);  // with their entries, more than a log keeps
  operate(classes[1].second, 1);
  check(edit->UndoEditOperation());
  check(edit->UndoEditOperation());
  // Two operations of one row each; undoing the second makes the first the latest again, so the
  // ten rows loaded next go with it when it is undone.
  operate(classes[0].second, 1);
  operate(classes[0].second, 1);
  check(edit->UndoEditOperation());
  load(classes[1].second, 10);  // belongs to the first operation again
  check(edit->UndoEditOperation());
  // Saves the session, so the empty classes come from the undos and not from discarded edits.
  check(edit->StopEditing(VARIANT_TRUE));
  for (const auto& [name, table] : classes) expectSound(name, 0);
}

// Such an index needs fewer nodes than one to which the rows were added one by one.
TEST_F(SpatialIndexTest, ACopyIsIndexedAtOnce) {
  const auto plots = newPlots(u"Plots");
  const auto cursor = openInsert(plots);
  for (int i = 0; i < 3000; ++i) {
    const auto shape = polygon(square(coordinate(), coordinate(), 5));
    ASSERT_EQ(cursor->InsertRow(newBuffer(plots, {{}, shape}).get(), nullptr), S_OK) << lastError();
  }
  ASSERT_EQ(cursor->Flush(), S_OK) << lastError();
  const auto nodesOf = [&](const std::string& table) {
    return rowsIn(folder.file(), "SELECT count(*) FROM " + indexOf(table) + "_node");
  };
  ASSERT_EQ(copyTable(plots, workspace, u"Copy"), S_OK) << lastError();
  EXPECT_EQ(nodesOf("Copy"), nodesOf("Plots"));
  // Inside a transaction the copy must be indexed at once as well, rather than row by row.
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK) << lastError();
  ASSERT_EQ(copyTable(plots, workspace, u"Second"), S_OK) << lastError();
  ASSERT_EQ(transactions->CommitTransaction(), S_OK) << lastError();
  EXPECT_EQ(nodesOf("Second"), nodesOf("Plots"));
}

// Among their ids are 1 and 12, so the name of one index is a part of another's.
TEST_F(SpatialIndexTest, OneBatchFillsManyClasses) {
  // Descending order, so that the classes are filled in the reverse of the order in which they
  // were made, beginning with Plots14.
  std::map<std::string, Ref<ITable>, std::greater<>> tables;
  for (int i = 0; i < 15; ++i) {
    const std::string name = fmt::format("Plots{:02}", i);
    tables[name] = newPlots(toUtf16(name).c_str());
  }
  const auto everywhere = lying(vornSpatialRelIntersects, envelope(0, 0, 1e5, 1e5));
  // Opened while the class is still empty; further down it must find both rows, one flushed and
  // the other still pending.
  const auto openedBefore = search(tables["Plots05"], everywhere);
  std::vector<Ref<ICursor>> cursors;
  const auto insertEverywhere = [&] {
    for (const auto& entry : tables) {
      const auto& cursor = cursors.emplace_back(openInsert(entry.second));
      ASSERT_EQ(cursor->InsertRow(newBuffer(entry.second, {{}, polygon(square(1, 1, 5))}).get(), nullptr), S_OK);
    }
  };
  insertEverywhere();
  // Flushing a single cursor has to write the rows of all fifteen.
  EXPECT_EQ(cursors.front()->Flush(), S_OK) << lastError();
  for (const auto& entry : tables) expectSound(entry.first, 1);
  insertEverywhere();
  EXPECT_TRUE(next(openedBefore));
  EXPECT_TRUE(next(openedBefore));
}

TEST_F(SpatialIndexTest, AFailedLoadLeavesNothingBehind) {
  const auto plots = newPlots(u"Plots");
  const auto load = [&](const Ref<ICursor>& cursor) {
    for (int i = 0; i < 5000; ++i)
      EXPECT_EQ(cursor->InsertRow(newBuffer(plots, {{}, polygon(square(i, i, 1))}).get(), nullptr), S_OK)
          << lastError();
  };
  for (const bool isSearched : {false, true}) {
    const auto cursor = openInsert(plots);
    load(cursor);
    {
      const FullDisk full(0);
      if (isSearched) searched(plots, {0, 0, 10, 10});
      // The failure must be reported here in both passes, also where a search came in between, or
      // the caller would not learn that the rows are lost.
      EXPECT_EQ(cursor->Flush(), error::DatabaseError);
    }
    EXPECT_EQ(count(plots), 0);
    expectSound("Plots", 0);
  }
  const auto cursor = openInsert(plots);
  load(cursor);
  EXPECT_EQ(cursor->Flush(), S_OK) << lastError();
  expectSound("Plots", 5000);
  // The squares 0 to 10 meet the box, the last one just at its corner (10, 10), which makes 11.
  EXPECT_EQ(searched(plots, {0, 0, 10, 10}).size(), 11u);
}

// Another program's trigger may insert further shapes, which must not be taken for the loaded one.
TEST_F(SpatialIndexTest, ShapesThatATriggerCopiesAreIndexed) {
  const auto plots = newPlots(u"Plots"), copies = newPlots(u"Copies");
  runAsOtherTool(
      folder.file(),
      "CREATE TRIGGER copying AFTER INSERT ON Plots BEGIN INSERT INTO Copies (Shape) VALUES (NEW.Shape); END");
  const auto cursor = openInsert(plots);
  for (int i = 0; i < 100; ++i)
    ASSERT_EQ(cursor->InsertRow(newBuffer(plots, {{}, polygon(square(i, i, 1))}).get(), nullptr), S_OK) << lastError();
  ASSERT_EQ(cursor->Flush(), S_OK) << lastError();
  // No cursor writes to Copies; its 100 entries come from the trigger alone, one for each row of
  // Plots.
  for (const char* name : {"Plots", "Copies"}) expectSound(name, 100);
}

TEST_F(SpatialIndexTest, ShapesThatATriggerOfAnotherTableChangesAreIndexed) {
  const auto plots = newPlots(u"Plots"), copies = newPlots(u"Copies");
  runAsOtherTool(folder.file(),
                 "CREATE TRIGGER moving AFTER INSERT ON Copies BEGIN UPDATE Plots SET Shape = NEW.Shape; END");
  // The loads alternate: by the time a row goes into Copies, the plots inserted before it must be
  // in their table, as the trigger moves all of them.
  const auto toPlots = openInsert(plots), toCopies = openInsert(copies);
  for (int i = 0; i < 20; ++i)
    for (const auto& [cursor, table] : {std::pair(toPlots, plots), std::pair(toCopies, copies)})
      ASSERT_EQ(cursor->InsertRow(newBuffer(table, {{}, polygon(square(i * 10, 0, 1))}).get(), nullptr), S_OK)
          << lastError();
  ASSERT_EQ(toCopies->Flush(), S_OK) << lastError();
  for (const char* name : {"Plots", "Copies"}) expectSound(name, 20);
  // The last copy lies at 19 * 10 = 190 and is inserted after the last plot, so all 20 plots end
  // there.
  EXPECT_EQ(seenByOthers("Plots", {190, 0, 191, 1}).size(), 20u);
}

// The subquery opens its table anew for each row.
TEST_F(SpatialIndexTest, AnOpenSearchGoesOnWhenALoadEnds) {
  const auto plots = newPlots(u"Plots"), owners = newNumbers(workspace, u"Owners");
  for (int i = 0; i < 10; ++i) insert(owners, {{}, i});
  for (const bool isFlushed : {false, true}) {
    const auto loading = openInsert(plots);
    ASSERT_EQ(loading->InsertRow(newBuffer(plots, {{}, polygon(square(1, 1, 5))}).get(), nullptr), S_OK);
    // Reading begins while a load is pending and is left halfway: one of ten owners has been
    // fetched, so nine must follow after the load ends.
    const auto reading =
        search(owners, where(u"EXISTS (SELECT 1 FROM Owners AS other WHERE other.Number = Owners.Number)"));
    ASSERT_TRUE(next(reading));
    if (isFlushed) {
      EXPECT_EQ(loading->Flush(), S_OK) << lastError();
    } else {
      // A search ends the load just as a flush does, since it must find the pending plot.
      EXPECT_EQ(searched(plots, {0, 0, 9, 9}).size(), 1u);
    }
    EXPECT_EQ(oidsOf(reading).size(), 9u) << lastError();
    // Empties the class so that the second pass loads into an empty one, too.
    ASSERT_EQ(plots->DeleteSearchedRows(nullptr), S_OK) << lastError();
  }
}

}  // namespace
}  // namespace vorn::stored
