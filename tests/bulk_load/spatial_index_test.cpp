// Loading fills the spatial index of an empty class at once.
#include <fmt/format.h>

#include <map>
#include <random>

#include "bulk_load/loading.h"
#include "framework/text/utf8.h"
#include "support/full_disk.h"

namespace vorn::stored {
namespace {

using Plots = std::map<int64_t, WKSEnvelope>;  // by ObjectID

class SpatialIndexTest : public LoadingTest {
 protected:
  Ref<ITable> newPlots(const char16_t* name) const {
    return newTable(workspace, name, newFields({idField(), newShapeField(u"Shape", vornGeometryPolygon)}));
  }
  std::string indexOf(const std::string& table) const {
    return rowsIn(folder.file(), "SELECT 'vorn_shapes_' || ID FROM vorn_ObjectClasses WHERE Name = '" + table + "'")[0];
  }
  void expectSound(const std::string& table, size_t rows) const {
    const std::string index = indexOf(table);
    EXPECT_EQ(rowsIn(folder.file(), fmt::format("SELECT rtreecheck('{}')", index)), std::vector<std::string>{"ok"});
    EXPECT_EQ(rowsIn(folder.file(), "SELECT count(*) FROM " + index)[0], std::to_string(rows));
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

  std::mt19937 random{1};
  double coordinate() { return random() % 100'000; }
};

Oids meeting(const WKSEnvelope& box, const Plots& plots) {
  Oids oids;
  for (const auto& [oid, plot] : plots)
    if (box.Intersects(plot)) oids.push_back(oid);
  return oids;
}
Oids searched(const Ref<ITable>& table, const WKSEnvelope& box) {
  return sorted(
      oidsOf(search(table, lying(vornSpatialRelIntersects, envelope(box.XMin, box.YMin, box.XMax, box.YMax)))));
}

TEST_F(SpatialIndexTest, SearchesStayRightWhileClassesAreLoaded) {
  constexpr int kRounds = 12;
  for (int round = 0; round < kRounds; ++round) {
    const std::string names[] = {fmt::format("A{}", round), fmt::format("B{}", round)};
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
          for (int left = std::array{1, 50, 60, 3000}[random() % 4]; left; --left) {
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

// Among their ids are 1 and 12, so the name of one index is a part of another's.
TEST_F(SpatialIndexTest, OneBatchFillsManyClasses) {
  std::map<std::string, Ref<ITable>, std::greater<>> tables;
  for (int i = 0; i < 15; ++i) {
    const std::string name = fmt::format("Plots{:02}", i);
    tables[name] = newPlots(toUtf16(name).c_str());
  }
  const auto everywhere = lying(vornSpatialRelIntersects, envelope(0, 0, 1e5, 1e5));
  const auto openedBefore = search(tables["Plots05"], everywhere);
  std::vector<Ref<ICursor>> cursors;
  const auto insertEverywhere = [&] {
    for (const auto& entry : tables) {
      const auto& cursor = cursors.emplace_back(openInsert(entry.second));
      ASSERT_EQ(cursor->InsertRow(newBuffer(entry.second, {{}, polygon(square(1, 1, 5))}).get(), nullptr), S_OK);
    }
  };
  insertEverywhere();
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
      EXPECT_EQ(cursor->Flush(), error::DatabaseError);
    }
    EXPECT_EQ(count(plots), 0);
    expectSound("Plots", 0);
  }
  const auto cursor = openInsert(plots);
  load(cursor);
  EXPECT_EQ(cursor->Flush(), S_OK) << lastError();
  expectSound("Plots", 5000);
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
  for (const char* name : {"Plots", "Copies"}) expectSound(name, 100);
}

TEST_F(SpatialIndexTest, ShapesThatATriggerOfAnotherTableChangesAreIndexed) {
  const auto plots = newPlots(u"Plots"), copies = newPlots(u"Copies");
  runAsOtherTool(folder.file(),
                 "CREATE TRIGGER moving AFTER INSERT ON Copies BEGIN UPDATE Plots SET Shape = NEW.Shape; END");
  const auto toPlots = openInsert(plots), toCopies = openInsert(copies);
  for (int i = 0; i < 20; ++i)
    for (const auto& [cursor, table] : {std::pair(toPlots, plots), std::pair(toCopies, copies)})
      ASSERT_EQ(cursor->InsertRow(newBuffer(table, {{}, polygon(square(i * 10, 0, 1))}).get(), nullptr), S_OK)
          << lastError();
  ASSERT_EQ(toCopies->Flush(), S_OK) << lastError();
  for (const char* name : {"Plots", "Copies"}) expectSound(name, 20);
  EXPECT_EQ(seenByOthers("Plots", {190, 0, 191, 1}).size(), 20u);
}

// The subquery opens its table anew for each row.
TEST_F(SpatialIndexTest, AnOpenSearchGoesOnWhenALoadEnds) {
  const auto plots = newPlots(u"Plots"), owners = newNumbers(workspace, u"Owners");
  for (int i = 0; i < 10; ++i) insert(owners, {{}, i});
  for (const bool isFlushed : {false, true}) {
    const auto loading = openInsert(plots);
    ASSERT_EQ(loading->InsertRow(newBuffer(plots, {{}, polygon(square(1, 1, 5))}).get(), nullptr), S_OK);
    const auto reading =
        search(owners, where(u"EXISTS (SELECT 1 FROM Owners AS other WHERE other.Number = Owners.Number)"));
    ASSERT_TRUE(next(reading));
    if (isFlushed) {
      EXPECT_EQ(loading->Flush(), S_OK) << lastError();
    } else {
      EXPECT_EQ(searched(plots, {0, 0, 9, 9}).size(), 1u);
    }
    EXPECT_EQ(oidsOf(reading).size(), 9u) << lastError();
    ASSERT_EQ(plots->DeleteSearchedRows(nullptr), S_OK) << lastError();
  }
}

}  // namespace
}  // namespace vorn::stored
